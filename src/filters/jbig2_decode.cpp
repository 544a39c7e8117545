#include <algorithm>
#include <csetjmp>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <utility>
#include <vector>

#include "filters/jbig2.h"
#include "filters/jbig2_segments.h"
#include "support/limits.h"
#include "support/work_budget.h"

// This header needs the fixed-width types declared first.
#include <jbig2.h>

namespace nimbrel {
namespace {

/// Lets the decoder work within the thread's budget and a bound on memory, since a few bytes of JBIG2 data can ask for
/// any amount of both. It has no way to be stopped, so it is left by a jump, and all that it holds is freed here.
///
/// How often it draws which symbol it keeps to itself, but it takes a reference each time. So the references that
/// symbols start with are taken away: each use then ends in an attempt to free the symbol, which counts as work and
/// leaves it alive.
class BoundedDecoding : public Jbig2Allocator {
public:
    int64_t pixelPrice = cost::jbig2Pixel;
    /// To be set while a symbol dictionary is read, whose bitmaps others will use.
    bool makesSymbols = false;

    BoundedDecoding() {
        alloc = [](Jbig2Allocator* self, size_t size) { return static_cast<BoundedDecoding*>(self)->take(size); };
        realloc = [](Jbig2Allocator* self, void* start, size_t size) {
            return static_cast<BoundedDecoding*>(self)->resize(start, size);
        };
        free = [](Jbig2Allocator* self, void* start) { static_cast<BoundedDecoding*>(self)->release(start); };
    }

    ~BoundedDecoding() {
        while (blocks_) std::free(std::exchange(blocks_, blocks_->next));
    }

    /// Runs calls of the decoder, which may hold nothing that has a destructor.
    template <class Calls>
    void run(Calls calls) {
        if (setjmp(outOfWork_) == 0) return calls();
        throw Error(error::TooComplex);
    }

    /// For the messages of the decoder. It composes one for each instance of a symbol that it cannot place.
    static void countMessage(void* self, const char*, Jbig2Severity, uint32_t) {
        constexpr int64_t costOfMessage = 1000;
        static_cast<BoundedDecoding*>(self)->spend(costOfMessage);
    }

    /// To be called after a symbol dictionary, which refers to the bitmaps that it passes on.
    void takeReferencesAway() {
        keepNewSymbol();
        countWork(std::ssize(symbols_) * cost::run);
        for (Jbig2Image* symbol : symbols_) symbol->refcount = 0;
    }

private:
    /// Stands before what the decoder gets.
    struct alignas(std::max_align_t) Block {
        Block* next;
        Block** link;  ///< what points to this one
        size_t size;
        bool isKept;

        static Block& of(void* start) { return static_cast<Block*>(start)[-1]; }
    };

    void spend(int64_t units) {
        countWork(units);
        if (!hasWorkLeft()) std::longjmp(outOfWork_, 1);
    }

    void* take(size_t size) {
        keepNewSymbol();
        if (size > limit::jbig2Bytes - used_) {
            rememberBound(error::OutOfMemory);
            return nullptr;
        }
        // Nearly all that the decoder asks for are bitmaps, which it then decodes pixel by pixel.
        spend(int64_t(size) * 8 * pixelPrice);
        auto* const block = static_cast<Block*>(std::calloc(1, sizeof(Block) + size));
        if (!block) return nullptr;
        *block = {.next = blocks_, .link = &blocks_, .size = size};
        if (blocks_) blocks_->link = &block->next;
        blocks_ = block;
        used_ += size;
        previous_ = std::exchange(newest_, block + 1);
        return newest_;
    }

    void* resize(void* old, size_t size) {
        void* const start = take(size);
        if (!start || !old) return start;
        Block& block = Block::of(old);
        std::memcpy(start, old, std::min(block.size, size));
        Block::of(start).isKept = std::exchange(block.isKept, false);
        release(old);
        return start;
    }

    void release(void* start) {
        if (!start) return;
        if (start != newest_ && start != previous_) keepNewSymbol();
        Block& block = Block::of(start);
        constexpr size_t composedBytesPerUnit = 2;
        if (block.isKept) return spend(cost::run + int64_t(block.size / composedBytesPerUnit));
        newest_ = previous_ = nullptr;
        used_ -= block.size;
        *block.link = block.next;
        if (block.next) block.next->link = block.link;
        std::free(&block);
    }

    /// The decoder asks for the pixels of a bitmap right after its record, and has filled that in when it calls again.
    void keepNewSymbol() {
        void* const record = std::exchange(previous_, nullptr);
        if (!makesSymbols || !record || Block::of(record).size != sizeof(Jbig2Image)) return;
        auto* const bitmap = static_cast<Jbig2Image*>(record);
        if (bitmap->data != newest_ || attempt([&] { symbols_.push_back(bitmap); }) != 0) return;
        Block::of(record).isKept = Block::of(std::exchange(newest_, nullptr)).isKept = true;
        bitmap->refcount = 0;
    }

    std::jmp_buf outOfWork_;
    Block* blocks_ = nullptr;
    size_t used_ = 0;
    /// The last two blocks, unless one has been freed since.
    void* newest_ = nullptr;
    void* previous_ = nullptr;
    std::vector<Jbig2Image*> symbols_;
};

/// Hands data to the decoder segment by segment, as long as there is work left for them.
class Decoder {
public:
    /// The symbols and patterns that others refer to.
    void readGlobals(Stream& data) {
        readSegments(data);
        decoding_.run([&] { globals_ = jbig2_make_global_ctx(std::exchange(context_, nullptr)); });
        require(globals_ != nullptr, error::OutOfMemory);
    }

    /// What the data show as far as they are sound.
    std::optional<Jbig2Page> readPage(Stream& data) {
        readSegments(data);
        const Jbig2Image* image = nullptr;
        decoding_.run([&] {
            jbig2_complete_page(context_);
            image = jbig2_page_out(context_);
        });
        if (!image) return std::nullopt;
        Jbig2Page page{image->width, image->height,
                       Bytes(image->data, image->data + size_t(image->stride) * image->height),
                       hasRegion_ && !hasFailed_};
        for (uint8_t& byte : page.pixels) byte = ~byte;
        return page;
    }

private:
    void readSegments(Stream& stream) {
        decoding_.run([&] {
            context_ =
                jbig2_ctx_new(&decoding_, JBIG2_OPTIONS_EMBEDDED, globals_, BoundedDecoding::countMessage, &decoding_);
        });
        require(context_ != nullptr, error::OutOfMemory);
        const Bytes bytes = stream.readAll(limit::jbig2Bytes);
        ByteView rest = bytes;
        const QUErrorCode failure = attempt([&] {
            while (rest.size() >= shortestSegment) read(takeSegment(rest));
        });
        require(failure != error::TooComplex, failure);
        hasFailed_ |= failure != 0;
    }

    void read(const CodedSegment& segment) {
        constexpr int64_t refinedPixel = 40;
        spendWork(prices_.priceOf(segment));
        decoding_.pixelPrice = segment.refines() ? refinedPixel : cost::jbig2Pixel;
        decoding_.makesSymbols = segment.kind == CodedSegment::SymbolDictionary;
        bool isSound = true;
        decoding_.run([&] {
            for (const ByteView part : {ByteView(segment.header), segment.data})
                isSound = isSound && jbig2_data_in(context_, part.data(), part.size()) >= 0;
        });
        require(isSound, error::BadObject);
        if (decoding_.makesSymbols) decoding_.takeReferencesAway();
        hasRegion_ |= segment.isRegion();
    }

    BoundedDecoding decoding_;
    Jbig2Ctx* context_ = nullptr;
    Jbig2GlobalCtx* globals_ = nullptr;
    RegionPrices prices_;
    bool hasRegion_ = false;
    bool hasFailed_ = false;
};

}  // namespace

std::optional<Jbig2Page> decodeJbig2Page(Stream& data, Stream* globals) {
    Decoder decoder;
    if (globals) decoder.readGlobals(*globals);
    return decoder.readPage(data);
}

}  // namespace nimbrel
