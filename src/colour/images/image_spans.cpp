#include "colour/images/image_spans.h"

#include "raster/scan/scan.h"

namespace nimbrel {
namespace {

ScanTarget scanTargetOf(const ImageTarget& target) {
    return {.width = target.deviceWidth, .height = target.deviceHeight, .clip = target.clip};
}

/// The part of the box between two heights of the grid, on the device. The corners are rounded to 16 fraction bits, so
/// that one that is meant to lie on a pixel's border does.
Quad deviceQuad(const ImageGrid& grid, double top, double bottom) {
    Quad quad = grid.matrix.map(rectangleCorners(0, top, grid.columns.extent, bottom));
    for (FloatPoint& corner : quad)
        corner = {std::round(corner.x * gridOne) / gridOne, std::round(corner.y * gridOne) / gridOne};
    return quad;
}

// Edges often run just through the centres of pixels, along the axes or aslant, and all pixels of one must go the same
// way. So a point that lies this far before its centre decides on each.
constexpr double xOffset = 1.0 / 1024, yOffset = 1.0 / 4096;

void YRipQuadToSpans(const Quad& quad, const YRipIRect& bounds, YRipSpanList& spans) {
    const Extent extent = Extent::of(quad);
    const int32_t end = std::min(roundToPixel(extent.max.y + yOffset), bounds.top);
    for (int32_t y = std::max(roundToPixel(extent.min.y + yOffset), bounds.bottom); y < end; ++y) {
        const double height = y + 0.5 - yOffset;
        const Crossing crossing = crossingOf(quad, height, height);
        const int32_t left = std::max(roundToPixel(crossing.left + xOffset), bounds.left);
        const int32_t right = std::min(roundToPixel(crossing.right + xOffset), bounds.right);
        if (left < right) YRipSpanListAdd(spans, y, left, right, fullCoverage);
    }
}

}  // namespace

void YRipImageBandSpans(YRipImageState& state) {
    // A band's last row is painted with the next band, which has the row below it to blend with.
    const bool isLast = state.rowsDone == state.grid.rows.cells;
    const double bottom =
        isLast ? state.grid.rows.extent : std::min<double>(state.rowsDone - 1, state.grid.rows.extent);
    const Quad quad = deviceQuad(state.grid, state.bandFirst, bottom);

    YRipSpanListReset(state.spans);
    YRipSpanList unclipped;
    YRipQuadToSpans(quad, scanTargetOf(state.target).bounds(), state.target.clip ? unclipped : state.spans);
    if (state.target.clip) YRipSpanListIntersect(unclipped, *state.target.clip, state.spans);
}

void YRipImageSpansByPath(YRipImageState& state) {
    YRipPath path;
    for (const FloatPoint corner : deviceQuad(state.grid, 0, state.grid.rows.extent))
        YRipPathLineTo(path, float(corner.x), float(corner.y));
    YRipPathClose(path);
    YRipPathFillToSpans(path, FillRule::NonZero, {}, scanTargetOf(state.target), state.spans);
}

}  // namespace nimbrel
