/*
 * Scan-converts paths into spans, wraps glyph bitmaps and samples image rows, then passes each to
 * the paint method of the derived class. Path operators share a fixed order: scan, paint, then
 * apply the pending clip, so that a path which also clips is itself painted under the old clip.
 * The span lists and row buffers are members reused from call to call, so their contents last only
 * until the next operation that needs them.
 */
#include "render/backends/raster_renderer.h"

#include "colour/shadings/shading.h"
#include "raster/surfaces/bit_mask.h"
#include "render/backends/cell_renderer.h"
#include "render/frontend/path_spans.h"
#include "support/call_bounds.h"
#include "support/error.h"

namespace nimbrel {
namespace {

// Works on a copy, so the parent's state is untouched. What is not reset here, such as the
// transfer functions and smoothness, carries over into the nested content.
YRipState firstNestedState(YRipState state, const FloatMatrix& ctm) {
    state.ctm = ctm;
    state.fillAlpha = 1;
    state.strokeAlpha = 1;
    state.blendMode = BlendMode::Normal;
    state.softMask = nullptr;
    state.clip = nullptr;
    state.fillPaint.pattern = nullptr;
    state.strokePaint.pattern = nullptr;
    return state;
}

// The buffer only grows, and old bytes are not cleared. Growing can move it, which makes earlier
// pointers invalid.
uint8_t* withRoomFor(Bytes& row, int32_t bytes) {
    if (row.size() < static_cast<size_t>(bytes)) row.resize(static_cast<size_t>(bytes));
    return row.data();
}

}  // namespace

// Callers must read from the returned pointer, since `scratch` stays unwritten for plain coverage.
// Nothing is checked against the bitmap's edges, so the requested pixels must lie inside it.
const uint8_t* Glyph::coverage(int32_t left, int32_t row, int32_t count, uint8_t* scratch) const {
    const uint8_t* samples = bits + (row - y) * pitch;
    const int32_t first = left - x;
    if (kind == Kind::Coverage) return samples + first;

    if (kind == Kind::Bits) {
        expandBits(samples, first, count, scratch);
    } else {
        samples += 3 * first;
        // Three neighbouring samples are averaged into one pixel: 255, 255 and 0 give 170.
        for (int32_t i = 0; i < count; ++i, samples += 3)
            scratch[i] = static_cast<uint8_t>((samples[0] + samples[1] + samples[2]) / 3);
    }
    return scratch;
}

// The scope receives `*this` while the object is still being built, which works because it only
// stores the reference.
RasterRenderer::RasterRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context,
                               const LayerFormat& format, int32_t width, int32_t height)
    : YRipRenderer(target, drawParams, context), scope_(*this, format, width, height) {}

RasterRenderer::RasterRenderer(const PixelScope& parent, const QDDrawParams& drawParams, const LayerFormat& format,
                               int32_t width, int32_t height)
    : YRipRenderer(parent.renderer(), drawParams, firstNestedState(parent.renderer().state, drawParams.baseMatrix)),
      scope_(*this, parent, format, width, height) {}

bool RasterRenderer::fill(FillRule rule) {
    YRipFillToSpans(*this, rule, bounds().width(), bounds().height(), params.antialias, fillSpans_);
    paintSpans(fillSpans_, state.fillPaint, state.fillAlpha);
    applyPendingClip(rule);
    return true;
}

bool RasterRenderer::stroke() {
    // The stroke's spans outline the pen, not the path's interior, so they cannot serve as a clip;
    // `nullopt` has the path scanned again.
    YRipStrokeToSpans(*this, bounds().width(), bounds().height(), params.antialias, strokeSpans_);
    paintSpans(strokeSpans_, state.strokePaint, state.strokeAlpha);
    applyPendingClip(std::nullopt);
    return true;
}

bool RasterRenderer::fillStroke(FillRule rule) {
    // Both lists are made before either is painted; the stroke then goes on top of the fill.
    YRipFillStrokeToSpans(*this, rule, bounds().width(), bounds().height(), params.antialias, fillSpans_, strokeSpans_);
    paintSpans(fillSpans_, state.fillPaint, state.fillAlpha);
    paintSpans(strokeSpans_, state.strokePaint, state.strokeAlpha);
    applyPendingClip(rule);
    return true;
}

bool RasterRenderer::clip() {
    applyPendingClip(std::nullopt);
    return true;
}

void RasterRenderer::applyPendingClip(std::optional<FillRule> ruleOfFillSpans) {
    if (!pendingClip) return;
    // An empty `ruleOfFillSpans` never matches, because `pendingClip` is set by now. A non-zero
    // fill with an even-odd clip does not match either, and the path is scanned again.
    if (ruleOfFillSpans == pendingClip)
        YRipSetClipSpans(*this, fillSpans_);
    else
        clipToPath();
    // Without this, the next path operator would clip once more.
    pendingClip.reset();
}

// Many producers set the same clip again around every object.
void RasterRenderer::clipToPath() {
    ClipSettings settings{state.clip,       state.ctm, *pendingClip, state.flatness,
                          params.antialias, snapRects, clipsAsFills};
    // The outer clip is compared by pointer, not by content. Since `lastClip_` shares ownership of
    // it, its address cannot be reused by another list while the entry lives.
    if (lastClip_.spans && lastClip_.settings == settings && YRipPathEqual(lastClip_.path, path)) {
        state.clip = lastClip_.spans;
        return;
    }
    YRipFillToSpans(*this, *pendingClip, bounds().width(), bounds().height(), params.antialias, fillSpans_,
                    /*isClip=*/!clipsAsFills);
    YRipSetClipSpans(*this, fillSpans_);
    // `settings` still holds the clip from before this call, while `state.clip` is now the result,
    // so the entry maps the outer clip and path to the new spans.
    lastClip_ = {std::move(settings), path, state.clip};
}

bool RasterRenderer::shFill(QabObj dictionary) {
    YRipIRect area = clipBounds();
    if (YRipIRectIsEmpty(area)) return true;
    const std::shared_ptr<YRipShading> shading = shadingToPaint(colorContext, dictionary);
    if (!shading || !YRipShadingInit(*shading)) return true;
    // A shading with no known bounds keeps the whole clip area.
    if (const auto reach = YRipShadingGetDeviceBounds(*shading, state.ctm)) area = YRipIRectIntersect(area, *reach);
    if (!YRipIRectIsEmpty(area)) paintShading(shading, area);
    return true;
}

void RasterRenderer::fillMonoBitmap(const GlyphBitmap& bitmap) { paintGlyph({bitmap, Glyph::Kind::Bits}); }

void RasterRenderer::fillGrayBitmap(const GlyphBitmap& bitmap, bool threeSamples) {
    paintGlyph({bitmap, threeSamples ? Glyph::Kind::ThreeSamples : Glyph::Kind::Coverage});
}

ImageHandle RasterRenderer::imageBegin(QabObj image) { return YRipImageBegin(scope_.imageTarget(), image); }

bool RasterRenderer::imageData(YRipImageState& image) {
    if (!YRipImageData(image)) return false;
    paintImageRows(image);
    return true;
}

bool RasterRenderer::drawInlineImage(const QDImageAttrs& attrs, ByteView samples, ByteView /*lookup*/) {
    if (const auto image = YRipImageBeginDecoded(scope_.imageTarget(), attrs, samples)) paintImageRows(*image);
    return true;
}

ImageRow RasterRenderer::sampleImage(YRipImageState& image, const YRipSpan& span) {
    const int32_t count = span.xEnd - span.xStart;
    checkTime();
    ImageRow row;
    // A stencil fills only the mask row, a picture with a mask that hides pixels fills both rows,
    // and any other picture only the pixels.
    if (image.imageMask || image.maskHidesPixels()) {
        uint8_t* mask = withRoomFor(maskRow_, count);
        (image.imageMask ? YRipImageSampleRow : YRipImageSampleMaskRow)(image, mask, span.xStart, span.xEnd, span.y);
        row.mask = mask;
    }
    if (!image.imageMask && scope_.recordsColor()) {
        // Room is made for the larger component count: 100 pixels with 1 image component and 3 in
        // the scope take 300 bytes.
        uint8_t* pixels = withRoomFor(pixelRow_, count * std::max(image.outComps, scope_.format().components));
        YRipImageSampleRow(image, pixels, span.xStart, span.xEnd, span.y);
        row.pixels = pixels;
    }
    return row;
}

std::optional<PaintPattern> RasterRenderer::tilingPattern(const YRipPatternCellDesc& desc, QabObj content,
                                                          FormRunner run) {
    if (!defersPatterns()) return renderedPattern(scope_, desc, content, run);
    // Only the description, the content and its runner are kept. `buildPattern` runs them for each
    // area that is painted with the pattern.
    return PaintPattern{.kind = PatternKind::Prepared, .desc = desc, .content = content, .run = std::move(run)};
}

}  // namespace nimbrel
