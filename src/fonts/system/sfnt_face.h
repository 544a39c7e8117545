// The tables of one face of a TrueType or OpenType file, or of a collection.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "fonts/font_table.h"
#include "platform/mapped_file.h"

namespace nimbrel {

inline constexpr uint16_t macintoshPlatform = 1;
inline constexpr uint16_t windowsPlatform = 3;

struct SfntDirectory {
    static constexpr size_t headerSize = 12;
    static constexpr size_t entrySize = 16;

    struct Entry {
        std::string_view tag;
        uint32_t checksum, offset, length;
    };

    FontTable bytes;  ///< The header and the entries as they are stored.
    std::vector<Entry> entries;

    /// nullopt when the file has no such face. The result points into `file`.
    static std::optional<SfntDirectory> read(FontTable file, uint32_t faceIndex);
    std::optional<Entry> find(std::string_view tag) const;
};

/// The advances of hmtx or vmtx. Glyphs past the last metric take its advance.
class Advances {
public:
    Advances(FontTable header, FontTable metrics)
        : metrics_(metrics), count_(metrics.fitting(header.u16(metricCountOffset), 0, 4)) {}

    bool empty() const { return count_ == 0; }
    uint16_t of(size_t glyph) const { return empty() ? 0 : metrics_.u16(4 * std::min(glyph, count_ - 1)); }

private:
    static constexpr size_t metricCountOffset = 34;

    FontTable metrics_;
    size_t count_;
};

/// Where loca says that the glyphs lie in glyf.
class GlyphLocations {
public:
    GlyphLocations(FontTable head, FontTable loca) : loca_(loca), long_(head.u16(locaFormatOffset) == 1) {}

    bool isLong() const { return long_; }
    uint32_t stored(size_t glyph) const { return long_ ? loca_.u32(4 * glyph) : loca_.u16(2 * glyph); }
    size_t offset(size_t glyph) const { return long_ ? stored(glyph) : 2 * stored(glyph); }
    bool hasOutline(size_t glyph) const { return stored(glyph + 1) > stored(glyph); }

private:
    static constexpr size_t locaFormatOffset = 50;

    FontTable loca_;
    bool long_;
};

class SfntFace {
public:
    /// Null when the file cannot be read or has no such face. The last few faces are kept mapped.
    static std::shared_ptr<const SfntFace> open(const std::string& path, uint32_t faceIndex);
    static std::shared_ptr<const SfntFace> from(std::optional<MappedFile> file, uint32_t faceIndex);
    static void forgetOpenFaces();

    SfntFace(MappedFile file, SfntDirectory directory) : file_(std::move(file)), directory_(std::move(directory)) {}

    const SfntDirectory& directory() const { return directory_; }
    bool isInCollection() const { return FontTable(file_.bytes()).tag(0) == "ttcf"; }
    bool has(std::string_view tag) const { return directory_.find(tag).has_value(); }
    /// Empty when the table is missing or does not lie wholly in the file.
    FontTable table(std::string_view tag) const;

    /// Fails when the table is missing or does not lie wholly in the file.
    FontTable wholeTable(std::string_view tag, QUErrorCode code) const;

    /// Empty unless it has the right magic number.
    FontTable head() const;
    uint16_t unitsPerEm() const { return head().u16(18); }
    uint16_t glyphCount() const { return table("maxp").u16(4); }
    Advances advanceWidths() const { return {table("hhea"), table("hmtx")}; }
    Advances advanceHeights() const { return {table("vhea"), table("vmtx")}; }
    GlyphLocations locations() const { return {head(), table("loca")}; }

    /// Rounded; 0 when it cannot be told.
    uint16_t widthInThousandths(uint16_t glyph) const;
    /// Only a licence of exactly "restricted" forbids it; so does a missing OS/2 table.
    bool isEmbeddable() const;

private:
    MappedFile file_;
    SfntDirectory directory_;
};

/// A font of one face's tables other than its outlines and bitmaps; empty when the face cannot be read.
Bytes YTFBuildFaceFont(const std::string& path, uint32_t faceIndex);

}  // namespace nimbrel
