#include <algorithm>

#include "filters/jbig2.h"
#include "jbig2/decode/decoder.h"
#include "support/work_budget.h"

namespace nimbrel {

std::optional<Jbig2Page> decodeJbig2Page(Stream& data, Stream* globals) {
    // A few seconds. A sheet of A0 at 600 dpi takes less than one.
    constexpr int64_t mostWork = 3'000'000'000;
    const WorkBudget budget(mostWork);
    jbig2::Decoder decoder;
    if (globals) decoder.read(globals->readAll(limit::jbig2Bytes));
    decoder.read(data.readAll(limit::jbig2Bytes));
    budget.check();
    const jbig2::Bitmap* const bitmap = decoder.page();
    if (!bitmap) return std::nullopt;
    Jbig2Page page{uint32_t(bitmap->width()), uint32_t(bitmap->height()), Bytes(bitmap->bytes().size()),
                   decoder.isWhole()};
    std::ranges::transform(bitmap->bytes(), page.pixels.begin(), std::bit_not<uint8_t>());
    return page;
}

}  // namespace nimbrel
