// The surfaces with one byte for each colour component.
#include <bit>
#include <cstring>

#include "raster/surfaces/byte_raster.h"
#include "raster/surfaces/format_surface.h"
#include "raster/surfaces/quad_blender.h"
#include "support/checked.h"

namespace nimbrel {
namespace surface {
namespace {

/// Red is the first of the pixel's bytes, or the third.
template <int Size, bool RedFirst>
struct ByteFormat : FormatDefaults {
    static constexpr int red = RedFirst ? 0 : 2;
    static constexpr int blue = 2 - red;

    static uint8_t* at(uint8_t* row, int32_t x) { return row + ptrdiff_t{Size} * x; }

    // Byte 0 of the pixel value is the first in memory. Swapping red and blue is its own inverse,
    // so the same constants that place a component also pick it: 10, 20, 30 is stored as 30, 20,
    // 10 when red is third.
    static PackedPixel pack(const uint8_t* rgb, int32_t /*x*/, int32_t /*y*/) {
        return PackedPixel{rgb[red]} | PackedPixel{rgb[1]} << 8 | PackedPixel{rgb[blue]} << 16;
    }

    static PackedPixel colorToPixel(std::span<const uint16_t> color) {
        const uint8_t rgb[] = {highByte(color[0]), highByte(color[1]), highByte(color[2])};
        return pack(rgb, 0, 0);
    }

    static DeviceColor pixelToColor(PackedPixel pixel) {
        return {widen(byteOf(pixel, red)), widen(byteOf(pixel, 1)), widen(byteOf(pixel, blue))};
    }

    static void store(uint8_t* row, int32_t x, int32_t /*y*/, PackedPixel pixel) {
        uint8_t* out = at(row, x);
#pragma GCC unroll 4
        for (int index = 0; index < Size; ++index) out[index] = byteOf(pixel, index);
    }

    static void blendByte(uint8_t* out, int index, PackedPixel pixel, int32_t weight) {
        out[index] = static_cast<uint8_t>(moveTowards(out[index], byteOf(pixel, index), weight));
    }

    // Takes the weight as it comes, with no bias added, and blends all the bytes of the pixel,
    // including a fourth one.
    static void blend(uint8_t* row, int32_t x, int32_t /*y*/, PackedPixel pixel, int32_t weight) {
#pragma GCC unroll 4
        for (int index = 0; index < Size; ++index) blendByte(at(row, x), index, pixel, weight);
    }

    // Long runs are done in blocks of whole pixels, which the compiler turns into vector instructions.
    static constexpr int32_t blockPixels = 16;
    using Block = std::array<uint8_t, blockPixels * Size>;

    static Block blockOf(PackedPixel pixel) {
        Block block;
        for (int32_t x = 0; x < blockPixels; ++x) store(block.data(), x, 0, pixel);
        return block;
    }

    static void storeRun(uint8_t* row, int32_t x, int32_t count, PackedPixel pixel) {
        // The cast hands over the value's bytes in the machine's order, which matches store on a
        // little-endian machine.
        if (count >= blockPixels)
            return fillPixels(at(row, x), std::bit_cast<std::array<uint8_t, 4>>(pixel).data(), Size, count);
        for (const int32_t end = x + count; x < end; ++x) store(row, x, 0, pixel);
    }

    // Blends at least 32 pixels in blocks of 16 and the rest one by one, so 40 pixels make two
    // blocks and eight single steps. Weights run from 0 to 256, where 256 replaces the old value.
    static void blendRun(uint8_t* row, int32_t x, int32_t count, PackedPixel pixel, int32_t weight) {
        const int32_t end = x + count;
        if (count >= 2 * blockPixels) {
            const Block block = blockOf(pixel);
            const auto added = static_cast<uint16_t>(weight);
            const auto kept = static_cast<uint16_t>(256 - weight);
            for (; x + blockPixels <= end; x += blockPixels) {
                uint8_t* out = at(row, x);
                // The two factors add up to 256, so the sum is at most 255 * 256 = 65280 and fits
                // in 16 bits. Old 100 and new 200 with weight 64 give 32000 >> 8 = 125.
                for (size_t index = 0; index < block.size(); ++index)
                    out[index] =
                        static_cast<uint8_t>(static_cast<uint16_t>(out[index] * kept + block[index] * added) >> 8);
            }
        }
        for (; x < end; ++x) blend(row, x, 0, pixel, weight);
    }
};

// Adds what needs plain red, green and blue bytes. Cmyk32 builds on ByteFormat directly, since its
// bytes are inks.
template <int Size, bool RedFirst>
struct ColorByteFormat : ByteFormat<Size, RedFirst> {
    using Base = ByteFormat<Size, RedFirst>;

    static void unpack(const uint8_t* row, int32_t x, uint8_t* rgb) {
        const uint8_t* pixel = row + ptrdiff_t{Size} * x;
        rgb[0] = pixel[Base::red];
        rgb[1] = pixel[1];
        rgb[2] = pixel[Base::blue];
    }

#ifdef __SSE2__
    // Returns false, with nothing drawn, when the rows are narrower than one quad. Otherwise it
    // blends all rows, taking one weight byte per pixel.
    static bool blendCoverage(MutablePixelRows out, PixelRows weights, int32_t width, int32_t height,
                              PackedPixel pixel) {
        static_assert(Size == 3);
        if (width < PixelQuad::pixels) return false;
        const QuadBlender blender(pixel);
        for (int32_t y = 0; y < height; ++y)
            blender.blendRun(Base::at(out.row(y), out.x), weights.row(y) + weights.x, width);
        return true;
    }
#endif

    // The weights come in the order red, green, blue, whatever the order in memory: with red
    // third, weights[0] acts on byte 2.
    static void blendSamples(uint8_t* row, int32_t x, PackedPixel pixel, std::array<int32_t, 3> weights) {
        Base::blendByte(Base::at(row, x), Base::red, pixel, weights[0]);
        Base::blendByte(Base::at(row, x), 1, pixel, weights[1]);
        Base::blendByte(Base::at(row, x), Base::blue, pixel, weights[2]);
    }
};

using Bgr24 = ColorByteFormat<3, false>;

struct Rgb24 : ColorByteFormat<3, true> {
    using ByteFormat::storeRun;

    // The source already has the byte order of the surface, so the row is copied whole. The using
    // declaration above keeps the inherited overload visible, which this one would otherwise hide.
    static void storeRun(uint8_t* row, int32_t x, int32_t count, const uint8_t* rgb) {
        std::memcpy(at(row, x), rgb, size_t{3} * static_cast<size_t>(count));
    }
};

struct Cmyk32 : ByteFormat<4, true> {
    static constexpr ColorModel colorModel = ColorModel::CMYK;
    // Flipping the low three bytes turns red, green and blue into cyan, magenta and yellow and
    // leaves black at 0: red 255, 0, 0 becomes 0, 255, 255, 0.
    static constexpr PackedPixel inks = 0xFFFFFF;

    static PackedPixel pack(const uint8_t* rgb, int32_t x, int32_t y) { return ByteFormat::pack(rgb, x, y) ^ inks; }
    static PackedPixel colorToPixel(std::span<const uint16_t> color) { return ByteFormat::colorToPixel(color) ^ inks; }

    // Returns the four inks as stored, without turning them back into red, green and blue, so it
    // does not undo colorToPixel.
    static DeviceColor pixelToColor(PackedPixel pixel) {
        DeviceColor color = ByteFormat::pixelToColor(pixel);
        color[3] = widen(byteOf(pixel, 3));
        return color;
    }
};

ptrdiff_t strideOr24BitDefault(int32_t stride, int32_t width) {
    return stride != 0 ? stride : paddedToFour(ptrdiff_t{3} * width);
}

}  // namespace
}  // namespace surface

using namespace surface;

SurfacePtr YRipSurfaceCreateRGB24(void* buffer, int32_t width, int32_t height, int32_t stride) {
    return create(Rgb24{}, buffer, width, height, strideOr24BitDefault(stride, width));
}

// The surface owns its zeroed, and so black, pixels. The size is checked before the allocation,
// and the unique_ptr passes ownership to the surface.
SurfacePtr YRipSurfaceCreateRGB24Owned(int32_t width, int32_t height) {
    return valueOr(SurfacePtr(), [&] {
        const ptrdiff_t stride = strideOr24BitDefault(0, width);
        auto surface = std::make_unique<FormatSurface<Rgb24>>(Rgb24{});
        surface->adopt(std::make_unique<uint8_t[]>(checkedSize(stride, height)), width, height, stride);
        surface->hasThreeSamples = true;
        return surface;
    });
}

SurfacePtr YRipSurfaceCreateBGR24(void* buffer, int32_t width, int32_t height, int32_t stride) {
    SurfacePtr surface = create(Bgr24{}, buffer, width, height, strideOr24BitDefault(stride, width));
    // Creation can yield no surface, so the pointer is tested before the flag is set.
    if (surface) surface->hasThreeSamples = true;
    return surface;
}

SurfacePtr YRipSurfaceCreateCMYK32(void* buffer, int32_t width, int32_t height, int32_t stride) {
    return create(Cmyk32{}, buffer, width, height, stride != 0 ? stride : ptrdiff_t{4} * width);
}

}  // namespace nimbrel
