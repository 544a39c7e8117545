// What finding words needs to know of the size of a font's glyphs.
#pragma once

#include <nimbrel/fonts.h>
#include <nimbrel/geometry.h>

#include "geometry/rect.h"

namespace nimbrel {

struct MeasuredFont {
    explicit MeasuredFont(QDFont font);

    /// A glyph's width, as the interpreter records it, in em.
    QUFixed widthInEm(int16_t width) const { return hasHugeEm ? width * QUFixedOne : width * QUFixedOne / 1000; }

    QDFont record;
    bool isComposite;
    bool isType3;
    /// A Type 3 font whose glyphs are many em wide, as bitmap fonts are. Its widths are whole em, not thousandths.
    bool hasHugeEm;
    /// How many em its glyphs are really high. This is 1, but for a Type 3 font in units of its own.
    float glyphScale;
    bool isVertical;
    bool hasCMap;
    /// Its space is as wide as that of a typewriter font.
    bool hasWideSpace;
    /// In em: the box by which lines are told apart, and the one that quads are made of.
    YRipRect lineBox;
    QUFixedRect quadBox;
    /// The latter, for text that its matrix turns upside down, as it does for glyphs that are drawn that way.
    QUFixedRect mirroredQuadBox;
};

}  // namespace nimbrel
