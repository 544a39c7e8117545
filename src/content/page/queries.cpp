// Small questions about pages and forms.
#include <nimbrel/graphics.h>

#include "content/page/page_draw.h"
#include "document/document.h"
#include "document/pages/page.h"
#include "document/resources/xobject.h"
#include "support/call_bounds.h"

using namespace nimbrel;

namespace {

void measureContent(QDPage page) {
    const LossWatch losses;
    QDDrawCallbacks drawNothing;
    QDContentContext context(contentSourceOf(page), drawNothing);
    const PlayResult result = context.execute();
    losses.check();
    if (result == PlayResult::Finished) page->contentBounds.set(toFixed(context.box()));
}

void storeUserUnit(QDPage page, QUFixed size) {
    if (size == QUFixedOne)
        QabDictRemove(page->object, "UserUnit"_atom);
    else
        QabDictPut(page->object, "UserUnit"_atom, makeFixed(size));
}

}  // namespace

void QDPageGetBBox(QDPage page, QUFixedRect* box) {
    guarded([&] {
        require(page && box);
        if (!page->contentBounds.get() && has(page->object, atom::Contents)) measureContent(page);
        const QUFixedRect bounds = page->contentBounds.get().value_or(QUFixedRect{});
        if (bounds.left < bounds.right && bounds.bottom < bounds.top)
            QUFixedRectIntersect(*box, bounds, page->cropBox);
        else
            *box = page->cropBox;
    });
}

float QDPageGetUserUnitSize(QDPage page) {
    return guarded([&] {
        require(page);
        const float size = getNumber(page->object, "UserUnit"_atom).value_or(1);
        return size < 0 ? 1 : size;
    });
}

void QDPageSetUserUnitSize(QDPage page, float size) {
    guarded([&] {
        require(page && size > 0);
        announceAndChangePage(page, QDPageUserUnitSet, [&] { storeUserUnit(page, QUDoubleToFixedClamped(size)); });
    });
}

int64_t QDDocGetRMSCover(QDDoc) { return 0; }

void QDFormGetBBox(QDXObject form, QUFixedRect* box) { *box = form->bbox; }

void QDFormGetMatrix(QDXObject form, QUFixedMatrix* matrix) { *matrix = form->matrix; }

int32_t QDFormGetFormType(QDXObject form) { return getInt(form->object, atom::FormType).value_or(0); }

QabObj QDFormGetXUIDQabObj(QDXObject form) {
    return guarded([&] { return QabDictGet(QabStreamDict(form->object), atom::XUID); });
}

int32_t QDFormEnumPaintProc(QDXObject, const void*, void*) { return 0; }
