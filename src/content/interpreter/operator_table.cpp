// Which function handles which keyword of a content stream.
#include "content/interpreter/operator_lookup.h"
#include "content/interpreter/operators.h"

namespace nimbrel {
namespace {

// Fails when the stack is empty, as pop() does.
void dropOperand(QDContentMachine& machine) { machine.operands.pop(); }

void beginCompatibility(QDContentMachine& machine) { ++machine.compatibilityDepth; }
// The comparison yields 0 or 1, so an EX without its BX leaves the depth at 0 rather than below
// it.
void endCompatibility(QDContentMachine& machine) { machine.compatibilityDepth -= machine.compatibilityDepth > 0; }

// Exclusive upper limits for setChoice: 0, 1 and 2 pass, 3 fails with OperandTooLarge, and a
// negative number becomes 0.
constexpr int32_t lineCapCount = 3, lineJoinCount = 3;
// Bits that the painting entries below join with |. op::paint closes the path before it records
// it, so `close | stroke` strokes the closing segment too.
constexpr uint8_t close = QDPathClose, stroke = QDPathStroke, fill = QDPathFill, evenOddFill = QDPathEvenOddFill;

// The order does not matter, but a keyword must be unique and at most eight bytes long, as its
// bytes packed into 64 bits are its key. A repeated one silently replaces the earlier handler,
// even one of commonOperators. These 72 entries and the 9 common ones share 256 slots, of which
// some must stay free, since the search for an unknown keyword ends at a free slot. An operator
// that takes arguments besides the machine is wrapped in `with`, which makes a function for that
// set of arguments.
constexpr ContentOperator<OperatorHandler> operators[] = {
    {"q", op::save},
    {"Q", op::restore},
    {"cm", op::concatMatrix},
    {"w", with<op::setNumber, QD_DL_LINE_WIDTH>},
    {"J", with<op::setChoice, QD_DL_LINE_CAP, lineCapCount>},
    {"j", with<op::setChoice, QD_DL_LINE_JOIN, lineJoinCount>},
    {"M", with<op::setNumber, QD_DL_MITER_LIMIT>},
    {"d", op::setDash},
    {"i", with<op::setNumber, QD_DL_FLATNESS>},
    {"ri", op::setIntent},
    {"gs", op::setExtGState},

    {"m", op::moveTo},
    {"l", op::lineTo},
    {"c", op::curveTo},
    {"v", op::curveToV},
    {"y", op::curveToY},
    {"re", op::rectangle},
    {"h", op::closePath},
    {"W", with<op::clip, PathOp::ClipNonZero>},
    {"W*", with<op::clip, PathOp::ClipEvenOdd>},

    {"S", with<op::paint, stroke>},
    {"s", with<op::paint, close | stroke>},
    {"f", with<op::paint, fill>},
    {"F", with<op::paint, fill>},
    {"f*", with<op::paint, evenOddFill>},
    {"B", with<op::paint, fill | stroke>},
    {"B*", with<op::paint, evenOddFill | stroke>},
    {"b", with<op::paint, close | fill | stroke>},
    {"b*", with<op::paint, close | evenOddFill | stroke>},
    {"n", with<op::paint, 0>},

    {"g", with<op::setDeviceColor, QD_DL_FILL_COLOR, atom::DeviceGray, 1>},
    {"G", with<op::setDeviceColor, QD_DL_STROKE_COLOR, atom::DeviceGray, 1>},
    {"rg", with<op::setDeviceColor, QD_DL_FILL_COLOR, atom::DeviceRGB, 3>},
    {"RG", with<op::setDeviceColor, QD_DL_STROKE_COLOR, atom::DeviceRGB, 3>},
    {"k", with<op::setDeviceColor, QD_DL_FILL_COLOR, atom::DeviceCMYK, 4>},
    {"K", with<op::setDeviceColor, QD_DL_STROKE_COLOR, atom::DeviceCMYK, 4>},
    {"cs", with<op::setColorSpace, QD_DL_FILL_COLOR>},
    {"CS", with<op::setColorSpace, QD_DL_STROKE_COLOR>},
    {"sc", with<op::setColor, QD_DL_FILL_COLOR>},
    {"scn", with<op::setColor, QD_DL_FILL_COLOR>},
    {"SC", with<op::setColor, QD_DL_STROKE_COLOR>},
    {"SCN", with<op::setColor, QD_DL_STROKE_COLOR>},

    {"BT", op::beginText},
    {"ET", op::endText},
    {"Tc", with<op::setNumber, QD_DL_CHAR_SPACING>},
    {"Tw", with<op::setNumber, QD_DL_WORD_SPACING>},
    {"Tz", op::setHorizontalScaling},
    {"TL", with<op::setNumber, QD_DL_LEADING>},
    {"Tf", op::setFont},
    {"Tr", with<op::setChoice, QD_DL_TEXT_RENDER_MODE, textModeCount>},
    {"Ts", with<op::setNumber, QD_DL_TEXT_RISE>},
    {"Td", op::moveText},
    {"TD", op::moveTextAndSetLeading},
    {"Tm", op::setTextMatrix},
    {"T*", op::nextLine},
    {"Tj", op::showString},
    {"TJ", op::showArray},
    {"'", op::showOnNextLine},
    {"\"", op::showOnNextLineWithSpacing},

    {"Do", op::paintXObject},
    {"sh", op::paintShading},
    {"BI", op::inlineImage},
    {"BMC", op::beginMarkedContent},
    {"BDC", op::beginMarkedContentWithProperties},
    {"EMC", op::endMarkedContent},
    {"MP", dropOperand},
    {"DP", op::markPointWithProperties},
    {"d0", with<op::setGlyphMetrics, QD_DL_GLYPH_WIDTH, 2>},
    {"d1", with<op::setGlyphMetrics, QD_DL_GLYPH_WIDTH_BBOX, 6>},
    {"BX", beginCompatibility},
    {"EX", endCompatibility},
    {"PS", dropOperand},
};

}  // namespace

OperatorHandler findOperator(std::string_view keyword) {
    // Filled at compile time, so the first call has nothing to build and threads share constant
    // data. An empty keyword has the key 0, which also marks a free slot, and so finds null.
    static constexpr OperatorTable<OperatorHandler> table(operators);
    return table.find(keyword);
}

}  // namespace nimbrel
