/*
 * Makes the drawing side of a font record on first use and drops it or reads its errors later.
 * QDRenderFontAcquire builds it under the font's lock through QDRenderFontNew, which copies what
 * drawing needs from the record, has a face chosen and then derives the glyph box and slant from
 * that face. A finished render font is stored in the record and also entered in the document's
 * list, through which the purge and the error report find it. QDRenderFontProbe runs the same
 * choice but keeps just what that writes into the record.
 */
#include "fonts/engine/render_font.h"

#include "fonts/document_fonts.h"
#include "fonts/engine/face_manager.h"
#include "fonts/engine/substitution.h"
#include "fonts/font_engine.h"
#include "geometry/public_types.h"
#include "support/ascii.h"
#include "support/atoms.h"
#include "support/complete.h"
#include "support/files/waiting.h"

namespace nimbrel {
namespace {

/// A font of an unknown subtype is drawn as what its dictionary looks like.
void settleSubtype(QDFontRec& font) {
    constexpr QUAtom known[] = {atom::Type1, atom::MMType1,      atom::TrueType,
                                atom::Type0, atom::CIDFontType0, atom::CIDFontType2};
    // The subtype is changed in the record itself, so the later branches on it see one of the six
    // known values. Type 3 has to be turned away before this, or it would become TrueType.
    if (!std::ranges::count(known, font.subtype)) font.subtype = atom::TrueType;
}

// Slants upright letters when the font should be italic but its own italic was not found. A stated
// angle of -12 is kept, 0 or -60 gives -13, and 60 gives 13. The face must be set already.
int32_t syntheticItalicAngle(const QDRenderFont& renderFont) {
    constexpr int32_t usualAngle = 13, steepest = 45;  // given
    const QDFontRec& font = *renderFont.font;
    if (renderFont.embedded || !font.italic || renderFont.face->searchResult == SysFontMatch::Exact) return 0;
    const int32_t stated = font.metrics.italicAngle;
    if (stated != 0 && std::abs(stated) < steepest) return stated;
    return stated > 0 ? usualAngle : -usualAngle;
}

/// In em, and no smaller than an em square with room for descenders, since many a FontBBox is too tight.
YRipRect glyphBoxOf(const QUFixedRect& fontBBox) {
    const QURealRect box = QUFixedRectToReal(fontBBox);
    // A box of -50, -200, 900, 800 gives left -0.05, bottom -0.256, right 1 and top 1. An all-zero
    // box still gives a full em square.
    return {std::min(box.left / 1000, 0.0F), std::max(box.top / 1000, 1.0F), std::max(box.right / 1000, 1.0F),
            std::min(box.bottom / 1000, -0.256F)};  // given
}

/// What the font program says, for FontBBox may leave out some of its glyphs.
YRipRect glyphBoxOf(const FT_FaceRec& face) {
    // Without units per em there is nothing to divide by.
    if (face.units_per_EM == 0) return emptyBox;
    const float em = face.units_per_EM;
    return {float(face.bbox.xMin) / em, float(face.bbox.yMax) / em, float(face.bbox.xMax) / em,
            float(face.bbox.yMin) / em};
}

std::shared_ptr<QDRenderFont> QDRenderFontNew(QDFontRec& font) {
    if (font.subtype == atom::Type3) return nullptr;
    settleSubtype(font);
    const QDFont descendant = QDFontGetDescendant(&font);

    const auto renderFont = std::make_shared<QDRenderFont>();
    renderFont->font = &font;
    // The face is searched for by this name, so a Type0 font goes by its descendant's.
    renderFont->name = (descendant ? *descendant : font).baseFont;
    renderFont->embedded = font.embedded;
    renderFont->flags = font.metrics.flags;
    renderFont->bold = (font.metrics.flags & QDFontForceBold) || contains(atomName(renderFont->name), "Bold");
    renderFont->glyphBox = glyphBoxOf(font.metrics.fontBBox);
    // A failure here leaves the face null, and the render font is still made, so that its error
    // can be reported and the choice is not repeated at each use.
    attempt([&] { renderFont->face = QDRenderFaceOpen(*renderFont); });
    // A composite has no engine face of its own and keeps the box from the FontBBox.
    if (renderFont->face && renderFont->face->engineFace)
        renderFont->glyphBox = united(renderFont->glyphBox, glyphBoxOf(*renderFont->face->engineFace->face));
    if (renderFont->face) renderFont->italicAngle = syntheticItalicAngle(*renderFont);
    return renderFont;
}

std::vector<std::shared_ptr<QDRenderFont>> renderFontsOf(QabDoc document) {
    const auto fonts = DocumentFonts::find(document);
    return fonts ? fonts->renderFonts() : std::vector<std::shared_ptr<QDRenderFont>>();
}

}  // namespace

void QDFontEngineInit(const std::string& fontsFolder) { QDFaceManagerInit(fontsFolder); }

void QDFontEngineFin() { QDFaceManagerFin(); }

std::shared_ptr<QDRenderFont> QDRenderFontAcquire(QDFont font) {
    return waitingUnlocked([&] {
        // Held from the look at renderFont until it is stored, so two threads cannot each make one
        // for the same font.
        const std::lock_guard lock(font->lock);
        if (font->renderFont) return font->renderFont;
        font->renderFont = complete([&] { return QDRenderFontNew(*font); });
        // The purge and the error report reach render fonts through this list alone.
        if (font->renderFont) font->documentFonts->add(font->renderFont);
        return font->renderFont;
    });
}

SysFontPtr QDFindSysFontForRenderFont(QDFont font) {
    const auto renderFont = QDRenderFontAcquire(font);
    // Null for a face that has no installed font of its own, such as an embedded program or a
    // substitute.
    return renderFont && renderFont->face ? renderFont->face->installedFont : nullptr;
}

void QDRenderFontProbe(QDFont font) {
    const std::lock_guard lock(font->lock);
    // The result is dropped on purpose: opening a face records the substitute's name and type in
    // the font, and that is what stays.
    if (!font->renderFont && !font->embedded) QDRenderFontNew(*font);
}

void QDRenderFontPurgeDoc(QabDoc document) {
    // A save has the document to itself. It holds the object lock, which drawing takes only after a font's.
    for (const auto& renderFont : renderFontsOf(document)) renderFont->font->renderFont.reset();
}

std::vector<QDFontError> QDRenderFontTakeErrors(QabDoc document, size_t capacity) {
    std::vector<QDFontError> errors;
    for (const auto& renderFont : renderFontsOf(document)) {
        const std::lock_guard lock(renderFont->font->lock);
        // The capacity is tested before the error is cleared, so errors that do not fit wait for
        // the next call, and one that was taken is not reported twice.
        if (renderFont->error && errors.size() < capacity)
            errors.push_back({std::exchange(renderFont->error, 0), renderFont->name});
    }
    return errors;
}

}  // namespace nimbrel
