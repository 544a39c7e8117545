// Pages of scanned text as JBIG2, encoded beside Group 4 and decoded beside the program jbig2dec.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>

#include "common/bilevel_page.h"
#include "filters/fax.h"
#include "filters/jbig2.h"
#include "jbig2/encode/encoder.h"

namespace nimbrel {
namespace {

constexpr int a4Width = 2480, a4Height = 3508;  ///< At 300 dpi.

/// The argument is the number of pages in the image.
void measure(benchmark::State& state, auto openEncoder) {
    // The pages are stacked into one tall image: four of them make 4 * 3508 = 14,032 rows.
    const test::BilevelPage page = test::scannedText(a4Width, a4Height * state.range());
    for (auto _ : state) {
        // Encoding consumes the rows, so each iteration needs a new stream over them.
        MemoryStream rows(page.bits);
        // Reading the encoder to its end makes it do all its work. The size is reported beside the
        // time, so that speed can be weighed against compression.
        state.counters["bytes"] = openEncoder(rows, page.height)->readAll().size();
    }
}

void encodeJbig2(benchmark::State& state) {
    measure(state, [](Stream& rows, int height) { return QUFilterOpenJBIG2Encode(rows, a4Width, height, true); });
}
BENCHMARK(encodeJbig2)->Arg(1)->Arg(4)->Unit(benchmark::kMillisecond);

// The fax encoder takes ownership of its source, so the stream, which belongs to measure, is
// passed through borrow. It needs no height.
void encodeGroup4(benchmark::State& state) {
    measure(state, [](Stream& rows, int) {
        return QUFilterOpenCCITTFaxEncode(borrow(rows), {.columns = a4Width, .blackIs1 = true});
    });
}
BENCHMARK(encodeGroup4)->Arg(1)->Unit(benchmark::kMillisecond);

/// A page at 600 dpi.
std::string encodedPage(uint32_t matching, JB2_Export_Format format) {
    const test::BilevelPage half = test::scannedText(a4Width, a4Height);
    // Twice the size each way, 4960 by 7016. A black pixel at (10, 20) becomes the block from (20,
    // 40) to (21, 41).
    test::BilevelPage page(2 * a4Width, 2 * a4Height);
    for (int y = 0; y < half.height; ++y)
        for (int x = 0; x < half.width; ++x)
            if (half.pixel(x, y)) page.fill(2 * x, 2 * y, 2, 2);

    // The encoder gets its memory through these two functions, so they must match: what malloc
    // gives, free takes back.
    const auto allocate = [](uint32_t size, void*) { return std::malloc(size); };
    const auto release = [](void* block, void*) {
        std::free(block);
        return 0;
    };
    // The calls have a fixed order: start, set the properties, pass the rows, and end, which
    // yields the document. Width and height have to be known before the first row.
    JB2_Compression* encoder = nullptr;
    JB2_Compress_Start(&encoder, allocate, nullptr, release, nullptr, nullptr, nullptr);
    JB2_Compress_Set_Property(encoder, cJB2_Prop_Width, page.width);
    JB2_Compress_Set_Property(encoder, cJB2_Prop_Height, page.height);
    JB2_Compress_Set_Property(encoder, cJB2_Prop_Symbol_Matching, matching);
    // Rows go in from the top, exactly as many as the height announced, each a stride after the
    // last.
    for (int y = 0; y < page.height; ++y) JB2_Compress_Line(encoder, &page.bits[y * page.stride()]);
    JB2_Document* document = nullptr;
    JB2_Compress_End(&encoder, &document);
    std::string data;
    // The offset is ignored, so the pieces have to arrive in order. Returning the full count
    // reports that all bytes were taken.
    const auto append = [](const uint8_t* bytes, uint32_t, uint32_t count, void* target) {
        static_cast<std::string*>(target)->append(asText({bytes, count}));
        return count;
    };
    JB2_Document_Export_Document(document, append, &data, format);
    JB2_Document_End(&document);
    return data;
}

void decodeJbig2(benchmark::State& state, uint32_t matching) {
    // Encoded once, outside the timing. The string must outlive the streams that read it.
    const std::string data = encodedPage(matching, cJB2_Export_Format_Stream_For_PDF);
    for (auto _ : state) {
        MemoryStream stream(asBytes(data));
        benchmark::DoNotOptimize(decodeJbig2Page(stream, nullptr));
    }
}
BENCHMARK_CAPTURE(decodeJbig2, genericRegion, cJB2_Matching_None)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(decodeJbig2, symbols, cJB2_Matching_Dictionary)->Unit(benchmark::kMillisecond);

void runJbig2dec(benchmark::State& state, uint32_t matching) {
    // The program reads a complete JBIG2 file with its header, which the form embedded in PDF
    // lacks.
    const std::string file = encodedPage(matching, cJB2_Export_Format_JBIG2_File);
    for (auto _ : state) {
        // The page goes in through a pipe and the decoded bitmap is thrown away. Starting the
        // program is part of the time, unlike in decodeJbig2.
        std::FILE* const program = popen("jbig2dec -t pbm -o /dev/null /dev/stdin", "w");
        std::fwrite(file.data(), 1, file.size(), program);
        // Waits for the program to finish, so all its decoding falls within the iteration, and
        // tells whether it succeeded.
        if (pclose(program) != 0) state.SkipWithError("jbig2dec has failed");
    }
}
// The work is done in another process, whose processor time is not counted for this one, so the
// elapsed time is used.
BENCHMARK_CAPTURE(runJbig2dec, genericRegion, cJB2_Matching_None)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(runJbig2dec, symbols, cJB2_Matching_Dictionary)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace nimbrel
