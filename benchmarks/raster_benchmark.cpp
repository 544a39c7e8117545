// Paths and spans on a letter page at 150 dpi. Where there is a last argument of 0 or 1, it turns anti-aliasing on.
#include <benchmark/benchmark.h>

#include <cstring>
#include <random>

#include "colour/colour_context.h"
#include "geometry/cubic.h"
#include "raster/surfaces/surface.h"
#include "render/backends/renderer_factory.h"
#include "render/frontend/front.h"

namespace nimbrel {
namespace {

// 8.5 x 11 inches at 150 pixels per inch.
constexpr int32_t pageWidth = 1275;
constexpr int32_t pageHeight = 1650;
constexpr PackedPixel orange = 0x1080F0;

// What is needed to paint on one page. Members are destroyed from the last to the first, so the
// renderer goes before the surface and the colour context it was created with.
struct Page {
    explicit Page(bool antialias) {
        const YRipRect clip = YRipIRectToFloat(surface->bounds());
        renderer = YRipRendererCreate(*surface, {.directDraw = true, .antialias = antialias}, &colors, {&clip, 1});
        renderer->state.fillPaint.color = renderer->state.strokePaint.color = {0xF000, 0x8000, 0x1000};
    }

    QCColorContext colors;
    SurfacePtr surface = YRipSurfaceCreateRGB24Owned(pageWidth, pageHeight);
    std::unique_ptr<YRipRenderer> renderer;
};

/// Lines and curves that wander from a random point, in steps of up to `step` pixels along each axis.
YRipPath wanderingPath(std::mt19937& random, int64_t segments, double step, bool withCurves) {
    std::uniform_real_distribution<double> unit(0, 1);
    FloatPoint point{unit(random) * pageWidth, unit(random) * pageHeight};
    // Moves the point by up to step pixels either way on each axis, then holds it within the page,
    // so that no path leaves it. With a step of 12, random values of 0.75 and 0.25 give moves of 6
    // and -6.
    const auto wander = [&] {
        point = point + step * FloatPoint{2 * unit(random) - 1, 2 * unit(random) - 1};
        return point = {std::clamp<double>(point.x, 0, pageWidth), std::clamp<double>(point.y, 0, pageHeight)};
    };
    YRipPath path;
    startPathAt(path, point);
    for (int64_t segment = 0; segment < segments; ++segment) {
        // Of six segments, 0 and 3 are curves and the others lines.
        if (withCurves && segment % 3 == 0) {
            // A braced list is evaluated from left to right, so the curve starts where the path
            // ends, and its last wander is the new end.
            const CubicCurve curve{point, wander(), wander(), wander()};
            appendPathElement(path, curve.element());
        } else {
            appendPathElement(path, {wander()});
        }
    }
    return path;
}

// The paths are made ahead with a fixed seed, so each run paints the same shapes, with or without
// anti-aliasing, and only their copying and painting is timed.
void paintSmallPaths(benchmark::State& state, bool (*paint)(YRipRenderer&)) {
    Page page(state.range(0) != 0);
    YRipSetLineWidth(*page.renderer, 2);
    std::mt19937 random(1);
    std::vector<YRipPath> paths(2000);
    for (YRipPath& path : paths) path = wanderingPath(random, 6, 12, true);
    for ([[maybe_unused]] auto pass : state) {
        for (const YRipPath& path : paths) {
            page.renderer->path = path;
            paint(*page.renderer);
        }
    }
    state.SetItemsProcessed(state.iterations() * std::ssize(paths));
}

// The lambda binds the fill rule, as paintSmallPaths takes functions of the renderer alone.
void smallFills(benchmark::State& state) {
    paintSmallPaths(state, [](YRipRenderer& renderer) { return YRipFill(renderer, FillRule::NonZero); });
}
BENCHMARK(smallFills)->Arg(0)->Arg(1);

void smallStrokes(benchmark::State& state) { paintSmallPaths(state, YRipStroke); }
BENCHMARK(smallStrokes)->Arg(0)->Arg(1);

/// The rate of segments should not depend on their number.
void longStroke(benchmark::State& state) {
    Page page(state.range(1) != 0);
    YRipSetLineWidth(*page.renderer, 2);
    std::mt19937 random(1);
    const YRipPath path = wanderingPath(random, state.range(0), 12, false);
    for ([[maybe_unused]] auto pass : state) {
        page.renderer->path = path;
        YRipStroke(*page.renderer);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(longStroke)->ArgsProduct({{1000, 100000}, {0, 1}});

void paintPageWideSpans(benchmark::State& state, int32_t opacity) {
    // The spans go straight to the surface and the renderer is not used, so its anti-aliasing does
    // not matter here.
    Page page(false);
    const YRipIRect area = page.surface->bounds();
    const YRipSpanList spans = spansOfRect(area);
    for ([[maybe_unused]] auto pass : state)
        page.surface->paintSpans({.area = area, .pixel = orange, .opacity = opacity}, spans, false);
    state.SetBytesProcessed(state.iterations() * 3 * pageWidth * pageHeight);
}
BENCHMARK_CAPTURE(paintPageWideSpans, opaque, 255);
BENCHMARK_CAPTURE(paintPageWideSpans, blended, 128);

/// What an opaque span is measured against.
void memsetRows(benchmark::State& state) {
    Page page(false);
    for ([[maybe_unused]] auto pass : state) {
        // Writes the 3825 bytes of pixels in each row. memset keeps the low byte of y, so row 256
        // gets 0 again.
        for (int32_t y = 0; y < pageHeight; ++y) std::memset(page.surface->row(y), y, size_t{3} * pageWidth);
        // Makes the compiler treat the rows as read, so that it cannot drop the writes.
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * 3 * pageWidth * pageHeight);
}
BENCHMARK(memsetRows);

}  // namespace
}  // namespace nimbrel
