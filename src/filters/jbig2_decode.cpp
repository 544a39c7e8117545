#include <algorithm>

#include "filters/jbig2.h"
#include "jbig2/decode/decoder.h"

namespace nimbrel {

std::optional<Jbig2Page> decodeJbig2Page(Stream& data, Stream* globals) {
    const LossWatch losses;
    jbig2::Decoder decoder;
    if (globals) decoder.read(globals->readAll(limit::jbig2Bytes));
    decoder.read(data.readAll(limit::jbig2Bytes));
    losses.check();
    const jbig2::Bitmap* const bitmap = decoder.page();
    if (!bitmap) return std::nullopt;
    Jbig2Page page{uint32_t(bitmap->width()), uint32_t(bitmap->height()), Bytes(bitmap->bytes().size()),
                   decoder.isWhole()};
    std::ranges::transform(bitmap->bytes(), page.pixels.begin(), std::bit_not<uint8_t>());
    return page;
}

}  // namespace nimbrel
