/*
 * Renders page content straight to a VectorDevice. Painting in one colour sends a device path, and
 * a pattern first turns the path or glyph into spans that are then filled with pixels. The clip
 * exists twice, as spans in the state and as a path on the printer; clipToPath() sets both, and
 * the save and restore hooks of the base class keep the printer in step. Shadings and images use
 * the state's clip to limit the pixels they compute, while the printer's clip does the exact
 * cutting.
 */
#include "render/printer/printer_renderer.h"

#include "colour/images/image.h"
#include "colour/shadings/shading.h"
#include "geometry/affine.h"
#include "geometry/dash.h"
#include "geometry/stroke.h"
#include "render/backends/band.h"
#include "render/frontend/front.h"
#include "render/frontend/path_spans.h"
#include "render/printer/image_output.h"
#include "render/printer/opaque_renderer.h"
#include "render/printer/path_output.h"
#include "render/printer/shading_output.h"
#include "support/call_bounds.h"
#include "support/checked.h"
#include "support/error.h"

namespace nimbrel {
namespace {

constexpr double highResolution = 150;  // dots per inch, given

QDDrawParams withPlainImages(QDDrawParams params) {
    params.smoothImages = false;
    return params;
}

/// Whether a round pen stays nearly round on the device.
bool isNearlyUniform(const FloatMatrix& ctm, double deviceWidth) {
    // The difference between the scales counts in proportion to the pen. Scales of 2 and 2.01
    // differ by 0.05 pixels at a width of 5, which passes, but by 0.12 at a width of 12, which
    // does not.
    constexpr double tolerance = 0.1;  // pixels, given
    return std::abs(std::abs(ctm.a) - std::abs(ctm.d)) * deviceWidth < tolerance &&
           std::abs(std::abs(ctm.b) - std::abs(ctm.c)) * deviceWidth < tolerance;
}

/// Such lines stay as they are when their points move to whole pixels.
bool runsAlongAxes(const YRipPath& path, const FloatMatrix& ctm) {
    const Affine toDevice = Affine::from(ctm);
    const auto isStraight = [&](std::span<const YRipPathElem> elements) {
        // Starts at 1, since the first element is only the starting point. A step may stray from
        // its axis by half a pixel.
        for (size_t i = 1; i < elements.size(); ++i) {
            const FloatPoint step = toDevice.mapVector(elements[i].end - elements[i - 1].end);
            if (elements[i].isCurve || std::min(std::abs(step.x), std::abs(step.y)) > 0.5F) return false;
        }
        return true;
    };
    return std::ranges::all_of(path.subpaths,
                               [&](const YRipSubpath& subpath) { return isStraight(path.elementsOf(subpath)); });
}

/// A dashed hairline has round caps, which would close shorter gaps, and starts with a whole dash.
DevicePen dashedHairline(const StrokeState& state) {
    constexpr int32_t shortest = 3;
    DevicePen pen{.cap = int32_t(LineCap::Round), .join = int32_t(LineJoin::Round)};
    // Dashes and gaps alike are measured on the device and get at least three pixels, so 1 and 6
    // become 3 and 6.
    for (const float length : state.dashPattern())
        pen.dashes.push_back(std::max(saturate(YRipDeviceLineWidth(state, length)), shortest));
    return pen;
}

DevicePen solidPen(const StrokeState& state, double deviceWidth) {
    // At least one pixel, so a line of width 0 still shows.
    return {.width = std::max(saturate(deviceWidth + 0.5), 1),
            .cap = int32_t(state.lineCap),
            .join = int32_t(state.lineJoin),
            .miterLimit = state.miterLimit};
}

DevicePath pathThrough(const Quad& corners) {
    DevicePath path;
    path.moveTo({corners[0].x, corners[0].y});
    for (const FloatPoint corner : std::span(corners).subspan(1)) path.lineTo({corner.x, corner.y});
    path.close();
    return path;
}

// The grid lies in the pixels of the reduced image. The factors lead back to the printer's: with 2
// and 2, a corner at (100,50) goes to (200,100).
DevicePath edgeOf(const YRipImageState& image, ResolutionFactors factors) {
    Quad corners = cornersOf(image.grid);
    for (FloatPoint& corner : corners) corner = {corner.x * factors.x, corner.y * factors.y};
    return pathThrough(corners);
}

/// Draws a page without transparency on a printer. Paths go out as shapes of one colour; patterns, shadings, images and
/// glyph bitmaps as pixels. The spans of the clip only serve to find those pixels.
class PrinterRenderer final : public OpaqueRenderer {
public:
    PrinterRenderer(VectorDevice& printer, const QDDrawParams& drawParams, QCColorContext* context);

    bool shFill(QabObj dictionary) override;

    ImageHandle imageBegin(QabObj image) override;
    bool drawInlineImage(const QDImageAttrs& attrs, ByteView samples, ByteView lookup) override;

    void fillMonoBitmap(const GlyphBitmap& bitmap) override;

    std::optional<PaintPattern> tilingPattern(const YRipPatternCellDesc& desc, QabObj content, FormRunner run) override;

private:
    PackedPixel pixelOf(const YRipPaint& paint) const;
    void paintFill(FillRule rule) override;
    void paintStroke() override;
    void clipToPath(FillRule rule) override;
    void strokeOutline(StrokeState pen, double deviceWidth);
    void drawImage(std::unique_ptr<YRipImageState> image, ResolutionFactors factors);
};

PrinterRenderer::PrinterRenderer(VectorDevice& printer, const QDDrawParams& drawParams, QCColorContext* context)
    : OpaqueRenderer(printer, withPlainImages(drawParams), context) {
    // One axis above the limit is enough; exactly 150 on both is not.
    glyphOutlines = printer.xResolution > highResolution || printer.yResolution > highResolution;
}

// ---- Paths

PackedPixel PrinterRenderer::pixelOf(const YRipPaint& paint) const {
    // A copy, because the transfer changes the colour in place and the state's paint has to stay
    // as it was set.
    QCColorValue color = paint.color;
    YRipApplyTransfer(*this, params.colorSpace, color);
    return printer_.colorToPixel(color);
}

void PrinterRenderer::paintFill(FillRule rule) {
    if (state.fillPaint.pattern) {
        YRipSpanList spans;
        YRipFillToSpans(*this, rule, printer_.width, printer_.height, params.antialias, spans);
        return YRipDeviceFillSpansWithPattern(scope_, printer_, state.fillPaint, spans);
    }
    // fill() has widened thin parts by now. fillStroke() has not, as that would also change the
    // path that paintStroke() strokes next.
    printer_.fillPath(YRipPathToDevice(path, state.ctm, ShapeUse::Area), deviceRule(rule), pixelOf(state.fillPaint));
}

void PrinterRenderer::paintStroke() {
    if (state.strokePaint.pattern) {
        YRipSpanList spans;
        YRipStrokeToSpans(*this, printer_.width, printer_.height, params.antialias, spans);
        return YRipDeviceFillSpansWithPattern(scope_, printer_, state.strokePaint, spans);
    }
    const double width = YRipDeviceLineWidth(state, state.lineWidth);
    const bool isSolid = YRipDashIsInvisible(state, params.antialias);
    // The pen from dashedHairline() carries no phase, so a pattern that starts elsewhere has to be
    // drawn as an outline.
    const bool isDashedHairline = !isSolid && width <= 1 && state.dashPhase == 0;
    const bool isUpright = runsAlongAxes(path, state.ctm);
    const auto strokeWith = [&](const DevicePen& pen, const DevicePath& shape) {
        printer_.strokePath(shape, pen, pixelOf(state.strokePaint));
    };
    // The cheapest pen that keeps the look is chosen. A solid line of 0.4 pixels goes here in any
    // direction; one of 3 pixels goes here if it is upright and evenly scaled, and to the next
    // branch if it is slanted. Uneven scales and wide dashes end in strokeOutline().
    if (isSolid && (width <= 1 || (isUpright && isNearlyUniform(state.ctm, width)))) {
        strokeWith(solidPen(state, width), YRipPathToDevice(path, state.ctm, ShapeUse::Line));
    } else if (isSolid && isNearlyUniform(state.ctm, width)) {
        const DevicePen pen = solidPen(state, width);
        // One of odd width runs over the middles of pixels.
        const FloatMatrix middles{1, 0, 0, 1, pen.width % 2 * -0.5F, pen.width % 2 * -0.5F};
        // The shift comes after the matrix and so is in device pixels: -0.5 on both axes for a pen
        // of 3, nothing for one of 4. ShapeUse::Curve is needed here, since rounding would undo
        // it.
        strokeWith(pen, YRipPathToDevice(path, state.ctm.then(middles), ShapeUse::Curve));
    } else if (isDashedHairline) {
        strokeWith(dashedHairline(state), YRipPathToDevice(path, state.ctm, ShapeUse::Line));
    } else {
        strokeOutline(state, width);
    }
}

void PrinterRenderer::strokeOutline(StrokeState pen, double deviceWidth) {
    // The outline of a thinner dash could fall between the pixels.
    constexpr double thinnest = 1.001;  // given
    // `unit` is the device width of a line of width 1. If it is 2, the pen becomes 1.001 / 2 =
    // 0.5005 wide. When it is 0, the pen stays as it is, which avoids dividing by zero.
    if (deviceWidth < thinnest)
        if (const double unit = YRipDeviceLineWidth(pen, 1); unit > 0) pen.lineWidth = float(thinnest / unit);
    YRipPath outline;
    YRipStrokeToOutline(path, outline, pen, params.antialias, /*outlineThin=*/true);
    // ShapeUse::Line rounds the points but does not grow a lone rectangle, which would make a
    // straight stroke a pixel too wide. With the nonzero rule, overlapping parts that turn the
    // same way stay filled.
    printer_.fillPath(YRipPathToDevice(outline, state.ctm, ShapeUse::Line), DeviceFillRule::NonZero,
                      pixelOf(state.strokePaint));
}

// Both clips come from the same path, which clip() has widened before. Changing just one would let
// the spans leave out pixels that the printer still shows.
void PrinterRenderer::clipToPath(FillRule rule) {
    YRipSpanList spans;
    YRipFillToSpans(*this, rule, printer_.width, printer_.height, params.antialias, spans, /*isClip=*/true);
    YRipSetClipSpans(*this, std::move(spans));
    printer_.clipPath(YRipPathToDevice(path, state.ctm, ShapeUse::Area), deviceRule(rule));
}

// ---- Pixels

bool PrinterRenderer::shFill(QabObj dictionary) {
    const std::shared_ptr<YRipShading> shading = shadingToPaint(colorContext, dictionary);
    // A shading that cannot be prepared counts as handled and paints nothing.
    if (!shading || !YRipShadingInit(*shading)) return true;

    // Holds a reference to the shading, so `shading` has to live until the last band is drawn.
    const ReducedShading reduced(*shading, state.ctm, printer_, state.clip ? state.clip->bbox : scope_.bounds());
    forEachBand(reduced.area(), [&](const YRipIRect& band) {
        const auto [colors, painted] = reduced.render(scope_, band);
        // Each edge is scaled and rounded by itself, not the size of a band. Neighbours thus share
        // their edge: at 600 dots per inch the scale is 4, and row 100 goes to 400 for both the
        // band above and the one below.
        const auto onDevice = [&](int32_t edge) { return roundToPixel(edge * reduced.scale()); };
        const YRipIRect target{onDevice(band.left), onDevice(band.top), onDevice(band.right), onDevice(band.bottom)};
        // Only points into `painted`, which must stay alive during the call. Pixels outside the
        // mask keep what is on the page.
        const DeviceMask mask = deviceMask(painted);
        printer_.drawImage(target, deviceImage(colors), &mask);
    });
    return true;
}

void PrinterRenderer::drawImage(std::unique_ptr<YRipImageState> image, ResolutionFactors factors) {
    if (!image || image->spans.empty()) return;
    // The clip to the image's edge must not outlast the image. The restore is bound to the scope,
    // so it also happens when drawing throws.
    printer_.save();
    const ScopeExit restore([&] { printer_.restore(); });
    printer_.clipPath(edgeOf(*image, factors), DeviceFillRule::NonZero);
    YRipDeviceDrawImage(scope_, printer_, *image, image->spans, state.fillPaint, factors);
}

ImageHandle PrinterRenderer::imageBegin(QabObj image) {
    ImageTarget target = scope_.imageTarget();
    target.mode = ImageMode::Vector;

    constexpr double largestAtFullResolution = 2500.0 * 2500;  // given
    const FloatMatrix& ctm = state.ctm;
    ResolutionFactors factors;
    // Declared out here because target.clip may point to it while the image is opened and read
    // below.
    YRipSpanList reducedClip;
    // The products give the area for an upright image and for one on its side. An image of 5000 by
    // 2000 pixels is over the limit of 6,250,000, one of 3000 by 2000 is not.
    if (std::max(std::abs(double(ctm.a) * ctm.d), std::abs(double(ctm.b) * ctm.c)) > largestAtFullResolution)
        factors = YRipLimitResolution(target.ctm, printer_);
    if (state.clip && (factors.x > 1 || factors.y > 1)) {
        // The printer's own clip is the exact one.
        const YRipRect box = YRipIRectToFloat(state.clip->bbox);
        // Rounding out keeps cells that the clip covers in part. With a factor of 2, the columns
        // 101 to 205 become 50.5 to 102.5 and then 50 to 103.
        const auto x = float(factors.x), y = float(factors.y);
        reducedClip = spansOfRect(roundRectOut({box.left / x, box.top / y, box.right / x, box.bottom / y}));
        target.clip = &reducedClip;
    }
    std::unique_ptr<YRipImageState> opened = YRipImageBegin(target, image);
    if (opened && YRipImageData(*opened)) drawImage(std::move(opened), factors);
    // The image has been read and drawn in one go, so there is no handle with which to continue.
    return nullptr;
}

bool PrinterRenderer::drawInlineImage(const QDImageAttrs& attrs, ByteView samples, ByteView /*lookup*/) {
    drawImage(YRipImageBeginDecoded(scope_.imageTarget(), attrs, samples), {});
    return true;
}

void PrinterRenderer::fillMonoBitmap(const GlyphBitmap& bitmap) {
    const YRipIRect area = bitmap.bounds();
    if (!state.fillPaint.pattern) {
        const DeviceMask mask{{bitmap.bits, bitmap.pitch, bitmap.width, bitmap.height}, /*paintedBit=*/true};
        return printer_.drawStencil(area, mask, pixelOf(state.fillPaint));
    }
    YRipSpanList inked;
    // A negative width would turn into a huge size without the limit.
    Bytes row(size_t(std::max(bitmap.width, 0)));
    for (int32_t y = 0; y < bitmap.height; ++y) {
        expandBits(bitmap.bits + y * bitmap.pitch, 0, bitmap.width, row.data());
        // Finds runs of set pixels, with the end exclusive. For a row of 0, 255, 255, 0, 255 and a
        // bitmap.x of 10, the spans are 11 to 13 and 14 to 15.
        for (auto next = row.begin(); (next = std::ranges::find(next, row.end(), uint8_t{255})) != row.end();) {
            const auto end = std::ranges::find(next, row.end(), uint8_t{0});
            YRipSpanListAdd(inked, bitmap.y + y, bitmap.x + int32_t(next - row.begin()),
                            bitmap.x + int32_t(end - row.begin()), fullCoverage);
            next = end;
        }
    }
    YRipDeviceFillSpansWithPattern(scope_, printer_, state.fillPaint, inked);
}

// ---- Patterns

std::optional<PaintPattern> PrinterRenderer::tilingPattern(const YRipPatternCellDesc& desc, QabObj content,
                                                           FormRunner run) {
    // Draws nothing yet; the description, content and runner are only stored for the time when the
    // pattern is painted.
    return PaintPattern{.kind = PatternKind::Prepared, .desc = desc, .content = content, .run = std::move(run)};
}

}  // namespace

std::unique_ptr<YRipRenderer> YRipDirectVectorRendererCreate(VectorDevice& printer, const QDDrawParams& params,
                                                             QCColorContext* colorContext,
                                                             std::span<const YRipRect> clipRects) {
    // The renderer keeps a reference to the printer, which therefore has to outlive it.
    auto renderer = std::make_unique<PrinterRenderer>(printer, params, colorContext);
    YRipSetInitialClip(*renderer, clipRects);
    return renderer;
}

}  // namespace nimbrel
