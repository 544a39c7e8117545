// Reading packed fields: samples of functions and meshes, and hint tables. CodePacker writes them.
#pragma once

#include "support/bytes.h"

namespace nimbrel {

/// The field of 0 to 32 bits at a bit position, most significant bit first. Bits beyond the data are 0.
inline uint32_t readBitField(ByteView data, uint64_t position, int32_t bits) {
    const uint64_t end = position + uint64_t(bits);
    uint64_t gathered = 0;
    for (uint64_t byte = position / 8; byte * 8 < end; ++byte)
        gathered = gathered << 8 | (byte < data.size() ? data[byte] : 0u);
    return uint32_t(gathered >> (-end & 7) & ((uint64_t{1} << bits) - 1));
}

}  // namespace nimbrel
