#include "render/backends/page_compositors.h"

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
    if (params.backdrop && !params.isolated && device.readArea(area, {layer.buffer.bytes.get(), layer.buffer.stride}))
        layer.adoptBufferAsBackdrop();
}

/// A page's backdrop is opaque, so where there is one its alpha is the page's.
const YRipAlphaPlane& totalAlpha(const Layer& layer) { return layer.hasBackdrop() ? layer.backdropAlpha : layer.alpha; }

/// Puts premultiplied pixels over `out`, which is white. Most of a page is either opaque or untouched.
void putOverWhite(const uint8_t* colors, const uint8_t* alphas, int32_t count, uint8_t* out) {
    constexpr int32_t block = 16;
    const auto blockIs = [&](int32_t first, uint8_t alpha) {
        uint8_t differences = 0;
        for (int32_t i = 0; i < block; ++i) differences |= alphas[first + i] ^ alpha;
        return differences == 0;
    };
    for (int32_t first = 0; first < count; first += block) {
        const bool isWhole = first + block <= count;
        if (isWhole && blockIs(first, 0)) continue;
        if (isWhole && blockIs(first, 255)) {
            std::copy_n(colors + first * rgb, block * rgb, out + first * rgb);
            continue;
        }
        for (int32_t i = first; i < std::min(first + block, count); ++i)
            for (int32_t k = i * rgb; k < (i + 1) * rgb; ++k)
                out[k] = static_cast<uint8_t>(std::min(colors[k], alphas[i]) + 255 - alphas[i]);
    }
}

}  // namespace

BandRenderer::BandRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context, Band band)
    : CompositingRenderer(target, shiftedTo(drawParams, band.bounds), context,
                          pageLayer(ColorStorage::Premultiplied, drawParams, band.bounds)),
      band_(std::move(band)) {
    defersSoftMasks_ = true;
    changed_ = bounds();
    readBackdrop(layer_, target, params, band_.bounds);
}

void BandRenderer::flush() {
    if (!params.backdrop) finish();
}

void BandRenderer::finish() {
    const YRipIRect changed = YRipIRectOffset(std::exchange(changed_, {}), band_.bounds.left, band_.bounds.bottom);
    for (const YRipIRect& rect : band_.rects) output(YRipIRectIntersect(rect, changed));
}

void BandRenderer::output(const YRipIRect& area) {
    constexpr int32_t stripRows = 16;
    if (YRipIRectIsEmpty(area)) return;
    const YRipIRect inLayer = YRipIRectOffset(area, -band_.bounds.left, -band_.bounds.bottom);
    YRipPixelBuffer strip;
    strip.allocate(rgb, area.width(), std::min(stripRows, area.height()));
    strip.originX = inLayer.left;

    for (strip.originY = inLayer.bottom; strip.originY < inLayer.top; strip.originY += stripRows) {
        const YRipIRect rows = YRipIRectIntersect(strip.bounds(), inLayer);
        const YRipIRect painted = YRipIRectIntersect(rows, layer_.prepared());
        strip.fill(255);
        for (int32_t y = painted.bottom; y < painted.top && painted.width() > 0; ++y)
            putOverWhite(layer_.buffer.at(painted.left, y), totalAlpha(layer_).at(painted.left, y), painted.width(),
                         strip.at(painted.left, y));
        device->putRows(YRipIRectOffset(rows, band_.bounds.left, band_.bounds.bottom),
                        {strip.bytes.get(), strip.stride});
    }
}

SurfaceRenderer::SurfaceRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context)
    : CompositingRenderer(target, shiftedTo(drawParams, target.bounds()), context,
                          pageLayer(ColorStorage::Straight, drawParams, target.bounds())) {
    readBackdrop(layer_, target, params, target.bounds());
}

void SurfaceRenderer::finish() {
    const YRipIRect area = std::exchange(changed_, {});
    device->paint({.area = YRipIRectOffset(area, device->originX, device->originY),
                   .source = rowsOver(layer_.buffer, area),
                   .mask8 = rowsOver(totalAlpha(layer_), area)});
}

MaskRenderer::MaskRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context)
    : CompositingRenderer(target, shiftedTo(drawParams, target.bounds()), context,
                          Layer(layerFormat(ColorStorage::Straight, drawParams.colorSpace, /*recordsColor=*/false),
                                target.width, target.height)) {}

void MaskRenderer::finish() {
    const YRipIRect area = std::exchange(changed_, {});
    device->paint({.area = YRipIRectOffset(area, device->originX, device->originY),
                   .pixel = fullCoverage,
                   .mask8 = rowsOver(layer_.alpha, area)});
}

}  // namespace nimbrel
