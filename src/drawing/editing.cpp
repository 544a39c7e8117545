#include "drawing/editing.h"

#include <nimbrel/direct_drawing.h>

#include <cstring>

#include "document/entries.h"
#include "document/pages/page.h"
#include "drawing/host_fonts.h"
#include "features/layers/context.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

void pageChanged(QDPage page) {
    if (VyrEditingDoc* editing = page ? VyrEditingFindDoc(page->doc) : nullptr) editing->forget(page->object);
}

// The listeners

void contentsChanged(QDPage page, void*) { pageChanged(page); }
void contentsChangedEx(QDPage page, QUBool, void*) { pageChanged(page); }
void annotAdded(QDPage page, QabObj, QUErrorCode, void*) { pageChanged(page); }
void annotRemoved(QDPage page, int32_t, QUErrorCode, void*) { pageChanged(page); }

void annotChanged(QabObj annot, QUAtom, QUErrorCode, void*) {
    VyrEditingDoc* editing = isDict(annot) ? VyrEditingFindDoc(QDDocFromQabDoc(QabObjGetDocOrNull(annot))) : nullptr;
    if (!editing) return;
    std::erase_if(editing->pictures, [&](const PicturePtr& picture) {
        return QDArrayFindObj(get(picture->page.object(), atom::Annots), annot) >= 0;
    });
}

void pagesChanged(QDDoc doc, int16_t kind, int32_t first, int32_t last, QUErrorCode, void*) {
    VyrEditingDoc* editing = VyrEditingFindDoc(doc);
    if (!editing) return;
    // The object of a page that is gone may become that of another.
    if (kind <= QDPagesMoved) return editing->pictures.clear();
    for (int32_t number = first; number <= last; ++number) editing->forget(QDDocGetPageObjByNum(doc, number));
}

void forgetAllPages(QDDoc doc) {
    if (VyrEditingDoc* editing = VyrEditingFindDoc(doc)) editing->pictures.clear();
}

void layersChanged(QDDoc doc, uint8_t, void*, QUErrorCode, void*) { forgetAllPages(doc); }

/// Pictures show the layers that are on in the document's own context.
void layerStatesChanged(QDOCContext context, uint8_t, void*, QUErrorCode, void*) {
    if (context->owner == ContextOwner::Document) forgetAllPages(context->doc);
}

}  // namespace

void VyrEditingDoc::forget(QabObj page) {
    std::erase_if(pictures, [&](const PicturePtr& picture) { return picture->page == ObjKey(page); });
}

VyrEditingDoc* VyrEditingFindDoc(QDDoc doc) { return doc ? doc->attachments.find<VyrEditingDoc>() : nullptr; }

void listenForChangedPages() {
    listen(QUNotifyPDPageContentsDidChangeEx, contentsChangedEx);
    listen(QUNotifyPDPageContentsDidChange, contentsChanged);
    listen(QUNotifyPDPageDidAddAnnot, annotAdded);
    listen(QUNotifyPDPageDidRemoveAnnot, annotRemoved);
    listen(QUNotifyPDAnnotDidChange, annotChanged);
    listen(QUNotifyPDDocDidChangePages, pagesChanged);
    listen(QUNotifyPDDocOCDidChange, layersChanged);
    listen(QUNotifyPDOCContextDidChange, layerStatesChanged);
}

}  // namespace nimbrel

using namespace nimbrel;

void VyrEditingBegin(QDDoc doc) {
    if (doc) guarded([&] { doc->attachments.obtain<VyrEditingDoc>(); });
}

void VyrEditingFin(QDDoc doc) {
    if (!doc) return;
    doc->attachments.drop<VyrEditingDoc>();
    doc->attachments.drop<HostFonts>();
}

void VyrPageReleaseCache(QDPage page, const QURealMatrix* matrix, const QUFixedRect* pageRect) {
    if (!page) return;
    guarded([&] {
        require(matrix && pageRect);
        VyrEditingDoc* editing = VyrEditingFindDoc(page->doc);
        if (!editing) return;
        std::erase_if(editing->pictures, [&](const PicturePtr& picture) {
            return picture->page == ObjKey(page->object) &&
                   std::memcmp(&picture->settings.matrix, matrix, sizeof *matrix) == 0 &&
                   std::memcmp(&picture->settings.pageRect, pageRect, sizeof *pageRect) == 0;
        });
    });
}
