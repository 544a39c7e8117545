// The surfaces whose colour components are bit fields of a little-endian pixel.
#include "raster/surfaces/format_surface.h"

namespace nimbrel {
namespace surface {
namespace {

// One colour component's place in a pixel. The shifts need 1 to 8 bits, which isValid checks for
// layouts that come from a BitFieldDesc. Narrowing cuts off the low bits: with 5 bits at shift 10,
// byte 200 becomes 25 and is stored as 25 << 10.
struct Field {
    uint32_t bits;
    uint32_t shift;

    uint32_t largest() const { return (1U << bits) - 1; }
    uint32_t valueIn(PackedPixel pixel) const { return (pixel >> shift) & largest(); }
    PackedPixel fromComponent(uint32_t component) const { return component >> (16 - bits) << shift; }
    PackedPixel fromByte(uint32_t byte) const { return byte >> (8 - bits) << shift; }
    // The bits that were cut off come back as zeros, so five set bits read as 248, not 255.
    uint8_t byteIn(PackedPixel pixel) const { return static_cast<uint8_t>(valueIn(pixel) << (8 - bits)); }

    // Blends the values at the low end of the word and shifts the result back into place, so that
    // the fields of a pixel can be blended apart and joined with |.
    PackedPixel blend(PackedPixel from, PackedPixel to, int32_t weight) const {
        const int32_t value =
            moveTowards(static_cast<int32_t>(valueIn(from)), static_cast<int32_t>(valueIn(to)), weight);
        return static_cast<PackedPixel>(value) << shift;
    }

    bool operator==(const Field&) const = default;
};

/// Red, green and blue.
using Fields = std::array<Field, 3>;

/// `WeightBias` is added to every weight. With 1, full coverage reaches the painted value exactly.
template <int Size, int32_t WeightBias = 1>
struct PackedFormat : FormatDefaults {
    Fields fields;

    explicit PackedFormat(const Fields& layout) : fields(layout) {}

    // Puts the bytes together lowest first, so neither the machine's byte order nor the alignment
    // of the row matters, and a pixel of three bytes needs no special case.
    static PackedPixel load(const uint8_t* row, int32_t x) {
        PackedPixel pixel = 0;
#pragma GCC unroll 4
        for (int index = 0; index < Size; ++index)
            pixel |= PackedPixel{row[ptrdiff_t{Size} * x + index]} << (8 * index);
        return pixel;
    }

    static void store(uint8_t* row, int32_t x, int32_t /*y*/, PackedPixel pixel) {
        uint8_t* out = row + ptrdiff_t{Size} * x;
#pragma GCC unroll 4
        for (int index = 0; index < Size; ++index) out[index] = byteOf(pixel, index);
    }

    // Writes the whole pixel from its three blended fields. Bits that belong to no field become 0,
    // such as the top bit of a 5-5-5 pixel.
    void blend(uint8_t* row, int32_t x, int32_t y, PackedPixel pixel, int32_t weight) const {
        const PackedPixel old = load(row, x);
        weight += WeightBias;
        store(row, x, y,
              fields[0].blend(old, pixel, weight) | fields[1].blend(old, pixel, weight) |
                  fields[2].blend(old, pixel, weight));
    }

    PackedPixel pack(const uint8_t* rgb, int32_t /*x*/, int32_t /*y*/) const {
        return fields[0].fromByte(rgb[0]) | fields[1].fromByte(rgb[1]) | fields[2].fromByte(rgb[2]);
    }

    void unpack(const uint8_t* row, int32_t x, uint8_t* rgb) const {
        const PackedPixel pixel = load(row, x);
        for (const Field& field : fields) *rgb++ = field.byteIn(pixel);
    }

    PackedPixel colorToPixel(std::span<const uint16_t> color) const {
        return fields[0].fromComponent(color[0]) | fields[1].fromComponent(color[1]) |
               fields[2].fromComponent(color[2]);
    }

    // Scales by the largest value of the field, so that full stays full: in five bits, 31 gives
    // 65535 and 16 gives 33824. A field of at least one bit keeps the divisor above 0.
    DeviceColor pixelToColor(PackedPixel pixel) const {
        const auto widened = [pixel](Field field) {
            return static_cast<uint16_t>(field.valueIn(pixel) * 65535 / field.largest());
        };
        return {widened(fields[0]), widened(fields[1]), widened(fields[2])};
    }
};

struct Rgb555 : PackedFormat<2, 0> {
    Rgb555() : PackedFormat({{{5, 10}, {5, 5}, {5, 0}}}) {}

    // Shifts where the general format scales: 31 becomes 248 and then 63488, not 65535.
    // colorToPixel takes the top five bits and so gets 31 back.
    DeviceColor pixelToColor(PackedPixel pixel) const {
        const auto widened = [pixel](Field field) { return static_cast<uint16_t>(field.byteIn(pixel) << 8); };
        return {widened(fields[0]), widened(fields[1]), widened(fields[2])};
    }
};

/// Bytes B, G, R and a fourth that blending leaves alone.
struct Bgrx32 : PackedFormat<4> {
    static constexpr Fields layout{{{8, 16}, {8, 8}, {8, 0}}};

    Bgrx32() : PackedFormat(layout) {}

    static PackedPixel pack(const uint8_t* rgb, int32_t /*x*/, int32_t /*y*/) {
        return PackedPixel{rgb[0]} << 16 | PackedPixel{rgb[1]} << 8 | rgb[2];
    }

    // Touches the three colour bytes in place, because the blend of PackedFormat<4> would write 0
    // to the fourth. The 1 added to the weight stands in for WeightBias, which this method
    // bypasses.
    static void blend(uint8_t* row, int32_t x, int32_t /*y*/, PackedPixel pixel, int32_t weight) {
        uint8_t* out = row + ptrdiff_t{4} * x;
#pragma GCC unroll 3
        for (int index = 0; index < 3; ++index)
            out[index] = static_cast<uint8_t>(moveTowards(out[index], byteOf(pixel, index), weight + 1));
    }
};

/// 5-5-5 or 5-6-5, with an ordered dither of source rows.
struct Dithered16 : PackedFormat<2> {
    using PackedFormat::PackedFormat;

    static bool suits(const Fields& fields) {
        return fields[0].bits == 5 && fields[2].bits == 5 && (fields[1].bits == 5 || fields[1].bits == 6);
    }

    /// Five bits use the whole 4 x 4 matrix, six only its 2 x 2 corner.
    static PackedPixel quantize(Field field, uint32_t byte, int32_t x, int32_t y) {
        // Rounds up where the lost part of the byte exceeds the threshold of the pixel's position.
        // Byte 100 in five bits is 12 with 8 sixteenths left over; 8 of the 16 thresholds are
        // below 8, so half the pixels get 13 and the average stays 12.5.
        static constexpr uint8_t thresholds[4][4] = {{0, 8, 2, 10}, {12, 4, 14, 6}, {3, 11, 1, 9}, {15, 7, 13, 5}};
        const uint32_t lostBits = 8 - field.bits;
        // Five bits lose three, which gives the mask 3 and four positions; six bits lose two,
        // which gives the mask 1 and two positions.
        const int32_t period = (1 << (lostBits - 1)) - 1;
        const uint32_t sixteenths = (byte << (4 - lostBits)) & 15;
        const uint32_t value = (byte >> lostBits) + (sixteenths > thresholds[x & period][y & period] ? 1 : 0);
        // Byte 255 can round up to 32 in five bits, which would spill into the neighbouring field
        // without this limit.
        return std::min(value, field.largest()) << field.shift;
    }

    // Depends on the position of the pixel, while the inherited colorToPixel does not, so a plain
    // colour has one pixel value wherever it is painted.
    PackedPixel pack(const uint8_t* rgb, int32_t x, int32_t y) const {
        return quantize(fields[0], rgb[0], x, y) | quantize(fields[1], rgb[1], x, y) |
               quantize(fields[2], rgb[2], x, y);
    }
};

bool isValid(const BitFieldDesc& desc, const Fields& fields) {
    // Runs after the pixel size has been tested, and tests the bits before the shift, so the
    // subtraction cannot go below 0. Five bits in a pixel of two bytes allow shifts up to 11.
    const auto fitsPixel = [&desc](Field field) {
        return field.bits >= 1 && field.bits <= 8 && field.shift <= 8 * desc.bytesPerPixel - field.bits;
    };
    return desc.bytesPerPixel >= 1 && desc.bytesPerPixel <= 4 && std::ranges::all_of(fields, fitsPixel);
}

}  // namespace
}  // namespace surface

using namespace surface;

SurfacePtr YRipSurfaceCreateRGB555(void* buffer, int32_t width, int32_t height, int32_t stride) {
    return create(Rgb555(), buffer, width, height, stride);
}

SurfacePtr YRipSurfaceCreateBitField(void* buffer, const BitFieldDesc& desc) {
    const Fields fields{
        {{desc.redBits, desc.redShift}, {desc.greenBits, desc.greenShift}, {desc.blueBits, desc.blueShift}}};
    if (!isValid(desc, fields)) return nullptr;

    const ptrdiff_t stride =
        desc.stride != 0 ? static_cast<int32_t>(desc.stride) : paddedToFour(ptrdiff_t{desc.width} * desc.bytesPerPixel);
    const auto createAs = [&](const auto& format) {
        return create(format, buffer, static_cast<int32_t>(desc.width), static_cast<int32_t>(desc.height), stride,
                      desc.topDown != 0);
    };
    switch (desc.bytesPerPixel) {
        case 1: return createAs(PackedFormat<1>(fields));
        // Layouts such as 4-4-4 have no dither and fall back to plain truncation.
        case 2: return Dithered16::suits(fields) ? createAs(Dithered16(fields)) : createAs(PackedFormat<2>(fields));
        case 3: return createAs(PackedFormat<3>(fields));
        // isValid leaves 4 as the remaining size. The common layout gets the format that preserves
        // the fourth byte when it blends.
        default: return fields == Bgrx32::layout ? createAs(Bgrx32()) : createAs(PackedFormat<4>(fields));
    }
}

}  // namespace nimbrel
