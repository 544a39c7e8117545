// Function-based shadings. Pixels are mapped back into the Domain, so the work depends on the canvas alone.
#include <nimbrel/geometry.h>

#include <bit>

#include "colour/functions/function.h"
#include "colour/shadings/shading_painter.h"

namespace nimbrel {
namespace {

/// A larger table is slower to convert than the pixels of a page are to evaluate.
constexpr size_t maxGridValues = 1 << 20;

/// The side of the blocks of pixels that are painted in one colour when their corners agree, and otherwise in quarters.
/// Only a program of thousands of steps gets larger ones, which keeps the time for a pixel bounded.
int32_t blockSizeFor(const YRipShading& shading) {
    constexpr size_t stepsPerPixel = 128;
    size_t cost = 0;
    for (const FunctionPtr& function : shading.functions) cost += function ? function->cost : 0;
    size_t size = 4;
    while (cost > stepsPerPixel * size * size) size *= 2;
    return int32_t(size);
}

/// The start of the block that holds `pixel`. Blocks are counted from where the shading begins, which is the same place
/// on the page for every canvas.
int32_t startOfBlock(int32_t pixel, double shadingStart, int32_t blockSize) {
    return pixel - int32_t((int64_t{pixel} - clampToPixel(std::floor(shadingStart))) % blockSize);
}

/// Where the Domain lies on the canvas.
struct Placement {
    Quad outline;
    Affine toUnitSquare;

    /// The point of the unit square that is nearest to a point of the canvas.
    FloatPoint locate(double x, double y) const {
        const FloatPoint point = toUnitSquare.map(FloatPoint{x, y});
        return {std::min(1.0, std::max(0.0, point.x)), std::min(1.0, std::max(0.0, point.y))};
    }
};

class FunctionPainter final : public ShadingPainter {
public:
    explicit FunctionPainter(const YRipShading& shading) : shading_(shading) {
        const auto [x0, x1, y0, y1] = shading.domain;
        unitToDomain_ = {x1 - x0, 0, 0, y1 - y0, x0, y0};
        if (shading.functions.size() == 1 && sharesDomain(shading.functions[0].get()))
            grid_ = QDFunctionGetSampleGrid(shading.functions[0].get(), maxGridValues);
    }

    std::optional<Extent> extent(const Affine& matrix) const override {
        return Extent::of(unitToCanvas(matrix).map(rectangleCorners(0, 0, 1, 1)));
    }

    void render(ShadingCanvas& canvas, const Affine& matrix, const ShadingColors& colors) override {
        const Affine toCanvas = unitToCanvas(matrix);
        const std::optional<Affine> inverse = toCanvas.inverse();
        if (!inverse) return;
        const Placement placement{toCanvas.map(rectangleCorners(0, 0, 1, 1)), *inverse};
        const PixelRun rows = canvas.rowsTouching(Extent::of(placement.outline));
        if (grid_)
            YRipShadingFunctionGrid(canvas, placement, rows, colors);
        else
            YRipShadingFunctionAdaptive(canvas, placement, rows, colors);
    }

private:
    Affine unitToCanvas(const Affine& matrix) const {
        return unitToDomain_.then(Affine::from(shading_.matrix)).then(matrix);
    }

    bool sharesDomain(const QDFunctionRec* function) const {
        const auto isSame = [](QUFixed fixed, double real) { return std::abs(fixed - real * QUFixedOne) <= 1; };
        return function && std::ranges::equal(function->domain, shading_.domain, isSame);
    }

    std::vector<TargetColor> convertGrid(const ShadingColors& colors) const {
        const auto outputs = size_t(shading_.functions[0]->outputCount);
        const size_t used = std::min(outputs, size_t(QCColorSpaceGetNumComps(shading_.colorSpace)));
        std::vector<TargetColor> points(size_t(grid_->columns) * size_t(grid_->rows));
        for (size_t point = 0; point < points.size(); ++point)
            points[point] =
                colors.convert(shadingColorFrom({grid_->values.data() + point * outputs, used}, *shading_.colorSpace));
        return points;
    }

    /// Interpolates between the converted samples of a sampled function.
    void YRipShadingFunctionGrid(ShadingCanvas& canvas, const Placement& placement, PixelRun rows,
                                 const ShadingColors& colors) {
        const std::vector<TargetColor>& points = gridColors_.get(colors, [&] { return convertGrid(colors); });
        const int32_t columns = grid_->columns;
        for (int32_t y = rows.start; y < rows.end; ++y) {
            canvas.paint(y, touchedRun(placement.outline, y), [&](int32_t x) {
                const FloatPoint unit = placement.locate(x + 0.5, y + 0.5);
                const FloatPoint position{unit.x * (columns - 1), unit.y * (grid_->rows - 1)};
                const int32_t column = std::min(int32_t(position.x), columns - 2);
                const int32_t row = std::min(int32_t(position.y), grid_->rows - 2);
                const TargetColor* corner = &points[size_t(row * columns + column)];
                return pixelOf(YRipShadingBilerpColor(position.x - column, position.y - row,
                                                      {corner[0], corner[1], corner[columns], corner[columns + 1]}));
            });
        }
    }

    /// The colours in the middles of the four quarters of the block whose corner is (left, top).
    static std::array<TargetPixel, 4> sampleQuarters(int32_t left, int32_t top, int32_t quarterSize,
                                                     const auto& colorAt) {
        const int32_t x = left + quarterSize / 2, y = top + quarterSize / 2;
        return {pixelOf(colorAt(x, y)), pixelOf(colorAt(x + quarterSize, y)), pixelOf(colorAt(x, y + quarterSize)),
                pixelOf(colorAt(x + quarterSize, y + quarterSize))};
    }

    /// Evaluates the functions at the corners of blocks, and within a block only where its corners disagree.
    void YRipShadingFunctionAdaptive(ShadingCanvas& canvas, const Placement& placement, PixelRun rows,
                                     const ShadingColors& colors) const {
        const auto colorAt = [&](int32_t x, int32_t y) { return colors.at(unitToDomain_.map(placement.locate(x, y))); };
        const Extent extent = Extent::of(placement.outline);
        const int32_t firstColumn = std::max(extent.roundedOut().left, 0);
        const int32_t right = std::min(extent.roundedOut().right + 1, canvas.width());
        if (rows.empty() || firstColumn >= right) return;

        const int32_t blockSize = blockSizeFor(shading_);
        const int32_t left = startOfBlock(firstColumn, extent.min.x, blockSize);
        const int32_t bottom = startOfBlock(rows.start, extent.min.y, blockSize);
        const int32_t quarterSize = blockSize / 2;
        const int quarterShift = std::countr_zero(uint32_t(quarterSize));
        const auto blocks = size_t((right - left + blockSize - 1) / blockSize);
        const auto blockLeft = [&](size_t block) { return left + int32_t(block) * blockSize; };
        const auto cornersAt = [&](int32_t y) {
            std::vector<TargetColor> corners(blocks + 1);
            for (size_t block = 0; block <= blocks; ++block) corners[block] = colorAt(blockLeft(block), y);
            return corners;
        };

        std::vector<std::array<TargetPixel, 4>> quarters(blocks);
        std::vector<TargetColor> below = cornersAt(bottom);
        for (int32_t top = bottom; top < rows.end; top += blockSize) {
            const std::vector<TargetColor> above = std::exchange(below, cornersAt(top + blockSize));
            for (size_t block = 0; block < blocks; ++block) {
                const std::array corners{above[block], above[block + 1], below[block], below[block + 1]};
                if (agreeWithin(corners, colors.tolerance()))
                    quarters[block].fill(pixelOf(averageOf(corners)));
                else
                    quarters[block] = sampleQuarters(blockLeft(block), top, quarterSize, colorAt);
            }
            for (int32_t y = std::max(top, rows.start); y < std::min(top + blockSize, rows.end); ++y) {
                const size_t firstQuarter = y - top < quarterSize ? 0 : 2;
                canvas.paint(y, touchedRun(placement.outline, y).within({left, right}), [&](int32_t x) {
                    const auto column = size_t(x - left) >> quarterShift;
                    return quarters[column / 2][firstQuarter + column % 2];
                });
            }
        }
    }

    const YRipShading& shading_;
    Affine unitToDomain_;
    std::optional<SampleGrid> grid_;
    KeptColors<std::vector<TargetColor>> gridColors_;
};

}  // namespace

std::unique_ptr<ShadingPainter> functionPainter(const YRipShading& shading) {
    return shading.functions.empty() ? nullptr : std::make_unique<FunctionPainter>(shading);
}

}  // namespace nimbrel
