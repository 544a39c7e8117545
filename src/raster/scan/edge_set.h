// The first half of scan conversion: a path becomes chains of straight segments that only rise or only fall.
#pragma once

#include "geometry/matrix.h"
#include "geometry/path.h"
#include "support/counted_memory.h"

namespace nimbrel {

inline constexpr int fixedShift = 16;
inline constexpr int32_t fixedOne = 1 << fixedShift;

/// The largest device coordinate that can be scanned.
inline constexpr int32_t maxDeviceCoordinate = 32767;

/// A device point in 16.16.
struct FixedPoint {
    int32_t x = 0;
    int32_t y = 0;

    /// Many edges lie just between two pixels. They stay there whatever has been rounded before, since the steps are
    /// larger than such noise. Halves go up, so that a shape keeps its form wherever whole pixels move it. The point
    /// must be finite.
    static FixedPoint of(FloatPoint point) {
        constexpr int32_t stepsPerPixel = 1024;
        const auto toFixed = [](double value) {
            constexpr double largest = maxDeviceCoordinate;
            constexpr int32_t offset = (maxDeviceCoordinate + 1) * stepsPerPixel;  // leaves only positive numbers
            const double steps = std::min(std::max(value, -largest), largest) * stepsPerPixel;
            return (static_cast<int32_t>(steps + (offset + 0.5)) - offset) * (fixedOne / stepsPerPixel);
        };
        return {toFixed(point.x), toFixed(point.y)};
    }
};

/// A run of an edge set's points. A horizontal chain has two, the left one first.
struct YRipEdgeChain {
    uint32_t firstPoint = 0;
    uint32_t pointCount = 0;
    int8_t direction = 0;      ///< 1 where the path rises, -1 where it falls, 0 where it is horizontal
    bool closingEdge = false;  ///< closes an open subpath: it bounds fills, but is no hairline
};

struct YRipEdgeSet {
    CountedVector<FixedPoint> points;  ///< each chain's from the lowest to the highest
    CountedVector<YRipEdgeChain> chains;
};

/// Adds the edges of the path under `matrix`, as far as they reach the rows from `bottom` to `top`; none if a
/// coordinate is not finite.
void YRipPathToEdges(const YRipPath& path, const FloatMatrix& matrix, int32_t bottom, int32_t top, int32_t flatness,
                     YRipEdgeSet& edges);

}  // namespace nimbrel
