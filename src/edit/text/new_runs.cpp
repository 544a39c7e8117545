// Text that hosts add: strings, and glyphs that each have their place.
#include <algorithm>
#include <iterator>
#include <utility>

#include "edit/text/joined_runs.h"
#include "edit/text/run_geometry.h"
#include "fonts/cmap/cmap_registry.h"
#include "platform/code_page_conversion.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// What a host sets. A field that has its default does not count as set.
QDETextState stateFromHost(const QDETextState* given) {
    constexpr std::pair<uint32_t, int32_t QDETextState::*> fields[] = {
        {QDECharSpacingSet, &QDETextState::charSpacing},         {QDEWordSpacingSet, &QDETextState::wordSpacing},
        {QDERenderModeSet, &QDETextState::renderMode},           {QDEFontSizeSet, &QDETextState::fontSize},
        {QDEHorizontalScaleSet, &QDETextState::horizontalScale}, {QDERiseSet, &QDETextState::rise}};
    QDETextState state = defaultTextState;
    if (!given) return state;
    const uint32_t taken = given->setFlags | QDEFontSizeSet;
    for (const auto& [flag, field] : fields) {
        if (!(taken & flag) || given->*field == state.*field) continue;
        state.*field = given->*field;
        state.setFlags |= flag;
    }
    return state;
}

/// What all the runs have that one call adds.
struct RunStyle {
    QDEFontRec& font;
    const QDEGraphicState* state;
    const QDETextState* textState;
    const QUFixedMatrix* strokeMatrix;

    Ref<QDETextItemRec> makeRun(const Affine& matrix) const {
        require(state != nullptr);
        auto run = QDEObjNew<QDETextItemRec>();
        run->font = Ref(&font);
        takeStateFromHost(run->gstate, *state, sizeof *state);
        run->textState = stateFromHost(textState);
        run->textMatrix = matrix;
        if (strokeMatrix) run->strokeMatrix = QUFixedMatrixToReal(*strokeMatrix);
        return run;
    }
};

/// Where new runs go. A run that holds the place is split there.
size_t placeFor(QDETextRec& text, uint32_t flags, int32_t index) {
    if (flags != QDETextChar) return std::clamp<int64_t>(index, 0, text.runs.size());
    if (index >= text.firstCharacters(index).back()) return text.runs.size();
    QDETextSplitRunAt(&text, index);
    return QDETextGetRunForChar(&text, index);
}

// ---- Strings ----

/// Whether the codes are Japanese text in UTF-16, which has a yen sign where ASCII has the reverse solidus.
bool hasYenSign(QDEFontRec& font) {
    const auto& encoding = font.encoding();
    return encoding && encoding->cmap && encoding->cmap->unicodeKeyed && attrsOf(font).ordering == atom::Japan1;
}

void setCodes(QDETextItemRec& run, ByteView codes) {
    constexpr uint8_t yenSign = 0xA5;
    if (run.font->flags & QDEFontUnicodeText) {
        GlyphCodes glyphs = QDEFontStringToGlyphCodes(*run.font, codes);
        run.codes = std::move(glyphs.codes);
        run.glyphTexts = std::move(glyphs.meanings);
        return;
    }
    run.codes.assign(codes.begin(), codes.end());
    if (!hasYenSign(*run.font)) return;
    for (size_t i = 0; i + 1 < run.codes.size(); i += 2)
        if (run.codes[i] == 0 && run.codes[i + 1] == '\\') run.codes[i + 1] = yenSign;
}

// ---- Glyphs ----

/// The characters that a glyph stands for, as far as there are such values.
GlyphMeaning meaningOf(const QDEGlyphRec& glyph, std::span<const uint32_t> values) {
    GlyphMeaning meaning{};
    for (const int16_t index : hostArray(glyph.valueIndexes, glyph.indexCount)) {
        if (meaning.count == std::size(meaning.values) || index < 0 || size_t(index) >= values.size()) break;
        meaning.values[meaning.count++] = values[index];
    }
    return meaning;
}

bool hasTwoByteCodes(QDEFontRec& font) {
    const auto& encoding = font.encoding();
    return encoding && encoding->cmap && QDCMapIsTwoByteName(encoding->cmap->name);
}

/// The glyph of a character, or else of a code in the encoding that the font was made with.
GlyphCodes findGlyph(QDEFontRec& font, uint16_t code, uint32_t character) {
    if (code == 0) {
        std::u16string text;
        if (character != 0) appendUtf16(text, character);
        return glyphCodesOf(font, text, /*substitute=*/false);
    }
    Bytes string;
    appendBigEndian(string, code, code > 0xFF || hasTwoByteCodes(font) ? 2 : 1);
    return QDEFontStringToGlyphCodes(font, string);
}

/// `character` is 0 when it is not known.
void append(QDETextItemRec& run, uint16_t code, uint32_t character, GlyphMeaning meaning) {
    QDEFontRec& font = *run.font;
    const bool takesText = font.flags & QDEFontUnicodeText;
    if (font.hasGlyphCodes() && (takesText || code == 0)) {
        const GlyphCodes glyph = findGlyph(font, code, character);
        if (takesText && glyph.codes.empty()) return;
        code = glyph.codes.empty() ? 0 : glyph.meanings.front().code;
        if (meaning.count == 0 && code != 0) meaning = glyph.meanings.front();
    }
    if (!font.isComposite()) code &= 0xFF;
    const bool twoBytes = code > 0xFF || font.hasGlyphCodes() || (font.isComposite() && hasTwoByteCodes(font));
    appendBigEndian(run.codes, code, twoBytes ? 2 : 1);
    meaning.code = code;
    if (meaning.count > 0) run.glyphTexts.push_back(meaning);
}

bool hasPlace(const QDEGlyphRec& glyph) { return FloatToQUFixed(glyph.x) != 0 || FloatToQUFixed(glyph.y) != 0; }

std::vector<Ref<QDETextItemRec>> makeRuns(const QDEGlyphRun& given, const RunStyle& style, Affine matrix) {
    const std::span<const uint32_t> values = hostArray(given.values, given.valueCount);
    std::vector<Ref<QDETextItemRec>> runs;
    for (const QDEGlyphRec& glyph : hostArray(given.glyphs, given.glyphCount)) {
        if (hasPlace(glyph)) {
            matrix.e = glyph.x;
            matrix.f = glyph.y;
        }
        if (runs.empty() || hasPlace(glyph)) runs.push_back(style.makeRun(matrix));
        const GlyphMeaning meaning = meaningOf(glyph, values);
        // Without indexes, there is a value for each glyph.
        const size_t position = &glyph - given.glyphs;
        const uint32_t character = meaning.count > 0          ? meaning.values[0]
                                   : position < values.size() ? values[position]
                                                              : 0;
        append(*runs.back(), glyph.code, character, meaning);
    }
    return runs;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDETextAdd(QDEText text, uint32_t flags, int32_t index, const uint8_t* codes, uint32_t length, QDEFont font,
                const QDEGraphicState* state, int32_t, const QDETextState* textState, int32_t,
                const QUFixedMatrix* matrix, const QUFixedMatrix* strokeMatrix) {
    guarded([&] {
        auto& record = checked<QDETextRec>(text);
        require(matrix && (codes || length == 0));
        auto run = RunStyle{checked<QDEFontRec>(font), state, textState, strokeMatrix}.makeRun(toAffine(*matrix));
        setCodes(*run, {codes, length});
        const size_t place = placeFor(record, flags, index);
        record.runs.insert(place, std::move(run));
        record.runsChanged(place);
    });
}

void QDETextAddGlyphs(QDEText text, uint32_t flags, int32_t index, const QDEGlyphRun* glyphs, QDEFont font,
                      const QDEGraphicState* state, int32_t, const QDETextState* textState, int32_t,
                      const QUFixedMatrix* matrix, const QUFixedMatrix* strokeMatrix) {
    guarded([&] {
        auto& record = checked<QDETextRec>(text);
        require(glyphs != nullptr);
        if (glyphs->glyphCount < 1) return;
        const RunStyle style{checked<QDEFontRec>(font), state, textState, strokeMatrix};
        require(style.font.flags != 0 && matrix);
        auto runs = makeRuns(*glyphs, style, toAffine(*matrix));
        const size_t place = placeFor(record, flags, index);
        size_t end = place;
        for (auto& run : runs) record.runs.insert(end++, std::move(run));
        // Only the new runs and their neighbours, since a host may add very many.
        QDETextMergeRuns(record, std::max<size_t>(place, 1) - 1, end + 1);
    });
}
