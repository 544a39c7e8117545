/*
 * Checks that the codes of a shown string become the right Unicode text, and that the functions
 * for hosts agree. A table of fonts, some with a ToUnicode program, goes through shownText and is
 * compared as UTF-8. Then one font is asked for its text in bytes and for the way back from
 * Unicode to codes. Last, a MacRoman font has a string and its widths put in the order of WinAnsi.
 */
#include "fonts/font_text.h"

#include "fonts/font_fixture.h"
#include "platform/code_page_conversion.h"

namespace nimbrel::test {
namespace {

using namespace std::string_literals;

const std::string simpleWithToUnicode = "<</Subtype/Type1/BaseFont/Helvetica/ToUnicode 6 0 R>>";

TEST(FontText, CodesBecomeUnicode) {
    // Some of the rules at work: G66 alone is decimal 66, a B, but beside G4A the number of G41 is
    // hexadecimal, an A. A range counts up from its first text, so code 5 of <01><05><D835DC00> is
    // D835 DC04. A single entry beats a range that covers it: A is X, while B is 0400 + 42 = 0442.
    // Half a code at the end of a string gives no text. Codes of different lengths are different
    // codes, so <20> is Y and <0020> is X.
    const struct {
        std::string font, toUnicode, shown, text;
    } cases[] = {
        {"<</Subtype/Type1/BaseFont/Helvetica>>", "", "'\xAE\xF8", "’fił"},
        {"<</Subtype/Type1/BaseFont/Symbol>>", "", "a+", "α+"},
        {"<</Subtype/Type1/BaseFont/ZapfDingbats>>", "", "4", "4"},
        {"<</Subtype/Type1/Encoding<</Differences[1/ffi/G66/uni0416]>>>>", "", "\1\2\3z", "ﬃBЖz"},
        {"<</Subtype/TrueType/Encoding<</BaseEncoding/MacRomanEncoding/Differences[1/fi/f_i/b.sc]>>>>", "",
         "\1\2\3\x8E", "ﬁfibé"},
        {simpleWithToUnicode, "beginbfchar <01><0066006600690020> <02><F705> <03><0000> endbfchar", "\1\2\3A",
         "ffi \u0E48 A"},
        {simpleWithToUnicode, "beginbfchar <01><0000> <01><0000> <02><0000> <02><0001> <01><00660066> endbfchar",
         "\1A\2A", "ffA A"},
        {simpleWithToUnicode, "beginbfrange <01><05><D835DC00> <10><12>[<0041><00450301><0046>] endbfrange",
         "\1\5\x11\x12", "𝐀𝐄E\u0301F"},
        {simpleWithToUnicode, "beginbfrange <00><FF><0400> endbfrange beginbfchar <41><0058> endbfchar", "AB", "Xт"},
        {simpleWithToUnicode, "beginbfrange <01><02><0061> <03><04>(cut", "\2", "b"},
        {type0("/Encoding/Identity-H/ToUnicode/Identity-H", "Identity"), "", "\x04\x16\x04", "Ж"},
        {type0("/Encoding/Identity-H", "Identity"), "", "\0A"s, ""},
        {type0("/Encoding/Identity-H", "Japan1"), "", "\x04\x65", "亜"},
        {type0("/Encoding/Identity-H/ToUnicode 6 0 R", "Identity"), "/"s + token::cidRegistry + "-Japan1-UCS2 usecmap",
         "\x04\x65", "亜"},
        {type0("/Encoding/90ms-RKSJ-V", "Japan1"), "", "A\x88\x9F\\", "A亜¥"},
        {type0("/Encoding/GBK-EUC-H", "GB1"), "", "\xD6\xD0z", "中z"},
        {type0("/Encoding/UniKS-UCS2-H", "Korea1"), "", "\xD5\x5C\0A"s, "한A"},
        {"<</Subtype/Type1/Encoding<</Differences[65/G41 74/G4A]>>>>", "", "AJ", "AJ"},
        // The codespace contradicts the font.
        {type0("/Encoding/Identity-H/ToUnicode 6 0 R", "Identity"),
         "begincodespacerange <00><FF> endcodespacerange beginbfchar <24><0058> endbfchar", "\0$"s, "X"},
        // Characters that the collection's code page lacks.
        {type0("/Encoding/UniGB-UCS2-H", "GB1"), "", "\xA0\x00"s, "\uA000"},
        {type0("/Encoding 6 0 R", "GB1"), "begincidrange <0001><0002>34 endcidrange", "\0\1\0\2"s, "AB"},
        // One stream serves as both CMaps.
        {type0("/Encoding 6 0 R/ToUnicode 6 0 R", "Identity"),
         "begincodespacerange <20><20> <0000><19FF> endcodespacerange beginbfchar <0020><0058> <20><0059> endbfchar",
         " \0 "s, "YX"},
        {type0("/Encoding 6 0 R/ToUnicode 6 0 R", "Identity"),
         "begincodespacerange <00><7F> <800000><80FFFF> endcodespacerange beginbfchar <800102><0058> <41><0059> "
         "endbfchar",
         "\x80\1\2A", "XY"},
    };
    for (const auto& [dictionary, toUnicode, shown, text] : cases) {
        const TestFont font{dictionary, stream("", toUnicode)};
        EXPECT_EQ(toUtf8(shownText(font, asBytes(shown))), text) << dictionary << toUnicode;
    }
}

TEST(FontText, HostsGetWholeUnitsAndCanGoBackToCodes) {
    const TestFont font{simpleWithToUnicode, stream("",
                                                    "beginbfrange <02><02><00660069> <41><45><00E0> <01><01><00A0> "
                                                    "<46><46><0066> endbfrange")};
    const auto shown = reinterpret_cast<const uint8_t*>("AC");
    // The nines show as tabs in the comparison below and mark the bytes that were not written.
    uint8_t out[4] = {9, 9, 9, 9};
    EXPECT_EQ(QDFontXlateToUCS(font, shown, 2, nullptr, 0), 4);
    // Three bytes have room for one whole unit, 00E0 with its high byte first, so the third byte
    // stays as it was.
    EXPECT_EQ(QDFontXlateToUCS(font, shown, 2, out, 3), 2);
    EXPECT_EQ(asText(out), "\0\xE0\t\t"s);
    EXPECT_EQ(QDFontXlateToHost(font, shown, 2, out, 4), 2);
    EXPECT_EQ(out[1], 0xE2);

    std::u16string units = u"\u00E2? f";
    // The units are replaced in place and the result is their new number. U+00E2 is E0 + 2 and so
    // code 41 + 2, a C; the question mark has no code and drops out; the space finds code 1, whose
    // text is a no-break space.
    units.resize(QDFontGetCodeFromUCode(font, units.data(), 4));
    EXPECT_EQ(units, u"C\1F") << "not the ligature of f and i";
}

TEST(FontText, StringsAndWidthsAreRearrangedForTheHost) {
    constexpr uint8_t macEAcute = 0x8E, winAnsiEAcute = 0xE9;
    const TestFont font({"<</Subtype/Type1/BaseFont/Helvetica/Encoding/MacRomanEncoding>>"});
    std::array<uint8_t, 2> codes = {'A', macEAcute};
    EXPECT_TRUE(QDFontXlateString(font, codes.data(), codes.data(), 2));
    EXPECT_EQ(codes, (std::array<uint8_t, 2>{'A', winAnsiEAcute}));

    std::array<int16_t, 256> widths;
    QDFontGetWidths(font, widths.data());
    // Source and target are the same array. The width for 0xE9 comes from entry 0x8E, which must
    // be read before the rearrangement writes there.
    QDFontXlateWidths(font, widths.data(), widths.data());
    EXPECT_EQ(widths[winAnsiEAcute], font.width(macEAcute));
    EXPECT_EQ(widths['A'], font.width('A'));
}

}  // namespace
}  // namespace nimbrel::test
