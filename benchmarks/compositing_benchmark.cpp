// The compositor's loops, per pixel, and what a small object in a page-sized group costs.
#include <benchmark/benchmark.h>

#include <numeric>
#include <vector>

#include "render/compose/group_composite.h"

namespace nimbrel {
namespace {

constexpr int32_t width = 1200;
constexpr int32_t height = 1600;
constexpr LayerFormat rgb{ColorStorage::Premultiplied, nullptr, 3};
constexpr std::array<uint16_t, 3> color{5000, 30000, 60000};
constexpr uint16_t half = pixel::one / 2;

// Paints each row of the area with the same run, taken by value because its position and length
// are set here. The layer is prepared for the area before the painter is made on it. The top row
// is exclusive.
void paintArea(Layer& layer, const YRipIRect& area, const PaintSettings& settings, PaintRun run = {}) {
    layer.prepare(area);
    RunPainter painter(layer, settings);
    run.x = area.left;
    run.count = area.width();
    for (run.y = area.bottom; run.y < area.top; ++run.y) painter.paint(run);
}

// What a run carries for each pixel besides the one colour in its settings: nothing, a shape, or
// pixels of its own with a shape.
enum class Rows { None, Shape, PixelsAndShape };

void span(benchmark::State& state, int32_t count, uint16_t opacity, BlendMode mode, Rows rows) {
    // Long enough for a full row of three-byte pixels, and so also for a shape with one byte per
    // pixel. The values count up and wrap after 255.
    std::vector<uint8_t> ramp(3 * width);
    std::iota(ramp.begin(), ramp.end(), uint8_t{0});
    const PaintRun run{.pixels = rows == Rows::PixelsAndShape ? ramp.data() : nullptr,
                       .shape = rows == Rows::None ? nullptr : ramp.data()};
    // Sixteen rows, so an iteration paints 1200 * 16 = 19,200 pixels for a full width and 192 for
    // the glyph.
    const YRipIRect area = YRipIRect::at(0, 0, count, 16);
    Layer layer(rgb, width, height);
    for (auto _ : state) paintArea(layer, area, {color.data(), opacity, mode}, run);
    state.SetItemsProcessed(state.iterations() * area.width() * area.height());
}
BENCHMARK_CAPTURE(span, opaque, width, pixel::one, BlendMode::Normal, Rows::None);
BENCHMARK_CAPTURE(span, blended, width, half, BlendMode::Normal, Rows::None);
BENCHMARK_CAPTURE(span, multiplied, width, pixel::one, BlendMode::Multiply, Rows::None);
BENCHMARK_CAPTURE(span, maskedImage, width, pixel::one, BlendMode::Normal, Rows::PixelsAndShape);
// With only 12 pixels to a row, the cost of starting a row weighs far more than in the cases
// above.
BENCHMARK_CAPTURE(span, glyph, 12, pixel::one, BlendMode::Normal, Rows::Shape);

void pageSizedGroup(benchmark::State& state, YRipIRect painted, uint16_t opacity) {
    Layer page(rgb, width, height);
    // The backdrop is painted once, before timing. Later iterations composite over what earlier
    // ones left.
    paintArea(page, page.bounds(), {color.data()});
    for (auto _ : state) {
        // The group has the bounds of the whole page although only the painted part is used. It is
        // made anew each time, so its creation is timed.
        Layer group(page, page.bounds(), false, false);
        paintArea(group, painted, {color.data(), opacity});
        compositeGroup(group, page, painted, {.opacity = half});
    }
    // Items are painted pixels, 400 for the small object, so any cost that follows the page's size
    // shows up as a high cost per item.
    state.SetItemsProcessed(state.iterations() * painted.width() * painted.height());
}
BENCHMARK_CAPTURE(pageSizedGroup, smallObject, YRipIRect::at(500, 500, 20, 20), pixel::one);
BENCHMARK_CAPTURE(pageSizedGroup, opaque, YRipIRect::at(0, 0, width, height), pixel::one);
BENCHMARK_CAPTURE(pageSizedGroup, translucent, YRipIRect::at(0, 0, width, height), half);

}  // namespace
}  // namespace nimbrel
