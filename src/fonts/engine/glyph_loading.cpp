#include "fonts/engine/glyph_loading.h"

#include <freetype/ftbitmap.h>
#include <freetype/ftmm.h>
#include <freetype/ftoutln.h>

#include "fonts/engine/glyph_outline.h"
#include "platform/system.h"
#include "support/call_bounds.h"
#include "support/complete.h"
#include "support/error.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

constexpr FT_Fixed fixedOne = 0x10000;
constexpr FT_Pos pixel = 64;
constexpr FT_Int32 unhinted = FT_LOAD_NO_BITMAP | FT_LOAD_NO_HINTING | FT_LOAD_IGNORE_TRANSFORM;
constexpr FT_Int32 autohintedMono = FT_LOAD_NO_BITMAP | FT_LOAD_TARGET_MONO | FT_LOAD_FORCE_AUTOHINT;

FT_Int32 loadFlagsFor(GlyphMode mode, bool smallSize) {
    switch (mode) {
        case GlyphMode::Mono: return smallSize ? autohintedMono : unhinted | FT_LOAD_TARGET_MONO;
        case GlyphMode::Lcd: return unhinted | FT_LOAD_TARGET_LCD;
        default: return unhinted;
    }
}

/// Instructions that fail halfway leave a glyph in pieces. It is then better off without them.
FT_Error loadWithOwnHints(FT_Face face, uint32_t glyph, FT_Int32 flags) {
    const FT_Int32 hinted = (flags & ~FT_LOAD_NO_HINTING) | FT_LOAD_NO_AUTOHINT;
    if (FT_Load_Glyph(face, glyph, hinted | FT_LOAD_PEDANTIC) == 0) return FT_Err_Ok;
    return FT_Load_Glyph(face, glyph, flags);
}

using PixelSize = std::array<uint32_t, 2>;

FT_Error runProgram(QDFontFaceRec& face, uint32_t glyph, PixelSize size, FT_Int32 flags) {
    checkTime();  // Subroutines that call each other can keep a short program busy for a second.
    if (face.pixelSize != size) {
        if (const FT_Error error = FT_Set_Pixel_Sizes(face.face, size[0], size[1])) return error;
        face.pixelSize = size;
    }
    if (const FT_Error error = (face.nativeHinting ? loadWithOwnHints : FT_Load_Glyph)(face.face, glyph, flags))
        return error;
    return face.face->glyph->format == FT_GLYPH_FORMAT_OUTLINE ? FT_Err_Ok : FT_Err_Invalid_Glyph_Format;
}

const FT_Outline& outlineOf(const GlyphPtr& glyph) { return reinterpret_cast<FT_OutlineGlyph>(glyph.get())->outline; }

MasterGlyph loadMaster(QDFontFaceRec& face, uint32_t glyph, uint32_t pixels, FT_Int32 flags) {
    MasterGlyph master;
    FT_Glyph copy = nullptr;
    master.error = runProgram(face, glyph, {pixels, pixels}, flags);
    if (!master.error) master.error = FT_Get_Glyph(face.face->glyph, &copy);
    master.outline.reset(copy);
    const size_t points = copy ? outlineOf(master.outline).n_points : 0;
    const size_t bytes = sizeof(MasterGlyph) + sizeof(FT_OutlineGlyphRec) + points * (sizeof(FT_Vector) + 1);
    face.masters.noteGrowth(bytes);
    return master;
}

/// Puts a glyph into the slot at the whole pixel sizes of the face's scale. The program of a glyph can run for long, so
/// it runs for a few large sizes only, from which the others are scaled. Which one serves a size depends on that size
/// alone, so that a page looks the same whatever else has been drawn.
FT_Error loadAtPixelSize(QDFontFaceRec& face, uint32_t glyph, FT_Int32 flags) {
    constexpr uint32_t smallestMaster = 256;
    const PixelSize size = {face.scale.width, face.scale.height};
    if (face.axes || flags & FT_LOAD_FORCE_AUTOHINT) return runProgram(face, glyph, size, flags);

    const uint32_t pixels = std::bit_ceil(std::max({size[0], size[1], smallestMaster}));
    MasterGlyph& master = face.masters.obtain(glyph, pixels);
    if (!master.outline && !master.error) master = complete([&] { return loadMaster(face, glyph, pixels, flags); });
    if (master.error) return master.error;

    // All but the points stays that of the master, which lives until the next glyph is loaded.
    const FT_Outline& outline = outlineOf(master.outline);
    face.scaledPoints.assign(outline.points, outline.points + outline.n_points);
    FT_GlyphSlot slot = face.face->glyph;
    slot->format = FT_GLYPH_FORMAT_OUTLINE;
    slot->outline = outline;
    slot->outline.points = face.scaledPoints.data();
    const FT_Fixed unit = fixedOne / pixels;
    const FT_Matrix matrix{size[0] * unit, 0, 0, size[1] * unit};
    FT_Outline_Transform(&slot->outline, &matrix);
    return FT_Err_Ok;
}

void applyResidual(QDFontFaceRec& face) {
    if (face.scale.residual == FaceScale::identity) return;
    const auto [xx, xy, yx, yy] = face.scale.residual;
    const FT_Matrix matrix{xx, xy, yx, yy};
    FT_Outline_Transform(&face.face->glyph->outline, &matrix);
}

FT_Error loadOutline(QDFontFaceRec& face, uint32_t glyph, FT_Int32 flags) {
    if (const FT_Error error = loadAtPixelSize(face, glyph, flags)) return error;
    applyResidual(face);
    return FT_Err_Ok;
}

/// About how long the edges are together, with a pixel for each point.
int64_t lengthOf(const FT_Outline& outline) {
    int64_t length = 0;
    FT_Vector last{};
    for (const FT_Vector& point : std::span(outline.points, size_t(outline.n_points))) {
        length += std::abs(point.x - last.x) + std::abs(point.y - last.y) + pixel;
        last = point;
    }
    return length;
}

/// Leaves a very crowded outline as it is, for the renderer to fill.
FT_Error renderSlot(QDFontFaceRec& face, GlyphMode mode) {
    constexpr int64_t crowdedRow = 128;
    FT_BBox box;
    FT_Outline_Get_CBox(&face.face->glyph->outline, &box);
    if (std::max(box.xMax - box.xMin, box.yMax - box.yMin) > limit::glyphBitmapSide * pixel)
        return FT_Err_Raster_Overflow;
    const int64_t width = (box.xMax - box.xMin) / pixel, height = (box.yMax - box.yMin) / pixel;
    // FreeType looks for each pixel of an edge among those that its row has already.
    const int64_t length = lengthOf(face.face->glyph->outline) / pixel;
    const int64_t edgePixelsInRow = std::min(width, length / std::max<int64_t>(height, 1));
    if (edgePixelsInRow > crowdedRow) return FT_Err_Ok;
    checkTime();
    return FT_Render_Glyph(face.face->glyph, mode == GlyphMode::Mono  ? FT_RENDER_MODE_MONO
                                             : mode == GlyphMode::Lcd ? FT_RENDER_MODE_LCD
                                                                      : FT_RENDER_MODE_NORMAL);
}

/// A 64th of the height, from one pixel to three. The numbers are given.
FT_Error emboldenBitmap(QDFontFaceRec& face) {
    const FT_GlyphSlot slot = face.face->glyph;
    const FT_Pos strength = std::min<FT_Pos>(face.scale.height, 3 * pixel);
    if (strength < pixel || slot->format != FT_GLYPH_FORMAT_BITMAP || !slot->bitmap.buffer) return FT_Err_Ok;
    if (const FT_Error error = FT_GlyphSlot_Own_Bitmap(slot)) return error;
    return FT_Bitmap_Embolden(slot->library, &slot->bitmap, strength, strength);
}

// ---- Substitutes ----

/// In 1/1000 em; 0 for a glyph that cannot be loaded.
int32_t advanceOf(FT_Face face, uint32_t glyph) {
    // The rasteriser's quick way to an advance does not follow the blend of a multiple-master font.
    if (FT_Load_Glyph(face, glyph, FT_LOAD_NO_SCALE) != 0 || face->units_per_EM == 0) return 0;
    return int32_t(FT_MulDiv(face->glyph->metrics.horiAdvance, 1000, face->units_per_EM));
}

FT_Error setBlend(QDFontFaceRec& face, FT_Fixed weight, FT_Fixed width) {
    std::array<FT_Fixed, T1_MAX_MM_AXIS> coordinates;
    coordinates.fill(fixedOne / 2);
    coordinates[face.axes->weight.index] = weight;
    coordinates[face.axes->width.index] = width;
    return FT_Set_MM_Blend_Coordinates(face.face, FT_UInt(face.axes->count), coordinates.data());
}

const AdvanceCorners& advanceCornersOf(QDFontFaceRec& face, uint32_t glyph) {
    if (const auto known = face.axes->advances.find(glyph); known != face.axes->advances.end()) return known->second;
    const AdvanceCorners corners = complete([&] {
        AdvanceCorners advances;
        for (const int width : {0, 1}) {
            for (const int weight : {0, 1}) {
                setBlend(face, weight * fixedOne, width * fixedOne);
                advances[width][weight] = advanceOf(face.face, glyph);
            }
        }
        return advances;
    });
    return face.axes->advances.emplace(glyph, corners).first->second;
}

FT_Fixed QDMMWidthCoordinate(QDFontFaceRec& face, uint32_t glyph, int64_t width, int64_t weight) {
    const auto atWeight = [&](const auto& advances) {
        return advances[0] + (advances[1] - advances[0]) * weight / 1000;
    };
    const AdvanceCorners& corners = advanceCornersOf(face, glyph);
    const int64_t smallest = atWeight(corners[0]), largest = atWeight(corners[1]);
    return largest == smallest ? 0 : (width - smallest) * fixedOne / (largest - smallest);
}

FT_Error QDFontFaceSetDesign(QDFontFaceRec& face, uint32_t glyph, int32_t width, int32_t weight) {
    const SubstituteAxes& axes = *face.axes;
    weight = std::clamp(axes.sans ? weight + weight / 2 : weight, axes.weight.minimum, axes.weight.maximum);
    width = std::clamp(width, axes.width.minimum, axes.width.maximum);
    return setBlend(face, weight * fixedOne / 1000, QDMMWidthCoordinate(face, glyph, width, weight));
}

/// A glyph is narrowed as far as it must be, but widened by a quarter at most and then centred.
void fitLoadedOutline(QDFontFaceRec& face, int32_t advance, int32_t width) {
    if (advance <= 0) return;
    const FT_Matrix stretch{std::min(FT_DivFix(width, advance), fixedOne * 5 / 4), 0, 0, fixedOne};
    const FT_Long spare = width - FT_MulFix(advance, stretch.xx);
    FT_Outline& outline = face.face->glyph->outline;
    FT_Outline_Transform(&outline, &stretch);
    FT_Outline_Translate(&outline, FT_MulDiv(spare, face.scale.width * pixel, 2 * 1000), 0);
}

FT_Error loadSubstitute(QDFontFaceRec& face, uint32_t glyph, int32_t width, int32_t weight, FT_Int32 blendFlags) {
    if (glyph == 0) return FT_Err_Invalid_Glyph_Index;
    if (face.axes) {
        if (const FT_Error error = QDFontFaceSetDesign(face, glyph, width, weight)) return error;
        return loadOutline(face, glyph, blendFlags);
    }
    const int32_t advance = advanceOf(face.face, glyph);
    if (const FT_Error error = loadAtPixelSize(face, glyph, unhinted)) return error;
    fitLoadedOutline(face, advance, width);
    applyResidual(face);
    return FT_Err_Ok;
}

}  // namespace

FT_Error QDFontFaceLoadGlyph(QDFontFaceRec& face, uint32_t glyph) { return loadOutline(face, glyph, unhinted); }

FT_Error QDFontFaceLoadGlyphEx(QDFontFaceRec& face, uint32_t glyph, GlyphMode mode, bool embolden, bool smallSize) {
    if (const FT_Error error = loadOutline(face, glyph, loadFlagsFor(mode, smallSize))) return error;
    if (const FT_Error error = renderSlot(face, mode)) return error;
    return embolden ? emboldenBitmap(face) : FT_Err_Ok;
}

FT_Error QDFontFaceLoadMMGlyph(QDFontFaceRec& face, uint32_t glyph, int32_t width, int32_t weight) {
    return loadSubstitute(face, glyph, width, weight, unhinted);
}

FT_Error QDFontFaceRenderMMGlyph(QDFontFaceRec& face, uint32_t glyph, int32_t width, int32_t weight, GlyphMode mode) {
    if (const FT_Error error = loadSubstitute(face, glyph, width, weight, loadFlagsFor(mode, /*smallSize=*/true)))
        return error;
    return renderSlot(face, mode);
}

FontGlyph glyphInSlot(const QDFontFaceRec& face) {
    const FT_GlyphSlot slot = face.face->glyph;
    if (slot->format == FT_GLYPH_FORMAT_OUTLINE) return {.path = QDGlyphOutlineToPath(slot->outline)};
    const FT_Bitmap& bitmap = slot->bitmap;
    if (!bitmap.buffer || bitmap.pitch <= 0) return {};
    return {
        .pixels = Bytes(bitmap.buffer, bitmap.buffer + size_t(bitmap.rows) * bitmap.pitch),
        .width = int32_t(bitmap.width),
        .rows = int32_t(bitmap.rows),
        .pitch = bitmap.pitch,
        .left = slot->bitmap_left,
        .top = slot->bitmap_top,
    };
}

}  // namespace nimbrel
