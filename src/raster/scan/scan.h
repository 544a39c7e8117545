#pragma once

// Scan conversion. A pixel is covered when the shape touches its closed square, so a 10 x 2 rectangle on pixel
// borders covers 11 x 3 pixels. Anti-aliasing applies the same rule to 4 x 4 cells of each pixel.

#include "geometry/path.h"
#include "geometry/stroke_state.h"
#include "raster/scan/span_list.h"

namespace nimbrel {

/// Half a pixel in 16.16.
inline constexpr int32_t defaultFlatness = 0x8000;  // given

/// Where and how a path is scanned. No span lies outside the device and the clip.
struct ScanTarget {
    int32_t width = 0;
    int32_t height = 0;
    bool antialias = false;
    const YRipSpanList* clip = nullptr;
    int32_t flatness = defaultFlatness;  ///< how far a flattened curve may stray, in 16.16 pixels

    /// The pixels that can be covered.
    YRipIRect bounds() const {
        const YRipIRect device{0, height, width, 0};
        return clip ? YRipIRectIntersect(device, clip->bbox) : device;
    }
};

// Each of these replaces the contents of its output lists and reuses their storage.

/// The area inside the path.
void YRipPathFillToSpans(const YRipPath& path, FillRule rule, const FloatMatrix& matrix, const ScanTarget& target,
                         YRipSpanList& fill);

/// The pixels that the path's segments pass through.
void YRipPathHairlineToSpans(const YRipPath& path, const FloatMatrix& matrix, const ScanTarget& target,
                             YRipSpanList& hairline);

/// Both of the above in one pass.
void YRipPathFillHairlineToSpans(const YRipPath& path, FillRule rule, const FloatMatrix& matrix,
                                 const ScanTarget& target, YRipSpanList& fill, YRipSpanList& hairline);

/// The area that the pen covers along the path, without dashes.
void strokeToSpans(const YRipPath& path, const StrokeState& pen, const ScanTarget& target, YRipSpanList& stroke);

}  // namespace nimbrel
