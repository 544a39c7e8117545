// What lies between the words of a page, and their order on lines that are read from right to left.
#include <cmath>
#include <ranges>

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

bool isNearAxis(int angle) { return angle % 90 <= 2 || angle % 90 >= 88; }  // given
int signOf(int64_t value) { return (value > 0) - (value < 0); }

/// A gap beside an East Asian character stands for no space, up to the width of one, as between the cells of a table.
/// One between two numbers in the same font does.
bool isSpacedFreely(const QDWordRec& word, const QDWordRec& next) {
    return word.firstRun().font->hasCMap &&
           (isEastAsian(word.characters.back().value) || isEastAsian(next.characters.front().value));
}

/// Nothing, QDWordGapFollows or QDWordEndsLine.
uint16_t separationOf(const QDWordRec& word, const QDWordRec& next) {
    constexpr double shareOfEm = 0.18;  // given
    if (word.lastAngle != next.firstAngle) return QDWordEndsLine;

    const QUFixedQuad &last = word.quads.back(), &first = next.quads.front();
    const double scale = word.firstRun().font->glyphScale, em = word.firstRun().emOnPage() * scale;
    const auto slackAlong = int64_t(em * shareOfEm), slackAcross = int64_t(word.style()->size * scale * shareOfEm);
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
    // A word may end raised, as the first part of a hyphenated exponent does, and an index may follow it.
    constexpr double greatestShift = 0.45;  // em
    const QUFixedPoint lastGlyph = word.lastRun().pointAt(word.characters.back().glyph);
    const double shift = double(distance(lastGlyph.*across, next.start.*across));
    if (isNearAxis(word.lastAngle) && shift > word.style()->size * scale * greatestShift) return apart;

    const int64_t gap = distance(end, nextStart);
    const bool touches = gap <= slackAlong || (start <= nextStart && nextStart <= end);
    return touches || (double(gap) <= em && isSpacedFreely(word, next)) ? 0 : apart;
}

bool endsLine(const QDWordRec& word) { return (word.attributes | word.taggedAttributes) & QDWordEndsLine; }

/// Of a script that is read from left to right.
bool holdsLetters(const QDWordRec& word) {
    return !word.rightToLeft && std::ranges::any_of(word.characters, [](const WordCharacter& c) {
        return c.type & (QDCharLetter | QDCharUpperCase) || (c.type & QDCharControl && !isArabicNumeral(c.value));
    });
}

/// Each opening bracket is followed by its mirror image.
constexpr std::u16string_view brackets = u"()[]{}";

bool isBracket(const WordCharacter& c) { return brackets.find(c.value) != brackets.npos; }
bool isOpening(const WordCharacter& c) { return isBracket(c) && brackets.find(c.value) % 2 == 0; }

const WordCharacter* leftmostBracket(const auto& wordsFromLeft) {
    for (const QDWordRec& word : wordsFromLeft)
        for (const WordCharacter& c : word.characters)
            if (isBracket(c)) return &c;
    return nullptr;
}

const WordCharacter* rightmostBracket(const auto& wordsFromRight) {
    for (const QDWordRec& word : wordsFromRight)
        for (const WordCharacter& c : word.characters | std::views::reverse)
            if (isBracket(c)) return &c;
    return nullptr;
}

/// Most producers tell which bracket was written. On a line that is read from the right, it is shown as its mirror
/// image, so that the leftmost one closes. Others tell which bracket is seen.
bool areSeenBrackets(const WordCharacter* leftmost, const WordCharacter* rightmost) {
    return leftmost && rightmost && isOpening(*leftmost) && !isOpening(*rightmost);
}

void mirrorBrackets(QDWordRec& word, Arena& arena) {
    if (std::ranges::none_of(word.characters, isBracket)) return;
    std::vector<WordCharacter> characters(word.characters.begin(), word.characters.end());
    for (WordCharacter& c : characters)
        if (isBracket(c)) c.value = brackets[brackets.find(c.value) ^ 1];
    word.characters = arena.copy<WordCharacter>(characters);
}

/// Brackets right of numbers and words that are read from left to right have joined the last as if they followed it.
void moveBracketsToFront(QDWordRec& first, QDWordRec& last, Arena& arena) {
    const auto trailing = std::find_if_not(last.characters.rbegin(), last.characters.rend(), isOpening).base();
    const size_t rest = size_t(trailing - last.characters.begin());
    std::vector<WordCharacter> characters(trailing, last.characters.end());
    const bool isOneStyle = first.transitions.empty() && last.transitions.empty() && first.style() == last.style();
    if (characters.empty() || !isOneStyle || characters.size() + first.characters.size() > mostWordCharacters) return;
    last.characters = last.characters.first(rest);
    characters.insert(characters.end(), first.characters.begin(), first.characters.end());
    first.characters = arena.copy<WordCharacter>(characters);
    first.attributes |= QDWordStartsWithPunctuation;
    if (!(last.characters.back().type & QDCharPunctuation)) last.attributes &= ~QDWordEndsWithPunctuation;
}

/// What lies between two words stays between them.
void turnRound(std::span<QDWordRec> words) {
    constexpr uint16_t separation = QDWordGapFollows | QDWordEndsLine;
    std::ranges::reverse(words);
    for (size_t i = 1; i < words.size(); ++i) {
        for (const auto attributes : {&QDWordRec::attributes, &QDWordRec::taggedAttributes}) {
            uint16_t &first = words[i - 1].*attributes, &second = words[i].*attributes;
            const uint16_t differing = (first ^ second) & separation;
            first ^= differing;
            second ^= differing;
        }
    }
}

/// Numbers, and words of other scripts, are read from left to right on such a line too; signs beside them are not.
void readFromRight(std::span<QDWordRec> line, Arena& arena) {
    const bool hasSeenBrackets = areSeenBrackets(leftmostBracket(line), rightmostBracket(line | std::views::reverse));
    const auto isForeign = [](const QDWordRec& word) {
        const auto isSign = [](const WordCharacter& c) { return c.type & QDCharPunctuation; };
        return !word.rightToLeft && !std::ranges::all_of(word.characters, isSign);
    };
    // Brackets as written belong to the line, and part the words in them from others beside them.
    const auto hasOuterBracket = [](const QDWordRec& word) {
        const WordCharacter &first = word.characters.front(), &last = word.characters.back();
        return isOpening(last) || (isBracket(first) && !isOpening(first));
    };
    turnRound(line);
    auto nextFromRight = line.begin();
    const WordCharacter* leftmost = nullptr;  // Of the brackets before that.
    for (auto word = line.begin(); word != line.end();) {
        if (!isForeign(*word)) {
            if (hasSeenBrackets) mirrorBrackets(*word, arena);
            ++word;
            continue;
        }
        const auto isQuoted = [&](const QDWordRec& sign) {
            return sign.characters.back().value == u'"' && word->characters.back().value == u'"';
        };
        const auto withoutSigns = [&](auto end) {
            while (!isForeign(end[-1]) && !isQuoted(end[-1]) &&
                   !(hasSeenBrackets && isOpening(end[-1].characters.back())))
                --end;
            return end;
        };
        if (nextFromRight <= word) {
            nextFromRight = std::ranges::find(word, line.end(), true, &QDWordRec::rightToLeft);
            leftmost = leftmostBracket(std::span(word, withoutSigns(nextFromRight)) | std::views::reverse);
        }
        // Those of "Words Like These (WLT)" belong to the words, which are shown as they are written.
        const bool areSeen =
            hasSeenBrackets || areSeenBrackets(leftmost, rightmostBracket(std::span(word, nextFromRight)));
        // A bracket that is a word by itself stays before what it opens.
        if (!areSeen && std::ranges::all_of(word->characters, isOpening)) {
            ++word;
            continue;
        }
        const auto end = withoutSigns(areSeen ? nextFromRight : std::find_if(word + 1, nextFromRight, hasOuterBracket));
        if (!areSeen) moveBracketsToFront(end[-1], *word, arena);
        turnRound({word, end});
        word = end;
    }
}

void reorderLine(std::span<QDWordRec> line, Arena& arena) {
    const auto mirrored = std::ranges::count(line, true, &QDWordRec::rightToLeft);
    if (mirrored > std::ranges::count_if(line, holdsLetters)) return readFromRight(line, arena);
    for (auto first = line.begin();
         (first = std::ranges::find(first, line.end(), true, &QDWordRec::rightToLeft)) != line.end();) {
        const auto next = std::ranges::find(first, line.end(), false, &QDWordRec::rightToLeft);
        turnRound({first, next});
        first = next;
    }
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

void reorderRightToLeft(WordList& list) {
    std::vector<QDWordRec>& words = list.words;
    if (std::ranges::none_of(words, &QDWordRec::rightToLeft)) return;
    for (auto first = words.begin(); first != words.end();) {
        const auto next = std::find_if(first, words.end() - 1, endsLine) + 1;
        reorderLine({first, next}, list.collector->arena);
        first = next;
    }
}

}  // namespace nimbrel
