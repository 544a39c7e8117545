/*
 * Cuts a TrueType font down to chosen glyphs while leaving the glyph numbering alone.
 * subsetOutlines first checks the tables, then widens the choice to all components, and from that
 * one set of flags writes new outlines with their locations and blanks the metrics of the rest.
 * Both later steps must get the same flags, or outlines and metrics would disagree about which
 * glyphs exist.
 */
#include "fonts/embed/outline_subset.h"

namespace nimbrel {
namespace {

constexpr size_t tableAlignment = 4;

// Rounds the size up to a multiple of the alignment, which must not be 0: with 4, a size of 5
// becomes 8 and 8 stays.
void pad(Bytes& bytes, size_t alignment) { bytes.resize((bytes.size() + alignment - 1) / alignment * alignment); }

// Holds the outlines and their locations once they are checked, so the methods can index any glyph
// below the count, and the location behind it, without further tests.
class Outlines {
public:
    explicit Outlines(const SfntFace& face)
        : glyf_(face.wholeTable("glyf", error::CannotSubsetFont)),
          locations_(face.locations()),
          glyphCount_(face.glyphCount()),
          entrySize_(locations_.isLong() ? 4 : 2) {
        const size_t locaSize = face.wholeTable("loca", error::CannotSubsetFont).size();
        // There is one location more than glyphs, since each outline ends where the next begins:
        // 100 glyphs in the short format need 202 bytes.
        require(!face.head().empty() && locaSize >= (glyphCount_ + 1) * entrySize_, error::CannotSubsetFont);
        // So no outline overlaps another, and neither reading nor copying them all can take longer than the font does.
        for (size_t glyph = 0; glyph < glyphCount_; ++glyph)
            require(locations_.offset(glyph) <= locations_.offset(glyph + 1), error::CannotSubsetFont);
    }

    std::vector<bool> closureOf(std::span<const uint16_t> glyphs) const {
        std::vector<bool> kept(glyphCount_);
        std::vector<uint16_t> found;
        // Marks a glyph at the moment it is queued, so each is queued once at most, and outlines
        // that refer to each other in a circle still come to an end.
        const auto keep = [&](uint16_t glyph) {
            if (!kept[glyph]) found.push_back(glyph);
            kept[glyph] = true;
        };
        // Requested glyphs that the face lacks are dropped silently, while a component out of
        // range below is an error.
        for (const uint16_t glyph : glyphs)
            if (glyph < glyphCount_) keep(glyph);
        while (!found.empty()) {
            const FontTable outline = outlineOf(found.back());
            found.pop_back();
            for (const uint16_t component : componentsOf(outline)) {
                require(component < glyphCount_, error::CannotSubsetFont);
                keep(component);
            }
        }
        return kept;
    }

    /// The last advance stays, since it is that of all glyphs behind it too.
    Bytes metricsOf(const std::vector<bool>& kept, const SfntFace& face) const {
        constexpr size_t countOffset = 34;
        const size_t advances = face.table("hhea").u16(countOffset);
        const ByteView whole = face.wholeTable("hmtx", error::CannotSubsetFont).bytes();
        Bytes hmtx(whole.begin(), whole.end());
        for (size_t glyph = 0; glyph < glyphCount_; ++glyph) {
            const bool hasAdvance = glyph < advances;
            // The first glyphs have 4 bytes each, an advance and a bearing, and the others a
            // bearing of 2 bytes. With 3 advances, glyph 5 starts at 4 * 3 + 2 * 2 = 16, which is
            // 2 * (3 + 5).
            const size_t start = hasAdvance ? 4 * glyph : 2 * (advances + glyph), size = hasAdvance ? 4 : 2;
            if (!kept[glyph] && glyph + 1 != advances && start + size <= hmtx.size())
                std::fill_n(hmtx.begin() + ptrdiff_t(start), size, 0);
        }
        return hmtx;
    }

    OutlineTables withOnly(const std::vector<bool>& kept, size_t alignment) const {
        alignment = possibleAlignment(alignment);
        OutlineTables tables;
        const auto appendLocation = [&] {
            // The short format stores half the offset, so every outline has to start on an even
            // byte.
            appendBigEndian(tables.loca, tables.glyf.size() / (locations_.isLong() ? 1 : 2), entrySize_);
        };
        for (size_t glyph = 0; glyph < glyphCount_; ++glyph) {
            // Written for dropped glyphs too: two equal locations in a row mark an empty outline.
            appendLocation();
            if (!kept[glyph]) continue;
            const ByteView outline = outlineOf(glyph).bytes();
            tables.glyf.insert(tables.glyf.end(), outline.begin(), outline.end());
            pad(tables.glyf, alignment);
        }
        appendLocation();
        // Comes after the last location, so this padding counts as no part of the last outline.
        pad(tables.glyf, tableAlignment);
        return tables;
    }

private:
    FontTable outlineOf(size_t glyph) const {
        const size_t begin = locations_.offset(glyph), end = locations_.offset(glyph + 1);
        // The length of the table may leave out the last outline's padding.
        require(end < glyf_.size() + tableAlignment, error::CannotSubsetFont);
        return glyf_.part(begin, end - begin);
    }

    /// None for a simple outline.
    static std::vector<uint16_t> componentsOf(FontTable outline) {
        enum Flag { LongArguments = 0x0001, Scale = 0x0008, More = 0x0020, TwoScales = 0x0040, Matrix = 0x0080 };
        // The contour count and the four bounds, 2 bytes each, come first.
        constexpr size_t firstComponent = 10;
        std::vector<uint16_t> components;
        // A negative contour count marks a composite outline.
        if (outline.s16(0) >= 0) return components;
        ByteReader reader(outline.part(firstComponent).bytes(), error::CannotSubsetFont);
        uint16_t flags;
        do {
            flags = reader.u16();
            components.push_back(reader.u16());
            reader.skip(flags & LongArguments ? 4 : 2);
            // At most one of the three transformations is skipped, as 2, 4 or 8 bytes. Flags
            // 0x0021 mean long arguments, no transformation and another component, so that record
            // takes 2 + 2 + 4 = 8 bytes.
            reader.skip(flags & Scale ? 2 : flags & TwoScales ? 4 : flags & Matrix ? 8 : 0);
        } while (flags & More);
        return components;
    }

    /// The short format of loca has 16 bits for half an offset.
    size_t possibleAlignment(size_t wanted) const {
        if (locations_.isLong()) return wanted;
        // Assumes full padding for each glyph. At alignment 4, 1000 glyphs and 100000 bytes need
        // up to 104000 and fit under 131070; 130000 bytes would not, and fall back to 2.
        const bool hasRoom = glyf_.size() + wanted * glyphCount_ <= 2 * size_t(UINT16_MAX);
        return hasRoom ? std::max<size_t>(wanted, 2) : 2;
    }

    FontTable glyf_;
    GlyphLocations locations_;
    size_t glyphCount_;
    int entrySize_;
};

}  // namespace

OutlineTables subsetOutlines(const SfntFace& face, std::span<const uint16_t> glyphs, size_t alignment) {
    const Outlines outlines(face);
    const std::vector<bool> kept = outlines.closureOf(glyphs);
    OutlineTables tables = outlines.withOnly(kept, alignment);
    tables.hmtx = outlines.metricsOf(kept, face);
    return tables;
}

}  // namespace nimbrel
