/*
 * Turns the draft of a finished word into a record whose arrays live in the arena of the list's
 * collector, so that the draft can be cleared and used again. Characters printed over each other
 * are dropped first, then the record is filled from the draft's summary and its first and last
 * runs. The quads come next, because they are computed through the record itself and decide
 * whether the word touches the crop box. Only a word that passes this test gets its style
 * transitions and remaining flags and joins the list.
 */
#include "text/word_draft.h"

namespace nimbrel {
namespace {

// Two characters count as one print when value, type and style agree and both their starts and
// their ends nearly coincide on the page.
bool printsOver(const WordCharacter& later, const WordCharacter& earlier) {
    if (later.value != earlier.value || later.type != earlier.type || later.run->style != earlier.run->style)
        return false;
    const auto startOf = [](const WordCharacter& c) { return c.run->pointAt(c.glyph); };
    const auto endOf = [](const WordCharacter& c) { return mapPoint(c.run->matrix, c.run->endOfGlyph(c.glyph)); };
    // Two narrow letters, as in "will", may lie that close beside each other.
    const int64_t halfGlyph = gridDistance(startOf(later), endOf(later)) / 2;
    // The smaller limit wins: an em of 20 units allows a shift of 1, but a glyph 1 unit long
    // allows only half a unit. A glyph without width must coincide exactly.
    const int64_t tolerance = std::min(int64_t(later.run->emOnPage() / 20), halfGlyph);  // given
    return gridDistance(startOf(later), startOf(earlier)) <= tolerance &&
           gridDistance(endOf(later), endOf(earlier)) <= tolerance;
}

/// Some producers make text bold by showing each glyph several times.
void dropOverprintedCharacters(WordDraft& draft) {
    std::vector<WordCharacter>& characters = draft.characters;
    // Goes on only when glyphs, code bytes and characters are equal in number. A ligature that
    // gives two characters for one glyph, or a two-byte code, leaves the word as it is.
    if (draft.summary.glyphCount != characters.size() || draft.summary.codeBytes != characters.size()) return;
    if (std::ranges::any_of(characters, [](const WordCharacter& c) { return c.type == QDCharControl; })) return;
    // The comparison is with the last character kept, not with the one just before. With a
    // tolerance of 3 and prints at 0, 2 and 4, the second is dropped, but the third is 4 away from
    // the first and stays.
    size_t kept = 0;
    for (size_t i = 1; i < characters.size(); ++i)
        if (!printsOver(characters[i], characters[kept])) characters[++kept] = characters[i];
    characters.resize(kept + 1);
}

/// Stretches a quad to the end of the one that continues it, and to the height of both.
void extendQuad(QUFixedQuad& quad, const QUFixedQuad& next, const Axes& axes) {
    auto& points = quad.points;
    const QUFixed top = points[TopStart].*axes.across, nextTop = next.points[TopStart].*axes.across;
    const QUFixed bottom = points[BottomStart].*axes.across, nextBottom = next.points[BottomStart].*axes.across;
    // A line may run so that its top has the smaller coordinate. Top 10 and bottom 0 joined with
    // 12 and -2 give 12 and -2; top 0 and bottom 10 joined with -2 and 12 give -2 and 12.
    const bool upright = top >= bottom;
    points[TopStart].*axes.across = points[TopEnd].*axes.across =
                                        upright ? std::max(top, nextTop) : std::min(top, nextTop);
    points[BottomStart].*axes.across = points[BottomEnd].*axes.across =
                                           upright ? std::min(bottom, nextBottom) : std::max(bottom, nextBottom);
    // Only the end points move along the line, so the quad keeps its start and also covers the
    // space between the two segments.
    points[TopEnd].*axes.along = next.points[TopEnd].*axes.along;
    points[BottomEnd].*axes.along = next.points[BottomEnd].*axes.along;
}

/// The axes of the line that two segments lie on; null when each needs a quad of its own.
const Axes* lineOf(const WordSegment& first, const WordSegment& second) {
    // A word that continues after a hyphen at the end of a line needs a second quad, even where
    // both lines have the same axes.
    if (first.endsLine || isOblique(first.run->matrix) || isOblique(second.run->matrix)) return nullptr;
    return sharedAxes(first.run->matrix, second.run->matrix);
}

std::span<const QUFixedQuad> makeQuads(const QDWordRec& word, std::span<const WordSegment> segments, Arena& arena) {
    // A fixed array is enough, since a draft takes no new segment once it has mostWordCharacters
    // of them, and a segment adds at most one quad.
    std::array<QUFixedQuad, mostWordCharacters> quads;
    size_t count = 0;
    for (size_t i = 0; i < segments.size(); ++i) {
        const QUFixedQuad quad = word.quadOf(*segments[i].run, segments[i].start, segments[i].end);
        // The first segment has none before it and opens a quad, so count is at least 1 wherever a
        // quad is extended.
        if (const Axes* axes = i > 0 ? lineOf(segments[i - 1], segments[i]) : nullptr)
            extendQuad(quads[count - 1], quad, *axes);
        else
            quads[count++] = quad;
    }
    return arena.copy<QUFixedQuad>({quads.data(), count});
}

std::span<const StyleTransition> makeTransitions(const QDWordRec& word, Arena& arena) {
    std::array<StyleTransition, mostWordCharacters> transitions;
    transitions[0] = {0, word.style()};
    size_t count = 1;
    for (size_t i = 1; i < word.characters.size(); ++i) {
        const WordCharacter& character = word.characters[i];
        // The style is compared with the last one recorded, and a soft hyphen starts none of its
        // own. In a wide word a change at character 3 is stored as byte 6.
        if (character.run->style != transitions[count - 1].style && !(character.type & QDCharSoftHyphen))
            transitions[count++] = {int16_t(word.wide ? 2 * i : i), character.run->style};
    }
    // An empty span means a single style, which readers of the transitions must allow for.
    return count > 1 ? arena.copy<StyleTransition>({transitions.data(), count}) : std::span<const StyleTransition>();
}

uint16_t attributesOf(std::span<const WordCharacter> characters) {
    constexpr uint16_t sharedBits = 0x00FF;
    uint16_t types = 0;
    for (const WordCharacter& character : characters) types |= character.type;

    // The low byte of the combined types carries over unchanged; the other types are turned into
    // flags of the word below. The characters must not be empty, as the first and the last are
    // read.
    uint16_t attributes = types & sharedBits;
    if (types & QDCharPunctuation) attributes |= QDWordHasPunctuation;
    if (characters.front().type & QDCharPunctuation) attributes |= QDWordStartsWithPunctuation;
    if (characters.back().type & QDCharPunctuation) attributes |= QDWordEndsWithPunctuation;
    if (types & QDCharControl) attributes |= QDWordHasUntyped | QDWordHasPunctuation | QDWordStartsWithPunctuation;
    return attributes;
}

/// A letter and its mark are in the order of reading already.
bool isLetterWithMark(std::span<const WordCharacter> characters) {
    return characters.size() == 2 && characters[1].run->widths[characters[1].glyph] == 0;
}

uint16_t angleOf(const CollectedRun& run) { return uint16_t(QDMatrixAngle(run.matrix.a, run.matrix.b)); }

}  // namespace

void QDWordFinderAddWord(QDWordFinder finder, WordList& list, WordDraft& draft, bool gapFollows,
                         const QUFixedRect& cropBox) {
    dropOverprintedCharacters(draft);
    Arena& arena = list.collector->arena;
    const CollectedRun &first = *draft.segments.front().run, &last = *draft.segments.back().run;
    QDWordRec word = {.characters = arena.copy<WordCharacter>(draft.characters),
                      .finder = finder,
                      .start = mapPoint(first.matrix, draft.segments.front().start),
                      .codeOffset = draft.summary.codeOffset,
                      .codeBytes = draft.summary.codeBytes,
                      .mcid = last.mcid,
                      .attributes = attributesOf(draft.characters),
                      .firstAngle = angleOf(first),
                      .lastAngle = angleOf(last),
                      .charDelta = draft.summary.charDelta,
                      .wide = draft.summary.wide,
                      .rightToLeft = draft.summary.rightToLeft,
                      .vertical = last.font->isVertical};
    // quadOf reads the first run and the writing direction from the record, so both must be set by
    // now.
    word.quads = makeQuads(word, draft.segments, arena);
    // Words of annotations are kept wherever they lie.
    if (!first.inAnnotation && !meet(boundsOf(word.quads), cropBox)) return;
    // A single segment means a single run and therefore one style.
    if (draft.segments.size() > 1) word.transitions = makeTransitions(word, arena);

    if (gapFollows) word.attributes |= QDWordGapFollows;
    if (draft.isRotated()) word.attributes |= QDWordRotated;
    if (isQuarterTurn(first.matrix)) word.attributes |= QDWordQuarterTurned;
    if (word.rightToLeft && !isLetterWithMark(word.characters)) word.taggedAttributes |= QDWordReversed;
    list.words.push_back(word);
}

}  // namespace nimbrel

using namespace nimbrel;

QUFixedQuad QDWordRec::quadOf(const CollectedRun& run, QUFixed from, QUFixed to) const {
    const QUFixedMatrix& m = run.matrix;
    // A negative determinant means that the matrix flips the glyphs: a = 1 and d = -1 with b = c =
    // 0 give -1 < 0. The products are formed in double to keep them from overflowing.
    const bool mirrored = double(m.a) * m.d < double(m.b) * m.c;
    const QUFixedRect& box = mirrored ? firstRun().font->mirroredQuadBox : firstRun().font->quadBox;
    // Centres the box of vertical text across the line: one from 0 to 1.2 has an overhang of 0.1
    // and so reaches from -0.1 to 1.1.
    const int64_t overhang = (int64_t(box.right) - QUFixedOne) / 2;
    const QUFixed top = vertical ? clampToFixed(box.right - overhang) : box.top;
    const QUFixed bottom = vertical ? clampToFixed(box.left - overhang) : box.bottom;
    return {{mapPoint(m, from, top), mapPoint(m, to, top), mapPoint(m, from, bottom), mapPoint(m, to, bottom)}};
}
