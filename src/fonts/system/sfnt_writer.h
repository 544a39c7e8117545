// Writes TrueType and OpenType files.
#pragma once

#include <map>
#include <span>

#include "support/bytes.h"

namespace nimbrel {

struct SfntTable {
    std::string_view tag;
    ByteView bytes;
};

namespace sfntVersion {
inline constexpr uint32_t TrueType = 0x00010000;
}

/// The tables' data lie in the order given, each on a multiple of `alignment` bytes; the directory is in the order of
/// the tags. All checksums are worked out afresh.
Bytes joinSfntTables(uint32_t version, std::span<const SfntTable> tables, size_t alignment = 4);

/// A cmap subtable of format 4. It has room for about 8000 codes that are far from each other.
Bytes makeCmapSegments(const std::map<uint16_t, uint16_t>& glyphOfCode);

}  // namespace nimbrel
