#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <vector>

namespace nimbrel {

/// Converts four inks to at most three components by interpolating between 17 points per ink.
///
/// Working out all 83,521 points takes longer than drawing most pages, and a page touches few of them, so each is
/// worked out when it is first needed. Threads that race for a point store the same value.
class InkLattice {
public:
    using Inks = std::array<uint16_t, 4>;
    using Color = std::array<uint16_t, 3>;

    /// Where the amount of one ink lies in the lattice.
    struct Position {
        uint32_t offset;  ///< of the point below it
        uint32_t step;    ///< the fraction of the way to the next point, in 256ths, above the offset to that point
    };

    explicit InkLattice(std::function<Color(const Inks&)> exactColor);

    static constexpr Position locate(size_t ink, uint16_t amount) {
        const uint32_t position = (amount * cells * 256u + 32767) / 65535;
        const uint32_t cell = std::min(position >> 8, cells - 1);
        return {cell * strides[ink], (position - cell * 256) << strideBits | strides[ink]};
    }

    /// Walks from the cell's first corner to its last, along the ink with the largest fraction first.
    Color interpolate(Position c, Position m, Position y, Position k) const {
        std::array steps{c.step, m.step, y.step, k.step};
        sortDescending(steps);

        uint32_t offset = c.offset + m.offset + y.offset + k.offset;
        uint64_t remaining = 256;
        uint64_t sums = 0;
#pragma GCC unroll 4
        for (const uint32_t step : steps) {
            const uint64_t fraction = step >> strideBits;
            sums += point(offset) * (remaining - fraction);
            offset += step & strideMask;
            remaining = fraction;
        }
        sums += point(offset) * remaining;
        return {lane(sums, 0), lane(sums, 1), lane(sums, 2)};
    }

    Color convert(const Inks& inks) const {
        return interpolate(locate(0, inks[0]), locate(1, inks[1]), locate(2, inks[2]), locate(3, inks[3]));
    }

private:
    static constexpr uint32_t cells = 16;
    static constexpr uint32_t side = cells + 1;
    static constexpr std::array<uint32_t, 4> strides{side * side * side, side* side, side, 1};
    static constexpr uint32_t strideBits = 16;
    static constexpr uint32_t strideMask = (1u << strideBits) - 1;

    // A point holds its components in three lanes of one word, so that one product weights them all. A component
    // takes 13 bits of its lane and its weight the other 8. The top bit says that the point is known.
    static constexpr uint32_t laneBits = 21;
    static constexpr uint32_t fullLane = 255 * 32;
    static constexpr uint64_t known = uint64_t{1} << 63;

    static uint16_t lane(uint64_t sums, uint32_t index) {
        return uint16_t((uint32_t(sums >> laneBits * index) & ((1u << laneBits) - 1)) * 257 >> 13);
    }

    static void sortDescending(std::array<uint32_t, 4>& values) {
        const auto order = [](uint32_t& larger, uint32_t& smaller) {
            const uint32_t maximum = larger > smaller ? larger : smaller;
            smaller ^= larger ^ maximum;
            larger = maximum;
        };
        order(values[0], values[1]);
        order(values[2], values[3]);
        order(values[0], values[2]);
        order(values[1], values[3]);
        order(values[1], values[2]);
    }

    uint64_t point(uint32_t offset) const {
        const uint64_t value = points_[offset].load(std::memory_order_relaxed);
        if (value == 0) [[unlikely]]
            return workOutPoint(offset);
        return value;
    }

    uint64_t workOutPoint(uint32_t offset) const;

    std::function<Color(const Inks&)> exactColor_;
    mutable std::vector<std::atomic<uint64_t>> points_;
};

}  // namespace nimbrel
