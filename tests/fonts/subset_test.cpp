// Fonts cut down for embedding. fontTools is the witness that they still draw the same.
#include "fonts/embed/subset.h"

#include <nimbrel/system_fonts.h>

#include "fonts/embed/cff_program.h"
#include "fonts/embed/cff_subset.h"
#include "fonts/font_fixture.h"
#include "fonts/system/character_map.h"
#include "fonts/system/sfnt_writer.h"

namespace nimbrel::test {
namespace {

const std::string sans = resourceFont("LiberationSans-Regular.ttf");
const std::string cjk = resourceFont("NotoSansCJK-Regular.ttc");

// Gives one glyph number for each UTF-16 unit, so a character outside the basic plane would take
// two entries. The mapping call overwrites its input, which is why the text is copied into a
// vector of glyphs first. Face 0 is used, also for the collection.
std::vector<uint16_t> glyphsOf(const std::string& font, std::u16string_view text) {
    std::vector<uint16_t> glyphs(text.begin(), text.end());
    ytt_CodeMapping(font.c_str(), 0, glyphs.data(), int32_t(glyphs.size()), nullptr);
    return glyphs;
}

/// What fontTools finds in the subset: first the glyphs that are drawn otherwise than by the font itself.
std::string comparison(const std::string& font, const std::string& subset, std::span<const uint16_t> glyphs,
                       std::span<const uint32_t> cids = {}) {
    // The script gets the font, face 0, the subset and then the glyphs, each as "36" or, where the
    // subset is addressed by CID, as "36=34".
    std::string command = "/usr/bin/python3 '" COMPARE_OUTLINES "' '" + font + "' 0 " + subset;
    for (size_t i = 0; i < glyphs.size(); ++i)
        command += " " + std::to_string(glyphs[i]) + (cids.empty() ? "" : "=" + std::to_string(cids[i]));
    // Error output is merged in, so a script that fails shows its message in the comparison
    // instead of an empty result.
    const CommandResult result = run(command + " 2>&1");
    return result.output;
}

// Runs each way of embedding and has the result compared with the source font, glyph by glyph. A
// glyph that is drawn otherwise would come before the counts, so an exact match of the string
// proves both the outlines and the counts.
TEST(FontSubsets, KeepTheWantedOutlinesUnchanged) {
    const TempFolder folder;
    const std::string out = folder.file("subset");
    const std::u16string_view latin = u"Aj\u00C5\u0175";  // Two of them have components.

    const auto letters = glyphsOf(sans, latin), ideographs = glyphsOf(cjk, u"A\u4E9C\u8A9E");
    // One CID for each ideograph entry, in the same order. The last is smaller than the others, so
    // the list is not ascending.
    const uint32_t cids[] = {34, 1125, 7};
    EXPECT_EQ(ytt_MakeEmbedFont(sans.c_str(), 0, letters.data(), 4, out.c_str(), nullptr), 0);
    // TrueType glyphs keep their numbers: 2620 remain, and only 7 have an outline, the four wanted
    // ones and three more that serve as components.
    EXPECT_EQ(comparison(sans, out, letters), "2620 glyphs, 7 filled\n");
    EXPECT_EQ(ytt_MakeEmbedFont(cjk.c_str(), 0, ideographs.data(), 3, out.c_str(), nullptr), 0);
    // The CJK font has CFF outlines, and here the glyphs are not kept at their old places: three
    // wanted ones end up in a program of four.
    EXPECT_EQ(comparison(cjk, out, ideographs), "4 glyphs, 4 filled\n");
    EXPECT_EQ(ytt_MakeEmbedFont(cjk.c_str(), 0, ideographs.data(), 3, out.c_str(), cids), 0);
    EXPECT_EQ(comparison(cjk, out, ideographs, cids), "4 glyphs, 4 filled\n");
    EXPECT_LT(readFile(out).size(), 3'000U) << "without the subroutines of other glyphs";

    for (const std::string& font : {sans, urwOpenType}) {
        const auto glyphs = glyphsOf(font, latin);
        // Starts as character codes. The call replaces them by glyph numbers in place, which the
        // comparison with glyphsOf then checks.
        std::vector<uint16_t> codes(latin.begin(), latin.end());
        EXPECT_EQ(ytt_EmbedFont(font.c_str(), 0, codes.data(), 4, out.c_str(), 1033, nullptr), 0);
        EXPECT_EQ(codes, glyphs);
        EXPECT_EQ(comparison(font, out, glyphs), font == sans ? "2620 glyphs, 7 filled\n" : "855 glyphs, 5 filled\n");
        codes.assign(latin.begin(), latin.end());
        uint16_t other[] = {'z'};
        ytt_CodeMapping(out.c_str(), 0, other, 1, nullptr);
        // In the TrueType case z still maps to its old glyph number although its outline was not
        // asked for. In the other case nothing maps the code, and it stays 'z'.
        EXPECT_EQ(other[0], font == sans ? glyphsOf(font, u"z")[0] : 'z') << "the file keeps its cmap";
        // A null list with a count of 0 is accepted. Only the start of the answer is compared,
        // which shows that no checked glyph differs and that the glyph count is unchanged, but
        // leaves the number of filled glyphs open.
        EXPECT_EQ(ytt_EmbedFontSBCS(font.c_str(), 0, nullptr, 0, out.c_str(), 0), 0);
        EXPECT_EQ(comparison(font, out, glyphs).substr(0, 6), font == sans ? "2620 g" : "855 gl");
    }
}

TEST(FontSubsets, AFailedWriteIsReported) {
    const uint16_t glyph = 36;
    // On Linux /dev/full can be opened but refuses every write for lack of space, so the error
    // appears only once data goes out.
    EXPECT_EQ(ytt_MakeEmbedFont(sans.c_str(), 0, &glyph, 1, "/dev/full", nullptr), YttFailure);
    EXPECT_EQ(ytt_MakeEmbedFontForSBCS(urwOpenType.c_str(), 0, &glyph, 1, "/dev/full"), YttFailure);
    // The file has a single face, so index 1 must fail. /dev/null would take any output, hence the
    // failure cannot come from writing.
    EXPECT_EQ(ytt_MakeEmbedFont(sans.c_str(), 1, &glyph, 1, "/dev/null", nullptr), YttFailure);
}

// Small fonts for the rarer cases

Bytes simpleOutline() { return {0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}; }

// Builds a TrueType composite: a contour count of -1 and an empty box in 10 bytes, then 6 bytes
// for each component, namely flags, glyph number and two byte offsets. Two components thus make 22
// bytes.
Bytes compositeOutline(std::initializer_list<uint8_t> components) {
    constexpr uint8_t more = 0x20;
    Bytes outline{0xFF, 0xFF, 0, 0, 0, 0, 0, 0, 0, 0};
    // Taken by reference because the address tells which component is the last. That one must lack
    // the flag for more components, or a reader would run on past the end.
    for (const uint8_t& component : components)
        for (const uint8_t byte : {uint8_t(0), &component + 1 == components.end() ? uint8_t(0) : more, uint8_t(0),
                                   component, uint8_t(0), uint8_t(0)})
            outline.push_back(byte);
    return outline;
}

/// A face with these outlines, and with `loca` in place of their true locations.
std::shared_ptr<const SfntFace> faceOf(const std::vector<Bytes>& outlines, Bytes loca = {}) {
    // Only the fields that a reader needs are set. The zeros in head select short locations, and
    // maxp holds the glyph count in one byte, so at most 255 outlines fit.
    Bytes head(54), hhea(36), hmtx(4), maxp{0, 0, 0x50, 0, 0, uint8_t(outlines.size())}, glyf;
    storeBigEndian(&head[12], 0x5F0F3CF5);
    hhea[35] = 1;
    // Settled before the loop, since loca grows there and would no longer be empty for the second
    // outline.
    const bool given = !loca.empty();
    for (const Bytes& outline : outlines) {
        // Short locations are stored halved, so the outlines need an even length. Lengths of 12
        // and 16 give 0, 6 and, after the loop, 14.
        if (!given) appendBigEndian(loca, glyf.size() / 2, 2);
        glyf.insert(glyf.end(), outline.begin(), outline.end());
    }
    if (!given) appendBigEndian(loca, glyf.size() / 2, 2);
    const SfntTable tables[] = {{"glyf", glyf}, {"head", head}, {"hhea", hhea},
                                {"hmtx", hmtx}, {"loca", loca}, {"maxp", maxp}};
    const TempFolder folder;
    return SfntFace::open(folder.write("font.ttf", asText(joinSfntTables(sfntVersion::TrueType, tables))), 0);
}

/// Which glyphs of a TrueType file have an outline, as in "0110".
std::string filledGlyphs(const SubsetFont& font) {
    const TempFolder folder;
    const auto face = SfntFace::open(folder.write("subset.ttf", asText(font.program)), 0);
    std::string filled;
    for (size_t glyph = 0; glyph < face->glyphCount(); ++glyph)
        filled += face->locations().hasOutline(glyph) ? '1' : '0';
    return filled;
}

TEST(FontSubsets, FollowComponentsToAnyDepthAndRefuseDamagedOutlines) {
    const Bytes simple = simpleOutline();
    // Glyphs 1 and 2 refer to each other, so following components must stop at those already seen.
    const auto nested = faceOf({simple, compositeOutline({2}), compositeOutline({1, 3}), simple, simple});
    // There is no glyph 9 in a font of five, and asking for it must do no harm.
    const uint16_t first[] = {1, 9}, third[] = {3};
    // Glyph 1 brings in 2, and 2 brings in 3. Glyph 0 is not added.
    EXPECT_EQ(filledGlyphs(subsetForCIDFont(*nested, first)), "01110");
    EXPECT_EQ(filledGlyphs(subsetForSimpleFont(*nested, third)), "00010");
    // An empty list keeps the outlines of the whole font.
    EXPECT_EQ(filledGlyphs(fileForSimpleFont(*nested, {})), "11111");

    Bytes cut = compositeOutline({0, 0});
    // Leaves the first component, which promises another, and just two bytes of the second.
    cut.resize(18);
    // The damages are a component cut short, a component number past the last glyph, locations
    // that run backwards from 12 to 0, and an end at 198 in a glyf table of 24 bytes.
    for (const auto& damaged :
         {faceOf({simple, cut}), faceOf({simple, compositeOutline({2})}), faceOf({simple, simple}, {0, 0, 0, 6, 0, 0}),
          faceOf({simple, simple}, {0, 0, 0, 6, 0, 99})}) {
        EXPECT_RAISES(error::CannotSubsetFont, subsetForCIDFont(*damaged, {{1}}));
        EXPECT_RAISES(error::CannotSubsetFont, fileForSimpleFont(*damaged, {}));
    }
}

// Writes a CFF INDEX: count, offset size, offsets, data. Offsets start at 1 and the last marks the
// end, so items of 3 and 3 bytes give 1, 4, 7. They take one byte here, which limits the data to
// 254 bytes. An empty index is its count alone.
void appendIndex(Bytes& out, const std::vector<Bytes>& items) {
    appendBigEndian(out, items.size(), 2);
    if (items.empty()) return;
    out.push_back(1);
    uint8_t offset = 1;
    out.push_back(offset);
    for (const Bytes& item : items) out.push_back(offset += uint8_t(item.size()));
    for (const Bytes& item : items) out.insert(out.end(), item.begin(), item.end());
}

/// A program whose charset is a predefined one. It has an operator too that only CID-keyed ones have.
Bytes cffProgram(const std::vector<Bytes>& charStrings, uint8_t charset) {
    // The header takes 4 bytes, the name index 6, the top dictionary index 12 and the two empty
    // ones 2 each: 26. Any change to these parts must change this offset, which the dictionary
    // refers to.
    constexpr uint8_t charStringsOffset = 26;
    Bytes program{1, 0, 4, 1};
    appendIndex(program, {{'F'}});
    // A small dictionary number is stored as its value plus 139, so the offset 26 becomes 165.
    // Operator 15 sets the charset and 17 the place of the charstrings.
    appendIndex(program, {{uint8_t(139 + charset), 15, 139 + charStringsOffset, 17, 139, 12, 37}});
    appendIndex(program, {});
    appendIndex(program, {});
    program.resize(charStringsOffset);
    appendIndex(program, charStrings);
    return program;
}

TEST(FontSubsets, KeepThePartsOfAccentedGlyphs) {
    // With four operands, endchar composes an accented glyph from two standard codes, here 65 (A)
    // and 97 (a). The subset must keep these parts although nobody asked for them.
    const Bytes drawing{140, 22, 14}, accented{139, 139, 139 + 65, 139 + 97, 14}, empty{14};
    std::vector<Bytes> charStrings(70, drawing);
    charStrings[69] = accented;
    for (const uint8_t charset : {0, 1}) {
        const Bytes subset = QDCffSubset(cffProgram(charStrings, charset), {{69, 3}}, {});
        const QDCffParser kept(subset);
        EXPECT_EQ(kept.top.operand(cff::Charset), charset);
        for (size_t glyph = 0; glyph < 69; ++glyph) {
            // In charset 0 the glyph number equals the string number, so A is 34 and a is 66.
            // Charset 1 has neither letter, and only glyphs 0 and 3 stay filled. The rest shrink
            // to a bare endchar.
            const bool wanted = glyph == 0 || glyph == 3 || (charset == 0 && (glyph == 34 || glyph == 66));
            EXPECT_TRUE(std::ranges::equal(kept.charStrings[glyph], wanted ? drawing : empty)) << glyph;
        }
    }
}

}  // namespace
}  // namespace nimbrel::test
