// The operators of text objects, text state, positioning and showing (ISO 32000-1, 9.3 and 9.4).
#include "content/interpreter/operators.h"
#include "content/interpreter/stand_in_font.h"
#include "content/interpreter/text_layout.h"
#include "document/document.h"
#include "fonts/font_record.h"
#include "objects/access.h"
#include "support/ownership.h"

namespace nimbrel::op {
namespace {

/// Stands in for the fonts that a document's resources lack.
struct MissingFont {
    // The dictionary is made when the record is built and then only read, so findFont can ask for
    // it again without making another.
    explicit MissingFont(QabDoc doc) : dict(makeStandInFont(doc)) {}
    QabObj dict;
};

// A font that fails to load comes back as null instead of as a failure, which lets findFont go on
// to its fallback.
QDFont loadFont(QabObj dict) {
    return valueOr<QDFont>(nullptr, [&] { return QDFontFromQabObj(dict); });
}

/// For a host's own content, which need not belong to a document.
QabObj missingFontOfNoDocument() {
    struct SharedFont {
        std::mutex lock;
        QabObj dict{};
    };
    auto& font = immortal<SharedFont>();
    // The lock covers both the test and the replacement, so two threads cannot make the dictionary
    // at the same time.
    const std::lock_guard lock(font.lock);
    // After a restart of the library, its handle may name another dictionary.
    if (!has(font.dict, atom::BaseFont)) font.dict = makeStandInFont(scratchDocument());
    return font.dict;
}

QDFont findFont(const QDContentMachine& machine, QUAtom name) {
    if (const QDFont font = loadFont(machine.resource(atom::Font, name))) return font;
    const QDDoc doc = QDDocFromQabDoc(machine.doc);
    return loadFont(doc ? doc->attachments.obtain<MissingFont>(machine.doc).dict : missingFontOfNoDocument());
}

void startLineAt(QDContentMachine& machine, float x, float y) {
    machine.recordState(QD_DL_TEXT_MOVE, QURealPoint{x, y});
    // The text position counts from the start of the line, so it returns to zero whenever that
    // start moves.
    machine.textPos = {};
}

void show(QDContentMachine& machine, const Operand& string) {
    // Outside a text object the string is dropped before the checks, so a missing font or a wrong
    // operand is no error there.
    if (!machine.inTextObject) return;
    require(machine.state().font, error::FontNotSet);
    require(string.isString(), error::WrongOperandType);
    QDDisplayListRecordShowText(machine, {&string, 1});
}

}  // namespace

void beginText(QDContentMachine& machine) {
    machine.recordState(QD_DL_BEGIN_TEXT);
    machine.inTextObject = true;
    machine.textPos = {};
}

void endText(QDContentMachine& machine) {
    machine.displayList.append(QD_DL_END_TEXT);
    machine.inTextObject = false;
}

void setHorizontalScaling(QDContentMachine& machine) {
    const float percent = machine.operands.pop().number;
    machine.recordState(QD_DL_HORIZ_SCALING, QUDoubleToFixedClamped(percent / 100.0));
}

void setFont(QDContentMachine& machine) {
    const float size = machine.operands.pop().number;
    const QUAtom name = machine.operands.popName();
    // The reference leads into the machine's table, so the assignment below keeps the font for
    // later uses of the name. A null result is looked up again next time.
    QDFont& font = machine.fonts[name];
    if (!font) font = findFont(machine, name);
    // Both operands are gone by now, and the font set before stays in force.
    if (!font) return;
    machine.recordState(QD_DL_FONT, RecordedFont{font, size});
}

void moveText(QDContentMachine& machine) {
    const auto [x, y] = machine.operands.popFloats<2>();
    startLineAt(machine, x, y);
}

void moveTextAndSetLeading(QDContentMachine& machine) {
    const auto [x, y] = machine.operands.popFloats<2>();
    // The leading is the negated vertical move: for 0 and -14 it becomes 14, and the line then
    // starts 14 units lower.
    machine.recordState(QD_DL_LEADING, -y);
    startLineAt(machine, x, y);
}

void nextLine(QDContentMachine& machine) {
    machine.recordState(QD_DL_NEXT_LINE);
    machine.textPos = {};
}

void setTextMatrix(QDContentMachine& machine) {
    const auto [a, b, c, d, e, f] = machine.operands.popFloats<6>();
    machine.recordState(QD_DL_TEXT_MATRIX, FloatMatrix{a, b, c, d, e, f});
    machine.textPos = {};
}

void showString(QDContentMachine& machine) { show(machine, machine.operands.pop()); }

void showArray(QDContentMachine& machine) {
    if (!machine.inTextObject) return;
    // The array stays on the stack while its pieces are in use and is dropped at the end.
    const auto pieces = machine.operands.topArray();
    require(pieces.has_value(), error::WrongOperandType);
    if (machine.state().font)
        QDDisplayListRecordShowText(machine, *pieces);
    else  // Numbers move nothing before the text has a size.
        require(std::ranges::none_of(*pieces, &Operand::isString), error::FontNotSet);
    machine.operands.dropArray(*pieces);
}

void showOnNextLine(QDContentMachine& machine) {
    // The operands come off in reverse order. With 2, 1 and a string, the string is taken first,
    // then 1 as character spacing and 2 as word spacing.
    const Operand string = machine.operands.pop();
    nextLine(machine);
    show(machine, string);
}

void showOnNextLineWithSpacing(QDContentMachine& machine) {
    const Operand string = machine.operands.pop();
    setNumber(machine, QD_DL_CHAR_SPACING);
    setNumber(machine, QD_DL_WORD_SPACING);
    nextLine(machine);
    show(machine, string);
}

}  // namespace nimbrel::op
