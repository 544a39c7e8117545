// The verb "text": the words of each page as UTF-8, in content order, with a form feed after the page.
#include <cstdio>

#include "host.h"

namespace {

// The count of trailing bytes selects the lead byte, and each trailing byte then takes six bits,
// the highest first. U+20AC has two: 0xE0 | 0x2 gives E2, then come 82 and AC.
void appendUtf8(std::string& text, char32_t character) {
    constexpr unsigned char leads[] = {0x00, 0xC0, 0xE0, 0xF0};
    const int trailing = (character >= 0x80) + (character >= 0x800) + (character >= 0x10000);
    text += char(leads[trailing] | character >> 6 * trailing);
    for (int i = trailing - 1; i >= 0; --i) text += char(0x80 | (character >> 6 * i & 0x3F));
}

/// The words of a Unicode finder are UTF-16, high byte first.
void appendWord(std::string& text, QDWord word) {
    char bytes[256];
    QDWordGetString(word, bytes, sizeof bytes);
    const int count = QDWordGetLength(word) / 2;
    // Past the end this gives 0, which is no low surrogate, so a high one at the end of a word
    // finds no partner. The casts keep bytes from 0x80 on from turning negative.
    const auto unitAt = [&](int i) -> char32_t {
        return i < count ? uint8_t(bytes[2 * i]) << 8 | uint8_t(bytes[2 * i + 1]) : 0;
    };
    const auto isHigh = [](char32_t unit) { return unit >= 0xD800 && unit < 0xDC00; };
    const auto isLow = [](char32_t unit) { return unit >= 0xDC00 && unit < 0xE000; };

    for (int i = 0; i < count; ++i) {
        const char32_t unit = unitAt(i);
        // A pair becomes one character, and ++i skips its second half: D83D DE00 gives 0x10000 +
        // 0xF400 + 0x200 = U+1F600.
        if (isHigh(unit) && isLow(unitAt(i + 1)))
            appendUtf8(text, 0x10000 + ((unit - 0xD800) << 10) + (unitAt(++i) - 0xDC00));
        else if (isHigh(unit) || isLow(unit) || unit < U' ')  // A stray form feed would seem to end the page.
            appendUtf8(text, U'\uFFFD');
        else
            appendUtf8(text, unit);
    }
}

std::string textOfPage(QDWordFinder finder, int page) {
    int32_t count = 0;
    QDWordFinderAcquireVisibleWordList(finder, page, nullptr, nullptr, nullptr, nullptr, &count);
    std::string text;
    for (int32_t i = 0; i < count; ++i) {
        const QDWord word = QDWordFinderGetNthWord(finder, i);
        appendWord(text, word);
        // The end of a line wins over a gap, and a word with neither mark is joined to the next
        // one.
        const int attributes = QDWordGetAttr(word) | QDWordGetAttrEx(word, QDWordAttrsTagged);
        if (attributes & QDWordEndsLine)
            text += '\n';
        else if (attributes & QDWordGapFollows)
            text += ' ';
    }
    // The text holds copies by now, so the list can go before the finder turns to another page.
    QDWordFinderReleaseWordList(finder, page);
    return text;
}

}  // namespace

void printText(const Options& options) {
    const Document doc = openDocument(options);
    // Declared after the document, the finder is destroyed before it.
    const Owned<QDWordFinder, QDWordFinderDestroy> finder(QDDocCreateWordFinderUCS(doc.get(), 0, 0, nullptr));
    forEachPage(options, QDDocGetNumPages(doc.get()), [&](int page) {
        const std::string text = textOfPage(finder.get(), page) + '\f';
        std::fwrite(text.data(), 1, text.size(), stdout);
    });
}
