#pragma once

#include "colour/images/image.h"

namespace nimbrel {

/// The colours of an image with a stencil mask or a colour key. Where the mask hides them, they are those of the
/// nearest cells that it shows: a printer may paint every pixel that the mask touches, or blend neighbours.
GridRows spreadShownColours(const YRipImageState& image);

}  // namespace nimbrel
