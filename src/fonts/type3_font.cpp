// Type 3 fonts, whose glyphs are content streams (ISO 32000-1, 9.6.5).
#include "document/number_arrays.h"
#include "fonts/font_builder.h"
#include "fonts/standard_fonts.h"
#include "geometry/public_types.h"
#include "objects/access.h"
#include "objects/read/content_lexer.h"
#include "objects/streams/whole_stream.h"
#include "platform/code_page_conversion.h"
#include "support/atoms.h"
#include "support/files/waiting.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

using Kind = ContentToken::Kind;

/// Glyphs that are on average wider than this many em have their widths in thousandths already.
constexpr int64_t widestCredibleAverage = 10 * QUFixedOne;  // given

// Needs fontMatrixReal to be set already. Codes that the font gives no number for keep the width
// 0, and codes outside 0 to 255 are passed over.
void readWidths(FontDetails& font) {
    const WidthRange range = QDFontReadWidthRange(font.fontDict);
    font.firstChar = range.first;
    font.type3Widths.assign(256, 0);
    int64_t sum = 0, count = 0;
    for (int32_t code = std::max(range.first, 0); code <= std::min(range.last, 255); ++code) {
        // The array starts at the font's first code: with first = -3, code 0 reads item 3. The
        // subtraction is done in 64 bits because a very low first code would overflow 32.
        const double width = asNumber(at(range.widths, size_t(int64_t(code) - range.first))).value_or(0);
        const QUFixed transformed = font.type3Widths[code] = QUDoubleToFixedClamped(width * font.fontMatrixReal.a);
        sum += transformed;
        count += transformed != 0;
    }
    // Compares the average of the nonzero widths without dividing, so a font without widths gets
    // 1000. A width of 500 becomes 0.5 em under a matrix with a = 0.001, which gives 1000; with a
    // = 1 it stays 500 em, which gives 1.
    font.type3WidthScale = sum <= count * widestCredibleAverage ? 1000 : 1;
}

/// Reads the operands of the leading d0 or d1, and tells whether it is a complete d1.
bool readWidthOperator(ContentLexer& lexer, GlyphProgram& glyph) {
    constexpr int tokenLimit = 10;  // given
    size_t count = 0;
    for (int i = 0; i < tokenLimit; ++i) {
        const ContentToken token = lexer.next();
        // Taken before this token is stored, so it tells whether the earlier tokens filled all
        // operands. Further numbers are dropped.
        const bool full = count == glyph.operands.size();
        if (token.kind == Kind::Integer || token.kind == Kind::Real) {
            if (!full)
                glyph.operands[count++] =
                    QURealToFixedClamped(token.kind == Kind::Real ? token.real : float(token.integer));
        } else if (token.isKeyword("d1")) {
            return full;
        } else if (token.isKeyword("d0") || full) {
            // Other tokens are skipped while operands are still lacking; once there are enough,
            // anything but a number or d1 ends the search.
            break;
        }
    }
    return false;
}

bool setsColour(ContentLexer& lexer) {
    constexpr std::string_view colourOperators[] = {"g", "rg", "k", "sc", "scn", "G", "RG", "K", "SC", "SCN"};
    // The scan stops at BI because raw image data follow it, whose bytes could look like
    // operators.
    for (ContentToken token = lexer.next(); token.kind != Kind::End && !token.isKeyword("BI"); token = lexer.next())
        if (token.kind == Kind::Keyword && std::ranges::count(colourOperators, token.text)) return true;
    return false;
}

// The result is never null. A stream that is empty or fails to read gives a program marked as bad,
// which can be kept like any other.
std::shared_ptr<const GlyphProgram> readProgram(QabObj stream) {
    const auto glyph = std::make_shared<GlyphProgram>(GlyphProgram{.stream = stream});
    glyph->bad = attempt([&] {
                     glyph->bytes = readWholeStream(stream, limit::programTextBytes).value_or(Bytes());
                     require(!glyph->bytes.empty());
                     ContentLexer lexer(glyph->bytes);
                     // A complete d1 settles the matter without a scan. Otherwise setsColour goes
                     // on from where readWidthOperator left the lexer.
                     glyph->uncoloured = readWidthOperator(lexer, *glyph) || !setsColour(lexer);
                 }) != 0;
    return glyph;
}

}  // namespace

void readType3Font(QDFontRec& font) {
    QDFontGetStdMetrics(atom::Helvetica, font.metrics);
    font.codePage = codePage::Western;
    QDArrayToFixedRect(get(font.fontDict, atom::FontBBox), &font.type3BBox);
    QDArrayToFixedMatrix(get(font.fontDict, atom::FontMatrix), &font.fontMatrix);
    QDArrayToRealMatrix(get(font.fontDict, atom::FontMatrix), &font.fontMatrixReal);
    // Must follow the reading of the matrix, by which the widths are multiplied.
    readWidths(font);

    font.charProcs = get(font.fontDict, atom::CharProcs);
    for (const auto [name, stream] : pairsOf(font.charProcs))
        font.glyphProcs.push_back({.name = name, .stream = stream});
    // glyphProgramOf finds its glyph by binary search and relies on this order.
    std::ranges::sort(font.glyphProcs, {}, &GlyphProc::name);
}

// The average size of the nonzero widths in relation to a usual 0.5 em: widths of 2 and 4 average
// 3 and give 6. A font without widths gives 1.
float type3GlyphScale(const QDFontRec& font) {
    constexpr float usualWidth = 0.5f;
    float sum = 0, count = 0;
    for (const QUFixed width : font.type3Widths) {
        sum += std::abs(toFloat(width));
        count += width != 0;
    }
    return count > 0 ? sum / count / usualWidth : 1;
}

YRipRect type3GlyphBox(const QDFontRec& font, bool mirrored) {
    constexpr float leastCredibleHeight = 0.05f;
    constexpr YRipRect usualBox = {0, 0.9f, 1, -0.218f};
    const YRipRect stated = YRipMatrixTransformRect(toRect(font.type3BBox), toMatrix(font.fontMatrixReal));
    const float scale = type3GlyphScale(font);
    // A box that is nearly flat for the size of the glyphs, or that does not rise above the
    // baseline in a font that is not mirrored, is replaced by the usual box. At a scale of 2 that
    // box reaches from -0.436 to 1.8.
    if (stated.height() > leastCredibleHeight * scale && (stated.top > 0 || mirrored)) return stated;
    return {usualBox.left * scale, usualBox.top * scale, usualBox.right * scale, usualBox.bottom * scale};
}

std::shared_ptr<const GlyphProgram> glyphProgramOf(const QDFontRec* font, QUAtom glyphName) {
    return waitingUnlocked([&]() -> std::shared_ptr<const GlyphProgram> {
        // The lock covers both the search and the renewal of the stored program, since this
        // function changes the glyph's entry.
        const std::lock_guard lock(font->lock);
        const auto glyph = std::ranges::lower_bound(font->glyphProcs, glyphName, {}, &GlyphProc::name);
        // lower_bound gives the next greater name when the wanted one is absent, hence the second
        // test.
        if (glyph == font->glyphProcs.end() || glyph->name != glyphName) return nullptr;
        // The program is read on demand and again when its sources have changed. Callers that hold
        // the former one keep it alive through their shared pointer.
        if (!glyph->sources.areUnchanged())
            glyph->sources = Sources::of([&] { glyph->program = readProgram(glyph->stream); });
        return glyph->program;
    });
}

}  // namespace nimbrel
