/*
 * Tests how character codes are cut out of strings and mapped to CIDs, and how CIDs lead on to
 * Unicode. CMaps come from the resource folder, from streams embedded in test fonts, or from a
 * temporary folder of damaged files. They are looked up by name in a registry whose folder is
 * global state, so a test that changes it has to put it back. Lookups are checked against a plain
 * search, against the published source texts and against known values.
 */
#include <nimbrel/memory.h>

#include <filesystem>
#include <random>
#include <sstream>

#include "fonts/cmap/cmap_registry.h"
#include "fonts/cmap/collections.h"
#include "fonts/font_fixture.h"
#include "fonts/font_record.h"
#include "support/atoms.h"

namespace nimbrel::test {
namespace {

namespace fs = std::filesystem;

std::vector<uint32_t> codesOf(QUAtom cmap, std::string_view text) {
    std::vector<uint32_t> codes;
    // Each turn drops the bytes of one code, so the loop ends only because nextCode reports a
    // length above zero, even for a code cut short at the end of the text.
    for (ByteView rest = asBytes(text); !rest.empty();) {
        const CharCode code = QDCMapGetByName(cmap)->nextCode(rest);
        codes.push_back(code.value);
        rest = rest.subspan(code.length);
    }
    return codes;
}

uint16_t cidOf(uint32_t code, QUAtom cmap) { return QDCMapGetByName(cmap)->map(code).cid; }

TEST(RangeIndex, AgreesWithASearchFromTheStart) {
    std::mt19937 random(1);
    std::vector<CIDRange> ranges;
    for (uint32_t i = 0; i < 200; ++i) {
        const uint32_t low = random() % 2000;
        // The length runs from -5 to 34, so some ranges are empty, with high below low. Ranges
        // also overlap, and the table must then find the one that comes first in the list.
        ranges.push_back({low, low + uint32_t(random() % 40) - 5, i});
    }
    const RangeTable table(ranges);
    for (uint32_t value = 0; value < 2100; ++value) {
        const auto first =
            std::ranges::find_if(ranges, [&](auto range) { return range.low <= value && value <= range.high; });
        // CIDs stay below 200 here, so ~0u can stand for a value in no range.
        ASSERT_EQ(table.find(value) ? table.find(value)->cid : ~0u, first != ranges.end() ? first->cid : ~0u) << value;
    }
}

TEST(CMaps, EveryGeneratedOneAgreesWithItsSourceText) {
    int checked = 0;
    for (const auto& source : fs::recursive_directory_iterator("/usr/share/poppler/cMap")) {
        const std::string name = source.path().filename();
        if (!fs::exists(resourceFolder() + "/codemap/" + name)) continue;
        const CMapPtr cmap = QDCMapGetByName(atomOf(name));
        std::istringstream text(readFile(source.path()));
        for (std::string line; std::getline(text, line);) {
            unsigned low, high, cid;
            if (sscanf(line.c_str(), "<%x> %u", &low, &cid) == 2)
                high = low;
            else if (sscanf(line.c_str(), "<%x> <%x> %u", &low, &high, &cid) != 3)
                continue;
            // A closing bracket beyond position 5 means more than four hex digits, so only codes
            // of one or two bytes are compared.
            if (line.find('>') > 5) continue;
            const auto last = cmap->map(high);
            ASSERT_EQ(cmap->map(low).cid, cid) << name << " " << line;
            // A range normally counts up, so <20> <7e> 231 ends at 231 + 94 = 325. Where
            // fromSingleRange is set, all its codes share the first CID.
            ASSERT_EQ(last.cid, last.fromSingleRange ? cid : cid + (high - low)) << name << " " << line;
        }
        ++checked;
    }
    // Files without a counterpart are skipped above, so without this count the test could pass
    // having compared nothing.
    EXPECT_EQ(checked, 61);
}

TEST(CMaps, SplitStringsByTheirOwnCodespaceOrTheirBases) {
    using Codes = std::vector<uint32_t>;
    EXPECT_EQ(codesOf(atom::CMap90ms_RKSJ_V, "A\x88\x9F\xB1"), (Codes{'A', 0x889F, 0xB1}));
    EXPECT_EQ(codesOf(atom::CMap90ms_RKSJ_H, "A\x88"), (Codes{'A', 0}));
    EXPECT_EQ(codesOf(atom::Identity_H, "ABC"), (Codes{0x4142, 0x4300}));

    const TestFont mixed{type0("/Encoding 6 0 R", "GB1"),
                         stream("",
                                "/CMapName/Mixed def/WMode 1 def 3 begincodespacerange <00><7F><8140><FEFE>"
                                "<81308130><FE39FE39> endcodespacerange 1 begincidrange <81308130><81308139> 7 "
                                "endcidrange 1 begincidchar <41> 3 endcidchar")};
    EXPECT_TRUE(atomName(mixed->encoding).ends_with("_Mixed"));
    EXPECT_EQ(mixed->wMode, 1);
    // 81 starts codes of two and of four bytes; the second byte decides, as 40 fits <8140><FEFE>
    // and 30 only the longer range. The last code then maps to 7 + 2 = 9.
    EXPECT_EQ(codesOf(mixed->encoding, "A\x81\x40\x81\x30\x81\x32"), (Codes{'A', 0x8140, 0x81308132}));
    EXPECT_EQ(mixed->cmap->mapThroughRanges(0x81308132), 9);

    const TestFont derived{type0("/Encoding 6 0 R", "Japan1"),
                           stream("", "/90ms-RKSJ-H usecmap begincidchar<41>9 endcidchar")};
    EXPECT_EQ(codesOf(derived->encoding, "AB"), (Codes{'A', 'B'}));
    EXPECT_EQ(cidOf('A', derived->encoding), 9);
    EXPECT_EQ(cidOf(0x8142, derived->encoding), 635);

    // The base is given once by name and once as object 7, a stream that itself builds on
    // 90ms-RKSJ-H, so the lookup has to go through two levels.
    for (const std::string base : {"/90ms-RKSJ-H", " 7 0 R"}) {
        const TestFont font{type0("/Encoding 6 0 R", "Japan1"),
                            stream("/UseCMap" + base, "begincidchar<41>9 endcidchar"),
                            stream("", "/90ms-RKSJ-H usecmap")};
        EXPECT_EQ(codesOf(font->encoding, "AB"), (Codes{'A', 'B'})) << base;
        EXPECT_EQ(cidOf(0x8142, font->encoding), 635) << base;
    }

    const TestFont broken{type0("/Encoding 6 0 R", "Japan1"), stream("", "begincidchar (unterminated")};
    EXPECT_EQ(broken->encoding, atom::Identity_H);
}

TEST(CMaps, TellCodesOfOneValueApartByTheirLength) {
    const TestFont font{type0("/Encoding 6 0 R", "Identity", "/W[1[250 500 750]]"),
                        stream("",
                               "begincodespacerange <20><20><0000><19FF> endcodespacerange "
                               "begincidchar <0020>1 <20>2 <21>3 endcidchar")};
    EXPECT_EQ(font->cmap->cidOf({0x20, 2}), 1);
    EXPECT_EQ(font->cmap->cidOf({0x20, 1}), 2);
    // 21 is mapped only as a one-byte code, but still answers for the two-byte code of the same
    // value.
    EXPECT_EQ(font->cmap->cidOf({0x21, 2}), 3);
    // The bytes split into 20, which is CID 2 with width 500, and 00 20, which is CID 1 with width
    // 250: 750 thousandths together.
    EXPECT_EQ(QDFontSumWidth(font, std::array<uint8_t, 3>{0x20, 0x00, 0x20}.data(), 3), QUFixedOne * 3 / 4);
}

TEST(CMaps, KnowTheirCollections) {
    EXPECT_EQ(QDCMapOrderingCIDToUnicode(atom::Japan1, 1125), u"\u4E9C");
    EXPECT_EQ(QDCMapOrderingCIDToUnicode(atom::Japan1, 7965), QDCMapOrderingCIDToUnicode(atom::Japan1, 1383));
    EXPECT_EQ(QDCMapOrderingCIDToUnicode(atom::Japan1, 0), u"");
    bool vertical = false;
    EXPECT_EQ(QDCMapOrderingCIDToUnicode(atom::Japan1, 7899, &vertical), u"\uFF08");
    EXPECT_TRUE(vertical);

    EXPECT_EQ(QDCMapGetDefaultForOrdering("GBKp-EUC-H"_atom, atom::GB1), "GBKp-EUC-H"_atom);
    EXPECT_EQ(QDCMapGetDefaultForOrdering(atom::UniGB_UCS2_H, atom::GB1), atom::GBK_EUC_V);
    EXPECT_EQ(QDCMapRecodeString(atom::Japan1, atom::EUC_H, asBytes("\xB0\xA1 A\\")), "\x88\x9F A\\");
    EXPECT_EQ(QDCMapRecodeString(atom::GB1, "GBK2K-H"_atom, asBytes("A")), "A");
    EXPECT_EQ(QDCMapGetByName("UniJIS2004-UTF16-V"_atom)->base, "UniJIS2004-UTF16-H"_atom);

    EXPECT_EQ(UTF16CheckTbl(atom::EUC_H), nullptr);
    uint8_t* covered = UTF16CheckTbl(atom::UniJIS_UCS2_V);
    // The table has one bit for each UTF-16 unit, highest bit first: 4E9C is in byte 9D3 under the
    // mask 08. The caller frees it.
    EXPECT_TRUE(covered[0x4E9C / 8] & 0x80 >> 0x4E9C % 8);
    EXPECT_FALSE(covered[0xFF0D / 8] & 0x80 >> 0xFF0D % 8);
    QUfree(covered);

    // Vertical writing only exchanges these among themselves.
    vertical = false;
    EXPECT_EQ(QDCMapOrderingCIDToUnicode(atom::Japan1, 736, &vertical), u"\u2192");
    EXPECT_EQ(QDCMapOrderingCIDToUnicode(atom::Japan1, 7479, &vertical), u"\u2500");
    EXPECT_FALSE(vertical);
}

TEST(CMaps, SurviveDamagedFilesAndHaveIdentityBuiltIn) {
    const TempFolder folder;
    const std::string vertical = readFile(resourceFolder() + "/codemap/EUC-V");
    folder.write("EUC-H", vertical);  // It now names itself as its base.
    folder.write("Short", vertical.substr(0, 400));
    folder.write("Japan1-UCS2", readFile(resourceFolder() + "/codemap/Japan1-UCS2").substr(0, 30000));
    // The registry would otherwise keep pointing to the temporary folder in later tests. Being
    // declared after the folder, this runs before the folder is removed.
    const ScopeExit restore([] { QDCMapInit(resourceFolder() + "/codemap/"); });

    QDCMapInit(folder.path() + "/");
    EXPECT_EQ(cidOf(0xB0A1, atom::EUC_H), noCID);
    EXPECT_TRUE(QDCMapExists("Short"_atom));
    EXPECT_EQ(cidOf(0xA1A2, "Short"_atom), noCID);
    EXPECT_EQ(QDCMapOrderingCIDToUnicode(atom::Japan1, 1125), u"");
    // The new folder has no such file, so this mapping cannot come from one.
    EXPECT_EQ(cidOf(0x1234, atom::Identity_V), 0x1234);
}

}  // namespace
}  // namespace nimbrel::test
