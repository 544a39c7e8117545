#pragma once

#include "fonts/print/truetype_builder.h"
#include "platform/device_context.h"

namespace nimbrel {

/// Turns an outline in em into a glyph without advance and code. Cubic curves become quadratic ones, which stay within
/// 1/500 em of them. Fails with error::NumberOutOfRange for an outline that is too large for the format.
QDTrueTypeGlyph QDPathToTrueTypeGlyph(const DevicePath& outline);

}  // namespace nimbrel
