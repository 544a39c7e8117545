// Glyphs that have been rasterised, kept within a budget of memory for all faces together.
#pragma once

#include <vector>

#include "fonts/engine/face.h"

namespace nimbrel {

enum class GlyphMode : uint8_t { Mono = 1, Gray = 8, Lcd = 24, Outline = 25 };

/// A glyph at one scale, as a bitmap or as an outline. One that has no ink, or that failed to load, is empty.
struct FontGlyph {
    Bytes pixels;       ///< Rows from the top, `pitch` bytes apart.
    int32_t width = 0;  ///< In samples, of which an LCD bitmap has three per pixel.
    int32_t rows = 0;
    int32_t pitch = 0;
    int32_t left = 0;  ///< From the origin to the bitmap's left edge.
    int32_t top = 0;   ///< From the origin up to the bitmap's top edge.

    std::vector<float> path;  ///< As QDGlyphOutlineToPath gives it.
};

/// All that decides how the glyphs of a face are rasterised.
struct StrikeKey {
    const QDFontFaceRec* face = nullptr;
    FaceScale scale;
    GlyphMode mode = GlyphMode::Gray;
    bool embolden = false;
    bool smallSize = false;
    uint32_t weight = 0;  ///< Of a substitute.

    auto operator<=>(const StrikeKey&) const = default;
};

/// The glyphs of one key. They only grow in number, and stay in place as long as someone holds the strike, even when
/// the cache has dropped it. Its face's lock guards it.
class Strike {
public:
    explicit Strike(const StrikeKey& key) : key_(key) {}

    const StrikeKey& key() const { return key_; }

    const FontGlyph* find(uint64_t id) const {
        const auto found = glyphs_.find(id);
        return found == glyphs_.end() ? nullptr : &found->second;
    }
    const FontGlyph& add(uint64_t id, FontGlyph glyph);

private:
    StrikeKey key_;
    std::unordered_map<uint64_t, FontGlyph> glyphs_;
};

/// Finds or makes a strike. Those that have gone unused the longest make room.
std::shared_ptr<Strike> obtainStrike(const StrikeKey& key);

void dropCachedGlyphs(const QDFontFaceRec& face);

size_t cachedGlyphBytes();
inline constexpr size_t glyphCacheBudget = size_t(8) << 20;

}  // namespace nimbrel
