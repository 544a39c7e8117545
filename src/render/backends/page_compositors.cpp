/*
 * Carries a composited page from its layer to the device. Each layer's pixel (0, 0) is the corner
 * of the band or surface, so the draw's matrix is shifted when the renderer is built and areas are
 * shifted back on the way out. Finishing takes the changed area, empties it, and sends only that
 * part. The band goes out as opaque rows, blended with white strip by strip; the other two
 * renderers call the device's paint with the layer's alpha as the mask.
 */
#include "render/backends/page_compositors.h"

#include <cstring>
#include <utility>

namespace nimbrel {
namespace {

constexpr int32_t rgb = 3;

Layer pageLayer(ColorStorage storage, const QDDrawParams& params, const YRipIRect& area) {
    return {layerFormat(storage, params.colorSpace, /*recordsColor=*/true), area.width(), area.height(),
            params.knockout};
}

/// Starts the layer from the device's pixels if the draw asks for that and the device can be read.
void readBackdrop(Layer& layer, const YRipDevice& device, const QDDrawParams& params, const YRipIRect& area) {
    // The layer takes over the backdrop only if the read succeeds; otherwise the page is
    // composited as if none had been asked for.
    if (params.backdrop && !params.isolated && device.readArea(area, {layer.buffer.bytes.get(), layer.buffer.stride}))
        layer.adoptBufferAsBackdrop();
}

/// A page's backdrop is opaque, so where there is one its alpha is the page's.
const YRipAlphaPlane& totalAlpha(const Layer& layer) { return layer.hasBackdrop() ? layer.backdropAlpha : layer.alpha; }

/// So many pixels are put over white at a time.
constexpr int32_t block = 16;

// For a premultiplied colour: 100 at alpha 128 gives 100 + 127 = 227. The minimum keeps the sum
// within a byte; a colour of 130 at alpha 128 would otherwise reach 257 and wrap to 1.
uint8_t overWhite(uint8_t color, uint8_t alpha) { return static_cast<uint8_t>(std::min(color, alpha) + 255 - alpha); }

// Reads a whole block, so at least 16 alphas must remain.
bool blockIs(const uint8_t* alphas, uint8_t alpha) {
    std::array<uint8_t, block> uniform;
    uniform.fill(alpha);
    return std::memcmp(alphas, uniform.data(), block) == 0;
}

/// With an alpha for each component, the compiler can vectorise the arithmetic.
void putBlockOverWhite(const uint8_t* __restrict colors, const uint8_t* alphas, uint8_t* __restrict out) {
    // Each memset below writes four bytes for a three-byte pixel, and the next pixel overwrites
    // the fourth. The last one starts at 45 and ends at 48, hence the extra byte.
    std::array<uint8_t, block * rgb + 1> spread;
#pragma GCC unroll 16
    for (int32_t i = 0; i < block; ++i) std::memset(&spread[i * rgb], alphas[i], rgb + 1);
    for (int32_t k = 0; k < block * rgb; ++k) out[k] = overWhite(colors[k], spread[k]);
}

/// Puts premultiplied pixels over `out`, which is white. Most of a page is either opaque or untouched.
void putOverWhite(const uint8_t* colors, const uint8_t* alphas, int32_t count, uint8_t* out) {
    // Opaque blocks are copied and transparent ones skipped, which is right only because `out` is
    // already white.
    for (; count >= block; count -= block, alphas += block, colors += block * rgb, out += block * rgb) {
        if (blockIs(alphas, 255))
            std::memcpy(out, colors, block * rgb);
        else if (!blockIs(alphas, 0))
            putBlockOverWhite(colors, alphas, out);
    }
    // Fewer than 16 pixels are left; components 0 to 2 use the first alpha, 3 to 5 the second.
    for (int32_t k = 0; k < count * rgb; ++k) out[k] = overWhite(colors[k], alphas[k / rgb]);
}

}  // namespace

// The base is built before `band_` takes over `band`, so its arguments may still read the
// parameter; the body must use `band_`.
BandRenderer::BandRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context, Band band)
    : CompositingRenderer(target, shiftedTo(drawParams, band.bounds), context,
                          pageLayer(ColorStorage::Premultiplied, drawParams, band.bounds)),
      band_(std::move(band)) {
    defersSoftMasks_ = true;
    // The whole band counts as changed from the start, so pixels that nothing paints are written
    // too, as white or as the backdrop.
    changed_ = bounds();
    readBackdrop(layer_, target, params, band_.bounds);
}

void BandRenderer::flush() {
    // With a backdrop requested, nothing goes out here and the changed area is kept until
    // `finish`.
    if (!params.backdrop) finish();
}

void BandRenderer::finish() {
    // Emptying the area means that a second call with no painting in between writes nothing.
    const YRipIRect changed = offsetRect(std::exchange(changed_, {}), band_.bounds.left, band_.bounds.bottom);
    for (const YRipIRect& rect : band_.rects) output(YRipIRectIntersect(rect, changed));
}

void BandRenderer::output(const YRipIRect& area) {
    constexpr int32_t stripRows = 16;
    if (YRipIRectIsEmpty(area)) return;
    const YRipIRect inLayer = offsetRect(area, -band_.bounds.left, -band_.bounds.bottom);
    YRipPixelBuffer strip;
    strip.allocate(rgb, area.width(), std::min(stripRows, area.height()));
    strip.originX = inLayer.left;

    // One buffer serves all strips by moving its origin. An area 40 rows high goes out as 16, 16
    // and 8 rows, the last cut by the intersection.
    for (strip.originY = inLayer.bottom; strip.originY < inLayer.top; strip.originY += stripRows) {
        const YRipIRect rows = YRipIRectIntersect(strip.bounds(), inLayer);
        // Only the prepared part of the layer is read; the rest of the strip stays white.
        const YRipIRect painted = YRipIRectIntersect(rows, layer_.prepared());
        // Needed for every strip, because the buffer still holds the previous one and transparent
        // blocks are not written.
        strip.fill(255);
        for (int32_t y = painted.bottom; y < painted.top && painted.width() > 0; ++y)
            putOverWhite(layer_.buffer.at(painted.left, y), totalAlpha(layer_).at(painted.left, y), painted.width(),
                         strip.at(painted.left, y));
        device->putRows(offsetRect(rows, band_.bounds.left, band_.bounds.bottom), {strip.bytes.get(), strip.stride});
    }
}

SurfaceRenderer::SurfaceRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context)
    : CompositingRenderer(target, shiftedTo(drawParams, target.bounds()), context,
                          pageLayer(ColorStorage::Straight, drawParams, target.bounds())) {
    readBackdrop(layer_, target, params, target.bounds());
}

void SurfaceRenderer::finish() {
    const YRipIRect area = std::exchange(changed_, {});
    // Straight colours need their alpha as a mask here, so the device does the blending. With a
    // backdrop, that alpha includes the backdrop's.
    device->paint({.area = offsetRect(area, device->originX, device->originY),
                   .source = rowsOver(layer_.buffer, area),
                   .mask8 = rowsOver(totalAlpha(layer_), area)});
}

MaskRenderer::MaskRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context)
    : CompositingRenderer(target, shiftedTo(drawParams, target.bounds()), context,
                          Layer(layerFormat(ColorStorage::Straight, drawParams.colorSpace, /*recordsColor=*/false),
                                target.width, target.height)) {}

void MaskRenderer::finish() {
    const YRipIRect area = std::exchange(changed_, {});
    // The layer has no colours, so one full-coverage pixel value is painted through its alpha.
    device->paint({.area = offsetRect(area, device->originX, device->originY),
                   .pixel = fullCoverage,
                   .mask8 = rowsOver(layer_.alpha, area)});
}

}  // namespace nimbrel
