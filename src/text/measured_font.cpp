#include "text/measured_font.h"

#include "document/number_arrays.h"
#include "fonts/font_record.h"
#include "fonts/standard_fonts.h"
#include "geometry/public_types.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

constexpr YRipMatrix thousandthsToEm = {.a = 0.001f, .d = 0.001f};

YRipRect inEm(const QDFontRec& font, const YRipRect& box) {
    return YRipMatrixTransformRect(box, font.subtype == atom::Type3 ? toMatrix(font.fontMatrixReal) : thousandthsToEm);
}

/// In glyph space.
YRipRect credibleFontBox(const QDFontRec& font) {
    constexpr float leastHeight = 300, greatestHeight = 2000;
    constexpr YRipRect usualBox = {-330, 900, 900, -330};
    if (font.subtype == atom::Type3) return toRect(font.type3BBox);
    const YRipRect box = toRect(font.metrics.fontBBox);
    if (box.height() < leastHeight) return usualBox;
    if (box.height() <= greatestHeight) return box;
    QDFontMetrics helvetica{};
    QDFontGetStdMetrics(atom::Helvetica, helvetica);
    return {box.left, toFloat(helvetica.fontBBox.top), box.right, toFloat(helvetica.fontBBox.bottom)};
}

/// In thousandths. A font that gives its space no width of its own is judged by its narrowest glyph.
int spaceWidthOf(const QDFontRec& font) {
    constexpr int usualWidth = 278, leastGuess = 200;
    const int16_t space = font.cid ? noSuchCode : QDEncodingTranslateCode(atom::WinAnsiEncoding, font.encoding, ' ');
    // Code 0 is the answer for a font that names no encoding.
    if (space <= 0 || size_t(space) >= font.widths.size()) return usualWidth;
    if (font.widths[space] != font.defaultWidth) return font.widths[space];
    int narrowest = font.defaultWidth;
    for (const int width : font.widths)
        if (width != 0) narrowest = std::min(narrowest, width);
    return std::max(narrowest, leastGuess);
}

float glyphScaleOfType3(const QDFontRec& font) {
    constexpr float usualWidth = 0.5, narrowest = 0.15, widest = 2;
    float sum = 0, count = 0;
    for (const QUFixed width : font.type3Widths) {
        sum += std::abs(toFloat(width));
        count += width != 0;
    }
    const float average = count > 0 ? sum / count : usualWidth;
    return average < narrowest || average > widest ? average / usualWidth : 1;
}

constexpr int leastWideSpace = 400;

}  // namespace

MeasuredFont::MeasuredFont(QDFont font)
    : record(font),
      isComposite(font->cid),
      isType3(font->subtype == atom::Type3),
      hasHugeEm(isType3 && font->type3WidthScale == 1),
      glyphScale(isType3 && !hasHugeEm ? glyphScaleOfType3(*font) : 1),
      isVertical(QDFontGetWMode(font) == 1),
      hasCMap(font->isCMapEncoding),
      hasWideSpace(spaceWidthOf(*font) >= leastWideSpace),
      lineBox(inEm(*font, credibleFontBox(*font))),
      quadBox(toFixed(inEm(*font, toRect(QDFontGetLineMetrics(font))))) {}

}  // namespace nimbrel
