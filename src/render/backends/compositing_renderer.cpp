// The painting operations. Groups are in transparency_groups.cpp and masks in soft_masks.cpp.
#include "render/backends/compositing_renderer.h"

#include <utility>

#include "colour/images/image.h"
#include "render/backends/clip_walk.h"
#include "render/backends/paint_source.h"
#include "render/frontend/front.h"
#include "render/frontend/path_spans.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

// The settings merely point to the colour's data, which must stay alive as long as a painter uses
// them.
PaintSettings withColor(PaintSettings settings, const PaintSource& source) {
    settings.color = source.color.data();
    return settings;
}

// A source without pixels or alpha gives null pointers. Otherwise its buffers must cover the whole
// span, because the run carries only the address of its first pixel and a count.
PaintRun runOf(const PaintSource& source, const YRipSpan& span) {
    return {.x = span.xStart,
            .y = span.y,
            .count = span.xEnd - span.xStart,
            .coverage = static_cast<uint8_t>(span.coverage),
            .pixels = source.pixels.empty() ? nullptr : source.pixels.at(span.xStart, span.y),
            .alpha = source.alpha.empty() ? nullptr : source.alpha.at(span.xStart, span.y)};
}

/// Calls `paint` with a painter in a stack frame of its own. It is a large one, and patterns that are drawn before it
/// is needed run inside each other.
template <class Paint>
[[gnu::noinline]] void withPainter(Layer& layer, const PaintSettings& settings, const Paint& paint) {
    RunPainter painter(layer, settings);
    paint(painter);
}

}  // namespace

// The base is initialised before layer_, so the format and size are read from the parameter before
// it is moved from.
CompositingRenderer::CompositingRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context,
                                         Layer layer)
    : RasterRenderer(target, drawParams, context, layer.format(), layer.alpha.width, layer.alpha.height),
      layer_(std::move(layer)) {}

CompositingRenderer::CompositingRenderer(const PixelScope& parent, const QDDrawParams& drawParams, Layer layer)
    : RasterRenderer(parent, drawParams, layer.format(), layer.alpha.width, layer.alpha.height),
      layer_(std::move(layer)) {}

QDDrawParams CompositingRenderer::paramsOutsideText(const YRipRenderer& parent, const FloatMatrix& baseMatrix) {
    QDDrawParams nested = parent.params;
    nested.baseMatrix = baseMatrix;
    if (parent.text.isOpen) nested.antialias = parent.text.outerAntialias;
    return nested;
}

// Shares the parent's clip when there is none or when it needs neither moving nor cutting.
// Otherwise its spans are cut to area and counted from its corner: with area.left at 100, a span
// from 120 to 150 becomes one from 20 to 50.
void CompositingRenderer::inheritClip(const std::shared_ptr<const YRipSpanList>& parentClip, const YRipIRect& area) {
    if (!parentClip || (area == bounds() && YRipBoxContains(area, parentClip->bbox))) {
        state.clip = parentClip;
        return;
    }
    YRipSpanList shifted;
    forEachSpanWithin(*parentClip, area, [&](const YRipSpan& span) {
        YRipSpanListAdd(shifted, span.y - area.bottom, span.xStart - area.left, span.xEnd - area.left, span.coverage);
    });
    YRipSetClipSpans(*this, std::move(shifted));
}

void CompositingRenderer::clipToSlantedBox(const YRipRect& box) {
    if (!YRipMatrixIsRectilinear(state.ctm)) clipToBox(*this, box);
}

// Cuts area in place, so callers must test it for emptiness afterwards: the early return leaves
// the layer unprepared, and nothing may be painted then.
PaintSettings CompositingRenderer::beginPainting(YRipIRect& area, float opacity, bool usesSoftMask) {
    PaintSettings settings{
        .opacity = pixel::fromOpacity(opacity), .blendMode = state.blendMode, .alphaIsShape = state.alphaIsShape};
    area = YRipIRectIntersect(area, bounds());
    if (usesSoftMask && !YRipIRectIsEmpty(area)) settings.softMask = YRipSoftMaskRender(area);
    // Where the mask hides an object, its shape still counts (ISO 32000-1, 11.4.6).
    const bool countsShape = layer_.knockout || !layer_.shape.empty();
    // A mask that is 0 outside its plane hides everything there, so only the overlap needs work:
    // for columns 0 to 500 and a plane over 100 to 200, just 100 columns are prepared. With
    // knockout or a recorded shape the full area stays, as hidden pixels still matter.
    if (settings.softMask && settings.softMask->outside == 0 && !countsShape)
        area = YRipIRectIntersect(area, settings.softMask->plane.bounds());
    if (YRipIRectIsEmpty(area)) return settings;

    checkTime();
    layer_.prepare(area);
    // Grows by the whole prepared area, so changed_ may enclose pixels that no span reaches.
    changed_ = YRipIRectIsEmpty(changed_) ? area : YRipIRectUnion(changed_, area);
    return settings;
}

// The state's clip is not consulted here, so spans must already be cut to it, as paintShading
// does.
void CompositingRenderer::paintSpans(const YRipSpanList& spans, const YRipPaint& paint, float opacity) {
    YRipIRect area = spans.bbox;
    const PaintSettings settings = beginPainting(area, opacity);
    if (YRipIRectIsEmpty(area)) return;
    // The paint may arrive in several parts, each with its own colour or pixels, so each gets its
    // own painter while the blend settings are shared.
    forEachPaintSource(scope(), area, paint, [&](const PaintSource& source, const YRipIRect& part) {
        withPainter(layer_, withColor(settings, source), [&](RunPainter& painter) {
            forEachSpanWithin(spans, part, [&](const YRipSpan& span) { painter.paint(runOf(source, span)); });
        });
    });
}

// Unlike paintSpans, this applies the clip itself: its box cuts the area first, and its spans then
// give the rectangles and their coverage.
void CompositingRenderer::paintGlyph(const Glyph& glyph) {
    YRipIRect area = YRipIRectIntersect(glyph.bounds(), clipBounds());
    const PaintSettings settings = beginPainting(area, state.fillAlpha);
    if (YRipIRectIsEmpty(area)) return;
    const PaintSource source = YRipPaintSourcePrepare(scope(), area, state.fillPaint);
    // Scratch for one row of glyph coverage. A run lies within the bounds, so their width is
    // enough, and keeping the buffer saves an allocation per glyph.
    glyphRow_.resize(static_cast<size_t>(bounds().width()));

    // Bilevel text keeps hard edges, also where a smooth clip cuts it.
    const bool ignoresClipCoverage = glyph.kind == Glyph::Kind::Bits && scope().recordsColor() && !layer_.knockout;
    withPainter(layer_, withColor(settings, source), [&](RunPainter& painter) {
        forEachClippedRect(state.clip.get(), area, [&](const YRipIRect& rect, int32_t coverage) {
            for (int32_t y = rect.bottom; y < rect.top; ++y) {
                PaintRun run = runOf(source, {rect.left, rect.right, y, ignoresClipCoverage ? fullCoverage : coverage});
                // The coverage may lie in glyphRow_, which the next row reuses, so the run is
                // painted before another row is requested.
                run.shape = glyph.coverage(run.x, y, run.count, glyphRow_.data());
                painter.paint(run);
            }
        });
    });
}

void CompositingRenderer::paintImageRows(YRipImageState& image) {
    // An image's own soft mask replaces the state's (ISO 32000-1, 11.6.4.3).
    const bool usesSoftMask = state.softMask && !image.softMask;
    if (usesSoftMask) {
        // Asking for the whole image spares the mask a run for each batch of rows.
        const YRipRect imageBox = widenRect(YRipMatrixTransformRect({0, 1, 1, 0}, state.ctm), 1, 1);
        // The result is not used here; beginPainting asks again for the smaller area of this
        // batch. The image is the unit square under the matrix, widened by a pixel on each side.
        YRipSoftMaskRender(YRipIRectIntersect(roundRectOut(imageBox), clipBounds()));
    }

    YRipIRect area = image.spans.bbox;
    const PaintSettings settings = beginPainting(area, state.fillAlpha, usesSoftMask);
    if (YRipIRectIsEmpty(area)) return;
    // Only an image mask is painted with the fill paint. Other images start from an empty source
    // and get their pixels from the sampled rows.
    const auto source = image.imageMask ? YRipPaintSourcePrepare(scope(), area, state.fillPaint) : PaintSource{};
    withPainter(layer_, withColor(settings, source), [&](RunPainter& painter) {
        forEachSpanWithin(image.spans, area, [&](const YRipSpan& span) {
            const ImageRow row = sampleImage(image, span);
            PaintRun run = runOf(source, span);
            // Sampled colours replace the source's pixels; for a row without them, the pattern or
            // plain colour chosen by runOf stays. The row's mask becomes the shape in both cases.
            if (row.pixels) run.pixels = row.pixels;
            run.shape = row.mask;
            painter.paint(run);
        });
    });
}

// Wraps the shading in a pattern whose matrix is the current one, so that it takes the same route
// through paintSpans as any pattern fill. The clip, with its coverage, is already worked into the
// spans.
void CompositingRenderer::paintShading(const std::shared_ptr<YRipShading>& shading, const YRipIRect& area) {
    const YRipSpanList spans = spansOfRect(area, state.clip.get());
    const PaintPattern pattern{.kind = PatternKind::Shading, .matrix = state.ctm, .shading = shading};
    paintSpans(spans, {.pattern = std::make_shared<PaintPattern>(pattern)}, state.fillAlpha);
}

}  // namespace nimbrel
