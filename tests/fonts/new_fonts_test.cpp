// Font dictionaries for installed fonts. Poppler is the witness that other programs draw and read the text.
#include <nimbrel/font_creation.h>

#include "common/saved_copy.h"
#include "fonts/embed/cid_widths.h"
#include "fonts/embed/font_dictionaries.h"
#include "fonts/embed/to_unicode_writer.h"
#include "fonts/font_fixture.h"
#include "fonts/system/font_search.h"
#include "fonts/system/installed_fonts.h"
#include "fonts/system/sfnt_face.h"
#include "fonts/to_unicode.h"
#include "objects/write/writer.h"
#include "platform/code_page_conversion.h"
#include "support/text/pdf_text.h"

namespace nimbrel::test {
namespace {

// The object as it would stand in a file, for comparison with PDF syntax.
std::string written(QabObj object) {
    OutputSink out;
    writeObjectValue(out, object);
    return std::string(out.buffered());
}

/// Shows `codes` on the document's page with the font.
void showText(const TestDoc& doc, QabObj font, std::string_view codes) {
    // The codes go out in hexadecimal, so that parentheses, backslashes and zero bytes need no
    // escapes. They are read as unsigned bytes, because a negative char would be printed with more
    // than two digits.
    std::string content = "BT/F 40 Tf 10 30 Td<";
    for (const uint8_t byte : asBytes(codes)) content += formatted("%02X", byte);
    content += ">Tj ET";
    QabDictPut(doc.obj(3), atom::Contents, makeStream(doc.objects(), asBytes(content)));
    // The page needs a Font dictionary among its resources already, which emptyPage provides.
    QabDictPut(get(get(doc.obj(3), atom::Resources), atom::Font), "F"_atom, font);
}

TestDoc emptyPage() { return TestDoc(onePage("", "/Font<<>>", {}, "/MediaBox[0 0 300 90]")); }

struct NewFont {
    QabObj dict{};
    std::string codes;  ///< Of the text, in the font.
};

// Makes an embedded font for the text in two steps. The first call gets the characters and creates
// the font. For a Type0 font the second call, with the same params, replaces the characters in
// `codes` by the font's codes; a simple font is shown with the bytes of the western code page
// instead. The subtype 0 leaves the choice of the kind of font to the library.
NewFont makeFont(const TestDoc& doc, const char* name, std::u16string text, QUAtom subtype = 0) {
    std::vector<uint16_t> codes(text.begin(), text.end());
    QDFontObjParams params{.document = doc.objects(), .name = name, .subtype = subtype, .embed = 1};
    params.codes = codes.data();
    params.count = int32_t(codes.size());
    params.operation = QDFontObjCreate;
    EXPECT_EQ(QDFontObjCreateWithParams(&params), 1) << name;
    if (getName(params.fontObject, atom::Subtype) != atom::Type0)
        return {params.fontObject, toCodePage(codePage::Western, text)};
    params.operation = QDFontObjMapCodes;
    EXPECT_EQ(QDFontObjCreateWithParams(&params), 1);
    return {params.fontObject, unitsToBytes({reinterpret_cast<char16_t*>(codes.data()), codes.size()})};
}

TEST(NewFonts, AreListedDrawnAndReadByOtherPrograms) {
    // The type is the one pdffonts prints. Without a subtype the characters decide: the accented
    // western text fits a simple font, while the Greek and the Polish text need a CID font. The
    // Japanese font becomes a CID font even for plain Latin letters.
    const struct {
        const char *name, *type;
        std::u16string text;
        QUAtom subtype = 0;
    } cases[] = {
        {"Liberation Sans", "TrueType", u"R\u00E9sum\u00E9 \u2013 5 \u20AC"},
        {"Liberation Sans", "CID TrueType", u"R\u00E9sum\u00E9 \u2013 5 \u20AC", atom::Type0},
        {"Liberation Sans", "CID TrueType", u"\u03BB\u03CC\u03B3\u03BF\u03C2"},
        {"NimbusRoman-Regular", "Type 1C", u"R\u00E9sum\u00E9"},
        {"NimbusRoman-Regular", "CID Type 0C", u"\u0141\u00F3d\u017A"},
        {"Noto Sans CJK JP", "CID Type 0C", u"\u65E5\u672C\u8A9E"},
        {"Noto Sans CJK JP", "CID Type 0C", u"Plain"},
    };
    for (const auto& [name, type, text, subtype] : cases) {
        SCOPED_TRACE(std::string(name) + ", " + toUtf8(text));
        const TestDoc doc = emptyPage();
        // The file belongs to this document only until its fonts are removed again below. That
        // happens before the document is saved, so the copy has to do with what was embedded.
        YTFSysFontAddFontFile(urwOpenType, doc.objects(), SysFontKind::OfDocument);
        const NewFont font = makeFont(doc, name, text, subtype);
        YTFSysFontRemoveOwnerFonts(doc.objects());
        showText(doc, font.dict, font.codes);
        const SavedCopy copy(doc);
        EXPECT_TRUE(passesQpdfCheck(copy.path()));
        const std::string listed = run("pdffonts " + copy.path() + " | tail -1").output;
        // The two spaces after the type keep out the variants that pdffonts marks with (OT).
        EXPECT_NE(listed.find(" " + std::string(type) + "  "), listed.npos) << listed;
        // These are the columns for embedded and subset.
        EXPECT_NE(listed.find(" yes yes "), listed.npos) << listed;
        EXPECT_EQ(run("pdftotext " + copy.path() + " - | head -1").output, toUtf8(text) + "\n");
    }
}

TEST(NewFonts, DrawTheSameWhicheverWayTheyAreEmbedded) {
    const std::string file = readFile(resourceFont("LiberationSans-Regular.ttf"));
    const std::u16string text = u"\u00C5ngstr\u00F6m";
    // Draws the text with the font that the given function makes. At 72 dpi a point is a pixel, so
    // the page of 300 by 90 gives that many grey bytes.
    const auto picture = [&](auto makeFontIn) {
        const TestDoc doc = emptyPage();
        const NewFont font = makeFontIn(doc);
        showText(doc, font.dict, font.codes);
        const SavedCopy copy(doc);
        return pixelsFrom("pdftoppm -gray -r 72 " + copy.path(), 300 * 90);
    };
    // Only the codes are kept from the first font; its dictionary gives way to one made from the
    // complete file. The text comes out right only if both fonts give a code the same glyph.
    const std::string whole = picture([&](const TestDoc& doc) {
        NewFont font = makeFont(doc, "Liberation Sans", text, atom::Type0);
        font.dict = FontObjCreateFromOTF(doc.objects(), "Whole", asBytes(file).data(), int32_t(file.size()));
        return font;
    });
    // Without this check, blank pages would pass as equal pictures.
    EXPECT_GT(std::ranges::count(whole, 0), 300) << "there are black pixels";
    for (const QUAtom subtype : {atom::TrueType, atom::Type0})
        EXPECT_EQ(picture([&](const TestDoc& doc) { return makeFont(doc, "Liberation Sans", text, subtype); }), whole);
}

TEST(NewFonts, AFontThatMayNotBeEmbeddedStaysOutside) {
    // OS/2 has its licence at offset 8.
    std::string file = readFile(resourceFont("LiberationSans-Regular.ttf"));
    const auto directory = SfntDirectory::read(FontTable(asBytes(file)), 0);
    // The licence field has two bytes with the high one first, so offset 9 is its low byte. The
    // value 2 is the bit for a restricted licence.
    file[directory->find("OS/2")->offset + 9] = 2;
    const TempFolder folder;
    const TestDoc doc = emptyPage();
    const SysFontPtr entry = YTFSysFontAddFontFile(folder.write("a.ttf", file), doc.objects(), SysFontKind::OfDocument);
    // The font is made while the entry is still registered; the owner's fonts go only afterwards.
    const QabObj font = QDFontObjCreateTrueTypeDefault(doc.objects(), 0, *entry);
    YTFSysFontRemoveOwnerFonts(doc.objects());
    // The name has no subset tag in front, as none of the program is stored.
    EXPECT_EQ(getName(font, atom::BaseFont), "LiberationSans"_atom);
    EXPECT_FALSE(has(get(font, atom::FontDescriptor), atom::FontFile2));
}

TEST(NewFonts, StandardAndUnembeddedOnesAreDescribedByTheirEncodings) {
    const TestDoc doc = emptyPage();
    const QabObj helvetica = QDFontObjCreateStd14(doc.objects(), atom::Helvetica);
    EXPECT_EQ(getName(helvetica, atom::Name), "Helv"_atom);
    // The length counts the numbers in the array as well as the names.
    EXPECT_EQ(lengthOf(get(get(helvetica, atom::Encoding), atom::Differences)), 140u);
    // Symbol keeps the encoding built into it. Arial is not one of the standard fonts by its own
    // name, so it gives null.
    EXPECT_FALSE(has(QDFontObjCreateStd14(doc.objects(), atom::Symbol), atom::Encoding));
    EXPECT_TRUE(isNull(QDFontObjCreateStd14(doc.objects(), atom::Arial)));

    QDFontObjParams params{.operation = QDFontObjCreate, .document = doc.objects(), .name = "Noto Sans CJK JP"};
    params.subtype = atom::Type0;
    // Nothing is embedded, so a viewer can only find the glyphs through a predefined CMap. The
    // same params succeed once an encoding is named.
    EXPECT_EQ(QDFontObjCreateWithParams(&params), 0) << "there is no Unicode CMap to use";
    params.encoding = atom::UniJIS_UCS2_H;
    ASSERT_EQ(QDFontObjCreateWithParams(&params), 1);
    // The Windows language identifier for Japanese.
    EXPECT_EQ(params.languageId, 1041u);
    // The length is given because the codes contain zero bytes. They are UCS-2, high byte first:
    // 65E5, 0069 and 005F.
    showText(doc, params.fontObject, {"\x65\xE5\x00\x69\x00\x5F", 6});
    // The last two share their CIDs with combining marks, which have no width.
    const QDFont font = QDFontFromQabObj(params.fontObject);
    // With this CMap the code of a character is its UCS-2 unit, so the unit can be passed as it
    // is.
    for (const auto& [unit, expected] : {std::pair(u'i', 275), {u'`', 606}, {u'\u25EF', 1000}}) {
        int16_t width = 0;
        QDFontGetCodeWidth(font, unit, &width, false);
        EXPECT_EQ(width, expected);
    }
    EXPECT_EQ(run("pdftotext " + SavedCopy(doc).path() + " - | head -1").output, "\u65E5i_\n");
}

TEST(NewFonts, NameTheSymbolsOfTheirPrograms) {
    const TestDoc doc = emptyPage();
    uint16_t codes[] = {'a', 'b'};
    QDFontObjParams params{
        .operation = QDFontObjCreate, .document = doc.objects(), .name = "StandardSymbolsPS", .embed = 1};
    params.codes = codes;
    params.count = 2;
    ASSERT_EQ(QDFontObjCreateWithParams(&params), 1);
    // The codes are plain a and b, but the glyphs are Greek. The reader knows only the dictionary
    // and the embedded program, so the Greek text has to come from them.
    showText(doc, params.fontObject, "ab");
    EXPECT_EQ(run("pdftotext " + SavedCopy(doc).path() + " - | head -1").output, "\u03B1\u03B2\n");
}

TEST(NewFonts, DamagedFontDataAreRefused) {
    const TestDoc doc = emptyPage();
    // The third case is an intact font, but its outlines are not TrueType. The second ends soon
    // after the start of the file, before the tables can be complete.
    const std::string file = readFile(resourceFont("LiberationSans-Regular.ttf"));
    // The last two are a font that is cut in its glyphs, and a collection of one font.
    for (const std::string& data : {std::string("junk"), file.substr(0, 300), readFile(urwOpenType),
                                    file.substr(0, file.size() / 2), "ttcf" + file.substr(4)})
        EXPECT_RAISES(QUErrCannotSubsetFont,
                      FontObjCreateFromOTF(doc.objects(), "F", asBytes(data).data(), int32_t(data.size())));
}

TEST(CIDWidths, AreWrittenAsListsAndRanges) {
    // Neighbours of equal width become a range of first, last and width; different ones are
    // gathered in a list after the first CID. Input out of order is sorted, and of two widths for
    // one CID the first counts: 8 keeps 2, not 7. The last CID, 65535, must not wrap around to 0
    // in the search for a neighbour.
    const struct {
        std::vector<CIDWidth> widths;
        std::string array;
    } cases[] = {
        {{{1, 500}, {2, 500}, {3, 600}, {5, 700}, {7, 800}, {8, 800}}, "[1 2 500 3[600] 5[700] 7 8 800]"},
        {{{9, 3}, {8, 2}, {7, 1}, {8, 7}}, "[7[1 2 3]]"},
        {{{1, 4}, {2, 5}, {3, 5}, {4, 6}, {5, 7}, {65535, 0}}, "[1[4] 2 3 5 4[6 7] 65535[0]]"},
        {{{40, 600}}, "[40 40 600]"},
    };
    const TestPdf pdf;
    for (const auto& [widths, array] : cases) EXPECT_EQ(written(QDEFontBuildCIDWidthsArray(pdf.doc(), widths)), array);
    // No widths give no array, rather than an empty one.
    EXPECT_TRUE(isNull(QDEFontBuildCIDWidthsArray(pdf.doc(), {})));
}

// Expects a stream that can be decoded and reads at most 100000 bytes of it.
std::string textOfStream(QabObj stream) { return std::string(asText(*readStream(stream, 100000))); }

TEST(ToUnicodeWriter, KeepsRangesWithinOneHighByteAndBlocksWithin100Entries) {
    const TestPdf pdf;
    // The codes FF and 100 follow each other, as do their texts, but the high byte changes, so the
    // range is split there. For 200 and 201 it is the text that passes from 01FF to 0200, so they
    // are written singly. Code 203 has no text and is left out, which makes three single entries.
    const std::vector<CodeText> codes = {{0xFE, u"a"},       {0xFF, u"b"},       {0x100, u"c"},   {0x101, u"d"},
                                         {0x200, u"\u01FF"}, {0x201, u"\u0200"}, {0x202, u"ffi"}, {0x203, u""}};
    const std::string text = textOfStream(QDEFontBuildToUnicodeStream(pdf.doc(), codes));
    EXPECT_NE(text.find("\r\n/CIDSystemInfo\r\n"), text.npos);
    EXPECT_NE(text.find("  2 beginbfrange\r\n<00FE> <00FF> <0061>\r\n<0100> <0101> <0063>\r\nendbfrange\r\n"
                        "  3 beginbfchar\r\n<0200> <01FF>\r\n<0201> <0200>\r\n<0202> <006600660069>\r\nendbfchar\r\n"),
              text.npos)
        << text;

    std::vector<CodeText> many;
    // These codes and texts run on without a gap, yet this function writes them as single entries.
    // The 250 make blocks of 100, 100 and 50, and the second starts with 101, which is 65 in
    // hexadecimal.
    for (uint16_t code = 1; code <= 250; ++code) many.push_back({code, {char16_t(code + 0x3000)}});
    const QabObj blocks = QDFontBuildToUnicodeCMap(pdf.doc(), many, CodeLength::OneByte);
    EXPECT_NE(textOfStream(blocks).find("<64> <3064>\r\nendbfchar\r\n100 beginbfchar\r\n<65> <3065>"), text.npos);
    // Reading the stream back shows that no entry was lost where one block ends and the next
    // begins. Code 250 is FA, so its text is 3000 + FA = 30FA.
    const ToUnicodeMap read = parseToUnicode(blocks);
    EXPECT_EQ(read.entries.entries().size(), 250u);
    EXPECT_EQ(read.entries.find(250)->text, u"\u30FA");
}

TEST(ToUnicodeWriter, SortsTheArraysOfAHost) {
    const TestPdf pdf;
    uint16_t codes[] = {5, 3, 4};
    char16_t values[] = {u'e', u'c', 0};
    const QabObj font = makeIndirectDict(pdf.doc());
    // Both arrays of the caller are sorted in place by code, each value moving with its code. The
    // value 0 of code 4 becomes U+FFFD and does not appear among the entries that are read back.
    FontObjAddUnicodeTbl(font, codes, values, 3);
    EXPECT_EQ(codes[0], 3);
    EXPECT_EQ(codes[2], 5);
    EXPECT_EQ(std::u16string(values, 3), u"c\uFFFDe");
    EXPECT_EQ(parseToUnicode(get(font, atom::ToUnicode)).entries.entries().size(), 2u);
}

TEST(InstalledCharacters, AreMeasuredByCodeOrByGlyph) {
    uint16_t widths[3];
    EXPECT_EQ(YTFGetWidthFromUCodeStr("Helvetica", u"i W", 3, widths), 1);
    EXPECT_EQ(std::vector(widths, widths + 3), (std::vector<uint16_t>{222, 278, 944}));
    // The last character is in the private use area and is measured with the full width of 1000.
    EXPECT_EQ(YTFGetWidthFromUCodeStr("Noto Sans CJK JP", u"i\u65E5\uE000", 3, widths), 1);
    EXPECT_EQ(std::vector(widths, widths + 3), (std::vector<uint16_t>{275, 1000, 1000}));
    EXPECT_EQ(YTFGetWidthFromUCodeStr("No Such Font", u"a", 1, widths), 0);
    EXPECT_EQ(atomName(YTFGetNameFromUnicodeName(u"Liberation Sans Bold")), "LiberationSans-Bold");
    EXPECT_EQ(YTFGetNameFromUnicodeName(u"No Such Font"), QUAtomNull);

    const SysFontCharacters& japanese = charactersOf(*YTFFindSysFontByName("Noto Sans CJK JP", nullptr));
    // Goes from the radical to its glyph and back. The ideograph shares that glyph, and the way
    // back has to prefer it, or text that is read from glyphs would be full of radicals.
    EXPECT_EQ(japanese.findGlyph(japanese.find(u'\u2F47')->glyph)->unit, u'\u65E5') << "and not the radical";
}

}  // namespace
}  // namespace nimbrel::test
