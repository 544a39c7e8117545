// The device pixels that the bands of an image cover.
#pragma once

#include "colour/images/image.h"

namespace nimbrel {

/// Sets the spans to those of the present band. Neighbouring bands neither overlap nor leave a gap.
void YRipImageBandSpans(YRipImageState& state);

/// Sets the spans to those of the whole box, filled as a path.
void YRipImageSpansByPath(YRipImageState& state);

}  // namespace nimbrel
