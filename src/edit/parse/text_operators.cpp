// The operators of text state, positioning and showing (ISO 32000-1, 9.3 and 9.4).
#include "edit/parse/operators.h"
#include "objects/access.h"

namespace nimbrel::parse {
namespace {

void moveLine(QDEParser& parser, float x, float y) {
    QDEParseGState& state = parser.state();
    state.lineOffset = state.lineOffset + FloatPoint{x, y};
    parser.lineAdvance = {};
}

/// Some files leave out BT and ET. A draw passes over their text, but other programs show it, and so it is kept. Only
/// without a font nobody shows it.
bool isShownNowhere(QDEParser& parser) { return !parser.isInText() && !parser.state().font; }

void show(QDEParser& parser, const Operand& string) {
    if (isShownNowhere(parser)) return;
    require(string.isString() && parser.state().font, error::WrongOperandType);
    if (string.length > 0) parser.QDEParserTextRun(parser.operands.bytesOf(string));
}

/// How far a number in an array moves what follows it, in text space.
FloatPoint adjustmentOf(const QDEParseGState& state, double thousandths) {
    const double distance = -thousandths / 1000 * state.fontSize;
    if (state.font && state.font->codes.isVertical()) return {0, distance};
    return {distance * toFloat(state.text.horizontalScale) / 100, 0};
}

}  // namespace

void setFont(QDEParser& parser) {
    const float size = parser.operands.pop().number;
    parser.state().font = parser.resources.font(parser.operands.popName());
    parser.state().setFontSize(size);
}

void setRenderMode(QDEParser& parser) {
    QDETextState& text = parser.state().text;
    text.renderMode = parser.operands.popInteger();
    text.setFlags |= QDERenderModeSet;
}

void moveText(QDEParser& parser) {
    const auto [x, y] = parser.operands.popCoordinates<2>();
    moveLine(parser, x, y);
}

void moveTextAndSetLeading(QDEParser& parser) {
    const auto [x, y] = parser.operands.popCoordinates<2>();
    moveLine(parser, x, y);
    parser.state().leading = contentLength(-y);
}

void nextLine(QDEParser& parser) { moveLine(parser, 0, float(-parser.state().leading)); }

void setTextMatrix(QDEParser& parser) {
    const auto [a, b, c, d, e, f] = parser.operands.popCoordinates<6>();
    QDEParseGState& state = parser.state();
    state.textMatrix = {a, b, c, d, e, f};
    state.lineOffset = {};
    parser.lineAdvance = {};
}

void showString(QDEParser& parser) { show(parser, parser.operands.pop()); }

void showArray(QDEParser& parser) {
    if (isShownNowhere(parser)) return;
    const auto pieces = parser.operands.topArray();
    if (!pieces) {
        require(parser.operands.top(1).front().type == Operand::ArrayEnd, error::WrongOperandType);
        // The array has no beginning, and so there is nothing to show.
        return parser.operands.drop(parser.operands.size());
    }
    double thousandths = 0;
    for (const Operand& piece : *pieces) {
        require(piece.isNumber() || piece.isString(), error::WrongOperandType);
        thousandths += piece.number;
        if (piece.length == 0) continue;
        require(parser.state().font, error::WrongOperandType);
        parser.QDEParserTextRun(parser.operands.bytesOf(piece),
                                adjustmentOf(parser.state(), std::exchange(thousandths, 0)));
    }
    parser.lineAdvance = parser.lineAdvance + adjustmentOf(parser.state(), thousandths);
    parser.operands.dropArray(*pieces);
}

void showOnNextLine(QDEParser& parser) {
    const Operand string = parser.operands.pop();
    nextLine(parser);
    show(parser, string);
}

void showOnNextLineWithSpacing(QDEParser& parser) {
    const Operand string = parser.operands.pop();
    QDEParseGState& state = parser.state();
    state.charSpacing = parser.operands.pop().number;
    state.wordSpacing = parser.operands.pop().number;
    state.text.setFlags |= QDECharSpacingSet | QDEWordSpacingSet;
    nextLine(parser);
    show(parser, string);
}

}  // namespace nimbrel::parse
