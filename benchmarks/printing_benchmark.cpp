// How fast pages that use transparency are taken apart for a printer.
#include <benchmark/benchmark.h>
#include <nimbrel/drawing.h>

#include <cmath>
#include <random>

#include "common/pdf_builder.h"
#include "document/pages/page.h"
#include "generated_file.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

/// Small translucent shapes all over a page, each of which overlaps a few others.
std::string translucentObjects(int64_t count) {
    // The graphics state H, which printTranslucentObjects defines with an opacity of .5, holds for
    // every shape that follows.
    std::string content = "/H gs ";
    // The radius shrinks with the root of the count, so the overlap stays much the same: 1000
    // shapes get about 19 units, 10000 get 6.
    const double radius = 600 / std::sqrt(double(count));
    std::minstd_rand random;
    const auto next = [&](double limit) { return std::uniform_real_distribution<>(0, limit)(random); };
    for (int64_t i = 0; i < count; ++i) {
        const double x = next(600), y = next(800);
        content += formatted("%.2f %.2f %.2f rg %.2f %.2f m %.2f %.2f l %.2f %.2f l f ", next(1), next(1), next(1), x,
                             y, x + radius, y + next(radius), x + next(radius), y + radius);
    }
    return content;
}

void printTranslucentObjects(benchmark::State& state) {
    const TemporaryFile file = generatedFile(
        test::onePage(translucentObjects(state.range(0)), "/ExtGState<</H<</ca .5>>>>", {}, "/MediaBox[0 0 600 800]"));
    const DocPtr doc = openDocument(file);
    const PagePtr page = acquirePage(doc.get(), 0);
    constexpr int32_t scale = 4, width = 600 * scale, height = 800 * scale;
    // Declared before the device context that draws into it, so it is destroyed after it. White,
    // with 3 bytes for each of 2400 x 3200 pixels.
    std::vector<uint8_t> pixels(size_t(3 * width) * height, 0xFF);
    const Owned<QUDeviceContext, QUDeviceContextDelete> printer(
        QUBitmapContextCreate(pixels.data(), width, height, 3 * width, 72 * scale, nullptr));
    // Flips the y axis as it scales: the top of the page, y = 800, lands on 3200 - 4 * 800 = 0,
    // and y = 0 on 3200.
    const QURealMatrix matrix{scale, 0, 0, -scale, 0, height};
    for (auto _ : state)
        QDPageDrawContentsToPrinter(page.get(), nullptr, printer.get(), false, &matrix, nullptr, nullptr, nullptr);
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(printTranslucentObjects)->Arg(1000)->Arg(10'000)->Arg(30'000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace nimbrel
