/*
 * Tests which names and style flags are read from a font file's name table, and what takes the
 * place of missing ones. Small fonts with nothing but a name table are written to a temporary
 * file, read through Info and compared as one line of text. Installed fonts then check the same
 * path on real files, including a collection with several faces.
 */
#include <nimbrel/font_tables.h>
#include <nimbrel/memory.h>

#include "common/sample_data.h"
#include "fonts/font_fixture.h"
#include "fonts/system/sfnt_writer.h"

namespace nimbrel::test {
namespace {

struct Name {
    uint16_t encoding, language, id;
    std::string stored;
};

std::string utf16(std::string_view ascii) {
    std::string stored;
    // The list adds both bytes, the zero included, which gives big-endian UTF-16 for ASCII text.
    for (const char c : ascii) stored += {'\0', c};
    return stored;
}

/// A font file with no more than these names.
std::string fontNamed(const std::vector<Name>& names) {
    Bytes table;
    std::string strings;
    // The header is the format 0, the number of records and the start of the strings. With two
    // names of 12 bytes each the strings start at 6 + 24 = 30.
    for (const size_t field : {size_t(0), names.size(), 6 + 12 * names.size()}) appendBigEndian(table, field, 2);
    for (const auto& [encoding, language, id, stored] : names) {
        for (const size_t field :
             {size_t(3), size_t(encoding), size_t(language), size_t(id), stored.size(), strings.size()})
            appendBigEndian(table, field, 2);
        // The record above stores the size of strings as this name's offset, so the text may be
        // added only afterwards.
        strings += stored;
    }
    table.insert(table.end(), strings.begin(), strings.end());
    return std::string(asText(joinSfntTables(sfntVersion::TrueType, {{{"name", table}}})));
}

struct Info {
    int32_t language;
    char local[YttNameBytes] = "", pdf[YttNameBytes] = "", postScript[YttNameBytes] = "", style[YttNameBytes] = "",
         family[YttNameBytes] = "";
    uint16_t localUtf16[YttNameUnits] = {};
    uint32_t flags = 0;

    explicit Info(const std::string& path, uint32_t face = 0) {
        YttNameTableCopy* table = nullptr;
        language =
            ytt_GetFontInfo(path.c_str(), face, local, pdf, postScript, style, family, localUtf16, &flags, &table);
        // A table is handed out exactly when a language was found, and it then belongs to the
        // caller, who frees it below.
        EXPECT_EQ(table != nullptr, language > 0);
        if (table) {
            EXPECT_GT(table->count, 0u);
        }
        QUfree(table);
    }

    std::string text() const { return formatted("%d %s|%s|%s|%s|%s", language, local, pdf, postScript, style, family); }
};

// The expected text lists language, local, PDF, PostScript, style and family name. Without a
// PostScript name the file's own name, "file", steps in, and spaces in a given one become hyphens.
// A style of "regular" is not appended. Swedish names are used but reported as 1033, unless they
// go beyond ASCII as 00C5 does; the family then stays empty.
TEST(FaceNames, AreFoundOrMadeUp) {
    constexpr uint16_t english = 1033, japanese = 1041, swedish = 1053;
    const Name family{1, english, 1, utf16("Family")}, bold{1, english, 2, utf16("Bold")};
    const struct {
        std::vector<Name> names;
        std::string expected;
    } cases[] = {
        {{family, bold}, "1033 |Family,Bold|file|Family Bold|Family"},
        {{family, {1, english, 2, utf16("regular")}}, "1033 |Family|file|Family|Family"},
        {{family, bold, {1, english, 4, utf16("Whole Name")}, {1, english, 6, utf16("Post Script")}},
         "1033 Whole Name|Whole Name|Post-Script|Whole Name|Family"},
        {{{1, swedish, 1, utf16("Family")}, {1, swedish, 2, utf16("Fet")}}, "1033 |Family,Fet|file|Family Fet|Family"},
        {{{1, swedish, 1, fromHex("00C5")}, {1, english, 6, utf16("Ring-Regular")}},
         "1033 |Ring-Regular|Ring-Regular|Ring-Regular|"},
        {{{0, english, 4, utf16("Signs")}}, "2 Signs|Signs|file|Signs|"},
        // "Asahi" in katakana, in the font's own code page.
        {{family, bold, {2, japanese, 4, fromHex("834183548371")}},
         "1041 \x83\x41\x83\x54\x83\x71|Family,Bold|\x83\x41\x83\x54\x83\x71|Family Bold|Family"},
    };
    const TempFolder folder;
    for (const auto& [names, expected] : cases) {
        folder.write("file.ttf", fontNamed(names));
        EXPECT_EQ(Info(folder.file("file.ttf")).text(), expected);
    }
    folder.write("file.ttf", fontNamed({family, {1, english, 4, std::string(300, 'x')}}));
    Bytes full(1000);
    EXPECT_EQ(ytt_GetFontName(folder.file("file.ttf").c_str(), 0, full.data(), 0, YttNoLanguage), english);
    EXPECT_EQ(full[0], 44);
    // The whole name arrives uncut, all 300 bytes of it.
    EXPECT_EQ(std::ranges::count(full, 'x'), 300);
}

TEST(FaceNames, OfInstalledFontsAgreeWithTheirStyles) {
    const Info boldItalic(resourceFont("LiberationSans-BoldItalic.ttf"));
    EXPECT_EQ(boldItalic.text(),
              "1033 Liberation Sans Bold Italic|Liberation Sans Bold Italic|LiberationSans-BoldItalic|"
              "Liberation Sans Bold Italic|Liberation Sans");
    EXPECT_EQ(boldItalic.flags, uint32_t(YttStyleBold | YttStyleItalic));

    const std::string cjk = resourceFont("NotoSansCJK-Regular.ttc");
    uint32_t faces = 0;
    while (Info(cjk, faces).language > 0) ++faces;
    // The loop stops at the first index that finds no language, so the faces are 0 to 9 and index
    // 10 has to report a failure.
    EXPECT_EQ(faces, 10u);
    EXPECT_EQ(Info(cjk, faces).language, YttFailure);
}

}  // namespace
}  // namespace nimbrel::test
