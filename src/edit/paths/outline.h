// The outlines of paths, as the geometry of the renderer takes them.
#pragma once

#include "edit/paths/path.h"
#include "geometry/affine.h"
#include "geometry/cubic.h"

namespace nimbrel {

inline bool contains(const Extent& box, FloatPoint point) {
    return box.min.x <= point.x && point.x <= box.max.x && box.min.y <= point.y && point.y <= box.max.y;
}
/// Boxes that only touch overlap too.
inline bool overlap(const Extent& a, const Extent& b) {
    return a.min.x <= b.max.x && b.min.x <= a.max.x && a.min.y <= b.max.y && b.min.y <= a.max.y;
}

void addPolygon(YRipPath& outline, const Quad& corners);

YRipPath QDEPathDataToRipPath(const QDEPathRec& path, const Affine& matrix = {});

/// Replaces the segments of a path.
void QDEPathDataFromRipPath(QDEPathRec& path, const YRipPath& outline, const Affine& matrix = {});

/// A line or a curve of an outline. A line has its control points at its thirds, so it can be treated as a curve.
struct OutlinePiece {
    CubicCurve curve;
    bool isLine;

    static OutlinePiece line(FloatPoint from, FloatPoint to) {
        return {{from, interpolate(from, to, 1.0 / 3), interpolate(from, to, 2.0 / 3), to}, true};
    }
};

/// The pieces of a subpath in their order, with the line that closes it. `asArea` closes open ones too.
std::vector<OutlinePiece> piecesOf(const YRipPath& outline, const YRipSubpath& subpath, bool asArea = false);

}  // namespace nimbrel
