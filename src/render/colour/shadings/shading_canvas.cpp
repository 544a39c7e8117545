/*
 * Paints shaded triangles row by row on a canvas that is backed by a pixel buffer, a bit mask or
 * both. For each row, the run of pixels that the triangle touches is found and then filled with
 * one colour or with a gradient across it. Touched pixels count even if their centres lie outside,
 * so that neighbouring triangles leave no gaps. The canvas narrows runs to what may be painted.
 */
#include "render/colour/shadings/shading_canvas.h"

#include "support/limits.h"

namespace nimbrel {
namespace {

/// The pixels from the one that holds `low` to the last that `high` reaches into.
PixelRun pixelsBetween(double low, double high) {
    // The end is exclusive and the run holds at least one pixel: 2.3 to 4.1 gives 2 to 5, and 3 to
    // 3 gives 3 to 4. Thin shapes therefore do not vanish.
    const int32_t start = YRipClampToPixel(std::floor(low));
    return {start, std::max(YRipClampToPixel(std::ceil(high)), start + 1)};
}

/// The colours of a triangle's plane. Pixels on its edges have their centres outside, so values are held to the range
/// of the vertices.
class ColorPlane {
public:
    // `doubleArea` must not be zero. Its sign follows the winding of the vertices and cancels out
    // in the slopes, so either winding works.
    ColorPlane(const std::array<YRipShadingVertex, 3>& vertices, double doubleArea) : origin_(vertices[0].point) {
        const YRipPoint first = (1 / doubleArea) * (vertices[1].point - origin_);
        const YRipPoint second = (1 / doubleArea) * (vertices[2].point - origin_);
        for (size_t index = 0; index < components_.size(); ++index) {
            const double base = vertices[0].color[index];
            const double toFirst = vertices[1].color[index] - base;
            const double toSecond = vertices[2].color[index] - base;
            components_[index] = {base,
                                  {toFirst * second.y - toSecond * first.y, toSecond * first.x - toFirst * second.x},
                                  base + std::min({0.0, toFirst, toSecond}),
                                  base + std::max({0.0, toFirst, toSecond})};
        }
    }

    /// With 8 bits of fraction beyond the 16 of a component.
    std::array<int32_t, 4> atPixel(int32_t x, int32_t y) const {
        const YRipPoint offset = YRipPoint{x + 0.5, y + 0.5} - origin_;
        std::array<int32_t, 4> color;
        for (size_t index = 0; index < color.size(); ++index) {
            const Component& component = components_[index];
            const double value = component.atOrigin + dot(component.slope, offset);
            // The largest component, 65535 * 256, fits in 32 bits. The order of arguments matters:
            // a value that is not a number fails the comparison in `std::max` and becomes `min`.
            color[index] = int32_t(std::min(component.max, std::max(component.min, value)) * 256);
        }
        return color;
    }

private:
    struct Component {
        double atOrigin;
        YRipPoint slope;
        double min;
        double max;
    };

    YRipPoint origin_;
    std::array<Component, 4> components_;
};

void paintGradient(ShadingCanvas& canvas, int32_t y, PixelRun run, const ColorPlane& plane) {
    run = run.within(canvas.paintable(y));
    if (run.empty()) return;
    std::array<int32_t, 4> color = plane.atPixel(run.start, y);
    std::array<int32_t, 4> step{};
    // Interpolating between the two held end colours keeps the row in range. Division truncates,
    // so a step cannot overshoot: 100 to 200 in 3 steps advances by 33 and ends at 199. A single
    // pixel has no steps and skips the division.
    if (const int32_t steps = run.end - 1 - run.start; steps > 0) {
        const std::array<int32_t, 4> last = plane.atPixel(run.end - 1, y);
        for (size_t index = 0; index < step.size(); ++index) step[index] = (last[index] - color[index]) / steps;
    }
    // The colour advances with each call and the argument is ignored, so the canvas has to call
    // this once per pixel, from left to right.
    canvas.paint(y, run, [color, step](int32_t) mutable {
        TargetPixel pixel;
        for (size_t index = 0; index < pixel.size(); ++index) {
            // Drops the 8 bits of fraction and the low 8 of the component: 65535 * 256 becomes
            // 255.
            pixel[index] = uint8_t(color[index] >> 16);
            color[index] += step[index];
        }
        return pixel;
    });
}

}  // namespace

PixelRun touchedRun(std::span<const YRipPoint> polygon, int32_t y) {
    const Crossing crossing = crossingOf(polygon, y, y + 1);
    return crossing.empty() ? PixelRun{} : pixelsBetween(crossing.left, crossing.right);
}

// At least one of `buffer` and `mask` must be given; the buffer's size is used when both are.
ShadingCanvas::ShadingCanvas(YRipPixelBuffer* buffer, YRipBitMask* mask, const std::optional<Quad>& bbox)
    : buffer_(buffer),
      mask_(mask),
      width_(buffer ? buffer->width : mask->width),
      height_(buffer ? buffer->height : mask->height),
      pixelsLeft_(int64_t{width_} * height_ * limit::meshOverpaint + int64_t{limit::meshPoints}) {
    if (!bbox) return;
    // Rows that the box does not touch keep an empty run. Without a box the vector itself stays
    // empty.
    bboxRuns_.resize(size_t(height_));
    const PixelRun rows = rowsTouching(Extent::of(*bbox));
    for (int32_t y = rows.start; y < rows.end; ++y) bboxRuns_[size_t(y)] = touchedRun(*bbox, y).within({0, width_});
}

PixelRun ShadingCanvas::rowsTouching(const Extent& extent) const {
    // Written as what must hold, so that coordinates that are not numbers fail it and give no
    // rows.
    const bool isInReach = extent.max.x >= 0 && extent.min.x < width_ && extent.max.y >= 0 && extent.min.y < height_;
    return isInReach ? pixelsBetween(extent.min.y, extent.max.y).within({0, height_}) : PixelRun{};
}

void YRipShadingFillTriangle(ShadingCanvas& canvas, const std::array<YRipShadingVertex, 3>& vertices,
                             int32_t tolerance) {
    const std::array corners{vertices[0].point, vertices[1].point, vertices[2].point};
    const PixelRun rows = canvas.rowsTouching(Extent::of(corners));
    if (rows.empty()) return;

    const std::array colors{vertices[0].color, vertices[1].color, vertices[2].color};
    const double doubleArea = cross(corners[1] - corners[0], corners[2] - corners[0]);
    // A triangle with almost no area has no usable plane, since its slopes would come from a
    // division by nearly zero. The negated comparison also sends an area that is not a number this
    // way.
    if (agreeWithin(colors, tolerance) || !(std::abs(doubleArea) > negligible)) {
        const TargetPixel pixel = pixelOf(averageOf(colors));
        for (int32_t y = rows.start; y < rows.end; ++y) canvas.fill(y, touchedRun(corners, y), pixel);
        return;
    }
    const ColorPlane plane(vertices, doubleArea);
    for (int32_t y = rows.start; y < rows.end; ++y) paintGradient(canvas, y, touchedRun(corners, y), plane);
}

}  // namespace nimbrel
