// One pixel row of a scan. A row is sampled in bands, and each band keeps one bit for each cell along x, so that
// intervals can be added in any order.
#pragma once

#include <array>
#include <bit>
#include <utility>

#include "raster/scan/edge_set.h"
#include "raster/scan/span_list.h"

namespace nimbrel {

inline constexpr int32_t cellsPerPixel = 16;

/// A row of 2^SampleShift bands, with as many cells across each pixel.
template <int SampleShift>
class CoverageRow {
public:
    static constexpr int bandCount = 1 << SampleShift;
    static constexpr int32_t bandHeight = fixedOne / bandCount;

    /// Empties the row and limits it to the pixels left to right - 1, which are not negative.
    void reset(int32_t left, int32_t right) {
        for (size_t index = firstUsed_; index < endUsed_; ++index) groups_[index] = {};
        forgetUse();
        firstCell_ = left << SampleShift;
        lastCell_ = (right << SampleShift) - 1;
        groups_.resize(std::max(groups_.size(), static_cast<size_t>(lastCell_ / wordBits + 1)));
    }

    /// Covers every cell of a band that the closed 16.16 interval touches.
    void add(int band, int32_t xMin, int32_t xMax) {
        const int32_t first = std::max(xMin >> cellShift, firstCell_);
        const int32_t last = std::min(xMax >> cellShift, lastCell_);
        if (first > last) return;
        const size_t index = static_cast<uint32_t>(first) / wordBits;
        const size_t lastIndex = static_cast<uint32_t>(last) / wordBits;
        firstUsed_ = std::min(firstUsed_, index);
        endUsed_ = std::max(endUsed_, lastIndex + 1);

        uint64_t bits = allBits << (first & (wordBits - 1));
        Group* group = &groups_[index];
        for (Group* const lastGroup = &groups_[lastIndex]; group != lastGroup; ++group, bits = allBits)
            (*group)[band] |= bits;
        (*group)[band] |= bits & (allBits >> (~last & (wordBits - 1)));
    }

    /// Calls `visit(xStart, xEnd, cells)` from left to right for each run of pixels that have the same number of
    /// their cellsPerPixel cells covered, unless that is none. Leaves the row empty.
    template <class Visit>
    void takeRuns(Visit visit) {
        int32_t runStart = 0;
        int32_t runCells = 0;
        const auto changeAt = [&](int32_t x, int32_t cells) {
            if (cells == runCells) return;
            if (runCells != 0) visit(runStart, x, runCells);
            runStart = x;
            runCells = cells;
        };
        for (size_t index = firstUsed_; index < endUsed_; ++index) {
            const int32_t x = static_cast<int32_t>(index) * pixelsPerGroup;
            if (isUniform(groups_[index], 0))
                changeAt(x, 0);
            else if (const Group group = std::exchange(groups_[index], {}); isUniform(group, allBits))
                changeAt(x, cellsPerPixel);
            else
                findChanges(group, x, changeAt);
        }
        changeAt(static_cast<int32_t>(endUsed_) * pixelsPerGroup, 0);
        forgetUse();
    }

private:
    static constexpr int wordBits = 64;
    static constexpr uint64_t allBits = ~uint64_t{0};
    static constexpr int cellShift = fixedShift - SampleShift;
    static constexpr int32_t pixelsPerGroup = wordBits >> SampleShift;

    /// The same stretch of x in every band, the leftmost cell in the low bit.
    using Group = std::array<uint64_t, bandCount>;

    static bool isUniform(const Group& group, uint64_t bits) {
        uint64_t differences = 0;
        for (const uint64_t word : group) differences |= word ^ bits;
        return differences == 0;
    }

    /// Replaces each four bits by the number of them that are set.
    static uint64_t countInNibbles(uint64_t word) {
        constexpr uint64_t evenBits = 0x5555555555555555;
        constexpr uint64_t evenPairs = 0x3333333333333333;
        const uint64_t pairs = word - ((word >> 1) & evenBits);
        return (pairs & evenPairs) + ((pairs >> 2) & evenPairs);
    }

    /// Reports the group's first pixel, and each one that may differ from its left neighbour.
    template <class Change>
    static void findChanges(const Group& group, int32_t x, Change changeAt) {
        if constexpr (bandCount == 1) {
            for (uint64_t changes = (group[0] ^ (group[0] << 1)) | 1; changes != 0; changes &= changes - 1) {
                const int bit = std::countr_zero(changes);
                changeAt(x + bit, (group[0] >> bit) & 1 ? cellsPerPixel : 0);
            }
        } else {
            static_assert(bandCount == 4, "a pixel is one nibble of each word");
            // Two sums, because 16 does not fit a nibble.
            constexpr uint64_t nibble = 0xF;
            const uint64_t lower = countInNibbles(group[0]) + countInNibbles(group[1]);
            const uint64_t upper = countInNibbles(group[2]) + countInNibbles(group[3]);
            for (uint64_t changes = (lower ^ (lower << 4)) | (upper ^ (upper << 4)) | 1; changes != 0;) {
                const int bit = std::countr_zero(changes) & ~3;
                changeAt(x + bit / 4, static_cast<int32_t>(((lower >> bit) & nibble) + ((upper >> bit) & nibble)));
                changes &= ~(nibble << bit);
            }
        }
    }

    void forgetUse() {
        firstUsed_ = SIZE_MAX;
        endUsed_ = 0;
    }

    std::vector<Group> groups_;
    size_t firstUsed_ = SIZE_MAX;  ///< all groups outside this range are zero
    size_t endUsed_ = 0;
    int32_t firstCell_ = 0;
    int32_t lastCell_ = 0;
};

}  // namespace nimbrel
