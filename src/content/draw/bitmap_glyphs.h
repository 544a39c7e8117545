// The glyphs of bitmap fonts, which reach a file as Type 3 procedures that paint one small stencil each.
//
// An image is reduced on a grid of its own and then sampled at the pixels' centres. At the size of a letter that drops
// or doubles whole stems and makes the baseline ragged, so these stencils are reduced straight onto the pixels.
#pragma once

#include <nimbrel/xobjects.h>

#include "render/frontend/front.h"

namespace nimbrel {

/// Whether the image is a small stencil that the renderer's CTM reduces along the device's axes, with text smoothed.
bool isReducedGlyphBitmap(const YRipRenderer& renderer, const QDImageAttrs& image);

/// Paints each pixel by the share of it that the stencil's ink covers. Rows that `samples` lack stay blank.
void paintGlyphBitmap(YRipRenderer& renderer, const QDImageAttrs& image, ByteView samples);

}  // namespace nimbrel
