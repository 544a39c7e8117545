#include "edit/fonts/font.h"

#include <nimbrel/content_fonts.h>

#include <algorithm>

#include "geometry/public_types.h"
#include "objects/access.h"
#include "support/memory.h"

using namespace nimbrel;

QURealRect FontCodes::glyphBox() const {
    constexpr QURealRect usualBox = {0, 1, 1, 0};
    if (!font_) return usualBox;
    const bool isType3 = font_->subtype == atom::Type3;
    const QURealMatrix toEm = isType3 ? font_->fontMatrixReal : QURealMatrix{0.001F, 0, 0, 0.001F, 0, 0};
    const QURealRect stated = QUFixedRectToReal(isType3 ? font_->type3BBox : font_->metrics.fontBBox);
    QURealRect box;
    QURealMatrixTransformRect(&box, &toEm, &stated);
    if (box.top != box.bottom) return box;
    if (!isType3 || font_->type3Widths.empty()) return usualBox;
    // Such fonts say nothing of the height of their glyphs, which will not be much more than the width of the widest.
    const float widest = QUFixedToFloat(std::ranges::max(font_->type3Widths));
    return {0, widest, widest, -widest};
}

QDEFont QDEFontCreateFromQabObj(const QabObj* dictionary) {
    return guarded([&] {
        require(dictionary && isDict(*dictionary));
        return QDEWrapperCacheLookup<QDEFontRec>(*dictionary).release();
    });
}

void QDEFontGetQabObj(QDEFont font, QabObj* dictionary) {
    guarded([&] { setIfGiven(dictionary, checked<QDEFontRec>(font).object); });
}
