/*
 * Loads glyphs at 1000 pixels per em and divides their paths back down to em. The size set by the
 * scaler or the face must match the divisor in emOutline, so both use pixelsPerEm.
 */
#include "fonts/print/glyph_outlines.h"

#include "fonts/engine/face_scale.h"
#include "fonts/engine/glyph_loading.h"
#include "render/frontend/path_ops.h"

namespace nimbrel {
namespace {

constexpr float pixelsPerEm = 1000;

}  // namespace

QDGlyphScaler fullSizeScaler(const QDRenderFont& renderFont, QDRenderFace& face) {
    // The negative `d` turns y downwards; emOutline negates y to turn it up again.
    return QDGlyphScalerNew(renderFont, face, {.a = pixelsPerEm, .d = -pixelsPerEm});
}

DevicePath emOutline(const FontGlyph& glyph) {
    DevicePath outline;
    forEachPathOp(glyph.path, [&](PathOp op, std::span<const float> v) {
        // The path point (500, -700) becomes (0.5, 0.7).
        const auto point = [&](size_t i) { return DevicePoint{v[i] / pixelsPerEm, -v[i + 1] / pixelsPerEm}; };
        switch (op) {
            case PathOp::MoveTo: outline.moveTo(point(0)); break;
            case PathOp::LineTo: outline.lineTo(point(0)); break;
            case PathOp::CurveTo: outline.curveTo(point(0), point(2), point(4)); break;
            default: outline.close();
        }
        return true;
    });
    return outline;
}

DevicePath emOutline(QDFontFaceRec& face, uint32_t glyph) {
    // The transform and the glyph slot belong to the face, so the lock is held until the outline
    // has been copied out.
    const std::lock_guard lock(face.lock);
    QDFontFaceSetTransform(face, {uint32_t(pixelsPerEm), uint32_t(pixelsPerEm)});
    return QDFontFaceLoadGlyph(face, glyph) == 0 ? emOutline(glyphInSlot(face)) : DevicePath();
}

}  // namespace nimbrel
