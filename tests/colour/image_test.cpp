/*
 * Draws small PDF images through the image sampler and compares the colours and opacities of the
 * device pixels. A target describes the device, its matrix and its options; beginning an image
 * yields a state, and asking that state for data makes one band after another ready to be sampled
 * along its spans. The fixture gathers those bands in a picture that also counts how often a pixel
 * was painted. The tests cover unpacking, scaling, masks, mattes, compressed data, reuse between
 * drawings and faulty input.
 */
#include "colour/images/image.h"

#include <nimbrel/xobjects.h>

#include <numbers>

#include "colour_fixture.h"
#include "common/sample_data.h"
#include "filters/dct.h"
#include "filters/flate.h"
#include "filters/jpx.h"

namespace nimbrel::test {
namespace {

// Samples are bytes from 0 to 255, so -1 cannot be mistaken for one.
constexpr int unpainted = -1;

/// What the samplers give for every pixel of a device whose rows run as the image's do.
struct Picture {
    // Holds all components of a pixel side by side, so its index is the pixel's times the
    // component count; the other two lists have one entry to a pixel.
    Levels colors;
    Levels opacities;
    Levels timesPainted;
};

class Image : public testing::Test {
protected:
    QCColorContext context;
    // Gray unless a test replaces it, so most expected colours have one level to a pixel.
    ImageTarget target{.colorContext = &context, .colorSpace = &context.grayRec};

    // Fills the device with the image. The negative height turns the unit square over: its top
    // edge, y = 1, lands on device row 0, where the first image row belongs. Tests that set a
    // matrix of their own must do so afterwards.
    void placeOn(int width, int height) {
        target.deviceWidth = width;
        target.deviceHeight = height;
        target.ctm = {float(width), 0, 0, float(-height), 0, float(height)};
    }

    Picture blank(int components) const {
        const size_t pixels = target.deviceWidth * target.deviceHeight;
        return {Levels(pixels * components, unpainted), Levels(pixels, unpainted), Levels(pixels, 0)};
    }

    // Copies the spans of the current band into the picture. It has to run before the next band is
    // asked for, as the state describes one band at a time.
    void paintBand(const YRipImageState& state, Picture& picture) const {
        for (const YRipSpan& span : state.spans.spans) {
            const size_t first = span.y * target.deviceWidth + span.xStart;
            // The end of a span is exclusive. Opacities start at 255 and stay so unless the state
            // says that its mask hides something.
            Bytes opacities(span.xEnd - span.xStart, 255);
            Bytes colors(opacities.size() * state.outComps);
            YRipImageSampleRow(state, colors.data(), span.xStart, span.xEnd, span.y);
            if (state.maskHidesPixels())
                YRipImageSampleMaskRow(state, opacities.data(), span.xStart, span.xEnd, span.y);
            std::ranges::copy(colors, &picture.colors[first * state.outComps]);
            std::ranges::copy(opacities, &picture.opacities[first]);
            for (size_t pixel = 0; pixel < opacities.size(); ++pixel) ++picture.timesPainted[first + pixel];
        }
    }

    Picture draw(QabObj image) {
        Picture picture = blank(QCColorSpaceGetNumComps(target.colorSpace));
        // An image that is refused yields no state, and the picture stays blank, which is how the
        // tests recognise a refusal.
        if (const auto state = YRipImageBegin(target, image))
            while (YRipImageData(*state)) paintBand(*state, picture);
        return picture;
    }

    // The temporary document lives until the whole expression ends, and so outlasts the drawing.
    Picture draw(const Objects& objects) { return draw(TestPdf(objects).obj(1)); }

    static std::string gray(int width, int height, std::string_view data, std::string_view entries = "") {
        return stream(formatted("/Width %d/Height %d/ColorSpace/DeviceGray/BitsPerComponent 8", width, height) +
                          std::string(entries),
                      data);
    }
};

TEST_F(Image, UnpacksEveryDepthAndAppliesDecode) {
    const std::string indexed = "/ColorSpace[/Indexed/G 2<0A141E>]";
    // Short samples are spread over 0 to 255, so two bits give steps of 85. Of 16 bits the high
    // byte counts. A decode of 0 to 2 doubles 50 to 100 and clips 128 to 255. Palette indices are
    // decoded as indices: with 3 to 0, sample 0 asks for entry 3 and gets the last one, 30. For an
    // image mask the colours hold coverage, and a 0 bit paints.
    const struct {
        std::string entries, data;
        Levels expected;
    } cases[] = {
        {"/ColorSpace/G/BitsPerComponent 1", bytes({0b10010000}), {255, 0, 0, 255}},
        {"/ColorSpace/G/BitsPerComponent 2", bytes({0b00011011}), {0, 85, 170, 255}},
        {"/ColorSpace/G/BitsPerComponent 4/Decode[1 0]", bytes({0x0F, 0x1E}), {255, 0, 238, 17}},
        {"/ColorSpace/G/BitsPerComponent 8/Decode[0 2]", bytes({0, 50, 128, 255}), {0, 100, 255, 255}},
        {"/ColorSpace/G/BitsPerComponent 16", bytes({1, 9, 2, 9, 3, 9, 4, 9}), {1, 2, 3, 4}},
        {"/ColorSpace/RGB/BitsPerComponent 1", bytes({0b11110001, 0b00010000}), {255, 75, 149, 29}},
        {indexed + "/BitsPerComponent 1/Decode[1 0]", bytes({0b10010000}), {10, 20, 20, 10}},
        {indexed + "/BitsPerComponent 2/Decode[3 0]", bytes({0b00011011}), {30, 30, 20, 10}},
        {indexed + "/BitsPerComponent 8", bytes({0, 1, 2, 200}), {10, 20, 30, 30}},
        {"/ImageMask true", bytes({0b10010000}), {0, 255, 255, 0}},
        {"/ImageMask true/Decode[1 0]", bytes({0b10010000}), {255, 0, 0, 255}},
    };
    placeOn(4, 1);
    for (const auto& [entries, data, expected] : cases)
        EXPECT_EQ(draw({stream("/Width 4/Height 1" + entries, data)}).colors, expected) << entries;
}

TEST_F(Image, DataThatFitNOverruleTheProfile) {
    const auto image = [](int profile, std::string_view data) {
        return stream(formatted("/Width 2/Height 1/BitsPerComponent 8/ColorSpace[/ICCBased %d 0 R]", profile), data);
    };
    // Two pixels of four inks each: no ink, which is white, and full first and last inks, which is
    // black.
    const std::string inks = bytes({0, 0, 0, 0, 255, 0, 0, 255});
    const TestPdf pdf{image(4, bytes({7, 9})), image(4, inks), image(5, inks),
                      stream("/N 1", readFile(resourceFolder() + "/table/cmyk.dat")),
                      stream("/N 4", profileBytes(cmsCreate_sRGBProfile()))};
    placeOn(2, 1);
    // Object 4 claims one component but holds a CMYK profile. Two bytes for two pixels fit the
    // claim, so they are gray levels; the eight bytes of the second image fit the profile. In the
    // third, eight bytes fit the claimed four components and not the RGB profile.
    EXPECT_EQ(draw(pdf.obj(1)).colors, (Levels{7, 9}));
    EXPECT_EQ(draw(pdf.obj(2)).colors, (Levels{255, 0}));
    EXPECT_EQ(draw(pdf.obj(3)).colors, (Levels{255, 0}));
}

TEST_F(Image, ReducesByAveragingOrPicking) {
    const Objects image{gray(4, 2, bytes({0, 100, 255, 255, 50, 51, 255, 255}))};
    placeOn(2, 1);
    // The left pixel takes in 0, 100, 50 and 51, whose mean of 50.25 becomes 50. In the mask
    // below, one hidden and one painted sample give 128. Without smoothing, the left pixel is the
    // sample 0 at its corner.
    EXPECT_EQ(draw(image).colors, (Levels{50, 255}));
    EXPECT_EQ(draw({stream("/Width 4/Height 1/ImageMask true", bytes({0b10000000}))}).colors, (Levels{128, 255}));
    target.smooth = false;
    EXPECT_EQ(draw(image).colors, (Levels{0, 255}));
}

TEST_F(Image, AReductionKeepsSpecksAtTheEndsOfPlainStretches) {
    std::string samples(132, char(200));
    // Two samples go to a pixel. Sample 32 is the first of its pair and 95 the last of its own, so
    // pixels 16 and 47 become (0 + 200) / 2 = 100. A shortcut over equal samples that is off by
    // one at either end would lose them.
    samples[32] = samples[95] = 0;
    Levels expected(66, 200);
    expected[16] = expected[47] = 100;
    placeOn(66, 1);
    EXPECT_EQ(draw({gray(132, 1, samples)}).colors, expected);
}

TEST_F(Image, ReducesBitsAsItDoesTheSameSamplesInBytes) {
    constexpr int width = 24, height = 1100;  // more rows to a pixel than a byte can count
    std::string bits, samples;
    for (int index = 0; index < width / 8 * height; ++index) {
        // The fixed pattern 0x90 keeps two bits set in each byte, while the rest varies with the
        // index.
        bits += char(index * index / 7 | 0x90);
        for (int bit = 7; bit >= 0; --bit) samples += char(bits.back() >> bit & 1 ? 255 : 0);
    }
    const std::string bilevel =
        stream(formatted("/Width %d/Height %d/BitsPerComponent 1/ColorSpace/DeviceGray", width, height), bits);
    placeOn(8, 2);
    // Two samples across and 550 rows go to a pixel. The start at -3.5 puts the samples half a
    // pixel off the grid and cuts the image at both sides.
    target.ctm = {12, 0, 0, 2, -3.5F, 0};
    EXPECT_EQ(draw({bilevel}).colors, draw({gray(width, height, samples)}).colors);
}

TEST_F(Image, MagnifiesWithSoftEdgesOrInterpolation) {
    placeOn(8, 1);
    // Four pixels go to a sample. Without interpolation, mixing happens just in the pixel before
    // the edge: its centre lies 3.5 / 4 = 0.875 of the way, giving 175.
    EXPECT_EQ(draw({gray(2, 1, bytes({0, 200}))}).colors, (Levels{0, 0, 0, 175, 200, 200, 200, 200}));
    // Interpolation runs over the whole sample: pixel 1 lies 1.5 / 4 = 0.375 of the way from 0 to
    // 200, giving 75. The last sample has no neighbour to mix with and stays flat.
    EXPECT_EQ(draw({gray(2, 1, bytes({0, 200}), "/Interpolate true")}).colors,
              (Levels{25, 75, 125, 175, 200, 200, 200, 200}));
    // What a mask hides stays out of the mixture.
    EXPECT_EQ(draw({gray(2, 1, bytes({0, 200}), "/Interpolate true/Mask[200 200]")}).colors, Levels(8, 0));
    EXPECT_EQ(draw({gray(2, 1, bytes({0, 200}), "/SMask 2 0 R"), gray(4, 1, bytes({255, 255, 0, 0}))}).colors,
              Levels(8, 0));
    // Here a part of the second sample is visible, so it does take part in the mixture, unlike in
    // the case before.
    EXPECT_EQ(draw({gray(2, 1, bytes({0, 200}), "/SMask 2 0 R"), gray(4, 1, bytes({255, 255, 0, 255}))}).colors,
              (Levels{0, 0, 0, 175, 200, 200, 200, 200}));
    target.smooth = false;
    EXPECT_EQ(draw({gray(2, 1, bytes({0, 200}))}).colors, (Levels{0, 0, 0, 0, 200, 200, 200, 200}));
}

TEST_F(Image, AReducedMaskStaysInStepWithItsColours) {
    const std::string edge = bytes({0, 0, 0, 0, 255, 255, 255, 255});
    placeOn(4, 1);
    const Picture picture =
        draw({gray(8, 1, edge, "/Interpolate true/SMask 2 0 R"), gray(8, 1, edge, "/Interpolate true")});
    // Pixel 1 covers samples 2 and 3, both 0, while the edge lies at sample 4. Were the mask to
    // run ahead of the colours, this pixel would show up as a dark fringe.
    EXPECT_EQ(picture.colors[1], 0);
    EXPECT_LT(picture.opacities[1], 32);
}

TEST_F(Image, AMaskIsMixedAsTheColoursOfATurnedImageAre) {
    // Ten rows of 90, four of 250 and ten of 90 fill the 24 rows.
    const std::string edge(240, char(90)), samples = edge + std::string(96, char(250)) + edge;
    placeOn(20, 20);
    target.ctm = {9, 4, -4, 9, 8, 4};
    const Picture picture = draw({gray(24, 24, samples, "/SMask 2 0 R"), gray(24, 24, samples)});
    // Image and mask have the same samples, so colours and opacities can differ only through the
    // way they are mixed.
    EXPECT_EQ(picture.colors, picture.opacities);
    EXPECT_GT(std::ranges::max(picture.opacities), 200);
}

TEST_F(Image, BandsCoverATurnedImageExactlyOnce) {
    constexpr int samples = 150;
    std::string data;
    // A sample holds its own row number, so a colour tells which row was read.
    for (int index = 0; index < samples * samples; ++index) data += char(index / samples);
    const TestPdf pdf{gray(samples, samples, data)};

    placeOn(160, 160);
    for (const double degrees : {0.0, 0.0001, 0.7, 30.0, 90.0, 180.0, 269.5}) {
        const double x = 100 * std::cos(degrees * std::numbers::pi / 180);
        const double y = 100 * std::sin(degrees * std::numbers::pi / 180);
        // The offsets put the middle of a square of side 100 at 80.5, 80.5 whatever the angle.
        target.ctm = {float(x), float(y), float(-y), float(x), float(80.5 - (x - y) / 2), float(80.5 - (x + y) / 2)};
        const Affine toUnit = *Affine::from(target.ctm).inverse();
        const Picture picture = draw(pdf.obj(1));
        for (int pixel = 0; pixel < 160 * 160; ++pixel) {
            const FloatPoint unit = toUnit.map(FloatPoint{pixel % 160 + 0.5, pixel / 160 + 0.5});
            // Distance beyond the nearest side in units of the image, negative inside. One device
            // pixel is 0.01 here, so the next line leaves undecided the pixels up to one pixel
            // outside.
            const double outside = std::max(std::abs(unit.x - 0.5), std::abs(unit.y - 0.5)) - 0.5;
            if (outside > -0.0001 && outside < 0.01) continue;
            // The comparison yields 1 or 0, so a pixel painted by two bands fails just as a gap
            // does.
            ASSERT_EQ(picture.timesPainted[pixel], outside < 0) << degrees << " " << pixel;
            if (outside > 0) continue;
            // Row 0 lies at the top, y = 1, hence the reversal.
            ASSERT_NEAR(picture.colors[pixel], (1 - unit.y) * samples, 2) << degrees;
        }
    }
}

TEST_F(Image, ReadsOnlyWhatTheClipShows) {
    placeOn(3, 3);
    const YRipSpanList clip = spansOfRect(YRipIRect::at(1, 1, 2, 1));
    target.clip = &clip;
    // The data lack the third row, which the clip hides. The clip shows two pixels of the second
    // row, samples 5 and 6.
    EXPECT_EQ(draw({gray(3, 3, bytes({1, 2, 3, 4, 5, 6}))}).colors, (Levels{-1, -1, -1, -1, 5, 6, -1, -1, -1}));
}

TEST_F(Image, AThinImageStaysVisible) {
    placeOn(4, 50);
    // The image covers x from 1.6 to 1.9, which misses the centre of pixel 1 at 1.5, and yet that
    // pixel must be painted.
    target.ctm = {0.3f, 0, 0, 50, 1.6f, 0};
    EXPECT_EQ(draw({gray(1, 50, std::string(50, 7))}).colors[25 * 4 + 1], 7);
}

TEST_F(Image, ShortDataEndTheImage) {
    placeOn(1, 100);
    const auto rowsPainted = [&](int rows) {
        return std::ranges::count(draw({gray(1, 100, std::string(rows, 7))}).colors, 7);
    };
    // One missing row out of 100 is still painted with the level 7. With 30 or 36 rows missing,
    // painting stops where the data do.
    EXPECT_EQ(rowsPainted(99), 100);
    EXPECT_EQ(rowsPainted(70), 70);
    EXPECT_EQ(rowsPainted(64), 64);
    EXPECT_EQ(rowsPainted(0), 0);
}

TEST_F(Image, MasksGiveOpacities) {
    const std::string size = "/Width 5/Height 1";
    const std::string samples = bytes({0, 10, 11, 200, 255});
    // A colour key hides both of its ends: 5 to 11 takes out 10 and 11. In a stencil mask a 1 bit
    // hides, but in a mask that is an ordinary gray image it shows. A soft mask wins over a colour
    // key, and its single 255 spreads to its neighbours. A soft mask that cannot be decoded leaves
    // the image opaque.
    const struct {
        Objects objects;
        Levels expected;
    } cases[] = {
        {{gray(5, 1, samples, "/Mask[5 11]")}, {255, 0, 0, 255, 255}},
        {{stream(size + "/ColorSpace/G/BitsPerComponent 16/Mask[256 600]", bytes({0, 0, 1, 0, 2, 0, 3, 0, 4, 0}))},
         {255, 0, 0, 255, 255}},
        {{gray(5, 1, samples, "/Mask 2 0 R"), stream(size + "/ImageMask true", bytes({0b10100000}))},
         {0, 255, 0, 255, 255}},
        {{gray(5, 1, samples, "/Mask 2 0 R"), stream("/Width 1/Height 1/ImageMask true/Decode[1 0]", bytes({0}))},
         {0, 0, 0, 0, 0}},
        {{gray(5, 1, samples, "/Mask 2 0 R"), stream(size + "/ColorSpace/G/BitsPerComponent 1", bytes({0b10100000}))},
         {255, 0, 255, 0, 0}},
        {{gray(5, 1, samples, "/SMask 2 0 R/Mask[0 255]"), gray(5, 1, bytes({0, 0, 255, 0, 0}))}, {0, 31, 195, 24, 0}},
        {{gray(5, 1, samples, "/SMask 2 0 R"), gray(1, 1, bytes({255}), "/Decode[1 0]")}, {0, 0, 0, 0, 0}},
        {{gray(5, 1, samples, "/SMask 2 0 R"), gray(1, 1, bytes({0}), "/Filter/Unknown")}, {255, 255, 255, 255, 255}},
    };
    placeOn(5, 1);
    for (const auto& [objects, expected] : cases) EXPECT_EQ(draw(objects).opacities, expected) << objects[0];
}

TEST_F(Image, LooksTheSameWhenRepeated) {
    ImageSlots slots;
    // The slots outlive a single drawing, so the second and third rounds can be served from what
    // the first one left.
    target.slots = &slots;
    const TestPdf pdf{gray(2, 1, bytes({200, 9}), "/SMask 2 0 R"),
                      gray(2, 1, bytes({128, 0}), "/Matte[1]"),
                      gray(2, 1, bytes({1, 2}), "/SMask 4 0 R"),
                      stream("/Width 2/Height 1/BitsPerComponent 1", bytes({0b10000000})),
                      gray(2, 1, bytes({5})),
                      gray(5, 1, std::string(5, 7), "/SMask 7 0 R"),
                      gray(5, 1, bytes({0, 0, 255, 0, 0}))};
    // Object 1 undoes a white matte: 200 at opacity 128 gives 255 - 55 * 255 / 128, within a level
    // of 146. At opacity 0 there is nothing to divide by, and the colour is that of the matte.
    // Object 5 lacks its second byte, which counts as 0.
    const std::tuple<int, Levels, Levels> cases[] = {
        {1, {146, 255}, {128, 0}}, {3, {1, 2}, {255, 0}}, {5, {5, 0}, {255, 255}}};
    placeOn(2, 1);
    for (const auto& [object, colors, opacities] : cases) {
        for (int drawing = 0; drawing < 3; ++drawing) {
            const Picture picture = draw(pdf.obj(object));
            EXPECT_EQ(picture.colors, colors) << object;
            EXPECT_EQ(picture.opacities, opacities) << object;
        }
    }
    // A new size after the repeats: the mask levels 255 and 0 now share one pixel and average to
    // 127.
    placeOn(1, 1);
    EXPECT_EQ(draw(pdf.obj(3)).opacities, Levels{127});
    placeOn(5, 1);
    for (int drawing = 0; drawing < 3; ++drawing) EXPECT_EQ(draw(pdf.obj(6)).opacities, (Levels{0, 31, 195, 24, 0}));
}

TEST_F(Image, Jpeg2000DataOverruleTheDictionary) {
    const Bytes pixels = [] {
        Bytes rgb;
        for (int pixel = 0; pixel < 20 * 20; ++pixel) rgb.insert(rgb.end(), {200, 100, 50});
        return rgb;
    }();
    const std::string data(asText(QUJpxEncode(20, 20, false, 0, pixels)));
    const std::string packed(
        asText(QUFilterOpenFlateEncode(std::make_unique<MemoryStream>(asBytes(data)), 1)->readAll()));
    const auto centre = [&](const std::string& entries, bool isPacked = false) {
        const std::string filter = isPacked ? "[/FlateDecode/JPXDecode]" : "/JPXDecode";
        const Picture picture = draw({stream("/Width 7/Height 3/Filter" + filter + entries, isPacked ? packed : data)});
        // Entry 210 is row 10, column 10 of the 20 by 20 pixels, far from the edges.
        return Levels{picture.colors[210], picture.opacities[210]};
    };
    placeOn(20, 20);
    // The size of 7 by 3 in the dictionary gives way to that of the data. Taken as RGB, 200, 100,
    // 50 has a gray of about 124. With a gray colour space the first channel alone counts, and
    // with /SMaskInData 1 the 50 becomes the opacity.
    EXPECT_TRUE(near(centre(""), {124, 255}, 2));
    EXPECT_TRUE(near(centre("", /*isPacked=*/true), {124, 255}, 2));
    EXPECT_TRUE(near(centre("/ColorSpace/G"), {200, 255}, 2));
    EXPECT_TRUE(near(centre("/ColorSpace/G/SMaskInData 1"), {200, 50}, 2));
}

std::string jpegOf(const Bytes& pixels, const JpegImageParams& image) {
    return std::string(asText(QUFilterOpenDCTEncode(std::make_unique<MemoryStream>(pixels), image)->readAll()));
}

/// 16 by 16 gray samples, of which the left top quarter is white.
std::string quarterJpeg() {
    Bytes pixels(16 * 16);
    // JPEG works in blocks of 8 by 8, so the white quarter is one whole block and its edges stay
    // sharp.
    for (int y = 0; y < 8; ++y) std::fill_n(&pixels[16 * y], 8, 255);
    return jpegOf(pixels, {16, 16, 1});
}

std::string jpegImage(const std::string& entries, std::string_view data) {
    return stream(entries + "/BitsPerComponent 8/Filter/DCTDecode", data);
}

TEST_F(Image, JpegDataOverruleTheDictionary) {
    const std::pair<std::string, Levels> cases[] = {
        {"/Width 13/Height 9/ColorSpace/G", {255, 0, 0, 0}},
        {"/Width 16/Height 16/ColorSpace/RGB", {255, 0, 0, 0}},
        {"/Width 16/Height 40/ColorSpace/G", {255, 0, 0, 0}},
        {"/Width 16/Height 8/ColorSpace/G", {255, 0, 255, 0}},
    };
    placeOn(2, 2);
    // The data are 16 by 16 in one component. A wrong width, colour space or too large a height
    // changes nothing, but a height of 8 keeps the upper half, so white fills the left pixel of
    // both rows. The same data must behave alike as a soft mask, with more tolerance.
    for (const auto& [entries, expected] : cases) {
        const std::string image = jpegImage(entries, quarterJpeg());
        EXPECT_TRUE(near(draw({image}).colors, expected, 2)) << entries;
        EXPECT_TRUE(near(draw({gray(1, 1, "a", "/SMask 2 0 R"), image}).opacities, expected, 10)) << entries;
    }

    const std::string green = jpegOf({0, 255, 0}, {1, 1, 3});
    // RGB data under a gray colour space are converted, not cut to one channel: green gives about
    // 149, and the reversed decode about 105.
    EXPECT_TRUE(near(draw({jpegImage("/Width 1/Height 1/ColorSpace/G", green)}).colors, Levels(4, 149), 2));
    EXPECT_TRUE(near(draw({jpegImage("/Width 1/Height 1/ColorSpace/G/Decode[1 0]", green)}).colors, Levels(4, 105), 2));
    const std::string white = jpegOf({255, 255, 255}, {1, 1, 3});
    EXPECT_EQ(draw({jpegImage("/Width 1/Height 1/ColorSpace/G/Mask[250 255]", white)}).opacities, Levels(4, 0));
}

TEST_F(Image, ARepeatedJpegIsDecodedAsFinelyAsTheFirstTime) {
    ImageSlots slots;
    target.slots = &slots;
    Bytes noise(64 * 64);
    // The product stays below 65537 * 75, so it cannot overflow. Noise has detail at the finest
    // scale, which makes a change in how finely the data are decoded visible.
    std::ranges::generate(noise, [value = 1u]() mutable { return uint8_t((value = value * 75 % 65537) >> 3); });
    const TestPdf jpeg{jpegImage("/Width 64/Height 64/ColorSpace/DeviceGray", jpegOf(noise, {64, 64, 1}))};
    std::vector<Levels> drawings;
    // The drawing at 64 needs more detail than the one at 9 before it. The later drawings at 9
    // must not show that something finer, or something coarser, was kept in the meantime.
    for (const int side : {9, 64, 9, 9}) {
        placeOn(side, side);
        drawings.push_back(draw(jpeg.obj(1)).colors);
    }
    EXPECT_EQ(drawings[2], drawings[0]);
    EXPECT_EQ(drawings[3], drawings[0]);
}

TEST_F(Image, AMatteIsUndoneByTheFirstChannelOfAColourJpegMask) {
    Bytes opaqueThenHalf(16 * 3, 128);
    std::fill_n(opaqueThenHalf.begin(), 8 * 3, 255);
    const std::string mask = jpegImage("/Width 16/Height 1/ColorSpace/G/Matte[0]", jpegOf(opaqueThenHalf, {16, 1, 3}));
    placeOn(2, 1);
    // Undoing a black matte divides by the opacity: 100 stays 100 where the mask is 255, and
    // becomes 100 * 255 / 128 = 199 where it is 128.
    EXPECT_TRUE(near(draw({gray(16, 1, std::string(16, 100), "/SMask 2 0 R"), mask}).colors, {100, 199}, 3));

    const StreamPtr jpeg2000 = QUFilterOpenJPXEncode(std::make_unique<MemoryStream>(Bytes(16, 100)), 16, 1, 1, 0);
    const std::string image = stream("/Width 16/Height 1/ColorSpace/G/Filter/JPXDecode/SMask 2 0 R",
                                     std::string(asText(jpeg2000->readAll())));
    EXPECT_TRUE(near(draw({image, mask}).colors, {100, 199}, 3));
}

TEST_F(Image, AThinLineOnAMatteKeepsItsColourWhenReduced) {
    placeOn(1, 1);
    for (const auto& [matte, line] :
         {std::pair("/Matte[0]", bytes({0, 90, 0, 0})), {"/Matte[1]", bytes({255, 90, 255, 255})}})
        EXPECT_TRUE(
            near(draw({gray(4, 1, line, "/SMask 2 0 R"), gray(4, 1, bytes({0, 255, 0, 0}), matte)}).colors, {90}, 6))
            << matte;
}

TEST_F(Image, IndicesAreNotAveraged) {
    Bytes stripes(16 * 16);
    // An even width makes these upright stripes, index 255 in the even columns and 0 in the odd.
    for (size_t x = 0; x < stripes.size(); x += 2) stripes[x] = 255;
    // The colours between are unlike those at both ends.
    const std::string entries = "/Width 16/Height 16/BitsPerComponent 8/ColorSpace[/Indexed/DeviceGray 255<" +
                                repeated("0A", 64) + repeated("C8", 128) + repeated("0A", 64) + ">]";
    placeOn(4, 4);
    // Both stripe indices have colour 10, but their mean of about 127 would fall among the entries
    // of 200. The 64 equal entries at either end also absorb the small errors of lossy
    // compression.
    EXPECT_EQ(draw({stream(entries + "/Filter/DCTDecode", jpegOf(stripes, {16, 16, 1}))}).colors, Levels(16, 10));
    EXPECT_EQ(draw({stream(entries + "/Filter/JPXDecode", asText(QUJpxEncode(16, 16, true, 0, stripes)))}).colors,
              Levels(16, 10));
}

TEST_F(Image, AJpegWithAnOddStartIsStillDrawn) {
    const auto withHeight = [](std::string_view height) {
        std::string data = quarterJpeg();
        // After the two bytes of the frame marker come two of length and one of precision, so the
        // height starts at offset 5.
        return data.replace(data.find("\xFF\xC0") + 5, 2, height);
    };
    placeOn(2, 2);
    for (const std::string& data : {withHeight(bytes({0, 0})), withHeight(bytes({255, 255})), "\r\n " + quarterJpeg()})
        EXPECT_TRUE(near(draw({jpegImage("/Width 16/Height 16/ColorSpace/G", data)}).colors, {255, 0, 0, 0}, 2));
}

TEST_F(Image, InlineImagesAreReadyAtOnce) {
    const TestPdf pdf;
    const QDImageAttrs attrs{.width = 2,
                             .height = 1,
                             .bitsPerComponent = 16,
                             .hasDecode = true,
                             .decode = {0x10000, 0},
                             .colorSpace = pdf.parse("/G")};
    TransferTables halved;
    // Table 0 serves the single gray component.
    for (int value = 0; value < 256; ++value) halved[0][value] = value / 2;
    target.transfer = &halved;
    placeOn(2, 1);

    // The data are decoded already, so the state can be sampled without asking for a band. The
    // high bytes 55 and 255 are reversed to 200 and 0, and the transfer table halves them to 100
    // and 0.
    const auto state = YRipImageBeginDecoded(target, attrs, Bytes{55, 0, 255, 0});
    ASSERT_TRUE(state);
    Picture picture = blank(1);
    paintBand(*state, picture);
    EXPECT_EQ(picture.colors, (Levels{100, 0}));
    // There is no further band, so a loop over the data would end at once.
    EXPECT_FALSE(YRipImageData(*state));
}

TEST_F(Image, VectorDevicesGetAPalette) {
    // This replaces the whole target, so the size and matrix have to be set after it.
    target = {.colorContext = &context, .colorSpace = &context.rgbRec, .takesPalette = true, .mode = ImageMode::Vector};
    placeOn(4, 1);
    const TestPdf pdf{stream("/Width 4/Height 1/ColorSpace/G/BitsPerComponent 2", bytes({0b00011011}))};
    const auto state = YRipImageBegin(target, pdf.obj(1));
    ASSERT_TRUE(state && YRipImageData(*state));
    // Four pixels need two bytes, as two palette indices share a byte with the earlier pixel in
    // the upper half: 0, 1, 2, 3 becomes 0x01, 0x23. The palette holds the matching grays as RGB
    // triples.
    Bytes packed(2);
    YRipImageSampleRow(*state, packed.data(), 0, 4, 0);
    EXPECT_EQ(packed, (Bytes{0x01, 0x23}));
    EXPECT_EQ(state->devicePalette, (Bytes{0, 0, 0, 85, 85, 85, 170, 170, 170, 255, 255, 255}));
}

TEST_F(Image, FaultyImagesPaintNothing) {
    placeOn(2, 2);
    // Sizes that are zero, negative or far beyond the data, a missing colour space, three bits to
    // a sample and a colour key on a stencil mask must each leave the page untouched.
    for (const std::string& image :
         {gray(0, 1, "a"), gray(1, -1, "a"), gray(2000000000, 2000000000, "a"), gray(1, 2000000000, "a"),
          gray(1, 1, "a", "/Filter/JPXDecode"), stream("/Width 1/Height 1/BitsPerComponent 8", "a"),
          stream("/Width 1/Height 1/ColorSpace/G/BitsPerComponent 3", "a"),
          stream("/Width 1/Height 1/ImageMask true/Mask[0 0]", "a")})
        EXPECT_EQ(draw({image}).timesPainted, Levels(4, 0)) << image;

    // Sheared flat, all of this mask would be in view and be given memory.
    target.ctm = {30000, 0, 30000, 2, -30000, 0};
    const TestPdf sheared({gray(1, 1, "a", "/SMask 2 0 R"), gray(30000, 30000, "a")});
    // The mask would need 30000 * 30000 = 900 million samples, so the image is refused at the
    // start, before a band is asked for.
    EXPECT_FALSE(YRipImageBegin(target, sheared.obj(1)));
}

}  // namespace
}  // namespace nimbrel::test
