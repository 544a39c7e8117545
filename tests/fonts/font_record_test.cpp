/*
 * Tests the records built from font dictionaries: widths, names, metrics, encodings and the glyph
 * programs of Type 3 fonts. A TestFont puts its first object on a page as object 5, with further
 * streams from object 6 on, and hands out the record that belongs to it. Several tests change or
 * destroy the document while they hold on to a record, name or table, and so fix how long each
 * stays valid. Translation between encodings and from glyph names to Unicode is checked on its
 * own.
 */
#include "fonts/font_fixture.h"
#include "fonts/font_widths.h"
#include "fonts/glyph_names.h"
#include "support/atoms.h"

namespace nimbrel::test {
namespace {

// Differences from -2 on count through the negative codes, so x is -2, y is -1 and W lands on 0.
// Of Widths[-5 10.6] for 65 to 67, the first becomes 0, the second rounds to 11, and the third is
// missing and takes MissingWidth. In /W, the list from -3 gives CID 0 its fourth value, 400; CID 7
// keeps the 250 of the earlier range, while CID 10 gets the fourth value of the later list, 4.
TEST(FontRecord, WidthsFollowTheDictionaryAndTheStandardFonts) {
    const std::string missing77 = "/FontDescriptor<</Flags 32/MissingWidth 77>>";
    const struct {
        std::string font;
        std::vector<std::pair<uint32_t, int16_t>> widths;
    } cases[] = {
        {"<</Subtype/Type1/BaseFont/Helvetica>>", {{'A', 667}, {1, 278}, {300, 1000}}},
        {"<</Subtype/Type1/BaseFont/Times-Italic/Encoding/WinAnsiEncoding>>", {{'A', 611}, {0x80, 500}}},
        {"<</Subtype/CC/BaseFont/CourierNew,Bold>>", {{'i', 600}}},
        {"<</Subtype/TrueType/BaseFont/TimesNewRomanPS-BoldMT/Encoding/WinAnsiEncoding>>", {{'A', 722}}},
        {"<</Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[200/ccaron]>>>>", {{200, 500}}},
        {"<</Subtype/Type1/BaseFont/Symbol>>", {{'a', 631}, {0xA0, 750}}},
        {"<</Subtype/Type1/BaseFont/ZapfDingbats/Encoding/WinAnsiEncoding>>", {{'4', 846}}},
        {"<</Subtype/Type1/BaseFont/Unknown/Encoding<</Differences[-2/x/y/W 300/z]>>>>", {{0, 944}}},
        {"<</Subtype/Type1/FirstChar 65/LastChar 66/Widths 400>>", {{64, 0}, {65, 400}, {66, 400}}},
        {"<</Subtype/Type1/FirstChar 65/LastChar 67/Widths[-5 10.6]" + missing77 + ">>", {{65, 0}, {66, 11}, {67, 77}}},
        {"<</Subtype/Type1/FirstChar 66/LastChar 65/Widths[1 2]" + missing77 + ">>", {{65, 77}, {66, 77}}},
        {"<</Subtype/Type1/FirstChar -2000000000/LastChar 2000000000/Widths[1]>>", {{0, 0}}},
        {type0("/Encoding/Identity-H", "Identity", "/W[-3[100 200 300 400] 5 9 250 7[1 2 3 4] /x 1]"),
         {{0, 400}, {1, 1000}, {7, 250}, {10, 4}}},
        // A vertical CMap has most of its mappings in its base.
        {type0("/Encoding/90ms-RKSJ-V", "Japan1", "/DW 900/W[231 325 500]"), {{'A', 500}, {0x889F, 900}}},
    };
    for (const auto& [dictionary, widths] : cases) {
        const TestFont font{dictionary};
        // A width of -1 here would mean that the call never set one.
        for (const auto& [code, width] : widths) EXPECT_EQ(font.width(code), width) << dictionary << " code " << code;
    }
}

TEST(FontRecord, DescribesASimpleFont) {
    const TestFont font{"<</Subtype/Type1/BaseFont/Times-Italic/Encoding/MacExpertEncoding>>"};
    char name[4];
    // The buffer has room for three characters and the final zero, and the result counts only the
    // characters.
    EXPECT_EQ(QDFontGetName(font, name, sizeof name), 3);
    EXPECT_STREQ(name, "Tim");
    EXPECT_EQ(QDFontGetEncodingIndex(font), QDMacExpertEncoding);
    EXPECT_EQ(atomName(QDFontGetCIDSystemInfo(font)), "Unknown");
    EXPECT_EQ(QDFontGetDescendant(font), nullptr);
    QDFontMetrics metrics;
    QDFontGetMetrics(font, &metrics, sizeof metrics);
    EXPECT_EQ(metrics.stemV, 76);

    const TestFont custom{"<</Encoding<</Differences[65/Lslash]>>/FontDescriptor<</Flags 32/FontBBox[0 0 99 99]>>>>"};
    EXPECT_EQ(QDFontGetSubtype(custom), atom::MMType1);
    EXPECT_EQ(QDFontGetEncodingIndex(custom), QDOtherEncoding);
    EXPECT_EQ(custom->metrics.fontBBox.right, 1500 * QUFixedOne);
    char** names = QDFontAcquireEncodingArray(custom);
    EXPECT_STREQ(names['A'], "Lslash");
    // The dictionary names no base encoding, and code 27 shows that StandardEncoding fills in what
    // Differences leaves open.
    EXPECT_STREQ(names['\''], "quoteright");
    QDFontEncodingArrayRelease(names);
}

TEST(FontRecord, DescribesACompositeFont) {
    const TestFont font{
        type0("/Encoding/90ms-RKSJ-V", "Japan1", "/BaseFont/Inner/W[231 325 500]/W2[1125[-400 250 700]]")};
    EXPECT_EQ(atomName(QDFontGetCIDSystemInfo(font)), token::cidRegistry + std::string("-Japan1"));
    EXPECT_EQ(QDFontGetSubtype(QDFontGetDescendant(font)), atom::CIDFontType2);
    EXPECT_EQ(QDFontGetANSICodepage(font), 932u);
    EXPECT_EQ(QDFontIsFixedPitch(font), true);

    const ByteView text = asBytes("A\x88\x9F\x88\xA0");
    // Widths add up horizontally even under a vertical CMap: 500 for A, then 1000 for each of the
    // CIDs 1125 and 1126, which /W does not cover.
    EXPECT_EQ(QDFontSumWidth(font, text.data(), 5), QUFixedOne * 5 / 2);
    // Skipping A leaves CID 1125, whose entry in /W2 moves by -400; the advance is given as a
    // positive 0.4. CID 1126 has no entry and advances by a whole em.
    EXPECT_NEAR(nextShownCode(font, text.subspan(1)).advance, 0.4 * QUFixedOne, 1);
    EXPECT_EQ(nextShownCode(font, text.subspan(3)).advance, QUFixedOne);
    EXPECT_FALSE(QDFontGetCIDVerticalMetrics(font, 1126));

    const QDFont descendant = QDFontGetDescendant(font);
    const QabObj cidFont = QDFontGetQabObj(descendant);
    for (const int16_t width : {500, 700}) {
        QabDictPut(cidFont, atom::W, parseObject(QabObjGetDoc(cidFont), formatted("[231 325 %d]", width)));
        // Asking again after the change must give the same record, and the descendant fetched
        // before the loop must show the new widths. The operator is called by name because the
        // comparison would not convert a TestFont by itself.
        EXPECT_EQ(QDFontFromQabObj(QDFontGetQabObj(font)), font.operator QDFont());
        int16_t widths[256];
        QDFontGetWidths(descendant, widths);
        EXPECT_EQ(widths['A'], width);
    }

    QabArrayRemoveNth(get(QDFontGetQabObj(font), atom::DescendantFonts), 0);
    EXPECT_EQ(QDFontGetDescendant(font), nullptr);
}

TEST(FontRecord, Type3WidthsAreExactAndGlyphsKnowWhetherTheyHaveColour) {
    const TestFont font{
        "<</Subtype/Type3/FontMatrix[.001 0 0 .001 0 0]/FirstChar 97/LastChar 97/Widths[1000]"
        "/CharProcs<</a 6 0 R/b 7 0 R/c 8 0 R/d 9>>>>",
        stream("", "9 0 0 0 5 5 d1 1 0 0 rg"), stream("", "9 0 d0 1 0 0 rg"), stream("", "9 0 d0 f")};
    EXPECT_EQ(QDFontGetCodeWidth(font, 'a', nullptr, false), QUFixedOne);
    EXPECT_EQ(font.width('a'), 1000);
    // The operator d1 declares a glyph without colour, so the rg after it does not count. After d0
    // it depends on the content: b sets a colour, c only fills. The entry d is a number instead of
    // a stream, and e does not exist.
    EXPECT_TRUE(glyphProgramOf(font, atom::a)->uncoloured);
    EXPECT_FALSE(glyphProgramOf(font, atom::b)->uncoloured);
    EXPECT_TRUE(glyphProgramOf(font, atom::c)->uncoloured);
    EXPECT_TRUE(glyphProgramOf(font, atom::d)->bad);
    EXPECT_EQ(glyphProgramOf(font, atom::e), nullptr);

    const TestFont inWholeEm{"<</Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 97/Widths[500]>>"};
    std::array<int16_t, 256> widths;
    QDFontGetWidths(inWholeEm, widths.data());
    // Taken literally, 500 em would be 500000 thousandths, too much for int16_t; the width is
    // expected as 500.
    EXPECT_EQ(widths['a'], 500);
    EXPECT_EQ(inWholeEm.width('a'), 500);
}

TEST(FontRecord, UnnamedType3FontsHaveDifferentNamesAsLongAsTheyLive) {
    const Objects page = textPage("", {"[<</Subtype/Type3>><</Subtype/Type3>>]"});
    const auto nameOf = [](const TestDoc& doc, size_t index) { return QDFontFromQabObj(at(doc.obj(5), index))->name; };
    const TestDoc doc(page);
    EXPECT_NE(nameOf(doc, 0), nameOf(doc, 1));
    QUAtom last = 0;
    for (int i = 0; i < 2; ++i) {
        // This document dies at the end of each turn, which frees its name for the next, while doc
        // lives on and keeps its two names taken.
        const TestDoc other(page);
        EXPECT_NE(nameOf(other, 0), nameOf(doc, 0));
        EXPECT_TRUE(last == 0 || last == nameOf(other, 0)) << "names are used again";
        last = nameOf(other, 0);
    }
}

TEST(Encodings, TranslateByGlyphName) {
    const QUAtom winAnsi = atom::WinAnsiEncoding, standard = atom::StandardEncoding;
    // Code 81 has no character in WinAnsiEncoding and translates to the bullet, 149, but the
    // control code 10 gives 0.
    EXPECT_EQ(QDEncodingTranslateCode(winAnsi, winAnsi, 0x81), 149);
    EXPECT_EQ(QDEncodingTranslateCode(winAnsi, winAnsi, 10), 0);
    EXPECT_EQ(QDEncodingTranslateCode(standard, winAnsi, 0xB7), 149);
    // AE is the ligature fi in StandardEncoding, which WinAnsiEncoding lacks.
    EXPECT_EQ(QDEncodingTranslateCode(standard, winAnsi, 0xAE), noSuchCode);
    EXPECT_EQ(QDEncodingTranslateCode(atom::MacRomanEncoding, winAnsi, 0x8E), 0xE9);
    EXPECT_EQ(QDEncodingTranslateCode(atom::Identity_H, winAnsi, 'A'), 0);
    EXPECT_EQ(QDEncodingSymbolCodeToPUA(atom::Alpha), 0xF041);
    EXPECT_STREQ(QDGetPDFDocEncoding()[0x93], "fi");
    EXPECT_EQ(QDGetPDFDocEncoding()['A'], nullptr);
}

TEST(Encodings, ACustomOneGoesWithItsDocumentButALentTableStays) {
    QUAtom name;
    const int16_t* table;
    {
        // The font and its document end with this block. The encoding's name then leads to no
        // table any more, but the acquired table has to stay readable until it is released.
        const TestFont font{"<</Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[1/eacute]>>>>"};
        name = font->encoding;
        table = QDFontAcquireXlateTable(font);
    }
    EXPECT_EQ(QDEncodingGetTable(name), nullptr);
    EXPECT_EQ(table[1], 0xE9);
    QDFontXlateTableRelease(table);
}

TEST(GlyphNames, GiveUnicodeValues) {
    const std::pair<const char*, int> cases[] = {
        {"A", 'A'},     {"zukatakana", 0x30BA}, {"Uacute", 0xDA}, {"uni20ac", 0x20AC}, {"u0041", 'A'},
        {"uniZZZZ", 0}, {"ffi", 0xFB03},        {"", 0},          {"zzz", 0},          {"A=0041;AE", 0}};
    // The hex digits after uni may be lower case. Unknown names give 0, and so does "A=0041;AE",
    // although it starts with a known name.
    for (const auto& [name, value] : cases) EXPECT_EQ(int(QDGlyphNameToUnicode(name)), value) << name;
}

}  // namespace
}  // namespace nimbrel::test
