// What lies between the words of a page, and their order on lines that are read from right to left.
#include <cmath>

#include "text/scripts.h"
#include "text/word.h"

namespace nimbrel {
namespace {

/// Level quads share a line when one holds the middle of the other; others, when the second starts near the first's
/// base.
bool shareLine(const QUFixedQuad& first, const QUFixedQuad& second, int64_t tolerance) {
    if (hasLevelBase(first)) {
        const QUFixedRect a = boundsOf(first), b = boundsOf(second);
        const auto holdsMiddleOf = [](const QUFixedRect& outer, const QUFixedRect& inner) {
            const int64_t middle = (int64_t(inner.top) + inner.bottom) / 2;
            return middle >= outer.bottom && middle <= outer.top;
        };
        return holdsMiddleOf(a, b) || holdsMiddleOf(b, a);
    }
    const QUFixedPoint from = first.points[BottomStart], to = first.points[BottomEnd];
    const QUFixedPoint point = second.points[BottomStart];
    const double dx = double(to.h) - from.h, dy = double(to.v) - from.v;
    const double cross = dx * (double(point.v) - from.v) - dy * (double(point.h) - from.h);
    return std::abs(cross) <= double(tolerance) * std::hypot(dx, dy);
}

bool isNearAxis(int angle) { return angle % 90 <= 2 || angle % 90 >= 88; }
int signOf(int64_t value) { return (value > 0) - (value < 0); }

/// A gap beside an East Asian character stands for no space. One between two numbers in the same font does.
bool isSpacedFreely(const QDWordRec& word, const QDWordRec& next) {
    return word.firstRun().font->hasCMap &&
           (isEastAsian(word.characters.back().value) || isEastAsian(next.characters.front().value));
}

/// Nothing, QDWordGapFollows or QDWordEndsLine.
uint16_t separationOf(const QDWordRec& word, const QDWordRec& next) {
    constexpr double shareOfEm = 0.18;
    if (word.lastAngle != next.firstAngle) return QDWordEndsLine;

    const QUFixedQuad &last = word.quads.back(), &first = next.quads.front();
    const double share = shareOfEm * word.firstRun().font->glyphScale;
    const auto slackAlong = int64_t(word.style()->width * share), slackAcross = int64_t(word.style()->size * share);
    const bool onOneLine = (word.quads.size() == 1 || shareLine(word.quads.front(), last, slackAcross)) &&
                           shareLine(last, first, slackAcross);
    const uint16_t apart = onOneLine ? QDWordGapFollows : QDWordEndsLine;

    const auto [along, across] = runsVertically(word.lastAngle) ? verticalAxes : horizontalAxes;
    const int64_t start = last.points[BottomStart].*along, end = last.points[BottomEnd].*along;
    const int64_t nextStart = first.points[BottomStart].*along;
    const int ownDirection = signOf(end - start), nextDirection = signOf(first.points[BottomEnd].*along - nextStart);
    if (ownDirection * nextDirection < 0) return QDWordEndsLine;

    const int direction = ownDirection ? ownDirection : nextDirection;
    if (!onOneLine && direction * (end - nextStart) > 2 * slackAlong) return QDWordEndsLine;
    if (isNearAxis(word.lastAngle) && distance(word.start.*across, next.start.*across) > 2 * slackAcross) return apart;

    const bool touches = distance(end, nextStart) <= slackAlong || (start <= nextStart && nextStart <= end);
    return touches || isSpacedFreely(word, next) ? 0 : apart;
}

/// The baselines differ by a small share of the word's height at most. That forgives rounding and a font's own shift,
/// and is less than any superscript or line feed.
bool isOnLineOf(const QDWordRec& word, const QDWordRec& first) {
    constexpr double shareOfHeight = 0.125;
    const QUFixedPoint base = first.quads.front().points[BottomStart], own = word.quads.front().points[BottomStart];
    const QUFixedRect box = boundsOf(word.quads);
    return hasLevelBase(first.quads.front()) ? distance(base.v, own.v) <= shareOfHeight * distance(box.top, box.bottom)
                                             : distance(base.h, own.h) <= shareOfHeight * distance(box.right, box.left);
}

void moveLineEnd(uint16_t& from, uint16_t& to) {
    const uint16_t bit = from & QDWordEndsLine;
    from &= ~QDWordEndsLine;
    to |= bit;
}

}  // namespace

void markGapsAndLineEnds(std::span<QDWordRec> words) {
    if (words.empty()) return;
    for (size_t i = 0; i + 1 < words.size(); ++i) {
        QDWordRec &word = words[i], &next = words[i + 1];
        const bool inOneSequence = word.mcid >= 0 && word.mcid == next.mcid;
        (inOneSequence ? word.taggedAttributes : word.attributes) |= separationOf(word, next);
    }
    words.back().attributes |= QDWordEndsLine;
}

void reorderRightToLeft(std::span<QDWordRec> words) {
    for (auto first = words.begin(); first != words.end();) {
        if (!first->rightToLeft) {
            ++first;
            continue;
        }
        const auto end = std::find_if_not(first + 1, words.end(), [&](const QDWordRec& word) {
            return word.rightToLeft && isOnLineOf(word, *first);
        });
        moveLineEnd(end[-1].attributes, first->attributes);
        moveLineEnd(end[-1].taggedAttributes, first->taggedAttributes);
        std::reverse(first, end);
        first = end;
    }
}

}  // namespace nimbrel
