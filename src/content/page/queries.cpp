// Small questions about pages and forms.
#include <nimbrel/graphics.h>

#include "content/page/page_draw.h"
#include "document/document.h"
#include "document/pages/page.h"
#include "document/resources/xobject.h"
#include "support/call_bounds.h"

using namespace nimbrel;

namespace {

// Plays the content with callbacks that draw nothing, just for the box that the context gathers on
// the way. Gives nothing if the play did not finish, since the box would be partial.
std::optional<QUFixedRect> measureContent(QDPage page) {
    const LossWatch losses;
    QDDrawCallbacks drawNothing;
    QDContentContext context(contentSourceOf(page), drawNothing);
    const PlayResult result = context.execute();
    losses.check();
    return result == PlayResult::Finished ? std::optional(toFixed(context.box())) : std::nullopt;
}

void storeUserUnit(QDPage page, QUFixed size) {
    // A unit of 1 is what a missing entry means to the getter, so it is stored by removing the
    // entry.
    if (size == QUFixedOne)
        QabDictRemove(page->object, "UserUnit"_atom);
    else
        QabDictPut(page->object, "UserUnit"_atom, makeFixed(size));
}

}  // namespace

void QDPageGetBBox(QDPage page, QUFixedRect* box) {
    guarded([&] {
        require(page && box);
        const QUFixedRect cropBox = geometryOf(page).cropBox;
        // Measured before the result is written, so a failure here leaves the host's box
        // untouched.
        const std::optional<QUFixedRect> bounds = page->contentBounds.get([&] { return measureContent(page); });
        *box = cropBox;
        // Bounds that are unknown or have no area leave the whole crop box as the answer; others
        // are cut to it.
        if (bounds && bounds->left < bounds->right && bounds->bottom < bounds->top)
            QUFixedRectIntersect(*box, *bounds, cropBox);
    });
}

float QDPageGetUserUnitSize(QDPage page) {
    return guarded([&] {
        require(page);
        const float size = getNumber(page->object, "UserUnit"_atom).value_or(1);
        // A missing entry and a negative one both read as 1.
        return size < 0 ? 1 : size;
    });
}

void QDPageSetUserUnitSize(QDPage page, float size) {
    guarded([&] {
        // The comparison also turns away NaN. Sizes too large for a fixed number are clamped, not
        // refused.
        require(page && size > 0);
        announceAndChangePage(page, QDPageUserUnitSet, [&] { storeUserUnit(page, QUDoubleToFixedClamped(size)); });
    });
}

int64_t QDDocGetRMSCover(QDDoc) { return 0; }

void QDFormGetBBox(QDXObject form, QUFixedRect* box) { *box = form->bbox; }

void QDFormGetMatrix(QDXObject form, QUFixedMatrix* matrix) { *matrix = form->matrix; }

// A form without a FormType entry reports 0.
int32_t QDFormGetFormType(QDXObject form) { return getInt(form->object, atom::FormType).value_or(0); }

QabObj QDFormGetXUIDQabObj(QDXObject form) {
    return guarded([&] { return QabDictGet(QabStreamDict(form->object), atom::XUID); });
}

int32_t QDFormEnumPaintProc(QDXObject, const void*, void*) { return 0; }
