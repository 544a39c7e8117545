// A word while it is being assembled, and the making of its record.
#pragma once

#include "text/word.h"

namespace nimbrel {

/// The stretch of one run that a word covers.
struct WordSegment {
    const CollectedRun* run;
    QUFixed start;
    QUFixed end;
    /// The word goes on in the next line.
    bool endsLine = false;
};

struct WordDraft {
    std::vector<WordCharacter> characters;
    std::vector<WordSegment> segments;

    struct Summary {
        uint32_t codeOffset = 0;
        uint32_t codeBytes = 0;
        uint32_t glyphCount = 0;
        int8_t charDelta = 0;
        bool wide = false;
        bool rightToLeft = false;
    } summary;

    bool empty() const { return characters.empty(); }
    /// A glyph may also start a segment without adding a character, when it merges with the one before.
    bool hasRoomFor(size_t count) const {
        return characters.size() + count <= mostWordCharacters && segments.size() < mostWordCharacters;
    }
    bool isRotated() const {
        return std::ranges::any_of(segments, [](const WordSegment& segment) { return isOblique(segment.run->matrix); });
    }

    void clear() {
        characters.clear();
        segments.clear();
        summary = {};
    }
};

/// Appends the record of a draft that is not empty, unless it is page text that lies outside the crop box.
void QDWordFinderAddWord(QDWordFinder finder, WordList& list, WordDraft& draft, bool gapFollows,
                         const QUFixedRect& cropBox);

}  // namespace nimbrel
