// Which function handles which keyword when a content is parsed.
#include "content/interpreter/operator_lookup.h"
#include "edit/parse/operators.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

// The table holds plain function pointers, to which member functions do not convert. Hence these
// wrappers.
void save(QDEParser& parser) { parser.save(); }
void restore(QDEParser& parser) { parser.restore(); }
void beginText(QDEParser& parser) { parser.beginText(); }
void endText(QDEParser& parser) { parser.endText(); }
void endMarkedContent(QDEParser& parser) { parser.endMarkedContent(); }

void setLineWidth(QDEParser& parser) {
    GState& paint = parser.state().changePaint();
    paint.lineWidth = contentLength(parser.operands.pop().number);
    // For text in a form, inheritsLines in the parser reads this flag to tell whether the form
    // sets its own line width. A width that is set without it would count as inherited.
    paint.setFlags |= QDELineWidthSet;
}

void setMiterLimit(QDEParser& parser) {
    GState& paint = parser.state().changePaint();
    paint.miterLimit = parser.operands.popFixed();
    paint.setFlags |= QDEMiterLimitSet;
}

void setFlatness(QDEParser& parser) {
    constexpr QUFixed highest = 100 * QUFixedOne;
    GState& paint = parser.state().changePaint();
    // Kept within 0 and 100: 150 becomes 100, and -1 becomes 0.
    paint.flatness = std::clamp(parser.operands.popFixed(), 0, highest);
    paint.setFlags |= QDEFlatnessSet;
}

/// A length of text.
template <double QDEParseGState::*field, uint32_t flag>
void setText(QDEParser& parser) {
    // The value stays a double in the parse state. It may be too large for fixed point, and
    // takeSizeIntoMatrix deals with that once a run is shown.
    parser.state().*field = parser.operands.pop().number;
    parser.state().text.setFlags |= flag;
}

void setHorizontalScale(QDEParser& parser) {
    QDETextState& text = parser.state().text;
    // Kept as the percentage that the operand gives: 50 Tz is stored as 50, not as 0.5.
    text.horizontalScale = parser.operands.popFixed();
    text.setFlags |= QDEHorizontalScaleSet;
}

// Leading has no flag, since it is kept in the parse state beside the text state and not in it. A
// form gets it separately for the same reason.
void setLeading(QDEParser& parser) { parser.state().leading = contentLength(parser.operands.pop().number); }

template <uint32_t code>
void addSegment(QDEParser& parser) {
    // The kind of segment fixes the number of operands when the program is compiled: two for m and
    // l, four for v, y and re, six for c. The segments gather in the parser's path until a
    // painting operator ends it.
    constexpr size_t count = coordinateCount(code);
    const std::array<float, count> coordinates = parser.operands.popCoordinates<count>();
    parser.path->add(code, coordinates);
}

void closePath(QDEParser& parser) { parser.path->add(QDEClosePath); }

template <uint32_t paintOp, bool close = false>
void paint(QDEParser& parser) {
    // The path has to be closed first, because finishPath takes it away and leaves an empty one.
    if (close) closePath(parser);
    parser.finishPath(paintOp);
}

template <uint32_t rule>
void clip(QDEParser& parser) {
    // W only notes the rule. The clip changes at the painting operator that follows, where
    // finishPath reads the rule and resets it. In "W n" the path clips and is not painted.
    parser.clipRule = rule;
}

using parse::Side;
// The two fill values serve both as painting operations, which can be combined with the stroke,
// and as rules for clipping.
constexpr uint32_t stroke = QDEPathStroke, fill = QDEPathFill, evenOddFill = QDEPathEvenOddFill;

// Keywords differ by case: in the colour operators small letters fill and capitals stroke. An
// entry made by `with` fixes the further arguments of a shared function, so that it fits the
// handler's signature. sc and scn have the same handler, which goes by the current space, so sc
// takes a pattern's name too. BX and EX do nothing, since unknown operators are kept as elements
// anywhere, not only between these two.
constexpr ContentOperator<ParserHandler> operators[] = {
    {"q", save},
    {"Q", restore},
    {"cm", parse::concatMatrix},
    {"w", setLineWidth},
    {"M", setMiterLimit},
    {"i", setFlatness},
    {"J", parse::setLineCap},
    {"j", parse::setLineJoin},
    {"d", parse::setDash},
    {"ri", parse::setIntent},
    {"gs", parse::setExtGState},

    {"m", addSegment<QDEMoveTo>},
    {"l", addSegment<QDELineTo>},
    {"c", addSegment<QDECurveTo>},
    {"v", addSegment<QDECurveToV>},
    {"y", addSegment<QDECurveToY>},
    {"re", addSegment<QDERect>},
    {"h", closePath},
    {"W", clip<fill>},
    {"W*", clip<evenOddFill>},

    {"S", paint<stroke>},
    {"s", paint<stroke, /*close=*/true>},
    {"f", paint<fill>},
    {"F", paint<fill>},
    {"f*", paint<evenOddFill>},
    {"B", paint<fill | stroke>},
    {"B*", paint<evenOddFill | stroke>},
    {"b", paint<fill | stroke, /*close=*/true>},
    {"b*", paint<evenOddFill | stroke, /*close=*/true>},
    {"n", paint<QDEPathInvisible>},

    {"g", with<parse::setDeviceColor, Side::Fill, atom::DeviceGray>},
    {"G", with<parse::setDeviceColor, Side::Stroke, atom::DeviceGray>},
    {"rg", with<parse::setDeviceColor, Side::Fill, atom::DeviceRGB>},
    {"RG", with<parse::setDeviceColor, Side::Stroke, atom::DeviceRGB>},
    {"k", with<parse::setDeviceColor, Side::Fill, atom::DeviceCMYK>},
    {"K", with<parse::setDeviceColor, Side::Stroke, atom::DeviceCMYK>},
    {"cs", with<parse::setColorSpace, Side::Fill>},
    {"CS", with<parse::setColorSpace, Side::Stroke>},
    {"sc", with<parse::setColor, Side::Fill>},
    {"scn", with<parse::setColor, Side::Fill>},
    {"SC", with<parse::setColor, Side::Stroke>},
    {"SCN", with<parse::setColor, Side::Stroke>},

    {"BT", beginText},
    {"ET", endText},
    {"Tc", setText<&QDEParseGState::charSpacing, QDECharSpacingSet>},
    {"Tw", setText<&QDEParseGState::wordSpacing, QDEWordSpacingSet>},
    {"Tz", setHorizontalScale},
    {"Ts", setText<&QDEParseGState::rise, QDERiseSet>},
    {"TL", setLeading},
    {"Tr", parse::setRenderMode},
    {"Tf", parse::setFont},
    {"Td", parse::moveText},
    {"TD", parse::moveTextAndSetLeading},
    {"Tm", parse::setTextMatrix},
    {"T*", parse::nextLine},
    {"Tj", parse::showString},
    {"TJ", parse::showArray},
    {"'", parse::showOnNextLine},
    {"\"", parse::showOnNextLineWithSpacing},

    {"Do", parse::QDEParserDo},
    {"sh", parse::paintShading},
    {"BI", parse::QDEParserInlineImage},
    {"BMC", parse::beginMarkedContent},
    {"BDC", parse::beginMarkedContentWithProperties},
    {"EMC", endMarkedContent},
    {"MP", parse::markPoint},
    {"DP", parse::markPointWithProperties},
    {"d0", parse::setGlyphWidth},
    {"d1", parse::setGlyphWidthAndBox},
    {"BX", doNothing},
    {"EX", doNothing},
};

}  // namespace

ParserHandler findParserHandler(std::string_view keyword) {
    // Built from the list when the program is compiled, so that a lookup needs no setup. A keyword
    // that has no handler gives null, and runOperator then makes an UnknownOperator of it.
    static constexpr OperatorTable<ParserHandler> table(operators);
    return table.find(keyword);
}

}  // namespace nimbrel
