/*
 * Converts FaxRow's list of colour changes from and to packed pixels. Reading compares whole bytes
 * with the current colour; writing starts from a white row and inverts the black runs, which
 * serves both polarities alike.
 */
#include "support/fax_row.h"

#include <algorithm>
#include <bit>

namespace nimbrel {
namespace {

/// Inverts the pixels from `start` up to `end`, which all have one colour.
void invertRun(uint8_t* row, uint32_t start, uint32_t end) {
    // The run must not be empty, since the last byte is found from end - 1.
    uint8_t* const first = row + start / 8;
    uint8_t* const last = row + (end - 1) / 8;
    const auto head = uint8_t(0xFF >> start % 8);
    // With (end - 1) % 8 = 4, 0xFF00 >> 5 leaves 0xF8 in the low byte: the five leftmost pixels.
    const auto tail = uint8_t(0xFF00 >> ((end - 1) % 8 + 1));
    if (first == last) {
        *first ^= head & tail;
        return;
    }
    if (last - first > 1) std::fill(first + 1, last, uint8_t(~first[1]));
    *first ^= head;
    *last ^= tail;
}

}  // namespace

void FaxRow::assign(ByteView pixels, bool blackIs1) {
    clear();
    const int32_t width = int32_t(std::min<size_t>(columns_, pixels.size() * 8));
    uint8_t colour = blackIs1 ? 0x00 : 0xFF;
    for (int32_t x = 0; x < width;) {
        // Pixels of the other colour become ones, and those left of x are shifted out. White 0xFF
        // against 0xF0 gives 0x0F, whose four leading zeros move x to 4.
        const auto differing = uint8_t((pixels[x / 8] ^ colour) << x % 8);
        if (differing == 0) {
            x += 8 - x % 8;
        } else if (x += std::countl_zero(differing); x < width) {
            changes_.push_back(x);
            colour = ~colour;
        }
    }
    if (endsBlack()) changeAt(width);
    close();
}

void FaxRow::appendTo(Bytes& out, bool blackIs1) const {
    const size_t start = out.size();
    out.resize(start + bytesFor(columns_), blackIs1 ? 0x00 : 0xFF);
    uint8_t* const row = &out[start];
    forEachBlackRun([row](int32_t first, int32_t end) { invertRun(row, first, end); });
}

}  // namespace nimbrel
