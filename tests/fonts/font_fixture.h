// Font dictionaries made from text, and the font files that tests embed and read.
#pragma once

#include <nimbrel/fonts.h>

#include "common/document_fixture.h"
#include "support/format_tokens.h"

namespace nimbrel::test {

inline const std::string urwType1 = "/usr/share/fonts/type1/urw-base35/NimbusRoman-Regular.t1";
inline const std::string urwOpenType = "/usr/share/fonts/opentype/urw-base35/NimbusRoman-Regular.otf";

inline std::string resourceFont(std::string_view name) { return resourceFolder() + "/fonts/" + std::string(name); }

/// A Type0 font with the given entries, and those of its CID font.
inline std::string type0(std::string_view entries, std::string_view ordering, std::string_view cidEntries = "",
                         std::string_view cidSubtype = "CIDFontType2") {
    return "<</Type/Font/Subtype/Type0" + std::string(entries) + "/DescendantFonts[<</Type/Font/Subtype/" +
           std::string(cidSubtype) + "/CIDSystemInfo<</Registry(" + token::cidRegistry + ")/Ordering(" +
           std::string(ordering) + ")/Supplement 0>>" + std::string(cidEntries) + ">>]>>";
}

/// A page whose font /F is object 5, followed by the other objects.
inline Objects textPage(std::string_view contents, const Objects& fontAndMore) {
    return onePage(contents, "/Font<</F 5 0 R>>", fontAndMore, "/MediaBox[0 0 200 200]");
}

/// The record of the first of the objects, which are numbered from 5. It converts to QDFont.
class TestFont {
public:
    TestFont(std::initializer_list<std::string> objects)
        : doc_(textPage("", objects)), font_(QDFontFromQabObj(doc_.obj(5))) {}

    operator QDFont() const { return font_; }
    QDFont operator->() const { return font_; }

    int16_t width(uint32_t code) const {
        int16_t width = -1;
        QDFontGetCodeWidth(font_, code, &width, false);
        return width;
    }

private:
    TestDoc doc_;
    QDFont font_;
};

}  // namespace nimbrel::test
