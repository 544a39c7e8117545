// The pixels around another that tell how likely it is black: the templates of T.88 6.2.5.3 and 6.3.5.3.
#pragma once

#include <algorithm>
#include <array>
#include <utility>

#include "jbig2/bitmap.h"

namespace nimbrel::jbig2 {

/// A group of neighbouring pixels in one row of a template, relative to the pixel being coded.
struct Tap {
    int dy;
    int rightmost;
    int count;
    bool inReference = false;
};

// The pixels of all taps, side by side, make the number of a context. The last tap is in the row being coded.

template <int number>
inline constexpr auto genericTaps = std::to_array<std::array<Tap, 3>>({
    {{{-2, 2, 5}, {-1, 3, 7}, {0, -1, 4}}},
    {{{-2, 2, 4}, {-1, 3, 6}, {0, -1, 3}}},
    {{{-2, 1, 3}, {-1, 2, 5}, {0, -1, 2}}},
    {{{-2, 0, 0}, {-1, 2, 6}, {0, -1, 4}}},
})[number];

template <int number>
inline constexpr auto refinementTaps = std::to_array<std::array<Tap, 5>>({
    {{{-1, 1, 3, true}, {0, 1, 3, true}, {1, 1, 3, true}, {-1, 1, 3}, {0, -1, 1}}},
    {{{-1, 0, 1, true}, {0, 1, 3, true}, {1, 1, 2, true}, {-1, 1, 3}, {0, -1, 1}}},
})[number];

/// Calls `visit` with the number of a generic template as a constant.
auto withTemplate(int number, auto visit) {
    switch (number) {
        case 0: return visit(std::integral_constant<int, 0>());
        case 1: return visit(std::integral_constant<int, 1>());
        case 2: return visit(std::integral_constant<int, 2>());
        default: return visit(std::integral_constant<int, 3>());
    }
}

constexpr int contextBits(const auto& taps) {
    int bits = 0;
    for (const Tap& tap : taps) bits += tap.count;
    return bits;
}

/// The context of a pixel that has only one colour around it.
template <const auto& taps>
constexpr size_t contextWithin(bool isBlack) {
    return isBlack ? (size_t{1} << contextBits(taps)) - 1 : 0;
}

/// A pixel of a template that a stream may move to another place.
struct AdaptivePixel {
    int16_t dx, dy;
    bool operator==(const AdaptivePixel&) const = default;
};

inline constexpr AdaptivePixel nominalGenericPixels[][4] = {
    {{3, -1}, {-3, -1}, {2, -2}, {-2, -2}}, {{3, -1}}, {{2, -1}}, {{2, -1}}};

/// Those of template 0 in its extended form, where all but its four nearest pixels may be moved.
inline constexpr AdaptivePixel nominalExtendedPixels[] = {{-2, 0}, {0, -2}, {-2, -1}, {-1, -2}, {1, -2},  {2, -1},
                                                          {-3, 0}, {-4, 0}, {2, -2},  {3, -1},  {-2, -2}, {-3, -1}};

/// The adaptive pixels of a generic template, in their usual places.
constexpr std::span<const AdaptivePixel> adaptivePixels(int genericTemplate, bool isExtended = false) {
    if (genericTemplate == 0 && isExtended) return nominalExtendedPixels;
    return std::span(nominalGenericPixels[genericTemplate]).first(genericTemplate == 0 ? 4 : 1);
}

/// The first is a pixel of the bitmap being coded, and the second one of the reference. Only template 0 has them.
inline constexpr AdaptivePixel nominalRefinementPixels[] = {{-1, -1}, {-1, -1}};

/// What the pixels of a byte have around them.
enum class Surroundings : uint8_t { White, Black, Both };

/// Slides a window of three bytes along each tap's row; the middle byte lies above the eight pixels being coded.
/// Positions are counted in the windows' bits, from the right.
template <const auto& taps>
class TemplateWindows {
public:
    static constexpr size_t current = std::size(taps) - 1;
    /// Where the middle byte starts.
    static constexpr int firstPixel = 15;

    /// The reference lies with its top left corner at (dx, dy) of the bitmap.
    TemplateWindows(const Bitmap& bitmap, const Bitmap& reference, int64_t dx = 0, int64_t dy = 0)
        : bitmap_(bitmap), reference_(reference), dx_(dx), dy_(dy) {}

    void startRow(int64_t y) {
        forEachTap([&](auto t) {
            rows_[t] = taps[t].inReference ? reference_.row(y - dy_ + taps[t].dy) : bitmap_.row(y + taps[t].dy);
            windows_[t] = byteAt<t>(-1) << 8 | byteAt<t>(0);
        });
    }

    /// Moves on to the next byte of the row. If that is all white, it belongs to its own surroundings.
    Surroundings advanceTo(int64_t index) {
        constexpr uint32_t ownPixels = 0xFF00;
        uint32_t black = 0, white = 0;
        forEachTap([&](auto t) {
            constexpr uint32_t seen = seenPixels(taps[t]);
            windows_[t] = windows_[t] << 8 | byteAt<t>(index + 1);
            black |= windows_[t] & seen;
            white |= ~windows_[t] & (t == current ? seen & ~ownPixels : seen);
        });
        return black == 0 ? Surroundings::White : white == 0 ? Surroundings::Black : Surroundings::Both;
    }

    /// The first byte from `index` on, in any row above, that is not all of one colour.
    size_t endOfColourAbove(size_t index, bool isBlack) const {
        static_assert(!taps[0].inReference);
        size_t end = bitmap_.stride();
        forEachTap([&](auto t) {
            if (t != current && !rows_[t].empty()) end = endOfColour(rows_[t].first(end), index, isBlack);
        });
        return end;
    }

    /// Whether the next byte of each row above is all of one colour.
    bool hasAhead(bool isBlack) const {
        bool has = true;
        forEachTap([&](auto t) { has &= t == current || uint8_t(windows_[t]) == byteOf(isBlack); });
        return has;
    }

    /// Moves on through bytes of one colour, as those on either side of them are above.
    void pass(bool isBlack) {
        std::ranges::fill(windows_, isBlack ? UINT32_MAX : 0);
        windows_[current] &= ~uint32_t{0xFF};
    }

    /// The context without the pixels of the row being coded, for which it has its lowest bits.
    uint32_t contextAbove(int position) const {
        uint32_t context = 0;
        forEachTap([&](auto t) {
            const bool isAbove = t != current;
            context = context << taps[t].count | (isAbove ? pixelsOf<t>(position) : 0);
        });
        return context;
    }

    uint32_t contextAt(int position) const { return contextAbove(position) | pixelsOf<current>(position); }

    /// The window of the row being coded.
    uint32_t& currentRow() { return windows_[current]; }
    uint32_t operator[](size_t tap) const { return windows_[tap]; }

private:
    static void forEachTap(auto visit) {
        [&]<size_t... t>(std::index_sequence<t...>) { (visit(std::integral_constant<size_t, t>()), ...); }
        (std::make_index_sequence<std::size(taps)>());
    }

    /// The bits of a window that the eight pixels see, and in their own row these themselves.
    static constexpr uint32_t seenPixels(const Tap& tap) {
        const int lowest = firstPixel - 7 - std::max(tap.rightmost, 0), end = firstPixel - tap.rightmost + tap.count;
        return (uint32_t{1} << end) - (uint32_t{1} << lowest);
    }

    template <size_t t>
    uint32_t pixelsOf(int position) const {
        return windows_[t] >> (position - taps[t].rightmost) & ((1 << taps[t].count) - 1);
    }

    template <size_t t>
    uint32_t byteAt(int64_t index) const {
        return taps[t].inReference ? pixelsAt(rows_[t], 8 * index - dx_) : jbig2::byteAt(rows_[t], size_t(index));
    }

    const Bitmap& bitmap_;
    const Bitmap& reference_;
    int64_t dx_, dy_;
    std::span<const uint8_t> rows_[std::size(taps)];
    uint32_t windows_[std::size(taps)];
};

}  // namespace nimbrel::jbig2
