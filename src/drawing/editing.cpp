/*
 * Opens and closes the editing bracket of a document, an attachment that keeps pictures of pages
 * between draws. The pictures are dropped when layers change, when the host releases those of a
 * page, and when the bracket ends. Outside a bracket there is no list, and clearing or releasing
 * does nothing.
 */
#include "drawing/editing.h"

#include <nimbrel/direct_drawing.h>

#include <cstring>

#include "document/pages/page.h"
#include "drawing/host_fonts.h"
#include "features/layers/context.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

void forgetPictures(QDDoc doc) {
    if (VyrEditingDoc* editing = VyrEditingFindDoc(doc)) editing->pictures.clear();
}

void layersChanged(QDDoc doc, uint8_t, void*, QUErrorCode, void*) { forgetPictures(doc); }

/// Pictures show the layers that are on in the document's own context.
void layerStatesChanged(QDOCContext context, uint8_t, void*, QUErrorCode, void*) {
    if (context->owner == ContextOwner::Document) forgetPictures(context->doc);
}

}  // namespace

VyrEditingDoc* VyrEditingFindDoc(QDDoc doc) { return doc ? doc->attachments.find<VyrEditingDoc>() : nullptr; }

// Without these two listeners a bracket would go on handing out pictures that show the former
// layers.
void listenForChangedLayers() {
    listen(QUNotifyPDDocOCDidChange, layersChanged);
    listen(QUNotifyPDOCContextDidChange, layerStatesChanged);
}

}  // namespace nimbrel

using namespace nimbrel;

void VyrEditingBegin(QDDoc doc) {
    if (doc) guarded([&] { doc->attachments.obtain<VyrEditingDoc>(); });
}

// Brackets are not counted: one call ends the bracket, however often it was begun. The host fonts
// go with it, and so do their open faces.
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
            // The form and the colours are not compared, so one call releases the variants for
            // each form. The matrix is compared by its bytes, which makes 0.0 and -0.0 different.
            return picture->page == ObjKey(page->object) &&
                   std::memcmp(&picture->settings.matrix, matrix, sizeof *matrix) == 0 &&
                   std::memcmp(&picture->settings.pageRect, pageRect, sizeof *pageRect) == 0;
        });
    });
}
