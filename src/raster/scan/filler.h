// The second half of scan conversion: edges become spans.
#pragma once

#include "raster/scan/edge_set.h"
#include "raster/scan/scan.h"

namespace nimbrel {

/// The lists that a scan appends to; each may be null.
struct ScanOutputs {
    YRipSpanList* fill = nullptr;
    YRipSpanList* hairline = nullptr;
};

// The coordinates of the target's pixels must fit 16.16.

/// Samples each pixel once.
void YRipScanFillAliased(const YRipEdgeSet& edges, FillRule rule, const ScanTarget& target, ScanOutputs outputs);

/// Samples each pixel as 4 x 4 cells.
void YRipScanFillAntialiased(const YRipEdgeSet& edges, FillRule rule, const ScanTarget& target, ScanOutputs outputs);

}  // namespace nimbrel
