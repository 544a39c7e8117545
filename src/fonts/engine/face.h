// One open face of the rasteriser, and its way from codes and names to glyph numbers.
#pragma once

#include <freetype/ftglyph.h>
#include <freetype/ftmodapi.h>

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "fonts/vertical_forms.h"
#include "geometry/public_types.h"
#include "platform/mapped_file.h"
#include "support/ownership.h"

namespace nimbrel {

/// The rasteriser's library. Its faces work side by side, but open and close under the lock.
struct FreeTypeLibrary {
    FreeTypeLibrary();

    FT_MemoryRec_ memory;
    Owned<FT_Library, FT_Done_Library> handle;
    std::mutex lock;
};

/// A glyph matrix, split into the whole pixel sizes that glyphs are loaded at and what is left to apply to them.
struct FaceScale {
    using Matrix = std::array<int32_t, 4>;  ///< xx, xy, yx and yy in 16.16.
    static constexpr Matrix identity = {QUFixedOne, 0, 0, QUFixedOne};

    uint32_t width = 1;
    uint32_t height = 1;
    Matrix residual = identity;

    auto operator<=>(const FaceScale&) const = default;
};

struct DesignAxis {
    size_t index;
    int32_t minimum, maximum;
};

/// A multiple-master substitute's advances of one glyph in 1/1000 em, by Width and then by Weight coordinate.
using AdvanceCorners = std::array<std::array<int32_t, 2>, 2>;

/// What makes a multiple-master face a substitute that can take any weight and width.
struct SubstituteAxes {
    DesignAxis weight, width;
    size_t count;
    bool sans;
    std::unordered_map<uint32_t, AdvanceCorners> advances;
};

struct GlyphCloser {
    void operator()(FT_Glyph glyph) const { FT_Done_Glyph(glyph); }
};
using GlyphPtr = std::unique_ptr<FT_GlyphRec, GlyphCloser>;

/// A glyph's outline at a large size, from which it is scaled to smaller ones.
struct MasterGlyph {
    /// Why there is no outline.
    FT_Error error = 0;
    GlyphPtr outline;
};

/// The masters of one face. Once those of all faces take too much memory, a face that needs another drops its own.
class MasterGlyphs {
public:
    MasterGlyphs() = default;
    ~MasterGlyphs() { clear(); }
    MasterGlyphs(const MasterGlyphs&) = delete;
    MasterGlyphs& operator=(const MasterGlyphs&) = delete;

    MasterGlyph& obtain(uint32_t glyph, uint32_t pixels) {
        constexpr size_t mostBytes = size_t(32) << 20;
        if (bytesOfAllFaces > mostBytes) clear();
        return glyphs_[uint64_t{pixels} << 32 | glyph];
    }

    void noteGrowth(size_t bytes) {
        bytes_ += bytes;
        bytesOfAllFaces += bytes;
    }

private:
    void clear() {
        glyphs_.clear();
        bytesOfAllFaces -= std::exchange(bytes_, 0);
    }

    static inline std::atomic<size_t> bytesOfAllFaces{0};

    std::unordered_map<uint64_t, MasterGlyph> glyphs_;
    size_t bytes_ = 0;
};

/// Documents and threads share faces: hold `lock` for every use, and never while drawing.
struct QDFontFaceRec {
    /// `program` or `file` must be what `face` was opened from.
    QDFontFaceRec(std::shared_ptr<FreeTypeLibrary> library, FT_Face face, Bytes program,
                  std::optional<MappedFile> file = std::nullopt);
    ~QDFontFaceRec();

    const std::shared_ptr<FreeTypeLibrary> library;
    const FT_Face face;
    const Bytes program;
    const std::optional<MappedFile> file;
    const bool isSfnt;
    const bool nativeHinting;  ///< Its glyphs are put together by their hinting instructions.

    std::mutex lock;
    FaceScale scale;
    std::array<uint32_t, 2> pixelSize{};  ///< What the rasteriser was last told.
    MasterGlyphs masters;
    std::vector<FT_Vector> scaledPoints;  ///< What the glyph slot shows, when it is scaled from a master.
    std::optional<SubstituteAxes> axes;
    std::optional<GlyphPairs> verticalPairs;

    bool hasCharmap(FT_Encoding encoding) const { return face->charmap && face->charmap->encoding == encoding; }
    /// The rasteriser calls its formats "TrueType", "Type 1", "CFF" and so on.
    bool hasFormat(std::string_view format) const;
    bool hasTable(std::string_view tag) const;
    /// 0 for a glyph without a name.
    QUAtom nameOf(uint32_t glyph) const;
    /// 0 when the program has no glyph of that name.
    uint32_t glyphNamed(QUAtom name) const;
    /// A table of an sfnt face; empty when there is none.
    Bytes table(std::string_view tag) const;
};

using FacePtr = std::shared_ptr<QDFontFaceRec>;

/// What a PDF font says that bears on the choice of a charmap.
struct CharmapFlags {
    bool latinEncoding = false;  ///< WinAnsiEncoding or MacRomanEncoding.
    bool nonsymbolic = false;

    auto operator<=>(const CharmapFlags&) const = default;
};

/// Chooses the charmap of a face just opened. Without `select`, an sfnt face keeps one that it already has.
void QDFontFaceSelectCharmap(QDFontFaceRec& face, CharmapFlags flags, bool select);

/// Through the current charmap; a face without one takes the code for the glyph. 0 when there is none.
uint32_t QDFontFaceGetGlyphIndex(const QDFontFaceRec& face, uint32_t code);

/// A one-byte code through whichever charmap of the face that is not Unicode has it; else 0.
uint32_t glyphInByteCharmaps(QDFontFaceRec& face, uint8_t code);

/// A Unicode value through the face's Unicode charmap, even when another is selected.
uint32_t glyphOfCharacter(QDFontFaceRec& face, char16_t character);

uint32_t QDFontFaceGetVerticalGlyph(QDFontFaceRec& face, uint32_t glyph);

}  // namespace nimbrel
