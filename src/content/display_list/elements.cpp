/*
 * Replays a recorded element on a QDContentGState, with the element's kind as the guide to the
 * type of its value. Colours, the intent and line parameters also raise a dirty bit; text settings
 * and the CTM are stored without one. Drawing, saving and restoring are left to the caller, so
 * their kinds fall through and change nothing.
 */
#include "content/display_list/elements.h"

#include "content/ext_gstate.h"

namespace nimbrel {
namespace {

// The pattern space is the state's base matrix, not the CTM of the moment, so a concatenated
// matrix does not move the pattern. compCount says how many entries of comps hold; those behind it
// keep older values.
void setColor(ContentColor& color, const RecordedColor& recorded, const FloatMatrix& baseMatrix) {
    color.family = recorded.family;
    color.space = recorded.space;
    color.pattern = recorded.pattern;
    color.patternSpace = baseMatrix;
    color.compCount = int32_t(recorded.components.size());
    std::ranges::copy(recorded.components, color.comps.begin());
}

// The offset is transformed by the old matrix and becomes its new origin, while a to d stay. With
// the matrix 2 0 0 2 100 700, an offset of (0, -12) gives e = 100 and f = 676.
void moveTextLine(QDContentGState& state, QURealPoint offset) {
    YRipMatrixTransformPoint(state.textMatrixReal, offset.x, offset.y);
    state.textMatrixReal.e = offset.x;
    state.textMatrixReal.f = offset.y;
}

}  // namespace

void QDDisplayListApplyState(QDContentGState& state, const DisplayElement& element) {
    // Value is deduced from the field, and valueAs casts without a check, so the element must have
    // been recorded with exactly the field's type.
    const auto set = [&]<class Value>(Value& field) { field = element.valueAs<Value>(); };
    const auto update = [&]<class Value>(Value& field, uint32_t dirtyBit) {
        // The comparison comes before the store, or no change would be seen.
        if (field != element.valueAs<Value>()) state.dirty |= dirtyBit;
        set(field);
    };

    switch (element.kind) {
        case QD_DL_CONCAT_MATRIX: state.ctmReal = element.valueAs<FloatMatrix>().then(state.ctmReal); break;
        case QD_DL_EXTGSTATE: applyExtGState(state, element.valueAs<QabObj>()); break;
        case QD_DL_RENDERING_INTENT: update(state.intent, dirty::Intent); break;

        case QD_DL_FILL_COLOR:
            setColor(state.fill, element.valueAs<RecordedColor>(), state.baseMatrix);
            state.dirty |= dirty::FillColor;
            break;
        case QD_DL_STROKE_COLOR:
            setColor(state.stroke, element.valueAs<RecordedColor>(), state.baseMatrix);
            state.dirty |= dirty::StrokeColor;
            break;
        case QD_DL_GLYPH_WIDTH: state.glyphNoColor = false; break;
        case QD_DL_GLYPH_WIDTH_BBOX: state.glyphNoColor = true; break;

        case QD_DL_LINE_CAP: update(state.lineCap, dirty::LineCap); break;
        case QD_DL_LINE_JOIN: update(state.lineJoin, dirty::LineJoin); break;
        case QD_DL_MITER_LIMIT: update(state.miterLimit, dirty::MiterLimit); break;
        case QD_DL_FLATNESS: update(state.flatness, dirty::Flatness); break;
        case QD_DL_LINE_WIDTH: update(state.lineWidth, dirty::LineWidth); break;
        case QD_DL_DASH:
            set(state.dash);
            state.dirty |= dirty::Dash;
            break;

        case QD_DL_CHAR_SPACING: set(state.charSpacing); break;
        case QD_DL_WORD_SPACING: set(state.wordSpacing); break;
        case QD_DL_HORIZ_SCALING: set(state.horizScale); break;
        case QD_DL_LEADING: set(state.leading); break;
        case QD_DL_TEXT_RISE: set(state.rise); break;
        case QD_DL_TEXT_RENDER_MODE: set(state.renderMode); break;
        case QD_DL_FONT:
            state.font = element.valueAs<RecordedFont>().font;
            state.fontSize = element.valueAs<RecordedFont>().size;
            break;
        case QD_DL_BEGIN_TEXT: state.textMatrixReal = {}; break;
        case QD_DL_TEXT_MATRIX: set(state.textMatrixReal); break;
        case QD_DL_TEXT_MOVE: moveTextLine(state, element.valueAs<QURealPoint>()); break;
        case QD_DL_NEXT_LINE: moveTextLine(state, {0, -state.leading}); break;

        default: break;
    }
}

}  // namespace nimbrel
