// Builds the current path from a path-operation buffer.
#include "render/frontend/front.h"

namespace nimbrel {
namespace {

/// How near to the last point, along each axis, the points lie that nobody would miss. Nothing when all must stay.
std::optional<FloatPoint> droppingTolerance(const YRipState& state, size_t bufferSize) {
    // All numbers here are given.
    constexpr size_t shortBuffer = 256;
    constexpr float defaultMiterLimit = 10.01F;
    constexpr double smallestScale = 0.15;
    constexpr double tolerancePixels = 0.9;
    constexpr double largestTolerance = 2;

    if (bufferSize <= shortBuffer || state.miterLimit > defaultMiterLimit) return std::nullopt;
    const double xScale = state.ctm.xScale();
    const double yScale = state.ctm.yScale();
    const FloatPoint tolerance{std::min(tolerancePixels / xScale, largestTolerance),
                               std::min(tolerancePixels / yScale, largestTolerance)};
    const bool isThin = 2 * std::min(tolerance.x, tolerance.y) > state.lineWidth;
    return std::min(xScale, yScale) > smallestScale && isThin ? std::optional(tolerance) : std::nullopt;
}

/// Appends lines, holding back those that end near the last point. Of such a run only the last is kept, where the path
/// ends or jumps away from it: that is a corner, and a thin bar without it would be a triangle.
class LineThinner {
public:
    LineThinner(YRipPath& path, std::optional<FloatPoint> tolerance) : path_(path), tolerance_(tolerance) {}

    void lineTo(float x, float y) {
        const FloatPoint point{x, y};
        if (tolerance_ && !YRipPathIsEmpty(path_) && isNear(point, path_.elements.back().end)) {
            pending_ = point;
        } else {
            if (pending_ && isNear(point, *pending_)) pending_.reset();
            endRun();
            YRipPathLineTo(path_, x, y);
        }
    }

    void endRun() {
        if (pending_) appendPathElement(path_, {*pending_});
        pending_.reset();
    }

private:
    bool isNear(FloatPoint point, FloatPoint other) const {
        const FloatPoint offset = point - other;
        return std::abs(offset.x) <= tolerance_->x && std::abs(offset.y) <= tolerance_->y;
    }

    YRipPath& path_;
    std::optional<FloatPoint> tolerance_;
    std::optional<FloatPoint> pending_;
};

void append(YRipRenderer& renderer, LineThinner& lines, PathOp op, std::span<const float> v) {
    const bool endsLineRun = op >= PathOp::MoveTo && op <= PathOp::Close && op != PathOp::LineTo;
    if (endsLineRun) lines.endRun();
    switch (op) {
        case PathOp::MoveTo: return YRipMoveTo(renderer, v[0], v[1]);
        case PathOp::LineTo: return lines.lineTo(v[0], v[1]);
        case PathOp::CurveTo: return YRipCurveTo(renderer, v[0], v[1], v[2], v[3], v[4], v[5]);
        case PathOp::CurveToV: return YRipPathCurveToV(renderer.path, v[0], v[1], v[2], v[3]);
        case PathOp::CurveToY: return YRipPathCurveToY(renderer.path, v[0], v[1], v[2], v[3]);
        case PathOp::Rect: return includeRect(renderer, v[0], v[1], v[2], v[3]);
        case PathOp::Close: return YRipClosePath(renderer);
        case PathOp::ClipNonZero: return YRipSetClipRule(renderer, FillRule::NonZero);
        case PathOp::ClipEvenOdd: return YRipSetClipRule(renderer, FillRule::EvenOdd);
    }
}

}  // namespace

void includeRect(YRipRenderer& renderer, float x, float y, float width, float height) {
    addCorners(renderer.path, {x, y, x + width, y + height});
    YRipClosePath(renderer);
}

void YRipAppendOpBuffer(YRipRenderer& renderer, std::span<const float> buffer) {
    LineThinner lines(renderer.path, droppingTolerance(renderer.state, buffer.size()));
    forEachPathOp(buffer, [&](PathOp op, std::span<const float> coordinates) {
        append(renderer, lines, op, coordinates);
        return true;
    });
    lines.endRun();
}

}  // namespace nimbrel
