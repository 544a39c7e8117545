#include <malloc.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "filters/jbig2.h"
#include "support/limits.h"
#include "support/ownership.h"
#include "support/work_budget.h"

// This header needs the fixed-width types declared first.
#include <jbig2.h>

namespace nimbrel {
namespace {

/// A few bytes of JBIG2 data can ask for any amount of memory.
class BudgetAllocator : public Jbig2Allocator {
public:
    BudgetAllocator() {
        alloc = [](Jbig2Allocator* self, size_t size) { return resize(self, nullptr, size); };
        realloc = resize;
        free = [](Jbig2Allocator* self, void* block) {
            static_cast<BudgetAllocator*>(self)->used_ -= malloc_usable_size(block);
            std::free(block);
        };
    }

private:
    static void* resize(Jbig2Allocator* self, void* block, size_t size) {
        size_t& used = static_cast<BudgetAllocator*>(self)->used_;
        const size_t others = used - malloc_usable_size(block);
        if (size > limit::jbig2Bytes || others + size > limit::jbig2Bytes) {
            rememberBound(error::OutOfMemory);
            return nullptr;
        }
        // Nearly all that the decoder asks for are bitmaps, which it then decodes pixel by pixel.
        countWork(int64_t(size) * 8 * cost::jbig2Pixel);
        if (!hasWorkLeft()) return nullptr;
        void* resized = block ? std::realloc(block, std::max<size_t>(size, 1)) : std::calloc(1, size);
        if (resized) used = others + malloc_usable_size(resized);
        return resized;
    }

    size_t used_ = 0;
};

using Context = Owned<Jbig2Ctx*, jbig2_ctx_free>;
using GlobalContext = Owned<Jbig2GlobalCtx*, jbig2_global_ctx_free>;

void ignoreMessage(void*, const char*, Jbig2Severity, uint32_t) {}

/// A context that has taken in `data` up to their end or their first error.
Context readSegments(BudgetAllocator& allocator, Stream& data, Jbig2GlobalCtx* globals) {
    Context context(jbig2_ctx_new(&allocator, JBIG2_OPTIONS_EMBEDDED, globals, ignoreMessage, nullptr));
    require(context != nullptr, error::OutOfMemory);
    for (ByteView block = data.peek(); !block.empty(); block = data.peek()) {
        data.consume(block.size());
        if (jbig2_data_in(context.get(), block.data(), block.size()) < 0) break;
    }
    return context;
}

}  // namespace

std::optional<Jbig2Page> decodeJbig2Page(Stream& data, Stream* globals) {
    BudgetAllocator allocator;
    const GlobalContext shared(globals ? jbig2_make_global_ctx(readSegments(allocator, *globals, nullptr).release())
                                       : nullptr);
    const Context context = readSegments(allocator, data, shared.get());
    jbig2_complete_page(context.get());
    Jbig2Image* image = jbig2_page_out(context.get());
    if (!image) return std::nullopt;
    const ScopeExit release([&] { jbig2_release_page(context.get(), image); });

    Jbig2Page page{image->width, image->height,
                   Bytes(image->data, image->data + size_t(image->stride) * image->height)};
    for (uint8_t& byte : page.pixels) byte = ~byte;
    return page;
}

}  // namespace nimbrel
