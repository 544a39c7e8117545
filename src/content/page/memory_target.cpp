// Drawing pages and forms into a host's bitmap.
#include "content/page/memory_target.h"

#include <nimbrel/pages.h>
#include <nimbrel/preferences.h>

#include "content/page/annotations.h"
#include "content/page/page_draw.h"

namespace nimbrel {
namespace {

// These are the results of the drawing functions. A call that has nothing to draw also returns 0.
constexpr int32_t drawn = 0, aborted = -1;

SurfacePtr createSurface(const QDBitmapDesc& desc, void* buffer) {
    const auto width = int32_t(desc.width), height = int32_t(desc.height);
    // A size beyond the range of int32_t turns negative in the conversion and is refused here.
    // QDSurfaceFromBitmapDesc makes a failure of the null result.
    if (width < 0 || height < 0) return nullptr;
    switch (desc.pixelFormat) {
        case QDPixelsMono: return YRipSurfaceCreateMono1(buffer, width, height, desc.stride);
        case QDPixelsHalftone: return YRipSurfaceCreateHalftone1(buffer, width, height, desc.stride);
        case QDPixelsGray8: return YRipSurfaceCreateGray8(buffer, width, height, desc.stride);
        case QDPixelsBGR24: return YRipSurfaceCreateBGR24(buffer, width, height, desc.stride);
        case QDPixelsRGB555: return YRipSurfaceCreateRGB555(buffer, width, height, desc.stride);
        case QDPixelsRGB24: return YRipSurfaceCreateRGB24(buffer, width, height, desc.stride);
        case QDPixelsCMYK32: return YRipSurfaceCreateCMYK32(buffer, width, height, desc.stride);
        case QDPixelsMask8: return YRipSurfaceCreateMask8(buffer, width, height, desc.stride);
        case QDPixelsBitField:
            // This format has no fixed layout, so the width and position of each colour's bits go
            // along with the size.
            return YRipSurfaceCreateBitField(
                buffer, {desc.width, desc.height, desc.bytesPerPixel, uint32_t(desc.stride), desc.redBits,
                         desc.redShift, desc.greenBits, desc.greenShift, desc.blueBits, desc.blueShift, desc.topDown});
        default: return nullptr;
    }
}

uint32_t pixelFormatOf(int32_t depthCode) {
    switch (depthCode) {
        case QDDepthMono: return QDPixelsMono;
        case QDDepthHalftone: return QDPixelsHalftone;
        case QDDepthRGB24: return QDPixelsRGB24;
        case QDDepthBGR24: return QDPixelsBGR24;
        case QDDepthCMYK32: return QDPixelsCMYK32;
        // A depth code outside this list fails at once, before there is a description or a
        // surface.
        default: fail(error::BadParameter);
    }
}

QDBitmapDesc descOfDepth(int32_t depthCode, int32_t width, int32_t height, int32_t stride) {
    QDBitmapDesc desc{.size = sizeof desc};
    // One-bit bitmaps keep the plain defaults. The other depths take the user's preferences, with
    // the one for replacing colours added separately.
    if (depthCode != QDDepthMono && depthCode != QDDepthHalftone) {
        desc = optionsFromPreferences();
        desc.colorReplace = QDGetPreference(QDPrefReplaceColors);
    }
    // The pixel fields are set after the preferences, because the assignment above replaces the
    // whole description.
    desc.pixelFormat = pixelFormatOf(depthCode);
    desc.width = width;
    desc.height = height;
    desc.stride = stride;
    return desc;
}

/// `request` has all but the matrix and the options. The annotations are announced when `announces` is set.
template <class Matrix>
int32_t QDPageDrawToMemoryCore(QDPage page, const Matrix* matrix, const QDBitmapDesc* desc, void* buffer,
                               DrawingRequest request, bool announces) {
    // Without a page or a usable description the call succeeds and leaves the buffer untouched.
    // This comes before the matrix is required, so in that case a null matrix is accepted too.
    if (!page || !describesPixels(desc)) return drawn;
    require(matrix);
    request.matrix = toMatrix(*matrix);
    request.options = completeDesc(*desc);
    // A page is halftoned to the end of each row.
    if (desc->pixelFormat == QDPixelsHalftone && desc->stride > 0) request.options.width = uint32_t(desc->stride) * 8;
    // Built from the completed options, so the surface gets the widened rows as well.
    const SurfacePtr surface = QDSurfaceFromBitmapDesc(request.options, buffer);
    // The surface exists by now, so a missing buffer or an unknown format fails before any
    // listener is told. The listeners hear of the annotations before the drawing starts.
    if (announces) announceAnnotationPrinting(page);
    const OCContextPtr layers = QDPageDrawOCContext(QDPageGetDoc(page), request.flags);
    // The request only borrows the layers. The local owner above must stay until the draw has
    // returned.
    request.ocContext = layers.get();
    return QDPageDrawCore(page, *surface, std::move(request)) ? drawn : aborted;
}

template <class Matrix>
int32_t QDDrawQabObjToMemoryCore(QabObj form, const Matrix* matrix, const QUFixedRect* clip, const QDBitmapDesc* desc,
                                 void* buffer, QDCancelProc abortProc, void* abortData,
                                 const std::optional<SubstituteContent>& substitute = std::nullopt) {
    // As with pages, a description without pixels counts as drawn and is tested before the matrix.
    if (!describesPixels(desc)) return drawn;
    require(matrix);
    DrawingRequest request{.matrix = toMatrix(*matrix),
                           .rects = toRects(clip),
                           .options = completeDesc(*desc),
                           .abortProc = abortProc,
                           .abortData = abortData};
    // Replacing colours is switched off for single forms, whatever the description says.
    request.options.colorReplace = 0;
    // The surface is a temporary that lasts until the end of this statement, so it outlives the
    // draw.
    return QDDrawFormObjectCore(form, *QDSurfaceFromBitmapDesc(*desc, buffer), request, substitute) ? drawn : aborted;
}

// Gathers what the page functions have in common. QDPageDrawToMemoryCore adds the matrix, the
// options and the layers, and the zoom is 1 unless the caller gives one.
DrawingRequest pageRequest(uint32_t flags, const QUFixedRect* rects, int32_t count, QDCancelProc abortProc,
                           void* abortData, QUFixed zoom = QUFixedOne) {
    return {
        .flags = flags, .rects = toRects(rects, count), .abortProc = abortProc, .abortData = abortData, .zoom = zoom};
}

}  // namespace

SurfacePtr QDSurfaceFromBitmapDesc(const QDBitmapDesc& desc, void* buffer) {
    // A null buffer is the caller's mistake and fails as such. A format or size without a surface
    // is reported as an internal error below.
    require(buffer);
    SurfacePtr surface = createSurface(desc, buffer);
    require(surface != nullptr, error::Internal);
    return surface;
}

// Draws one pass of a page. Unlike the public functions below, it has no guard of its own, so
// failures reach the caller.
int32_t QDPageDrawVyrCore(QDPage page, const PassFilter& filter, const QURealMatrix& matrix, const QDBitmapDesc& desc,
                          void* buffer, DrawingRequest request) {
    const bool comesAfter = filter.kind == PassFilter::AfterTarget;
    // With a target the filter decides what the pass draws. Without one, a pass that comes after
    // draws text alone, and a pass of another kind draws with no filter set.
    if (filter.target != QUAtomNull)
        request.passFilter = filter;
    else if (comesAfter)
        request.passMode = PassMode::TextOnly;
    // This depends on the kind of pass alone, so it holds for a later pass with or without a
    // target.
    request.approximateBlending = comesAfter;
    request.moviePosters = true;
    return QDPageDrawToMemoryCore(page, &matrix, &desc, buffer, std::move(request), /*announces=*/false);
}

}  // namespace nimbrel

using namespace nimbrel;

int32_t QDPageDrawContentsToMemoryExV4(QDPage page, const QURealMatrix* matrix, uint32_t flags,
                                       const QUFixedRect* rects, int32_t count, const QDBitmapDesc* desc, void* buffer,
                                       QUFixed zoom, QDCancelProc abortProc, void* abortData) {
    return guarded([&] {
        return QDPageDrawToMemoryCore(page, matrix, desc, buffer,
                                      pageRequest(flags, rects, count, abortProc, abortData, zoom),
                                      mayDrawAnnotations(flags));
    });
}

int32_t QDPageDrawContentsToMemoryExV3(QDPage page, const QURealMatrix* matrix, uint32_t flags,
                                       const QUFixedRect* rects, int32_t count, const QDBitmapDesc* desc, void* buffer,
                                       QDCancelProc abortProc, void* abortData) {
    // The same draw at a zoom of 1, so annotations with NoZoom get no extra scale.
    return QDPageDrawContentsToMemoryExV4(page, matrix, flags, rects, count, desc, buffer, QUFixedOne, abortProc,
                                          abortData);
}

// Takes a fixed-point matrix and goes straight to the shared core, at a zoom of 1. The
// announcements follow the same rule as in the newer functions.
int32_t QDPageDrawContentsToMemoryExV2(QDPage page, const QUFixedMatrix* matrix, uint32_t flags,
                                       const QUFixedRect* rects, int32_t count, const QDBitmapDesc* desc, void* buffer,
                                       QDCancelProc abortProc, void* abortData) {
    return guarded([&] {
        return QDPageDrawToMemoryCore(page, matrix, desc, buffer,
                                      pageRequest(flags, rects, count, abortProc, abortData),
                                      mayDrawAnnotations(flags));
    });
}

// Draws with annotations but gives the host no choice of flags, and tells no listeners.
int32_t QDPageDrawContentsToMemoryV2(QDPage page, const QUFixedMatrix* matrix, const QUFixedRect* rects, int32_t count,
                                     const QDBitmapDesc* desc, void* buffer, QDCancelProc abortProc, void* abortData) {
    return guarded([&] {
        return QDPageDrawToMemoryCore(page, matrix, desc, buffer,
                                      pageRequest(QDDrawAnnots, rects, count, abortProc, abortData),
                                      /*announces=*/false);
    });
}

int32_t QDPageDrawContentsToMemoryEx(QDPage page, const QUFixedMatrix* matrix, uint32_t flags,
                                     const QUFixedRect* updateRect, int32_t depthCode, void* buffer, int32_t width,
                                     int32_t height, int32_t stride, QDCancelProc abortProc, void* abortData) {
    return guarded([&] {
        // The description is local and the core gets its address, which is enough because the draw
        // is over before this function returns.
        const QDBitmapDesc desc = descOfDepth(depthCode, width, height, stride);
        return QDPageDrawToMemoryCore(page, matrix, &desc, buffer,
                                      pageRequest(flags, updateRect, 1, abortProc, abortData),
                                      flags & QDDrawForPrinting);
    });
}

int32_t QDPageDrawContentsToMemory(QDPage page, const QUFixedMatrix* matrix, const QUFixedRect* updateRect,
                                   int32_t depthCode, void* buffer, int32_t width, int32_t height, int32_t stride,
                                   QDCancelProc abortProc, void* abortData) {
    // The flags lack QDDrawForPrinting, so annotations are drawn without being announced.
    return QDPageDrawContentsToMemoryEx(page, matrix, QDDrawAnnots, updateRect, depthCode, buffer, width, height,
                                        stride, abortProc, abortData);
}

int32_t QDDrawQabObjToMemoryV3(QabObj form, const QURealMatrix* matrix, const QUFixedRect* clip,
                               const QDBitmapDesc* desc, void* buffer, QDCancelProc abortProc, void* abortData) {
    // The core is a template over the matrix type, so this function and the fixed-point one below
    // differ only in what toMatrix converts.
    return guarded([&] { return QDDrawQabObjToMemoryCore(form, matrix, clip, desc, buffer, abortProc, abortData); });
}

int32_t QDDrawQabObjToMemoryV2(QabObj form, const QUFixedMatrix* matrix, const QUFixedRect* clip,
                               const QDBitmapDesc* desc, void* buffer, QDCancelProc abortProc, void* abortData) {
    return guarded([&] { return QDDrawQabObjToMemoryCore(form, matrix, clip, desc, buffer, abortProc, abortData); });
}

// Draws a form with other content in place of its own. The matrix and the box of that content are
// optional and are set only when given.
int32_t QDDrawQabObjToMemoryExV2(QabObj form, const QUFixedMatrix* matrix, const QUFixedRect* clip,
                                 const QDBitmapDesc* desc, void* buffer, QDCancelProc abortProc, void* abortData,
                                 const char* content, uint32_t contentLength, const QUFixedMatrix* contentMatrix,
                                 const QUFixedRect* contentBox) {
    return guarded([&] {
        std::optional<SubstituteContent> substitute;
        // Without content there is no substitute, and the form's own stream is drawn. The
        // content's matrix and box are then ignored.
        if (content) {
            substitute = SubstituteContent{.bytes = asBytes({content, contentLength})};
            if (contentMatrix) substitute->matrix = toMatrix(*contentMatrix);
            // The box is known to be there, so the list made from it has a first element.
            if (contentBox) substitute->bbox = toRects(contentBox).front();
        }
        return QDDrawQabObjToMemoryCore(form, matrix, clip, desc, buffer, abortProc, abortData, substitute);
    });
}

int32_t QDDrawQabObjToMemory(QabObj form, const QUFixedMatrix* matrix, const QUFixedRect* clip, int32_t depthCode,
                             void* buffer, int32_t width, int32_t height, int32_t stride) {
    return guarded([&] {
        const QDBitmapDesc desc = descOfDepth(depthCode, width, height, stride);
        // The host gives no abort procedure here, so null is passed for it and its data.
        return QDDrawQabObjToMemoryCore(form, matrix, clip, &desc, buffer, nullptr, nullptr);
    });
}
