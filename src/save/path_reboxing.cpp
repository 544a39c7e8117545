/*
 * Shifts a path so that the lower left corner of its bounds becomes 0, 0, and puts the opposite
 * translation into its matrix, which keeps it in place but for rounding. A first pass over the
 * segments finds the bounds; these set offset and rounding for the second, which builds the new
 * list.
 */
#include "save/path_reboxing.h"

#include <cmath>

namespace nimbrel {
namespace {

struct Bounds {
    // The first point replaces all four. Without one they stay infinite, and QDOptReboxPath
    // returns false.
    float left = INFINITY, bottom = INFINITY, right = -INFINITY, top = -INFINITY;

    void QDOptBoundsAddPoint(float x, float y) {
        left = std::min(left, x);
        bottom = std::min(bottom, y);
        right = std::max(right, x);
        top = std::max(top, y);
    }
};

Bounds boundsOf(const QDEPathRec& path) {
    Bounds bounds;
    path.forEachSegment([&](const PathSegment& segment) {
        const auto xy = segment.coordinates;
        for (size_t i = 0; i < xy.size(); i += 2) {
            // The second pair of a rectangle is its size: 10 20 -4 5 adds the points 10, 20 and 6,
            // 25.
            const bool isSize = segment.code == QDERect && i == 2;
            bounds.QDOptBoundsAddPoint(xy[i] + (isSize ? xy[0] : 0), xy[i + 1] + (isSize ? xy[1] : 0));
        }
    });
    return bounds;
}

/// Moves coordinates along one axis. The results are as round in decimal as the precision of the old ones allows, since
/// they will be written that way.
class Shift {
public:
    Shift(float lowest, float highest) : lowest_(lowest) {
        const float farthest = std::max(std::abs(lowest), std::abs(highest));
        const double spacing = std::nextafter(farthest, INFINITY) - farthest;
        // Between 512 and 1024, floats lie about 0.00006 apart, which gives four decimals: with a
        // lowest of 1000, 1000.1 is held as about 1000.09998 and becomes 0.1, not 0.09998.
        decimals_ = std::pow(10, std::floor(-std::log10(spacing)));
    }

    float operator()(float coordinate) const {
        return float(std::round((double{coordinate} - lowest_) * decimals_) / decimals_);
    }

private:
    double lowest_, decimals_;
};

}  // namespace

bool QDOptReboxPath(QDEPathRec& path) {
    constexpr float largestSide = 32767;
    const Bounds bounds = boundsOf(path);
    if (!std::isfinite(bounds.right - bounds.left) || !std::isfinite(bounds.top - bounds.bottom)) return false;
    if (bounds.left == 0 && bounds.bottom == 0) return false;
    // Too large a box leaves the path unchanged, yet the result is true.
    if (bounds.right - bounds.left > largestSide || bounds.top - bounds.bottom > largestSide) return true;

    const Shift shiftX(bounds.left, bounds.right), shiftY(bounds.bottom, bounds.top);
    std::vector<float> moved;
    moved.reserve(path.segments.size());
    path.forEachSegment([&](const PathSegment& segment) {
        moved.push_back(float(segment.code));
        for (size_t i = 0; i < segment.coordinates.size(); ++i) {
            const float coordinate = segment.coordinates[i];
            const bool isSize = segment.code == QDERect && i >= 2;
            moved.push_back(isSize ? coordinate : i % 2 == 0 ? shiftX(coordinate) : shiftY(coordinate));
        }
    });
    path.segments = std::move(moved);

    const QURealMatrix translation{1, 0, 0, 1, bounds.left, bounds.bottom};
    QURealMatrix matrix;
    // The translation has to act before the old matrix, so that 0, 0 lands where left, bottom did.
    QURealMatrixConcat(&matrix, &path.realMatrix, &translation);
    path.setMatrix(matrix);
    return true;
}

}  // namespace nimbrel
