// What the arithmetic coder and decoder have in common: the states of contexts (T.88 Annex E), and the form of coded
// integers (Annex A).
#pragma once

#include <array>
#include <cstdint>

namespace nimbrel::jbig2 {

/// What one context has learnt: twice its row in Table E.1, plus its more probable symbol. It starts at 0.
using MQState = uint8_t;

struct MQTransition {
    uint16_t qe;
    MQState afterMore, afterLess;
};

/// By state.
inline constexpr auto mqTransitions = [] {
    struct Estimate {
        uint16_t qe;
        uint8_t nextIfMore, nextIfLess, exchange;
    };
    // Table E.1.
    constexpr Estimate estimates[47] = {
        {0x5601, 1, 1, 1},   {0x3401, 2, 6, 0},   {0x1801, 3, 9, 0},   {0x0AC1, 4, 12, 0},  {0x0521, 5, 29, 0},
        {0x0221, 38, 33, 0}, {0x5601, 7, 6, 1},   {0x5401, 8, 14, 0},  {0x4801, 9, 14, 0},  {0x3801, 10, 14, 0},
        {0x3001, 11, 17, 0}, {0x2401, 12, 18, 0}, {0x1C01, 13, 20, 0}, {0x1601, 29, 21, 0}, {0x5601, 15, 14, 1},
        {0x5401, 16, 14, 0}, {0x5101, 17, 15, 0}, {0x4801, 18, 16, 0}, {0x3801, 19, 17, 0}, {0x3401, 20, 18, 0},
        {0x3001, 21, 19, 0}, {0x2801, 22, 19, 0}, {0x2401, 23, 20, 0}, {0x2201, 24, 21, 0}, {0x1C01, 25, 22, 0},
        {0x1801, 26, 23, 0}, {0x1601, 27, 24, 0}, {0x1401, 28, 25, 0}, {0x1201, 29, 26, 0}, {0x1101, 30, 27, 0},
        {0x0AC1, 31, 28, 0}, {0x09C1, 32, 29, 0}, {0x08A1, 33, 30, 0}, {0x0521, 34, 31, 0}, {0x0441, 35, 32, 0},
        {0x02A1, 36, 33, 0}, {0x0221, 37, 34, 0}, {0x0141, 38, 35, 0}, {0x0111, 39, 36, 0}, {0x0085, 40, 37, 0},
        {0x0049, 41, 38, 0}, {0x0025, 42, 39, 0}, {0x0015, 43, 40, 0}, {0x0009, 44, 41, 0}, {0x0005, 45, 42, 0},
        {0x0001, 45, 43, 0}, {0x5601, 46, 46, 0}};

    std::array<MQTransition, 94> table{};
    for (unsigned state = 0; state < table.size(); ++state) {
        const Estimate& row = estimates[state / 2];
        const unsigned more = state & 1;
        table[state] = {row.qe, MQState(2 * row.nextIfMore + more),
                        MQState(2 * row.nextIfLess + (more ^ row.exchange))};
    }
    return table;
}();

/// The contexts of one integer field, such as IADH. Each is known by the bits that came before, after a leading 1.
using IntegerContexts = std::array<MQState, 512>;

constexpr unsigned nextIntegerContext(unsigned context, bool bit) {
    return context < 256 ? context << 1 | bit : ((context << 1 | bit) & 511) | 256;
}

/// Table A.1: each range follows the one before, and has one more leading 1 in its prefix.
inline constexpr int integerRangeBits[] = {2, 4, 6, 8, 12, 32};

}  // namespace nimbrel::jbig2
