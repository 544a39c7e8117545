// The JBIG2 decoder (ITU-T T.88), for streams without a file header.
#pragma once

#include <unordered_map>
#include <variant>

#include "jbig2/decode/halftone.h"
#include "jbig2/decode/segment_reader.h"
#include "jbig2/decode/symbol_dictionary.h"

namespace nimbrel::jbig2 {

/// Bounds what the decoder holds, since a few bytes can ask for any amount.
class BoundedMemory final : public std::pmr::memory_resource {
public:
    size_t left() const { return left_; }

private:
    void* do_allocate(size_t size, size_t alignment) override;
    void do_deallocate(void* block, size_t size, size_t alignment) override;
    bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }

    /// For a page, a region as large, and symbols.
    size_t left_ = 2 * mostPageBytes;
};

class Decoder {
public:
    /// Reads segments, as far as they are sound. Those of the globals come first.
    void read(ByteView data);

    /// Null if there was no page.
    const Bitmap* page() const { return page_ ? &*page_ : nullptr; }

    /// False if something was left out, which may be all.
    bool isWhole() const { return !hasFailed_; }

private:
    using Result = std::variant<SymbolDictionary, Patterns, JB2_Huffman_Table, Bitmap>;
    struct Place;

    void decode(const Segment& segment);
    void startPage(ByteView data);
    void endStripe(ByteView data);
    void decodeSymbols(const Segment& segment);
    void requireCredible(const Place& place) const;
    Bitmap newRegion(const Segment& segment, const Place& place);
    bool fillsPage(const Place& place) const;
    bool fillsBlankPage(const Segment& segment, const Place& place) const;
    void decodeRegion(const Segment& segment);
    void drawRegion(const Segment& segment, CodedData data, const Place& place, Bitmap& region);
    void drawGeneric(CodedData data, Bitmap& region);
    void drawRefinement(const Segment& segment, CodedData data, const Place& place, Bitmap& region);
    void drawTextRegion(const Segment& segment, CodedData data, Bitmap& region);
    void show(const Bitmap& region, const Place& place, bool isWhole);
    void growTo(int64_t height);

    /// Keeps what other segments may refer to.
    void keep(const Segment& segment, Result result);
    /// Has `decode` fill a result, and keeps what that has made of it also when it fails.
    template <class Kind>
    void keepSound(const Segment& segment, Kind result, auto decode);
    /// Calls `visit` with each result of a kind that the segment refers to.
    template <class Kind>
    void forEachReferred(const Segment& segment, auto visit) const;
    template <class Kind>
    const Kind* lastReferred(const Segment& segment) const;
    Vector<const Bitmap*> symbolsFor(const Segment& segment);
    Vector<const JB2_Huffman_Table*> tablesFor(const Segment& segment);

    BoundedMemory memory_;
    std::pmr::deque<Result> results_{&memory_};
    std::pmr::unordered_map<uint32_t, const Result*> byNumber_{&memory_};
    std::optional<Bitmap> page_;
    bool hasKnownHeight_ = true;
    bool isBlack_ = false;
    bool showsNothing_ = true;
    bool hasFailed_ = false;
};

}  // namespace nimbrel::jbig2
