/*
 * Feeds the shared data and then the page's own to one decoder, because the page's segments may
 * refer to the shared ones, and copies out the bitmap.
 */
#include <algorithm>

#include "filters/jbig2.h"
#include "jbig2/decode/decoder.h"
#include "support/call_bounds.h"

namespace nimbrel {

std::optional<Jbig2Page> decodeJbig2Page(Stream& data, Stream* globals) {
    const Bytes shared = globals ? globals->readAll(jbig2::mostPageBytes) : Bytes();
    const Bytes own = data.readAll(jbig2::mostPageBytes);
    const LossWatch losses;
    jbig2::Decoder decoder;
    decoder.read(shared);
    decoder.read(own);
    losses.check();
    const jbig2::Bitmap* const bitmap = decoder.page();
    if (!bitmap) return std::nullopt;
    Jbig2Page page{uint32_t(bitmap->width()), uint32_t(bitmap->height()), Bytes(bitmap->bytes().size()),
                   decoder.isWhole()};
    // JBIG2 has 1 for black, so 0x81 becomes 0x7E.
    std::ranges::transform(bitmap->bytes(), page.pixels.begin(), std::bit_not<uint8_t>());
    return page;
}

}  // namespace nimbrel
