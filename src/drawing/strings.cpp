// Strings in the fonts of editable content.
#include <nimbrel/content_text.h>

#include "drawing/host_fonts.h"
#include "drawing/painting.h"
#include "fonts/cmap/collections.h"
#include "fonts/encodings.h"
#include "fonts/engine/face_manager.h"
#include "fonts/engine/face_scale.h"
#include "fonts/text/glyph_painting.h"
#include "render/frontend/front.h"
#include "support/host_record.h"

namespace nimbrel {
namespace {

/// What a host asks to be drawn.
struct HostString {
    std::span<const QUFixedPoint> points;  ///< One for each character, or only where the string begins.
    std::u16string_view text;              ///< Empty when only glyph numbers are given.
    std::span<const uint16_t> glyphs;      ///< Of the installed font; perhaps empty.
    QDETextState state;
    FloatMatrix matrix;
    bool bold;
    int32_t obliqueAngle;

    size_t size() const { return text.empty() ? glyphs.size() : text.size(); }
};

/// From em to user space, with the string's origin at (0, 0).
FloatMatrix VyrTextMatrix(const HostString& string) {
    constexpr float percent = 100;
    const QDETextState& state = string.state;
    // Without a size from the host, one em is one unit of text space.
    const float size = state.setFlags & QDEFontSizeSet ? toFloat(state.fontSize) : 1;
    // A scale of zero counts as none, as it would flatten the glyphs to nothing.
    const bool scales = state.setFlags & QDEHorizontalScaleSet && state.horizontalScale != 0;
    const float scale = scales ? toFloat(state.horizontalScale) / percent : 1;
    const bool upwards = state.setFlags & VyrScaleVertically;
    // At size 12 and a scale of 50, a is 6 and d is 12; with VyrScaleVertically, a is 12 and d is
    // 6.
    const FloatMatrix toTextSpace{.a = upwards ? size : size * scale,
                                  .d = upwards ? size * scale : size,
                                  .f = state.setFlags & QDERiseSet ? toFloat(state.rise) : 0};
    const FloatMatrix& m = string.matrix;
    // The host's translation is left out, because the place of the string comes from its points.
    return toTextSpace.then({m.a, m.b, m.c, m.d, 0, 0});
}

/// Draws the glyphs of one string, stretch by stretch.
class StringPainter {
public:
    // The matrix must be ready before placeGlyphs, which maps every origin through it. Font and
    // string are held by reference and have to outlive the painter.
    StringPainter(YRipRenderer& renderer, const HostFont& font, const HostString& string)
        : renderer_(renderer), font_(font), string_(string), matrix_(VyrTextMatrix(string).then(YRipGetCTM(renderer))) {
        placeGlyphs();
    }

    /// A font that was found by its name draws all of the string. One that is only like it draws what no substitute of
    /// ours can, and without any, the substitute shows full stops there. A space stays with the stretch before it.
    void draw() {
        if (!QDFontMatrixAspectOK(matrix_)) return;
        if (isInstalledThroughout()) return drawInstalled(0, glyphs_.size());
        for (size_t start = 0, end = 0; start < glyphs_.size(); start = end) {
            const bool latin = isLatin(start);
            // With "ab 漢字 c", the stretches are 0 to 3, 3 to 6 and 6 to 7, each end being
            // exclusive. Only the first character of a stretch settles its kind, so a space at the
            // very beginning is judged like any other character.
            for (end = start + 1; end < glyphs_.size() && (isSpace(end) || isLatin(end) == latin);) ++end;
            if (!latin && font_.installed.entry)
                drawInstalled(start, end);
            else
                drawSubstitute(start, end, latin);
        }
    }

private:
    bool isSpace(size_t i) const { return i < string_.text.size() && string_.text[i] == u' '; }
    // Where there is no text, nothing is Latin, so a string of bare glyph numbers never asks a
    // substitute for letters.
    bool isLatin(size_t i) const {
        return i < string_.text.size() && QDEncodingIsStdWinAnsiCode(string_.text[i], font_.isVertical());
    }

    /// The first unit of a surrogate pair shows the character.
    char32_t characterAt(size_t i) const {
        // For the units D83D DE00, index 0 gives the character U+1F600 and index 1 a space, so
        // there is still one code for each glyph.
        const bool isSecond = i > 0 && unitCountOf(firstCharacter(string_.text.substr(i - 1))) > 1;
        return isSecond ? u' ' : firstCharacter(string_.text.substr(i));
    }

    bool isInstalledThroughout() const {
        constexpr char16_t firstBeyondOneByte = 256;
        if (!font_.installed.entry) return false;
        // An empty text passes this test as well, so glyph numbers without text go to the
        // installed font whatever its match. A single unit below 256 is enough to fail it.
        return font_.installed.match == SysFontMatch::Exact ||
               std::ranges::all_of(string_.text, [](char16_t unit) { return unit >= firstBeyondOneByte; });
    }

    // Finds the origin of each glyph in device pixels. With several points each glyph has its own,
    // and there must be one for each width. With a single point the widths add up: 500, 250 and
    // 600 put the glyphs at 0, 0.5 and 0.75 em, which is 0, 6 and 9 units at size 12.
    void placeGlyphs() {
        constexpr float thousand = 1000;
        const std::vector<int16_t> widths =
            string_.text.empty() ? font_.widthsOfGlyphs(string_.glyphs) : font_.widthsOfText(string_.text);
        const FloatMatrix& ctm = YRipGetCTM(renderer_);
        float advance = 0;
        for (size_t i = 0; i < widths.size(); ++i) {
            const bool hasPlace = string_.points.size() > 1;
            const QUFixedPoint& point = string_.points[hasPlace ? i : 0];
            // Mapped as a vector, without the translation of the CTM, because matrix_ already
            // contains it and the sum below would otherwise count it twice.
            const FloatPoint origin = ctm.mapVector({toFloat(point.h), toFloat(point.v)});
            const FloatPoint place = matrix_.map(FloatPoint{hasPlace ? 0 : advance / thousand, 0}) + origin;
            glyphs_.push_back(
                {.width = widths[i], .verticalForm = font_.isVertical(), .x = float(place.x), .y = float(place.y)});
            advance += widths[i];
        }
    }

    void drawInstalled(size_t start, size_t end) {
        if (!font_.face) return;
        const bool byNumber = !string_.glyphs.empty();
        // The codes are filled in only now, since their meaning depends on the face that draws the
        // stretch. If the host gives both glyph numbers and text, the numbers win.
        for (size_t i = start; i < end; ++i) glyphs_[i].code = byNumber ? string_.glyphs[i] : characterAt(i);
        QDRenderFace face{.kind = RenderFaceKind::Installed, .engineFace = font_.face};
        draw(face, byNumber ? CodeKind::GlyphIndex : CodeKind::Character, start, end);
    }

    void drawSubstitute(size_t start, size_t end, bool latin) {
        // The letters of such a font stand for symbols.
        const bool symbols = font_.attrs.flags & QDFontSymbolic && font_.attrs.type == atom::TrueType;
        // A Latin stretch lies wholly within the text, so reading it here stays in range. Any
        // other stretch may have no text at all and must not touch it.
        for (size_t i = start; i < end; ++i) glyphs_[i].code = latin && !symbols ? string_.text[i] : u'.';
        QDRenderFace face{.kind = RenderFaceKind::Substitute, .weight = weight()};
        // Bold begins at a stem of 120, since 3 * 120 is 360. The host's own wish for bold does
        // not matter here; it goes into embolden instead.
        face.engineFace = substituteFace({.serif = (font_.attrs.flags & QDFontSerif) != 0,
                                          .fixedPitch = (font_.attrs.flags & QDFontFixedPitch) != 0,
                                          .bold = face.weight >= leastBoldWeight});
        if (face.engineFace) draw(face, CodeKind::Character, start, end);
    }

    // Guesses a weight from the width of the stems: 79 gives 250, 100 gives 300 and 231 gives 700.
    // A stem of zero or less gets the lightest weight, so the product is never negative.
    uint32_t weight() const {
        constexpr int32_t thinStem = 80, thickStem = 230;   // given
        constexpr uint32_t lightest = 250, heaviest = 700;  // given
        const int32_t stem = font_.attrs.stemV;
        return stem < thinStem ? lightest : stem > thickStem ? heaviest : uint32_t(3 * stem);
    }

    void draw(QDRenderFace& face, CodeKind kind, size_t start, size_t end) {
        face.embolden = string_.bold;
        // The slant goes into the glyph shapes only. The origins were worked out with the upright
        // matrix, so the spacing stays the same.
        const FloatMatrix slanted = QDTextMatrixApplyOblique(matrix_, string_.obliqueAngle, font_.isVertical());
        const QDRenderFont renderFont;
        DrawnFonts fonts;
        QDTextDrawGlyphs(renderer_, fonts, QDGlyphScalerNew(renderFont, face, slanted), kind,
                         std::span(glyphs_).subspan(start, end - start), renderer_.text.mode);
    }

    static constexpr uint32_t leastBoldWeight = 360;

    YRipRenderer& renderer_;
    const HostFont& font_;
    const HostString& string_;
    /// From em to device pixels, with the string's origin where user space has its own.
    const FloatMatrix matrix_;
    std::vector<ShownGlyph> glyphs_;
};

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void VyrDrawString(VyrDrawContext context, const QUFixedPoint* points, QUBool usePoints, const char16_t* text,
                   const uint16_t* glyphs, int32_t count, QDEFont font, const QDEGraphicState* state,
                   uint32_t stateSize, const QDETextState* textState, uint32_t textStateSize,
                   const QURealMatrix* matrix, QUBool bold, int32_t obliqueAngle) {
    // Either text or glyph numbers will do, but one of them has to be there.
    if (!context || !context->renderer || count <= 0 || !(text || glyphs)) return;
    guarded([&] {
        require(points && textState && matrix);
        const auto length = size_t(count);
        HostString string{.points = {points, usePoints ? length : 1},
                          .text = {text, text ? length : 0},
                          .glyphs = {glyphs, glyphs ? length : 0},
                          .state = recordFromHost(*textState, textStateSize),
                          .matrix = toMatrix(*matrix),
                          .bold = bold != 0,
                          .obliqueAngle = obliqueAngle};
        // Invisible serves as the mask too, so any bits of renderMode outside it are dropped
        // before the comparison.
        const auto mode = TextMode{string.state.renderMode & int32_t(TextMode::Invisible)};
        if (mode == TextMode::Invisible) return;

        const HostFont& hostFont = context->doc->attachments.obtain<HostFonts>().obtain(checked<QDEFontRec>(font));
        const auto draw = [&](YRipRenderer& renderer) {
            YRipTextBegin(renderer, mode);
            // Ends the text even if the painter throws.
            const ScopeExit end([&] { YRipTextEnd(renderer); });
            // Made only once the state is in force, because the constructor reads the renderer's
            // matrix.
            StringPainter(renderer, hostFont, string).draw();
        };
        paintInState(*context, stateFromHost(state, stateSize), ReplacementMode::Text, draw);
    });
}
