// Masks of one bit per pixel, and their conversion to bytes.
#pragma once

#include "raster/surfaces/alpha_plane.h"
#include "support/bytes.h"

#include <vector>

namespace nimbrel {

/// One bit per pixel, most significant first; 1 means painted.
struct YRipBitMask {
    int32_t width = 0;
    int32_t height = 0;
    int32_t stride = 0;  ///< bytes per row, whole 32-bit words
    Bytes bits;

    uint8_t* row(int32_t y) { return bits.data() + static_cast<ptrdiff_t>(y) * stride; }
    const uint8_t* row(int32_t y) const { return bits.data() + static_cast<ptrdiff_t>(y) * stride; }
};

/// Gives the mask `width` x `height` clear bits. Raises "out of memory".
void YRipBitMaskInit(YRipBitMask& mask, int32_t width, int32_t height);

/// Sets the part of a rectangle that lies in the mask.
void YRipBitMaskSetRect(YRipBitMask& mask, int32_t x, int32_t y, int32_t width, int32_t height);

/// Writes 255 for every set bit and 0 for every other into a plane of the mask's size.
/// A mask without bits stands for "everything painted".
void YRipBitMaskToAlpha(const YRipBitMask& mask, YRipAlphaPlane& plane);

inline void setBitsOfByte(uint8_t& byte, unsigned bits, bool set) {
    byte = static_cast<uint8_t>(set ? byte | bits : byte & ~bits);
}

/// Sets or clears `count` bits of a row, at least one, from bit `first` on.
void setBitRun(uint8_t* bits, int32_t first, int32_t count, bool set);

/// Turns `count` bits of a row, from bit `first` on, into bytes of 255 and 0.
void expandBits(const uint8_t* bits, int32_t first, int32_t count, uint8_t* out);

}  // namespace nimbrel
