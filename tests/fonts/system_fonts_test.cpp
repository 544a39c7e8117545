/*
 * Checks how fonts are found and how they are read. The first tests search a table of fonts by
 * name, alias or character collection, add a font for one owner, and scan a temporary folder with
 * and without a usable cache file. The later ones open a font by path or descriptor and map codes,
 * measure glyphs or load tables. Many expected values belong to particular Liberation, Noto CJK
 * and URW fonts, so these must be present. The mapping calls overwrite their arrays, hence the
 * copies made between calls.
 */
#include <fcntl.h>
#include <nimbrel/font_tables.h>
#include <nimbrel/memory.h>
#include <sys/stat.h>

#include "fonts/font_fixture.h"
#include "fonts/font_names.h"
#include "fonts/system/character_map.h"
#include "fonts/system/font_scan.h"
#include "fonts/system/font_search.h"
#include "fonts/system/installed_fonts.h"
#include "support/atoms.h"

namespace nimbrel::test {
namespace {

const std::string sans = resourceFont("LiberationSans-Regular.ttf");
const std::string cjk = resourceFont("NotoSansCJK-Regular.ttc");

// Names of one standard font in its various spellings come out as a single form, with the style
// after a comma. Helvetica-Narrow gives an empty name: it must not pass for plain Helvetica.
TEST(FontNames, StandardOnesAreNormalised) {
    const std::pair<const char*, const char*> cases[] = {
        {"Helvetica-BoldOblique", "Arial,BoldItalic"},
        {"Arial-BoldMT", "Arial,Bold"},
        {"TimesNewRomanPS-ItalicMT", "TimesNewRoman,Italic"},
        {"Times New Roman", "TimesNewRoman"},
        {"ZapfDingbats", "ZDingbatsMedium"},
        {"Helvetica-Narrow", ""},
    };
    for (const auto& [name, normalised] : cases) EXPECT_EQ(atomName(QDFontNormalizeStdName(atomOf(name))), normalised);
}

TEST(InstalledFonts, AreFoundByNameAliasFamilyAndCollection) {
    using enum SysFontMatch;
    // Exact matches ignore a leading @ and accept a style after a comma or a PostScript alias. A
    // family without the wanted style is Approximate, and so is a choice by ordering alone, where
    // 0x11 leads to the serif and 0x21 to the sans design. Helvetica finds nothing, for this
    // search does not offer a look-alike for it.
    const struct {
        YTFSysFontRequest request;
        SysFontMatch match;
        std::string found;
    } cases[] = {
        {{.name = "Liberation Serif Bold Italic"}, Exact, "Liberation Serif Bold Italic"},
        {{.name = "@LiberationMono-Bold"}, Exact, "Liberation Mono Bold"},
        {{.wideName = u"Liberation Sans,Italic"}, Exact, "Liberation Sans Italic"},
        {{.name = "TimesNewRomanPS-BoldMT"}, Exact, "Liberation Serif Bold"},
        {{.name = "StandardSymbolsPS,Bold"}, Approximate, "Standard Symbols PS"},
        {{.name = "Helvetica"}, None, ""},
        {{.name = "Unknown", .ordering = atom::Japan1, .pitchAndFamily = 0x11}, Approximate, "Noto Serif CJK JP"},
        {{.name = "Unknown", .ordering = atom::CNS1, .pitchAndFamily = 0x21}, Approximate, "Noto Sans CJK TC"},
    };
    for (const auto& [request, match, found] : cases) {
        const InstalledFontChoice choice = YTFFindSysFont(request);
        EXPECT_EQ(choice.match, match) << found;
        // A request without a match has a null entry, which is compared as an empty name.
        EXPECT_EQ(choice.entry ? choice.entry->baseName : "", found);
    }
    // Valid indices run from 0 to one below the count; both neighbours of that range give null
    // instead of reading outside the table.
    EXPECT_EQ(YTFGetSysFont(-1), nullptr);
    EXPECT_EQ(YTFGetSysFont(YTFGetSysFontNum()), nullptr);
    // The search disregards case and missing spaces, while the PDF name has its style after a
    // comma.
    EXPECT_STREQ(YTFGetSysFontPDFNameByHandle(YTFFindSysFontByName("liberationsansbold", nullptr).get()),
                 "LiberationSans,Bold");
}

TEST(InstalledFonts, AFontThatADocumentAddsServesOnlyThatDocument) {
    const TempFolder folder;
    // Its address is the key that marks the document, so the same variable must be used for
    // adding, searching and removing.
    const int owner = 0;
    const SysFontPtr added =
        YTFSysFontAddFontFile(folder.write("own.ttf", readFile(sans)), &owner, SysFontKind::OfDocument);
    EXPECT_EQ(YTFFindSysFontByName("LiberationSans", &owner), added);
    // Without an owner the search must not return the document's font, though the name fits.
    EXPECT_NE(YTFFindSysFontByName("LiberationSans", nullptr), added);
    EXPECT_TRUE(YTFSysFontHasUnicode(*added, u'\u0141'));
    EXPECT_FALSE(YTFSysFontHasUnicode(*added, u'\u4E9C'));
    // Afterwards even the former owner no longer gets the font.
    YTFSysFontRemoveOwnerFonts(&owner);
    EXPECT_NE(YTFFindSysFontByName("LiberationSans", &owner), added);
}

TEST(InstalledFonts, TheCacheFileNeverChangesTheTable) {
    const TempFolder folder;
    const std::string cache = folder.file("cache");
    // The extension in capitals checks that the scan does not depend on case.
    const std::string mono = folder.write("b.TTF", readFile(resourceFont("LiberationMono-Bold.ttf")));
    // A second file with the same font must not give a second entry. The first path in
    // alphabetical order, b.TTF, is the one expected.
    folder.write("copy.ttf", readFile(mono));
    // Begins like an OpenType font but has no table directory, so the scan has to pass over it.
    folder.write("junk.otf", "OTTO junk");
    // Turns the table into one string, so that names, paths, weights, pitch and order are compared
    // at once. The cache file lies in the scanned folder itself and must not be taken for a font.
    const auto scan = [&] {
        std::string table;
        for (const YTFSysFontEntry& entry : scanFonts({}, folder.path() + "/", cache))
            table +=
                formatted("%s %s %u %u;", entry.styledName.c_str(), entry.path.c_str(), entry.weight, entry.fixedPitch);
        return table;
    };
    const std::string expected = "LiberationMono,Bold " + mono + " 700 1;";
    EXPECT_EQ(scan(), expected);
    struct stat written, after;
    ASSERT_EQ(stat(cache.c_str(), &written), 0);
    // Only the user may read or write the cache.
    EXPECT_EQ(written.st_mode & 0777, 0600u);
    EXPECT_EQ(scan(), expected);
    stat(cache.c_str(), &after);
    // The same inode shows that no new file has taken the place of the old one.
    EXPECT_EQ(after.st_ino, written.st_ino) << "nothing changed, so it is not written again";

    const std::string good = readFile(cache);
    // A file cut short, one with another beginning and one with a surplus at its end must all be
    // rejected. The table is then built afresh, and the cache is restored byte for byte.
    for (const std::string& damaged : {good.substr(0, 150), "000000AA" + good.substr(8), good + "junk"}) {
        folder.write("cache", damaged);
        EXPECT_EQ(scan(), expected);
        EXPECT_EQ(readFile(cache), good);
    }
    unlink(mono.c_str());
    // Once the preferred file is gone, its duplicate takes over. A stale cache must neither keep
    // the old path nor hide the copy.
    EXPECT_EQ(scan(), "LiberationMono,Bold " + folder.file("copy.ttf") + " 700 1;");
}

TEST(FontFiles, MapCharactersAndMeasureGlyphs) {
    // The last code is an ideograph, which Liberation Sans lacks.
    uint16_t glyphs[] = {'A', ' ', 0x4E9C};
    EXPECT_EQ(ytt_CodeMapping(sans.c_str(), 0, glyphs, 3, nullptr), 1);
    // Both are copies of the glyph numbers, because each of the next calls replaces its input by
    // its results.
    std::vector<uint16_t> codes(glyphs, glyphs + 3), widths = codes;
    EXPECT_EQ(ytt_GlyphIdsToUnicode(sans.c_str(), 0, codes.data(), 3), 0);
    // The way back restores the letter and the space; the code that had no glyph becomes 0.
    EXPECT_EQ(codes, (std::vector<uint16_t>{'A', ' ', 0}));
    EXPECT_EQ(ytt_GetGlyphWidths1000(sans.c_str(), 0, widths.data(), 2), 0);
    // Widths are scaled to 1000 units per em: A is 1366 of 2048 wide, which rounds to 667.
    EXPECT_EQ(widths[0], 667);
    EXPECT_EQ(ytt_CodeMapping(sans.c_str(), 1, glyphs, 3, nullptr), YttFailure);
    // This font has no vertical metrics, and the call says so instead of inventing widths.
    EXPECT_EQ(ytt_GetGlyfVWidth(sans.c_str(), 0, glyphs, 3), YttFailure);

    YttWidthPair* pairs;
    int32_t count;
    // The call allocates the array and the caller frees it with QUfree. The assertion stops the
    // test before an unset pointer could be read.
    ASSERT_EQ(ytt_GetCIDWidthRanges(sans.c_str(), 0, 1042, &pairs, &count, 0), 1);
    EXPECT_EQ(count, 95);
    EXPECT_EQ(pairs[0].width, 278);
    QUfree(pairs);

    // The bracket of code page 932, first byte first, and its vertical form.
    uint16_t brackets[] = {0x6981, 0x6981}, expected[] = {0xFF08, 0xFE35};
    // One entry for each code: the first bracket is wanted as it is, the second in its vertical
    // form.
    const uint32_t vertical[] = {0, 1};
    ytt_CodeMappingByLang(cjk.c_str(), 0, brackets, 2, 1041, vertical);
    ytt_CodeMapping(cjk.c_str(), 0, expected, 2, nullptr);
    EXPECT_TRUE(std::ranges::equal(brackets, expected));
    // Equal glyphs would mean that the vertical form was ignored, or that neither bracket was
    // found.
    EXPECT_NE(brackets[0], brackets[1]);
}

TEST(FontFiles, AOneByteSubtableTakesNoOtherCodesButThoseOfSymbols) {
    // A trimmed table, format 6, of 12 bytes: its first code is A, its length one code, and its
    // glyph 7.
    const Bytes trimmed = {0, 6, 0, 12, 0, 0, 0, 'A', 0, 1, 0, 7};
    const CmapSubtable subtable{1, 0, FontTable(trimmed)};
    EXPECT_EQ(subtable.lookUp('A'), 7);
    // Symbol fonts use codes from 0xF000 up, so 0xF041 is looked up by its low byte, 0x41. The
    // code 0x0141 has that same low byte but must not be cut down to it.
    EXPECT_EQ(subtable.lookUp(0xF041), 7);
    EXPECT_EQ(subtable.lookUp(0x0141), 0);
}

TEST(FontFiles, HostsGetTablesInTheirOwnByteOrder) {
    const int fd = open(sans.c_str(), O_RDONLY);
    YttLoadedFont font;
    ASSERT_EQ(ytt_loadPartialFont(fd, 0, 0xFFFFF, &font), 0);
    // The units per em stand at byte 18 of head, which is word 9. Read as a host integer they must
    // give 2048.
    EXPECT_EQ(static_cast<uint16_t*>(font.head)[9], 2048);
    EXPECT_EQ(font.os2->usWeightClass, 400);
    EXPECT_EQ(font.os2->usWinAscent, 1854);
    // The subtable behind the first pointer stays in file order: format 4 is stored as the bytes 0
    // and 4.
    EXPECT_EQ((*static_cast<uint8_t**>(font.cmap))[1], 4);
    uint16_t glyph = 0;
    EXPECT_EQ(ytt_MapCode(&font, 'A', &glyph, true), 0);
    EXPECT_EQ(glyph, 36);
    ytt_ReleaseFont(&font);
    // After the release there is no map any more, and the code itself comes back in place of a
    // glyph.
    EXPECT_EQ(ytt_MapCode(&font, 'A', &glyph, false), YttNotMapped);
    EXPECT_EQ(glyph, 'A');
    // The descriptor remains the caller's: it is used again after the release, and closed here.
    EXPECT_EQ(ytt_loadPartialFont(fd, 1, YttCmap, &font), YttFailure);
    close(fd);

    uint32_t length, offset;
    ASSERT_EQ(ytt_FindCFFTable(urwOpenType.c_str(), &length, &offset), 1);
    // A CFF table starts with its version, 1 and 0. The length is given because the string
    // contains a zero byte.
    EXPECT_EQ(readFile(urwOpenType).substr(offset, 2), std::string("\1\0", 2));
    // For a collection the answer is 0, although its faces do have such a table, as the next check
    // shows.
    EXPECT_EQ(ytt_FindCFFTable(cjk.c_str(), &length, &offset), 0);
    EXPECT_TRUE(SfntFace::open(cjk, 3)->has("CFF "));
    EXPECT_EQ(ytt_IsEmbeddable(sans.c_str()), 1);
}

TEST(FontFiles, MortPairsGiveSubstitutes) {
    // A header of five words says that there are 2 pairs of 4 bytes. The pairs follow: 5 becomes
    // 256 and 7 becomes 9. The search fields are zero, so the lookup cannot rely on them.
    const uint8_t pairs[] = {0, 4, 0, 2, 0, 0, 0, 0, 0, 0, 0, 5, 1, 0, 0, 7, 0, 9};
    uint16_t substitute = 0;
    EXPECT_EQ(ytt_MortSubstitute(pairs, 7, &substitute), 0);
    EXPECT_EQ(substitute, 9);
    // Glyph 9 occurs only as a substitute, so it has none itself.
    EXPECT_EQ(ytt_MortSubstitute(pairs, 9, &substitute), YttFailure);
}

TEST(FontFiles, DamagedOnesAreReadWithoutHarm) {
    const TempFolder folder;
    const std::string whole = readFile(resourceFont("D050000L.otf"));
    // Overwrites one byte at a time, each of them up to 220 and then every seventh. The first four
    // are spared so that the file is still taken for a font.
    for (size_t position = 4; position < 1400; position += position < 220 ? 1 : 7) {
        std::string damaged = whole;
        damaged[position] = '\xFF';
        const std::string path = folder.write(std::to_string(position), damaged);
        // Results are ignored from here on, since a damaged font may be refused or half
        // understood. What counts is that no call crashes.
        YTFSysFontReadEntry("", 0, path);
        YTFBuildFaceFont(path, 0);
        uint16_t code = 'a';
        ytt_CodeMapping(path.c_str(), 0, &code, 1, nullptr);
        ytt_GlyphIdsToUnicode(path.c_str(), 0, &code, 1);
        const int fd = open(path.c_str(), O_RDONLY);
        YttLoadedFont font;
        // An OpenType font with CFF outlines has neither glyf nor loca, so these two are not
        // requested.
        if (ytt_loadPartialFont(fd, 0, 0xFFFFF & ~(YttGlyf | YttLoca), &font) == 0) {
            ytt_MapCode(&font, 'a', &code, true);
            ytt_ReleaseFont(&font);
        }
        // Holds after a release as well as after a failed load, so that no table stays behind in
        // either case.
        EXPECT_EQ(font.directory, nullptr);
        close(fd);
    }
}

}  // namespace
}  // namespace nimbrel::test
