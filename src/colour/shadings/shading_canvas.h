// The pixels that shadings paint, and the filling of triangles on them.
#pragma once

#include <cstring>
#include <utility>
#include <vector>

#include "colour/shadings/colour_ramp.h"
#include "geometry/affine.h"
#include "raster/surfaces/bit_mask.h"
#include "raster/surfaces/component_count.h"
#include "raster/surfaces/pixel_buffer.h"
#include "support/call_bounds.h"

namespace nimbrel {

/// The pixels `start` to `end` - 1 of a row.
struct PixelRun {
    int32_t start = 0;
    int32_t end = 0;

    bool empty() const { return end <= start; }
    PixelRun within(PixelRun other) const { return {std::max(start, other.start), std::min(end, other.end)}; }
};

/// The pixels of row `y` that a convex polygon touches: at least one if it reaches the row at all.
PixelRun touchedRun(std::span<const FloatPoint> polygon, int32_t y);

/// What a shading paints on: a pixel buffer, a mask of the pixels painted, or both.
class ShadingCanvas {
public:
    /// Nothing is painted outside `bbox`.
    ShadingCanvas(YRipPixelBuffer* buffer, YRipBitMask* mask, const std::optional<Quad>& bbox);

    int32_t width() const { return width_; }
    int32_t height() const { return height_; }

    /// The pixels of a row of the canvas that may be painted.
    PixelRun paintable(int32_t y) const { return bboxRuns_.empty() ? PixelRun{0, width_} : bboxRuns_[size_t(y)]; }

    /// The rows of the canvas that an extent touches; none when it misses the canvas.
    PixelRun rowsTouching(const Extent& extent) const;

    /// Paints the paintable part of a run with `colorAt(x)`, which is asked from left to right.
    template <class ColorAt>
    void paint(int32_t y, PixelRun run, ColorAt colorAt) {
        run = run.within(paintable(y));
        if (run.empty()) return;
        if (mask_) YRipBitMaskSetRect(*mask_, run.start, y, run.end - run.start, 1);
        if (!buffer_) return;
        withComponentCount(size_t(buffer_->components), [run, row = buffer_->row(y), colorAt](auto components) mutable {
            for (int32_t x = run.start; x < run.end; ++x) {
                const TargetPixel pixel = colorAt(x);
                std::memcpy(row + size_t(x) * components, pixel.data(), components);
            }
        });
    }

    void fill(int32_t y, PixelRun run, TargetPixel pixel) {
        paint(y, run, [pixel](int32_t) { return pixel; });
    }

private:
    YRipPixelBuffer* buffer_;
    YRipBitMask* mask_;
    int32_t width_;
    int32_t height_;
    std::vector<PixelRun> bboxRuns_;
};

struct YRipShadingVertex {
    FloatPoint point;
    TargetColor color;
};

/// What the colours of a triangle's vertices mean.
struct TriangleColoring {
    int32_t tolerance = 0;            ///< vertices that differ by no more give a triangle of one colour
    const ColorRamp* ramp = nullptr;  ///< when set, the first component is a place on the ramp
};

/// Paints every pixel that the triangle touches: in one colour when those of the vertices agree, and otherwise with
/// Gouraud shading.
void YRipShadingFillTriangle(ShadingCanvas& canvas, const std::array<YRipShadingVertex, 3>& vertices,
                             const TriangleColoring& coloring);

}  // namespace nimbrel
