// Paths as flat arrays of floats: each operation is its PathOp code followed by its coordinates.
#pragma once

#include <cstddef>
#include <span>

namespace nimbrel {

enum class PathOp { MoveTo = 1, LineTo, CurveTo, CurveToV, CurveToY, Rect, Close, ClipNonZero, ClipEvenOdd };

constexpr size_t coordinateCount(PathOp op) {
    switch (op) {
        case PathOp::MoveTo:
        case PathOp::LineTo: return 2;
        case PathOp::CurveToV:
        case PathOp::CurveToY:
        case PathOp::Rect: return 4;
        case PathOp::CurveTo: return 6;
        default: return 0;
    }
}

/// Calls `visit(op, coordinates)` for each operation until it answers false, or until the coordinates of one are cut
/// off. Tells whether it got through.
template <class Visit>
bool forEachPathOp(std::span<const float> ops, Visit visit) {
    while (!ops.empty()) {
        const auto op = PathOp(int(ops.front()));
        const size_t count = coordinateCount(op);
        if (count >= ops.size() || !visit(op, ops.subspan(1, count))) return false;
        ops = ops.subspan(1 + count);
    }
    return true;
}

}  // namespace nimbrel
