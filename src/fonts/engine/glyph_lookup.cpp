/*
 * Takes a run's codes to glyph numbers and those to rasterised glyphs. A scaler is made first,
 * because its scale goes into the key of the strike that a lookup searches. Within the strike a
 * glyph is found by its number and, for a substitute, its width; one that is not there yet is
 * rasterised and added. The engine face's lock is held for the whole run, since the face's scale
 * and slot, its table of known codes and the strike are all changed on the way.
 */
#include "fonts/engine/glyph_lookup.h"

#include <numbers>

#include "fonts/engine/code_to_glyph.h"
#include "fonts/engine/face_scale.h"
#include "fonts/engine/glyph_loading.h"
#include "support/atoms.h"
#include "support/brief_lock.h"
#include "support/checked.h"
#include "support/complete.h"

namespace nimbrel {
namespace {

constexpr uint32_t middleDot = 0xB7;
constexpr uint32_t firstCodeWithVerticalForm = 126;  // given
constexpr int16_t narrowestSubstitute = 16;          // given
constexpr int32_t smallSizeLimit = 25;               // given

uint32_t glyphOfCode(const QDRenderFont& renderFont, QDRenderFace& face, CodeKind kind, const ShownGlyph& shown) {
    if (face.notAvailable) {
        const bool isText = kind == CodeKind::Character && shown.code != 0;
        // With notAvailable set, only a nonzero Unicode value is looked up. Any other code, and a
        // character that the face lacks, becomes a middle dot.
        const uint32_t glyph = isText ? QDFontFaceGetGlyphIndex(*face.engineFace, shown.code) : 0;
        return glyph ? glyph : QDFontFaceGetGlyphIndex(*face.engineFace, middleDot);
    }
    if (kind == CodeKind::GlyphIndex) return shown.code;
    if (kind == CodeKind::Character) return QDFontFaceGetGlyphIndex(*face.engineFace, shown.code);
    // A code beyond the table has no place to be remembered, so it is resolved anew each time, and
    // without its name.
    if (shown.code >= face.codeToGlyph.size()) return glyphOfSimpleCode(renderFont, face, shown.code, 0);

    QDRenderFace::CodeGlyph& known = face.codeToGlyph[shown.code];
    // The name is part of what is remembered: the same code under another name is resolved again
    // and replaces the entry.
    if (known.name != shown.name) known = {shown.name, glyphOfSimpleCode(renderFont, face, shown.code, shown.name)};
    return known.glyph;
}

/// nullopt when nothing is to be drawn. Only an embedded font shows its missing-glyph box.
std::optional<uint32_t> glyphToDraw(const QDGlyphScaler& scaler, CodeKind kind, const ShownGlyph& shown) {
    QDRenderFace& face = *scaler.face;
    const bool embedded = scaler.renderFont->embedded, substitute = face.kind == RenderFaceKind::Substitute;
    if (!embedded && shown.name == atom::notdef) return std::nullopt;
    // At a width of 15 nothing is drawn, at 16 the glyph is. The middle dots of an unavailable
    // face are exempt.
    if (substitute && !face.notAvailable && shown.width < narrowestSubstitute) return std::nullopt;

    const uint32_t glyph = glyphOfCode(*scaler.renderFont, face, kind, shown);
    if (glyph == 0 && !embedded) return std::nullopt;
    const bool turned = shown.verticalForm && !substitute && shown.code >= firstCodeWithVerticalForm;
    return turned ? QDFontFaceGetVerticalGlyph(*face.engineFace, glyph) : glyph;
}

FT_Error load(const QDRenderFace& face, const StrikeKey& key, uint32_t glyph, int16_t width) {
    QDFontFaceRec& engineFace = *face.engineFace;
    const bool outline = key.mode == GlyphMode::Outline;
    if (face.kind == RenderFaceKind::Substitute) {
        return outline ? QDFontFaceLoadMMGlyph(engineFace, glyph, width, key.weight)
                       : QDFontFaceRenderMMGlyph(engineFace, glyph, width, key.weight, key.mode);
    }
    return outline ? QDFontFaceLoadGlyph(engineFace, glyph)
                   : QDFontFaceLoadGlyphEx(engineFace, glyph, key.mode, key.embolden, key.smallSize);
}

FontGlyph rasterise(const QDRenderFace& face, const StrikeKey& key, uint32_t glyph, int16_t width) {
    QDFontFaceRec& engineFace = *face.engineFace;
    // Strikes of different scales share this face, so the scale has to be set before each load,
    // which reads it from the face.
    QDFontFaceSetTransform(engineFace, key.scale);
    FT_Error error = load(face, key, glyph, width);
    // A CID that a CID-keyed program lacks shows as CID 0.
    if (error == FT_Err_Invalid_Argument && engineFace.face->num_charmaps == 0) error = load(face, key, 0, width);
    // A failure gives an empty glyph, which the caller stores like any other, so the load is not
    // tried again while the strike lasts.
    return error ? FontGlyph() : glyphInSlot(engineFace);
}

// Whatever changes the bitmap has to be in the key, and what does not is kept constant so that
// runs can share a strike. The weight therefore counts only for a face with blend axes. A one-bit
// glyph of 24 by 24 pixels is small, one of 24 by 25 is not.
StrikeKey strikeKeyOf(const QDGlyphScaler& scaler, GlyphMode mode) {
    const QDRenderFace& face = *scaler.face;
    return {
        .face = face.engineFace.get(),
        .scale = scaler.scale,
        .mode = mode,
        .embolden = face.embolden,
        .smallSize = mode == GlyphMode::Mono && std::max(scaler.xPixels, scaler.yPixels) < smallSizeLimit,
        .weight = face.engineFace->axes ? face.weight : 0,
    };
}

}  // namespace

FloatMatrix QDTextMatrixApplyOblique(const FloatMatrix& matrix, int32_t angle, bool vertical) {
    if (angle == 0) return matrix;
    const auto slope = float(std::tan(angle * std::numbers::pi / 180));
    // The slant is applied first, in glyph space, and the run's matrix after it. An angle of -12
    // degrees gives a slope of about -0.21, and so a c of 0.21.
    return (vertical ? FloatMatrix{.b = slope} : FloatMatrix{.c = -slope}).then(matrix);
}

// The scaler keeps the addresses of the font and the face, so both must outlive it.
QDGlyphScaler QDGlyphScalerNew(const QDRenderFont& renderFont, QDRenderFace& face, const FloatMatrix& matrix) {
    const int32_t angle = face.kind == RenderFaceKind::Substitute ? renderFont.italicAngle : 0;
    const FloatMatrix glyphMatrix = QDTextMatrixApplyOblique(matrix, angle, /*vertical=*/false);
    const FloatPoint pixels = QDFontMatrixScaleFactors(glyphMatrix);
    return {&renderFont, &face, splitGlyphMatrix(glyphMatrix), saturate(pixels.x + 0.5), saturate(pixels.y + 0.5),
            matrix};
}

// The caller provides room in `found` for one pointer per entry; an entry that draws nothing
// leaves a null there, so the positions match.
std::shared_ptr<const Strike> QDGlyphLookup(const QDGlyphScaler& scaler, GlyphMode mode, CodeKind kind,
                                            std::span<const ShownGlyph> shown, const FontGlyph** found) {
    const QDRenderFace& face = *scaler.face;
    const BriefLock lock(face.engineFace->lock);
    std::shared_ptr<Strike> strike = obtainStrike(strikeKeyOf(scaler, mode));
    for (const ShownGlyph& entry : shown) {
        const FontGlyph*& result = *found++ = nullptr;
        const auto glyph = glyphToDraw(scaler, kind, entry);
        if (!glyph) continue;
        // A substitute's glyph has another shape for every width.
        const int16_t width = face.kind == RenderFaceKind::Substitute ? entry.width : 0;
        // The width sits above the 32 bits of the glyph number: width 500 and glyph 3 give 500 *
        // 2^32 + 3. The cast to 16 unsigned bits keeps a negative width from spreading its sign
        // over the upper bits.
        const uint64_t id = uint64_t(uint16_t(width)) << 32 | *glyph;
        result = strike->find(id);
        if (!result) result = &strike->add(id, complete([&] { return rasterise(face, strike->key(), *glyph, width); }));
    }
    return strike;
}

std::vector<uint32_t> glyphNumbers(const QDGlyphScaler& scaler, CodeKind kind, std::span<const ShownGlyph> shown) {
    const BriefLock lock(scaler.face->engineFace->lock);
    std::vector<uint32_t> numbers;
    // An embedded font's missing-glyph box is number 0 as well, so a 0 does not tell it from an
    // entry that draws nothing.
    for (const ShownGlyph& entry : shown) numbers.push_back(glyphToDraw(scaler, kind, entry).value_or(0));
    return numbers;
}

}  // namespace nimbrel
