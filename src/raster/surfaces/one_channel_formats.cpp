// The gray and halftone surfaces, and the two that only record where paint falls.
#include <cstring>
#include <utility>

#include "raster/surfaces/bit_mask.h"
#include "raster/surfaces/format_surface.h"

namespace nimbrel {
namespace surface {
namespace {

bool bitAt(const uint8_t* row, int32_t x) { return (row[x >> 3] & bitOfColumn(x)) != 0; }

void setBit(uint8_t* row, int32_t x, bool set) { setBitsOfByte(row[x >> 3], bitOfColumn(x), set); }

/// The formats whose pixel value is a byte of gray, 0 for black.
struct GrayValues : FormatDefaults {
    static constexpr ColorModel colorModel = ColorModel::Gray;
    static constexpr bool masksIgnoreOpacity = true;
    static constexpr bool rowsAlwaysBlend = true;

    // Each term is cut to a whole number by itself, so a sum can fall short: 255, 255, 255 gives
    // 76 + 150 + 28 = 254.
    static PackedPixel luminance(uint32_t red, uint32_t green, uint32_t blue) {
        return 3 * red / 10 + 59 * green / 100 + 11 * blue / 100;
    }

    static PackedPixel colorToPixel(std::span<const uint16_t> color) {
        // Taking the high byte last hides that loss for white: its terms sum to 65533, which still
        // becomes 255.
        return luminance(color[0], color[1], color[2]) >> 8;
    }

    static DeviceColor pixelToColor(PackedPixel pixel) {
        const uint16_t gray = widen(byteOf(pixel, 0));
        return {gray, gray, gray};
    }

    static PackedPixel pack(const uint8_t* rgb, int32_t /*x*/, int32_t /*y*/) {
        // Equal samples bypass the weights, which would turn white into 254.
        return rgb[0] == rgb[1] && rgb[1] == rgb[2] ? rgb[0] : luminance(rgb[0], rgb[1], rgb[2]);
    }
};

struct Gray8 : GrayValues {
    static void store(uint8_t* row, int32_t x, int32_t /*y*/, PackedPixel pixel) { row[x] = byteOf(pixel, 0); }

    static void storeRun(uint8_t* row, int32_t x, int32_t count, PackedPixel pixel) {
        std::memset(row + x, byteOf(pixel, 0), static_cast<size_t>(count));
    }

    // The shift rounds down, so at weight 255 black replaces white exactly, but white over black
    // stops at 65025 >> 8 = 254.
    static void blend(uint8_t* row, int32_t x, int32_t /*y*/, PackedPixel pixel, int32_t weight) {
        row[x] = static_cast<uint8_t>(moveTowards(row[x], byteOf(pixel, 0), weight));
    }
};

/// A 16 x 16 ordered dither, by row and column: the low bits of a position give the high digits of its threshold.
constexpr auto halftoneThresholds = [] {
    // Bit 0 is folded in first and ends up as the highest base-4 digit: row 0, column 1 gets 3 *
    // 64 = 192, column 8 only 3. Each value from 0 to 255 occurs once.
    constexpr int digits[2][2] = {{0, 3}, {2, 1}};
    std::array<std::array<uint8_t, 16>, 16> thresholds{};
    for (size_t y = 0; y < 16; ++y)
        for (size_t x = 0; x < 16; ++x)
            for (int bit = 0; bit < 4; ++bit)
                thresholds[y][x] = static_cast<uint8_t>(4 * thresholds[y][x] + digits[(y >> bit) & 1][(x >> bit) & 1]);
    return thresholds;
}();

struct Halftone1 : GrayValues {
    static constexpr uint8_t white = 255;

    static void store(uint8_t* row, int32_t x, int32_t y, PackedPixel pixel) {
        const uint8_t gray = byteOf(pixel, 0);
        // Gray 0 never passes, even at threshold 0, and gray 128 passes at thresholds 0 to 127.
        // White is tested apart because 255 > 255 would fail at the highest threshold.
        setBit(row, x, gray == white || gray > halftoneThresholds[y & 15][x & 15]);
    }

    static void blend(uint8_t* row, int32_t x, int32_t y, PackedPixel pixel, int32_t weight) {
        // The old bit counts as 0 or 255, and the mixture is dithered again: white at weight 128
        // over a clear bit gives 127, which sets the bit only where the threshold is below 127.
        store(row, x, y, static_cast<PackedPixel>(moveTowards(bitAt(row, x) ? white : 0, byteOf(pixel, 0), weight)));
    }
};

struct MaskValues : FormatDefaults {
    static constexpr ColorModel colorModel = ColorModel::Gray;
    static constexpr PackedPixel painted = 255;

    static PackedPixel pack(const uint8_t* /*rgb*/, int32_t /*x*/, int32_t /*y*/) { return painted; }
};

struct Mono1 : MaskValues {
    static constexpr bool masksIgnoreOpacity = true;

    // Black and white alike become a set bit; clearing takes a pixel of 0 in an unmasked fill.
    static PackedPixel colorToPixel(std::span<const uint16_t>) { return painted; }
    static DeviceColor pixelToColor(PackedPixel) { return {65535}; }

    /// Only a plain rectangle can clear bits. Source rows are a bitmap of their own, whose set bits are painted.
    static Blit reinterpret(Blit blit) {
        // The rows are taken out first, so under a mask they are dropped and the mask alone
        // decides. Without one they become `mask1`, and the masks are tested again because that
        // may just have happened.
        const PixelRows source = std::exchange(blit.source, {});
        if (!blit.mask1 && !blit.mask8 && !blit.mask24) blit.mask1 = source;
        if (blit.mask1 || blit.mask8 || blit.mask24) blit.pixel = painted;
        return blit;
    }

    static void store(uint8_t* row, int32_t x, int32_t /*y*/, PackedPixel pixel) { setBit(row, x, pixel != 0); }
    // Any weight sets the bit in full; blendByWeights has already skipped weights of 0.
    static void blend(uint8_t* row, int32_t x, int32_t y, PackedPixel pixel, int32_t) { store(row, x, y, pixel); }

    static void storeRun(uint8_t* row, int32_t x, int32_t count, PackedPixel pixel) {
        setBitRun(row, x, count, pixel != 0);
    }
};

struct Mask8 : MaskValues {
    // The value does not matter, since store, storeRun and blend ignore their pixel: a fill with 0
    // still records 255.
    static PackedPixel colorToPixel(std::span<const uint16_t>) { return 0; }
    static DeviceColor pixelToColor(PackedPixel) { return {}; }

    static Blit reinterpret(Blit blit) {
        blit.source = {};
        return blit;
    }

    static void store(uint8_t* row, int32_t x, int32_t /*y*/, PackedPixel) { row[x] = painted; }

    static void storeRun(uint8_t* row, int32_t x, int32_t count, PackedPixel) {
        std::memset(row + x, painted, static_cast<size_t>(count));
    }

    static void blend(uint8_t* row, int32_t x, int32_t /*y*/, PackedPixel, int32_t weight) {
        // The union of two coverages, a + w - aw / 255: 128 with weight 128 gives 128 + 128 - 64 =
        // 192. It cannot pass 255, and a full pixel stays full.
        row[x] = static_cast<uint8_t>(row[x] + weight - scaleSample(row[x], weight));
    }
};

SurfacePtr asMask(SurfacePtr surface, bool isMemory) {
    if (surface) {
        surface->isMask = true;
        // Replaces the true that the FormatSurface constructor has set.
        surface->isMemory = isMemory;
    }
    return surface;
}

}  // namespace
}  // namespace surface

using namespace surface;

SurfacePtr YRipSurfaceCreateGray8(void* buffer, int32_t width, int32_t height, int32_t stride) {
    return create(Gray8{}, buffer, width, height, stride);
}

SurfacePtr YRipSurfaceCreateHalftone1(void* buffer, int32_t width, int32_t height, int32_t stride) {
    return create(Halftone1{}, buffer, width, height, stride);
}

SurfacePtr YRipSurfaceCreateMono1(void* buffer, int32_t width, int32_t height, int32_t stride) {
    return asMask(create(Mono1{}, buffer, width, height, stride), /*isMemory=*/false);
}

SurfacePtr YRipSurfaceCreateMask8(void* buffer, int32_t width, int32_t height, int32_t stride) {
    return asMask(create(Mask8{}, buffer, width, height, stride), /*isMemory=*/true);
}

}  // namespace nimbrel
