#include <malloc.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <unordered_map>
#include <utility>

#include "filters/jbig2.h"
#include "filters/jbig2_segments.h"
#include "support/limits.h"
#include "support/ownership.h"
#include "support/work_budget.h"

// This header needs the fixed-width types declared first.
#include <jbig2.h>

namespace nimbrel {
namespace {

/// A few bytes of JBIG2 data can ask for any amount of memory, and can repeat a large symbol any number of times.
///
/// How often a region uses which symbol, only the decoder learns: it takes a reference for each use. So the
/// dictionaries' own references to large symbols are taken away. Each use then ends in an attempt to free the symbol,
/// which counts as work and leaves it alive.
class BudgetAllocator : public Jbig2Allocator {
public:
    /// To be set while a symbol dictionary is read.
    bool makesSymbols = false;

    BudgetAllocator() {
        alloc = [](Jbig2Allocator* self, size_t size) { return resize(self, nullptr, size); };
        realloc = resize;
        free = release;
    }

    ~BudgetAllocator() {
        for (const auto& [block, symbol] : keptBlocks_) std::free(block);
    }

    /// Keeps the large symbols of the dictionary that was read last, and takes away its references to older ones.
    void keepSymbols() {
        for (const auto& [record, pixels] : newRecords_) {
            auto* symbol = static_cast<Jbig2Image*>(record);
            // Other records can have the size of a bitmap's, and lists of four symbols do.
            if (symbol->data == pixels) keptBlocks_[record] = keptBlocks_[pixels] = symbol;
        }
        newRecords_.clear();
        for (const auto& [block, symbol] : keptBlocks_) symbol->refcount = 0;
    }

private:
    /// In bytes. Composing a smaller one costs no more than reading where it goes.
    static constexpr size_t largeSymbol = 1024;
    static constexpr size_t composedBytesPerUnit = 2;

    static void* resize(Jbig2Allocator* allocator, void* block, size_t size) {
        auto& self = *static_cast<BudgetAllocator*>(allocator);
        size_t& used = self.used_;
        const size_t others = used - malloc_usable_size(block);
        if (size > limit::jbig2Bytes || others + size > limit::jbig2Bytes) {
            rememberBound(error::OutOfMemory);
            return nullptr;
        }
        // Nearly all that the decoder asks for are bitmaps, which it then decodes pixel by pixel.
        countWork(int64_t(size) * 8 * cost::jbig2Pixel);
        if (!hasWorkLeft()) return nullptr;
        void* resized = block ? std::realloc(block, std::max<size_t>(size, 1)) : std::calloc(1, size);
        if (!resized) return nullptr;
        self.forget(block);
        used = others + malloc_usable_size(resized);

        // The decoder asks for the pixels of a bitmap right after its record.
        const Block last = std::exchange(self.last_, {resized, size});
        if (self.makesSymbols && size >= largeSymbol && last.size == sizeof(Jbig2Image))
            attempt([&] { self.newRecords_[last.start] = resized; });
        return resized;
    }

    static void release(Jbig2Allocator* allocator, void* block) {
        auto& self = *static_cast<BudgetAllocator*>(allocator);
        if (const auto kept = self.keptBlocks_.find(block); kept != self.keptBlocks_.end()) {
            countWork(int64_t(malloc_usable_size(block) / composedBytesPerUnit));
            // The decoder cannot be stopped, but an empty symbol costs it little.
            if (!hasWorkLeft()) kept->second->height = 0;
            return;
        }
        self.forget(block);
        self.used_ -= malloc_usable_size(block);
        std::free(block);
    }

    /// To be called when a block is gone, since another can take its address.
    void forget(void* block) {
        newRecords_.erase(block);
        if (last_.start == block) last_ = {};
    }

    struct Block {
        void* start = nullptr;
        size_t size = 0;
    };

    size_t used_ = 0;
    Block last_;
    /// What may be the records of new symbols, each with the block that may be its pixels.
    std::unordered_map<void*, void*> newRecords_;
    /// Records and pixels, each with its symbol.
    std::unordered_map<void*, Jbig2Image*> keptBlocks_;
};

using Context = Owned<Jbig2Ctx*, jbig2_ctx_free>;
using GlobalContext = Owned<Jbig2GlobalCtx*, jbig2_global_ctx_free>;

void ignoreMessage(void*, const char*, Jbig2Severity, uint32_t) {}

/// Hands data to the decoder segment by segment, as long as there is work left for them.
class Decoder {
public:
    /// The symbols and patterns that others refer to.
    void readGlobals(Stream& data) {
        globals_.reset(jbig2_make_global_ctx(readSegments(data).release()));
        require(globals_ != nullptr, error::OutOfMemory);
    }

    /// What the data show as far as they are sound.
    Context readPage(Stream& data) { return readSegments(data); }

    /// Whether some region was drawn, and nothing has failed.
    bool isWhole() const { return hasRegion_ && !hasFailed_; }

private:
    Context readSegments(Stream& stream) {
        Context context(jbig2_ctx_new(&allocator_, JBIG2_OPTIONS_EMBEDDED, globals_.get(), ignoreMessage, nullptr));
        require(context != nullptr, error::OutOfMemory);
        const Bytes bytes = stream.readAll(limit::jbig2Bytes);
        ByteView rest = bytes;
        const QUErrorCode failure = attempt([&] {
            while (rest.size() >= shortestSegment) read(*context, takeSegment(rest));
        });
        hasFailed_ |= failure != 0;
        return context;
    }

    void read(Jbig2Ctx& context, const CodedSegment& segment) {
        spendWork(prices_.priceOf(segment));
        allocator_.makesSymbols = segment.kind == CodedSegment::SymbolDictionary;
        for (const ByteView part : {ByteView(segment.header), segment.data})
            require(jbig2_data_in(&context, part.data(), part.size()) >= 0, error::BadObject);
        if (allocator_.makesSymbols) allocator_.keepSymbols();
        require(hasWorkLeft(), error::TooComplex);
        hasRegion_ |= segment.isRegion();
    }

    BudgetAllocator allocator_;
    GlobalContext globals_;
    RegionPrices prices_;
    bool hasRegion_ = false;
    bool hasFailed_ = false;
};

}  // namespace

std::optional<Jbig2Page> decodeJbig2Page(Stream& data, Stream* globals) {
    Decoder decoder;
    if (globals) decoder.readGlobals(*globals);
    const Context context = decoder.readPage(data);
    jbig2_complete_page(context.get());
    Jbig2Image* image = jbig2_page_out(context.get());
    if (!image) return std::nullopt;
    const ScopeExit release([&] { jbig2_release_page(context.get(), image); });

    Jbig2Page page{image->width, image->height, Bytes(image->data, image->data + size_t(image->stride) * image->height),
                   decoder.isWhole()};
    for (uint8_t& byte : page.pixels) byte = ~byte;
    return page;
}

}  // namespace nimbrel
