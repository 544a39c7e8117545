/*
 * Tests the CCITT fax, DCT and JPEG 2000 filters on data built in memory. Images are encoded and
 * decoded again, or decoded from hand-made bits and JP2 boxes, and the drained bytes are compared
 * exactly or, for lossy coding, within a tolerance. Fax and DCT decoders must also stop where
 * their data end, which is seen by draining the borrowed source afterwards. Cut, empty or
 * oversized input has to give a null result, a partial image or a raised error.
 */
#include <lcms2.h>

#include "common/jpeg2000_file.h"
#include "common/sample_data.h"
#include "common/small_bounds.h"
#include "common/testing.h"
#include "filters/dct.h"
#include "filters/fax.h"
#include "filters/jpx.h"
#include "platform/jpeg2000.h"
#include "support/format.h"
#include "support/ownership.h"

namespace nimbrel::test {
namespace {

/// Packs the ones and zeros of a text; E stands for an EOL.
std::string fromBits(std::string_view text) {
    std::string digits, bytes;
    for (const char c : text) digits += c == 'E' ? "000000000001" : c == ' ' ? "" : std::string(1, c);
    // Negating an unsigned size wraps modulo a power of two, so the remainder is the number of
    // zeros missing from the last byte: ten digits get six, and "0111 10 1000" becomes 7a 00.
    digits.append(-digits.size() % 8, '0');
    for (size_t i = 0; i < digits.size(); i += 8) bytes += char(std::stoi(digits.substr(i, 8), nullptr, 2));
    return bytes;
}

// With black as 1, a row of 2 white, 3 black and 3 white pixels is 38. In the case of pass and
// vertical modes that row changes at columns 2 and 5; 011 moves the first change right to 3 and
// 010 the second left to 4, so one black pixel is left, 10. The pass code 0001 then skips it, and
// the third row is 00.
TEST(Fax, DecodesEveryFraming) {
    // "0111 10 1000" is 2 white, 3 black, 3 white; "00110101 000101" is 8 black.
    const struct {
        const char* what;
        // A negative k means two-dimensional rows throughout, and a positive one mixes both kinds,
        // with a tag bit after the EOL: E1 starts a one-dimensional row, E0 one coded against the
        // row above.
        FaxParams params;
        const char *bits, *rows;
    } cases[] = {
        {"plain rows", {}, "0111 10 1000  00110101 000101", "38ff"},
        {"leading rubbish, fill and RTC", {.endOfLine = true}, "11 0000 E 0111 10 1000 000 EEEEEE 10011", "38"},
        {"no EOL where one is promised", {.endOfLine = true}, "0111 10 1000", ""},
        {"a row cut short by an EOL", {}, "0111 10 E 00110101 000101", "38ff"},
        {"aligned rows", {.encodedByteAlign = true}, "0111 10 1000 000000 10011", "3800"},
        {"aligned EOLs", {.encodedByteAlign = true}, "0000 E 0111 10 1000 00 E 10011", "3800"},
        {"a change at column 0 above", {.k = 2}, "E1 00110101 000101 E0 1 1", "ffff"},
        {"pass and vertical modes", {.k = -1}, "001 0111 10 1  011 010 1  0001 1 EE 1", "381000"},
        {"a vertical step beyond the row", {.k = -1}, "0000011 1", "0000"},
        {"the Rows limit", {.k = -1, .rows = 2, .endOfBlock = false}, "1 1 1 1", "0000"},
        {"a coding error", {.k = -1}, "001 0111 10 0000001111 1 1", "38"},
        {"a damaged row between EOLs", {}, "E 0111 10 1000 E 0111 00000000 11 E 10011 EEEEEE", "383800"},
        {"a damaged row without EOLs", {}, "0111 10 1000 0111 00000000 11 E 10011", "3800"},
    };
    // The binding is a copy, so the common settings can be filled in without changing the table.
    for (auto [what, params, bits, rows] : cases) {
        params.columns = 8;
        params.blackIs1 = true;
        EXPECT_EQ(drain(QUFilterOpenCCITTFaxDecode(sourceOf(fromBits(bits)), params)), fromHex(rows)) << what;
    }
    EXPECT_EQ(QUFilterOpenCCITTFaxDecode(sourceOf(""), {.columns = INT32_MAX}), nullptr);
}

TEST(Fax, RoundTripsAndLeavesWhatFollowsItsData) {
    const std::string image =
        randomBytes(4000, 2) + std::string(2000, 0) + std::string(2000, '\xFF') + randomBytes(4000);
    for (const size_t blockSize : {1, 3, 1000}) {
        const FaxParams params{.k = -1, .columns = 8000, .blackIs1 = blockSize == 3};
        const StreamPtr source =
            sourceOf(drain(QUFilterOpenCCITTFaxEncode(sourceOf(image), params)) + " EI", blockSize);
        // The decoder only borrows the source, which has to stand right behind the fax data
        // afterwards for the next check.
        EXPECT_TRUE(drain(QUFilterOpenCCITTFaxDecode(borrow(*source), params, true)) == image);
        EXPECT_EQ(drain(source), " EI");
    }
}

std::string gradient(int width, int height, int components) {
    std::string pixels;
    // The value is column + row + 20 * component, cut to eight bits. In the image of 600 by 3001
    // it passes 255 and starts again at 0.
    for (int i = 0; i < width * height * components; ++i)
        pixels += char(i / components % width + i / components / width + 20 * (i % components));
    return pixels;
}

int largestDifference(std::string_view a, std::string_view b) {
    // Two bytes differ by 255 at most, so 256 makes unequal sizes fail whatever tolerance a test
    // allows.
    int largest = a.size() == b.size() ? 0 : 256;
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        largest = std::max(largest, std::abs(uint8_t(a[i]) - uint8_t(b[i])));
    return largest;
}

std::string jpegOf(int components) {
    return drain(QUFilterOpenDCTEncode(sourceOf(gradient(100, 80, components)), {100, 80, components, 90}));
}

TEST(Dct, RoundTripsAndLeavesWhatFollowsItsData) {
    for (const int components : {1, 3, 4}) {
        const StreamPtr source = sourceOf(jpegOf(components) + " EI", 9);
        EXPECT_LE(largestDifference(drain(QUFilterOpenDCTDecode(borrow(*source), {.exactRead = true})),
                                    gradient(100, 80, components)),
                  4);
        EXPECT_EQ(drain(source), " EI");
    }
}

TEST(Dct, HonoursItsParameters) {
    const std::string jpeg = jpegOf(3);
    const auto decoded = [&](const DctDecodeParams& params) {
        return drain(QUFilterOpenDCTDecode(sourceOf(jpeg), params));
    };
    int32_t quarter = 4, third = 3;
    EXPECT_EQ(decoded({.scale = &quarter}).size(), 25u * 20 * 3);
    // The limit keeps 50 of the 80 rows. A scale of 3 is not applied: the 100 columns remain, and
    // the decoder writes 1 back through the pointer.
    EXPECT_EQ(decoded({.rowLimit = 50, .scale = &third}).size(), 100u * 50 * 3);
    EXPECT_EQ(third, 1);
    // Y is 0.587 * 20 + 0.114 * 40 = 16.3, Cb is 128 + 0.564 * (40 - 16.3) = 141.4 and Cr is 128 -
    // 0.713 * 16.3 = 116.4.
    EXPECT_LE(largestDifference(decoded({.colorTransform = false}).substr(0, 3), "\x10\x8D\x74"),
              3);  // YCbCr of 0, 20, 40
    EXPECT_EQ(jpegQualityNamed("80"), 70);
}

TEST(Dct, SurvivesFailures) {
    const std::string jpeg = jpegOf(1);
    EXPECT_EQ(drain(QUFilterOpenDCTDecode(sourceOf(jpeg.substr(0, jpeg.size() - 100)))).size(), 100u * 80);
    EXPECT_EQ(QUFilterOpenDCTDecode(sourceOf("")), nullptr);
    EXPECT_RAISES(error::Internal, drain(QUFilterOpenDCTEncode(sourceOf("too short"), {100, 80, 1})));
    // The decoder already reads while it is being opened, so the source's error must come out of
    // that call as it is, not as a null result.
    const auto failing = [](char*, int32_t, void*) -> int32_t { fail(error::FileTimeout); };
    EXPECT_RAISES(error::FileTimeout, QUFilterOpenDCTDecode(StreamPtr(QUProcStmRdOpen(failing, nullptr))));
}

TEST(Jpx, RoundTripsAtEveryDepth) {
    const std::string pixels = gradient(20, 20, 3);
    const StreamPtr stage = QUFilterOpenJPXDecode(QUFilterOpenJPXEncode(sourceOf(pixels), 20, 20, 3, 0), 8);
    EXPECT_EQ(QUStmJpxGetNumChannels(stage.get()), 3);
    EXPECT_LE(largestDifference(drain(stage), pixels), 3);

    const auto atDepth = [](int depth) {
        return drain(
            QUFilterOpenJPXDecode(QUFilterOpenJPXEncode(sourceOf(fromHex("18c8f8e82898")), 3, 2, 1, 0), depth));
    };
    EXPECT_EQ(atDepth(16), fromHex("1818c8c8f8f8e8e828289898"));
    // Each row starts on a new byte: the nibbles 1, c, f are filled up with a zero, as are e, 2,
    // 9. At depth 1 the same rows are the bits 011 and 101, hence 60 and a0.
    EXPECT_EQ(atDepth(4), fromHex("1cf0e290"));
    EXPECT_EQ(atDepth(1), fromHex("60a0"));
    EXPECT_EQ(atDepth(12), "(no stream)");
}

/// The colour box of sRGB's primaries without its gamma.
std::string linearProfileBox() {
    const Owned<cmsHPROFILE, cmsCloseProfile> profile(cmsCreate_sRGBProfile());
    const Owned<cmsToneCurve*, cmsFreeToneCurve> linear(cmsBuildGamma(nullptr, 1));
    // Straight lines replace all three curves, so the expected colours only come out if the
    // decoder uses the embedded profile; taken as plain sRGB, the samples would not change.
    for (const auto tag : {cmsSigRedTRCTag, cmsSigGreenTRCTag, cmsSigBlueTRCTag})
        cmsWriteTag(profile.get(), tag, linear.get());
    std::string bytes(4096, 0);
    auto size = cmsUInt32Number(bytes.size());
    cmsSaveProfileToMem(profile.get(), bytes.data(), &size);
    return box("colr", fromHex("020000") + bytes.substr(0, size));
}

// In sYCC, 4c 55 ff is 76, 85, 255, so red is 76 + 1.402 * 127 = 254 while green and blue end near
// 0. In CMYK, black 80 dims a channel without ink to 7f. In the linear profile 37 is 0.216 of full
// light, which sRGB writes as 80.
TEST(Jpx, ConvertsEveryColourSpaceToRgb) {
    const struct {
        const char *what, *pixels;
        std::string boxes;
        const char* rgb;
    } cases[] = {
        {"sYCC", "4c55ff808080", colourBox(Sycc), "ff0000808080"},
        {"CMYK", "ff00000000ff0080", colourBox(Cmyk), "00ffff7f007f"},
        {"a profile", "373737ff8000", linearProfileBox(), "808080ffbc00"},
    };
    for (const auto& [what, pixels, boxes, rgb] : cases) {
        // The source is a temporary that is gone after this statement, so the decoder must have
        // taken all it needs from it before the drain below.
        const auto decoder = QUJpxDecoderOpen(*sourceOf(jp2Of(fromHex(pixels), boxes)), {.convertColour = true});
        ASSERT_TRUE(decoder) << what;
        EXPECT_EQ(decoder->numChannels(), 3u) << what;
        EXPECT_LE(largestDifference(drain(*decoder), fromHex(rgb)), 3) << what;
    }
}

TEST(Jpx, DeliversOpacityOnlyWhenAsked) {
    // Two entries of channel, type and association: channel 0 is the first colour, channel 1 is
    // opacity for the whole image. The loop's second turn leaves the box out and expects the same
    // results.
    const std::string secondIsOpacity = box("cdef", fromHex("0002000000000001000100010000"));
    for (const std::string& meaning : {secondIsOpacity, std::string()}) {
        const std::string file = jp2Of(fromHex("30ff5080"), colourBox(Grey) + meaning);
        EXPECT_EQ(drain(QUJpxDecoderOpen(*sourceOf(file), {.convertColour = true})), fromHex("3050"));
        EXPECT_EQ(drain(QUJpxDecoderOpen(*sourceOf(file), {.alpha = true, .convertColour = true})),
                  fromHex("30ff5080"));
        EXPECT_EQ(drain(QUJpxDecoderOpen(*sourceOf(file))), fromHex("30ff5080"));
        EXPECT_EQ(drain(QUJpxDecoderOpen(*sourceOf(file), {.bilevel = true})), fromHex("40"));
    }
    const std::string sycc = jp2Of(fromHex("4c55ff70808080a0"), colourBox(Sycc));
    const std::string pixels = drain(QUJpxDecoderOpen(*sourceOf(sycc), {.alpha = true, .convertColour = true}));
    EXPECT_LE(largestDifference(pixels, fromHex("ff000070808080a0")), 3);
}

TEST(Jpx, AppliesAPaletteOnlyWhenConvertingAndOutlivesBadBoxes) {
    const std::string palette = colourBox(Srgb) + box("pclr", fromHex("000203070707102030405060")) +
                                box("cmap", fromHex("000001000000010100000102"));
    const std::string file = jp2Of(fromHex("00ff"), palette);
    // Index ff lies beyond the two palette entries and takes the last, 405060.
    EXPECT_EQ(drain(QUJpxDecoderOpen(*sourceOf(file), {.convertColour = true})), fromHex("102030405060"));
    EXPECT_EQ(drain(QUJpxDecoderOpen(*sourceOf(file))), fromHex("00ff"));
    EXPECT_EQ(drain(QUJpxDecoderOpen(*sourceOf("rubbish" + file))), fromHex("00ff"));
    EXPECT_EQ(QUJpxDecoderOpen(*sourceOf("rubbish")), nullptr);
    // Halving the resolution would average indices.
    const std::string rows = jp2Of(fromHex("00ff00ff"), palette, 2);
    EXPECT_EQ(QUJpxDecoderOpen(*sourceOf(rows), {.convertColour = true, .halvings = 1})->width(), 2u);
    EXPECT_EQ(QUJpxDecoderOpen(*sourceOf(rows), {.halvings = 1})->width(), 1u);
}

TEST(Jpx, HalvesTheResolutionAsOftenAsTheDataAllow) {
    const std::string file = drain(QUFilterOpenJPXEncode(sourceOf(gradient(40, 20, 3)), 40, 20, 3, 0));
    const auto whole = QUJpxDecoderOpen(*sourceOf(file)), quarter = QUJpxDecoderOpen(*sourceOf(file), {.halvings = 2});
    EXPECT_EQ(quarter->width(), 10);
    EXPECT_EQ(quarter->height(), 5);
    EXPECT_LT(QUJpxDecoderOpen(*sourceOf(file), {.halvings = 16})->width(), 10);
    const std::string samples = drain(*whole), fewer = drain(*quarter);
    // A row has 30 bytes in the quarter and 120 in the whole image, of which every fourth row and
    // column is compared. Byte 34 is row 1, column 1, component 1, and its partner is 480 + 12 + 1
    // = 493.
    for (size_t i = 0; i < fewer.size(); ++i)
        EXPECT_NEAR(uint8_t(fewer[i]), uint8_t(samples[i / 30 * 480 + i % 30 / 3 * 12 + i % 3]), 40);
}

TEST(Jpx, RefusesHeadersThatAskForTooMuch) {
    const std::string sound = drain(QUFilterOpenJPXEncode(sourceOf(gradient(20, 20, 3)), 20, 20, 3, 0));
    const size_t size = sound.find("\xFF\x51"), style = sound.find("\xFF\x52"), part = sound.find("\xFF\x90");
    const auto withSides = [&](uint32_t image, uint32_t tile) {
        std::string vast = sound;
        // Image sides lie 6 bytes and tile sides 22 bytes behind the SIZ marker. The replacement
        // has the same length, so the other offsets stay valid.
        vast.replace(size + 6, 8, fromHex(formatted("%08x%08x", image, image)));
        vast.replace(size + 22, 8, fromHex(formatted("%08x%08x", tile, tile)));
        return vast;
    };
    std::string layered = withSides(8000, 64);
    layered.replace(style + 6, 2, "\xFF\xFF");
    // Only its one tile has blocks of four by four samples.
    std::string smallBlocks = withSides(4000, 4000), styleOfTile = sound.substr(style, 14);
    // These bytes hold the exponents of the block's sides less two, so 0 means 4 samples, and a
    // tile of 4000 by 4000 gets about a million blocks for each component.
    styleOfTile.replace(10, 2, 2, '\0');
    // The tile part grows by the segment inserted below, which would make its stated length wrong;
    // 0 lets it reach to the end of the codestream.
    smallBlocks.replace(part + 6, 4, fromHex("00000000"));
    smallBlocks.insert(part + 12, styleOfTile);

    for (const std::string& file : {withSides(16000, 16000), withSides(8000, 16), layered, smallBlocks}) {
        const SmallBounds bounds({.milliseconds = 5000});
        EXPECT_RAISES(error::TooComplex, boundThisCall(); QUJpxDecoderOpen(*sourceOf(file)));
    }
}

TEST(Jpx, DecodesInBandsWhatIsTooLargeAtOnce) {
    const std::string large = drain(QUFilterOpenJPXEncode(sourceOf(gradient(600, 3001, 1)), 600, 3001, 1, 0));
    for (const int halvings : {0, 1}) {
        const auto decoded = [&] { return drain(QUJpxDecoderOpen(*sourceOf(large), {.halvings = halvings})); };
        const std::string whole = decoded();
        // The multiplication comes before the shift, so one halving, which leaves a quarter of the
        // samples, gets 1250000 bytes. The result to compare with is decoded before this limit
        // exists.
        const SmallBounds bounds({.bytes = 5'000'000 >> 2 * halvings});
        EXPECT_TRUE(decoded() == whole) << halvings;
    }
}

TEST(Jpx, EncodingFailuresRaise) {
    EXPECT_RAISES(error::BadParameter, QUFilterOpenJPXEncode(sourceOf("abcd"), 1, 1, 4, 0));
    EXPECT_RAISES(error::Internal, QUFilterOpenJPXEncode(sourceOf("abcd"), 5, 5, 1, 0));
}

}  // namespace
}  // namespace nimbrel::test
