/*
 * Decodes JBIG2 pages that are spelt out as hexadecimal digits and compares their pixels, in which
 * 1 is white and 0 is black. Small helpers put a header before a segment's data; a test joins the
 * page segment and the others in order, turns the digits into a byte stream and decodes it. Three
 * outcomes are told apart: a whole page, a page that keeps its sound parts and reports that it is
 * not whole, and an exception when the page itself is too large.
 */
#include "common/sample_data.h"
#include "common/testing.h"
#include "filters/jbig2.h"
#include "support/format.h"

namespace nimbrel::test {
namespace {

/// A segment from hexadecimal digits; `references` is the field for those as well.
std::string segment(int number, int kind, const std::string& data, const std::string& references = "00") {
    // The length counts bytes, two digits each. For soundRegion the fields are 00000001, 26, 00
    // for no references, 01 for the page and 00000014, since 34 + 2 + 4 digits are 20 bytes.
    return formatted("%08x%02x%s01%08zx", number, kind, references.c_str(), data.size() / 2) + data;
}

/// The first segment of a page that is not striped, with its width and height.
std::string pageOf(const std::string& size) {
    return segment(0, 0x30,
                   size +
                       "0000000000000000"
                       "00"
                       "0000");
}

std::optional<Jbig2Page> decoded(const std::string& digits) {
    return decodeJbig2Page(*sourceOf(fromHex(digits)), nullptr);
}

const std::string eightByTwo = "0000000800000002";
const std::string eightPixels =
    "00000008000000010000000000000000"
    "00";
/// Fax-coded: three white pixels, three black ones and two white ones.
const std::string soundRegion = segment(1, 0x26,
                                        eightPixels +
                                            "01"
                                            "2f40");

// Our own encoder writes none of this.
TEST(Jbig2Decoder, DrawsTheSamePictureFromEveryKindOfSegment) {
    // 24 columns fill three whole bytes, so the decoded rows have no padding bits and can be
    // compared as one string of 240 characters.
    const std::string picture[] = {
        "..####..######..........",  //
        "....##..##...##...####..",  //
        "....##..##...##..##..##.",  //
        "....##..######.......##.",  //
        "....##..##...##.....##..",  //
        "#...##..##...##....##...",  //
        "##..##..##...##..######.",  //
        ".####...######..........",  //
        "........................",  //
        "########################",
    };
    const std::string page = pageOf("000000180000000a");
    // In the last case the page states no height (ffffffff), and its second region has no length
    // in its header. That region's real row count, 4, follows its data, and the last stripe ends
    // at row 9, so the page must come out 10 rows high.
    const struct {
        const char* what;
        std::string segments;
    } cases[] = {
        {"an extended template with moved pixels and repeated rows",
         "0000000126000100000047000000180000000a00000000000000000018fe0000fefefffffe01fe07fdf800fc0002feecfffefefdff70"
         "c570019dbeb59b7003264a8a3eb5288574e6e1a26700f91bd84fffac"},
        {"a refined intermediate region",
         "0000000124000100000030000000180000000a00000000000000000006fbfe366f779a1f0726e39e581db1b2278dedf8d102e8233c83"
         "fce7c3ffac000000022a20010100000026000000180000000a00000000000000000203ae258c42d145112b0b4e94454e4a2f6c6fe7ff"
         "ac"},
        {"a page that is refined in place, with moved pixels",
         "0000000127000100000031000000180000000a0000000000000000040203ff366906c8cbbf01133c574d6739764f384a2a4038c394b5"
         "81e12f3fffac000000022a00010000002e000000180000000a00000000000000000402fdff0402ae084b9d49cacd7823be04cdeefecf"
         "a2cfd3e7c68b6fffac"},
        {"symbols that are refined, joined and coded with what others have learnt, placed down the page",
         "000000010000010000001d0a00fcff00000002000000028e575c68ec04c774181e8ec39b347fffac0000000200200101000000190b00"
         "fcff00000001000000014a84af28398897d340ed9fffac00000003004001020100000032100203fffdff02fefefe0000000400000002"
         "4a7efbee6777b42a0e2267fc3c09a2125b2d6b0f1705bed1609825030272ffac00000004062003010000002a000000180000000a0000"
         "00000000000000ed6a000000048d684a4e2af793787dc4916fdb5de8b7afffac"},
        {"Huffman codes with tables of their own",
         "000000013500010000001235fffffed4000003a4b15a2c386963489324000000023500010000001234fffffed4000003a4911a2c3871"
         "63489320000000030040010201000000310071000000040000000421306cffffffe7bd3766ecc1b03cfc000cc73c0cc6660cdc060cc6"
         "0c8cc618ccc67e78dd0001000000000407600103020100000046000000180000000a00000000000000000000170d1d02fffdfd000000"
         "04022100000000000000000000000000000004c02c0376bc1b0afdb9135b7483077fffacdda99b60e600"},
        {"halftones that skip hidden cells",
         "00000001100001000000250204050000000b350d0f349ad2e0f28dee0fb03ee2fa803763659e3eae8e13468c737fffac000000021620"
         "01010000002b00000018000000050000000000000000004e0000000800000001fffffc000000000004000000788b97ffac0000000316"
         "2001010000002c00000018000000050000000000000005004e0000000800000001fffffc0000000000040000003451fc3fffac"},
        {"fax-coded halftones",
         "00000001100001000000360104050000000b2ecb913a3197cc66f301b9bcbe6330cbe5f2f98cb911c373797cc65f2f9766089c373797"
         "23f9561b9bcbe63399702e00000002172001010000003c00000018000000050000000000000000000100000006000000010000000000"
         "000000040000003c1b8008008037800800802ec004004023e5d000800800000003172001010000003e00000018000000050000000000"
         "000005000100000006000000010000000000000000040000002ec004004026a4002002378008008026a8be470dc0040040"},
        {"stripes of a page and of a region whose heights come last",
         "000000003000010000001300000018ffffffff0000000000000000408006000000012600010000002600000018000000060000000000"
         "000000000402ff34ec67f7aa9152fbe609757cee9d68afffac00000002320001000000040000000500000003260001ffffffff000000"
         "180000000600000000000000060004ffacebbd17104d2960b1b54fffac00000004000000043200010000000400000009"},
    };
    for (const auto& [what, segments] : cases) {
        // Segment number 0 is the page segment; a case that starts with it must not get another
        // one in front.
        const bool bringsPage = segments.starts_with("00000000");
        const auto result = decoded(bringsPage ? segments : page + segments);
        ASSERT_TRUE(result) << what;
        EXPECT_TRUE(result->isWhole) << what;
        EXPECT_EQ(result->height, std::size(picture)) << what;
        std::string rows;
        for (size_t i = 0; i < result->pixels.size(); ++i)
            for (int bit = 7; bit >= 0; --bit) rows += result->pixels[i] >> bit & 1 ? '.' : '#';
        std::string expected;
        for (const std::string& row : picture) expected += row;
        EXPECT_EQ(rows, expected) << what;
    }
}

TEST(Jbig2Decoder, ShowsWhatIsSoundAndTellsWhetherThatIsAll) {
    // Finds where the region's own size stands behind its segment header. The 16 digits put there
    // claim a width of 0x0fffffff and a height of 0xffff.
    const size_t size = soundRegion.find(eightPixels);
    const std::string absurdRegion = std::string(soundRegion).replace(size, 16, "0fffffff0000ffff");
    // 0xC7 is 11000111: two white pixels, three black ones and three white ones. The region does
    // not cover the second row, which stays white.
    const Bytes bar = {0xC7, 0xFF}, nothing = {0xFF, 0xFF};
    // Two symbols, of which the second is cut off, and a region that shows the first.
    const std::string cutDictionary = segment(1, 0x00, "0001000000020000000275fc00ffff");
    // In the references 2001, the top three bits of 20 count one reference and 01 is the
    // dictionary's number, so the region takes its symbol from cutDictionary.
    const std::string oneSymbol =
        segment(2, 0x06, eightPixels + "0011000000000001" + "01" + std::string(34, '0') + "0004", "2001");
    const std::string unknownKind = segment(2, 0x08, eightPixels),
                      absentReference = segment(2, 0x16, eightPixels, "2009");
    // Damage must not lose the page or what sound segments draw, whether it stands before or after
    // them; it must clear isWhole.
    const struct {
        const char* what;
        std::string segments;
        Bytes pixels;
        bool isWhole;
    } cases[] = {
        {"a sound page", soundRegion, bar, true},
        {"a blank page", "", nothing, true},
        {"a damaged segment before a sound one", unknownKind + soundRegion, bar, false},
        {"a damaged segment after a sound one", soundRegion + absentReference, bar, false},
        {"a region of absurd size before a sound one", absurdRegion + soundRegion, bar, false},
        {"a dictionary that is damaged behind the symbol that is shown", cutDictionary + oneSymbol, {0, 0xFF}, false},
        {"a region that is cut short", soundRegion.substr(0, soundRegion.size() - 2), bar, false},
        {"a header that is cut short", soundRegion + soundRegion.substr(0, 24), bar, false},
    };
    for (const auto& [what, segments, pixels, isWhole] : cases) {
        const auto page = decoded(pageOf(eightByTwo) + segments);
        EXPECT_EQ(page.value().pixels, pixels) << what;
        EXPECT_EQ(page->isWhole, isWhole) << what;
    }
}

TEST(Jbig2Decoder, RefusesWhatNoDataCanBack) {
    // The first page would take 65536 * 196608 pixels, about 1.6 GB at one bit each. Without a
    // page there is nothing to draw on, so decoding raises instead of returning a partial result.
    const char* const sizes[] = {"0001000000030000", "7fffffff00000010", "7fffffff7fffffff"};
    for (const char* const size : sizes) EXPECT_RAISES(error::OutOfMemory, decoded(pageOf(size) + soundRegion)) << size;

    // Four thousand million symbols, patterns or instances.
    const std::string symbols =
        "0000"
        "03fffdff02fefefe"
        "ffffffff"
        "ffffffff"
        "ffac";
    const std::string patterns =
        "00"
        "0101"
        "ffffffff"
        "ffac";
    const std::string instances = eightPixels +
                                  "0000"
                                  "ffffffff"
                                  "ffac";
    // Each claim puts ffffffff into a count while only a few bytes of data follow. Unlike an
    // oversized page, this costs one segment: the bar drawn before it stays and isWhole turns
    // false.
    for (const std::string& claim :
         {segment(2, 0x00, symbols), segment(2, 0x10, patterns), segment(2, 0x06, instances)}) {
        const auto page = decoded(pageOf(eightByTwo) + soundRegion + claim);
        EXPECT_EQ(page.value().pixels, (Bytes{0xC7, 0xFF}));
        EXPECT_FALSE(page->isWhole);
    }
}

/// A page of 8 x 2 pixels, with a region that shows a bar of 8 pixels and then one of two symbols 20,000 times: the
/// bar (0) or a bitmap of 16 KB (1). The region gets them from a dictionary that has them from another.
std::optional<Jbig2Page> decodeRepeatedSymbol(char symbol) {
    // 2 * 128 * 128 digits are 16384 bytes, the large bitmap. A copy of it for each of 20,000
    // instances would take some 328 MB.
    const std::string bar = "75fc00ff", large = "f80000019fc0000076bf80" + std::string(2 * 128 * 128, 'f');
    const std::string symbols = segment(1, 0x00, "00010000000200000002" + bar + large + "0080");
    // Segments numbered above 256 write each reference in two bytes here. 80 counts four of them:
    // 0001, the dictionary above, and 0000 three times. In the region below, 20 counts one, 0101,
    // which is this dictionary.
    const std::string passedOn = segment(0x101, 0x00, "000100000002000000000080", "800001000000000000");
    // 4e21 is 20001: the first bar and 20,000 further instances of one digit each. With the 4
    // digits around them the total stays even, as whole bytes require.
    const std::string codes = "01" + std::string(34, '0'), instances = "000" + std::string(20000, symbol) + "4";
    const std::string region = segment(0x102, 0x06, eightPixels + "0011000000004e21" + codes + instances, "200101");
    return decoded(pageOf(eightByTwo) + symbols + passedOn + region);
}

TEST(Jbig2Decoder, DrawsSymbolsAgainAndAgain) {
    const auto page = decodeRepeatedSymbol('0');
    EXPECT_EQ(page.value().pixels, (Bytes{0x00, 0xFF}));
    EXPECT_TRUE(page->isWhole);
    EXPECT_TRUE(decodeRepeatedSymbol('1'));
}

}  // namespace
}  // namespace nimbrel::test
