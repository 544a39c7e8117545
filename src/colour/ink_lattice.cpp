/*
 * Works out single points of the ink lattice on demand and packs each colour into one word, ready
 * for weighting.
 */
#include "colour/ink_lattice.h"

namespace nimbrel {

InkLattice::InkLattice(std::function<Color(const Inks&)> exactColor)
    : exactColor_(std::move(exactColor)), points_(strides[0] * side) {}

uint64_t InkLattice::workOutPoint(uint32_t offset) const {
    Inks inks;
    for (size_t ink = 0; ink < inks.size(); ++ink)
        inks[ink] = uint16_t((offset / strides[ink] % side * 65535 + cells / 2) / cells);

    const Color color = exactColor_(inks);
    uint64_t value = known;
    // A full component, 65535, becomes 8160. Weights that sum to 256 then give at most 2,088,960,
    // which still fits a 21-bit lane.
    for (uint32_t index = 0; index < color.size(); ++index)
        value |= uint64_t{(color[index] * fullLane + 32767) / 65535} << laneBits * index;
    points_[offset].store(value, std::memory_order_relaxed);
    return value;
}

}  // namespace nimbrel
