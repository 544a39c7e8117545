// Coons and tensor-product patch meshes. Each patch is cut into a grid of cells, and each cell into two triangles.
#include "colour/shadings/mesh_data.h"
#include "colour/shadings/shading_painter.h"
#include "geometry/cubic.h"

namespace nimbrel {
namespace {

/// The control points G[a][b], at 4a + b. The parameter v runs along a, and u along b.
using ControlNet = std::array<FloatPoint, 16>;
constexpr size_t alongU = 1;
constexpr size_t alongV = 4;

/// Where the points of the stream go: once around the boundary, and then around the inner four.
constexpr std::array<size_t, 16> streamOrder{0, 4, 8, 12, 13, 14, 15, 11, 7, 3, 2, 1, 5, 9, 10, 6};
constexpr size_t boundaryPoints = 12;

struct YRipShadingPatch {
    ControlNet points;
    std::array<uint32_t, 4> colors;  ///< the numbers of those at the corners, in the order of the boundary
};

/// Sets the inner points to those that make a tensor patch a Coons patch (ISO 32000-1, 8.7.4.5.8).
void completeCoonsPatch(ControlNet& net) {
    for (const bool mirrorA : {false, true}) {
        for (const bool mirrorB : {false, true}) {
            const auto p = [&](size_t a, size_t b) -> FloatPoint& {
                return net[(mirrorA ? 3 - a : a) * alongV + (mirrorB ? 3 - b : b)];
            };
            p(1, 1) = (1.0 / 9) * (-4 * p(0, 0) + 6 * (p(0, 1) + p(1, 0)) - 2 * (p(0, 3) + p(3, 0)) +
                                   3 * (p(3, 1) + p(1, 3)) - p(3, 3));
        }
    }
}

/// Starts a patch on edge 1, 2 or 3 of the one before it.
void continueFrom(const YRipShadingPatch& previous, size_t edge, YRipShadingPatch& patch) {
    for (size_t index = 0; index < 4; ++index)
        patch.points[streamOrder[index]] = previous.points[streamOrder[(3 * edge + index) % boundaryPoints]];
    patch.colors[0] = previous.colors[edge];
    patch.colors[1] = previous.colors[(edge + 1) % 4];
}

/// The curve of the net that starts at point `first` and runs along u or v.
CubicCurve curveOf(const ControlNet& net, size_t first, size_t stride) {
    return {net[first], net[first + stride], net[first + 2 * stride], net[first + 3 * stride]};
}

double sizeOf(FloatPoint vector) { return std::abs(vector.x) + std::abs(vector.y); }

/// Draws patches that have been mapped to the canvas.
class PatchFiller {
public:
    PatchFiller(ShadingCanvas& canvas, const TriangleColoring& coloring) : canvas_(canvas), coloring_(coloring) {}

    /// `colors` are those at (u, v) = (0, 0), (1, 0), (0, 1) and (1, 1).
    void fill(const ControlNet& net, const std::array<TargetColor, 4>& colors) {
        if (canvas_.rowsTouching(Extent::of(net)).empty()) return;
        const double forTwist = std::max(stepsForTwist(net), stepsForTwist(colors));
        const int32_t uSteps = stepsAlong(net, alongU, forTwist);
        const int32_t vSteps = stepsAlong(net, alongV, forTwist);

        evaluateLine(net, colors, uSteps, 0);
        for (int32_t step = 1; step <= vSteps; ++step) {
            line_.swap(lineBefore_);
            evaluateLine(net, colors, uSteps, double(step) / vSteps);
            for (size_t cell = 0; cell < size_t(uSteps); ++cell) {
                YRipShadingFillTriangle(canvas_, {lineBefore_[cell], lineBefore_[cell + 1], line_[cell]}, coloring_);
                YRipShadingFillTriangle(canvas_, {line_[cell + 1], lineBefore_[cell + 1], line_[cell]}, coloring_);
            }
        }
    }

private:
    static constexpr double flatness = 0.4;    ///< in pixels; two patches that share an edge then leave no gap
    static constexpr double smallestCell = 2;  ///< in pixels
    static constexpr double maxSteps = 128;

    /// Two triangles miss the middle of a bilinear cell by a quarter of its twist, which falls with the cell's area.
    static double stepsForTwist(const ControlNet& net) {
        double twist = 0;
        for (const size_t at : {0, 1, 2, 4, 5, 6, 8, 9, 10})
            twist =
                std::max(twist, 9 * sizeOf(net[at] - net[at + alongU] - net[at + alongV] + net[at + alongV + alongU]));
        return std::sqrt(twist / 4 / (2 * flatness));
    }

    double stepsForTwist(const std::array<TargetColor, 4>& colors) const {
        int32_t twist = 0;
        for (size_t index = 0; index < colors[0].size(); ++index)
            twist =
                std::max(twist, std::abs(colors[0][index] - colors[1][index] - colors[2][index] + colors[3][index]));
        return std::sqrt(twist / 4.0 / std::max(coloring_.tolerance, 1));
    }

    /// The chords of a cubic curve in n steps stray from it by at most 3/4 of its second differences over n squared.
    static int32_t stepsAlong(const ControlNet& net, size_t stride, double forTwist) {
        double bend = 0;
        double length = 0;
        for (size_t curve = 0; curve < 4; ++curve) {
            const auto [p0, p1, p2, p3] = curveOf(net, curve * (alongU + alongV - stride), stride);
            bend = std::max({bend, sizeOf(p0 - 2 * p1 + p2), sizeOf(p1 - 2 * p2 + p3)});
            length = std::max(length, sizeOf(p1 - p0) + sizeOf(p2 - p1) + sizeOf(p3 - p2));
        }
        const double wanted = std::max(std::sqrt(0.75 * bend / flatness), forTwist);
        return std::max(clampToPixel(std::ceil(std::min({maxSteps, length / smallestCell, wanted}))), 1);
    }

    void evaluateLine(const ControlNet& net, const std::array<TargetColor, 4>& colors, int32_t uSteps, double v) {
        const auto control = [&](size_t b) { return curveOf(net, b, alongV).at(v); };
        const CubicCurve curve{control(0), control(1), control(2), control(3)};
        line_.clear();
        for (int32_t step = 0; step <= uSteps; ++step) {
            const double u = double(step) / uSteps;
            line_.push_back({curve.at(u), YRipShadingBilerpColor(u, v, colors)});
        }
    }

    ShadingCanvas& canvas_;
    TriangleColoring coloring_;
    std::vector<YRipShadingVertex> line_;
    std::vector<YRipShadingVertex> lineBefore_;
};

struct YRipShadingPatchList final : ShadingPainter {
    std::vector<YRipShadingPatch> patches;
    MeshColors colors;

    explicit YRipShadingPatchList(const YRipShading& shading) : colors(shading) {}

    /// False at the end of the data, or of the patches that are complete.
    bool readPatch(MeshReader& reader, size_t pointCount) {
        const uint64_t bitsLeft = reader.bitsLeft();
        const uint32_t edge = reader.readFlag();
        const size_t sharedPoints = edge == 0 ? 0 : 4;
        const size_t sharedColors = edge == 0 ? 0 : 2;
        if (bitsLeft < reader.bitsFor(pointCount - sharedPoints, 4 - sharedColors)) {
            isSound &= bitsLeft == 0 && reader.isUsedUp();
            return false;
        }

        YRipShadingPatch patch;
        for (size_t index = sharedPoints; index < pointCount; ++index)
            patch.points[streamOrder[index]] = reader.readPoint();
        for (size_t index = sharedColors; index < 4; ++index) patch.colors[index] = colors.add(reader.readColor());
        isSound &= reader.isAtByte() && (edge == 0 || !patches.empty());
        if (edge != 0 && patches.empty()) return true;

        if (edge != 0) continueFrom(patches.back(), edge, patch);
        if (pointCount == boundaryPoints) completeCoonsPatch(patch.points);
        patches.push_back(patch);
        return true;
    }

    static ControlNet mapped(ControlNet net, const Affine& matrix) {
        for (FloatPoint& point : net) point = matrix.map(point);
        return net;
    }

    std::optional<Extent> extent(const Affine& matrix) const override {
        Extent extent;
        for (const YRipShadingPatch& patch : patches)
            for (const FloatPoint point : mapped(patch.points, matrix)) extent.include(point);
        return extent;
    }

    void render(ShadingCanvas& canvas, const Affine& matrix, const ShadingColors& target) override {
        const std::vector<TargetColor>& converted = colors.converted(target);
        TriangleColoring coloring = colors.coloring(target);
        coloring.tolerance = int32_t(coloring.tolerance / 1.3);  // given
        PatchFiller filler(canvas, coloring);
        for (const auto& [points, corners] : patches) {
            filler.fill(mapped(points, matrix),
                        {converted[corners[0]], converted[corners[3]], converted[corners[1]], converted[corners[2]]});
        }
    }
};

}  // namespace

std::unique_ptr<ShadingPainter> YRipShadingPatchInit(const YRipShading& shading) {
    MeshReader reader(shading);
    auto list = std::make_unique<YRipShadingPatchList>(shading);
    const size_t pointCount = shading.shadingType == ShadingType::Coons ? boundaryPoints : streamOrder.size();
    while (list->readPatch(reader, pointCount)) {
    }
    return list->patches.empty() ? nullptr : std::move(list);
}

}  // namespace nimbrel
