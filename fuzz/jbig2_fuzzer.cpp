// The input is JBIG2 data as an image holds them. What the decoder makes of them must come back from our encoder.
#include <cstdlib>

#include "common/small_bounds.h"
#include "filters/jbig2.h"
#include "fuzzer.h"

namespace nimbrel::test {
namespace {

constexpr size_t mostEncodedBytes = 1 << 12;

void expectRoundTrip(const Jbig2Page& page) {
    MemoryStream rows(page.pixels);
    const StreamPtr encoded =
        QUFilterOpenJBIG2Encode(rows, int32_t(page.width), int32_t(page.height), /*blackIs1=*/false);
    if (!encoded) return;
    const auto decoded = decodeJbig2Page(*encoded, nullptr);
    if (!decoded || !decoded->isWhole || decoded->pixels != page.pixels) std::abort();
}

}  // namespace

void fuzz(ByteView input) {
    const SmallBounds bounds({.milliseconds = 1000});
    boundThisCall();
    MemoryStream data(input);
    const auto page = decodeJbig2Page(data, nullptr);
    if (page && page->pixels.size() <= mostEncodedBytes) expectRoundTrip(*page);
}

}  // namespace nimbrel::test
