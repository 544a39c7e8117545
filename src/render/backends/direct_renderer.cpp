/*
 * Paints straight onto a device, with no layer between. Each operation cuts its area to the
 * canvas, prepares the source of its paint, and hands the device blits made of a pixel value or
 * rows, together with masks and coverage. A canvas that is itself a mask receives no colours, only
 * a full value shaped by those masks. Groups run in place on the same renderer, and the opacity
 * passed to paintSpans is not used.
 */
#include "render/backends/direct_renderer.h"

#include "colour/images/image.h"
#include "raster/surfaces/bit_mask.h"
#include "render/backends/band.h"
#include "render/backends/clip_walk.h"
#include "render/backends/paint_source.h"
#include "render/frontend/shared_operations.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

/// What a mask device is painted with.
constexpr PackedPixel fullMaskPixel = 255;

// An empty raster yields no rows, so a plain colour leaves source and mask8 unset and the blit
// falls back on its pixel.
Blit blitOf(const PaintSource& source, PackedPixel pixel, const YRipIRect& area) {
    return {
        .area = area, .pixel = pixel, .source = rowsOver(source.pixels, area), .mask8 = rowsOver(source.alpha, area)};
}

void scaleRow(uint8_t* values, const uint8_t* factors, int32_t count) {
    for (int32_t i = 0; i < count; ++i) values[i] = scaleSample(values[i], factors[i]);
}

/// A device takes one mask at a time, so a glyph is folded into the alpha of the pattern that fills it.
void cutToGlyph(YRipAlphaPlane& alpha, const Glyph& glyph) {
    Bytes scratch(static_cast<size_t>(alpha.width));
    // Rows are requested in device coordinates, since the plane's origin says where it lies over
    // the glyph.
    for (int32_t row = 0; row < alpha.height; ++row)
        scaleRow(alpha.row(row), glyph.coverage(alpha.originX, alpha.originY + row, alpha.width, scratch.data()),
                 alpha.width);
}

}  // namespace

DirectRenderer::DirectRenderer(YRipDevice& target, YRipDevice& canvas, const QDDrawParams& drawParams,
                               QCColorContext* context)
    : RasterRenderer(target, drawParams, context,
                     layerFormat(ColorStorage::Straight, drawParams.colorSpace, !canvas.isMask), canvas.width,
                     canvas.height),
      canvas_(canvas) {
    glyphOutlines = canvas.isMask;
}

// Sorts a run of text by its box, so that one wholly outside or inside the clip box can be told
// apart from one that needs closer care. Without a clip the answer is PartlyInside.
TextRunPlace DirectRenderer::textRun(const YRipIRect& box) {
    if (canvas_.isMask) return RasterRenderer::textRun(box);
    if (!state.clip) return TextRunPlace::PartlyInside;

    const YRipIRect& clipBox = state.clip->bbox;
    // Strict comparisons leave boxes that touch an edge undecided: with a clip from 0 to 100, a
    // box from 100 to 120 is not Outside, and one from 0 to 50 is not Inside.
    if (box.left > clipBox.right || box.right < clipBox.left || box.bottom > clipBox.top || box.top < clipBox.bottom)
        return TextRunPlace::Outside;
    if (box.left > clipBox.left && box.right < clipBox.right && box.bottom > clipBox.bottom && box.top < clipBox.top)
        return TextRunPlace::Inside;
    return TextRunPlace::PartlyInside;
}

YRipRenderer* DirectRenderer::beginGroup(const GroupDesc& desc) { return YRipBeginFormInPlace(*this, desc); }

void DirectRenderer::endGroup(YRipRenderer&) { YRipEndFormInPlace(*this); }

PackedPixel DirectRenderer::pixelOf(const QCColorValue& color) const {
    return canvas_.isMask ? fullMaskPixel : canvas_.colorToPixel(color);
}

void DirectRenderer::paintSpans(const YRipSpanList& spans, const YRipPaint& paint, float /*opacity*/) {
    const YRipIRect area = YRipIRectIntersect(spans.bbox, bounds());
    if (YRipIRectIsEmpty(area)) return;
    checkTime();
    forEachPaintSource(scope(), area, paint, [&](const PaintSource& source, const YRipIRect& part) {
        // The spans are passed whole for each part; the blit's area is what confines them, so the
        // device must cut them to it.
        canvas_.paintSpans(blitOf(source, pixelOf(source.color), part), spans, blendsSpans());
    });
}

void DirectRenderer::paintGlyph(const Glyph& glyph) {
    const YRipIRect area = YRipIRectIntersect(glyph.bounds(), clipBounds());
    if (YRipIRectIsEmpty(area)) return;
    checkTime();
    PaintSource source = YRipPaintSourcePrepare(scope(), area, state.fillPaint);
    const PackedPixel pixel = pixelOf(source.color);

    const bool isFolded = !source.alpha.empty() && glyph.kind != Glyph::Kind::ThreeSamples;
    // Folding happens once for the whole plane, before the clip is walked. The blits below then
    // carry the glyph in mask8 through the source's alpha and need no further mask.
    if (isFolded) cutToGlyph(source.alpha, glyph);

    forEachClippedRect(state.clip.get(), area, [&](const YRipIRect& rect, int32_t coverage) {
        Blit blit = blitOf(source, pixel, rect);
        // The offsets lead from the glyph's corner to the rectangle's: with glyph.x at 10 and
        // rect.left at 12, reading starts in column 2.
        const PixelRows rows{glyph.bits, glyph.pitch, rect.left - glyph.x, rect.bottom - glyph.y};
        if (glyph.kind == Glyph::Kind::ThreeSamples)
            blit.mask24 = rows;
        else if (!isFolded)
            (glyph.kind == Glyph::Kind::Bits ? blit.mask1 : blit.mask8) = rows;
        // Without antialiasing the clip's coverage is left out, and the blit keeps its default
        // opacity.
        if (params.antialias) blit.opacity = coverage;
        canvas_.paint(blit);
    });
}

// Only an image mask uses the fill paint; for other images the source is empty and the sampled
// rows supply the colours.
void DirectRenderer::paintImageRows(YRipImageState& image) {
    const YRipIRect area = YRipIRectIntersect(image.spans.bbox, bounds());
    if (YRipIRectIsEmpty(area)) return;
    PaintSource source = image.imageMask ? YRipPaintSourcePrepare(scope(), area, state.fillPaint) : PaintSource{};
    const PackedPixel pixel = pixelOf(source.color);

    forEachSpanWithin(image.spans, area, [&](const YRipSpan& span) {
        const YRipIRect rect = YRipIRect::at(span.xStart, span.y, span.xEnd - span.xStart, 1);
        const ImageRow row = sampleImage(image, span);
        Blit blit = blitOf(source, pixel, rect);
        // The sampled row starts at the span's first pixel, so it needs no offset, and a blit one
        // row high needs no stride.
        if (row.pixels) blit.source = {row.pixels};
        // With a pattern's alpha present, the row's mask is multiplied into it in place. The
        // blit's mask8 already points there and sees the result. This changes source.alpha for
        // good, so a pixel covered by two spans would be scaled twice.
        if (source.alpha.empty())
            blit.mask8 = {row.mask};
        else
            scaleRow(source.alpha.at(span.xStart, span.y), row.mask, rect.width());
        // On a mask canvas, a row with its own mask is painted without the span's coverage.
        if (!canvas_.isMask || !row.mask) blit.opacity = span.coverage;
        canvas_.paint(blit);
    });
}

void DirectRenderer::paintShading(const std::shared_ptr<YRipShading>& shading, const YRipIRect& area) {
    // The buffers below are allocated at the size of a strip, so a large area does not need them
    // all at once.
    forEachShadingStrip(area, [&](const YRipIRect& strip) { paintShadingStrip(*shading, strip); });
}

// Without a clip the whole area is filled, with white where the shading does not reach.
void DirectRenderer::paintShadingStrip(YRipShading& shading, const YRipIRect& area) {
    const bool recordsColor = scope().recordsColor();
    YRipPixelBuffer pixels;
    const LayerFormat& format = scope().format();
    if (recordsColor) YRipPixelBufferInit(pixels, format.colorSpace, format.components, area.width(), area.height());
    YRipBitMask painted;
    if (state.clip) YRipBitMaskInit(painted, area.width(), area.height());
    // A mask canvas without a clip needs neither colours nor the painted bits, so nothing is
    // rendered and the blit fills the area with its pixel.
    if (recordsColor || state.clip)
        scope().renderShading(shading, state.ctm, area, recordsColor ? &pixels : nullptr,
                              state.clip ? &painted : nullptr);

    Blit blit{.area = area, .pixel = fullMaskPixel, .source = {pixels.bytes.get(), pixels.stride}};
    if (!state.clip) return canvas_.paint(blit);
    // The bits mark where the shading paints, so under a clip the pixels it does not reach keep
    // what they had.
    blit.mask1 = {painted.bits.data(), painted.stride};
    canvas_.paintSpans(blit, *state.clip, blendsSpans());
}

}  // namespace nimbrel
