#pragma once

#include "raster/scan/scan.h"

namespace nimbrel {

/// Scans a shape for a printer, which has no shades: a pixel is covered when more than half of it is. `scan(target)`
/// puts the shape into `shape`.
template <class Scan>
void scanWholePixels(ScanTarget target, YRipSpanList& shape, Scan scan) {
    target.antialias = true;
    scan(target);
    YRipSpanList pixels;
    // A scan counts each quarter of a pixel that the path touches, so a path that ends on the border of a pixel has a
    // quarter of that pixel, and one that reaches its middle has more than half.
    for (const YRipSpan& span : shape.spans)
        if (span.coverage > fullCoverage / 2 + 1) YRipSpanListAdd(pixels, span.y, span.xStart, span.xEnd, fullCoverage);
    shape = std::move(pixels);
}

}  // namespace nimbrel
