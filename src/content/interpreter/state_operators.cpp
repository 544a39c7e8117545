// The operators of the general graphics state (ISO 32000-1, 8.4.4).
#include "content/interpreter/operators.h"
#include "objects/access.h"
#include "support/limits.h"

namespace nimbrel::op {
namespace {

// Lengths beyond the room of the array are dropped without a failure.
void addDashLength(DashPattern& dash, float length) {
    if (size_t(dash.count) < DashPattern::maxCount) dash.lengths[dash.count++] = length;
}

/// Reads [[lengths] phase].
std::optional<DashPattern> readDash(QabObj entry) {
    const std::optional<float> phase = asNumber(at(entry, 1));
    if (!phase || !isArray(at(entry, 0))) return std::nullopt;
    DashPattern dash{.phase = *phase};
    for (const QabObj length : elementsOf(at(entry, 0))) addDashLength(dash, asNumber(length).value_or(0));
    return dash;
}

/// Reads [font size].
void recordFont(QDContentMachine& machine, QabObj entry) {
    const std::optional<float> size = asNumber(at(entry, 1));
    if (!size || !isDict(at(entry, 0))) return;
    const QDFont font = valueOr<QDFont>(nullptr, [&] { return QDFontFromQabObj(at(entry, 0)); });
    if (font) machine.recordState(QD_DL_FONT, RecordedFont{font, *size});
}

/// These matter to the interpreter, whose boxes have room for the stroke.
void recordLineParameters(QDContentMachine& machine, QabObj dict) {
    // An entry that the dictionary lacks gives no value and leaves the parameter as it was.
    const auto record = [&](ElementKind kind, const auto& value) {
        if (value) machine.recordState(kind, *value);
    };
    record(QD_DL_LINE_CAP, getInt(dict, "LC"_atom));
    record(QD_DL_LINE_JOIN, getInt(dict, "LJ"_atom));
    record(QD_DL_MITER_LIMIT, getNumber(dict, "ML"_atom));
    record(QD_DL_LINE_WIDTH, getNumber(dict, "LW"_atom));
    record(QD_DL_DASH, readDash(get(dict, atom::D)));
}

}  // namespace

void save(QDContentMachine& machine) {
    // Checked first, so that a failure leaves the display list and the stack of states in step.
    require(machine.gstates.depth() < limit::contentNesting, error::TooComplex);
    machine.displayList.recordSave();
    machine.gstates.push();
}

void restore(QDContentMachine& machine) {
    // A Q without its q records nothing, which keeps the saves and restores in the list paired.
    if (machine.gstates.depth() == 0) return;
    machine.gstates.pop();
    machine.displayList.recordRestore();
}

void concatMatrix(QDContentMachine& machine) {
    // Operands that are not numbers count as 0. A matrix such as 1 2 2 4 0 0, with the determinant
    // 1 * 4 - 2 * 2 = 0, is not recorded.
    const auto [a, b, c, d, e, f] = machine.operands.popFloats<6>();
    if (QURealMatrixIsInvertible({a, b, c, d, e, f}))
        machine.recordState(QD_DL_CONCAT_MATRIX, FloatMatrix{a, b, c, d, e, f});
    else
        machine.skipToRestore();
}

void setNumber(QDContentMachine& machine, ElementKind kind) {
    machine.recordState(kind, machine.operands.pop().number);
}

void setChoice(QDContentMachine& machine, ElementKind kind, int32_t choices) {
    const int32_t choice = machine.operands.popInteger();
    // With three choices, 1.6 is rounded to 2 and passes, 3 fails, and -1 is recorded as 0.
    require(choice < choices, error::OperandTooLarge);
    machine.recordState(kind, std::max(choice, 0));
}

void setDash(QDContentMachine& machine) {
    // In [3 5] 2 d the phase lies on top and must be popped before topArray can see the closing
    // bracket.
    DashPattern dash{.phase = machine.operands.pop().number};
    const auto lengths = machine.operands.topArray();
    require(lengths.has_value(), error::BadDash);
    // Names are skipped, while other operands without a number, such as strings, add a length of
    // 0.
    for (const Operand& length : *lengths)
        if (length.type != Operand::Name && length.type != Operand::NewName) addDashLength(dash, length.number);
    // `lengths` is a view of the stack, so the array is dropped only after it has been read.
    machine.operands.dropArray(*lengths);
    machine.recordState(QD_DL_DASH, dash);
}

void setIntent(QDContentMachine& machine) { machine.recordState(QD_DL_RENDERING_INTENT, machine.operands.popName()); }

void setExtGState(QDContentMachine& machine) {
    const QabObj dict = machine.resource(atom::ExtGState, machine.operands.popName());
    // Comes before the test below, so a font reaches recordState even while graphics are not
    // recorded.
    recordFont(machine, get(dict, atom::Font));
    if (!machine.recordsGraphics() || !isDict(dict)) return;
    // Done before the comparison below, because w or another operator may have changed these since
    // the same dictionary was last set.
    recordLineParameters(machine, dict);

    // Setting the same dictionary again changes nothing, unless its soft mask comes to lie elsewhere.
    QDContentGState& state = machine.state();
    if (ObjKey(state.lastExtGState.object) == ObjKey(dict) && state.lastExtGState.ctm == state.ctmReal) return;
    state.lastExtGState = {dict, state.ctmReal};
    machine.displayList.append<ValueElement<QabObj>>(QD_DL_EXTGSTATE).value = dict;
}

}  // namespace nimbrel::op
