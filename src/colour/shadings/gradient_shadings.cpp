// Axial and radial shadings. Each finds, for every pixel, how far it lies between the two ends (s, from 0 to 1), and
// takes its colour from a ramp.
#include "colour/shadings/colour_ramp.h"
#include "colour/shadings/shading_painter.h"

namespace nimbrel {
namespace {

/// In device pixels: ends or circles that are closer than this coincide.
constexpr double coincident = 0.01;

/// The values of s that are painted.
struct Reach {
    double low;
    double high;

    bool holds(double s) const { return s >= low && s <= high; }
};

class GradientPainter : public ShadingPainter {
protected:
    explicit GradientPainter(const YRipShading& shading) : shading_(shading) {}

    const ColorRamp& rampFor(const ShadingColors& colors, double lengthInPixels) {
        const size_t bandCount = ColorRamp::bandCountFor(lengthInPixels);
        if (std::exchange(bandCount_, bandCount) != bandCount) ramp_.forget();
        return ramp_.get(colors, [&] { return ColorRamp(colors, shading_.domain[0], shading_.domain[1], bandCount); });
    }

    /// An end without Extend reaches further by `margin`, so that it covers the pixels that it only touches.
    Reach reach(double margin) const {
        return {shading_.extendStart ? -HUGE_VAL : -margin, shading_.extendEnd ? HUGE_VAL : 1 + margin};
    }

    const YRipShading& shading_;

private:
    size_t bandCount_ = 0;
    KeptColors<ColorRamp> ramp_;
};

class AxialPainter final : public GradientPainter {
public:
    explicit AxialPainter(const YRipShading& shading)
        : GradientPainter(shading),
          start_{shading.coords[0], shading.coords[1]},
          axis_(FloatPoint{shading.coords[2], shading.coords[3]} - start_) {}

    std::optional<Extent> extent(const Affine&) const override { return std::nullopt; }

    void render(ShadingCanvas& canvas, const Affine& matrix, const ShadingColors& colors) override {
        const FloatPoint deviceAxis = matrix.mapVector(axis_);
        if (std::abs(deviceAxis.x) < coincident && std::abs(deviceAxis.y) < coincident) return;

        // Across the axis s does not change, so it is the x of a space that has the axis as its unit.
        const Affine axisToShading{axis_.x, axis_.y, -axis_.y, axis_.x, start_.x, start_.y};
        const std::optional<Affine> toAxis = axisToShading.then(matrix).inverse();
        if (!toAxis) return;

        const double perColumn = toAxis->a;
        const Reach painted = reach((std::abs(perColumn) + std::abs(toAxis->c)) * (0.5 - negligible));
        const auto colorOf = rampFor(colors, YRipPointDistance({}, deviceAxis)).lookup();
        for (int32_t y = 0; y < canvas.height(); ++y) {
            const double first = toAxis->map(FloatPoint{0.5, y + 0.5}).x;
            if (perColumn == 0) {
                if (painted.holds(first)) canvas.fill(y, canvas.paintable(y), colorOf(first));
                continue;
            }
            const double atLow = (painted.low - first) / perColumn;
            const double atHigh = (painted.high - first) / perColumn;
            const PixelRun run{clampToPixel(std::ceil(std::min(atLow, atHigh))),
                               clampToPixel(std::floor(std::max(atLow, atHigh))) + 1};
            canvas.paint(y, run, [=](int32_t x) { return colorOf(first + x * perColumn); });
        }
    }

private:
    FloatPoint start_;
    FloatPoint axis_;
};

class RadialPainter final : public GradientPainter {
public:
    explicit RadialPainter(const YRipShading& shading)
        : GradientPainter(shading),
          centre_{shading.coords[0], shading.coords[1]},
          radius_(shading.coords[2]),
          shift_(FloatPoint{shading.coords[3], shading.coords[4]} - centre_),
          growth_(shading.coords[5] - radius_) {}

    std::optional<Extent> extent(const Affine& matrix) const override {
        const bool isNested = growth_ * growth_ >= dot(shift_, shift_);
        const bool largerEndIsExtended = growth_ < 0 ? shading_.extendStart : shading_.extendEnd;
        if (isNested ? largerEndIsExtended : shading_.extendStart || shading_.extendEnd) return std::nullopt;

        Extent extent;
        for (const double s : {0.0, 1.0}) {
            const auto [x, y] = centre_ + s * shift_;
            const double r = radius_ + s * growth_;
            for (const FloatPoint corner : matrix.map(rectangleCorners(x - r, y - r, x + r, y + r)))
                extent.include(corner);
        }
        return extent;
    }

    void render(ShadingCanvas& canvas, const Affine& matrix, const ShadingColors& colors) override {
        const double length = std::abs(growth_) * std::max(matrix.xScale(), matrix.yScale()) +
                              YRipPointDistance({}, matrix.mapVector(shift_));
        const std::optional<Affine> toShading = matrix.inverse();
        if (!toShading || !(length >= coincident)) return;

        const Reach painted = withoutNegativeRadii(reach(0.5 / length));
        const auto colorOf = rampFor(colors, length).lookup();
        std::vector<double> positions(size_t(canvas.width()));
        for (int32_t y = 0; y < canvas.height(); ++y) {
            const PixelRun row = canvas.paintable(y);
            findCircles(toShading->map(FloatPoint{0.5, y + 0.5}) - centre_, {toShading->a, toShading->b}, row, painted,
                        positions.data());
            for (int32_t x = row.start; x < row.end; ++x) {
                const int32_t start = x;
                while (x < row.end && painted.holds(positions[size_t(x)])) ++x;
                if (x > start)
                    canvas.paint(y, {start, x}, [=, s = positions.data()](int32_t at) { return colorOf(s[at]); });
            }
        }
    }

private:
    Reach withoutNegativeRadii(Reach painted) const {
        if (growth_ > 0) painted.low = std::max(painted.low, -radius_ / growth_ - negligible);
        if (growth_ < 0) painted.high = std::min(painted.high, -radius_ / growth_ + negligible);
        return painted;
    }

    /// Finds for each pixel of a row the last circle through it: a root of a s^2 - 2 b s + c = 0 (ISO 32000-1,
    /// 8.7.4.5.4). A pixel on no painted circle gets a value that `painted` does not hold.
    void findCircles(FloatPoint first, FloatPoint step, PixelRun row, Reach painted,
                     double* __restrict positions) const {
        // A focus that is meant to lie on its circle misses it by the rounding of the numbers in the file.
        constexpr double rounding = 1e-5;
        const double a = dot(shift_, shift_) - growth_ * growth_;
        const bool isLinear = std::abs(a) <= rounding * growth_ * growth_;
        const double inverseA = isLinear ? 0 : 1 / a;
        for (int32_t x = row.start; x < row.end; ++x) {
            const FloatPoint point = first + x * step;
            const double b = dot(point, shift_) + radius_ * growth_;
            const double c = dot(point, point) - radius_ * radius_;
            // One circle inside the other covers the plane, so only rounding can leave the equation without a root.
            const double discriminant = a < 0 ? std::max(b * b - a * c, 0.0) : b * b - a * c;
            const double spread = std::sqrt(discriminant) * std::abs(inverseA);
            const double later = isLinear ? c / (2 * b) : b * inverseA + spread;
            positions[x] = later <= painted.high ? later : later - 2 * spread;
        }
    }

    FloatPoint centre_;
    double radius_;
    FloatPoint shift_;
    double growth_;
};

}  // namespace

std::unique_ptr<ShadingPainter> axialPainter(const YRipShading& shading) {
    if (shading.coords.size() < 4 || shading.functions.empty()) return nullptr;
    return std::make_unique<AxialPainter>(shading);
}

std::unique_ptr<ShadingPainter> radialPainter(const YRipShading& shading) {
    if (shading.coords.size() < 6 || shading.functions.empty()) return nullptr;
    return std::make_unique<RadialPainter>(shading);
}

}  // namespace nimbrel
