#pragma once

#include "colour/images/image.h"

namespace nimbrel {

/// From this many pixels per cell on, an axis counts as magnified.
constexpr double magnifiedFrom = 1.01;  // given

/// Gives the cells that the mask hides the colours of visible ones beside them, as far as colours are mixed, so that
/// those never show what is hidden. The present band must hold the rows before `endRow`.
void coverHiddenCells(const YRipImageState& state, int32_t endRow);

}  // namespace nimbrel
