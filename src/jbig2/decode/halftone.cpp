/*
 * Decodes sets of equally large patterns and draws halftones with them. decodePatterns cuts the
 * patterns out of one wide bitmap. drawHalftone reads a grid, has HalftoneDrawing decode one
 * bitmap for each bit of the cells' shades, and then puts the pattern of each shade at its cell.
 * Both finish their work with whatever was decoded and only then raise the failure.
 */
#include "jbig2/decode/halftone.h"

#include <bit>

#include "support/call_bounds.h"

namespace nimbrel::jbig2 {
namespace {

/// A grid that may be turned and sheared, in 256ths of a pixel.
struct Grid {
    Grid(ByteReader& segment, const Bitmap& target)
        : width(segment.u32()),
          height(segment.u32()),
          x(int32_t(segment.u32())),
          y(int32_t(segment.u32())),
          stepX(segment.u16()),
          stepY(segment.u16()) {
        // Cells are hardly smaller than pixels, and few lie beside the bitmap.
        constexpr uint64_t alwaysAllowed = 1 << 20, cellsPerPixel = 16;
        const uint64_t pixels = uint64_t(target.width()) * uint64_t(target.height());
        // A target of 1000 x 1000 allows 1,048,576 + 16,000,000 cells.
        require(uint64_t{width} * height <= alwaysAllowed + cellsPerPixel * pixels, error::BadObject);
        // Without columns the product above is 0 for any height, and draw would still step through
        // billions of empty rows.
        if (width == 0) height = 0;
    }

    // With stepX 1024 and stepY 256, the next column lies at (4, -1) and the next row at (1, 4)
    // from the first cell. The shift rounds down, also for negative places.
    int64_t xOf(int64_t column, int64_t row) const { return (x + row * stepY + column * stepX) >> 8; }
    int64_t yOf(int64_t column, int64_t row) const { return (y + row * stepX - column * stepY) >> 8; }

    uint32_t width, height;
    int32_t x, y;
    uint16_t stepX, stepY;
};

// Holds references, so the grid, patterns and target must outlive it. There must be at least one
// pattern, which drawRegion checks. The planes have to be decoded before draw is called.
class HalftoneDrawing {
public:
    HalftoneDrawing(const Grid& grid, const Patterns& patterns, Bitmap& target)
        : grid_(grid), patterns_(patterns), target_(target), planes_(target.memory()) {}

    // These two return why some planes are not whole.

    QUErrorCode decodeArithmetic(CodedData data, int templateNumber, bool leavesOutHidden) {
        const std::optional<Bitmap> hidden = leavesOutHidden ? std::optional(hiddenCells()) : std::nullopt;
        ArithmeticDecoder decoder(data);
        // One decoder and one set of contexts serve all planes, as the planes are coded in one run
        // and each builds on what was learnt before.
        GenericDecoder generic(templateNumber, adaptivePixels(templateNumber), target_.memory());
        return decodePlanes([&](Bitmap& plane) {
            if (hidden) {
                generic.decodeBeside(decoder, plane, *hidden);
            } else {
                generic.decode(decoder, plane);
            }
        });
    }

    QUErrorCode decodeFax(ByteView data) {
        // The planes follow one another, so each starts after the bytes that the one before has
        // taken.
        return decodePlanes([&](Bitmap& plane) { data = data.subspan(decodeMmr(data, plane)); });
    }

    void draw(Combination combination) const {
        for (uint32_t row = 0; row < grid_.height; ++row) {
            checkTime();
            for (uint32_t column = 0; column < grid_.width; ++column) {
                if (isHidden(column, row)) continue;
                size_t shade = 0;
                // Planes with 1, 0 and 1 at a cell give shade 5.
                for (const Bitmap& plane : planes_) shade = shade << 1 | plane.pixel(column, row);
                checkTime();
                // Five patterns need three bits, which can also say 5 to 7; those take the last
                // pattern.
                target_.combine(patterns_[std::min(shade, patterns_.size() - 1)], grid_.xOf(column, row),
                                grid_.yOf(column, row), combination);
            }
        }
    }

private:
    // Hidden means wholly outside: a pattern 8 wide is hidden at x = -8 but shows a column at -7.
    // The first pattern speaks for all, since decodePatterns makes them equally large.
    bool isHidden(int64_t column, int64_t row) const {
        const int64_t x = grid_.xOf(column, row), y = grid_.yOf(column, row);
        return x >= target_.width() || x + patterns_[0].width() <= 0 || y >= target_.height() ||
               y + patterns_[0].height() <= 0;
    }

    Bitmap newPlane() const { return bitmapOfSize(grid_.width, grid_.height, target_.memory()); }

    Bitmap hiddenCells() const {
        Bitmap cells = newPlane();
        for (int32_t row = 0; row < cells.rows(); ++row) {
            checkTime();
            for (int32_t column = 0; column < cells.width(); ++column)
                if (isHidden(column, row)) cells.flip(column, row);
        }
        return cells;
    }

    /// The planes hold the bits of the shades in Gray code, the highest first.
    QUErrorCode decodePlanes(auto decode) {
        QUErrorCode failure = 0;
        // 16 patterns take 4 planes and 17 take 5. A single pattern takes none, and its shade is
        // 0.
        for (int bits = std::bit_width(patterns_.size() - 1); bits > 0; --bits) {
            Bitmap plane = newPlane();
            if (failure == 0) failure = attempt([&] { decode(plane); });
            // Undoes the Gray code: coded bits 1, 1, 0 become 1, 0, 0, which is shade 4. After a
            // failure the remaining planes are still added, so that shades keep their number of
            // bits; being white, they become copies of the plane before.
            if (!planes_.empty()) plane.combine(planes_.back(), 0, 0, Combination::Xor);
            planes_.push_back(std::move(plane));
        }
        return failure;
    }

    const Grid& grid_;
    const Patterns& patterns_;
    Bitmap& target_;
    Vector<Bitmap> planes_;
};

}  // namespace

void decodePatterns(CodedData data, Patterns& patterns) {
    const Memory memory = patterns.get_allocator().resource();
    ByteReader segment(data.bytes, error::BadObject);
    const uint8_t flags = segment.u8();
    const int templateNumber = flags >> bitmapTemplateShift & 3;
    // The segment gives the highest pattern number, so there is one more pattern than that; 64
    // bits keep the sum from wrapping.
    const int64_t width = segment.u8(), height = segment.u8(), count = segment.u32() + int64_t{1};
    require(width > 0 && height > 0, error::BadObject);
    data.bytes = segment.rest();

    // All patterns lie side by side in one bitmap.
    Bitmap all = bitmapOfSize(count * width, height, memory);
    const QUErrorCode failure = attempt([&] {
        if (flags >> bitmapUsesMmrBit & 1) {
            decodeMmr(data.bytes, all);
            return;
        }
        // The first adaptive pixel looks one pattern to the left, at the same spot in the
        // neighbour. Only as many of the four are passed on as the template has.
        const AdaptivePixel pixels[] = {{int16_t(-width), 0}, {-3, -1}, {2, -2}, {-2, -2}};
        ArithmeticDecoder decoder(data);
        GenericDecoder(templateNumber, std::span(pixels).first(adaptivePixels(templateNumber).size()), memory)
            .decode(decoder, all);
    });
    for (int64_t i = 0; i < count; ++i) {
        checkTime();
        patterns.emplace_back(int32_t(width), int32_t(height), memory);
        // Shifts the wide bitmap so that pattern i starts at 0: with a width of 8, pattern 3 is
        // cut out at -24.
        patterns.back().combine(all, -i * width, 0, Combination::Replace);
    }
    raiseIf(failure);
}

void drawHalftone(CodedData data, const Patterns& patterns, Bitmap& target) {
    ByteReader segment(data.bytes, error::BadObject);
    const uint8_t flags = segment.u8();
    const auto combination = Combination(flags >> 4 & 7);
    require(combination <= Combination::Replace, error::BadObject);
    if (flags >> 7) target.blacken();
    const Grid grid(segment, target);
    // The planes begin where the grid has stopped reading.
    data.bytes = segment.rest();

    HalftoneDrawing drawing(grid, patterns, target);
    const QUErrorCode failure = flags >> bitmapUsesMmrBit & 1
                                    ? drawing.decodeFax(data.bytes)
                                    : drawing.decodeArithmetic(data, flags >> bitmapTemplateShift & 3, flags >> 3 & 1);
    drawing.draw(combination);
    raiseIf(failure);
}

}  // namespace nimbrel::jbig2
