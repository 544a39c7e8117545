// From content to words: where they break, what they read, and the order that they come in.
#include "text/text_fixture.h"

namespace nimbrel::test {
namespace {

// Feeds small content streams to the word finder and compares the words found, joined into one
// string, with the expected text. In that text a space or newline shows how two words are parted,
// and a bar marks a break without a gap. Most tests pass a table to expectWords, which builds a
// page for each case but keeps the fonts and extra objects of one PageSpec. Tests of quads,
// attributes, flags or reading order query a TextPage directly. Extra objects are numbered from 5
// in the order given, so references such as 5 0 R depend on that order.
struct Case {
    const char* what;
    std::string contents;
    std::string words;
};

// The spec is taken by value because each round overwrites its contents, while the rest of it
// serves the whole table. A mismatch does not end the loop, so one run reports each failing case
// under its own label.
void expectWords(PageSpec spec, std::initializer_list<Case> cases) {
    for (const auto& [what, contents, words] : cases) {
        spec.contents = contents;
        EXPECT_EQ(TextPage(spec).words(), words) << what;
    }
}

// The codespace fixes the length of a code: a range from 00 to FF gives codes of one byte, one
// from 0000 to FFFF codes of two. Each entry pairs a code with UTF-16 text, so a single code can
// map to a surrogate pair, such as D835 DC00 for U+1D400.
std::string toUnicode(const std::string& codespace, const std::string& entries) {
    return stream("", "begincmap 1 begincodespacerange " + codespace + " endcodespacerange 9 beginbfchar " + entries +
                          " endbfchar endcmap");
}

TEST(WordFinding, BreaksAtSpacesAndAfterPunctuation) {
    // A word holds at most 127 of these letters. The 130 letters shown must therefore split after
    // the 127th, with the last three in a word of their own although no gap parts them.
    const std::string longest(127, 'x');
    expectWords({}, {
                        {"spaces", show("(one  two , three)Tj"), "one two , three\n"},
                        {"punctuation", show("(a.b well-known \\(x\\))Tj"), "a.|b well-|known (|x)\n"},
                        {"inside a word", show("(don't 3.14 1,000)Tj"), "don't 3.14 1,000\n"},
                        {"length", show("/C 1 Tf(" + longest + "xyz)Tj"), longest + "|xyz\n"},
                        {"nothing", "0 0 9 9 re f", ""},
                    });
}

// A number in a TJ array moves the pen back by that many thousandths of the font size, so at 10
// points -333 opens a gap of 3.33 points and 80 closes up by 0.8. No fixed limit fits all cases:
// gaps of 131 to 150 stay inside the words of "for all", where one of 700 stands beside them, yet
// 167 parts "x y z".
TEST(WordFinding, TellsKerningFromGaps) {
    // The identity FontMatrix makes a width of 50 count as 50 units of text space, so at size 0.1
    // a glyph is 5 points wide. TJ numbers do not go through that matrix: -2000 gives 0.2 points,
    // which is kerning, and -30000 gives 3 points, which is a space.
    const std::string bitmapFont =
        "/T<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FontBBox[0 -20 50 70]/CharProcs<<>>"
        "/Encoding<</Differences[97/a97/a98]>>/FirstChar 97/LastChar 98/Widths[50 50]>>";
    // The Widths array covers code 0 alone, so a and b take the MissingWidth of 500. The gap of
    // 250 must part them even though the font states neither an encoding nor a width for a space.
    const std::string bareFont =
        font("N", "CMR10", "/FirstChar 0/LastChar 0/Widths[625]/FontDescriptor<</Flags 4/MissingWidth 500>>");
    // Glyphs are only 0.05 of the font size wide, which makes 5 points at size 100. A gap of -30
    // is then 3 points, more than half a letter, and parts words that a limit taken from the font
    // size alone would join.
    const std::string tinyFont =
        "/U<</Type/Font/Subtype/Type3/FontMatrix[.001 0 0 .001 0 0]/FontBBox[0 -20 50 70]/CharProcs<<>>"
        "/Encoding<</Differences[97/a/b]>>/FirstChar 97/LastChar 98/Widths[50 50]>>";
    // Only codes 97 and 98 have widths, so a space could get just the MissingWidth of 500. A gap
    // of 300 is well below that and must still part the words.
    const std::string spacelessFont = font("W", "X",
                                           "/Encoding/WinAnsiEncoding/FirstChar 97/LastChar 98/Widths[480 560]"
                                           "/FontDescriptor<</Flags 32/MissingWidth 500>>");
    // Font K draws the letter k at code 32, the code to which word spacing applies. With 2.5 Tw
    // the "chun size" case thus shows a k followed by a gap of 2.5 points, and must read "chunk
    // size". Fonts Z and V give their glyphs no width, which leaves nothing to measure a gap
    // against.
    expectWords(
        {.fonts = bitmapFont + bareFont + tinyFont + spacelessFont +
                  font("Z", "X", "/FirstChar 98/LastChar 98/Widths[0]") +
                  font("K", "Helvetica", "/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[32/k]>>") +
                  "/V<</Type/Font/Subtype/Type3/FontMatrix[.01 0 0 .01 0 0]/FontBBox[0 0 50 70]/CharProcs<<>>"
                  "/Encoding<</Differences[97/a]>>/FirstChar 97/LastChar 97/Widths[0]>>"},
        {
            {"kerning", show("/H 10 Tf[(W)80(a)-30(ter)-333(fall)]TJ"), "Water fall\n"},
            {"a font without an encoding", show("/N 10 Tf[(a)-250(b)]TJ"), "a b\n"},
            {"a bitmap font", show("/T 0.1 Tf[(a)-2000(b)-30000(ba)]TJ"), "ab ba\n"},
            {"a bitmap font spaced by character", show("/T 0.1 Tf 3 Tc(ab)Tj"), "a b\n"},
            {"a font without a space", show("/W 10 Tf[(a)-300(b)]TJ"), "a b\n"},
            {"a font with tiny glyphs", show("/U 100 Tf[(a)-5(b)-30(b)-30(b)]TJ"), "ab b b\n"},
            {"words parted by word spacing", show("/K 10 Tf 2.5 Tw(chun size)Tj"), "chunk size\n"},
            {"a spread word with the same letter", show("/K 10 Tf 1.5 Tc(ma er)Tj"), "maker\n"},
            {"a symbol of no width", show("/H 10 Tf[(ab)-300]TJ/V 10 Tf(a)Tj"), "ab a\n"},
            {"a glyph of no width", show("/H 10 Tf(a)Tj/Z 10 Tf[-300(b)-9000(b)]TJ"), "ab b\n"},
            {"spaced letters", show("5 Tc(abc)Tj"), "a b c\n"},
            {"letters on columns", show("/H 10 Tf[(f)-131(o)-132(r)-700(a)-150(l)-150(l)]TJ"), "for all\n"},
            {"narrow spaces of a justified line", show("[(or)-300(not)-301(to)]TJ"), "or not to\n"},
            {"letters after thin spaces", show("/H 10 Tf[(x)-167(y)-167(z)]TJ"), "x y z\n"},
            {"a subscript", show("(H)Tj/C 6 Tf -2 Ts(2)Tj"), "H2\n"},
            {"a superscript", show("/H 10 Tf(x)Tj/H 6 Tf 4 Ts(2)Tj"), "x2\n"},
            {"an exponent with a sign", show("/H 12 Tf(10)Tj/H 8 Tf 5 Ts(-3)Tj"), "10-|3\n"},
            {"a footnote after a full stop", show("/H 10 Tf(end.)Tj/H 7 Tf 3.7 Ts(1)Tj"), "end.|1\n"},
            {"smaller text after a space", show("/H 30 Tf(Big)Tj/H 11 Tf 2 Ts[-1400(small)]TJ"), "Big small\n"},
            {"a letter that stands lower", show("/H 10 Tf(T)Tj -3.3 Ts[150(E)]TJ 0 Ts[120(X)]TJ"), "TEX\n"},
            {"a narrow space after an index", show("/H 6 Tf 3 Ts(2)Tj/H 10 Tf 0 Ts[-150(The)]TJ"), "2 The\n"},
            {"a space between a wide and a narrow font", show("(avec)Tj/H 10 Tf 27 0 Td(and)Tj"), "avec and\n"},
            {"words under a scan", show("90 Tz(so)Tj 70 Tz 12.6 0 Td(of)Tj 80 Tz 10.4 0 Td(the)Tj"), "so of the\n"},
            {"squeezed and spaced letters", show("70 Tz 2.5 Tc(of)Tj"), "of\n"},
            {"a caption below a number", show("/H 40 Tf(7)Tj/H 8 Tf 22 -10 Td(orders)Tj"), "7 orders\n"},
            {"lines", show("(one two)Tj 0 -12 Td(three)Tj"), "one two\nthree\n"},
            {"a turn", show("(flat)Tj 0 1 -1 0 60 100 Tm(up high)Tj"), "flat\nup high\n"},
        });
}

// The numbers centre each accent on its letter. An acute in Helvetica is 333 wide and an e 556;
// going back 444 after the accent starts the e 111 before it, so both have their middle near 278.
// The cedilla comes after its c instead: 416 back and 83 forward again around its own 333 return
// the pen to the end of the c. An accent before an x, or one that stands clear of the letter,
// stays a character of its own.
TEST(WordFinding, PutsAccentsOnTheLettersBelowThem) {
    // Code 1 is a dotless i, which must join with a dieresis into one ordinary accented i, and
    // code 2 is a caron.
    expectWords({.fonts = font("A", "Helvetica", "/Encoding<</Differences[1/dotlessi/caron]>>")},
                {
                    {"in a word", show("/H 10 Tf[(H\\264)444(enon)]TJ"), "Hénon\n"},
                    {"higher", show("/H 10 Tf[(W)-111]TJ 1 Ts(\\250)Tj 0 Ts[444(urtz)]TJ"), "Würtz\n"},
                    {"below", show("/H 10 Tf[(fac)416(\\270)-83(ade)]TJ"), "façade\n"},
                    {"wider than the letter", show("/H 10 Tf[(na)28(\\250)305]TJ/A 10 Tf(\\001ve)Tj"), "naïve\n"},
                    {"beyond WinAnsi", show("/A 10 Tf[(Dvo)<02>333(rak)]TJ"), "Dvořak\n"},
                    {"in a formula", show("/H 10 Tf[(2\\264)444(x)]TJ"), "2´x\n"},
                    {"beside a letter", show("/C 10 Tf(`a)Tj"), "`|a\n"},
                });
}

// Text is sorted along its line, but a form drawn after the page's own text keeps its place in the
// sequence. A second copy counts as overprinting only where it nearly covers the first: bold text
// drawn again 0.4 points to the right is dropped, while the same form 20 points lower is kept.
TEST(WordFinding, OrdersALineAndDropsOverprinting) {
    // The 15 widths run from i to w, with 20 for i and l and 60 for w. At size 100 each l advances
    // by only 2 points, so the three in "willl" lie close together and must not be taken for
    // overprinted copies.
    const std::string narrowFont =
        font("N", "X", "/Encoding/WinAnsiEncoding/FirstChar 105/LastChar 119/Widths[20 0 0 20 0 0 0 0 0 0 0 0 0 0 60]");
    expectWords({.fonts = narrowFont, .resources = "/XObject<</F 5 0 R>>", .extra = {form("", show("(form)Tj"))}},
                {
                    {"overlapping cells", show("/H 10 Tf[(a)4(b)4(c)4(d)4(e)4(f)4(g)]TJ 20 0 Td[(1)4(2)4(3)4(4)]TJ"),
                     "abcdefg 1234\n"},
                    {"a cell padded with spaces",
                     show("/H 10 Tf[(A)4(  )4(  )4(  )4(  )4(  )]TJ 15 0 Td[(1)4(2)4(3)4(4)]TJ"), "A 1234\n"},
                    {"out of order", show("60 0 Td(c)Tj -60 0 Td(a)Tj 90 0 Td(d)Tj -60 0 Td(b)Tj"), "a b c d\n"},
                    {"a form keeps its turn", show("60 0 Td(page)Tj") + "/F Do", "page form\n"},
                    {"a form used twice", "/F Do 1 0 0 1 0 -20 cm/F Do", "form\nform\n"},
                    {"exactly", show("(bold)Tj 0 -12 Td(x)Tj 0 12 Td(bold)Tj"), "bold\nx\n"},
                    {"nearly", show("(bold)Tj 0.4 0.2 Td(bold)Tj"), "bold\n"},
                    {"by words", show("(a b)Tj 0 -12 Td(x)Tj 12.2 12 Td(b)Tj"), "a b\nx\n"},
                    {"narrow letters beside each other", show("/N 100 Tf(willl)Tj"), "willl\n"},
                    {"by glyphs", show("-5.9 Tc(aa)Tj 0 Tc[-600(ll)]TJ"), "all\n"},
                    {"off the page", show("(in)Tj 265 0 Td(at out)Tj"), "in at\n"},
                });
}

// A hyphen at the end of a line joins the next line only if that line is near and goes on in lower
// case. "Jean-" before "Paul" stays apart because of the capital, and "exam-" because its other
// half is 40 points below.
TEST(WordFinding, JoinsAWordThatIsHyphenatedOverTwoLines) {
    expectWords({}, {
                        {"next line", show("(an exam-)Tj 0 -12 Td(ple)Tj"), "an exam-ple\n"},
                        {"a capital", show("(Jean-)Tj 0 -12 Td(Paul)Tj"), "Jean-\nPaul\n"},
                        {"far below", show("(exam-)Tj 0 -40 Td(ple)Tj"), "exam-\nple\n"},
                        {"same line", show("(well-)Tj(known)Tj"), "well-|known\n"},
                    });

    const TextPage page({show("(exam-)Tj 0 -12 Td(ple)Tj")});
    char bytes[256];
    // The length comes from the matching function rather than from a terminator, so both calls
    // have to agree on leaving out the hyphen. "exam-" and "ple" make 9 characters, of which 8 are
    // letters and signs of the text and 7 remain here.
    QDWordGetStringExcludeSoftHyphen(page[0], bytes, sizeof bytes);
    EXPECT_EQ(toUtf8(unitsFromBytes({bytes, QDWordGetLengthExcludeSoftHyphen(page[0])})), "example");
    // One quad for each line that the joined word touches.
    EXPECT_EQ(QDWordGetNumQuads(page[0]), 2);
}

// A code is looked up in the map first, then by its glyph name. In font V the bytes 06 39 06 read
// A, í, A: the map has 06, but not 39, which is 57 in decimal, so that code falls back to the name
// iacute.a without its suffix.
TEST(WordFinding, ReadsSimpleFontsByNameAndByMap) {
    const std::string widths = "/FirstChar 1/LastChar 7/Widths[500 500 500 500 500 500 500]";
    // One letter short of the limit of 127. The ligature adds two letters, which would make 128,
    // so it has to move to the next word whole instead of being cut into f and i.
    const std::string almostFull(126, 'x');
    expectWords(
        {.fonts =
             font("D", "Courier", "/Encoding<</Differences[1/fi/ff/lslash/alpha/f_t/a.sc]>>") +
             font("V", "X", widths + "/Encoding<</Differences[57/iacute.a]>>/ToUnicode 5 0 R") +
             font("M", "X", widths + "/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[1/g12]>>/ToUnicode 5 0 R") +
             font("S", "Symbol", "") + font("Z", "ZapfDingbats", "") +
             font("W", "SymbolMT,Bold", "/FontDescriptor<</Flags 4>>"),
         .extra = {toUnicode("<00><FF>",
                             "<01><0153> <02><2003> <03><05D0> <04><05D1> <05><D835DC00> <06><0041> <07><0661> "
                             "<08><0662> <8C><0416>")}},
        {
            {"ligatures", show("/D 10 Tf(\\001ne o\\002 le\\005)Tj"), "fine off left\n"},
            {"beyond WinAnsi", show("/D 10 Tf(by\\003 \\004\\006)Tj"), "był αa\n"},
            {"a ligature that does not fit", show("/D 1 Tf(" + almostFull + "\\001)Tj"), almostFull + "|fi\n"},
            {"the Symbol font", show("/S 10 Tf(ab)Tj"), "α|β\n"},
            {"the same in bold, with a descriptor and its Windows name", show("/W 10 Tf(ab)Tj"), "αβ\n"},
            {"the ZapfDingbats font", show("/Z 10 Tf(4l\\300)Tj"), "✔●➀\n"},
            {"a map", show("/M 10 Tf<0601 02 0506>Tj"), "Aœ \U0001D400A\n"},
            {"a variant that the map leaves out", show("/V 10 Tf<063906>Tj"), "AíA\n"},
            {"a map at the code of a ligature", show("/M 10 Tf<068C>Tj"), "AЖ\n"},
            {"Arabic digits", show("/M 10 Tf<0708>Tj"), "\u0661\u0662\n"},
            {"right to left", show("/M 10 Tf<0304 02 03>Tj 0 -12 Td<06>Tj"), "\u05D0 \u05D1\u05D0\nA\n"},
        });
}

// The strings are drawn from left to right as they look on paper, and the words come back in
// reading order. "cc bb 12 34 aa" is read from its right end as aa, 12 34, bb, cc: letters and
// words turn round, but digits and neighbouring numbers keep their order. Where the other script
// prevails, the line runs left to right and just the Hebrew runs are turned.
TEST(WordFinding, ReadsLinesInTheDirectionOfMostOfTheirWords) {
    // Codes a, b and c show the first three Hebrew letters. The name G40 carries a character code
    // in decimal, and 40 is the opening bracket, so d must read as one.
    expectWords({.fonts = font("R", "Courier", "/Encoding<</Differences[97/uni05D0/uni05D1/uni05D2/G40]>>")},
                {
                    {"a number", show("/R 10 Tf(cc bb 12 34 aa)Tj"), "אא 12 34 בב גג\n"},
                    {"at the end of a sentence", show("/R 10 Tf(.12 bb ,aa)Tj 0 -12 Td(.c)Tj"), "אא, בב 12|.\nג.\n"},
                    {"brackets as written", show("/R 10 Tf(c \\)12\\( \\)b\\(a)Tj"), "א(|ב) (12|) ג\n"},
                    {"brackets around words", show("/R 10 Tf(cb c 7 \\)X Y\\( b a)Tj"), "א ב (X Y|) 7 ג בג\n"},
                    {"a bracket that is named by its code", show("/R 10 Tf(c 12d b a)Tj"), "א ב (|12 ג\n"},
                    {"words with brackets", show("/R 10 Tf(cb X \\(YZ\\) \\)b\\( a)Tj"), "א (|ב) X (|YZ) בג\n"},
                    {"quoted words", show("/R 10 Tf(cb c \"X Y\" b a)Tj"), "א ב \"|X Y\" ג בג\n"},
                    {"brackets as seen", show("/R 10 Tf(\\(c b\\) \\(12\\) a)Tj"), "א (|12) (|ב ג)\n"},
                    {"a sign between a number and a letter", show("/R 10 Tf(cc 80%b 2010-a)Tj"), "א|-|2010 ב|80% גג\n"},
                    {"a sign that follows a number", show("/R 10 Tf(cc 972+b a)Tj"), "א ב|+|972 גג\n"},
                    {"signs of two strings", show("/R 10 Tf(c \\)4\\()Tj(\\)b\\(5 a)Tj"), "א 5|(|ב|)|(|4|) ג\n"},
                    {"the same among words of another script", show("/R 10 Tf(X 20-b YZ)Tj"), "X 20|-|ב YZ\n"},
                    {"words of another script", show("/R 10 Tf(c bb XY 7 a)Tj"), "א XY 7 בב ג\n"},
                    {"mostly another script", show("/R 10 Tf(X YZ b a 1 c Z)Tj"), "X YZ א ב 1 ג Z\n"},
                });
}

TEST(WordFinding, MergesTheTwoGlyphsOfAThaiVowel) {
    const std::string thai = font(
        "T", "X", "/Encoding<</Differences[97/uni0E4D/uni0E32/uni0E19]>>/FirstChar 97/LastChar 99/Widths[100 500 500]");
    // The marks a and b come from two separate strings, yet must merge into the single vowel
    // U+0E33.
    EXPECT_EQ(TextPage({show("/T 10 Tf(ca)Tj(b)Tj(c)Tj"), thai}).words(), "\u0E19\u0E33\u0E19\n");

    // The matrix tilts the baseline. The 127 pairs read as 127 vowels but are drawn with 254
    // glyphs, so a word limited by its characters alone could need more than 127 quads.
    std::string vowels = "/T 1 Tf 1 0.1 -0.1 1 20 20 Tm";
    for (int i = 0; i < 127; ++i) vowels += "(a)Tj(b)Tj";
    const TextPage slanting({show(vowels), thai});
    EXPECT_LE(QDWordGetNumQuads(slanting[0]), 127) << "each glyph has a quad of its own";
}

TEST(WordFinding, ReadsCompositeFonts) {
    // Codes have one or two bytes here, which the last check below relies on.
    const std::string shiftJIS = compositeFont("J", "Japan1", "/Encoding/90ms-RKSJ-H");
    expectWords(
        {.fonts = compositeFont("I", "Identity", "/Encoding/Identity-H/ToUnicode 5 0 R") + shiftJIS +
                  compositeFont("U", "Japan1", "/Encoding/UniJIS-UTF16-H") +
                  compositeFont("G", "GB1", "/Encoding 6 0 R") + compositeFont("E", "CNS1", "/Encoding/ETen-B5-H") +
                  compositeFont("B", "GB1", "/Encoding/GBK-EUC-H") + compositeFont("F", "GB1", "/Encoding/GBK2K-H") +
                  compositeFont("K", "Korea1", "/Encoding/UniKS-UCS2-H") +
                  compositeFont("V", "Japan1", "/Encoding/Identity-V") +
                  compositeFont("P", "Japan1", "/Encoding/90pv-RKSJ-H"),
         .extra = {toUnicode("<0000><FFFF>",
                             "<0001><0061> <0002><FB01> <0003><0020> <0004><FEFB> <0005><FEB3> "
                             "<0006><0031> <0007><0032> <0008><F0B7> "
                             "<0009><FB00> <000A><FB02> <000B><FB03> <000C><FB04>"),
                   stream("", "/Identity-H usecmap")}},
        {
            {"a map", show("/I 10 Tf[<0001 0002 0003 0001>-400<0001>]TJ"), "afi a a\n"},
            {"ligatures", show("/I 10 Tf<0009 0001 000A 0001 000B 0001 000C>Tj"), "ffaflaffiaffl\n"},
            {"an unmapped code", show("/I 10 Tf<0001 0102>Tj"), "a|\U00100102\n"},
            {"Arabic forms", show("/I 10 Tf<0004 0005>Tj"), "\u0633\u0644\u0627\n"},
            {"Shift-JIS", show("/J 10 Tf[<4142 93FA>-300<967B>]TJ"), "AB|日|本\n"},
            {"Unicode codes", show("/U 10 Tf<65E5 00E9>Tj/K 10 Tf 0 -20 Td<D55C AE00>Tj"), "日|é\n한글\n"},
            {"cells of a table", show("/J 10 Tf[<33 8C8E>-1100<3238>]TJ"), "3|月 28\n"},
            {"a private bullet", show("/I 10 Tf[<0008>-500<0001>]TJ"), "\uF0B7 a\n"},
            {"a surrogate pair", show("/U 10 Tf<65E5 D842DF9F>Tj"), "日|\U00020B9F\n"},
            {"beyond the code page", show("/G 10 Tf<0022 0023>Tj"), "AB\n"},
            {"characters that the code page lacks", show("/E 10 Tf<C6A1>Tj/B 10 Tf<A8BF>Tj"), "①ǹ\n"},
            {"vertical forms", show("/P 10 Tf<EB41 EB5B>Tj"), "、|ー\n"},
            {"a code of four bytes", show("/F 10 Tf<4181308130 42>Tj"), "A|\U00108130|B\n"},
            {"widely spaced digits", show("/I 10 Tf 40 Tc<0006 0007>Tj<0006>Tj"), "1 2 1\n"},
            {"columns", show("/V 10 Tf<0CD4 0E8A>Tj -20 0 Td<07A0>Tj"), "日|本\n語\n"},
            {"numbers in a Japanese font", show("/V 10 Tf[<0012 0013>500<0014>]TJ"), "12 3\n"},
        });

    // The single byte 41 shifts the two-byte codes to odd offsets, so a cut at a fixed even offset
    // would fall inside a character and garble what follows.
    std::string codes = "41";
    for (int i = 0; i < 300; ++i) codes += "93FA";
    const TextPage page({show("/J 0.5 Tf<" + codes + ">Tj"), shiftJIS});
    // A is one word and each of the 300 ideographs another. The test must stop here on a wrong
    // count, since the next check indexes the last word.
    ASSERT_EQ(page.count, 301);
    EXPECT_EQ(textOf(page[300]), "日") << "a long string is cut into runs between its codes";
}

TEST(WordFinding, AsksTheProgramOfAFontThatNamesNoEncoding) {
    // Neither the font dictionary nor the name says that a and b are Greek; only the encoding
    // built into the embedded Type 1 program does. The test needs that font file to be installed
    // at the given path.
    const TextPage page(
        {.contents = show("/E 10 Tf(ab)Tj"),
         .fonts = font("E", "ABCDEF+Greek",
                       "/FirstChar 97/LastChar 98/Widths[500 500]/FontDescriptor<</Flags 4/FontFile 5 0 R>>"),
         .extra = {stream("", readFile("/usr/share/fonts/type1/urw-base35/StandardSymbolsPS.t1"))}});
    EXPECT_EQ(page.words(), "αβ\n");
}

TEST(WordFinding, KeepsTheBitsOfTaggedTextApart) {
    // The page's StructParents value 0 is the key to look up in the ParentTree, whose Nums array
    // pairs key 0 with a list of elements.
    PageSpec spec = {.contents = "/P<</MCID 0>>BDC" + show("(exam-)Tj 0 -12 Td(ple)Tj 0 -12 Td(b)Tj") + "EMC",
                     .pageEntries = "/StructParents 0",
                     .catalogEntries = "/StructTreeRoot<</ParentTree<</Nums[0[<</S/P>>]]>>>>"};
    const TextPage tagged(spec);
    EXPECT_EQ(tagged.words(), "exam-ple\nb\n");
    // The text reads the same with or without a usable structure tree, so the attribute is what
    // tells the two cases apart.
    EXPECT_EQ(QDWordGetAttr(tagged[0]) & QDWordEndsLine, 0);

    // Key 7 does not match the page's 0, so the lookup finds nothing and the words carry the
    // end-of-line attribute again.
    spec.catalogEntries = "/StructTreeRoot<</ParentTree<</Nums[7[<</S/P>>]]>>>>";
    const TextPage unknown(spec);
    EXPECT_EQ(unknown.words(), "exam-ple\nb\n");
    EXPECT_NE(QDWordGetAttr(unknown[0]) & QDWordEndsLine, 0) << "the structure tree does not know the page";

    // Marked content without a structure tree still gets its lines turned: a and b are Hebrew,
    // drawn left to right, so b is read first. The c is not remapped and stays Latin.
    const TextPage hebrew(
        {.contents = "/P<</MCID 0>>BDC" + show("/D 10 Tf(a b)Tj 0 -12 Td(c)Tj") + "EMC",
         .fonts = font("D", "Courier",
                       "/Encoding<</Differences[97/uni05D0/uni05D1]>>/FirstChar 97/LastChar 99/Widths[600 600 600]"),
         .pageEntries = "/StructParents 0"});
    EXPECT_EQ(hebrew.words(), "\u05D1 \u05D0\nc\n");
}

// The form draws its text, then calls itself 20 points lower. That inner call must add nothing,
// and the page goes on after the outer one. An operand of the wrong type, such as the number
// before Tj, ends the text there but leaves the words already found.
TEST(WordFinding, KeepsTheTextBeforeAFault) {
    expectWords({.resources = "/XObject<</F 5 0 R>>", .extra = {form("", show("(loop)Tj") + "1 0 0 1 0 -20 cm/F Do")}},
                {
                    {"a form that invokes itself", "/F Do" + show("0 50 Td(after)Tj"), "loop\nafter\n"},
                    {"a syntax error", show("(before)Tj 0 -12 Td 5 Tj(after)Tj"), "before\n"},
                });
}

TEST(WordFinding, IncludesTheAppearancesThatAreShown) {
    // Of the three annotations only the first counts: the second has the hidden flag, value 2, and
    // the third has no appearance.
    const TextPage page({.extra = {form("/Resources<</Font<<" + font("C", "Courier", "") + ">>>>", show("(note)Tj"))},
                         .pageEntries = "/Annots[<</Rect[400 0 550 100]/AP<</N 5 0 R>>>>"
                                        "<</Rect[0 0 30 20]/F 2/AP<</N 5 0 R>>>><</Rect[0 0 9 9]>>]"});
    ASSERT_EQ(page.words(), "note\n");
    EXPECT_TRUE(QDWordGetAnnotFlag(page[0]));
    QUFixedQuad quad;
    QDWordGetNthQuad(page[0], 0, &quad);
    // The left edge lies inside the annotation's Rect, which starts at 400, so the quad is in page
    // coordinates and not in those of the form.
    EXPECT_EQ(quad.points[BottomStart].h, 410 * QUFixedOne);
}

// The letters stand at (0, 0), (50, 30) and (100, 0) from the start. Upright, b is highest and
// comes first. A quarter turn clockwise brings the left edge to the top, which gives a, b, c.
// Upside down, c and a share the top line with c on the left.
TEST(WordFinding, SortsForReadingOnThePageAsItIsViewed) {
    const auto readingOrder = [](const char* pageEntries) {
        const TextPage page({.contents = show("(a)Tj 50 30 Td(b)Tj 50 -30 Td(c)Tj"), .pageEntries = pageEntries});
        return textOf(page.readingOrder[0]) + textOf(page.readingOrder[1]) + textOf(page.readingOrder[2]);
    };
    EXPECT_EQ(readingOrder(""), "bac");
    EXPECT_EQ(readingOrder("/Rotate 90"), "abc");
    EXPECT_EQ(readingOrder("/Rotate 180"), "cab");
}

// With 200 lines of 350 words the page has 70000 words, more than the 65535 that 16 bits can
// index. Each line is drawn 0.9 points above the one before, so reading order reverses the lines.
TEST(WordFinding, SortsMoreWordsThanSixteenBitsCount) {
    std::string line, lines = "/C 0.4 Tf 0 -99 Td";
    for (int i = 0; i < 350; ++i) line += "w ";
    for (int i = 0; i < 200; ++i) lines += "(" + line + ")Tj 0 0.9 Td";
    const TextPage page({show(lines)});
    ASSERT_EQ(page.count, 70000);
    // The line drawn last is at the top, and its first word has index 69650. The final word read
    // is the end of the line drawn first, index 349.
    EXPECT_EQ(page.readingOrder[0], page[70000 - 350]);
    EXPECT_EQ(page.readingOrder[69999], page[349]);
}

}  // namespace
}  // namespace nimbrel::test
