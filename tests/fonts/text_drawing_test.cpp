/*
 * Draws small PDF pages and judges the ink they leave. Some pages are compared with pdftoppm
 * within a tolerance, others with a second page that should look the same, and others with
 * positions worked out from widths and sizes. The helpers assemble PDF objects as strings. A
 * page's first extra object, the font, has number 5 and the next ones 6 and 7, so the order of
 * each list must agree with the references in it. Fonts for rare cases are built or altered in
 * memory, and the last tests call the glyph functions directly.
 */
#include <numeric>
#include <thread>

#include "common/picture.h"
#include "fonts/engine/glyph_outline.h"
#include "fonts/engine/render_font.h"
#include "fonts/font_engine.h"
#include "fonts/font_fixture.h"
#include "fonts/ink.h"
#include "fonts/system/sfnt_face.h"
#include "fonts/system/sfnt_writer.h"
#include "fonts/text/glyph_painting.h"
#include "support/atoms.h"

namespace nimbrel::test {
namespace {

// Strays are added up in both directions, so missing ink counts as much as surplus ink. They may
// come to a fiftieth of our own: 20 for a count of 1000.
void expectLikePdftoppm(const Objects& objects, int reach) {
    const TestDoc doc(objects);
    const Ink ours(doc), theirs = Ink::ofPdftoppm(doc);
    // Two blank pages would agree perfectly, so a minimum of ink is demanded first.
    EXPECT_GT(ours.count(), 200);
    EXPECT_LE(ours.strayFrom(theirs, reach) + theirs.strayFrom(ours, reach), ours.count() / 50);
    // Loading must not have reported an error, otherwise a substitute could pass for the embedded
    // font.
    EXPECT_TRUE(QDRenderFontTakeErrors(doc.objects(), 1).empty());
}

// The string brings its own delimiters, so literal and hexadecimal ones both work. Size 40 and the
// start at (10, 100) are the basis of many numbers below: a width of 700 advances by 28.
std::string show(std::string_view string, std::string_view more = "") {
    return "BT/F 40 Tf " + std::string(more) + " 10 100 Td" + std::string(string) + "Tj ET";
}

// Starts with its key, so that it can be appended to the entries of a font. Flag 4 marks a
// symbolic font and 32 a nonsymbolic one. The additions go inside the descriptor, which is where a
// font program is named.
std::string descriptor(int flags, std::string_view more = "") {
    return formatted("/FontDescriptor<</Type/FontDescriptor/FontName/Test/Flags %d/FontBBox[0 -200 1000 900]", flags) +
           std::string(more) + ">>";
}

std::string simpleFont(std::string_view subtype, std::string_view name, std::string_view more = "") {
    return "<</Type/Font/Subtype/" + std::string(subtype) + "/BaseFont/" + std::string(name) + std::string(more) + ">>";
}

const std::string evenWidths = "/FirstChar 65/LastChar 68/Widths[700 700 700 700]";

TEST(TextDrawing, EmbeddedProgramsDrawLikePdftoppm) {
    // Code 66 becomes a quotation mark and 67 a g, so of ABC only the first letter comes from the
    // base encoding. A program that is read by code alone would draw the other two wrongly.
    const std::string encoding =
        evenWidths + "/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[66/quotedblleft/g]>>";
    const std::string trueType = stream("", readFile(resourceFont("LiberationSerif-Regular.ttf")));
    // Its CFF table is embedded bare, without the OpenType file around it.
    const auto cidKeyed = SfntFace::open(resourceFont("NotoSansCJK-Regular.ttc"), 0);
    // The TrueType font with CIDs goes through a map of three entries: CID 1 becomes glyph 41 and
    // CID 2 glyph 74.
    const struct {
        std::string name, string;
        Objects font;
    } cases[] = {
        {"Type 1",
         "(ABC)",
         {simpleFont("Type1", "Test", encoding + descriptor(32, "/FontFile 6 0 R")), stream("", readFile(urwType1))}},
        {"CFF",
         "(ABC)",
         {simpleFont("Type1", "Test", encoding + descriptor(32, "/FontFile3 6 0 R")),
          stream("/Subtype/OpenType", readFile(urwOpenType))}},
        {"TrueType",
         "(ABC)",
         {simpleFont("TrueType", "Test", encoding + descriptor(32, "/FontFile2 6 0 R")), trueType}},
        {"CID TrueType",
         "<00010002>",
         {type0("/BaseFont/Test/Encoding/Identity-H", "Identity",
                "/CIDToGIDMap 7 0 R" + descriptor(4, "/FontFile2 6 0 R")),
          trueType, stream("", std::string("\0\0\0\x29\0\x4A", 6))}},
        {"CID CFF",
         "<30004000>",
         {type0("/BaseFont/Test/Encoding/Identity-H", "Identity", descriptor(4, "/FontFile3 6 0 R"), "CIDFontType0"),
          stream("/Subtype/CIDFontType0C", asText(cidKeyed->table("CFF ").bytes()))}},
    };
    for (const auto& [name, string, font] : cases) {
        SCOPED_TRACE(name);
        // Draws the string in four quarter turns around the middle, then at half width, then
        // filled and stroked at a slant. All share one page, so that an error in any
        // transformation shows.
        std::string contents = "BT/F 36 Tf ";
        for (const char* matrix : {"1 0 0 1 105 105", "0 1 -1 0 95 105", "-1 0 0 -1 95 95", "0 -1 1 0 105 95"})
            contents += matrix + (" Tm" + string) + "Tj ";
        // The horizontal scale stays in force until it is changed, so it goes back to 100 before
        // the slanted string.
        contents += "50 Tz 1 0 0 1 110 160 Tm" + string + "Tj 100 Tz 2 Tr .8 .3 -.3 .8 5 10 Tm" + string + "Tj ET";
        expectLikePdftoppm(textPage(contents, font), 1);
    }
}

// The fonts are not embedded, so each side picks a substitute for the named collection. The reach
// is therefore 3 and not 1.
TEST(TextDrawing, AbsentCJKFontsDrawLikePdftoppm) {
    const struct {
        std::string cmap, ordering, contents;
    } cases[] = {
        {"90ms-RKSJ-H", "Japan1", show("<93FA967B82A0>")},
        {"90ms-RKSJ-V", "Japan1", "BT/F 40 Tf 100 190 Td<93FA967B82A0>Tj ET"},
        {"GBK-EUC-H", "GB1", show("<D6D0CEC4>")},
        {"UniKS-UCS2-H", "Korea1", show("<D55CAE00>")},
    };
    for (const auto& [cmap, ordering, contents] : cases) {
        SCOPED_TRACE(cmap);
        const std::string font =
            type0("/BaseFont/Absent/Encoding/" + cmap, ordering, "/BaseFont/Absent" + descriptor(4));
        expectLikePdftoppm(textPage(contents, {font}), 3);
    }
}

TEST(TextDrawing, VerticalTextTakesVerticalForms) {
    const YRipIRect bracket =
        Ink(textPage("BT/F 40 Tf 100 190 Td<8169>Tj ET", {type0("/Encoding/90ms-RKSJ-V", "Japan1")})).box();
    // An upright bracket is tall and narrow. The vertical form lies on its side, and so it is far
    // wider than high.
    EXPECT_GT(bracket.width(), 2 * bracket.height());
    // In vertical writing a glyph is centred on the line, here at x = 100, and does not start
    // there.
    EXPECT_NEAR((bracket.left + bracket.right) / 2, 100, 2);
}

// These fonts have neither descriptor nor widths, so everything has to come from the name.
TEST(TextDrawing, StandardFontsDrawLikePdftoppm) {
    for (const char* name : {"Helvetica", "Helvetica-BoldOblique", "Times-Roman", "Times-Italic", "Courier-Bold",
                             "Symbol", "ZapfDingbats"}) {
        SCOPED_TRACE(name);
        expectLikePdftoppm(textPage(show("(Hands)"), {simpleFont("Type1", name)}), 1);
    }
}

TEST(TextDrawing, ALookAlikeHasTheLettersThatTheEncodingNames) {
    // The name stands for the Hebrew letter alef, which is outside the usual Latin encodings.
    const std::string alefs = "/FirstChar 65/LastChar 65/Widths[600]/Encoding<</Differences[65/afii57664]>>";
    const auto inkOf = [&](std::string_view name) {
        return Ink(textPage(show("(A)"), {simpleFont("TrueType", name, alefs)}));
    };
    // Rules out that the two pages are equal only because both are blank.
    EXPECT_GT(inkOf("ArialMT").count(), 0);
    EXPECT_EQ(inkOf("ArialMT"), inkOf("LiberationSans"));

    // The addition names a letter for code 66, which is not on the page. It must not change the
    // font that is chosen for code 65, or the ligature would look different.
    const auto ligature = [&](const std::string& other) {
        const std::string entries =
            "/FirstChar 65/LastChar 65/Widths[600]/Encoding<</Differences[65/ff" + other + "]>>";
        return Ink(textPage(show("(A)"), {simpleFont("Type1", "Times-Roman", entries)}));
    };
    EXPECT_GT(ligature("").count(), 0);
    EXPECT_EQ(ligature("/Asmall"), ligature("")) << "no installed font has small capitals";
}

// Each page shows three H in a font that does not exist, so the descriptor, the name and the width
// alone decide on the substitute.
TEST(TextDrawing, SubstitutesTakeTheStyleAndTheWidthsOfTheFont) {
    const auto inkOf = [](std::string_view name, int flags, int width = 700) {
        const std::string widths = formatted("/FirstChar 72/LastChar 72/Widths[%d]", width);
        return Ink(textPage(show("(HHH)"), {simpleFont("Type1", name, widths + descriptor(flags))}));
    };
    const Ink sans = inkOf("Absent", 32);
    // Each H advances by 700 * 40 / 1000 = 28, and the last one ends about 3 before its advance
    // does.
    EXPECT_NEAR(sans.box().right, 10 + 3 * 28 - 3, 2);
    // A narrow width squeezes the glyph itself: the advance is 12, and the gap at its side shrinks
    // too.
    EXPECT_NEAR(inkOf("Absent", 32, 300).box().right, 10 + 3 * 12 - 1, 2);
    // A very large width does not stretch the glyph without limit. It grows to a cell of 36 and is
    // centred in the advance of 60, which shifts it by 12.
    EXPECT_NEAR(inkOf("Absent", 32, 1500).box().left, 10 + (60 - 36) / 2 + 4, 2);
    EXPECT_NE(inkOf("Absent", 32 | QDFontSerif), sans);
    EXPECT_NE(inkOf("Absent", 32 | QDFontFixedPitch), sans);
    // Bold must show as at least a quarter more ink.
    EXPECT_GT(inkOf("Absent-Bold", 32).count(), sans.count() * 5 / 4);
    // The slant moves the upper right corner by about 6, while the advances stay the same.
    EXPECT_NEAR(inkOf("Absent", 32 | QDFontItalic).box().right, sans.box().right + 6, 1);
}

TEST(TextDrawing, ALookAlikeDrawsTheGlyphNumbersOfAnAbsentFontAsText) {
    // The stream is object 6. It is always on the page but takes effect only when the font refers
    // to it.
    const auto inkOf = [](std::string_view string, std::string_view toUnicode) {
        return Ink(textPage(show(string),
                            {type0("/Encoding/Identity-H" + std::string(toUnicode), "Identity", "/BaseFont/ArialMT"),
                             stream("", "beginbfchar <0200><0041> endbfchar")}));
    };
    const Ink letter(textPage(show("(A)"), {simpleFont("TrueType", "LiberationSans")}));
    // Code 0x0024 is taken as glyph 36, which is the A of Liberation Sans. Without a map 0x0200
    // has no meaning and must leave no ink.
    EXPECT_EQ(inkOf("<00240200>", ""), letter);
    // With the map the same code stands for A, so the text decides and not the glyph number.
    EXPECT_EQ(inkOf("<0200>", "/ToUnicode 6 0 R"), letter);
}

TEST(TextDrawing, AbsentCompositeFontsShowTheTextThatTheirMapsTell) {
    // Object 7 is a CMap that takes each two-byte code as the CID of the same value. It must
    // behave like Identity-H.
    const auto inkOf = [](std::string_view string, const std::string& encoding) {
        return Ink(
            textPage(show(string), {type0("/Encoding" + encoding + "/ToUnicode 6 0 R", "Identity", "/BaseFont/Absent"),
                                    stream("", "beginbfchar <0200><0041> endbfchar"),
                                    stream("/Type/CMap/CMapName/Own",
                                           "begincmap 1 begincodespacerange<0000><FFFF>endcodespacerange "
                                           "1 begincidrange<0000><FFFF>0 endcidrange endcmap")}));
    };
    // A composite font without widths advances by 1000, and substitutes are fitted to their width.
    // The simple font needs the same value for its A to look alike.
    const std::string width = "/FirstChar 65/LastChar 65/Widths[1000]";
    const Ink letter(textPage(show("(A)"), {simpleFont("Type1", "Absent", width + descriptor(32))}));
    // The reference starts with a blank, because it follows directly after the key Encoding.
    for (const char* encoding : {"/Identity-H", " 7 0 R"}) {
        EXPECT_EQ(inkOf("<0200>", encoding), letter);
        // The code equals that of A but is absent from the map. Only a dot may appear, not a
        // letter that was merely guessed.
        EXPECT_LT(inkOf("<0041>", encoding).count(), letter.count() / 4) << "a dot";
    }
}

TEST(TextDrawing, CarelessFontDictionariesShowTheGlyphThatIsMeant) {
    const std::string symbols = stream("", readFile("/usr/share/fonts/type1/urw-base35/StandardSymbolsPS.t1"));
    const std::string width = "/FirstChar 97/LastChar 97/Widths[600]", program = "/FontFile 6 0 R";
    // Names Omega for the code of a, so that a reader who ignores the encoding draws another
    // letter.
    const std::string aIsOmega = width + "/Encoding<</Differences[97/Omega]>>";
    // Each pair holds a font with a contradiction and one that states the same plainly. Among them
    // are wrong or missing symbolic flags, a Type 1 program called TrueType, uni03B1 for alpha and
    // SymbolMT for Symbol.
    const struct {
        std::string careless, proper;
    } cases[] = {
        {simpleFont("Type1", "Test", width + descriptor(32, program)),
         simpleFont("Type1", "Test", width + descriptor(4, program))},
        {simpleFont("TrueType", "Test", aIsOmega + descriptor(4, program)),
         simpleFont("Type1", "Test", aIsOmega + descriptor(4, program))},
        {simpleFont("Type1", "Test", width + "/Encoding<</Differences[97/uni03B1]>>" + descriptor(32, program)),
         simpleFont("Type1", "Test", width + "/Encoding<</Differences[97/alpha]>>" + descriptor(32, program))},
        {simpleFont("TrueType", "Arial", aIsOmega + descriptor(4)),
         simpleFont("TrueType", "Arial", aIsOmega + descriptor(32))},
        {simpleFont("Type1", "Absent", width + descriptor(QDFontSerif)),
         simpleFont("Type1", "Absent", width + descriptor(32 | QDFontSerif))},
        {simpleFont("Type1", "Absent", width + "/Encoding<</Differences[97/B]>>" + descriptor(4)),
         simpleFont("Type1", "Absent", width + "/Encoding<</Differences[97/B]>>" + descriptor(32))},
        {simpleFont("TrueType", "SymbolMT", width + descriptor(4)), simpleFont("Type1", "Symbol")},
    };
    for (const auto& [careless, proper] : cases) {
        // The symbol program is object 6 on both pages, also where no font refers to it, so the
        // pages differ in the font alone.
        const Ink expected(textPage(show("(a)"), {proper, symbols}));
        EXPECT_GT(expected.count(), 50) << proper;
        EXPECT_TRUE(Ink(textPage(show("(a)"), {careless, symbols})) == expected) << careless;
    }
}

/// A charmap that has one code only.
struct Charmap {
    uint16_t platform, encoding, code, glyph;
};

/// A TrueType program with these charmaps in place of its own.
std::string trueTypeWith(const std::vector<Charmap>& charmaps) {
    constexpr uint32_t headerSize = 4, recordSize = 8, subtableSize = 12, trimmedFormat = 6;
    const auto count = uint32_t(charmaps.size());
    Bytes table;
    const auto append = [&](std::initializer_list<uint32_t> words) {
        for (const uint32_t word : words) appendBigEndian(table, word, 2);
    };
    append({0, count});
    // The 32-bit offset is written as a zero word and its low half. With two charmaps the
    // subtables start at 20 and 32.
    for (uint32_t i = 0; i < count; ++i)
        append({charmaps[i].platform, charmaps[i].encoding, 0, headerSize + count * recordSize + i * subtableSize});
    for (const Charmap& charmap : charmaps) append({trimmedFormat, subtableSize, 0, charmap.code, 1, charmap.glyph});

    std::string program = readFile(resourceFont("LiberationSerif-Regular.ttf"));
    // The first occurrence is the entry in the table directory, with the offset of the table 8
    // bytes further on.
    const size_t entry = program.find("cmap");
    // A font without charmaps is made by renaming the entry, so that no reader finds the table.
    if (charmaps.empty()) return program.replace(entry, 4, "none");
    return program.replace(FontTable(asBytes(program)).u32(entry + 8), table.size(), asText(table));
}

TEST(TextDrawing, OddCharmapsShowTheGlyphThatIsMeant) {
    // Wrong choices lead to an I, so a page with an H proves that the right path was taken and not
    // just that something was drawn.
    constexpr uint16_t glyphOfH = 43, glyphOfI = 44;
    const auto inkOf = [](const std::string& entries, int flags, const std::vector<Charmap>& charmaps) {
        const std::string font = simpleFont("TrueType", "Test", entries + descriptor(flags, "/FontFile2 6 0 R"));
        return Ink(textPage(show("<E9>"), {font, stream("", trueTypeWith(charmaps))}));
    };
    const std::string named = "/Encoding<</Differences[233/H]>>";
    // The plain case serves as the measure: the encoding names H, and a Unicode charmap leads from
    // H to its glyph.
    const Ink expected = inkOf(named, 32, {{3, 1, 'H', glyphOfH}});
    EXPECT_GT(expected.count(), 50);
    // The charmap would turn code 0xE9 into an I. The encoding names H, which the charmap lacks,
    // so the glyph has to be found by its name in the font.
    EXPECT_TRUE(inkOf(named, 0, {{3, 1, 0xE9, glyphOfI}}) == expected) << "flags that claim neither kind";
    EXPECT_TRUE(inkOf(named, 4, {}) == expected) << "no charmap";
    EXPECT_TRUE(inkOf("", 4, {{1, 0, 0xE9, glyphOfH}}) == expected) << "glyph names beside the only charmap";
    EXPECT_TRUE(inkOf("", 4, {{1, 1, 0xE9, glyphOfH}}) == expected) << "an unusual charmap";
    // Without an encoding the code counts as a Macintosh one, and the Unicode charmap, which says
    // I, must not be asked first.
    EXPECT_TRUE(inkOf("", 4, {{0, 3, 0xE9, glyphOfI}, {1, 0, 0xE9, glyphOfH}}) == expected) << "Macintosh codes";
}

TEST(TextDrawing, FontsThatCannotBeHadFallBackAndAreReportedOnce) {
    // A symbolic font that is absent leaves only low marks, 4 high, for its letters cannot be
    // known. The nonsymbolic ones have a damaged program and fall back to real letters about 28
    // high.
    const struct {
        std::string font;
        QUErrorCode error;
        int height;
    } cases[] = {
        {simpleFont("Type1", "Absent", evenWidths + descriptor(4)), error::FontNotFound, 4},
        {simpleFont("TrueType", "Absent", evenWidths + descriptor(32, "/FontFile2 6 0 R")),
         error::CannotExtractNamedFont, 28},
        {simpleFont("Type1", "Absent", evenWidths + descriptor(32, "/FontFile 6 0 R")), error::CannotExtractNamedFont,
         28},
    };
    for (const auto& [font, error, height] : cases) {
        const TestDoc doc(
            textPage(show("(ABD)"), {font, stream("/Length1 99999/Length2 5/Length3 0", "OTTO\xFF\xFF junk")}));
        // The font is object 5, the first in the list given to textPage.
        const QDFont record = QDFontFromQabObj(doc.obj(5));
        // Acquiring the font loads it, and that is when errors are recorded. Nothing has been
        // drawn yet.
        ASSERT_TRUE(QDRenderFontAcquire(record));
        const auto errors = QDRenderFontTakeErrors(doc.objects(), 16);
        ASSERT_EQ(errors.size(), 1u);
        EXPECT_EQ(errors[0].code, error);
        EXPECT_EQ(atomName(errors[0].fontName), "Absent");
        // Taking the errors also clears them, so a second call finds none.
        EXPECT_TRUE(QDRenderFontTakeErrors(doc.objects(), 16).empty());
        // A program that could not be read no longer counts as embedded, although the descriptor
        // still names it.
        EXPECT_FALSE(QDFontIsEmbedded(record));
        EXPECT_NEAR(Ink(doc).box().height(), height, 1) << font;
    }
}

/// A Type 1 font with the axes Weight and Width. Its one glyph, A, is a block as wide as its advance: 200 to 1000.
std::string twoAxisFont() {
    // A charstring number of any size can be written as byte 255 and four big-endian bytes. This
    // form is used for all of them to keep the encoder simple.
    const auto numbers = [](std::initializer_list<int32_t> values) {
        Bytes code;
        for (const int32_t value : values) {
            code.push_back(255);
            appendBigEndian(code, uint32_t(value), 4);
        }
        return std::string(asText(code));
    };
    const std::string hsbw = "\x0D", rmoveto = "\x15", hlineto = "\x06", vlineto = "\x07", close = "\x09", end = "\x0E";
    // Gives the value of the first master and the differences of the other three to routine 14,
    // which blends them. The first two masters are 200 wide and the last two 1000, so only the
    // second axis matters. With weights of 0.25 the width is 200 + 200 + 200 = 600. The sign
    // allows the way back.
    const auto blendedWidth = [&](int sign) {
        return numbers({200 * sign, 0, 800 * sign, 800 * sign, 4, 14}) + "\x0C\x10\x0C\x11";
    };
    const std::string blank = numbers({0, 0}) + hsbw + end;
    // Sets the advance, goes right by the blended width, up by 500, left by the same width and
    // closes. Block and advance therefore agree at any setting of the axes.
    const std::string block = numbers({0}) + blendedWidth(1) + hsbw + numbers({0, 0}) + rmoveto + blendedWidth(1) +
                              hlineto + numbers({500}) + vlineto + blendedWidth(-1) + hlineto + close + end;
    const auto glyph = [](const char* name, const std::string& code) {
        return formatted("/%s %zu RD ", name, code.size()) + code + " ND\n";
    };

    // Decryption drops the first four bytes. The first Z becomes 0x83, which is no hexadecimal
    // digit, so the section is recognised as binary. The lenIV of -1 says that the charstrings
    // have no encryption of their own.
    std::string secret = "ZZZZdup /Private 8 dict dup begin /lenIV -1 def\n2 index /CharStrings 2 dict dup begin\n" +
                         glyph(".notdef", blank) + glyph("A", block) + "end end readonly put closefile\n";
    uint16_t key = 55665;
    for (char& byte : secret) {
        byte ^= char(key >> 8);
        // The next key depends on the encrypted byte, which by now has replaced the plain one. The
        // cast keeps bytes above 127 from counting as negative.
        key = uint16_t((uint8_t(byte) + key) * 52845u + 22719);
    }
    return "%!FontType1-1.1: TwoAxes\n/FontName /TwoAxes def /FontMatrix [0.001 0 0 0.001 0 0] def\n"
           "/BlendDesignPositions [[0 0][1 0][0 1][1 1]] def /BlendDesignMap [[[0 0][1000 1]][[0 0][2000 1]]] def\n"
           "/BlendAxisTypes [/Weight /Width] def /WeightVector [0.25 0.25 0.25 0.25] def\n"
           "/FontBBox {0 0 1000 500} def /Encoding StandardEncoding def\ncurrentfile eexec\n" +
           secret;
}

TEST(TextDrawing, TheHostsMultipleMasterFontComesOutOfItsArchiveAndTakesTheWantedWidth) {
    // An archive entry is a big-endian length, a name padded with zeros to 28 bytes, and the data.
    const auto entry = [](std::string name, const std::string& data) {
        Bytes length;
        appendBigEndian(length, data.size(), 4);
        name.resize(28);
        return std::string(asText(length)) + name + data;
    };
    const TempFolder folder;
    // The engine's fonts are shared by the whole process, so the usual folder is restored even if
    // an assertion ends the test early.
    const ScopeExit restore([] { QDFontEngineInit(resourceFolder() + "/fonts/"); });
    // The folder is still empty, with neither fonts nor an archive to take them from.
    EXPECT_RAISES(error::NoMultipleMasters, QDFontEngineInit(folder.path()));
    // The first entry is spaces and no font program. The second is reached only if the length of
    // the first is respected.
    folder.write("back.dat", entry("osansmm.pfb", std::string(307201, ' ')) + entry("oserifmm.pfb", twoAxisFont()));
    QDFontEngineInit(folder.path());
    // The font has been unpacked beside the archive, without any change.
    EXPECT_EQ(readFile(folder.file("oserifmm.pfb")), twoAxisFont());

    for (const int width : {300, 850}) {
        const std::string widths = formatted("/FirstChar 65/LastChar 65/Widths[%d]", width);
        const Ink ink(textPage(show("(A)"), {simpleFont("Type1", "Absent", widths + descriptor(32))}));
        // Widths of 300 and 850 lie between the masters and give 12 and 34 pixels exactly. The
        // height is 500 * 40 / 1000 = 20, counted upwards from the baseline at 100.
        EXPECT_EQ(ink.box(), YRipIRect::at(10, 100, width * 40 / 1000, 20));
    }
}

TEST(TextDrawing, ALigatureOfAFixedPitchFontKeepsToItsCell) {
    // Octal 256 is the fi ligature in the standard encoding.
    const Ink ligature(textPage(show("(\256)"), {simpleFont("Type1", "Courier")}));
    EXPECT_GT(ligature.count(), 50);
    // A Courier cell is 600 wide, which is 24 at size 40. A substitute with a wider ligature has
    // to be squeezed into it.
    EXPECT_LE(ligature.box().right, 10 + 24);
}

// A size of 20000 under a matrix of .001 equals a size of 20. The second string starts where the
// first ends, including its space, so a rounded or limited advance would shift it.
TEST(TextDrawing, StringsFollowEachOtherInATextSpaceOfAnySize) {
    const auto inkOf = [](std::string_view start) {
        return Ink(textPage(std::string(start) + "(Wide )Tj(line)Tj ET", {simpleFont("Type1", "Helvetica")}));
    };
    EXPECT_EQ(inkOf("BT/F 20000 Tf .001 0 0 .001 10 100 Tm").box(), inkOf("BT/F 20 Tf 10 100 Td").box());
}

TEST(TextDrawing, ThinGlyphsFarFromTheirOriginStayInPlace) {
    // Octal 305 is the macron, a thin bar high above the baseline, which is at 20 here.
    const Ink macron(textPage("BT/F 100 Tf 10 20 Td(\305)Tj ET", {simpleFont("Type1", "Times-Roman")}));
    // Boxes count upwards from the foot of the page. A bar drawn at its origin would lie near 20
    // and fail.
    EXPECT_GT(macron.box().bottom, 70);
}

TEST(TextDrawing, TinyTextKeepsItsInk) {
    // Adds up the darkness of the whole page and divides it by the square of the size, since the
    // area of letters grows that way. The quotient should be the same for each size.
    const auto inkPerArea = [](double size) {
        const auto drawn = drawPage(textPage(formatted("BT/F %g Tf 50 50 Td(HHHHHHHHHH)Tj ET", size),
                                             {simpleFont("Type1", "Helvetica")}))
                               .pixels;
        // The sum starts as a double, so it neither overflows nor loses fractions.
        return std::accumulate(drawn.begin(), drawn.end(), 0.0,
                               [](double sum, int level) { return sum + 255 - level; }) /
               (size * size);
    };
    // Size 12 is the measure, and the tiny sizes may differ from it by a tenth.
    for (const double size : {1.4, 2.5, 3.6, 5.5}) EXPECT_NEAR(inkPerArea(size) / inkPerArea(12), 1, 0.1) << size;
}

/// A TrueType program whose only glyph is a fence of 1000 pales, each three units wide and a unit from the next.
Bytes fenceFont() {
    // Each pale is a contour of four points, which makes 4000 points in one glyph.
    constexpr int pales = 1000, points = 4 * pales;
    constexpr uint8_t onCurve = 1;
    Bytes head(54), hhea(36), hmtx(4), maxp{0, 0, 0x50, 0, 0, 1}, glyf, ends, flags(points, onCurve), x, y;
    storeBigEndian(&head[12], 0x5F0F3CF5);
    storeBigEndian(&head[16], 1000);  // units per em, after flags of 0
    head[51] = 1;                     // long locations
    hhea[35] = 1;
    for (int pale = 0; pale < pales; ++pale) {
        // The contours end at points 3, 7, 11 and so on.
        appendBigEndian(ends, 4 * pale + 3, 2);
        // Coordinates are stored as steps from the previous point. A pale goes up, 3 to the right
        // and down, and the next starts 1 further on, so the pattern repeats every 4 units.
        for (const int step : {pale ? 1 : 0, 0, 3, 0}) appendBigEndian(x, step, 2);
        for (const int step : {0, 1000, 0, -1000}) appendBigEndian(y, uint16_t(step), 2);
    }
    // The glyph header: the number of contours, then the box from (0, 0) to (4000, 1000).
    for (const int value : {pales, 0, 0, 4 * pales, 1000}) appendBigEndian(glyf, value, 2);
    // The two zero bytes after the contour ends say that there are no instructions. The order of
    // the parts is fixed by the format.
    for (const Bytes& part : {ends, Bytes(2), flags, x, y}) glyf.insert(glyf.end(), part.begin(), part.end());
    Bytes loca(4);
    appendBigEndian(loca, glyf.size(), 4);
    const SfntTable tables[] = {{"glyf", glyf}, {"head", head}, {"hhea", hhea},
                                {"hmtx", hmtx}, {"loca", loca}, {"maxp", maxp}};
    return joinSfntTables(sfntVersion::TrueType, tables);
}

TEST(TextDrawing, AGlyphMayHaveAnyNumberOfEdges) {
    const std::string font = type0("/BaseFont/Test/Encoding/Identity-H", "Identity", descriptor(4, "/FontFile2 6 0 R"));
    const Ink fence(textPage("BT/F 300 Tf 10 0 Td<0000>Tj ET", {font, stream("", asText(fenceFont()))}));
    // At size 300 a pale is 0.9 pixels wide and a gap 0.3, so no pixel column within the fence is
    // empty. A limit on edges would cut it off and leave less ink.
    EXPECT_GT(fence.count(), 180 * side);
}

TEST(TextDrawing, AGlyphLooksTheSameWhateverElseIsDrawn) {
    // Each font has a face of its own, and white glyphs leave no ink.
    const auto drawn = [program = readFile(urwType1)](std::string_view before) {
        const std::string entries = evenWidths + descriptor(32, "/FontFile 6 0 R");
        // A white B at the given size comes first, then black letters at size 40. If the face kept
        // anything from the first size, the black letters would change with it.
        return drawPage(textPage("1 g BT/F " + std::string(before) + " Tf(B)Tj ET 0 g " + show("(ABCD)"),
                                 {simpleFont("Type1", "Test", entries), stream("", program)}));
    };
    EXPECT_EQ(drawn("30").differences(drawn("1500").pixels), 0u);
}

TEST(TextDrawing, ThreadsShareFacesWhileTheCacheKeepsToItsBudget) {
    // The sizes come again and again, but their glyphs do not all fit the cache.
    std::string contents = "BT -220 Tc ";
    // Fifteen sizes from 330 to 372 come three times each. The negative character spacing draws
    // the huge letters back onto the page.
    for (int i = 0; i < 45; ++i)
        contents += formatted("/F %d Tf 1 0 0 1 0 0 Tm(ABMOW)Tj 1 0 0 1 0 0 Tm(CDGQR)Tj ", 330 + i % 15 * 3);
    const Objects page = textPage(contents + "ET", {simpleFont("Type1", "Helvetica")});
    // Drawn on this thread before the others start, as the measure for all of them.
    const Ink expected(page);
    // Declared last and so destroyed first: the threads are joined before the page and the
    // expected ink that they refer to go away.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 3; ++i)
        threads.emplace_back([&] {
            // Each thread has a frame and a document of its own, so that only the faces and the
            // glyph cache are shared.
            const LibraryFrame frame;
            const TestDoc doc(page);
            EXPECT_TRUE(Ink(doc) == expected);
            EXPECT_LE(cachedGlyphBytes(), glyphCacheBudget);
        });
}

TEST(GlyphBitmaps, ArePlacedOnWholePixelsOrOnThirdsOfOne) {
    const FontGlyph glyph{.pixels = {1, 2, 3, 4, 5, 6}, .width = 6, .rows = 1, .pitch = 6};
    Bytes shifted;
    // Gray glyphs go to the nearest whole pixel, with halves upwards: -1.5 becomes -1, and 1.5
    // becomes 2.
    EXPECT_EQ(QDGlyphBitmapPlace(glyph, GlyphMode::Gray, -1.5F, 1.5F, shifted).bounds(), YRipIRect::at(-1, 2, 6, 1));
    // An LCD glyph has three samples for each pixel. A fraction of 0.2 is less than a third, so
    // nothing moves and the bits of the glyph are used without a copy.
    EXPECT_EQ(QDGlyphBitmapPlace(glyph, GlyphMode::Lcd, 10.2F, 0, shifted).bits, glyph.pixels.data());
    // A fraction of 0.9 holds two whole thirds, so the samples move right by two. The box stays 2
    // pixels wide, and the last two samples, 5 and 6, drop out.
    EXPECT_EQ(QDGlyphBitmapPlace(glyph, GlyphMode::Lcd, 10.9F, 0, shifted).bounds(), YRipIRect::at(10, 0, 2, 1));
    EXPECT_EQ(shifted, (Bytes{0, 0, 1, 2, 3, 4}));
}

TEST(GlyphOutlines, AContourOfControlPointsAloneRunsThroughTheirMidpoints) {
    // Coordinates are in 64ths of a pixel, so this is a square with sides of 6.
    FT_Vector points[] = {{0, 0}, {384, 0}, {384, 384}, {0, 384}};
    // Their signs differ between releases of FreeType.
    std::remove_pointer_t<decltype(FT_Outline::tags)> tags[4] = {};
    std::remove_pointer_t<decltype(FT_Outline::contours)> last = 3;
    const std::vector<float> path = QDGlyphOutlineToPath({1, 4, points, tags, &last, 0});
    // One move of 3 values, four curves of 7 and a closing 1. A shorter path would make the next
    // line read past its end.
    ASSERT_EQ(path.size(), 3 + 4 * 7 + 1u);
    // Starts at (3, 0), midway between the first two points, and curves by way of (6, 0) to (6,
    // 3). The cubic controls lie two thirds of the way to that point, at (5, 0) and (6, 1), and y
    // changes its sign.
    EXPECT_EQ(std::vector(path.begin(), path.begin() + 10), (std::vector<float>{1, 3, 0, 3, 5, 0, 6, -1, 6, -3}));
}

}  // namespace
}  // namespace nimbrel::test
