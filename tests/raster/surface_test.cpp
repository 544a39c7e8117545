/*
 * Checks how surfaces of different pixel formats store, blend, dither and read back pixels, and
 * that they stay inside their buffers. Most tests paint on a Canvas, which lays guard bytes around
 * the rows, and then compare raw bytes with literals or with a second canvas painted another way.
 * paintScene is the shared drawing that runs over all edges; RGB24 serves as the reference for the
 * other formats. Rectangles are given as left, top, right, bottom with y upwards, so the top is
 * the larger number.
 */
#include "raster/surfaces/surface.h"

#include <bit>
#include <cstring>
#include <functional>

#include "common/testing.h"
#include "raster/surfaces/window_device.h"

namespace nimbrel::test {
namespace {

constexpr int32_t width = 70;
constexpr int32_t height = 6;

using Bytes = std::vector<uint8_t>;

/// A surface over a buffer with guard bytes before, after and between its rows.
struct Canvas {
    // The widest format here takes 4 bytes a pixel, so even its rows are followed by 8 guard
    // bytes.
    static constexpr int32_t stride = 4 * width + 8;
    static constexpr uint8_t guard = 0xA5;

    using Creator = std::function<SurfacePtr(void*, int32_t, int32_t, int32_t)>;

    // The surface starts one stride into the buffer, which leaves a guard row before and after it.
    // It points into bytes, so that vector must not be resized while the surface is in use.
    Canvas(const Creator& create, int32_t bitsPerPixel) : rowBytes((width * bitsPerPixel + 7) / 8) {
        surface = create(bytes.data() + stride, width, height, stride);
        for (int32_t y = 0; y < height; ++y) std::fill_n(surface->row(y), rowBytes, 0);
    }

    bool guardsAreIntact() const {
        for (int32_t index = 0; index < std::ssize(bytes); ++index) {
            // Spare bits in the last byte of a row count as pixels: 70 one-bit pixels take 9 bytes
            // and leave 2 bits unchecked.
            const bool isPixel = index >= stride && index < (height + 1) * stride && index % stride < rowBytes;
            if (!isPixel && bytes[index] != guard) return false;
        }
        return true;
    }

    Bytes start(int32_t y, int32_t count) const { return {surface->row(y), surface->row(y) + count}; }

    int32_t rowBytes;
    Bytes bytes = Bytes((height + 2) * stride, guard);
    SurfacePtr surface;
};

// f holds a bit count and a shift each for red, green and blue. In {5, 11, 6, 5, 5, 0} red has 5
// bits from bit 11 up.
Canvas::Creator bitFields(uint32_t bytesPerPixel, std::array<uint32_t, 6> f) {
    return [=](void* buffer, uint32_t w, uint32_t h, uint32_t stride) {
        return YRipSurfaceCreateBitField(buffer, {w, h, bytesPerPixel, stride, f[0], f[1], f[2], f[3], f[4], f[5]});
    };
}

PackedPixel pixelOf(const YRipDevice& device, uint16_t red, uint16_t green, uint16_t blue) {
    return device.colorToPixel(std::array{red, green, blue});
}

/// Every kind of source and mask, hanging over every edge.
void paintScene(YRipDevice& device, std::optional<int32_t> maskedOpacity) {
    Bytes noise(4096);
    for (size_t index = 0; index < noise.size(); ++index)
        noise[index] = static_cast<uint8_t>(index * index * 37 + index / 3);
    const PixelRows rows{noise.data(), 300};
    const PackedPixel orange = pixelOf(device, 0xFFFF, 0x8080, 0x1010);

    device.fillRect({-3, 99, 99, -2}, pixelOf(device, 0x2020, 0x6060, 0xC0C0));
    device.paint({.area = {-9, 2, 90, 0}, .pixel = orange, .opacity = 100});
    // The four blits start at -4, 15, 34 and 53 and are 18 wide, so the first hangs over the left
    // edge and the last, ending at 71, over the right. Their rows, -1 to 7, pass the bottom and
    // the top.
    int32_t x = -4;
    for (const PixelRows& source : {PixelRows{}, PixelRows{noise.data(), 300, 2, 1}}) {
        for (PixelRows Blit::*mask : {&Blit::mask1, &Blit::mask8}) {
            Blit blit{.area = YRipIRect::at(x, -1, 18, 9), .pixel = orange, .source = source, .opacity = maskedOpacity};
            blit.*mask = rows;
            device.paint(blit);
            x += 19;
        }
    }
    device.putRows({60, 9, 80, 4}, rows);
}

TEST(Surface, CoverageBlendsAlikeInRunsOfEveryLength) {
    Bytes noise(3 * width);
    for (size_t index = 0; index < noise.size(); ++index) noise[index] = static_cast<uint8_t>(index * index * 85);
    const PackedPixel color = 0x10FF80;
    for (int32_t count = 1; count <= 13; ++count) {
        const Canvas atOnce(YRipSurfaceCreateRGB24, 24), oneByOne(YRipSurfaceCreateRGB24, 24);
        for (const Canvas* canvas : {&atOnce, &oneByOne}) canvas->surface->putRows({0, 1, width, 0}, {noise.data()});
        // The run ends at the last pixel of the row, so a write that goes too far hits guard
        // bytes, which the comparison of whole buffers includes.
        const int32_t left = width - count;
        atOnce.surface->paint({.area = YRipIRect::at(left, 0, count, 1), .pixel = color, .mask8 = {noise.data()}});
        for (int32_t x = 0; x < count; ++x)
            oneByOne.surface->paint({.area = YRipIRect::at(left + x, 0, 1, 1), .pixel = color, .mask8 = {&noise[x]}});
        EXPECT_EQ(atOnce.bytes, oneByOne.bytes) << count;
    }
}

TEST(Surface, EveryFormatAgreesWithRgb) {
    struct Format {
        Canvas::Creator create;
        int32_t bytesPerPixel;
        int tolerance;
    };
    const Format formats[] = {
        {YRipSurfaceCreateBGR24, 3, 0},
        {YRipSurfaceCreateCMYK32, 4, 2},
        {YRipSurfaceCreateRGB555, 2, 24},
        {YRipSurfaceCreateGray8, 1, 4},
        {bitFields(4, {8, 16, 8, 8, 8, 0}), 4, 3},
        {bitFields(4, {8, 24, 8, 16, 8, 8}), 4, 3},
        {bitFields(3, {8, 0, 8, 8, 8, 16}), 3, 3},
        {bitFields(2, {5, 11, 6, 5, 5, 0}), 2, 24},
        {bitFields(2, {4, 8, 4, 4, 4, 0}), 2, 40},
    };
    for (const Format& format : formats) {
        SCOPED_TRACE(&format - formats);
        const Canvas rgb(YRipSurfaceCreateRGB24, 24);
        const Canvas other(format.create, 8 * format.bytesPerPixel);
        const ColorModel model = other.surface->colorModel;
        // Under a mask the gray surface paints at full strength for an opacity as low as 10, as
        // the arithmetic test shows. Only 255 therefore lets it agree with RGB.
        for (const Canvas* canvas : {&rgb, &other}) paintScene(*canvas->surface, model == ColorModel::Gray ? 255 : 200);
        EXPECT_TRUE(rgb.guardsAreIntact() && other.guardsAreIntact());

        for (int32_t index = 0; index < width * height; ++index) {
            const uint8_t* wanted = rgb.surface->row(index / width) + 3 * (index % width);
            PackedPixel pixel = 0;
            // Copying into the low bytes of a zeroed word gives the pixel value on a little-endian
            // machine.
            std::memcpy(&pixel, other.surface->row(index / width) + format.bytesPerPixel * (index % width),
                        format.bytesPerPixel);
            const DeviceColor color = other.surface->pixelToColor(pixel);
            for (int k = 0; k < 3; ++k) {
                // Cyan, magenta and yellow are the complements of red, green and blue. A gray
                // pixel must report the weighted sum in all three components.
                double expected = model == ColorModel::CMYK ? 255 - wanted[k] : wanted[k];
                if (model == ColorModel::Gray) expected = 0.3 * wanted[0] + 0.59 * wanted[1] + 0.11 * wanted[2];
                ASSERT_NEAR(color[k] >> 8, expected, format.tolerance) << index;
            }
        }
    }
}

TEST(Surface, BlendsLongRunsLikeSinglePixels) {
    const Canvas whole(YRipSurfaceCreateRGB24, 24);
    const Canvas single(YRipSurfaceCreateRGB24, 24);
    for (const Canvas* canvas : {&whole, &single}) paintScene(*canvas->surface, {});
    YRipSpanList pixels;
    for (int32_t x = 0; x < width; ++x) YRipSpanListAdd(pixels, 3, x, x + 1, 77);
    whole.surface->paint({.area = {1, 4, 69, 3}, .pixel = 0x10F080, .opacity = 77});
    // Every span is one pixel long with coverage 77, which has to act exactly like the opacity of
    // 77 on the single long run.
    single.surface->paintSpans({.area = {1, 9, 69, 0}, .pixel = 0x10F080}, pixels, true);
    EXPECT_EQ(whole.bytes, single.bytes);
}

TEST(Surface, RowZeroIsLastAndOriginsMoveTogether) {
    Bytes bytes(24);
    // A stride of 0 is worked out from the width: 3 pixels take 9 bytes, rounded up to 12, hence
    // 24 bytes for two rows.
    const SurfacePtr surface = YRipSurfaceCreateBGR24(bytes.data(), 3, 2, 0);
    const uint8_t source[] = {1, 2, 3, 4, 5, 6, 7, 8, 9};
    // Column -1 is cut off together with its source pixel, so column 0 receives 4, 5, 6, stored
    // blue first.
    surface->putRows({-1, 1, 2, 0}, {source, 0});
    // The source starts 2 pixels before its data, so columns 0 and 1 stay untouched and column 2
    // takes the first pixel.
    surface->putRows({0, 2, 3, 1}, {source, 0, -2});
    EXPECT_EQ(bytes, (Bytes{0, 0, 0, 0, 0, 0, 3, 2, 1, 0, 0, 0, 6, 5, 4, 9, 8, 7, 0, 0, 0, 0, 0, 0}));
    Bytes read(9, 0xEE);
    EXPECT_TRUE(surface->readArea({-1, 1, 2, 0}, {read.data(), 0}));
    EXPECT_EQ(read, (Bytes{0xEE, 0xEE, 0xEE, 4, 5, 6, 7, 8, 9}));
}

TEST(Surface, ArithmeticOfCoverageAndOpacity) {
    static constexpr uint8_t full[] = {255};
    // Coverage and opacity multiply: 200 at opacity 100 leaves 78 on the mask surface.
    static constexpr uint8_t most[] = {200};
    // A BGR surface applies this mask to each component, so only red changes. The RGB one ends
    // with three equal values: a mean coverage of 85 gives 255 * 85 / 256, cut to 84.
    static constexpr uint8_t redOnly[] = {255, 0, 0};
    // The highest bit is the leftmost pixel, so this sets two pixels and clears the next six.
    static constexpr uint8_t bits[] = {0xC0};
    static constexpr YRipIRect first{0, 1, 1, 0};
    constexpr PackedPixel white = 0xFFFFFF;
    struct Case {
        Canvas::Creator create;
        Blit blit;
        Bytes expected;
    };
    // Full coverage of 255 leaves white at 254 on the 24-bit surfaces, since 255 * 255 / 256 is
    // cut, whereas opacity 255 and the bit field surface reach 255. For RGB555 half opacity turns
    // each 31 into 15, and three fifteens make 0x3DEF, low byte first.
    const Case cases[] = {
        {YRipSurfaceCreateRGB24, {.area = first, .pixel = white, .mask8 = {full}}, {254, 254, 254}},
        {YRipSurfaceCreateRGB24, {.area = first, .pixel = white, .opacity = 255}, {255, 255, 255}},
        {YRipSurfaceCreateRGB24, {.area = first, .pixel = white, .mask24 = {redOnly}}, {84, 84, 84}},
        {YRipSurfaceCreateBGR24, {.area = first, .pixel = white, .mask24 = {redOnly}}, {0, 0, 254}},
        {YRipSurfaceCreateBGR24,
         {.area = first, .pixel = white, .mask8 = {most}, .mask24 = {redOnly}, .opacity = 100},
         {0, 0, 77}},
        {bitFields(4, {8, 16, 8, 8, 8, 0}), {.area = first, .pixel = white, .mask8 = {full}}, {255, 255, 255, 0}},
        {YRipSurfaceCreateRGB555, {.area = first, .pixel = 0x7FFF, .opacity = 128}, {0xEF, 0x3D}},
        {YRipSurfaceCreateGray8, {.area = first, .pixel = 255, .mask8 = {full}, .opacity = 10}, {254}},
        {YRipSurfaceCreateGray8, {.area = first, .pixel = 255, .mask8 = {full}, .opacity = 0}, {0}},
        {YRipSurfaceCreateGray8, {.area = {0, 1, 3, 0}, .pixel = 9, .mask1 = {bits}}, {9, 9, 0}},
        {YRipSurfaceCreateMask8, {.area = first, .mask8 = {most}, .opacity = 100}, {78}},
        {YRipSurfaceCreateMono1, {.area = {3, 1, 13, 0}, .pixel = 1}, {0x1F, 0xF8}},
        {YRipSurfaceCreateMono1, {.area = {7, 1, 11, 0}, .mask1 = {bits}}, {0x01, 0x80}},
        {YRipSurfaceCreateMono1, {.area = {2, 1, 8, 0}, .source = {bits}}, {0x30}},
    };
    for (const Case& c : cases) {
        // Clearing 32 bits a pixel is enough for every format in the table, so the bytes compared
        // start from zero.
        const Canvas canvas(c.create, 32);
        canvas.surface->paint(c.blit);
        EXPECT_EQ(canvas.start(0, static_cast<int32_t>(c.expected.size())), c.expected) << "case " << &c - cases;
    }
}

TEST(Surface, MasksAndHalftonesStayInsideTheirRows) {
    for (const auto& [create, bits] : {std::pair(&YRipSurfaceCreateMono1, 1), std::pair(&YRipSurfaceCreateHalftone1, 1),
                                       std::pair(&YRipSurfaceCreateMask8, 8)}) {
        const Canvas canvas(create, bits);
        paintScene(*canvas.surface, 200);
        EXPECT_TRUE(canvas.guardsAreIntact());
    }
}

TEST(Surface, DithersKeepTheAverage) {
    for (const uint32_t gray : {0, 1, 128, 254, 255}) {
        std::array<uint16_t, 16> rows{};
        YRipSurfaceCreateHalftone1(rows.data(), 16, 16, 2)->fillRect({0, 16, 16, 0}, gray);
        uint32_t white = 0;
        for (const uint16_t row : rows) white += std::popcount(row);
        // Of 256 cells as many turn white as the gray value says; 255 alone fills all of them.
        EXPECT_EQ(white, gray == 255 ? 256 : gray);
    }

    std::array<uint16_t, 16> pixels{};
    // Red 4 * 31 / 255 and green 2 * 63 / 255 are both about 0.49 of a step, so 8 of 16 pixels
    // step up, in both components at once. Blue is exactly 31.
    const uint8_t halfSteps[] = {4, 2, 255, 4, 2, 255, 4, 2, 255, 4, 2, 255};
    // A source stride of 0 repeats the one row of 12 bytes for all four rows.
    bitFields(2, {5, 11, 6, 5, 5, 0})(pixels.data(), 4, 4, 8)->putRows({0, 4, 4, 0}, {halfSteps, 0});
    EXPECT_EQ(std::ranges::count(pixels, 0x083F), 8);
    EXPECT_EQ(std::ranges::count(pixels, 0x001F), 8);
}

TEST(Surface, RefusesWhatItCannotDescribe) {
    uint8_t buffer[4];
    EXPECT_FALSE(YRipSurfaceCreateRGB24(nullptr, 1, 1, 0));
    // The byte count of such a surface does not fit in 32 bits.
    EXPECT_FALSE(YRipSurfaceCreateRGB24Owned(1 << 30, 1 << 30));
    EXPECT_FALSE(bitFields(2, {0, 11, 6, 5, 5, 0})(buffer, 1, 1, 0));
    // Five bits from bit 12 up would end past the 16 bits of the pixel.
    EXPECT_FALSE(bitFields(2, {5, 12, 6, 5, 5, 0})(buffer, 1, 1, 0));
    // Nine bits would fit into the word here, but a component may have no more than 8.
    EXPECT_FALSE(bitFields(4, {9, 16, 8, 8, 8, 0})(buffer, 1, 1, 0));
    EXPECT_FALSE(bitFields(5, {8, 16, 8, 8, 8, 0})(buffer, 1, 1, 0));
}

TEST(WindowDevice, PaintsAndReadsTheClipBoxOfABitmapContext) {
    Bytes bitmap(3 * 3 * 3);
    const QUDeviceRect clip{1, 1, 9, 2};
    // Three pixels need 9 bytes a row, so a stride of 8 is refused.
    EXPECT_FALSE(QUBitmapContextCreate(bitmap.data(), 3, 3, 8, 96, &clip));
    const QUDeviceContext context = QUBitmapContextCreate(bitmap.data(), 3, 3, 9, 96, &clip);
    const auto device = YRipWindowDeviceCreate(*context);
    EXPECT_EQ(device->bounds(), YRipIRect::at(1, 1, 2, 1));

    device->fillRect({0, 3, 3, 0}, pixelOf(*device, 0x9999, 0x6666, 0x3333));
    const uint8_t source[] = {1, 2, 3, 4, 5, 6};
    device->putRows({0, 3, 2, 0}, {source, 0});
    Bytes expected(bitmap.size());
    // The clip leaves columns 1 and 2 of the middle row, which start at byte 9 + 3 = 12. Column 1
    // holds the second source pixel and column 2 the fill, both blue first.
    std::ranges::copy(Bytes{6, 5, 4, 0x33, 0x66, 0x99}, expected.begin() + 12);
    EXPECT_EQ(bitmap, expected);

    Bytes read(9);
    device->readArea({0, 2, 3, 1}, {read.data(), 9});
    EXPECT_EQ(read, (Bytes{0, 0, 0, 4, 5, 6, 0x99, 0x66, 0x33}));
    QUDeviceContextDelete(context);
}

}  // namespace
}  // namespace nimbrel::test
