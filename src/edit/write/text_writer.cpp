/*
 * Writes the runs of a text between BT and ET, for painting in QDEWriteText and for clipping in
 * writeClippingText. Both put state and font in force and then hand each run to writeRun. Strings
 * and adjustments gather in strings_ until finishStrings writes them as one Tj or TJ, which has to
 * happen before an operator that changes state or position. pen_ follows the end of the last
 * string, and lineStart_ is where Td counts from.
 */
#include "edit/write/text_writer.h"

#include <algorithm>
#include <cstring>

#include "edit/text/run_geometry.h"
#include "render/frontend/text_mode.h"

namespace nimbrel {
namespace {

// Compares bits, so 0 and -0 count as different, which costs no more than an extra Tm.
bool equal(const Affine& a, const Affine& b) { return std::memcmp(&a, &b, sizeof a) == 0; }
bool equal(FloatPoint a, FloatPoint b) { return a.x == b.x && a.y == b.y; }

const QDETextState& textStateOf(const QDETextItemRec& run) { return run.textState ? *run.textState : defaultTextState; }

uint32_t paintedFields(TextMode mode) {
    switch (mode) {
        case TextMode::Fill: return fillFields;
        case TextMode::Stroke: return strokeFields;
        case TextMode::FillAndStroke: return fillFields | strokeFields;
        default: return 0;
    }
}

}  // namespace

void TextWriter::QDEWriteText(const QDETextRec& text) {
    // Tells StateWriter in advance that the state may change between runs, while the text object
    // is open.
    const bool changes = std::ranges::any_of(
        text.runs, [&](const Ref<QDETextItemRec>& run) { return !looksTheSame(*run, *text.runs.front()); });
    const QDETextItemRec* previous = nullptr;
    for (const Ref<QDETextItemRec>& run : text.runs) {
        if (!run->font || run->codes.empty()) continue;
        if (!previous || !looksTheSame(*previous, *run)) {
            // What a text clips is said by the clips of the elements that follow it.
            QDETextState state = textStateOf(*run);
            // Keeps the part of the mode that paints: 5, which strokes and clips, becomes 1, which
            // only strokes.
            state.renderMode &= int32_t(TextMode::Invisible);
            const NeededState needed = {.matrix = run->strokeMatrix.value_or(text.realMatrix),
                                        .graphics = state_.stateOf(run->gstate),
                                        .painted = paintedFields(TextMode{state.renderMode}),
                                        .text = &state,
                                        .willChange = changes};
            finishStrings();
            // q, Q and cm cannot stand in a text object, so it ends here if the new state needs
            // them.
            if (isOpen_ && !state_.canUpdate(needed)) end();
            if (isOpen_)
                state_.update(needed);
            else
                state_.enter(needed);
            begin();
            setFont(run->font, textStateOf(*run).fontSize);
            // Leads from the space of the text to that of the matrix in force. If the text scales
            // by 2 and the stroke matrix by 4, this scales by 0.5, so the letters keep their size
            // while lines are drawn at a scale of 4.
            space_ = text.exactMatrix().then(toAffine(needed.matrix).inverse().value_or(Affine()));
        }
        writeRun(*run);
        previous = run.get();
    }
    end();
}

void TextWriter::writeClippingText(const QDETextRec& text) {
    space_ = text.exactMatrix();
    for (const Ref<QDETextItemRec>& run : text.runs) {
        if (!run->font || run->codes.empty()) continue;
        QDETextState state = textStateOf(*run);
        state.renderMode = int32_t(TextMode::ClipOnly);
        finishStrings();
        // Opens a text object only for the first run. All runs share it, since the clip is made at
        // ET from all its letters together.
        begin();
        state_.QDEWriteTextState(state);
        setFont(run->font, textStateOf(*run).fontSize);
        writeRun(*run);
    }
    end();
}

void TextWriter::begin() {
    if (std::exchange(isOpen_, true)) return;
    out_.op("BT");
    // BT sets the text matrix and the line back to their start, but leaves the font and the text
    // state alone.
    textMatrix_ = {};
    lineStart_ = lineOffset_ = pen_ = {};
    lineIsEmpty_ = true;
}

void TextWriter::end() {
    if (!isOpen_) return;
    finishStrings();
    out_.op("ET");
    isOpen_ = false;
}

void TextWriter::setFont(const Ref<QDEFontRec>& font, QUFixed size) {
    if (font != font_) {
        font_ = font;
        codes_ = font->codes();
        fontName_ = resources_.nameOf(atom::Font, "F", QDEFontGetDictForDoc(*font, target_));
    }
    // Called even for an unchanged font, since a Q may have brought back another one.
    state_.setFont(fontName_, size);
}

void TextWriter::writeRun(const QDETextItemRec& run) {
    const Affine matrix = run.textMatrix.then(space_);
    if (!equal(matrix, textMatrix_)) {
        finishStrings();
        out_.matrixOp("Tm", matrix);
        textMatrix_ = matrix;
        lineStart_ = lineOffset_ = pen_ = {};
        lineIsEmpty_ = true;
    }

    const FloatPoint start = run.lineOffset + run.stringOffset;
    // Nothing is before the string on its line.
    const bool startsLine = equal(run.stringOffset, {}) || !equal(run.lineOffset, lineOffset_);
    if (lineIsEmpty_ || startsLine) moveTo(start);
    lineOffset_ = run.lineOffset;
    adjustTo(run, start + run.adjustment);

    strings_.string(asText(run.codes));
    QDEFontMarkCodesUsed(*run.font, target_, run.codes, run.glyphTexts);
    ++stringCount_;
    lineIsEmpty_ = false;
    const RunGeometry geometry(run, codes_);
    pen_ = pen_ + geometry.sizing().mapVector(geometry.advance(run.codes));
}

void TextWriter::moveTo(FloatPoint position) {
    if (equal(position, pen_)) return;
    finishStrings();
    // Td counts from the start of the line and not from the pen. From a line at (10, 700) to (10,
    // 688) it gets 0 and -12.
    out_.op("Td", position.x - lineStart_.x, position.y - lineStart_.y);
    lineStart_ = pen_ = position;
}

/// Moves along the line by a number between two strings, as far as that is possible.
void TextWriter::adjustTo(const QDETextItemRec& run, FloatPoint position) {
    if (equal(position, pen_)) return;
    // In thousandths of the font size.
    constexpr double invisible = 0.0005;
    const QDETextState& state = textStateOf(run);
    const bool isVertical = codes_.isVertical();
    const FloatPoint gap = position - pen_;
    const double across = isVertical ? gap.x : gap.y;
    // At size 12 and a scale of 100 this is 0.012. A gap of 1.2 to the right then gives the number
    // -100, as TJ subtracts its numbers.
    const double unit =
        QUFixedToFloat(state.fontSize) / 1000 * (isVertical ? 1 : QUFixedToFloat(state.horizontalScale) / 100);
    // A number moves only along the line, so a shift across it needs Td, and so does a unit of 0,
    // which cannot be divided by.
    if (std::abs(across) > invisible * std::abs(unit) || unit == 0) return moveTo(position);

    const double number = -(isVertical ? gap.y : gap.x) / unit;
    // pen_ is left as it is, so tiny gaps add up and are corrected once they are large enough.
    if (std::abs(number) < invisible) return;
    strings_.number(number, 3);
    hasAdjustments_ = true;
    (isVertical ? pen_.y : pen_.x) = isVertical ? position.y : position.x;
}

void TextWriter::finishStrings() {
    if (stringCount_ == 0) return;
    if (stringCount_ == 1 && !hasAdjustments_)
        out_.raw(strings_.text()).op("Tj");
    else
        out_.raw("[").raw(strings_.text()).raw("] ").op("TJ");
    strings_.clear();
    stringCount_ = 0;
    hasAdjustments_ = false;
}

}  // namespace nimbrel
