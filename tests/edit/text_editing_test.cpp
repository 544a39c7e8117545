// Text that hosts add, change, split and join, and the codes that it has in other fonts.
#include <nimbrel/content_system_fonts.h>

#include "edit/text/joined_runs.h"
#include "edit/text/text_part.h"
#include "edit/text_fixture.h"
#include "edit/write/content_writer.h"
#include "fonts/font_fixture.h"
#include "objects/object_text.h"

namespace nimbrel::test {
namespace {

// Passed wherever the graphics state does not matter to a test; all of its fields are zero.
constexpr QDEGraphicState anyState{};

class EditedTexts : public Texts {
protected:
    // Only looks at the codes, so the string behind them has to outlive the call that gets the
    // pointer.
    static const uint8_t* bytes(std::string_view codes) { return reinterpret_cast<const uint8_t*>(codes.data()); }

    // Adds one run through the public function. The flags decide whether the index counts runs or
    // characters.
    void add(uint32_t flags, int32_t index, std::string_view codes, const Object& font,
             const QUFixedMatrix& matrix = fixedIdentity, const QDETextState& state = sizeTen) {
        QDETextAdd(text.get(), flags, index, bytes(codes), uint32_t(codes.size()), font.get(), &anyState,
                   sizeof anyState, &state, sizeof state, &matrix, nullptr);
    }

    // These are the live runs of the text, so an index into them may mean another run after each
    // edit.
    auto& runs() const { return as<QDETextRec>(text.get())->runs; }

    /// The strings of the runs, with a stroke between them.
    std::string strings() const {
        std::string joined;
        for (const auto& run : runs())
            joined += std::string(joined.empty() ? "" : "|") + std::string(asText(run->codes));
        return joined;
    }

    // The character is counted through all runs, and the result is its horizontal place in points.
    double placeOf(int32_t character) const {
        QUFixedMatrix matrix;
        QDETextGetMatrix(text.get(), QDETextChar, character, &matrix);
        return QUFixedToFloat(matrix.h);
    }
};

constexpr QUFixedMatrix at(double x, double y = 0) { return {QUFixedOne, 0, 0, QUFixedOne, fixed(x), fixed(y)}; }

// An index past the end appends, so 5 is fine for an empty text. The x at character 1 splits "AbA"
// into "A" and "bA". By then there are four characters, so y at 4 comes last, and z goes in front
// of everything.
TEST_F(EditedTexts, TakeRunsAtRunsAndCharacters) {
    const Object some = font(2);
    add(QDETextRun, 5, "AbA", some);
    add(QDETextChar, 1, "x", some, at(7));
    add(QDETextChar, 4, "y", some);
    add(0, 0, "z", some);
    EXPECT_EQ(strings(), "z|A|x|bA|y");
    EXPECT_EQ(QUFixedToFloat(runs()[2]->textState->fontSize), 10) << "the size counts without a flag";
    EXPECT_EQ(runs()[2]->textState->charSpacing, 0) << "it has no set flag";
    EXPECT_EQ(runs()[2]->textState->setFlags, QDEFontSizeSet);
    EXPECT_EQ(placeOf(2), 7);
    // A character before the first is an error, and the runs stay as they were.
    EXPECT_RAISES(QUErrBadParameter, add(QDETextChar, -1, "x", some));
    EXPECT_EQ(runs().size(), 5U);
}

TEST_F(EditedTexts, KeepPlacesWhenTheyAreSplit) {
    addRun("A AA", font(2), sizeTen).adjustment = {3, 0};
    // The places of "A", "A" and "A" are noted, without the space between them, so characters 0, 2
    // and 3 have the entries 0, 1 and 2.
    const double places[] = {placeOf(0), placeOf(2), placeOf(3)};
    QDETextSplitRunAt(text.get(), 2);
    // The text is already split here, so the second call must not make an empty run.
    QDETextSplitRunAt(text.get(), 2);
    EXPECT_EQ(strings(), "A |AA");
    for (const int i : {0, 2, 3}) EXPECT_NEAR(placeOf(i), places[i ? i - 1 : 0], 0.001);
    QDETextMergeRuns(*as<QDETextRec>(text.get()));
    EXPECT_EQ(runs().size(), 2U) << "offsets may stand for a gap";
}

// The eight characters are in runs of 3, 3 and 2. Removing six from character 1 takes "bc", "def"
// and "g", and the run that becomes empty goes with them. The case that adds item 0 again then
// removes "c" and "ab" from the two equal runs, which must change independently of each other.
TEST_F(EditedTexts, LoseAndReplaceWhatIsChosen) {
    const struct {
        // Lambdas without captures turn into plain function pointers, which is why they get the
        // text as a parameter and may use only static members of the fixture.
        void (*edit)(QDEText);
        const char* expected;
    } cases[] = {
        {[](QDEText text) { QDETextRemove(text, QDETextChar, 1, 2); }, "a|def|gh"},
        {[](QDEText text) { QDETextRemove(text, QDETextChar, 0, 3); }, "def|gh"},
        {[](QDEText text) { QDETextRemove(text, QDETextChar, 1, 6); }, "a|h"},
        {[](QDEText text) { QDETextRemove(text, QDETextChar, 0, 8); }, ""},
        {[](QDEText text) { QDETextRemove(text, QDETextChar, 2, 0); }, "abc|def|gh"},
        {[](QDEText text) {
             QDETextAddItem(text, 1, QDETextGetItem(text, 0));
             QDETextRemove(text, QDETextChar, 2, 3);
         },
         "ab|c|def|gh"},
        {[](QDEText text) { QDETextRemoveItems(text, 1, INT32_MAX); }, "abc"},
        {[](QDEText text) { QDETextRemoveItems(text, -1, 2); }, "def|gh"},
        {[](QDEText text) { QDETextReplaceChars(text, QDETextRun, 1, bytes("1234"), 4); }, "abc|1234|gh"},
        {[](QDEText text) { QDETextReplaceChars(text, QDETextChar, 4, bytes("1"), 1); }, "abc|d1f|gh"},
        {[](QDEText text) { QDETextReplaceChars(text, QDETextChar, 4, bytes("1234"), 4); }, "abc|d1234|gh"},
        {[](QDEText text) { QDETextItemRemoveChars(QDETextGetItem(text, 0), 0, 1); }, "bc|def|gh"},
        {[](QDEText text) { QDETextItemRemoveChars(QDETextGetItem(text, 0), 1, 3); }, "abc|def|gh"},
        {[](QDEText text) { QDETextItemReplaceChars(QDETextGetItem(text, 0), 2, bytes("12"), 2); }, "ab1|def|gh"},
    };
    const Object some = font(2);
    for (const auto& [edit, expected] : cases) {
        // No case leaves more than four runs, so this always starts the next one with an empty
        // text.
        QDETextRemoveItems(text.get(), 0, 4);
        for (const char* codes : {"abc", "def", "gh"}) addRun(codes, some, sizeTen);
        edit(text.get());
        EXPECT_EQ(strings(), expected);
        // The strokes are not characters, so they are left out of the count.
        EXPECT_EQ(QDETextGetNumChars(text.get()), std::ranges::count_if(strings(), [](char c) { return c != '|'; }));
    }
    QDETextRemoveItems(text.get(), 0, 3);
    addRun("abc", some, sizeTen);
    // The end would be 2 + INT32_MAX, which does not fit in 32 bits. Characters beyond the end are
    // an error and change nothing, whereas too large a number of items, as above, just goes up to
    // the last one.
    EXPECT_RAISES(QUErrBadParameter, QDETextRemove(text.get(), QDETextChar, 2, INT32_MAX));
    EXPECT_EQ(strings(), "abc");
}

TEST_F(EditedTexts, JoinRunsThatContinueOneAnother) {
    const Object some = font(2);
    // "A" is 5 wide.
    const QUFixedMatrix small = {fixed(0.01), 0, 0, fixed(0.01), 0, 0},
                        smaller = {fixed(0.0095), 0, 0, fixed(0.0095), fixed(0.05), 0};
    // Neighbours in the third case are each off by only 0.0009. Once two are joined, the third is
    // measured against where the joined run ends: 20.0018 instead of 20, which is too far, so it
    // starts a new run. In the last case the place fits exactly, but the scales differ by a
    // twentieth, which must count although the numbers are tiny.
    const struct {
        const char* about;
        std::vector<QUFixedMatrix> places;
        const char* expected;
    } cases[] = {{"a row", {at(10), at(15), at(20), at(25)}, "AAAA"},
                 {"a gap", {at(10), at(15), at(20.1), at(25.1)}, "AA|AA"},
                 {"differences that would add up", {at(10), at(15.0009), at(20.0018), at(25.0027)}, "AA|AA"},
                 {"another line", {at(10), at(15, 1)}, "A|A"},
                 {"small letters in two sizes", {small, smaller}, "A|A"}};
    for (const auto& [about, places, expected] : cases) {
        SCOPED_TRACE(about);
        QDETextRemoveItems(text.get(), 0, 9);
        for (const QUFixedMatrix& place : places) add(QDETextRun, 9, "A", some, place);
        QDETextMergeRuns(*as<QDETextRec>(text.get()));
        EXPECT_EQ(strings(), expected);
    }

    // Downwards, where two codes take 20.
    const Object tall = font(4);
    // The strings need their lengths, because they contain zero bytes. The second one has three
    // bytes, a whole code and half of another.
    for (const std::string& codes : {std::string("\0A\0B", 4), std::string("\0A\0", 3)}) {
        QDETextRemoveItems(text.get(), 0, 9);
        add(QDETextRun, 9, codes, tall);
        add(QDETextRun, 9, codes, tall, at(0, -20));
        QDETextMergeRuns(*as<QDETextRec>(text.get()));
        EXPECT_EQ(runs().size(), codes.size() == 4 ? 1U : 2U) << "half a code would take in the next one";
    }
}

// Writing joins the runs within the text itself unless QDEWriteKeepRuns is given. The two letters
// sit at 10 and 15, just one width apart, so they become a single string.
TEST_F(EditedTexts, JoinRunsAsTheyAreWrittenUnlessHostsWantToKeepThem) {
    const Object some = font(2), other(QDETextCreate());
    add(QDETextRun, 0, "A", some, at(10));
    add(QDETextRun, 1, "A", some, at(15));
    // From here on the first run also belongs to another text, which the joining below must not
    // lengthen.
    QDETextAddItem(other.get(), 0, QDETextGetItem(text.get(), 0));
    EXPECT_RAISES(QUErrWrongContentObject, QDETextAddItem(other.get(), 0, other.get()));

    const auto content = QDEObjNew<QDEContentRec>();
    // The content refers to the same text as the fixture, so strings() shows what writing did to
    // it.
    content->elements.push_back(Ref(as<QDETextRec>(text.get())));
    QDEContentWrite(*content, QDEWriteKeepRuns, nullptr, pdf.doc());
    EXPECT_EQ(strings(), "A|A");
    const QabObj written = QDEContentWrite(*content, 0, nullptr, pdf.doc()).stream;
    EXPECT_NE(dataOf(written).find("(AA) Tj"), std::string::npos) << dataOf(written);
    EXPECT_EQ(QDETextItemGetTextLen(QDETextGetItem(other.get(), 0)), 1U) << "a string of another text stays";
}

// ---- Glyphs ----

Object installed(const char* name, QUAtom encodingName, uint32_t flags) {
    // Finds a font of the system by name and gives it the encoding of a predefined CMap. The tests
    // that use it need that font to be installed.
    const QDEFontAttrs query{.name = atomOf(name)};
    const Object encoding(QDSysEncodingCreateFromCMapName(encodingName));
    return Object(
        QDEFontCreateFromSysFontAndEncoding(QDFindSysFont(&query, sizeof query, 0), encoding.get(), 0, flags));
}

// The first three glyphs form one run, as those without a place go on behind the one before, and
// the fourth starts its own at 130. The second glyph looks like a W but stands for values 1 and 2,
// "fi". The third has no character of its own and takes value 0, a W.
TEST_F(EditedTexts, TakeGlyphsAtTheirPlaces) {
    const int16_t ligature[] = {1, 2}, plain[] = {0};
    const uint32_t values[] = {'W', 'f', 'i'};
    const QDEGlyphRec glyphs[] = {
        {'i', nullptr, 0, 100, 700}, {'W', ligature, 2, 0, 0}, {0, plain, 1, 0, 0}, {'i', nullptr, 0, 130, 700}};
    const uint32_t textFlags = QDEFontUnicodeText | QDEFontAnyOrdering;
    const Object sans = installed("Liberation Sans", atom::Identity_H, textFlags);
    const QDEGlyphRun run{glyphs, 4, values, 3};
    const auto addGlyphs = [&](const QDEGlyphRun& added, const Object& font) {
        QDETextAddGlyphs(text.get(), QDETextRun, 0, &added, font.get(), &anyState, sizeof anyState, &sizeTen,
                         sizeof sizeTen, &fixedIdentity, nullptr);
    };
    addGlyphs(run, sans);
    ASSERT_EQ(runs().size(), 2U);
    const QDETextItemRec& first = *runs()[0];
    EXPECT_EQ(first.textMatrix.e, 100);
    EXPECT_EQ(runs()[1]->textMatrix.e, 130);
    EXPECT_EQ(QDETextGetNumChars(text.get()), 4);
    // Codes have two bytes, so bytes 2 and 3 are the second glyph and byte 5 is the low half of
    // the third.
    EXPECT_EQ(ByteView(first.codes).subspan(2, 2)[1], first.codes[5]) << "both are a W";
    ASSERT_EQ(first.glyphTexts.size(), 3U);
    EXPECT_EQ(first.glyphTexts[0].values[0], U'i') << "its code tells what it stands for";
    EXPECT_EQ(first.glyphTexts[1].count, 2);
    EXPECT_EQ(first.glyphTexts[1].values[1], U'i');
    EXPECT_EQ(first.glyphTexts[1].code, bigEndianValue(ByteView(first.codes).subspan(2, 2)));
    EXPECT_RAISES(QUErrBadParameter, addGlyphs(run, font(2)));
    QDETextRunSetFont(text.get(), 0, font(2).get());
    EXPECT_TRUE(first.glyphTexts.empty()) << "glyphs of another font may have the same numbers";
}

// Two letters start at 0, and single ones follow at 3 and 5 widths, which makes three runs. The
// one added at 2 widths touches both the first run and the second and joins them, so characters 0
// to 3 are in run 0 and the one at 5 widths stays in run 1.
TEST_F(EditedTexts, JoinGlyphsToTheirNeighbours) {
    const Object sans = installed("Liberation Sans", atom::Identity_H, QDEFontUnicodeText | QDEFontAnyOrdering);
    const auto addAt = [&](int32_t character, double x, int32_t count = 1) {
        const QDEGlyphRec glyphs[2] = {{.code = 'A'}, {.code = 'A'}};
        const QDEGlyphRun run{.glyphs = glyphs, .glyphCount = count};
        const QUFixedMatrix matrix = at(x);
        QDETextAddGlyphs(text.get(), QDETextChar, character, &run, sans.get(), &anyState, sizeof anyState, &sizeTen,
                         sizeof sizeTen, &matrix, nullptr);
    };
    addAt(0, 0, 2);
    // The first letter is at 0, so the place of the second is the width of one.
    const double width = placeOf(1);
    addAt(2, 3 * width);
    addAt(3, 5 * width);
    EXPECT_EQ(runs().size(), 3U);
    addAt(2, 2 * width);
    EXPECT_EQ(runs().size(), 2U);
    EXPECT_EQ(QDETextGetRunForChar(text.get(), 3), 0);
    EXPECT_EQ(QDETextGetRunForChar(text.get(), 4), 1);
}

// ---- Other fonts ----

TEST_F(EditedTexts, HaveOtherCodesInOtherFonts) {
    const std::string_view simple = "<</Type/Font/Subtype/TrueType/BaseFont/Some/Encoding/";
    const auto simpleFont = [&](const char* encoding) {
        const QabObj dict = pdf.parse(std::string(simple) + encoding + ">>");
        return Object(QDEFontCreateFromQabObj(&dict));
    };
    const auto cidFont = [&](const char* cmap, const char* ordering) {
        const QabObj dict = pdf.parse(type0(std::string("/BaseFont/Some/Encoding/") + cmap, ordering));
        return Object(QDEFontCreateFromQabObj(&dict));
    };
    const Object winAnsi = simpleFont("WinAnsiEncoding"), mac = simpleFont("MacRomanEncoding"),
                 standard = simpleFont("StandardEncoding"), japanese = cidFont("90ms-RKSJ-H", "Japan1"),
                 chinese = cidFont("GBK-EUC-H", "GB1"), unicode = cidFont("UniJIS-UCS2-H", "Japan1"),
                 jis = cidFont("H", "Japan1"), identity = cidFont("Identity-H", "Identity"),
                 sans = installed("Liberation Sans", atom::Identity_H, QDEFontUnicodeText | QDEFontAnyOrdering);
    // This font has a ToUnicode map as well: code 1 stands for "a", and B5 for the Greek mu, where
    // WinAnsi has the micro sign.
    const QabObj numbered = pdf.parse(std::string(simple) + "WinAnsiEncoding>>");
    QabDictPut(numbered, atom::ToUnicode,
               makeStream(pdf.doc(), asBytes("beginbfchar <01><0061> <B5><03BC> endbfchar")));
    const Object subset(QDEFontCreateFromQabObj(&numbered));
    // The font has no encoding in its dictionary and is flagged as symbolic, so only the embedded
    // program can tell that code AE is the ligature fi.
    const Object program([&] {
        const QabObj file =
            makeStream(pdf.doc(), asBytes(readFile("/usr/share/fonts/type1/urw-base35/NimbusRoman-Regular.t1")));
        const QabObj dict = pdf.parse("<</Type/Font/Subtype/Type1/BaseFont/Old/FontDescriptor<</Flags 4>>>>");
        QabDictPut(get(dict, atom::FontDescriptor), atom::FontFile, file);
        return QDEFontCreateFromQabObj(&dict);
    }());
    // The numbers of the glyphs depend on the installed font, so the expected bytes are looked up
    // in it rather than written down.
    const Bytes glyphs = glyphCodesOf(*as<QDEFontRec>(sans.get()), u"a\u00E9", false).codes;
    const std::string sansText(asText(glyphs));
    // The cases refer to the fonts above and do not hold them. Code 93 FA, for instance, is the
    // character U+65E5: its UCS-2 code is 65 E5, and H has it at 46 7C. In the Chinese font it is
    // C8 D5, but the half-width B1 has no counterpart there and becomes a full stop, which counts
    // as a loss.
    const struct {
        const char* about;
        const Object &from, &to;
        std::string codes, expected;
        bool lossy = false;
    } cases[] = {
        {"one encoding", winAnsi, winAnsi, "a\x80\x81", "a\x80\x81"},
        {"a ligature beside a letter that WinAnsi lacks", standard, standard, "\xAE\xE8", "\xAE\xE8"},
        {"two encodings", winAnsi, mac, "a\xE9\xD0", "a\x8E\xD0"},
        {"a ligature that the other encoding lacks", mac, winAnsi, "\xDErst", "first"},
        {"a ligature beside a letter that WinAnsi lacks, in two encodings", standard, mac, "\xAE\xF5", "\xDE\xF5"},
        {"codes that a map explains", subset, winAnsi, "\1", "a"},
        {"a map that only has another mu", subset, winAnsi, "b\xB5", "b\xB5"},
        {"a ligature that only the program names", program, winAnsi, "a\xAE", "afi"},
        {"a letter that looks like a ligature", winAnsi, mac, "\x9C", "\xCF"},
        {"one map", subset, subset, "\1", "\1"},
        {"one collection", japanese, unicode, "a\x93\xFA", std::string("\0a\x65\xE5", 4)},
        {"codes that are in no code page", japanese, jis, "\x93\xFA", "\x46\x7C"},
        {"two collections", japanese, chinese, "a\x93\xFA\xB1", "a\xC8\xD5.", true},
        {"glyph numbers to bytes", sans, mac, sansText, "a\x8E"},
        {"bytes to glyph numbers", winAnsi, sans, "a\xE9", sansText},
        {"glyph numbers that nobody knows", winAnsi, identity, "a", ""},
    };
    for (const auto& [about, from, to, codes, expected, lossy] : cases) {
        SCOPED_TRACE(about);
        QDETextRemoveItems(text.get(), 0, 1);
        addRun(codes, from, sizeTen);
        uint8_t buffer[16];
        // It starts as the opposite of what is expected, so a call that does not set it fails.
        QUBool lost = !lossy;
        const int32_t length = QDETextGetNewTextEx(text.get(), 0, to.get(), buffer, sizeof buffer, pdf.doc(), &lost);
        EXPECT_EQ(asText(ByteView(buffer, length)), expected);
        EXPECT_EQ(lost, lossy);
        // Without a buffer the call only tells the length, which has to match what was written
        // before.
        EXPECT_EQ(QDETextGetNewText(text.get(), 0, to.get(), nullptr, 0, pdf.doc()), length);
    }
    // In the Unicode font "ab" takes four bytes. Three have room for one character and a half, so
    // only two are used.
    QDETextReplaceChars(text.get(), QDETextRun, 0, bytes("ab"), 2);
    uint8_t buffer[3];
    EXPECT_EQ(QDETextGetNewText(text.get(), 0, unicode.get(), buffer, 3, pdf.doc()), 2) << "no half characters";
    EXPECT_RAISES(QUErrBadParameter, QDETextGetNewText(text.get(), 1, unicode.get(), buffer, 3, pdf.doc()));
}

}  // namespace
}  // namespace nimbrel::test
