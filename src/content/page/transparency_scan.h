// What a look at the resources tells about a page before it is drawn.
#pragma once

#include <nimbrel/types.h>

#include "geometry/matrix.h"

namespace nimbrel {

struct TransparencyScanOptions {
    /// The resources of Type 3 fonts count too.
    bool withFonts = false;
    /// So does an image with a colour-key mask.
    bool colorKeyMasks = false;
};

/// Whether content with these resources may need compositing.
bool QDResourcesUseTransparency(QabObj resources, TransparencyScanOptions options);
bool QDPageUsesTransparency(QDPage page, bool withAnnots, TransparencyScanOptions options);

/// Whether the page has an image of more than 25 million pixels, once scaled by the matrix.
bool QDPageHasLargeImage(QDPage page, const FloatMatrix& scale);

}  // namespace nimbrel
