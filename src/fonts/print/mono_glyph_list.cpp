/*
 * Collects copies of one-bit glyph bitmaps and merges them into larger masks, so that a run takes
 * few fills. add packs the rows and clears their padding, and flush relies on both when it ORs
 * them together.
 */
#include "fonts/print/mono_glyph_list.h"

#include "raster/surfaces/bit_mask.h"
#include "render/frontend/front.h"

namespace nimbrel {
namespace {

/// Sets the bits of `row`, from column `x` on, that are set in `source`.
void QDMonoBitmapOr(std::span<uint8_t> row, int32_t x, std::span<const uint8_t> source) {
    // `x` must not be negative. At x = 11 the shift is 3: five bits go into byte 1, and the
    // remaining three into byte 2.
    const int32_t shift = x % 8;
    size_t byte = size_t(x / 8);
    for (const uint8_t bits : source) {
        row[byte++] |= uint8_t(bits >> shift);
        // Byte `byte` may lie past the end of the row, so it is touched only when bits really
        // spill over. Clear padding in the source ensures that.
        if (const auto rest = uint8_t(bits << (8 - shift)); rest != 0) row[byte] |= rest;
    }
}

}  // namespace

void QDMonoGlyphList::add(const GlyphBitmap& bitmap) {
    if (YRipIRectIsEmpty(YRipIRectIntersect(bitmap.bounds(), area_))) return;
    Entry& entry = entries_.emplace_back(bitmap);
    const int32_t rowBytes = (bitmap.width + 7) / 8;
    for (int32_t row = 0; row < bitmap.height; ++row) {
        const uint8_t* bits = bitmap.bits + row * bitmap.pitch;
        entry.bits.insert(entry.bits.end(), bits, bits + rowBytes);
        // The padding of a row may hold anything.
        if (bitmap.width % 8) entry.bits.back() &= uint8_t(0xFF00 >> bitmap.width % 8);
    }
    // The copied rows are packed, so the caller's pitch no longer applies.
    entry.bitmap.pitch = rowBytes;
}

void QDMonoGlyphList::flush(YRipRenderer& renderer, const std::shared_ptr<const RecordedText>& text) {
    constexpr int32_t enoughRows = 512;
    for (std::span<const Entry> rest = entries_; !rest.empty();) {
        YRipIRect box = rest.front().bitmap.bounds();
        size_t count = 1;
        // The first glyph is always taken, so the loop advances even if it alone is too high. The
        // height is tested before each glyph is added, so a box may end up above 512 rows.
        for (; count < rest.size() && box.height() < enoughRows; ++count)
            box = YRipIRectUnion(box, rest[count].bitmap.bounds());

        YRipBitMask merged;
        YRipBitMaskInit(merged, box.width(), box.height());
        // The box encloses the whole group, so no offset into it is negative.
        for (const auto& [bitmap, bits] : rest.first(count))
            for (int32_t row = 0; row < bitmap.height; ++row)
                QDMonoBitmapOr({merged.row(bitmap.y - box.bottom + row), size_t(merged.stride)}, bitmap.x - box.left,
                               {&bits[size_t(row * bitmap.pitch)], size_t(bitmap.pitch)});
        YRipFillMonoBitmap(
            renderer, {merged.bits.data(), merged.width, merged.height, box.left, box.bottom, merged.stride, text});
        rest = rest.subspan(count);
    }
    entries_.clear();
}

}  // namespace nimbrel
