#pragma once

#include "raster/surfaces/vector_device.h"
#include "render/flatten/recording_renderer.h"
#include "render/frontend/shared_operations.h"

namespace nimbrel {

/// Where regions are printed. The factors lead from their pixels to those of the printer.
struct RegionTarget {
    const PixelScope& scope;
    VectorDevice& printer;
    ResolutionFactors factors;
};

/// Prints the regions of a page, but for those that are left over. Stops when the draw is cancelled.
void YRipDLOutput(const YRipDL& list, const Leftover& leftover, const RegionTarget& target);

}  // namespace nimbrel
