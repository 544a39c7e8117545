/*
 * Takes a run from its codes to painted glyphs. QDTextShow builds one matrix from em to device
 * pixels, tests the whole run against the clip, decodes the bytes and moves each glyph to the
 * device before it hands them to the faces. The order matters: decoded places are in em, while the
 * culling of single glyphs and the painting read them as pixels. The fonts and glyphs looked up on
 * the way stay in `fonts` for later runs.
 */
#include "fonts/text/text_show.h"

#include "fonts/engine/face_scale.h"
#include "fonts/text/glyph_painting.h"
#include "fonts/text/run_decoding.h"
#include "render/frontend/front.h"

namespace nimbrel {
namespace {

constexpr float fixedUnit = 1.0F / QUFixedOne;

/// From em, with the run's origin at (0, 0), to device pixels.
FloatMatrix QDGlyphDeviceMatrix(const QDTextRun& run, const FloatMatrix& baseMatrix) {
    // A font size of 12 with a horizontal scale of 0.5 makes an em 6 units wide and 12 high.
    const FloatMatrix toTextSpace{.a = run.fontSize * (run.horizScale * fixedUnit),
                                  .d = run.fontSize,
                                  .e = run.origin.x,
                                  .f = run.origin.y + run.rise};
    const FloatMatrix toUserSpace = toTextSpace.then(toMatrix(run.textMatrix));
    return toUserSpace.then(toMatrix(run.ctm)).then(baseMatrix);
}

YRipIRect deviceBoxAround(const YRipRect& box, const FloatMatrix& matrix) {
    const YRipRect mapped = YRipMatrixTransformRect(box, matrix);
    // One pixel is added on each side against rounding. The top is the greater y here, so it grows
    // upwards in value and the bottom shrinks.
    return {clampToPixel(mapped.left) - 1, clampToPixel(mapped.top) + 1, clampToPixel(mapped.right) + 1,
            clampToPixel(mapped.bottom) - 1};
}

/// Where the run lies in the clip. A run whose box cannot be trusted counts as inside, so that nothing is culled.
TextRunPlace QDTextRunCull(const QDTextRun& run, const QDRenderFont& renderFont, const FloatMatrix& matrix,
                           YRipRenderer& renderer) {
    if (run.renderMode == TextMode::ClipOnly || run.vertical) return TextRunPlace::Inside;
    // The extra entry for the run's end is left out. The range must not be empty, which QDTextShow
    // ensures by returning early for a run without codes.
    const auto [least, greatest] = std::ranges::minmax(run.positions.first(run.codes.size()));
    if (least == greatest && renderFont.embedded) return TextRunPlace::Inside;
    YRipRect box = renderFont.glyphBox;
    // A glyph box from 0 to 1 with glyphs starting at 0 to 5 em becomes a box from 0 to 6.
    box.left += least * fixedUnit;
    box.right += greatest * fixedUnit;
    return YRipOfferTextRun(renderer, deviceBoxAround(box, matrix));
}

/// The pixels that a glyph may cover, from its origin.
YRipIRect QDTextGlyphCellBox(const QDRenderFont& renderFont, const FloatMatrix& m) {
    // Without the translation, one box serves every glyph and is only offset to each origin.
    return deviceBoxAround(renderFont.glyphBox, {m.a, m.b, m.c, m.d, 0, 0});
}

void dropGlyphsOutsideClip(std::vector<ShownGlyph>& glyphs, const YRipIRect& cell, YRipRenderer& renderer) {
    std::erase_if(glyphs, [&](const ShownGlyph& glyph) {
        const YRipIRect box = offsetRect(cell, clampToPixel(glyph.x), clampToPixel(glyph.y));
        // A glyph that is partly inside is kept.
        return YRipOfferTextRun(renderer, box) == TextRunPlace::Outside;
    });
}

/// Gives each stretch of glyphs to the face that draws it. A space stays with the stretch before it.
void QDTextShowGlyphs(const QDTextRun& run, const QDRenderFont& renderFont, const FloatMatrix& matrix,
                      const DecodedRun& decoded, YRipRenderer& renderer, DrawnFonts& fonts) {
    const auto draw = [&](QDRenderFace& face, std::span<const ShownGlyph> glyphs) {
        QDTextDrawGlyphs(renderer, fonts, QDGlyphScalerNew(renderFont, face, matrix), decoded.kind, glyphs,
                         run.renderMode);
    };
    QDRenderFace& face = *renderFont.face;
    if (face.kind != RenderFaceKind::Composite) return draw(face, decoded.glyphs);
    // Glyph numbers belong to a single face and say nothing of the character, so these runs are
    // not split.
    if (decoded.kind == CodeKind::GlyphIndex) return draw(*face.installedFace, decoded.glyphs);

    const auto isLatin = [&](const ShownGlyph& glyph) { return QDEncodingIsStdWinAnsiCode(glyph.code, run.vertical); };
    for (std::span<const ShownGlyph> rest = decoded.glyphs; !rest.empty();) {
        // "AB" and a space before a Chinese character form one Latin stretch, and the character
        // starts the next. The count begins at 1, so every round takes at least one glyph and the
        // loop ends.
        const bool latin = isLatin(rest.front());
        size_t count = 1;
        while (count < rest.size() && (rest[count].code == ' ' || isLatin(rest[count]) == latin)) ++count;
        draw(latin ? *face.subFace : *face.installedFace, rest.first(count));
        rest = rest.subspan(count);
    }
}

}  // namespace

void QDTextShow(const QDTextRun& run, YRipRenderer& renderer, std::shared_ptr<DrawnFonts>& fonts) {
    constexpr size_t fewestWorthCulling = 3;
    if (run.renderMode == TextMode::Invisible || run.codes.empty()) return;
    if (!fonts) fonts = std::make_shared<DrawnFonts>();
    const QDRenderFont* renderFont = fonts->renderFontOf(run.font);
    if (!renderFont || !renderFont->face) return;
    const FloatMatrix matrix = QDGlyphDeviceMatrix(run, YRipGetBaseMatrix(renderer));
    if (!QDFontMatrixAspectOK(matrix)) return;
    const TextRunPlace place = QDTextRunCull(run, *renderFont, matrix, renderer);
    if (place == TextRunPlace::Outside) return;

    DecodedRun decoded = run.font->cid ? QDTextDecodeCIDRun(run, *renderFont) : decodeSimpleRun(run, *renderFont);
    // Overwrites the places in em, so this may run only once for each glyph.
    for (ShownGlyph& glyph : decoded.glyphs) YRipMatrixTransformPoint(matrix, glyph.x, glyph.y);
    // For one or two glyphs the single tests are skipped and the clip is left to the painting.
    if (place == TextRunPlace::PartlyInside && decoded.glyphs.size() >= fewestWorthCulling)
        dropGlyphsOutsideClip(decoded.glyphs, QDTextGlyphCellBox(*renderFont, matrix), renderer);
    QDTextShowGlyphs(run, *renderFont, matrix, decoded, renderer, *fonts);
}

}  // namespace nimbrel
