// The numbers that symbol dictionaries and text regions consist of, in either of their codings.
#pragma once

#include <deque>
#include <initializer_list>

#include "jbig2/decode/bitmap_decoders.h"
#include "jbig2/huffman.h"

namespace nimbrel::jbig2 {

enum class Field {
    // Of symbol dictionaries
    HeightStep,
    WidthStep,
    CollectiveSize,
    InstanceCount,
    ExportRun,
    // Of text regions
    StripStep,
    FirstStep,
    InstanceStep,
    RowInStrip,
    IsRefined,
    // Of refined symbols
    RefinedWidth,
    RefinedHeight,
    RefinedX,
    RefinedY,
    RefinedSize,
    Count
};

class SymbolReader {
public:
    virtual ~SymbolReader() = default;

    /// Nothing for out of band.
    virtual std::optional<int64_t> read(Field field) = 0;
    virtual uint32_t readSymbolNumber() = 0;
    virtual void readRefined(RefinementDecoder& decoder, Bitmap& bitmap, const Bitmap& reference, int64_t dx,
                             int64_t dy) = 0;

    /// Fails for out of band.
    int64_t readNumber(Field field) {
        const auto number = read(field);
        require(number.has_value(), error::BadObject);
        return *number;
    }
};

class ArithmeticSymbolReader final : public SymbolReader {
public:
    ArithmeticSymbolReader(CodedData data, uint32_t symbolCount, Memory memory);

    ArithmeticDecoder& decoder() { return decoder_; }

    std::optional<int64_t> read(Field field) override { return decoder_.decodeInteger(contexts_[size_t(field)]); }
    uint32_t readSymbolNumber() override;
    void readRefined(RefinementDecoder& decoder, Bitmap& bitmap, const Bitmap& reference, int64_t dx,
                     int64_t dy) override {
        decoder.decode(decoder_, bitmap, reference, dx, dy);
    }

private:
    ArithmeticDecoder decoder_;
    std::array<IntegerContexts, size_t(Field::Count)> contexts_{};
    int numberBits_;
    Vector<MQState> numberContexts_;
};

class HuffmanSymbolReader final : public SymbolReader {
public:
    using Tables = std::array<const JB2_Huffman_Table*, size_t(Field::Count)>;

    /// `symbolCodes` gives the number of a symbol. It may be null if none is ever read.
    HuffmanSymbolReader(BitReader bits, const Tables& tables, const JB2_Huffman_Table* symbolCodes,
                        int stripExponent = 0)
        : bits_(bits), tables_(tables), symbolCodes_(symbolCodes), stripExponent_(stripExponent) {}

    BitReader& bits() { return bits_; }

    std::optional<int64_t> read(Field field) override;
    uint32_t readSymbolNumber() override { return uint32_t(symbolCodes_->read(bits_).value_or(UINT32_MAX)); }
    void readRefined(RefinementDecoder& decoder, Bitmap& bitmap, const Bitmap& reference, int64_t dx,
                     int64_t dy) override;

private:
    BitReader bits_;
    Tables tables_;
    const JB2_Huffman_Table* symbolCodes_;
    int stripExponent_;
};

/// Gives out the tables that a segment selects: standard ones, and those that it refers to, in their order.
class TableChoice {
public:
    TableChoice(std::span<const JB2_Huffman_Table* const> own, Memory memory) : own_(own), standard_(memory) {}

    const JB2_Huffman_Table* standard(int number);

    /// The field selects one of the standard tables, or with a higher value the next of the segment's own.
    const JB2_Huffman_Table* choose(unsigned selector, std::initializer_list<int> numbers);

private:
    std::span<const JB2_Huffman_Table* const> own_;
    std::pmr::deque<JB2_Huffman_Table> standard_;
};

/// Moves a position by what data state.
inline void moveBy(int64_t& position, int64_t distance) {
    position += distance;
    require(position == int32_t(position), error::BadObject);
}

/// Data may repeat steps that lead nowhere, and for ever. Counts them, and fails when they are too many.
class IdleSteps {
public:
    void add() { require(--left_ > 0, error::BadObject); }

private:
    int left_ = 1000;
};

}  // namespace nimbrel::jbig2
