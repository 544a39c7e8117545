/*
 * Reads symbol numbers and coded values for both codings, and supplies the Huffman tables. The
 * arithmetic reader uses one decoder throughout, while the Huffman reader starts a new one for
 * each refined bitmap.
 */
#include "jbig2/decode/symbol_reader.h"

#include <bit>

namespace nimbrel::jbig2 {

ArithmeticSymbolReader::ArithmeticSymbolReader(CodedData data, uint32_t symbolCount, Memory memory)
    : decoder_(data),
      numberBits_(symbolCount > 1 ? std::bit_width(symbolCount - 1) : 0),
      numberContexts_(size_t{1} << numberBits_, memory) {}

// The leading 1 gives each prefix of bits its own context. With 3 bits, 1, 0 and 1 take the
// context from 1 through 3 and 6 to 13, and 13 - 8 = 5. The result can exceed the last symbol,
// which `readSymbol` checks.
uint32_t ArithmeticSymbolReader::readSymbolNumber() {
    uint64_t context = 1;
    for (int i = 0; i < numberBits_; ++i) context = context << 1 | decoder_.decode(numberContexts_[context]);
    return uint32_t(context - (uint64_t{1} << numberBits_));
}

std::optional<int64_t> HuffmanSymbolReader::read(Field field) {
    switch (field) {
        case Field::RowInStrip: return bits_.read(stripExponent_);
        case Field::IsRefined: return bits_.read(1);
        default: return tables_[size_t(field)]->read(bits_);
    }
}

void HuffmanSymbolReader::readRefined(RefinementDecoder& decoder, Bitmap& bitmap, const Bitmap& reference, int64_t dx,
                                      int64_t dy) {
    const int64_t size = readNumber(Field::RefinedSize);
    // Only the arithmetic decoder is new for each bitmap; the refinement decoder is the caller's
    // and is passed on from one to the next.
    ArithmeticDecoder arithmetic({bits_.takeBytes(size_t(size))});
    decoder.decode(arithmetic, bitmap, reference, dx, dy);
}

const JB2_Huffman_Table* TableChoice::standard(int number) {
    // The deque keeps earlier tables in place, so pointers last as long as this object.
    return &standard_.emplace_back(JB2_Huffman_Table_New_Standard(number, standard_.get_allocator().resource()));
}

const JB2_Huffman_Table* TableChoice::choose(unsigned selector, std::initializer_list<int> numbers) {
    if (selector < numbers.size()) return standard(numbers.begin()[selector]);
    require(!own_.empty(), error::BadObject);
    const JB2_Huffman_Table* const table = own_.front();
    own_ = own_.subspan(1);
    return table;
}

}  // namespace nimbrel::jbig2
