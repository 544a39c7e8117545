// What hosts read of words and styles.
#include "text/word_finder.h"

namespace nimbrel {
namespace {

/// `skippedTypes` names the characters to leave out.
void copyText(const QDWordRec& word, uint16_t skippedTypes, char* buffer, int32_t size) {
    if (!buffer) return;
    int32_t length = 0;
    // The characters of a wide word go out high byte first. The size is checked for each byte, so
    // an odd size can end in half a character.
    for (const WordCharacter& character : word.characters) {
        if (character.type & skippedTypes) continue;
        if (word.wide && length < size) buffer[length++] = char(character.value >> 8);
        if (length < size) buffer[length++] = char(character.value);
    }
    // The closing zero needs room as well: text that fills the buffer exactly gets none, and with
    // a size of zero or less nothing is written at all.
    if (length < size) buffer[length] = 0;
    if (!word.isReversed()) return;
    // Swaps two-byte units from the outside in. Six bytes give back = 4, so bytes 0 and 1 trade
    // places with 4 and 5 while the middle pair stays. An odd last byte takes no part.
    for (int32_t front = 0, back = length / 2 * 2 - 2; front < back; front += 2, back -= 2)
        std::swap_ranges(buffer + front, buffer + front + 2, buffer + back);
}

// The points come in the order top from, top to, bottom from, bottom to, so reversing them gives
// the quad half a turn. It is passed by value, which leaves the quads of the word as they are.
QUFixedQuad inReadingDirection(const QDWordRec& word, QUFixedQuad quad) {
    if (word.isReversed()) std::ranges::reverse(quad.points);
    return quad;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

// ---- Text ----

uint8_t QDWordGetLength(QDWord word) { return word ? uint8_t(word->length()) : 0; }

uint8_t QDWordGetLengthExcludeSoftHyphen(QDWord word) {
    if (!word) return 0;
    const auto isKept = [](const WordCharacter& character) { return !(character.type & QDCharSoftHyphen); };
    // Leaves out the same characters as the copying of the text does, so this is the size of that
    // text in bytes, without the closing zero.
    return uint8_t(std::ranges::count_if(word->characters, isKept) * (word->wide ? 2 : 1));
}

void QDWordGetString(QDWord word, char* buffer, int32_t size) { copyText(*word, 0, buffer, size); }

void QDWordGetStringExcludeSoftHyphen(QDWord word, char* buffer, int32_t size) {
    copyText(*word, QDCharSoftHyphen, buffer, size);
}

int32_t QDWordGetCharacterTypes(QDWord word, uint16_t* types, int32_t capacity) {
    // Without an array the answer is the number of entries to make room for, one per byte of text.
    if (!types) return word->length();
    const int32_t count = std::clamp(capacity, 0, word->length());
    // Both bytes of a wide character get its type: entries 4 and 5 come from character 2.
    for (int32_t i = 0; i < count; ++i) types[i] = word->characters[word->wide ? i / 2 : i].type;
    return count;
}

uint16_t QDWordGetAttr(QDWord word) { return word->attributes; }

uint16_t QDWordGetAttrEx(QDWord word, uint32_t selector) {
    switch (selector) {
        case QDWordAttrsPlain: return word->attributes;
        case QDWordAttrsTagged: return word->taggedAttributes;
        case QDWordAttrsAngle: return word->firstAngle;
        default: return 0;
    }
}

uint16_t QDWordGetCharOffset(QDWord word) { return word ? uint16_t(word->codeOffset) : 0; }
int8_t QDWordGetCharDelta(QDWord word) { return word->charDelta; }
QUBool QDWordGetAnnotFlag(QDWord word) { return word->firstRun().inAnnotation; }
int32_t QDWordGetWritingMode(QDWord word) { return word->vertical; }

QUBool QDWordFilterWord() { return false; }
QUBool QDWordFilterString(const uint16_t*, char*, const char*) { return false; }
int32_t QDWordSplitString(const uint16_t*, char*, const char*, int32_t) { return 0; }

// ---- Places ----

QUBool QDWordIsRotated(QDWord word) { return (word->attributes & QDWordRotated) != 0; }

int32_t QDWordGetNumQuads(QDWord word) { return int32_t(word->quads.size()); }

QUBool QDWordGetNthQuad(QDWord word, int32_t index, QUFixedQuad* quad) {
    // A negative index turns into a huge size_t, so one comparison rejects it together with those
    // past the end.
    if (!word || !quad || size_t(index) >= word->quads.size()) return false;
    *quad = inReadingDirection(*word, word->quads[index]);
    return true;
}

QUBool QDWordGetCharQuad(QDWord word, int32_t byteIndex, QUFixedQuad* quad) {
    if (!word || !quad || !word->finder->alphabet.isUnicode()) return false;
    if (byteIndex < 0 || byteIndex >= word->length() || byteIndex % 2 != 0) return false;
    // The index counts in reading order, which a reversed word stores backwards: of six bytes,
    // index 0 becomes 4 and so means character 2.
    const int32_t shownIndex = word->isReversed() ? word->length() - 2 - byteIndex : byteIndex;
    const auto& [run, value, type, glyph] = word->characters[shownIndex / 2];
    *quad = inReadingDirection(*word, word->quadOf(*run, run->positions[glyph], run->endOfGlyph(glyph)));
    return true;
}

// ---- Styles ----

int32_t QDWordGetStyleTransition(QDWord word, int16_t* byteIndices, int32_t capacity) {
    const auto transitions = word->transitions;
    // A word in a single style stores no transitions, yet counts as having one, at byte 0.
    const int32_t available = std::max(int32_t(transitions.size()), 1);
    if (!byteIndices || capacity <= 0) return available;
    const int32_t count = std::min(available, capacity);
    // The first entry is not read from the transitions, since they may be empty.
    for (int32_t i = 0; i < count; ++i) byteIndices[i] = i == 0 ? 0 : transitions[i].byteIndex;
    return count;
}

QDStyle QDWordGetNthCharStyle(QDWordFinder, QDWord word, int32_t byteIndex) {
    if (byteIndex < 0) return nullptr;
    if (byteIndex == 0 || word->transitions.empty()) return word->style();
    // Only the byte at which a style starts finds it. With transitions at 0 and 4, index 4 gives
    // the second style and index 2 gives null.
    const auto found = std::ranges::find(word->transitions, byteIndex, &StyleTransition::byteIndex);
    return found == word->transitions.end() ? nullptr : found->style;
}

QDFont QDStyleGetFont(QDStyle style) { return style->font; }
QUFixed QDStyleGetFontSize(QDStyle style) { return style->size; }
QUFixed QDStyleGetFontWidth(QDStyle style) { return style->width; }
void QDStyleGetColor(QDStyle style, QDStyleColor* color) { *color = style->color; }
