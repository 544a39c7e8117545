/*
 * Turns triangles and the BBox into runs of pixels, row by row, and colours them.
 * YRipShadingFillTriangle finds the rows in reach, chooses between one colour and a ColorPlane,
 * and passes each row's run to the canvas, which cuts it to the BBox runs made in its constructor.
 * Because a run takes in every pixel touched, neighbouring triangles overlap along shared edges
 * instead of leaving gaps, and the one painted later stays on top.
 */
#include "colour/shadings/shading_canvas.h"

#include "support/call_bounds.h"

namespace nimbrel {
namespace {

/// The pixels from the one that holds `low` to the last that `high` reaches into.
PixelRun pixelsBetween(double low, double high) {
    // Rounding is done on integers, as the base instruction set has no quick floor or ceiling.
    int32_t start = clampToPixel(low);
    int32_t end = clampToPixel(high);
    // Corrects a conversion towards zero: a low of -0.5 gives 0 and then -1, a high of 2.25 gives
    // 2 and then 3. The max keeps one pixel when both are the same whole number.
    start -= low < start;
    end += high > end;
    return {start, std::max(end, start + 1)};
}

/// The colours of a triangle's plane. Pixels on its edges have their centres outside, so values are held to the range
/// of the vertices.
class ColorPlane {
public:
    /// Levels of 0 to 255, with their fractions.
    using Levels = std::array<float, 4>;

    // Solves for each component's slope along x and y from two edges. Vertices (0, 0), (4, 0), (0,
    // 2) with levels 0, 100, 50 have a doubleArea of 8, and both slopes are 25. The area must have
    // the sign of the edges' cross product and must not be 0.
    ColorPlane(const std::array<YRipShadingVertex, 3>& vertices, double doubleArea) : origin_(vertices[0].point) {
        const FloatPoint first = (1 / doubleArea) * (vertices[1].point - origin_);
        const FloatPoint second = (1 / doubleArea) * (vertices[2].point - origin_);
        for (size_t index = 0; index < atOrigin_.size(); ++index) {
            const auto level = [&](size_t vertex) { return vertices[vertex].color[index] / 256.0f; };
            const float toFirst = level(1) - level(0);
            const float toSecond = level(2) - level(0);
            atOrigin_[index] = level(0);
            perColumn_[index] = toFirst * float(second.y) - toSecond * float(first.y);
            perRow_[index] = toSecond * float(first.x) - toFirst * float(second.x);
            min_[index] = std::min({level(0), level(1), level(2)});
            max_[index] = std::max({level(0), level(1), level(2)});
        }
    }

    Levels atPixel(int32_t x, int32_t y) const {
        const auto dx = float(x + 0.5 - origin_.x);
        const auto dy = float(y + 0.5 - origin_.y);
        Levels color;
        for (size_t index = 0; index < color.size(); ++index) {
            const float value = atOrigin_[index] + perColumn_[index] * dx + perRow_[index] * dy;
            // Written as comparisons so that a value that is not a number ends at min_ and can
            // still be converted to an integer.
            const float raised = value > min_[index] ? value : min_[index];
            color[index] = raised < max_[index] ? raised : max_[index];
        }
        return color;
    }

private:
    FloatPoint origin_;
    Levels atOrigin_;
    Levels perColumn_;
    Levels perRow_;
    Levels min_;
    Levels max_;
};

/// Paints a run with `pixelOf`, which makes a pixel of components with 16 bits of fraction.
template <class PixelOf>
void paintGradient(ShadingCanvas& canvas, int32_t y, PixelRun run, const ColorPlane& plane, PixelOf pixelOf) {
    // Cut before sampling, because the colour is stepped from the run's first pixel, and steps for
    // pixels cut later, in paint, would be missed.
    run = run.within(canvas.paintable(y));
    if (run.empty()) return;
    const ColorPlane::Levels first = plane.atPixel(run.start, y);
    const ColorPlane::Levels last = plane.atPixel(run.end - 1, y);

    // Steps count 1/65536 of a level: from 10 to 12 over 5 pixels, perStep is 16384 and each step
    // 32768, half a level. The max avoids dividing by 0 for a single pixel.
    const float perStep = 0x10000 / float(std::max(run.end - 1 - run.start, 1));
    std::array<int32_t, 4> color;
    std::array<int32_t, 4> step;
    for (size_t index = 0; index < step.size(); ++index) {
        color[index] = int32_t(first[index] * 0x10000);
        step[index] = int32_t((last[index] - first[index]) * perStep);
    }
    canvas.paint(y, run, [color, step, pixelOf](int32_t) mutable {
        const TargetPixel pixel = pixelOf(color);
        for (size_t index = 0; index < color.size(); ++index) color[index] += step[index];
        return pixel;
    });
}

void YRipShadingFillTriangleFlat(ShadingCanvas& canvas, std::span<const FloatPoint> corners, PixelRun rows,
                                 TargetPixel pixel) {
    for (int32_t y = rows.start; y < rows.end; ++y) canvas.fill(y, touchedRun(corners, y), pixel);
}

template <class PixelOf>
void YRipShadingFillTriangleGouraud(ShadingCanvas& canvas, std::span<const FloatPoint> corners, PixelRun rows,
                                    const ColorPlane& plane, PixelOf pixelOf) {
    for (int32_t y = rows.start; y < rows.end; ++y) paintGradient(canvas, y, touchedRun(corners, y), plane, pixelOf);
}

}  // namespace

PixelRun touchedRun(std::span<const FloatPoint> polygon, int32_t y) {
    const Crossing crossing = crossingOf(polygon, y, y + 1);
    return crossing.empty() ? PixelRun{} : pixelsBetween(crossing.left, crossing.right);
}

// Either buffer or mask must be given, as the size comes from the mask when there is no buffer.
// Rows that the bbox misses keep an empty run, so paintable lets nothing through there.
ShadingCanvas::ShadingCanvas(YRipPixelBuffer* buffer, YRipBitMask* mask, const std::optional<Quad>& bbox)
    : buffer_(buffer),
      mask_(mask),
      width_(buffer ? buffer->width : mask->width),
      height_(buffer ? buffer->height : mask->height) {
    if (!bbox) return;
    bboxRuns_.resize(size_t(height_));
    const PixelRun rows = rowsTouching(Extent::of(*bbox));
    for (int32_t y = rows.start; y < rows.end; ++y) bboxRuns_[size_t(y)] = touchedRun(*bbox, y).within({0, width_});
}

PixelRun ShadingCanvas::rowsTouching(const Extent& extent) const {
    // pixelsBetween gives at least one row, so misses are sorted out first, including those to the
    // left or right.
    const bool isInReach = extent.max.x >= 0 && extent.min.x < width_ && extent.max.y >= 0 && extent.min.y < height_;
    return isInReach ? pixelsBetween(extent.min.y, extent.max.y).within({0, height_}) : PixelRun{};
}

void YRipShadingFillTriangle(ShadingCanvas& canvas, const std::array<YRipShadingVertex, 3>& vertices,
                             const TriangleColoring& coloring) {
    const std::array corners{vertices[0].point, vertices[1].point, vertices[2].point};
    const PixelRun rows = canvas.rowsTouching(Extent::of(corners));
    // Comes before the early return, so a mesh whose triangles all miss the canvas still reaches
    // the check.
    checkTime();
    if (rows.empty()) return;

    const std::array colors{vertices[0].color, vertices[1].color, vertices[2].color};
    const double doubleArea = cross(corners[1] - corners[0], corners[2] - corners[0]);
    // The negated comparison also counts an area that is not a number as flat, which keeps
    // ColorPlane from dividing by it or by a value near 0.
    const bool isFlat = agreeWithin(colors, coloring.tolerance) || !(std::abs(doubleArea) > negligible);
    if (coloring.ramp) {
        const auto pixelAt = [lookup = coloring.ramp->lookup()](double place) { return lookup(place / fullComponent); };
        if (isFlat) return YRipShadingFillTriangleFlat(canvas, corners, rows, pixelAt(averageOf(colors)[0]));
        // Dividing by 256 turns a level with 16 bits of fraction back into a component: 32768 is
        // level 128, stepped as 8388608, and returns as 32768.
        YRipShadingFillTriangleGouraud(canvas, corners, rows, ColorPlane(vertices, doubleArea),
                                       [pixelAt](const auto& color) { return pixelAt(color[0] / 256.0); });
    } else {
        if (isFlat) return YRipShadingFillTriangleFlat(canvas, corners, rows, pixelOf(averageOf(colors)));
        YRipShadingFillTriangleGouraud(canvas, corners, rows, ColorPlane(vertices, doubleArea), [](const auto& color) {
            return TargetPixel{uint8_t(color[0] >> 16), uint8_t(color[1] >> 16), uint8_t(color[2] >> 16),
                               uint8_t(color[3] >> 16)};
        });
    }
}

}  // namespace nimbrel
