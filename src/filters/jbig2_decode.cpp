#include <algorithm>

#include "filters/jbig2.h"
#include "jbig2/decode/decoder.h"
#include "platform/system.h"
#include "support/call_bounds.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

/// While one lives, the call has a few seconds at most, and more only for long data. A sheet of A0 at 600 dpi, in 1 MB,
/// takes less than one.
class ShortDeadline {
public:
    explicit ShortDeadline(size_t dataLength) : before_(callBounds.deadline) {
        constexpr uint64_t nanoseconds = 3'000'000'000, nanosecondsPerByte = 2000;
        const uint64_t scaled = limit::scaled(nanoseconds + nanosecondsPerByte * dataLength);
        const auto most = int64_t(std::min<uint64_t>(scaled, INT64_MAX / 2));
        callBounds.deadline = std::min(before_, threadTime() + most);
    }
    /// A call that has met it stays over, and so tells of the image that it lacks.
    ~ShortDeadline() {
        if (!callBounds.isOver || callBounds.fileLength == CallBounds::outsideCalls) callBounds.deadline = before_;
    }
    ShortDeadline(const ShortDeadline&) = delete;
    ShortDeadline& operator=(const ShortDeadline&) = delete;

private:
    int64_t before_;
};

}  // namespace

std::optional<Jbig2Page> decodeJbig2Page(Stream& data, Stream* globals) {
    const Bytes shared = globals ? globals->readAll(limit::jbig2Bytes) : Bytes();
    const Bytes own = data.readAll(limit::jbig2Bytes);
    const ShortDeadline deadline(shared.size() + own.size());
    const LossWatch losses;
    jbig2::Decoder decoder;
    decoder.read(shared);
    decoder.read(own);
    losses.check();
    const jbig2::Bitmap* const bitmap = decoder.page();
    if (!bitmap) return std::nullopt;
    Jbig2Page page{uint32_t(bitmap->width()), uint32_t(bitmap->height()), Bytes(bitmap->bytes().size()),
                   decoder.isWhole()};
    std::ranges::transform(bitmap->bytes(), page.pixels.begin(), std::bit_not<uint8_t>());
    return page;
}

}  // namespace nimbrel
