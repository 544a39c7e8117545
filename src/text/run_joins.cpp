#include "text/run_joins.h"

#include <cmath>

#include "fonts/font_text.h"
#include "text/glyph_reader.h"

namespace nimbrel {
namespace {

/// How far a point is from the end of a glyph. On the glyph's own baseline, one inside it is not away at all.
double distanceFromGlyph(QUFixedPoint point, QUFixedPoint glyphStart, QUFixedPoint glyphEnd) {
    for (const auto [along, across] : {horizontalAxes, verticalAxes}) {
        if (point.*across != glyphStart.*across || point.*across != glyphEnd.*across) continue;
        const auto [low, high] = std::minmax(glyphStart.*along, glyphEnd.*along);
        return point.*along < low || point.*along > high ? double(distance(point.*along, glyphEnd.*along)) : 0;
    }
    const auto dx = double(distance(point.h, glyphEnd.h)), dy = double(distance(point.v, glyphEnd.v));
    return std::sqrt(dx * dx + dy * dy);
}

double gapBefore(const CollectedRun& run, const CollectedRun& previous) {
    const QUFixedPoint start = previous.pointAt(previous.count - 1);
    const QUFixedPoint end = mapPoint(previous.matrix, previous.endOfLastGlyph());
    const double gap = distanceFromGlyph(run.pointAt(0), start, end);
    return start == end ? gap / 2 : gap;
}

/// About half a space: most fonts have one of a quarter of an em, and those with wide spaces, such as typewriter fonts,
/// one of 0.6 em or more.
double widestGapInWord(const CollectedRun& run, const CollectedRun& previous) {
    constexpr QUFixed gapsPerEm = 8, wideGapsPerEm = 3;
    return previous.style->width / (previous.font->hasWideSpace ? wideGapsPerEm : gapsPerEm) * run.font->glyphScale;
}

/// A step down in size, as into a subscript, excuses a gap of half as much again. The step back up gets the inverse.
double allowanceForResize(const CollectedRun& run, const CollectedRun& previous) {
    constexpr double perStepDown = 1.5, perStepUp = 1 / perStepDown;
    const double shrinkage = double(previous.style->size) - run.style->size;
    return shrinkage > 0 ? shrinkage * perStepDown : -shrinkage * perStepUp;
}

/// Whether the run starts at least a narrow space further along the line, however high or low.
bool leavesRoomForSpace(const CollectedRun& run, const CollectedRun& previous) {
    constexpr double narrowSpace = 0.2;  // em
    const QUFixedPoint end = mapPoint(previous.matrix, previous.endOfLastGlyph()), start = run.pointAt(0);
    const double dx = previous.matrix.a, dy = previous.matrix.b;
    const double ahead = ((double(start.h) - end.h) * dx + (double(start.v) - end.v) * dy) / std::hypot(dx, dy);
    return ahead >= narrowSpace * std::max(previous.style->width, run.style->width) * run.font->glyphScale;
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
    constexpr QUFixed ascent = fixedOf(0.898), descent = -fixedOf(0.218), slack = fixedOf(0.001);
    const int64_t top = mapPoint(previous.matrix, previous.end, ascent).*axes.across;
    const int64_t bottom = mapPoint(previous.matrix, previous.end, descent).*axes.across;
    const int64_t nextTop = mapPoint(run.matrix, run.positions[0], ascent).*axes.across;
    return distance(nextTop, top) >= 2 * distance(nextTop, (top + 3 * bottom) / 4) - slack;
}

}  // namespace

bool followsClosely(const CollectedRun& run, const CollectedRun& previous, bool allowResize) {
    const double excess = gapBefore(run, previous) - widestGapInWord(run, previous);
    if (excess < 0) return true;
    return allowResize && excess < allowanceForResize(run, previous) && !leavesRoomForSpace(run, previous);
}

bool startsWithMarkOn(const CollectedRun& run, const CollectedRun& previous) {
    return run.widths[0] == 0 && gapBefore(run, previous) < double(previous.style->size) * previous.font->glyphScale;
}

bool continuesHyphenatedWord(const CollectedRun& run, std::span<const WordCharacter> word, const Alphabet& alphabet) {
    const CollectedRun& previous = *word.back().run;
    const Axes* axes = sharedAxes(previous.matrix, run.matrix);
    return axes && startsNextLine(run, previous, *axes) && startsLikeRestOfWord(run, word[word.size() - 2], alphabet);
}

}  // namespace nimbrel
