// The operators of the general graphics state (ISO 32000-1, 8.4.4).
#include <algorithm>

#include "edit/parse/operators.h"
#include "edit/resources/operator_entries.h"
#include "objects/access.h"

namespace nimbrel::parse {
namespace {

/// What a parameter dictionary sets although operators can override it.
void takeParameters(QDEParser& parser, QabObj dict) {
    // changePaint, not paint, so that the next element gets a record with the new values.
    takeOperatorEntries(parser.state().changePaint(), dict);
    const QabObj font = get(dict, atom::Font);
    // Without a dictionary as its first item, the entry leaves both font and size as they were.
    // With one, a size that is no number counts as 0.
    if (!isDict(at(font, 0))) return;
    parser.state().font = parser.resources.font(at(font, 0));
    parser.state().setFontSize(asNumber(at(font, 1)).value_or(0));
}

void setParameters(QDEParser& parser, QabObj dict) {
    GState& paint = parser.state().changePaint();
    auto* current = static_cast<QDEExtGStateRec*>(paint.extGState);
    // The merge starts from the state in force, so successive dictionaries add up.
    paint.extGState = parser.resources.extGState(current, dict, toReal(parser.state().ctm));
    paint.setFlags |= QDEExtGStateSet;
    takeParameters(parser, dict);
}

}  // namespace

void concatMatrix(QDEParser& parser) {
    const auto [a, b, c, d, e, f] = parser.operands.popCoordinates<6>();
    // What is drawn under a singular matrix does not show. It is kept as something tiny and far away.
    constexpr float tiny = 0.001F, farAway = 65536;  // given
    const bool shows = QURealMatrixIsInvertible({a, b, c, d, e, f});
    FloatMatrix& ctm = parser.state().ctm;
    // The new matrix applies first, then the old CTM. With 2 0 0 2 10 0 under a shift by (5, 5),
    // the point (1, 1) goes to (12, 2) and then to (17, 7).
    ctm = (shows ? FloatMatrix{a, b, c, d, e, f} : FloatMatrix{tiny, 0, 0, tiny, farAway, farAway}).then(ctm);
}

void setLineCap(QDEParser& parser) {
    GState& paint = parser.state().changePaint();
    paint.lineCap = parser.operands.popInteger();
    paint.setFlags |= QDELineCapSet;
}

void setLineJoin(QDEParser& parser) {
    GState& paint = parser.state().changePaint();
    paint.lineJoin = parser.operands.popInteger();
    paint.setFlags |= QDELineJoinSet;
}

void setDash(QDEParser& parser) {
    // The phase lies on top of the array, so it has to be popped first. For [3 2] 1 the phase is
    // 1, the lengths are 3 and 2, and the count is 2.
    Dash dash{.phase = contentLength(parser.operands.pop().number)};
    const auto operands = parser.operands.topArray();
    require(operands.has_value(), error::BadDash);
    std::vector<double> lengths;
    for (const Operand& length : *operands)
        if (length.isNumber()) lengths.push_back(contentLength(length.number));
    // The lengths have been copied by now; `operands` is not read after this.
    parser.operands.dropArray(*operands);
    // A pattern too long for the fixed array of Dash takes the way of gs, as a dictionary with a D
    // entry. This check also guards the copy below.
    if (lengths.size() > mostDashLengths) return setParameters(parser, parser.resources.longDash(lengths, dash.phase));

    std::ranges::copy(lengths, dash.lengths.begin());
    dash.count = int64_t(lengths.size());
    GState& paint = parser.state().changePaint();
    paint.dash = dash;
    paint.setFlags |= QDEDashSet;
}

void setIntent(QDEParser& parser) {
    GState& paint = parser.state().changePaint();
    paint.renderIntent = parser.operands.popNewName();
    paint.setFlags |= QDERenderIntentSet;
}

void setExtGState(QDEParser& parser) {
    const QUAtom name = parser.operands.popName();
    const QabObj dict = parser.resources.QDEParserFindResource(atom::ExtGState, name);
    // A name that leads to no dictionary changes nothing in the state, though the lookup has noted
    // it.
    if (isDict(dict)) setParameters(parser, dict);
}

}  // namespace nimbrel::parse
