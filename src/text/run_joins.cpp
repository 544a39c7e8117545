#include "text/run_joins.h"

#include <cmath>

#include "fonts/font_text.h"
#include "text/glyph_reader.h"

namespace nimbrel {
namespace {

/// From one point to another, in the directions of a line.
struct Step {
    double along, across;
    double unit;  ///< the length on the page of a unit along the line
};

Step stepBetween(QUFixedPoint from, QUFixedPoint to, const QUFixedMatrix& line) {
    const double dx = double(to.h) - from.h, dy = double(to.v) - from.v;
    const double a = line.a, b = line.b, length = std::max(std::sqrt(a * a + b * b), 1.0);
    return {(dx * a + dy * b) / length, (dy * a - dx * b) / length, length / QUFixedOne};
}

/// From the end of the previous run's last glyph to the start of the run.
Step stepTo(const CollectedRun& run, const CollectedRun& previous) {
    return stepBetween(mapPoint(previous.matrix, previous.endOfLastGlyph()), run.pointAt(0), previous.matrix);
}

double widthOfGlyph(const CollectedRun& run, int32_t glyph) {
    return double(run.endOfGlyph(glyph)) - run.positions[glyph];
}

QUFixedPoint middleOfGlyph(const CollectedRun& run, int32_t glyph) {
    return mapPoint(run.matrix, clampToFixed(run.positions[glyph] + int64_t(widthOfGlyph(run, glyph) / 2)));
}

/// How far apart two runs are. One that starts inside the last glyph of the other is not away at all, and what stands a
/// little higher or lower, as in a logo or an index, is as near as on the line itself.
double gapIn(const Step& step, const CollectedRun& run, const CollectedRun& previous) {
    constexpr double greatestShift = 0.45;  // em
    const auto [along, across, unit] = step;
    const double glyph = (double(previous.endOfLastGlyph()) - previous.positions[previous.count - 1]) * unit;
    const double size = std::max(run.style->size, previous.style->size) * previous.font->glyphScale;
    const bool isOnLine = std::abs(across) <= greatestShift * size;
    const bool isInside = std::abs(along + glyph / 2) <= std::abs(glyph / 2);
    const double gap = !isOnLine ? std::sqrt(along * along + across * across) : isInside ? 0 : std::abs(along);
    return glyph == 0 ? gap / 2 : gap;
}

/// The text under a scan is mostly in a typewriter font, each word squeezed to the width that it has in the picture.
bool isSqueezed(const CollectedRun& run) {
    constexpr double tolerance = 0.02;
    return std::abs(run.emOnPage() - run.style->size) > tolerance * run.style->size;
}

bool areEvenlySpaced(const CollectedRun& run, const CollectedRun& previous) {
    return run.isEvenlySpaced && run.continuesTextOf(previous);
}

/// About half a space: most fonts have one of a quarter of an em, and those with wide spaces, such as typewriter fonts,
/// one of 0.6 em or more. Between squeezed words the spaces are those of the picture.
double widestGapInWord(const CollectedRun& run, const CollectedRun& previous) {
    constexpr double gapsPerEm = 8, wideGapsPerEm = 3;  // given
    constexpr double justifiedGapsPerEm = 5;            // wide spaces get narrow on a justified line
    const bool hasWideSpaces = run.font->hasWideSpace && previous.font->hasWideSpace &&
                               (run.continuesTextOf(previous) || !(isSqueezed(run) || isSqueezed(previous)));
    const bool isJustified = areEvenlySpaced(run, previous) && !(run.isSingleLetter() && previous.isSingleLetter());
    const double perEm = !hasWideSpaces ? gapsPerEm : isJustified ? justifiedGapsPerEm : wideGapsPerEm;
    return previous.emOnPage() / perEm * run.font->glyphScale;
}

/// Whether their capitals share some height. A caption below a large number is near it, but not on its line.
bool overlapInHeight(const Step& step, const CollectedRun& run, const CollectedRun& previous) {
    constexpr double capitals = 0.7;  // em
    const auto heightOf = [](const CollectedRun& r) { return capitals * r.style->size * r.font->glyphScale; };
    return step.across < heightOf(previous) && -step.across < heightOf(run);
}

/// A step down in size, as into a subscript, excuses a gap of half as much again. The step back up gets the inverse.
double allowanceForResize(const CollectedRun& run, const CollectedRun& previous) {
    constexpr double perStepDown = 1.5, perStepUp = 1 / perStepDown;  // given
    const double shrinkage = double(previous.style->size) - run.style->size;
    return shrinkage > 0 ? shrinkage * perStepDown : -shrinkage * perStepUp;
}

/// Whether the run starts at least a narrow space further along the line, however high or low.
bool leavesRoomForSpace(const Step& step, const CollectedRun& run, const CollectedRun& previous) {
    constexpr double narrowSpace = 0.14;  // em
    const double width = std::max(previous.emOnPage(), run.emOnPage()) * run.font->glyphScale;
    return step.along >= narrowSpace * width;
}

bool startsLikeRestOfWord(const CollectedRun& run, const WordCharacter& beforeHyphen, const Alphabet& alphabet) {
    if (glyphNameOf(*run.font->record, run.codes[0])) {
        const uint16_t type = alphabet.typeOf(run.codes[0]);
        if (!(type & QDCharUpperCase)) return type & QDCharLetter;
        const uint8_t codeBefore = beforeHyphen.run->codes[beforeHyphen.glyph];
        return type & QDCharLetter && (!glyphNameOf(*beforeHyphen.run->font->record, codeBefore) ||
                                       alphabet.typeOf(codeBefore) & QDCharUpperCase);
    }
    const std::u16string text = run.count >= 2 ? shownText(run.font->record, run.bytes().first(2)) : u"";
    if (text.size() != 1) return false;
    const std::optional<uint8_t> code = winAnsiCodeOf(text.front());
    return !code || alphabet.typeOf(*code) & QDCharLetter;
}

/// The top of the run lies near the foot of the previous one, rather than near its top or far below.
bool startsNextLine(const CollectedRun& run, const CollectedRun& previous, const Axes& axes) {
    constexpr QUFixed ascent = fixedOf(0.898), descent = -fixedOf(0.218), slack = fixedOf(0.001);  // given
    const int64_t top = mapPoint(previous.matrix, previous.end, ascent).*axes.across;
    const int64_t bottom = mapPoint(previous.matrix, previous.end, descent).*axes.across;
    const int64_t nextTop = mapPoint(run.matrix, run.positions[0], ascent).*axes.across;
    return distance(nextTop, top) >= 2 * distance(nextTop, (top + 3 * bottom) / 4) - slack;
}

}  // namespace

bool followsClosely(const CollectedRun& run, const CollectedRun& previous, bool allowResize) {
    const Step step = stepTo(run, previous);
    if (!overlapInHeight(step, run, previous)) return false;
    const double excess = gapIn(step, run, previous) - widestGapInWord(run, previous);
    if (excess < 0) return true;
    return allowResize && excess < allowanceForResize(run, previous) && !leavesRoomForSpace(step, run, previous);
}

bool isSpreadLetter(const CollectedRun& run, const CollectedRun& previous) {
    constexpr double widestSpread = 0.16;  // em
    return areEvenlySpaced(run, previous) && run.isSingleLetter() && previous.isSingleLetter() &&
           gapIn(stepTo(run, previous), run, previous) < widestSpread * previous.emOnPage() * run.font->glyphScale;
}

bool startsWithMarkOn(const CollectedRun& run, const CollectedRun& previous) {
    return run.widths[0] == 0 &&
           gapIn(stepTo(run, previous), run, previous) < double(previous.style->size) * previous.font->glyphScale;
}

bool standsAboveOrBelow(const CollectedRun& run, int32_t glyph, const WordCharacter& character) {
    const CollectedRun& other = *character.run;
    const Step step = stepBetween(middleOfGlyph(other, character.glyph), middleOfGlyph(run, glyph), other.matrix);
    const double bothWidths = (widthOfGlyph(run, glyph) + widthOfGlyph(other, character.glyph)) * step.unit;
    return std::abs(step.along) < bothWidths / 4 &&
           std::abs(step.across) < double(other.style->size) / 2 * other.font->glyphScale;
}

bool continuesHyphenatedWord(const CollectedRun& run, std::span<const WordCharacter> word, const Alphabet& alphabet) {
    const CollectedRun& previous = *word.back().run;
    const Axes* axes = sharedAxes(previous.matrix, run.matrix);
    return axes && startsNextLine(run, previous, *axes) && startsLikeRestOfWord(run, word[word.size() - 2], alphabet);
}

}  // namespace nimbrel
