// A stencil mask is painted in the fill colour, so the colourant None suppresses it. Other images always show.
#include <nimbrel/xobjects.h>

#include "objects/access.h"
#include "render/frontend/front.h"

namespace nimbrel {

ImageHandle YRipFrontImageBegin(YRipRenderer& renderer, QabObj image) {
    if (renderer.state.fillPaint.sepNone && getBool(image, atom::ImageMask).value_or(false)) return nullptr;
    return renderer.imageBegin(image);
}

bool YRipInlineImage(YRipRenderer& renderer, const QDImageAttrs& attrs, ByteView samples, ByteView lookup) {
    if (renderer.state.fillPaint.sepNone && attrs.imageMask) return true;
    return renderer.drawInlineImage(attrs, samples, lookup);
}

}  // namespace nimbrel
