// The exported views of an element that is being played.
#include <nimbrel/graphics.h>

#include <cstring>

#include "content/display_list/callbacks.h"
#include "content/display_list/path_ops.h"
#include "support/memory.h"

using namespace nimbrel;

namespace {

// Spacings, leading and rise are clamped as they become fixed-point; font size and horizontal
// scale pass through in the state's own form. QDGraphicGetState and both text state getters build
// on this, so a change here shows in all three.
QDTextStateFloat textStateOf(const QDContentGState& state) {
    return {.font = state.font,
            .charSpacing = QUDoubleToFixedClamped(state.charSpacing),
            .wordSpacing = QUDoubleToFixedClamped(state.wordSpacing),
            .horizScale = state.horizScale,
            .leading = QUDoubleToFixedClamped(state.leading),
            .rise = QUDoubleToFixedClamped(state.rise),
            .fontSize = state.fontSize,
            .renderMode = state.renderMode,
            .textMatrix = toFixed(state.textMatrixReal)};
}

// Copies at most four: a colour of six components loses the last two, and one of a single
// component leaves the other three entries of the target as they were.
void copyFirstComponents(const ContentColor& color, std::span<QUFixed, 4> target) {
    std::copy_n(color.comps.begin(), std::min<size_t>(color.compCount, target.size()), target.begin());
}

// A callback that returns false ends the walk. Clip codes have no callback and return true, so
// that the walk goes on past them.
bool report(const QDPathEnumMonitor& monitor, PathOp op, std::span<const float> xy, void* clientData) {
    QUFixedPoint points[3];
    // Pairs of floats become points, three at most, for a curve. For a rectangle the second pair
    // is its width and height, not a corner.
    for (size_t i = 0; i < xy.size() / 2; ++i) points[i] = {FloatToQUFixed(xy[2 * i]), FloatToQUFixed(xy[2 * i + 1])};
    switch (op) {
        case PathOp::MoveTo: return monitor.moveTo(&points[0], clientData);
        case PathOp::LineTo: return monitor.lineTo(&points[0], clientData);
        case PathOp::CurveTo: return monitor.curveTo(&points[0], &points[1], &points[2], clientData);
        case PathOp::CurveToV: return monitor.curveToV(&points[0], &points[1], clientData);
        case PathOp::CurveToY: return monitor.curveToY(&points[0], &points[1], clientData);
        case PathOp::Rect: return monitor.rect(&points[0], &points[1], clientData);
        case PathOp::Close: return monitor.closePath(clientData);
        default: return true;
    }
}

}  // namespace

// The element must be one derived from BoxedElement, since the cast is not checked.
void QDGraphicGetBBox(QDGraphic graphic, QUFixedRect* box) { *box = toFixed(graphic->element.as<BoxedElement>().box); }

void QDGraphicGetCurrentMatrix(QDGraphic graphic, QUFixedMatrix* matrix) { *matrix = toFixed(graphic->state.ctmReal); }

void QDGraphicGetState(QDGraphic graphic, QDGraphicState* out, int32_t size) {
    const QDContentGState& state = graphic->state;
    QDGraphicState record{.ctm = toFixed(state.ctmReal),
                          .fillFamily = state.fill.family,
                          .strokeFamily = state.stroke.family,
                          .flatness = QUDoubleToFixedClamped(state.flatness),
                          .lineCap = state.lineCap,
                          .dashPhase = QUDoubleToFixedClamped(state.dash.phase),
                          .dashCount = state.dash.count,
                          .lineJoin = state.lineJoin,
                          .lineWidth = QUDoubleToFixedClamped(state.lineWidth),
                          .miterLimit = QUDoubleToFixedClamped(state.miterLimit),
                          .text = textStateOf(state)};
    // The components are copied whatever the family is, so a reader needs fillFamily or
    // strokeFamily to know what they mean.
    copyFirstComponents(state.fill, record.fillDeviceColor);
    copyFirstComponents(state.stroke, record.strokeDeviceColor);
    // Every entry of lengths is converted, used or not; dashCount says how many count.
    std::ranges::transform(state.dash.lengths, record.dash, QUDoubleToFixedClamped);
    copyAtMost(&record, sizeof record, out, size);
}

// A path without painting flags gives 0 as well, so 0 does not tell it from an element of another
// kind.
uint32_t QDPathGetPaintOp(QDGraphic path) {
    return path->element.kind == QD_DL_PATH ? path->element.as<PathElement>().paint.flags : 0;
}

// The result counts floats, codes included, not operations: one rectangle gives 1 + 4 = 5. An
// empty path gives 0, as does a walk that a callback stopped.
uint32_t QDPathEnum(QDGraphic path, const QDPathEnumMonitor* monitor, void* clientData) {
    return guarded([&]() -> uint32_t {
        const std::span<const float> ops = path->element.as<PathElement>().ops;
        const auto visit = [&](PathOp op, std::span<const float> xy) { return report(*monitor, op, xy, clientData); };
        return forEachPathOp(ops, visit) ? ops.size() : 0;
    });
}

void QDTextEnum(QDGraphic text, QDTextEnumProc proc, void* clientData) {
    if (!proc) return;
    guarded([&] {
        const auto& element = text->element.as<TextElement>();
        for (const GlyphRun& run : element.runs) {
            // The copy supplies the final zero of a C string and lives only until the call
            // returns. A code may itself be 0, so the length to go by is run.count.
            const std::string bytes(asText({element.codes + run.first, size_t(run.count)}));
            proc(text->state.font, bytes.c_str(), run.count, run.advanceBefore, clientData);
        }
    });
}

void QDTextGetState(QDGraphic text, QDTextState* out, int32_t) {
    // Two fields are narrowed on the way: the font size is clamped to fixed-point, and of the
    // matrix just a is kept. QDTextGetMatrix gives the whole matrix.
    const QDTextStateFloat state = textStateOf(text->state);
    *out = {.font = state.font,
            .charSpacing = state.charSpacing,
            .wordSpacing = state.wordSpacing,
            .horizScale = state.horizScale,
            .leading = state.leading,
            .rise = state.rise,
            .fontSize = QURealToFixedClamped(state.fontSize),
            .renderMode = state.renderMode,
            .textMatrixA = state.textMatrix.a};
}

void QDTextGetStateFloat(QDGraphic text, QDTextStateFloat* state) { *state = textStateOf(text->state); }

// This is the matrix of the line. The element's textPos, where the text starts on that line, is
// not added in.
void QDTextGetMatrix(QDGraphic text, QUFixedMatrix* matrix) { *matrix = toFixed(text->state.textMatrixReal); }

void QDInlineImageGetAttrs(QDGraphic image, QDImageAttrs* attrs, int32_t size) {
    copyAtMost(&image->element.as<InlineImageElement>().attrs, sizeof *attrs, attrs, size);
}

void QDInlineImageGetData(QDGraphic image, uint8_t* data, int32_t size) {
    const ByteView samples = image->element.as<InlineImageElement>().data;
    copyAtMost(samples.data(), samples.size(), data, size);
}

void QDInlineImageColorSpaceGetIndexLookup(QDGraphic image, uint8_t* table, int32_t size) {
    const ByteView lookup = image->element.as<InlineImageElement>().lookup;
    copyAtMost(lookup.data(), lookup.size(), table, size);
}
