/*
 * Measures how fast the stream filters decode an image of 2000 by 1000 pixels, or as many bytes of
 * bilevel page. Synthetic data is encoded once before the timing; measure then opens a new decoder
 * over it in each iteration and reads the result into one buffer. The bare zlib call gives a
 * figure to hold the Flate filter against.
 */
#include <benchmark/benchmark.h>
#include <zlib.h>

#include <random>

#include "filters/dct.h"
#include "filters/fax.h"
#include "filters/flate.h"
#include "filters/lzw.h"
#include "filters/predictor.h"

namespace {

using namespace nimbrel;

constexpr int32_t width = 2000, height = 1000, colors = 3;
constexpr size_t rowSize = width * colors, imageSize = rowSize * height;

/// Small differences, as prediction leaves them of a photograph. Each row starts with the given PNG filter type.
Bytes predictedRows(uint8_t filterType) {
    std::minstd_rand random;
    // Each row has one byte more than its pixels, for the filter type, which makes 6,001 bytes.
    // The others are sums from -4 to 4, most often 0, stored modulo 256, so -1 becomes 255.
    Bytes rows((rowSize + 1) * height);
    for (size_t i = 0; i < rows.size(); ++i)
        rows[i] = i % (rowSize + 1) == 0 ? filterType : random() % 5 + random() % 5 - 4;
    return rows;
}

Bytes deflated(Bytes data) { return QUFilterOpenFlateEncode(openBytes(std::move(data)), 6)->readAll(); }

// Opens a decoder with the given function and reads at most one image from it in each iteration.
// The rate counts the bytes that come out, not the encoded ones.
template <class Open>
void measure(benchmark::State& state, const Bytes& encoded, Open open) {
    Bytes out(imageSize);
    size_t total = 0;
    for (auto _ : state) total += open(std::make_unique<MemoryStream>(encoded))->read(out);
    state.SetBytesProcessed(total);
}

void bareZlib(benchmark::State& state) {
    Bytes rows = predictedRows(0);
    const Bytes encoded = deflated(rows);
    // On input the room in the buffer, on output the decoded length. The rows are only a target
    // here, as the encoded data is a copy.
    uLongf size = rows.size();
    for (auto _ : state) uncompress(rows.data(), &size, encoded.data(), encoded.size());
    state.SetBytesProcessed(state.iterations() * size);
}
BENCHMARK(bareZlib);

void flateWithPngFilter(benchmark::State& state) {
    measure(state, deflated(predictedRows(state.range())), [](StreamPtr source) {
        return QUFilterOpenPNGPredictor(QUFilterOpenFlateDecode(std::move(source)), {width, colors, 8});
    });
}
// The range includes both ends and covers the PNG filter types None, Sub, Up, Average and Paeth.
BENCHMARK(flateWithPngFilter)->DenseRange(0, 4);

void lzw(benchmark::State& state) {
    // The rows keep their filter bytes here, so 1,000 of the 6,001,000 decoded bytes do not fit
    // the buffer and stay unread.
    measure(state, QUFilterOpenLZWEncode(openBytes(predictedRows(0)))->readAll(),
            [](StreamPtr source) { return QUFilterOpenLZWDecode(std::move(source)); });
}
BENCHMARK(lzw);

void dct(benchmark::State& state) {
    // Undoing the prediction, with the filter type Average, turns the small differences into a
    // smooth image for the encoder.
    StreamPtr photograph = QUFilterOpenPNGPredictor(openBytes(predictedRows(3)), {width, colors, 8});
    measure(state, QUFilterOpenDCTEncode(std::move(photograph), {width, height, colors})->readAll(),
            [](StreamPtr source) { return QUFilterOpenDCTDecode(std::move(source)); });
}
BENCHMARK(dct);

void faxGroup4(benchmark::State& state) {
    // A negative K selects Group 4, in which each row is coded against the one above.
    const FaxParams params{.k = -1, .columns = 2560};
    const size_t stride = params.columns / 8;
    std::minstd_rand random;
    // Rows of 320 bytes make 18,750 rows. The first stays all ones. Below it, 15 of 16 bytes
    // repeat the byte above, and a quarter of the others start a stroke of three zero bits, such
    // as 0xF8 for a shift of 0.
    Bytes page(imageSize, 0xFF);
    // Vertical strokes that start and end at random, about as dense as print.
    for (size_t i = stride; i < page.size(); ++i)
        page[i] = random() % 16 != 0 ? page[i - stride] : random() % 4 != 0 ? 0xFF : ~(7 << random() % 6);
    measure(state, QUFilterOpenCCITTFaxEncode(openBytes(page), params)->readAll(),
            [&](StreamPtr source) { return QUFilterOpenCCITTFaxDecode(std::move(source), params); });
}
BENCHMARK(faxGroup4);

}  // namespace
