// A4 pages of scanned text at 300 dpi, as JBIG2 and as Group 4. The argument is the number of pages in the image.
#include <benchmark/benchmark.h>

#include "common/bilevel_page.h"
#include "filters/fax.h"
#include "filters/jbig2.h"

namespace nimbrel {
namespace {

constexpr int a4Width = 2480, a4Height = 3508;

void measure(benchmark::State& state, auto openEncoder) {
    const test::BilevelPage page = test::scannedText(a4Width, a4Height * state.range());
    for (auto _ : state) {
        MemoryStream rows(page.bits);
        state.counters["bytes"] = openEncoder(rows, page.height)->readAll().size();
    }
}

void encodeJbig2(benchmark::State& state) {
    measure(state, [](Stream& rows, int height) { return QUFilterOpenJBIG2Encode(rows, a4Width, height, true); });
}
BENCHMARK(encodeJbig2)->Arg(1)->Arg(4)->Unit(benchmark::kMillisecond);

void encodeGroup4(benchmark::State& state) {
    measure(state, [](Stream& rows, int) {
        return QUFilterOpenCCITTFaxEncode(borrow(rows), {.columns = a4Width, .blackIs1 = true});
    });
}
BENCHMARK(encodeGroup4)->Arg(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace nimbrel
