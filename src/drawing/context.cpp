/*
 * Lets a host draw by itself on a page in two steps. VyrPageDrawBegin copies the page's picture
 * into the host's bitmap and then makes a renderer over the same pixels; VyrPageDrawEnd finishes
 * that renderer and blends back what covers the host's drawing. The picture comes from the
 * document's editing bracket if a matching one is kept there, and is drawn otherwise. A context
 * enters itself in its document's list of open draws and leaves it when destroyed, unless abandon
 * has already cut it off from the document.
 */
#include "drawing/context.h"

#include "colour/document_colour.h"
#include "content/page/memory_target.h"
#include "document/open_draws.h"
#include "document/pages/page.h"
#include "geometry/public_types.h"
#include "render/backends/renderer_factory.h"
#include "render/frontend/front.h"
#include "support/host_record.h"
#include "support/preferences.h"

namespace nimbrel {

namespace {

// The host's record may differ in size from this one, so it is read by the size it states and then
// given the size used here. A stride of zero in a BGR24 bitmap stands for rows padded to four
// bytes: a width of 5 needs 15 bytes and gets 16.
QDBitmapDesc copyOfDesc(const QDBitmapDesc& desc) {
    QDBitmapDesc copy = recordFromHost(desc, desc.size);
    copy.size = sizeof copy;
    if (copy.pixelFormat == QDPixelsBGR24 && copy.stride == 0) copy.stride = int32_t((copy.width * 3 + 3) & ~3u);
    return copy;
}

// Settings are compared byte by byte, so equal requests must give equal bytes. A form of 0
// therefore becomes QUAtomNull, and the colours stay at their default while replacement is off.
PictureSettings settingsOf(QUAtom form, const QURealMatrix& matrix, const QUFixedRect& pageRect) {
    const bool replacesColors = QDGetPreference(QDPrefReplaceColors) != 0;
    return {.matrix = matrix,
            .pageRect = pageRect,
            .form = form == 0 ? QUAtomNull : form,
            .replacesColors = replacesColors,
            .colors = replacesColors ? colorReplacementPreference() : QDColorReplacement{}};
}

void fillInfo(VyrPageImageInfo& info, const VyrPageCache& picture, const QURealMatrix& drawMatrix,
              std::span<const QUFixedRect> updateRects) {
    info.pageMatrix = picture.settings.matrix;
    info.pageRect = picture.settings.pageRect;
    // The host gets a pointer into the picture's own bytes, which holds only as long as the
    // picture lives.
    info.image = picture.image.data();
    info.drawMatrix = drawMatrix;
    info.updateRectCount = uint32_t(updateRects.size());
    // The info must have room for as many rectangles as the draw has.
    std::ranges::copy(updateRects, info.updateRects);
}

// A picture whose sources have changed is passed over here but stays in the list until
// VyrPageCacheAcquire adds a new one.
PicturePtr VyrPageCacheFind(const VyrEditingDoc& editing, QDPage page, const PictureSettings& settings) {
    for (const PicturePtr& picture : editing.pictures)
        if (picture->page == ObjKey(page->object) && picture->settings == settings && picture->sources.areUnchanged())
            return picture;
    return nullptr;
}

/// The page's picture, which is drawn unless the document's bracket has it.
PicturePtr VyrPageCacheAcquire(const VyrDrawContextRec& context, QDPage page, const PictureSettings& settings,
                               const QURealMatrix& drawMatrix, QDCancelProc cancelProc, VyrPageImageInfo* info) {
    const VyrEditingDoc* editing = VyrEditingFindDoc(page->doc);
    // Drawing over a page needs an open editing bracket.
    require(editing != nullptr, error::Internal);
    // With a kept picture nothing is rendered, so the cancel procedure is not called and info
    // stays as the host left it.
    if (PicturePtr kept = VyrPageCacheFind(*editing, page, settings)) return kept;

    const auto picture = std::make_shared<VyrPageCache>(page->object, settings);
    if (info) fillInfo(*info, *picture, drawMatrix, context.updateRects);
    SourceReader reader;
    bool complete = false;
    // The reader notes what the drawing reads, which is how areUnchanged can later tell whether
    // the picture is stale. The cancel procedure gets info as its data.
    reader.run([&] { complete = renderPicture(*picture, page, context.target, cancelProc, info) && !hasLost(); });
    picture->sources = reader.sources();
    // The cancel procedure may have closed the bracket.
    if (VyrEditingDoc* open = complete ? VyrEditingFindDoc(page->doc) : nullptr) {
        // Stale pictures go before the new one is put in front, which keeps the list newest first.
        std::erase_if(open->pictures, [](const PicturePtr& other) { return !other->sources.areUnchanged(); });
        open->pictures.insert(open->pictures.begin(), picture);
    }
    // An incomplete picture is returned as well, for this draw alone. As it is not in the list,
    // the next draw starts again.
    return picture;
}

// Both rectangles are compared on the device, after the page matrix has been applied.
bool liesInside(const QUFixedRect& rect, const QUFixedRect& outer, const QURealMatrix& matrix) {
    const FloatMatrix toDevice = toMatrix(matrix);
    return YRipBoxContains(toDevice.map(toRect(outer)), toDevice.map(toRect(rect)));
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

// The rectangles and the bitmap's description are copied, but the pixels stay the host's and must
// outlive the context.
VyrDrawContextRec::VyrDrawContextRec(QDDoc owner, const QUFixedRect* rects, int32_t count, const QDBitmapDesc& desc,
                                     void* pixels)
    : doc(owner), updateRects(rects, rects + count), target(copyOfDesc(desc)), buffer(pixels) {
    // What the renderer paints with has to be older than the list of draws, and so to go after it.
    documentColorContext(doc);
    doc->attachments.obtain<OpenDraws<VyrDrawContextRec>>().add(this);
}

VyrDrawContextRec::~VyrDrawContextRec() {
    // After abandon there is no document left, and so no list to leave.
    if (doc) doc->attachments.obtain<OpenDraws<VyrDrawContextRec>>().remove(this);
}

// VyrPageDrawEnd may still follow. It then finds no renderer to finish, but can blend the
// foreground, which needs only the picture and the host's pixels.
void VyrDrawContextRec::abandon() {
    renderer.reset();
    doc = nullptr;
}

void VyrDrawContextRec::VyrCreateRenderTarget(const QURealMatrix& matrix) {
    // Returning here leaves the renderer null, and the context is still valid without one.
    if (!describesPixels(&target) || !buffer || target.pixelFormat != QDPixelsBGR24) return;
    QCColorContext* colors = documentColorContext(doc);
    surface = QDSurfaceFromBitmapDesc(target, buffer);
    QDDrawParams params = drawParamsOf(toMatrix(matrix), target, colors);
    params.backdrop = true;
    renderer = YRipRendererCreate(*surface, params, colors, toRects(updateRects.data(), int32_t(updateRects.size())));
    session.doc = doc->objects;
    session.client.device = surface.get();
    // The renderer is given the address of a member, so the context must not move while it is
    // open. It is allocated on the heap for its whole life.
    if (renderer) YRipSetClientData(*renderer, &session.client);
}

void VyrDrawContextRec::blit(BlitPass pass) {
    constexpr int64_t bytesPerPixel = 3;
    // A row has to hold all its pixels: a width of 5 needs a stride of at least 15, and a negative
    // stride fails. The product is taken in 64 bits so that a large width cannot overflow.
    const bool holdsPixels = target.stride >= int64_t{target.width} * bytesPerPixel && target.height <= INT32_MAX / 2;
    if (picture && buffer && holdsPixels)
        VyrPageCacheBlit(*picture, updateRects,
                         {static_cast<uint8_t*>(buffer), int32_t(target.width), int32_t(target.height), target.stride},
                         pass);
}

VyrDrawContext VyrPageDrawBegin(QDDoc doc, QDPage page, QUAtom form, const QURealMatrix* pageMatrix,
                                const QUFixedRect* pageRect, const QURealMatrix* drawMatrix,
                                const QUFixedRect* updateRects, int32_t count, const QDBitmapDesc* target, void* buffer,
                                QDCancelProc cancelProc, VyrPageImageInfo* info) {
    if (!doc || !drawMatrix) return nullptr;
    return guarded([&] {
        // At least one update rectangle is needed, because the blit takes its origin from them.
        require(pageMatrix && pageRect && updateRects && count > 0 && target);
        auto context = std::make_unique<VyrDrawContextRec>(doc, updateRects, count, *target, buffer);
        if (page) {
            const PictureSettings settings = settingsOf(form, *pageMatrix, *pageRect);
            PicturePtr picture = VyrPageCacheAcquire(*context, page, settings, *drawMatrix, cancelProc, info);
            if (liesInside(*updateRects, *pageRect, *pageMatrix)) context->picture = std::move(picture);
            // The background goes in before the renderer is made, so that the host's drawing lands
            // on top of it.
            context->blit(BlitPass::Background);
        }
        attempt([&] { context->VyrCreateRenderTarget(*drawMatrix); });
        return context;
    });
}

void VyrPageDrawEnd(VyrDrawContext context) {
    if (!context) return;
    guarded([&] {
        // Takes the context back from the host, so it is destroyed even when a step below fails.
        // The handle is dead after this call.
        const std::unique_ptr<VyrDrawContextRec> owned(context);
        // The renderer has to finish first, since the foreground is blended with the pixels that
        // the host's drawing has left.
        if (context->renderer) YRipRendererFinish(*context->renderer);
        context->blit(BlitPass::Foreground);
    });
}
