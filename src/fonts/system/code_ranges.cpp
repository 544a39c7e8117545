/*
 * Builds a fixed list of code ranges for each of three East Asian languages, and ASCII alone for
 * any other value. A RangeList starts with ASCII, grows through chained add and addRows calls, and
 * gives its vector away in take, which therefore comes last in the chain. Double-byte codes hold
 * the lead byte in the upper eight bits and the trail byte in the lower.
 */
#include "fonts/system/code_ranges.h"

#include "fonts/system/languages.h"

namespace nimbrel {
namespace {

/// For each lead byte, the trail bytes 40 to 7E and those of `upper`.
struct Rows {
    uint8_t firstLead, lastLead;
    CodeRange upper;
};

class RangeList {
public:
    RangeList& add(std::initializer_list<CodeRange> more) {
        ranges_.insert(ranges_.end(), more);
        return *this;
    }

    RangeList& addRows(Rows rows) {
        // Both ends are included, and each lead byte adds two ranges. Rows {0xA1, 0xA2, {0xA1,
        // 0xFE}} become A140 to A17E, A1A1 to A1FE, A240 to A27E and A2A1 to A2FE.
        for (uint32_t lead = rows.firstLead; lead <= rows.lastLead; ++lead) {
            const auto code = [&](uint16_t trail) { return uint16_t(lead << 8 | trail); };
            add({{code(0x40), code(0x7E)}, {code(rows.upper.first), code(rows.upper.last)}});
        }
        return *this;
    }

    // Moves the vector out, which leaves the list empty, without even its ASCII range.
    std::vector<CodeRange> take() { return std::move(ranges_); }

private:
    std::vector<CodeRange> ranges_ = {{0x20, 0x7E}};
};

// clang-format off
std::vector<CodeRange> japaneseRanges() {
    return RangeList()
        .add({{0xA0, 0xDF}, {0x8140, 0x817E}, {0x81F0, 0x81F7}, {0x824F, 0x8258}, {0x8260, 0x8279}, {0x8281, 0x829A},
              {0x829F, 0x82F1}, {0x8340, 0x837E}, {0x8380, 0x8396}})
        .take();
}

std::vector<CodeRange> traditionalChineseRanges() {
    return RangeList()
        .addRows({0xA1, 0xA2, {0xA1, 0xFE}})
        .add({{0xA340, 0xA37E}, {0xA3A1, 0xA3BB}, {0xA3BD, 0xA3BF}})
        .addRows({0xA4, 0xC7, {0xA1, 0xFE}})
        .addRows({0xC8, 0xC8, {0xA1, 0xD3}})
        .addRows({0xC9, 0xF8, {0xA1, 0xFE}})
        .addRows({0xF9, 0xF9, {0xA1, 0xD5}})
        .take();
}

std::vector<CodeRange> simplifiedChineseRanges() {
    return RangeList()
        .addRows({0x81, 0xA0, {0x80, 0xFE}})
        .add({{0xA1A1, 0xA1FE}, {0xA2A1, 0xA2AA}, {0xA2B1, 0xA2E2}, {0xA2E5, 0xA2EE}, {0xA2F1, 0xA2FC},
              {0xA3A1, 0xA3FE}, {0xA4A1, 0xA4F3}, {0xA5A1, 0xA5F6}, {0xA6A1, 0xA6B8}, {0xA6C1, 0xA6F5},
              {0xA7A1, 0xA7C1}, {0xA7D1, 0xA7F1}, {0xA840, 0xA87E}, {0xA880, 0xA895}, {0xA8A1, 0xA8C0},
              {0xA8C5, 0xA8EA}, {0xA940, 0xA957}, {0xA959, 0xA95A}, {0xA95C, 0xA95C}, {0xA960, 0xA97E},
              {0xA980, 0xA996}, {0xA9A4, 0xA9EF}})
        .addRows({0xAA, 0xAA, {0x80, 0xFE}})
        .addRows({0xAB, 0xAB, {0x80, 0xC0}})
        .addRows({0xAC, 0xAF, {0x80, 0xA0}})
        .addRows({0xB0, 0xD6, {0x80, 0xFE}})
        .addRows({0xD7, 0xD7, {0x80, 0xF9}})
        .addRows({0xD8, 0xF7, {0x80, 0xFE}})
        .addRows({0xF8, 0xFE, {0x80, 0xA0}})
        .take();
}
// clang-format on

}  // namespace

std::vector<CodeRange> commonCodeRanges(uint32_t wanted) {
    switch (wanted) {
        case language::Japanese: return japaneseRanges();
        case language::TraditionalChinese: return traditionalChineseRanges();
        case language::SimplifiedChinese: return simplifiedChineseRanges();
        // Any other language, Korean included, gets only the initial range 0x20 to 0x7E.
        default: return RangeList().take();
    }
}

}  // namespace nimbrel
