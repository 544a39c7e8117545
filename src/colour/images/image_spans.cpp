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

/// Which sides of a band lie on the image's own edges. Those cover every pixel that they touch, so that a picture fills
/// its page; elsewhere the centres of the pixels decide.
struct OuterEdges {
    bool left = false;
    bool right = false;
    bool low = false;  ///< the edge with the smaller device y
    bool high = false;
};

OuterEdges outerEdgesOf(const YRipImageState& state) {
    if (state.widened) return {};
    const bool isFirst = state.bandFirst == 0;
    const bool isLast = state.rowsDone == state.grid.rows.cells;
    const Affine& matrix = state.grid.matrix;
    const bool isAligned = YRipMatrixIsAxisAligned(matrix);
    if (isAligned && std::abs(matrix.b) > std::abs(matrix.d))
        return {matrix.c < 0 ? isLast : isFirst, matrix.c < 0 ? isFirst : isLast, true, true};
    return {isAligned, isAligned, matrix.d < 0 ? isLast : isFirst, matrix.d < 0 ? isFirst : isLast};
}

/// Edges often run just through the centres or the borders of pixels, and all of these must go the same way.
constexpr double roundingNoise = 1.0 / 4096;

int32_t nearestBorder(double position) { return roundToPixel(position + roundingNoise); }

struct PixelRange {
    int32_t first;
    int32_t end;
};

PixelRange coveredPixels(double from, double to, bool fromIsOuter, bool toIsOuter) {
    PixelRange range{fromIsOuter ? clampToPixel(std::floor(from + roundingNoise)) : nearestBorder(from),
                     toIsOuter ? clampToPixel(std::ceil(to - roundingNoise)) : nearestBorder(to)};
    // A thin rule would look too heavy on a third pixel.
    constexpr int32_t widthOfRules = 2;
    if (fromIsOuter && toIsOuter && to - from <= widthOfRules && range.end - range.first > widthOfRules) {
        if (from - range.first > range.end - to)
            ++range.first;
        else
            --range.end;
    }
    return range;
}

void YRipQuadToSpans(const Quad& quad, OuterEdges outer, const YRipIRect& bounds, YRipSpanList& spans) {
    const Extent extent = Extent::of(quad);
    const PixelRange rows = coveredPixels(extent.min.y, extent.max.y, outer.low, outer.high);
    for (int32_t y = std::max(rows.first, bounds.bottom); y < std::min(rows.end, bounds.top); ++y) {
        const double centre = std::clamp(y + 0.5, extent.min.y, extent.max.y);
        const Crossing crossing = crossingOf(quad, centre, centre);
        const PixelRange columns = coveredPixels(crossing.left, crossing.right, outer.left, outer.right);
        const int32_t left = std::max(columns.first, bounds.left), right = std::min(columns.end, bounds.right);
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
    YRipQuadToSpans(quad, outerEdgesOf(state), scanTargetOf(state.target).bounds(),
                    state.target.clip ? unclipped : state.spans);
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
