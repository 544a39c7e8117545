// From the codes of a run to its rasterised glyphs.
#pragma once

#include "fonts/engine/glyph_cache.h"
#include "fonts/engine/render_font.h"
#include "geometry/matrix.h"

namespace nimbrel {

/// A face of a render font at the transform of one run.
struct QDGlyphScaler {
    const QDRenderFont* renderFont;
    QDRenderFace* face;  ///< Never a composite.
    FaceScale scale;
    int32_t xPixels, yPixels;  ///< Of an em, rounded.
    FloatMatrix matrix;        ///< From em to device pixels, without a synthetic slant.
};

/// `matrix` maps em to device pixels. A substitute is slanted here when it stands in for an italic font.
QDGlyphScaler QDGlyphScalerNew(const QDRenderFont& renderFont, QDRenderFace& face, const FloatMatrix& matrix);

/// Skews glyph space by a synthetic italic angle in degrees: along x, or for vertical writing along y.
FloatMatrix QDTextMatrixApplyOblique(const FloatMatrix& matrix, int32_t angle, bool vertical);

enum class CodeKind {
    Simple,      ///< A code of a simple font, with its glyph name.
    Character,   ///< A Unicode value.
    GlyphIndex,  ///< A glyph number, or a CID of a CID-keyed program.
};

struct ShownGlyph {
    uint32_t code = 0;
    QUAtom name = 0;
    int16_t width = 0;  ///< In thousandths of an em.
    bool verticalForm = false;
    CharCode shownCode{};  ///< The one in the string, where that is of a CID font.
    /// Its origin: first in em from that of the run, then in device pixels.
    float x = 0;
    float y = 0;
};

/// Fills `found` with the glyph of each entry, or null. The glyphs stay valid while the returned strike is held.
[[nodiscard]] std::shared_ptr<const Strike> QDGlyphLookup(const QDGlyphScaler& scaler, GlyphMode mode, CodeKind kind,
                                                          std::span<const ShownGlyph> shown, const FontGlyph** found);

/// The glyph numbers of the entries in the face, or 0 for those that draw nothing.
std::vector<uint32_t> glyphNumbers(const QDGlyphScaler& scaler, CodeKind kind, std::span<const ShownGlyph> shown);

}  // namespace nimbrel
