// Fonts of editable text: those of documents, those that hosts make, and the installed ones behind them.
#include <nimbrel/content_pages.h>
#include <nimbrel/content_system_fonts.h>
#include <nimbrel/save.h>

#include "common/saved_copy.h"
#include "edit/content.h"
#include "edit/fonts/new_font.h"
#include "edit/page_contents.h"
#include "edit/write/content_writer.h"
#include "fonts/cmap/cmap_registry.h"
#include "fonts/embed/cff_program.h"
#include "fonts/font_fixture.h"
#include "fonts/to_unicode.h"
#include "objects/marks.h"
#include "platform/code_page_conversion.h"
#include "support/ascii.h"
#include "support/ownership.h"
#include "support/text/pdf_text.h"

namespace nimbrel::test {
namespace {

using Object = Owned<QDEObject, QDERelease>;

// The query carries the type and writing mode in every case, but matching by type is switched on
// just when a type is given, so a plain call accepts a font of whatever type. A name that leads
// nowhere gives null, as the "No Such Font" row below relies on.
QDSysFont findFont(const char* name, QUAtom type = 0, uint16_t writingMode = 0) {
    const QDEFontAttrs query{.name = atomOf(name), .type = type, .writingMode = writingMode};
    return QDFindSysFont(&query, sizeof query, type ? QDSysFontMatchType : 0);
}

// Null becomes the empty string, so that the table can list a failed search beside the successful
// ones.
std::string foundName(QDSysFont font) { return font ? std::string(atomName(QDSysFontGetName(font))) : ""; }

// The name that comes back is the installed font's own, whatever was asked for: a subset prefix
// such as ABCDEF+ is passed over, spaces and commas are interchangeable, and the name of a
// standard font leads to a substitute, as from Helvetica-Bold to LiberationSans,Bold.
TEST(SystemFonts, AreFoundByAnyOfTheirNamesOrInPlaceOfAStandardFont) {
    const std::pair<const char*, const char*> cases[] = {
        {"LiberationSans,Bold", "LiberationSans,Bold"},
        {"ABCDEF+LiberationSans-Bold", "LiberationSans,Bold"},
        {"Liberation Sans Bold", "LiberationSans,Bold"},
        {"Helvetica-Bold", "LiberationSans,Bold"},
        {"Courier", "LiberationMono"},
        {"Times-Roman", "LiberationSerif"},
        {"Arial,Regular", "LiberationSans"},
        {"No Such Font", ""},
    };
    for (const auto& [name, found] : cases) EXPECT_EQ(foundName(findFont(name)), found) << name;
    EXPECT_EQ(findFont("LiberationSans", atom::Type1), nullptr) << "it has TrueType outlines";
    // A font dictionary is resolved in another way than a bare name. Helvetica-Bold leads to
    // Liberation Sans above, whereas the dictionary's Helvetica leads to Nimbus Sans, and the
    // quality has to tell the caller that this is another font than the one named.
    const TestPdf drawn{"<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"};
    int32_t quality = 0;
    EXPECT_EQ(foundName(QDFindSysFontFromQDFont(QDFontFromQabObj(drawn.obj(1)), &quality)), "NimbusSans-Regular")
        << "as pages draw it";
    EXPECT_EQ(quality, QDSysFontOther);
    // The two flags ask for bold and italic. No document is passed, so the answer is the installed
    // substitute for Helvetica in that style.
    EXPECT_EQ(foundName(QDFindSysFontForDoc(atom::Helvetica, true, true, nullptr, nullptr)),
              "LiberationSans,BoldItalic");

    // One name gives two distinct records, told apart by writing mode. The vertical one must
    // describe itself with a vertical CMap, which is the V at the end of the encoding's name.
    const QDSysFont upright = findFont("Noto Sans CJK JP"), vertical = findFont("Noto Sans CJK JP", 0, 1);
    EXPECT_NE(upright, vertical);
    QDSysFontInfo info;
    QDSysFontGetInfo(vertical, &info, sizeof info);
    EXPECT_EQ(atomName(info.encoding), "90msp-RKSJ-V");
    EXPECT_EQ(info.type, atom::Type0);

    int32_t all = 0, horizontal = 0;
    // The raised count doubles as the callback's result, so it is nonzero from the first call on
    // and reads as true. Both enumerations share the callback and differ just in the counter that
    // they pass.
    const auto count = [](QDSysFont, void* counter, int32_t) -> QUBool { return ++*static_cast<int32_t*>(counter); };
    QDEnumSysFontsAll(count, &all);
    QDEnumSysFonts(count, &horizontal);
    EXPECT_GT(all, horizontal);
}

TEST(SystemFonts, AreDescribed) {
    // The structure is filled twice, first for a CID font and then for a simple one. The null
    // ordering expected of the second therefore also proves that the Japan1 of the first does not
    // stay behind.
    QDEFontAttrs attrs;
    QDSysFontGetAttrs(findFont("Noto Sans CJK JP"), &attrs, sizeof attrs);
    EXPECT_EQ(attrs.cidFontType, atom::CIDFontType0) << "it has CFF outlines";
    EXPECT_EQ(attrs.ordering, atom::Japan1);
    EXPECT_EQ(attrs.supplement, 2);
    const QDSysFont sans = findFont("Liberation Sans");
    QDSysFontGetAttrs(sans, &attrs, sizeof attrs);
    EXPECT_EQ(attrs.psName, "LiberationSans"_atom);
    EXPECT_EQ(attrs.flags, uint32_t(QDFontNonsymbolic));
    EXPECT_EQ(attrs.ordering, QUAtomNull);

    // Widths are listed by character code in thousandths of the font size, so a W of 944 takes
    // 0.944 of it. Code 0x80 is where WinAnsi has the Euro sign, which shows that the table does
    // not go by Unicode values.
    int16_t widths[256];
    QDSysFontGetWidths(sans, widths);
    EXPECT_EQ(widths['W'], 944);
    EXPECT_EQ(widths[0x80], 556) << "the Euro sign, by its code";
    uint16_t values[2];
    EXPECT_EQ(QDSysFontWidthFromUCodeStr(sans, u"i\u03C9", 2, values), 1);
    EXPECT_EQ(values[1], 781);
    // The check writes one entry for each UTF-16 unit, 1 where the font has a glyph and 0 where it
    // has none. Liberation Sans has the i but not the ideograph, hence 1 and 0.
    QDSysFontUnicodeCheck(sans, u"i\u65E5", 2, values);
    EXPECT_EQ(std::vector(values, values + 2), (std::vector<uint16_t>{1, 0}));
    const QDSysFont japanese = findFont("Noto Sans CJK JP");
    // This character lies outside the Basic Multilingual Plane and takes two UTF-16 units, so the
    // length is 2 for a single character. Both halves must be reported as present.
    QDSysFontUnicodeCheck(japanese, u"\U00020BB7", 2, values);
    EXPECT_EQ(std::vector(values, values + 2), (std::vector<uint16_t>{1, 1}));
    // The full width stands at the first half of the surrogate pair and 0 at the second, so that a
    // caller who adds up the entries gets 1000 and not 2000.
    QDSysFontWidthFromUCodeStr(japanese, u"\U00020BB7", 2, values);
    EXPECT_EQ(std::vector(values, values + 2), (std::vector<uint16_t>{1000, 0}));

    // What is acquired here has to be given back by the release call, and the data must not be
    // read after that. The face name leaves out the style, which shows in the weight of 700
    // instead.
    QDSysFontPlatformData* data = QDSysFontAcquirePlatformData(findFont("Liberation Sans,Bold"));
    EXPECT_STREQ(data->logFont->faceName, "Liberation Sans");
    EXPECT_EQ(data->logFont->weight, 700);
    QDSysFontReleasePlatformData(data);
    QUBool whole;
    // No buffer is passed, and the call still returns the size of the font's data.
    EXPECT_GT(QDSysFontGetVyrFont(sans, nullptr, &whole, false), 100000);
    EXPECT_TRUE(whole);
}

TEST(SystemFonts, OfADocumentGoWithIt) {
    const std::string program = readFile(resourceFont("LiberationMono-Bold.ttf"));
    QDSysFont added = nullptr;
    // The callback stores each font that it is given and returns true, so after an enumeration of
    // several fonts the last one would remain.
    const auto take = [](QDSysFont font, void* result) -> QUBool {
        *static_cast<QDSysFont*>(result) = font;
        return true;
    };
    {
        // The added objects are numbered from 5: the font, its descriptor as 6 and the program as
        // 7. The dictionary calls the font Own while the program has a name of its own, so the
        // checks below can tell which of the two is used.
        const TestDoc doc(textPage("", {"<</Type/Font/Subtype/TrueType/BaseFont/Own/FontDescriptor 6 0 R>>",
                                        "<</Type/FontDescriptor/FontName/Own/FontFile2 7 0 R>>", stream("", program)}));
        // The font is registered from the page's resources before the search, so that the
        // enumeration for this document can hand it to the callback.
        QDSysFontAddFontFromDR(get(doc.obj(3), atom::Resources));
        QDEnumSysFontsForDoc(take, doc, &added);
        EXPECT_EQ(foundName(added), "LiberationMono,Bold");
        QUBool fromDocument = false;
        // The search for the document goes by the dictionary's name, although the record bears the
        // name from the program. The flag starts out false, so the check after this proves that
        // the call has set it.
        EXPECT_EQ(QDFindSysFontForDoc("Own"_atom, true, false, doc, &fromDocument), added);
        EXPECT_TRUE(fromDocument);
        // A search that does not mention the document must not hand out its font, even under the
        // very name that the record has.
        EXPECT_NE(findFont("LiberationMono,Bold"), added);
    }
    // The document was closed at the end of the block, and the handle went stale with it. Its use
    // has to raise an error instead of reading a record that is gone.
    EXPECT_RAISES(QUErrWrongContentObject, QDSysFontGetName(added));
}

// ---- Text in installed fonts ----

struct InstalledFontCase {
    // The encoding is either WinAnsiEncoding, which makes a simple font with one byte to a code,
    // or the name of a CMap, which makes a composite one.
    const char *name, *encoding;
    uint32_t flags;
    std::u16string text;
    std::string codes;  ///< Empty to have them made.
    // Part of the line that pdffonts prints: the kind of font, its encoding, and then whether it
    // is embedded, is a subset and has a ToUnicode map.
    const char* listed;
};

TEST(InstalledFonts, ShowTextInOtherPrograms) {
    // Codes in Identity-H say nothing about the characters that they show, so the rows that have
    // their codes made ask for a ToUnicode map as well. Without it, pdftotext could not give the
    // text back.
    constexpr uint32_t unicodeText =
        QDEFontEmbed | QDEFontSubset | QDEFontUnicodeText | QDEFontToUnicode | QDEFontAnyOrdering;
    // The rows pair kinds of font programs with kinds of encodings. The two for Liberation Sans in
    // WinAnsi differ in QDEFontSubset alone, and accordingly just the second yes turns into a no.
    const InstalledFontCase cases[] = {
        {"Liberation Sans", "Identity-H", unicodeText, u"R\u00E9sum\u00E9 \u2013 5", "",
         "CID TrueType      Identity-H       yes yes yes"},
        {"Noto Sans CJK JP", "Identity-H", unicodeText, u"\u91D1-\u8A9E", "",
         "CID Type 0C       Identity-H       yes yes yes"},
        {"Noto Sans CJK JP", "Identity-H", unicodeText, u"\U00020BB7\u7530", "",
         "CID Type 0C       Identity-H       yes yes yes"},
        {"Liberation Sans", "WinAnsiEncoding", QDEFontEmbed | QDEFontSubset, u"\u20ACa",
         "\x80"
         "a",
         "TrueType          WinAnsi          yes yes no"},
        {"Liberation Sans", "WinAnsiEncoding", QDEFontEmbed, u"\u20ACa",
         "\x80"
         "a",
         "TrueType          WinAnsi          yes no  no"},
        {"Noto Sans CJK JP", "WinAnsiEncoding", QDEFontEmbed | QDEFontSubset, u"\u20ACa",
         "\x80"
         "a",
         "Type 1C           WinAnsi          yes yes no"},
        {"StandardSymbolsPS", "WinAnsiEncoding", QDEFontEmbed | QDEFontSubset, u"\u03B1\u2190\u221D", "a\xAC\xB5",
         "Type 1C           Custom           yes yes no"},
        {"D050000L", "WinAnsiEncoding", QDEFontEmbed | QDEFontSubset, u"\u2741\u2742", "ab",
         "Type 1C           Custom           yes yes yes"},
        {"Noto Sans CJK JP", "90ms-RKSJ-H", QDEFontEmbed | QDEFontSubset, u"\u65E5a",
         "\x93\xFA"
         "a",
         "CID Type 0C       90ms-RKSJ-H      yes yes no"},
    };
    for (const auto& [name, encodingName, flags, text, given, listed] : cases) {
        SCOPED_TRACE(listed);
        const QUAtom encodingAtom = atomOf(encodingName);
        const Object encoding(encodingAtom == atom::WinAnsiEncoding
                                  ? QDSysEncodingCreateFromBaseName(encodingAtom, nullptr)
                                  : QDSysEncodingCreateFromCMapName(encodingAtom));
        const Object handle(QDEFontCreateFromSysFontAndEncoding(findFont(name), encoding.get(), 0, flags));
        QDEFontRec& font = *as<QDEFontRec>(handle.get());
        GlyphCodes made;
        // Made codes come with the meanings that marking needs for them. Given codes are taken
        // byte for byte, and their meanings stay empty.
        if (given.empty())
            made = QDEFontStringToGlyphCodes(font, asBytes(unitsToBytes(text)));
        else
            made.codes.assign(given.begin(), given.end());

        // The page starts with an empty font dictionary because the font is put into it below,
        // under the name that the content uses.
        const TestDoc doc(onePage("", "/Font<<>>", {}, "/MediaBox[0 0 300 90]"));
        std::string content = "BT/F 20 Tf 5 30 Td<";
        // Hexadecimal digits let every byte value stand in the string without escapes. The codes
        // 0x80 and a, for instance, become <8061>.
        for (const uint8_t byte : made.codes) content += formatted("%02X", byte);
        QabDictPut(doc.obj(3), atom::Contents, makeStream(doc.objects(), asBytes(content + ">Tj ET")));
        QabDictPut(get(get(doc.obj(3), atom::Resources), atom::Font), "F"_atom,
                   QDEFontGetDictForDoc(font, doc.objects()));
        // Marking has to come before embedding, since a subset is made from the codes that are
        // known to be in use by then.
        QDEFontMarkCodesUsed(font, doc.objects(), made.codes, made.meanings);
        const int32_t width = QDEFontSumWidths(handle.get(), made.codes.data(), int32_t(made.codes.size()));
        QDEFontEmbedNow(handle.get(), doc.objects());
        // The record that pages use must agree with the font about widths. Its sum is a fraction
        // of the font size, so that 0.944 stands for 944, and rounding takes up what a fixed-point
        // number cannot hold exactly.
        const QDFont record = QDEFontGetFontByDoc(handle.get(), doc.objects());
        EXPECT_EQ(
            width,
            std::lround(QUFixedToFloat(QDFontSumWidth(record, made.codes.data(), int32_t(made.codes.size()))) * 1000));

        // From here on, the saved file is judged by other programs: its structure by qpdf, and its
        // font, text and picture by the Poppler tools.
        const SavedCopy copy(doc);
        EXPECT_TRUE(passesQpdfCheck(copy.path()));
        // The page has a single font, so the last line printed is the one about it, below the
        // headings.
        const std::string fonts = run("pdffonts " + copy.path() + " | tail -1").output;
        EXPECT_NE(fonts.find(listed), fonts.npos) << fonts;
        EXPECT_EQ(run("pdftotext " + copy.path() + " - | head -1").output, toUtf8(text) + "\n");
        // The grey picture begins with three header lines, which tail skips. Then tr deletes the
        // white bytes, and what is left to count is ink. A count of 0 would mean that the page
        // came out blank, though its text could be read.
        EXPECT_NE(run("pdftoppm -gray " + copy.path() + " | tail -n +4 | tr -d '\\377' | wc -c").output, "0\n");
    }
}

TEST(InstalledFonts, HaveVerticalFormsInVerticalWriting) {
    // In the Identity CMaps the code is the glyph's number itself, so comparing the codes made for
    // one character compares the glyphs that would be drawn.
    const auto glyphOf = [](QUAtom cmap, char16_t character) {
        const Object encoding(QDSysEncodingCreateFromCMapName(cmap));
        const Object font(QDEFontCreateFromSysFontAndEncoding(findFont("Noto Sans CJK JP"), encoding.get(), 0,
                                                              QDEFontUnicodeText | QDEFontAnyOrdering));
        return glyphCodesOf(*as<QDEFontRec>(font.get()), {&character, 1}, /*substitute=*/false).codes;
    };
    // The long vowel mark and the ideographic full stop look different in vertical lines, so the
    // two writing modes must choose different glyphs. The ideograph after them has one form for
    // both.
    for (const char16_t longVowelOrStop : {u'\u30FC', u'\u3002'})
        EXPECT_NE(glyphOf(atom::Identity_V, longVowelOrStop), glyphOf(atom::Identity_H, longVowelOrStop));
    EXPECT_EQ(glyphOf(atom::Identity_V, u'\u65E5'), glyphOf(atom::Identity_H, u'\u65E5'));
}

TEST(InstalledFonts, FollowTheDocumentsThatTheyAreIn) {
    const Object encoding(QDSysEncodingCreateFromCMapName(atom::Identity_H));
    // The handle is not const because the test gives up the font at its end, before the record
    // that it took from it.
    Object handle(
        QDEFontCreateFromSysFontAndEncoding(findFont("Liberation Sans"), encoding.get(), 0, QDEFontUnicodeText));
    QDEFontRec& font = *as<QDEFontRec>(handle.get());
    // One code of two bytes, high byte first: glyph 36, which is the <0024> in the content further
    // down.
    const uint8_t glyph[] = {0, 36};
    // The second round repeats everything with a new document and the same font, so nothing that
    // is remembered of the first one may get in the way.
    for (int i = 0; i < 2; ++i) {
        const TestDoc doc(onePage("", "/Font<<>>", {}, "", "/Spare(x)"));
        const QabObj copy = QDEFontGetDictForDoc(font, doc.objects());
        QabDictPut(get(get(doc.obj(3), atom::Resources), atom::Font), "F"_atom, copy);
        QDEFontMarkCodesUsed(font, doc.objects(), glyph, {});
        // Such a save gives all objects new numbers.
        QDDocSave(doc, QDSaveFull | QDSaveLinearized, nullptr, nullptr, nullptr, nullptr);
        QDEFontEmbedNow(handle.get(), doc.objects());
        // The dictionary is looked up from the page again, since the save has renumbered the
        // objects. The program must have gone into the dictionary that the page uses now, and the
        // font must still count one copy, not an old and a new one.
        const QabObj used = get(get(get(doc.page()->object, atom::Resources), atom::Font), "F"_atom);
        EXPECT_TRUE(has(descriptorOf(used), atom::FontFile2));
        EXPECT_EQ(font.copies.size(), 1u);

        // A save finds no text in the font, and some comes later.
        QabDictRemove(get(get(doc.page()->object, atom::Resources), atom::Font), "F"_atom);
        QDDocSave(doc, QDSaveFull, nullptr, nullptr, nullptr, nullptr);
        EXPECT_TRUE(font.copies.empty());
        const QabObj next = QDEFontGetDictForDoc(font, doc.objects());
        QDEFontMarkCodesUsed(font, doc.objects(), glyph, {});
        QDEFontEmbedNow(handle.get(), doc.objects());
        EXPECT_TRUE(has(descriptorOf(next), atom::FontFile2));
    }
    {
        // Text that is read again goes on to another document, and a letter is typed there after it is read once more.
        const TestDoc first(onePage("BT/F 20 Tf 5 30 Td<0024>Tj ET", "/Font<<>>")), next;
        const PagePtr from = first.page(), to = next.page();
        QabDictPut(get(get(from->object, atom::Resources), atom::Font), "F"_atom,
                   QDEFontGetDictForDoc(font, first.objects()));
        // The element is taken from the first document's page and added to the other document
        // below, so its font has to get a dictionary there too.
        const QDEElement text = QDEContentGetElem(QDPageAcquireQDEContent(from.get()), 0);
        // Each edit goes the whole way: change the content, write it, embed the font, discard the
        // content. Because of the last step, the second edit works on elements read from the page
        // and not on those that the first one added.
        const auto edit = [&](auto change) {
            change(QDPageAcquireQDEContent(to.get()));
            EXPECT_TRUE(QDPageSetQDEContent(to.get()));
            QDEFontEmbedNow(handle.get(), next.objects());
            QDPageDiscardQDEContent(next, to->object);
        };
        edit([&](QDEContent content) { QDEContentAddElem(content, 0, text); });
        // Glyph 37 was not in use before. It replaces the one character of the text, so that B
        // alone is expected, and B comes out just if its glyph and its meaning reached the font
        // after it was read back.
        const uint8_t typed[] = {0, 37};
        edit([&](QDEContent content) {
            QDETextReplaceChars(QDEContentGetElem(content, 0), QDETextChar, 0, typed, sizeof typed);
        });
        const SavedCopy copy(next);
        EXPECT_TRUE(contains(run("pdffonts " + copy.path()).output, "yes yes yes"));
        EXPECT_EQ(run("pdftotext " + copy.path() + " - | head -1").output, "B\n");
    }
    EXPECT_TRUE(font.copies.empty()) << "a document that closes takes its fonts along";

    // With no document, the record is the one of the font itself. It is fetched before the handle
    // lets go of the font and must stay readable afterwards.
    const QDFont record = QDEFontGetFontByDoc(handle.get(), nullptr);
    handle.reset();
    EXPECT_EQ(QDFontGetSubtype(record), atom::Type0) << "a host may still hold the record";
}

TEST(InstalledFonts, HaveTheEncodingThatSuitsThem) {
    // No encoding is passed, so the font gets one chosen for it, which for a text font is WinAnsi.
    const Object sans(QDEFontCreateFromSysFont(findFont("Liberation Sans"), 0));
    EXPECT_EQ(getName(as<QDEFontRec>(sans.get())->object, atom::Encoding), atom::WinAnsiEncoding);

    // In Symbol, the code of a mu shows something else. The Japanese font has no names.
    const char* names[256] = {};
    names['a'] = "mu";
    names['b'] = "Euro";
    const Object named(QDSysEncodingCreateFromBaseName(QUAtomNull, names));
    // Both fonts must find the glyphs by name, the second by way of the characters that the names
    // stand for. The widths differ between the fonts, which shows that each was asked for its own.
    for (const auto& [name, mu, euro] : {std::tuple("StandardSymbolsPS", 576, 750), {"Noto Sans CJK JP", 628, 555}}) {
        const Object font(QDEFontCreateFromSysFontAndEncoding(findFont(name), named.get(), 0, 0));
        int16_t widths[256];
        QDEFontGetWidths(font.get(), widths);
        EXPECT_EQ(widths['a'], mu);
        EXPECT_EQ(widths['b'], euro);
    }

    // A symbol font without a given encoding keeps its own codes first and falls back on WinAnsi
    // where it has none, as the two widths below show.
    const Object symbols(QDEFontCreateFromSysFont(findFont("StandardSymbolsPS"), 0));
    int16_t widths[256];
    QDEFontGetWidths(symbols.get(), widths);
    EXPECT_EQ(widths[0xAC], 987) << "an arrow is at this code of the font";
    EXPECT_EQ(widths[0x95], 460) << "nothing is, so that the encoding's bullet shows";
}

TEST(InstalledFonts, RefuseAnEncodingOfAnotherCollection) {
    // This CMap maps to the Japan1 collection. The same CIDs would mean other glyphs in the Korean
    // font, so the pair is refused, while the Japanese font takes it without any special flags.
    const Object japanese(QDSysEncodingCreateFromCMapName("90ms-RKSJ-H"_atom));
    EXPECT_RAISES(QUErrBadParameter,
                  QDEFontCreateFromSysFontAndEncoding(findFont("Noto Sans CJK KR"), japanese.get(), 0, 0));
    EXPECT_RAISES(QUErrBadParameter, QDSysEncodingCreateFromCMapName("Missing-H"_atom));
    EXPECT_EQ(QDSysFontGetCreateFlags(findFont("Noto Sans CJK JP"), japanese.get()), 0);
}

TEST(InstalledFonts, ReadTheSameWhenAPageThatUsesThemGetsTheirPrograms) {
    // The rows choose codes that a wrong encoding would show up in. The quote is a curly one in
    // StandardEncoding, Symbol turns a and b into Greek letters, and Differences moves alpha to c.
    // The widths cover just a and b, so Hello is set entirely in the MissingWidth of 600.
    const std::pair<const char*, const char*> cases[] = {
        {"/Type1/BaseFont/Helvetica", "i'"},
        {"/Type1/BaseFont/Helvetica/Encoding/StandardEncoding", "i'"},
        {"/Type1/BaseFont/Symbol", "ab"},
        {"/Type1/BaseFont/Symbol/Encoding<</Differences[97/mu/multiply/alpha]>>", "abc"},
        {"/TrueType/BaseFont/CourierNew/Encoding/WinAnsiEncoding/FirstChar 97/LastChar 98/Widths[600.5 600]", "Hello"},
        {"/Type1/BaseFont/NotoSansCJKjp-Regular/Encoding/WinAnsiEncoding/FirstChar 97/LastChar 98/Widths[600 600]",
         "ab"},
    };
    for (const auto& [entries, text] : cases) {
        SCOPED_TRACE(entries);
        // In the descriptor, 4 marks a symbolic font and 32 a nonsymbolic one.
        const std::string flags = contains(entries, "Symbol") ? "4" : "32";
        const TestDoc doc(textPage(formatted("BT/F 20 Tf 5 30 Td(%s)Tj ET", text),
                                   {formatted("<</Type/Font/FontDescriptor 6 0 R/Subtype%s>>", entries),
                                    "<</Type/FontDescriptor/MissingWidth 600/Flags " + flags + ">>"}));
        // Every call saves a fresh copy and reads the text from that, so the two calls compare the
        // document before and after embedding.
        const auto read = [&] { return run("pdftotext " + SavedCopy(doc).path() + " -").output; };
        const std::string before = read();
        const QabObj dict = doc.obj(5);
        const QDFont record = QDFontFromQabObj(dict);
        // Kept from before embedding, for the last check: a new program must not alter the widths
        // that the dictionary gives, not even the fractional 600.5.
        const auto widths = record->widths;
        const Object font(QDEFontCreateFromQabObj(&dict));
        EXPECT_FALSE(QDEFontIsEmbedded(font.get()));
        QDEmbedSysFontForQDEFont(font.get(), 0);
        EXPECT_TRUE(QDEFontIsEmbedded(font.get())) << "what is known of the font changes with it";
        EXPECT_EQ(read(), before);
        EXPECT_EQ(record->widths, widths);
    }
}

TEST(InstalledFonts, AreEmbeddedIntoTheDocumentsThatShowThemAlready) {
    const QDEFontAttrs attrs{.name = "LiberationSans"_atom, .type = atom::TrueType, .flags = QDFontNonsymbolic};
    // The same installed font, once taken directly and once described by attributes that merely
    // name it. Embedding must work for both.
    const Object fonts[] = {
        Object(QDEFontCreateFromSysFont(findFont("Liberation Sans"), 0)),
        Object(QDEFontCreate(&attrs, sizeof attrs, 0, 0, nullptr, nullptr, atom::WinAnsiEncoding, nullptr, 0, 0, 0))};
    for (const Object& font : fonts) {
        const TestDoc doc;
        // The text element is built by hand with a single code, which is enough for the writer to
        // put the font into the document.
        const auto text = QDEObjNew<QDETextRec>();
        text->runs.push_back(QDEObjNew<QDETextItemRec>());
        text->runs[0]->codes = {'a'};
        text->runs[0]->font = Ref(as<QDEFontRec>(font.get()));
        const auto content = QDEObjNew<QDEContentRec>();
        content->elements.push_back(text);
        const WrittenContent written = QDEContentWrite(*content, QDEWriteForPage, nullptr, doc.objects());
        // Embedding comes after writing here, so it has to reach the copy of the dictionary that
        // the document already holds, besides the font's own.
        QDEmbedSysFontForQDEFont(font.get(), 0);
        const QabObj copy = pairsOf(get(written.resources, atom::Font)).at(0).value;
        EXPECT_EQ(QabObjGetDoc(copy), doc.objects());
        EXPECT_TRUE(has(descriptorOf(copy), atom::FontFile2));
    }
}

TEST(InstalledFonts, TakeTheirProgramsAlong) {
    // Declared outside the block so that the stream can still be asked about once the font is
    // gone. It has to become invalid together with the font that owned it.
    QabObj program;
    {
        const Object font(QDEFontCreateFromSysFont(findFont("Liberation Sans"), 0));
        QDEmbedSysFontForQDEFont(font.get(), 0);
        program = get(descriptorOf(as<QDEFontRec>(font.get())->object), atom::FontFile2);
        EXPECT_TRUE(isStream(program));
    }
    EXPECT_FALSE(QabObjIsValid(program));
}

TEST(InstalledFonts, EmbedOnlyWhatShowsTheRightGlyphs) {
    const TestPdf pdf;
    const auto japanese = QDCMapGetByName("90ms-RKSJ-H"_atom);
    const uint16_t cids[] = {1};
    // An entry put together by hand for a font whose CFF outlines go by glyph names. A CID cannot
    // be looked up in it, so making a composite font must fail instead of embedding some other
    // glyph.
    const auto entry = std::make_shared<YTFSysFontEntry>();
    entry->path = urwOpenType;
    entry->hasCFF = true;
    QDSysFontRec named;
    named.entry = entry;
    EXPECT_EQ(attempt([&] { QDSysFontCreateType0Dict(pdf.doc(), named, japanese.get(), cids); }),
              error::CannotSubsetFont)
        << "its glyphs have names, and no CIDs";
    const auto& noto = *as<QDSysFontRec>(findFont("Noto Sans CJK JP"));
    // Follows a two-byte code to its CID, embeds that CID alone and returns its outline. Glyph 0
    // is .notdef, so the one asked for is at index 1. The bytes are copied out because the view
    // points into a program that ends with the call.
    const auto outlineOf = [&](const char* cmapName, uint16_t code) {
        const auto cmap = QDCMapGetByName(atomOf(cmapName));
        const uint16_t cid = cmap->cidOf({code, 2});
        const Bytes program =
            QabStreamReadAll(QDSysFontCreateType0Dict(pdf.doc(), noto, cmap.get(), {&cid, 1}).file.stream);
        const ByteView outline = QDCffParser(program).charStrings[1];
        return Bytes(outline.begin(), outline.end());
    };
    // The vertical CMap sends the long vowel mark to another CID than the horizontal one, so the
    // outlines differ. The hiragana has the same CID in both.
    constexpr uint16_t longVowel = 0x815B, hiraganaA = 0x82A0;
    EXPECT_NE(outlineOf("90ms-RKSJ-V", longVowel), outlineOf("90ms-RKSJ-H", longVowel));
    EXPECT_EQ(outlineOf("90ms-RKSJ-V", hiraganaA), outlineOf("90ms-RKSJ-H", hiraganaA));
    // The limit on the size must hold with a CMap and without one, so that an empty list is not
    // taken for a wish to have the whole font.
    for (const QDCMapRec* cmap : {japanese.get(), static_cast<const QDCMapRec*>(nullptr)}) {
        const CIDFontFile empty = QDSysFontCreateType0Dict(pdf.doc(), noto, cmap, {});
        EXPECT_LT(QabStreamReadAll(empty.file.stream).size(), 100'000U) << "no codes need no glyphs";
    }
}

// ---- Fonts that hosts describe, and those of documents ----

TEST(ContentFonts, AreMadeFromAttributes) {
    QDEFontAttrs attrs{.name = "Made"_atom, .type = atom::TrueType, .flags = QDFontNonsymbolic};
    const int16_t width = 321;
    // The first and last character are both x, so the single width belongs to that code.
    const Object simple(
        QDEFontCreate(&attrs, sizeof attrs, 'x', 'x', &width, nullptr, atom::WinAnsiEncoding, nullptr, 0, 0, 0));
    int16_t widths[256];
    QDEFontGetWidths(simple.get(), widths);
    EXPECT_EQ(widths['x'], width);

    attrs = {.name = "LiberationSans"_atom, .type = atom::TrueType};
    // No widths are passed, so they have to come from the installed font that the name leads to.
    const QDEFontCreateParams params{
        .attrs = &attrs, .attrsSize = sizeof attrs, .firstChar = ' ', .lastChar = '~', .baseEncoding = QUAtomNull};
    const Object installed(QDEFontCreateWithParams(&params));
    QDEFontGetWidths(installed.get(), widths);
    EXPECT_EQ(widths['W'], 944) << "as the installed font has it";

    attrs = {.name = "Wide"_atom,
             .type = atom::Type0,
             .encoding = atom::UniJIS_UCS2_H,
             .flags = QDFontSymbolic,
             .cidFontType = atom::CIDFontType0,
             .registry = atomOf(token::cidRegistry),
             .ordering = atom::Japan1};
    // Pairs of a character and its width; the 2 in the call counts pairs, not numbers. The last
    // argument is the width for whatever is not listed.
    const uint16_t pairs[] = {'i', 250, 'm', 800};
    const Object composite(QDEFontCreateCID(&attrs, sizeof attrs, pairs, 2, 1000));
    const uint8_t codes[] = {0, 'i', 0, 'm', 0x65, 0xE5};
    // The i takes 250 and the m 800, and the ideograph 0x65E5 has no pair and takes the default of
    // 1000, which makes 2050.
    EXPECT_EQ(QDEFontSumWidths(composite.get(), codes, sizeof codes), 2050);
    EXPECT_EQ(QDEFontGetNumCodeBytes(composite.get(), codes, sizeof codes), 2);
    QDEFontAttrs read;
    QDEFontGetAttrs(composite.get(), &read, sizeof read);
    EXPECT_EQ(read.encoding, atom::UniJIS_UCS2_H);
    EXPECT_EQ(read.ordering, atom::Japan1);
    // A composite font has no table of 256 widths by single bytes, so the request has to fail.
    EXPECT_RAISES(QUErrNoFontWidths, QDEFontGetWidths(composite.get(), widths));
}

TEST(ContentFonts, InTheEncodingOfOthersBringTheirEmbeddedCMap) {
    // The CMap sends the one-byte code 0x61 to CID 66. It is embedded as a stream, so no installed
    // CMap could stand in for it.
    const std::string cmap = "1 begincodespacerange<00><FF>endcodespacerange 1 begincidchar<61>66 endcidchar";
    const char* const systemInfo = "/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 2>>";
    // The document is held in an optional so that the test can close it halfway.
    std::optional<TestPdf> pdf(Objects{"<</Type/Font/Subtype/Type0/Encoding 2 0 R/DescendantFonts[3 0 R]>>",
                                       stream(systemInfo, cmap),
                                       formatted("<</Type/Font/Subtype/CIDFontType2%s>>", systemInfo)});
    const QabObj dict = pdf->obj(1);
    QDEFontAttrs attrs;
    QDEFontGetAttrs(Object(QDEFontCreateFromQabObj(&dict)).get(), &attrs, sizeof attrs);
    const QDEFontCreateParams params{.attrs = &attrs, .attrsSize = sizeof attrs, .baseEncoding = attrs.encoding};
    const Object encoding(QDSysEncodingCreateFromCMapName(attrs.encoding));
    // The ways to create a font are kept as functions because each runs twice, with the document
    // open and after it has closed.
    const std::function<QDEFont()> creations[] = {
        [&] { return QDEFontCreateCID(&attrs, sizeof attrs, nullptr, 0, 1000); },
        [&] { return QDEFontCreateWithParams(&params); },
        [&] { return QDEFontCreateFromSysFontAndEncoding(findFont("Noto Sans CJK JP"), encoding.get(), 0, 0); }};
    for (const auto& create : creations) {
        QabObj made;
        QDEFontGetQabObj(Object(create()).get(), &made);
        // The encoding of the new font must be a stream with the same CMap, since its name alone
        // would lead nowhere in another file.
        EXPECT_EQ(asText(QabStreamReadAll(get(made, atom::Encoding))), cmap);
    }
    // With the document gone, the encoding has lost the CMap behind it. Each way must refuse it,
    // also the one whose encoding object was made while the document was open.
    pdf.reset();
    for (const auto& create : creations) EXPECT_RAISES(QUErrBadParameter, create());
}

TEST(ContentFonts, AreReadFromTheirDictionaries) {
    // Differences starts at -3 and runs past 255: x has no valid code, a to f take 250 to 255, and
    // g would be 256. The codes outside the range must be ignored without disturbing the others.
    // The #2C in the name is a comma.
    const TestPdf pdf{
        "<</Type/Font/Subtype/Type1/BaseFont/Arial#2CItalic"
        "/Encoding<</BaseEncoding/MacRomanEncoding/Differences[-3/x 250/a/b/c/d/e/f/g]>>/ToUnicode 2 0 R>>",
        stream("",
               "1 begincodespacerange<00><FF>endcodespacerange 4 beginbfrange"
               "<01><02>[<0061><0062>]<03><05><0041><06><06><006600660069><07><07><007A>endbfrange")};
    const QabObj dict = pdf.obj(1);
    const Object font(QDEFontCreateFromQabObj(&dict));
    QUAtom glyphs[256];
    ASSERT_EQ(QDEFontGetOneByteEncoding(font.get(), glyphs), 1);
    EXPECT_EQ(atomName(glyphs[250]), "a");
    EXPECT_EQ(atomName(glyphs[255]), "f");
    EXPECT_EQ(atomName(glyphs[0x8A]), "adieresis");
    QDEFontAttrs attrs;
    QDEFontGetAttrs(font.get(), &attrs, sizeof attrs);
    EXPECT_EQ(attrs.italicAngle, -12) << "a standard font needs no descriptor";

    // By the map, 2 is b, 4 is the second of the range from A and so B, 6 is the three letters
    // ffi, 7 is z, and 9 has no entry and adds nothing. That makes six UTF-16 units, or 12 bytes.
    const uint8_t codes[] = {2, 4, 6, 7, 9};
    uint8_t text[12] = {};
    // Without a buffer the call returns the number of bytes needed, and with one that is large
    // enough it returns 0.
    EXPECT_EQ(QDEFontTranslateGlyphIdsToUnicode(font.get(), codes, sizeof codes, nullptr, 0), 12);
    EXPECT_EQ(QDEFontTranslateGlyphIdsToUnicode(font.get(), codes, sizeof codes, text, sizeof text), 0);
    EXPECT_EQ(unitsFromBytes({reinterpret_cast<char*>(text), 12}), u"bBffiz");
}

TEST(ContentFonts, KeepTheirEncodingWhenTheirDocumentAndOthersClose) {
    const auto dictWith = [](const char* glyph) {
        return formatted("<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[65/%s]>>>>", glyph);
    };
    const auto glyphOfA = [](QDFont font) {
        // The array of names is acquired, so its owner releases it after the one name has been
        // copied into a string.
        const Owned<char**, QDFontEncodingArrayRelease> names(QDFontAcquireEncodingArray(font));
        return std::string(names.get()['A']);
    };
    Object font;
    QabObj dict;
    {
        const TestDoc closing(textPage("", {dictWith("one")}));
        dict = closing.obj(5);
        font.reset(QDEFontCreateFromQabObj(&dict));
    }
    // The variable held an object of the closed document. It now gets the dictionary that the font
    // itself carries.
    QDEFontGetQabObj(font.get(), &dict);
    const QDFont carried = QDFontFromQabObj(dict);
    EXPECT_EQ(glyphOfA(carried), "one");
    // Another font with a different glyph at the same code is read and dropped in between. The
    // repeated check shows that its encoding does not take the place of the first one.
    EXPECT_EQ(glyphOfA(TestFont{dictWith("two")}), "two");
    EXPECT_EQ(glyphOfA(carried), "one");
}

TEST(ContentFonts, OfType3HaveTheirWidthsInThousandthsWhateverTheirUnit) {
    // With the first matrix, 1 × 0.5 × 1000 gives 500, and with the last, 500 × 0.001 × 1000 does.
    // In the middle row the product would be 500000, which does not fit the table, and the width
    // is expected as it stands.
    for (const char* entries : {"/FontMatrix[0.5 0 0 0.5 0 0]/Widths[1]", "/FontMatrix[1 0 0 1 0 0]/Widths[500]",
                                "/FontMatrix[0.001 0 0 0.001 0 0]/Widths[500]"}) {
        const TestDoc doc(textPage(
            "", {"<</Type/Font/Subtype/Type3/FirstChar 97/LastChar 97/CharProcs<<>>" + std::string(entries) + ">>"}));
        const QabObj dict = doc.obj(5);
        const Object font(QDEFontCreateFromQabObj(&dict));
        int16_t widths[256];
        QDEFontGetWidths(font.get(), widths);
        EXPECT_EQ(widths['a'], 500) << entries;
        EXPECT_EQ(QDEFontSumWidths(font.get(), reinterpret_cast<const uint8_t*>("aa"), 2), 1000) << entries;
    }
}

}  // namespace
}  // namespace nimbrel::test
