/*
 * Turns LZW codes into bytes and bytes into LZW codes, each direction as a filter stage. Both
 * sides build the same table of strings while they run and take the width of each code from its
 * size, so their counters must advance in step. The decoder stores a string as its prefix and last
 * byte, and learns that byte only from the following code. The encoder looks for the longest known
 * string in a hash table and starts afresh when the codes run out.
 */
#include "filters/lzw.h"

#include "filters/stage.h"
#include "support/code_packer.h"

#include <array>
#include <bit>

namespace nimbrel {
namespace {

constexpr unsigned clearCode = 256;
constexpr unsigned endCode = 257;
constexpr unsigned firstFreeCode = 258;
constexpr unsigned tableSize = 4096;
// One above the highest possible code, so it cannot be taken for a real one.
constexpr unsigned noCode = tableSize;

/// The number of bits that a code takes while the table reaches up to `highestCode`.
unsigned codeWidth(unsigned highestCode) {
    // 511 takes 9 bits and 512 takes 10. The limit holds the width at 12 once the table is full.
    return static_cast<unsigned>(std::bit_width(std::min(highestCode, tableSize - 1)));
}

class LZWDecoder final : public FilterStage {
public:
    LZWDecoder(StreamPtr source, bool earlyChange, bool exactRead)
        : FilterStage(std::move(source), exactRead), earlyChange_(earlyChange) {
        // These entries are set only once, since a clear code resets the counters and leaves the
        // table as it is.
        for (unsigned code = 0; code < clearCode; ++code) {
            const auto byte = static_cast<uint8_t>(code);
            table_[code] = {.prefix = 0, .length = 1, .first = byte, .last = byte};
        }
    }

private:
    struct Entry {
        uint16_t prefix;
        uint16_t length;
        // Kept in each entry, so that extendTable need not follow the prefixes back to the start.
        uint8_t first;
        uint8_t last;
    };

    bool advance(Bytes& out) override {
        out.resize(readAhead() + tableSize);  // no string is longer than the table
        size_t size = 0;
        bool more = true;
        while (more && size < readAhead()) {
            const unsigned code = readCode();
            if (code == clearCode) {
                nextFree_ = firstFreeCode;
                // The first string after a clear has no string before it to complete.
                incomplete_ = noCode;
            } else if (code == endCode || code == nextFree_) {
                // The entry that waits for its last byte is already counted, so nextFree_ itself
                // names nothing yet. It ends the data, while higher codes give a zero byte.
                more = false;
            } else if (code > nextFree_) {
                out[size++] = 0;  // an undefined code
            } else {
                // Must come before writeString, as the code may name the entry that is still
                // incomplete. After code 65, entry 258 lacks its last byte; if 258 follows, it is
                // completed with 65 and then written as 65, 65.
                extendTable(code);
                size += writeString(code, &out[size]);
            }
        }
        out.resize(size);
        return more;
    }

    unsigned readCode() {
        // With nextFree_ at 512, early change already reads 10 bits, and without it the code still
        // has 9.
        const unsigned width = codeWidth(earlyChange_ ? nextFree_ : nextFree_ - 1);
        for (; bitCount_ < width; bitCount_ += 8) {
            const int byte = source().get();
            // Data that stop within a code end as if the end code had come.
            if (byte == End) return endCode;
            bits_ = bits_ << 8 | static_cast<unsigned>(byte);
        }
        bitCount_ -= width;
        return (bits_ >> bitCount_) & ((1u << width) - 1);
    }

    // Each code starts an entry, whose last byte is the first byte of the following code's string.
    void extendTable(unsigned code) {
        const Entry& entry = table_[code];
        if (incomplete_ != noCode) table_[incomplete_].last = entry.first;
        // With a full table this is 4096, the same as noCode, so the next call completes nothing.
        incomplete_ = nextFree_;
        if (nextFree_ == tableSize) return;
        table_[nextFree_++] = {static_cast<uint16_t>(code), static_cast<uint16_t>(entry.length + 1), entry.first, 0};
    }

    size_t writeString(unsigned code, uint8_t* out) const {
        const size_t length = table_[code].length;
        // An entry knows its last byte and its prefix, so the string is filled in from its end.
        for (size_t i = length; i-- > 0; code = table_[code].prefix) out[i] = table_[code].last;
        return length;
    }

    bool earlyChange_;
    std::array<Entry, tableSize> table_;
    unsigned nextFree_ = firstFreeCode;
    unsigned incomplete_ = noCode;
    uint32_t bits_ = 0;
    unsigned bitCount_ = 0;
};

class LZWEncoder final : public FilterStage {
public:
    explicit LZWEncoder(StreamPtr source) : FilterStage(std::move(source)) {}

private:
    /// A string in the hash table: a known string and one more byte. Code 0 marks a free slot.
    struct Slot {
        uint16_t prefix;
        uint8_t byte;
        uint16_t code;
    };

    bool advance(Bytes& out) override {
        // The output opens with a clear code. The first byte sets prefix_, which is not emptied
        // again.
        if (position() == 0 && prefix_ == noCode) putCode(out, clearCode);
        const auto input = takeInput();
        for (const uint8_t byte : input) addByte(out, byte);
        if (!input.empty()) return true;

        if (prefix_ != noCode) putCode(out, prefix_);
        ++nextFree_;  // as the decoder will have done
        putCode(out, endCode);
        packer_.padToByte(out);
        return false;
    }

    void addByte(Bytes& out, uint8_t byte) {
        // prefix_ is the code of the longest known string that ends with the last byte. While
        // string and byte together are known, it only moves on to the longer one and nothing is
        // written.
        if (prefix_ != noCode) {
            Slot& slot = find(prefix_, byte);
            if (slot.code != 0) {
                prefix_ = slot.code;
                return;
            }
            // Written before nextFree_ grows, so that its width matches the decoder's count at
            // this code.
            putCode(out, prefix_);
            slot = {static_cast<uint16_t>(prefix_), byte, static_cast<uint16_t>(nextFree_++)};
            if (nextFree_ == tableSize) clearTable(out);
        }
        prefix_ = byte;
    }

    Slot& find(unsigned prefix, uint8_t byte) {
        constexpr uint32_t goldenRatio = 0x9E3779B1;
        // The search ends because there are 8192 slots for fewer than 4096 strings. A free slot is
        // returned for the caller to fill.
        for (size_t i = ((prefix << 8 | byte) * goldenRatio) >> 16;; ++i) {
            Slot& slot = slots_[i % slots_.size()];
            if (slot.code == 0 || (slot.prefix == prefix && slot.byte == byte)) return slot;
        }
    }

    void clearTable(Bytes& out) {
        // Goes out while nextFree_ still has its old value, because the decoder reads it at the
        // old width.
        putCode(out, clearCode);
        slots_.fill({});
        nextFree_ = firstFreeCode;
    }

    void putCode(Bytes& out, unsigned code) { packer_.put(out, code, codeWidth(nextFree_)); }

    std::array<Slot, 2 * tableSize> slots_{};
    unsigned nextFree_ = firstFreeCode;
    unsigned prefix_ = noCode;
    CodePacker packer_;
};

}  // namespace

StreamPtr QUFilterOpenLZWDecode(StreamPtr source, bool earlyChange, bool exactRead) {
    return std::make_unique<LZWDecoder>(std::move(source), earlyChange, exactRead);
}

StreamPtr QUFilterOpenLZWEncode(StreamPtr source) { return std::make_unique<LZWEncoder>(std::move(source)); }

}  // namespace nimbrel
