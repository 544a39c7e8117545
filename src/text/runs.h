// The text that a page shows, as runs of glyphs with their places, styles and marked content.
#pragma once

#include <nimbrel/optional_content.h>
#include <nimbrel/words.h>

#include <cmath>
#include <memory>
#include <unordered_map>
#include <vector>

#include "content/display_list/arena.h"
#include "support/bytes.h"
#include "text/geometry.h"
#include "text/measured_font.h"

/// One for each font, colour and size on a page.
struct QDStyleRec {
    QDFont font;
    QDStyleColor color;
    QUFixed size;
    QUFixed width;
};

namespace nimbrel {

inline constexpr int32_t untagged = -1;

/// The optional content that text lies in.
struct TextLayers {
    /// The property names of the enclosing marked-content sequences.
    std::span<const QUAtom> names;
    /// Of the enclosing forms.
    std::span<const QDOCMD> memberships;
};

/// Glyphs that follow each other on one line. The arrays have an entry for each byte of their codes; a code of
/// several bytes is read from its first entry. Positions are in em along the line.
struct CollectedRun {
    /// From em to the page. In vertical writing too, the line runs along its first axis.
    QUFixedMatrix matrix;
    const uint8_t* codes;
    const QUFixed* positions;
    const int16_t* widths;
    int32_t count;
    QUFixed end;

    const MeasuredFont* font;
    QDStyleRec* style;
    const TextLayers* layers;
    int32_t mcid;
    int32_t structParent;
    /// The object number of the form that shows the run; 0 for the page.
    uint32_t form;
    bool inAnnotation;
    /// A neighbour in the same operator is as far away from its own: a sign of spread letters, or of justified words.
    bool isEvenlySpaced;

    ByteView bytes() const { return {codes, size_t(count)}; }
    /// `index` may be `count`.
    QUFixed positionAt(int32_t index) const { return index < count ? positions[index] : end; }
    /// Where a glyph ends, without the spacing that follows it.
    QUFixed endOfGlyph(int32_t index) const {
        return clampToFixed(int64_t(positions[index]) + font->widthInEm(widths[index]));
    }
    /// In composite fonts, with the spacing that follows it.
    QUFixed endOfLastGlyph() const { return font->isComposite ? end : endOfGlyph(count - 1); }
    bool isSingleLetter() const { return count == (font->isComposite ? 2 : 1); }
    QUFixedPoint pointAt(int32_t index) const { return mapPoint(matrix, positions[index]); }
    /// The length of an em along the line, on the page. Runs of one style may be squeezed differently.
    double emOnPage() const { return std::hypot(matrix.a, matrix.b); }
    /// Whether it continues the text of the same operator, which has one array for the codes of all its strings.
    bool continuesTextOf(const CollectedRun& previous) const {
        return codes == previous.codes + previous.count && positions == previous.positions + previous.count;
    }
};

/// The runs of one page, and all that they point to.
struct QDTextCollector {
    std::vector<CollectedRun*> runs;
    std::unordered_map<QDFont, MeasuredFont> fonts;
    Arena arena;
};

/// The text of a page's contents and annotations, in the order shown. With a context, which it uses as a stack, only
/// the visible text. Content that ends on an error gives the text before it.
std::unique_ptr<QDTextCollector> QDPageCollectText(QDPage page, QDOCContext context);

/// Cuts runs where their glyphs are spaced too widely to make a word.
void QDTextCollectorSplitRuns(QDTextCollector& collector);

/// Keeps one of the runs that print the same glyphs exactly over each other, with the style of the last.
void QDTextCollectorDropDuplicateRuns(QDTextCollector& collector);

/// Sorts the runs that continue a line into their places on it, and drops those that nearly repeat another. Lines
/// keep the order in which they were begun, and the strings of one operator that touch stay together.
void QDTextRunsOrder(QDTextCollector& collector);

/// Takes the marked-content identifier from the runs whose identifier the structure tree does not know.
void untagUnknownRuns(QDDoc doc, QDTextCollector& collector);

}  // namespace nimbrel
