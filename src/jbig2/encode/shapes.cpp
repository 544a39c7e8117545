/*
 * Measures how far two components differ, and makes one more like a symbol. The comparison works
 * in stages, from the plain pixel distance over the number of holes to a weighted score, and each
 * stage can reject the pair with nullopt. Unifying changes the component's bitmap in place, one
 * patch of differing pixels at a time, and takes back a flip that alters the topology. The symbol
 * itself stays as it is.
 */
#include "jbig2/encode/shapes.h"

#include <algorithm>
#include <bit>

namespace nimbrel::jbig2 {
namespace {

/// A component of fewer pixels than this tolerates less.
constexpr int32_t largeComponent = 75;  // given
/// The share of its pixels, in percent, in which a component may differ from one of the same shape.
constexpr int32_t smallTolerance = 20, largeTolerance = 40;  // given
constexpr int32_t lowestWeightedLimit = 40;                  // given

/// The pixels of the largest patch that may be flipped: 2 at the highest quality and up to 12 at the lowest.
int32_t largestFlipOf(const JB2_Component& component, int32_t quality) {
    const int32_t allowance = 12 - quality;
    // At quality 5 the allowance is 7: a component of 10 pixels may flip patches of 2, one of 50
    // pixels patches of 3, and one of 200 pixels patches of 7.
    return std::min(allowance, std::max(2, component.pixels * allowance / 100));
}

// The weighted match also asks for the rows just outside the bitmap and for the bytes before the
// first and after the last, so row and byteAt have to cope with such positions.
uint32_t differenceAt(const Bitmap& first, const Bitmap& second, int32_t y, size_t index) {
    return byteAt(first.row(y), index) ^ byteAt(second.row(y), index);
}

/// Each differing pixel counts once for every differing pixel in its 3 x 3 square, so that clusters weigh most.
std::optional<int32_t> JB2_Component_Match_Weighted(const Bitmap& first, const Bitmap& second, int32_t limit) {
    int32_t score = 0;
    for (int32_t y = 0; y < first.height() && score <= limit; ++y)
        for (size_t index = 0; index < second.stride(); ++index) {
            // The byte sits in the middle of a 24-bit window, so that shifting the neighbouring
            // rows by one pixel also brings in bits from the bytes beside it. A lone differing
            // pixel scores 1, two side by side score 4, and a 2 x 2 block scores 16.
            const uint32_t centres = differenceAt(first, second, y, index) << 8;
            for (int32_t row = y - 1; centres && row <= y + 1; ++row) {
                const uint32_t near = differenceAt(first, second, row, index - 1) << 16 |
                                      differenceAt(first, second, row, index) << 8 |
                                      differenceAt(first, second, row, index + 1);
                score += std::popcount(centres & near >> 1) + std::popcount(centres & near) +
                         std::popcount(centres & near << 1);
            }
        }
    return score <= limit ? std::optional(score) : std::nullopt;
}

// Tries flips on a component's bitmap and keeps those that leave its topology alone. The counts to
// compare with are taken once, before the first flip, so a series of small changes is still held
// against the original shape.
class JB2_Symbol_Unify {
public:
    JB2_Symbol_Unify(JB2_Component& component, int32_t quality)
        : bitmap_(component.bitmap),
          holes_(component.holes()),
          whiteRegions_(JB2_Component_Count_White(bitmap_)),
          largestFlip_(largestFlipOf(component, quality)),
          harmlessFlip_(component.pixels >= largeComponent ? 5 : 1) {}

    bool tryFlip(std::span<const JB2_Flood_Fill::Point> patch) {
        if (patch.size() > largestFlip_) return false;
        flip(patch);
        // The flip is made first and judged on the real bitmap; flipping the same points again
        // undoes it. White regions are counted only for patches above harmlessFlip_, so a smaller
        // patch may change their number.
        const bool sameShape = JB2_Component_Count_Holes(bitmap_) == holes_ &&
                               JB2_Component_Count_Black(bitmap_) <= 1 &&
                               (patch.size() <= harmlessFlip_ || JB2_Component_Count_White(bitmap_) == whiteRegions_);
        if (!sameShape) flip(patch);
        return sameShape;
    }

private:
    void flip(std::span<const JB2_Flood_Fill::Point> patch) {
        for (const auto [x, y] : patch) bitmap_.flip(x, y);
    }

    Bitmap& bitmap_;
    int32_t holes_, whiteRegions_;
    size_t largestFlip_, harmlessFlip_;
};

}  // namespace

std::optional<int32_t> JB2_Component_Match_Distance(const JB2_Component& first, const JB2_Component& second,
                                                    int32_t limit) {
    // Two bitmaps differ in at least as many pixels as their counts do: 60 against 75 pixels can't
    // come below 15. This rejects many pairs without reading a row.
    if (std::abs(first.pixels - second.pixels) > limit) return std::nullopt;
    const size_t stride = std::max(first.bitmap.stride(), second.bitmap.stride());
    int32_t distance = 0;
    for (int32_t y = 0; y < first.height(); ++y) {
        const auto one = first.bitmap.row(y), other = second.bitmap.row(y);
        for (size_t index = 0; index < stride; ++index)
            distance += std::popcount(byteAt(one, index) ^ byteAt(other, index));
        if (distance > limit) return std::nullopt;
    }
    return distance;
}

std::optional<int32_t> JB2_Component_Match_Compare(const JB2_Component& component, const JB2_Component& candidate) {
    const int32_t percent = component.pixels < largeComponent ? smallTolerance : largeTolerance;
    // The limit is rounded up. It jumps at largeComponent: 74 pixels allow a distance of 15, and
    // 75 pixels allow 30.
    const auto distance = JB2_Component_Match_Distance(component, candidate, (component.pixels * percent + 99) / 100);
    // Equal bitmaps need no further test, and their distance of 0 is already the score.
    if (!distance || *distance == 0) return distance;
    if (component.holes() != candidate.holes()) return std::nullopt;
    return JB2_Component_Match_Weighted(component.bitmap, candidate.bitmap,
                                        std::max(component.pixels, lowestWeightedLimit));
}

bool JB2_Symbol_Unify_Component(const Bitmap& symbol, JB2_Component& component, int32_t quality) {
    enum Difference : uint8_t { None, Surplus, Lacking };
    // The map is complete before the first flip, so later flips don't disturb it. Surplus and
    // Lacking are separate values, which keeps a patch to be cleared apart from an adjoining one
    // to be set.
    JB2_Flood_Fill map(component.width(), component.height(), None, symbol.memory());
    for (int32_t y = 0; y < component.height(); ++y)
        for (int32_t x = 0; x < component.width(); ++x)
            if (component.bitmap.pixel(x, y) != symbol.pixel(x, y))
                map.at({x, y}) = symbol.pixel(x, y) ? Lacking : Surplus;

    JB2_Symbol_Unify unify(component, quality);
    // The loops only visit the component's own columns, so a symbol of another width can't count
    // as equal even if each patch is flipped.
    bool identical = symbol.width() == component.width();
    for (int32_t y = 0; y < component.height(); ++y)
        for (int32_t x = 0; x < component.width(); ++x)
            if (map.at({x, y}) != None && !unify.tryFlip(map.fill({x, y}, None))) identical = false;
    return identical;
}

}  // namespace nimbrel::jbig2
