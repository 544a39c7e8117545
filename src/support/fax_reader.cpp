/*
 * Decodes fax rows into lists of the positions where the colour changes. FaxReader::readRow
 * chooses one- or two-dimensional decoding; both look codes up in tables built at compile time and
 * record changes through changeColourAt, which also moves the coding position a0_. Two-dimensional
 * rows are described relative to the row before, so rows must be read in order: each finished row
 * is swapped into reference_, where the next one finds it.
 */
#include "support/fax_reader.h"

#include <array>

#include "support/fax_codes.h"

namespace nimbrel {
namespace {

/// Maps the next `Width` bits to the value of the code that they start with.
template <int Width>
class CodeTable {
public:
    static constexpr int invalid = -1;

    // Fills every entry whose leading bits are the code, so that one lookup finds it whatever
    // follows. A 4-bit code in a 13-bit table takes 1 << 9 = 512 entries.
    constexpr void add(fax::Code code, int value) {
        const int spare = Width - code.length;
        for (int rest = 0; rest < 1 << spare; ++rest)
            entries_[code.bits << spare | rest] = uint16_t(value << lengthBits | code.length);
    }

    /// Takes one code, or nothing when the bits are none.
    int read(FaxBits& bits) const {
        // An entry holds the value above four bits of code length. Real codes have a length above
        // 0, so an entry of 0 marks bits that start no code, and then nothing is dropped.
        const uint16_t entry = entries_[bits.peek(Width)];
        bits.drop(entry & ((1 << lengthBits) - 1));
        return entry == 0 ? invalid : entry >> lengthBits;
    }

private:
    static constexpr int lengthBits = 4;

    std::array<uint16_t, 1 << Width> entries_{};
};

using RunTable = CodeTable<13>;

constexpr RunTable makeRunTable(bool black) {
    RunTable table;
    // Takes every length below makeUpStep, then only its multiples, as longer runs are put
    // together from several codes.
    for (uint32_t run = 0; run <= fax::longestMakeUp; run += run < fax::makeUpStep ? 1 : fax::makeUpStep)
        table.add(fax::runCode(black, run), run);
    return table;
}

constexpr RunTable whiteRuns = makeRunTable(/*black=*/false);
constexpr RunTable blackRuns = makeRunTable(/*black=*/true);

// The values below these are the indices of the vertical modes.
constexpr int passMode = std::size(fax::verticalModes);
constexpr int horizontalMode = passMode + 1;

constexpr auto modes = [] {
    CodeTable<7> table;
    for (int mode = 0; mode < passMode; ++mode) table.add(fax::verticalModes[mode], mode);
    table.add(fax::passMode, passMode);
    table.add(fax::horizontalMode, horizontalMode);
    return table;
}();

}  // namespace

// Even after a coding error the part that was decoded is closed and becomes both row() and the
// reference of the next row.
bool FaxReader::readRow(bool twoDimensional) {
    row_.clear();
    // Starting left of the first pixel lets a change at position 0 count as lying right of a0_.
    a0_ = -1;
    const bool complete = twoDimensional ? readTwoDimensional() : readOneDimensional();
    // Ends an open black run at a0_, or cancels a change made exactly there, so that the rest of
    // the row is white.
    if (row_.endsBlack()) row_.changeAt(a0_);
    row_.close();
    std::swap(row_, reference_);
    return complete;
}

bool FaxReader::readOneDimensional() {
    while (a0_ < columns_) {
        const auto end = readRunEnd();
        if (!end || *end > columns_) return false;
        changeColourAt(*end);
    }
    return true;
}

bool FaxReader::readTwoDimensional() {
    FaxRow::Cursor above(reference_);
    while (a0_ < columns_) {
        const int mode = modes.read(bits_);
        if (mode == modes.invalid) return false;
        if (mode == horizontalMode) {
            // Recording the first run flips the colour, so the second call reads from the other
            // table.
            if (!readRun() || !readRun()) return false;
            continue;
        }
        const int32_t* b = above.changeAfter(a0_, row_.endsBlack());
        if (mode == passMode) {
            // Pass mode moves on to below the second change above without changing colour, so
            // nothing is recorded.
            a0_ = b[1];
        } else {
            // The middle index means directly below the change above. With a largest offset of 3,
            // index 5 puts the change 5 - 3 = 2 pixels to its right.
            changeColourAt(b[0] + mode - fax::maxVerticalOffset);
        }
    }
    return true;
}

bool FaxReader::readRun() {
    const auto end = readRunEnd();
    if (end) changeColourAt(*end);
    return end.has_value();
}

/// Reads a run of the current colour. An end beyond the row is only sure to be beyond it.
std::optional<int32_t> FaxReader::readRunEnd() {
    const RunTable& runs = row_.endsBlack() ? blackRuns : whiteRuns;
    for (int32_t end = std::max(a0_, 0);;) {
        const int length = runs.read(bits_);
        if (length == runs.invalid) return std::nullopt;
        // Make-up codes add up until a shorter length ends the run: 64 and then 36 make 100. The
        // cap keeps a long series of them from overflowing while still showing that the row was
        // exceeded.
        end = std::min(end + length, columns_ + 1);
        if (length < int(fax::makeUpStep)) return end;
    }
}

void FaxReader::changeColourAt(int32_t position) {
    // Positions may neither fall nor leave the row, as FaxRow needs its changes in rising order.
    a0_ = std::clamp(position, std::max(a0_, 0), columns_);
    row_.changeAt(a0_);
}

}  // namespace nimbrel
