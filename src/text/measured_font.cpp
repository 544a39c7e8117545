#include "text/measured_font.h"

#include "fonts/font_record.h"
#include "fonts/standard_fonts.h"
#include "geometry/public_types.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

constexpr FloatMatrix thousandthsToEm = {.a = 0.001f, .d = 0.001f};

/// In thousandths. The numbers are given.
YRipRect credibleFontBox(const QDFontRec& font) {
    constexpr float leastHeight = 300, greatestHeight = 2000;
    constexpr YRipRect usualBox = {-330, 900, 900, -330};
    const YRipRect box = toRect(font.metrics.fontBBox);
    if (box.height() < leastHeight) return usualBox;
    if (box.height() <= greatestHeight) return box;
    QDFontMetrics helvetica{};
    QDFontGetStdMetrics(atom::Helvetica, helvetica);
    return {box.left, toFloat(helvetica.fontBBox.top), box.right, toFloat(helvetica.fontBBox.bottom)};
}

/// Whether the space is as wide as that of a typewriter font. A font that gives it no width of its own is one when all
/// its glyphs are equally wide.
bool hasWideSpace(const QDFontRec& font) {
    constexpr int leastWidth = 400;  // given
    const int16_t space = font.cid ? noSuchCode : QDEncodingTranslateCode(atom::WinAnsiEncoding, font.encoding, ' ');
    // Code 0 is the answer for a font that names no encoding.
    if (space <= 0 || size_t(space) >= font.widths.size()) return false;
    int width = font.widths[space];
    if (width == font.defaultWidth) {
        const auto isOwn = [&](int own) { return own != 0 && own != font.defaultWidth; };
        const auto first = std::ranges::find_if(font.widths, isOwn);
        if (first != font.widths.end()) width = *first;
        if (std::ranges::any_of(font.widths, [&](int own) { return isOwn(own) && own != width; })) return false;
    }
    return width >= leastWidth;
}

float glyphScaleOfType3(const QDFontRec& font) {
    constexpr float smallest = 0.3f, largest = 4;
    const float scale = type3GlyphScale(font);
    return scale < smallest || scale > largest ? scale : 1;
}

}  // namespace

MeasuredFont::MeasuredFont(QDFont font)
    : record(font),
      isComposite(font->cid),
      isType3(font->subtype == atom::Type3),
      hasHugeEm(isType3 && font->type3WidthScale == 1),
      glyphScale(isType3 ? glyphScaleOfType3(*font) : 1),
      isVertical(QDFontGetWMode(font) == 1),
      hasCMap(font->isCMapEncoding),
      hasWideSpace(nimbrel::hasWideSpace(*font)),
      lineBox(isType3 ? type3GlyphBox(*font, /*mirrored=*/false)
                      : YRipMatrixTransformRect(credibleFontBox(*font), thousandthsToEm)),
      quadBox(
          toFixed(isType3 ? lineBox : YRipMatrixTransformRect(toRect(QDFontGetLineMetrics(font)), thousandthsToEm))),
      mirroredQuadBox(isType3 ? toFixed(type3GlyphBox(*font, /*mirrored=*/true)) : quadBox) {}

}  // namespace nimbrel
