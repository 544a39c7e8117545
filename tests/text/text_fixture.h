// Pages of text with a few fonts at hand, and their words as a host reads them.
#pragma once

#include "common/document_fixture.h"
#include "common/testing.h"
#include "platform/code_page_conversion.h"
#include "support/format_tokens.h"
#include "support/text/pdf_text.h"
#include "text/word_finder.h"

namespace nimbrel::test {

inline std::string font(const std::string& name, const std::string& baseFont, const std::string& entries) {
    return "/" + name + "<</Type/Font/Subtype/Type1/BaseFont/" + baseFont + entries + ">>";
}

inline std::string compositeFont(const std::string& name, const std::string& ordering, const std::string& entries) {
    return "/" + name + "<</Type/Font/Subtype/Type0/BaseFont/X" + entries +
           "/DescendantFonts[<</Type/Font/Subtype/CIDFontType2/BaseFont/X/DW 1000/CIDSystemInfo<</Registry(" +
           token::cidRegistry + ")/Ordering(" + ordering + ")/Supplement 0>>>>]>>";
}

/// A page of 300 by 200 points. H is Helvetica, and C is Courier, whose glyphs are 0.6 em wide.
struct PageSpec {
    std::string contents;
    std::string fonts;
    std::string resources;
    Objects extra;  ///< From number 5 on.
    std::string pageEntries;
    std::string catalogEntries;

    Objects objects() const {
        const std::string usual =
            font("H", "Helvetica", "/Encoding/WinAnsiEncoding") + font("C", "Courier", "/Encoding/WinAnsiEncoding");
        return onePage(contents, "/Font<<" + usual + fonts + ">>" + resources, extra,
                       "/MediaBox[0 0 300 200]" + pageEntries, catalogEntries);
    }
};

/// A text object that starts at (20, 100) in Courier of 10 points.
inline std::string show(const std::string& operators) { return " BT/C 10 Tf 20 100 Td " + operators + " ET "; }

inline std::string form(const std::string& entries, const std::string& contents) {
    return stream("/Subtype/Form/BBox[0 0 300 200]" + entries, contents);
}

inline std::string bytesOf(QDWord word) {
    char bytes[256];
    QDWordGetString(word, bytes, sizeof bytes);
    return {bytes, QDWordGetLength(word)};
}

inline std::string textOf(QDWord word) { return toUtf8(unitsFromBytes(bytesOf(word))); }

/// A page with all its words acquired by a Unicode finder.
struct TextPage {
    explicit TextPage(const PageSpec& spec) : doc(spec.objects()) { acquire(); }

    void acquire() { QDWordFinderAcquireWordList(finder, 0, nullptr, &readingOrder, nullptr, &count); }
    QDWord operator[](int32_t index) const { return QDWordFinderGetNthWord(finder, index); }

    /// Each word followed by a line end, a space, or "|" when the next one touches it.
    std::string words() const {
        std::string text;
        for (int32_t i = 0; const QDWord word = (*this)[i]; ++i) {
            const int attributes = QDWordGetAttr(word) | QDWordGetAttrEx(word, QDWordAttrsTagged);
            text += textOf(word) + (attributes & QDWordEndsLine ? "\n" : attributes & QDWordGapFollows ? " " : "|");
        }
        return text;
    }

    TestDoc doc;
    QDWordFinder finder = QDDocCreateWordFinderUCS(doc, 0, 0, nullptr);
    QDWord* readingOrder = nullptr;
    int32_t count = 0;
};

}  // namespace nimbrel::test
