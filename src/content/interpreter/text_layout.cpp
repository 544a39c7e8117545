/*
 * Turns the strings and adjustments of a text operator into arrays of codes, glyphs, widths and
 * positions, and records them as one element of the display list. The pieces are checked and
 * counted first, so that the arrays can be taken from the arena at their final size. They are then
 * laid out in order along one running advance, measured in em, which gives both the glyph
 * positions and the bounds. The machine's text position moves last, since the element must keep
 * the one where the text starts.
 */
#include "content/interpreter/text_layout.h"

#include "fonts/font_widths.h"
#include "support/call_bounds.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

constexpr float unitsPerEm = 1000;

/// The extent of a font's glyphs across the line, in em from the line.
struct Extent {
    float low, high;
};

Extent extentAcrossLine(const QDFontRec& font, bool mirrored) {
    // A box of 0.3 em or less, such as one of zeros, is not believed.
    constexpr float smallestCredible = 0.3f;
    const YRipRect box = toRect(font.metrics.fontBBox);
    if (font.wMode == 1) {
        const bool credible = box.width() / unitsPerEm > smallestCredible;
        const float left = credible ? box.left / unitsPerEm : 0, right = credible ? box.right / unitsPerEm : 1;
        // Shifts the box left by half its right edge: without a credible box, 0 to 1 becomes -0.5
        // to 0.5.
        return {left - right / 2, right / 2};
    }
    if (font.subtype == atom::Type3) {
        const YRipRect glyphs = type3GlyphBox(font, mirrored);
        return {glyphs.bottom, glyphs.top};
    }
    // Glyphs may be larger than the box that their font gives.
    constexpr Extent ofUsualLetters = {-0.25f, 1};
    if (box.height() / unitsPerEm <= smallestCredible) return ofUsualLetters;
    // The box can only widen the usual extent: -300 to 900 gives -0.3 to 1.
    return {std::min(box.bottom / unitsPerEm, ofUsualLetters.low), std::max(box.top / unitsPerEm, ofUsualLetters.high)};
}

/// Fills the arrays of a text element, one piece after the other. Distances are in em along the line.
class TextLayout {
public:
    // The state must have a font. Each byte gets one entry, and one more position and code close
    // the last string.
    TextLayout(const QDContentGState& state, Arena& arena, size_t byteCount, size_t stringCount)
        : font_(*state.font),
          vertical_(font_.wMode == 1),
          charSpacing_(spacingInEm(state.charSpacing, state.fontSize)),
          wordSpacing_(spacingInEm(state.wordSpacing, state.fontSize)),
          runs_(arena.makeArray<GlyphRun>(stringCount)),
          positions_(arena.makeArray<QUFixed>(byteCount + 1)),
          glyphs_(arena.makeArray<QUAtom>(byteCount)),
          widths_(arena.makeArray<int16_t>(byteCount)),
          codes_(arena.makeArray<uint8_t>(byteCount + 1)) {}

    bool isVertical() const { return vertical_; }
    QUFixed advance() const { return advance_; }

    void addAdjustment(float thousandths) {
        // Horizontally, 120 moves back by 0.12 em; vertically it adds 0.12, as the advance there
        // counts downwards.
        lastAdjustment_ = QUDoubleToFixedClamped((vertical_ ? thousandths : -thousandths) / unitsPerEm);
        moveBy(lastAdjustment_);
    }

    void addString(ByteView bytes) {
        GlyphRun run{.advanceBefore = lastAdjustment_, .first = int32_t(count_), .count = int32_t(bytes.size())};
        includeInBounds();
        while (!bytes.empty()) {
            const ShownCode code = nextShownCode(&font_, bytes);
            const size_t length = std::min<size_t>(code.length, bytes.size());
            addEntry(code.firstByte, code.width, code.glyphName);
            // The further bytes of a code get entries without width or glyph, so that entries and
            // bytes keep the same index.
            for (size_t i = 1; i < length; ++i) addEntry(bytes[i], 0, 0);
            run.ligatures += code.glyphName == atom::fi || code.glyphName == atom::fl;
            moveBy(int64_t(code.advance) + charSpacing_ + (code.isWordSpace ? wordSpacing_ : 0));
            bytes = bytes.subspan(length);
        }
        includeInBounds();
        // The next string overwrites this closing position, so the run keeps its own end.
        run.end = positions_[count_] = advance_;
        codes_[count_] = 0;
        runs_[runCount_++] = run;
    }

    /// Where the glyphs are thought to lie, in em, when the matrix draws them.
    YRipRect bounds(const FloatMatrix& m) const {
        // A negative determinant means that the matrix mirrors.
        const Extent across = extentAcrossLine(font_, /*mirrored=*/m.a * m.d < m.b * m.c);
        const float first = toFloat(lowest_), last = toFloat(highest_);
        // Leaves one em of room at either end: advances from 0 to 2 give a top of 1 and a bottom
        // of -3.
        if (vertical_) return {across.low, 1 - first, across.high, -last - 1};
        // A glyph may reach out of its advance, most of all a slanted one.
        constexpr float overhangBefore = 0.125f, overhangAfter = 0.5f;
        return {first - overhangBefore, across.high, last + overhangAfter, across.low};
    }

    void storeIn(TextElement& element) const {
        element.vertical = vertical_;
        element.count = int32_t(count_);
        element.runs = runs_;
        element.codes = codes_.data();
        element.positions = positions_.data();
        element.widths = widths_.data();
        element.glyphs = glyphs_.data();
    }

private:
    QUFixed spacingInEm(float spacing, float fontSize) const {
        // Without a font size there is no em to divide by. Otherwise a spacing of 2 at size 10 is
        // 0.2, or -0.2 in vertical text.
        if (spacing == 0 || fontSize == 0) return 0;
        return QUDoubleToFixedClamped(spacing / (vertical_ ? -fontSize : fontSize));
    }

    void addEntry(uint8_t byte, int16_t width, QUAtom glyph) {
        codes_[count_] = byte;
        positions_[count_] = advance_;
        widths_[count_] = width;
        glyphs_[count_++] = glyph;
    }

    void moveBy(int64_t distance) {
        // The range leaves out INT32_MIN, because the advance of vertical text is negated later
        // and that value has no positive counterpart.
        advance_ = QUFixed(std::clamp<int64_t>(advance_ + distance, -INT32_MAX, INT32_MAX));
    }

    void includeInBounds() {
        lowest_ = std::min(lowest_, advance_);
        highest_ = std::max(highest_, advance_);
    }

    const QDFontRec& font_;
    // Must be declared before the spacings, whose initializers read it.
    const bool vertical_;
    const QUFixed charSpacing_, wordSpacing_;

    std::span<GlyphRun> runs_;
    std::span<QUFixed> positions_;
    std::span<QUAtom> glyphs_;
    std::span<int16_t> widths_;
    std::span<uint8_t> codes_;
    size_t runCount_ = 0, count_ = 0;

    QUFixed advance_ = 0, lastAdjustment_ = 0;
    // Inverted at first, so that the first string sets both. bounds() therefore needs at least one
    // string.
    QUFixed lowest_ = INT32_MAX, highest_ = INT32_MIN;
};

void recordElement(QDContentMachine& machine, const TextLayout& layout) {
    const QDContentGState& state = machine.state();
    const bool isClip = clips(TextMode{state.renderMode});
    auto& element = machine.displayList.append<TextElement>(QD_DL_SHOW_TEXT);
    layout.storeIn(element);
    element.textPos = machine.textPos;
    const FloatMatrix matrix = QDTextRenderMatrix(state, machine.textPos);
    element.box = YRipMatrixTransformRect(layout.bounds(matrix), matrix);
    element.alwaysPlayed = isClip || layout.isVertical() || state.font->subtype == atom::Type3;
    if (isClip) machine.displayList.narrowRegion(element.box);
    machine.displayList.include(element.box);
}

}  // namespace

void QDDisplayListRecordShowText(QDContentMachine& machine, std::span<const Operand> pieces) {
    size_t byteCount = 0, stringCount = 0;
    for (const Operand& piece : pieces) {
        // A wrong piece fails here, before anything is recorded or moved.
        require(piece.isString() || piece.isNumber(), error::WrongOperandType);
        // The length of a number is 0.
        byteCount += piece.length;
        stringCount += piece.isString();
    }

    Arena unkept;  // Without glyphs there is no element, and so nothing that would let the list's memory be reused.
    TextLayout layout(machine.state(), byteCount > 0 ? machine.displayList.arena() : unkept, byteCount, stringCount);
    for (const Operand& piece : pieces) {
        if (piece.isString())
            layout.addString(asBytes(machine.operands.bytesOf(piece)));
        else
            layout.addAdjustment(piece.number);
    }
    if (byteCount > 0) recordElement(machine, layout);

    // Numbers alone move the position as well: in horizontal text, [-500] TJ adds half an em
    // without an element.
    if (layout.isVertical())
        QDTextAdvance(machine.state(), machine.textPos, 0, -layout.advance());
    else
        QDTextAdvance(machine.state(), machine.textPos, layout.advance(), 0);
}

}  // namespace nimbrel
