// Paths as flat arrays of floats: each operation is its YRipPathOp code followed by its coordinates.
#pragma once

#include <cstddef>

namespace nimbrel {

enum class YRipPathOp { MoveTo = 1, LineTo, CurveTo, CurveToV, CurveToY, Rect, Close, ClipNonZero, ClipEvenOdd };

constexpr size_t coordinateCount(YRipPathOp op) {
    switch (op) {
        case YRipPathOp::MoveTo:
        case YRipPathOp::LineTo: return 2;
        case YRipPathOp::CurveToV:
        case YRipPathOp::CurveToY:
        case YRipPathOp::Rect: return 4;
        case YRipPathOp::CurveTo: return 6;
        default: return 0;
    }
}

}  // namespace nimbrel
