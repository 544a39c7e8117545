// The record behind a QDWord, and the list of a page's words.
#pragma once

#include "text/alphabet.h"
#include "text/runs.h"

namespace nimbrel {

struct WordCharacter {
    const CollectedRun* run;
    /// An output code or a UTF-16 unit.
    char16_t value;
    uint16_t type;
    /// The entry of its glyph in the run.
    int32_t glyph;
};

struct StyleTransition {
    int16_t byteIndex;
    QDStyleRec* style;
};

inline constexpr size_t mostWordCharacters = 127;  // given

}  // namespace nimbrel

/// All that it points to belongs to the collector of its page.
struct QDWordRec {
    /// In the order shown; never empty.
    std::span<const nimbrel::WordCharacter> characters;
    /// Never empty.
    std::span<const QUFixedQuad> quads;
    /// Empty for a word of one style.
    std::span<const nimbrel::StyleTransition> transitions;
    QDWordFinder finder;

    /// Where its first glyph starts on the page.
    QUFixedPoint start;
    /// The code bytes that the page shows before it, and its own.
    uint32_t codeOffset;
    uint32_t codeBytes;
    int32_t mcid;

    uint16_t attributes;
    uint16_t taggedAttributes;
    uint16_t firstAngle;
    uint16_t lastAngle;
    int8_t charDelta;
    /// Each character takes two bytes of the text.
    bool wide;
    bool rightToLeft;
    bool vertical;
    std::byte spare[36];  ///< Up to the size that hosts know.

    const nimbrel::CollectedRun& firstRun() const { return *characters.front().run; }
    const nimbrel::CollectedRun& lastRun() const { return *characters.back().run; }
    QDStyleRec* style() const { return firstRun().style; }
    int32_t length() const { return int32_t(characters.size()) * (wide ? 2 : 1); }
    bool isReversed() const { return taggedAttributes & QDWordReversed; }

    /// The quad of a stretch of one of its runs, as high as its first font.
    QUFixedQuad quadOf(const nimbrel::CollectedRun& run, QUFixed from, QUFixed to) const;
};
static_assert(sizeof(QDWordRec) == QDWordRecordSize, "hosts step through arrays of this record");

namespace nimbrel {

struct WordList {
    std::unique_ptr<QDTextCollector> collector;
    /// In content order.
    std::vector<QDWordRec> words;
    std::vector<QDWord> readingOrder;
};

/// Makes the words of the collector's runs, but for those outside the crop box.
void QDWordFinderBuildWords(QDWordFinder finder, WordList& list, const QUFixedRect& cropBox);

/// Drops the words that repeat another at nearly the same place, and fills in the reading order.
void dropRepeatsAndSort(WordList& list, int pageRotation);

/// Tells each word whether a gap or the end of a line follows it.
void markGapsAndLineEnds(std::span<QDWordRec> words);

/// Puts the words of lines that are mainly read from right to left in that order; on others, turns round each group of
/// such words.
void reorderRightToLeft(WordList& list);

}  // namespace nimbrel
