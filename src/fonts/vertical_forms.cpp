/*
 * Looks up vertical glyph forms in a GSUB or a morx table. For GSUB, the wanted features lead to
 * lookups and these to single substitution subtables, each of which joins a coverage table to a
 * constant or an array. The resulting list serves both the collection of all pairs and the query
 * for one glyph. For morx, the chains and their subtables are walked by their stated lengths until
 * one subtable fits, and its array alone gives the pairs.
 */
#include "fonts/vertical_forms.h"

#include <optional>
#include <unordered_set>

namespace nimbrel {
namespace {

/// Tables may point many times at the same data, so their size does not bound the work that they ask for.
constexpr size_t stepLimit = 1 << 20;

/// A coverage table: a list of glyphs (format 1) or of glyph ranges (format 2), in order.
class Coverage {
public:
    struct Range {
        uint16_t first, last, firstIndex;
    };

    explicit Coverage(FontTable table) : table_(table), format_(table.u16(0)) {}

    // An unknown format counts as empty, so neither a search nor a walk finds anything in it.
    size_t size() const { return format_ == 1 || format_ == 2 ? table_.fitting(table_.u16(2), 4, recordSize()) : 0; }

    Range range(size_t i) const {
        const FontTable record = table_.part(4 + i * recordSize());
        return format_ == 1 ? Range{record.u16(0), record.u16(0), uint16_t(i)}
                            : Range{record.u16(0), record.u16(2), record.u16(4)};
    }

    std::optional<size_t> indexOf(uint16_t glyph) const {
        // The first range that ends at or after the glyph is the only one that can hold it. With
        // ranges 10 to 19 (index 0) and 30 to 39 (index 10), glyph 32 gets 12, while 25 lands on
        // the second range and fails the test of its start.
        const size_t found = firstIndexWhere(size(), [&](size_t i) { return range(i).last >= glyph; });
        if (found == size() || glyph < range(found).first) return std::nullopt;
        return range(found).firstIndex + (glyph - range(found).first);
    }

private:
    size_t recordSize() const { return format_ == 1 ? 2 : 6; }

    FontTable table_;
    uint16_t format_;
};

/// A single substitution: by a constant (format 1) or by an array (format 2).
struct SingleSubst {
    FontTable table;

    Coverage coverage() const { return Coverage(table.part(table.u16(2))); }

    /// 0 when there is none.
    uint16_t substitute(uint16_t glyph, size_t coverageIndex) const {
        // The sum wraps at 16 bits, which lets the constant act as a negative one: 10 + 0xFFFF
        // gives 9. The coverage index plays no part here, so callers must have checked that the
        // glyph is covered.
        if (table.u16(0) == 1) return uint16_t(glyph + table.u16(4));
        return table.u16(0) == 2 && coverageIndex < table.u16(4) ? table.u16(6 + 2 * coverageIndex) : 0;
    }
};

/// The single substitutions of the named features, in the order of the feature list.
std::vector<SingleSubst> substitutionsOf(FontTable gsub, std::initializer_list<std::string_view> tags) {
    constexpr uint16_t singleSubstitution = 1;
    constexpr size_t featureListOffset = 6, lookupListOffset = 8, featureRecordSize = 6, tagSize = 4;
    const FontTable features = gsub.part(gsub.u16(featureListOffset));
    const FontTable lookups = gsub.part(gsub.u16(lookupListOffset));
    std::vector<SingleSubst> subtables;
    std::unordered_set<uint16_t> seenLookups;
    // One count for both loops below, so it limits the total work and not that of each feature.
    size_t steps = 0;
    for (size_t f = 0; f < features.fitting(features.u16(0), 2, featureRecordSize); ++f) {
        const FontTable record = features.part(2 + featureRecordSize * f);
        if (!std::ranges::count(tags, record.tag(0))) continue;
        const FontTable feature = features.part(record.u16(tagSize));
        for (size_t i = 0; i < feature.u16(2) && ++steps < stepLimit; ++i) {
            const size_t index = feature.u16(4 + 2 * i);
            const uint16_t offset = lookups.u16(2 + 2 * index);
            const FontTable lookup = lookups.part(offset);
            // Features often share a lookup, so each offset is taken once. The insertion comes
            // last in the test so that only usable lookups are remembered.
            if (index >= lookups.u16(0) || lookup.u16(0) != singleSubstitution || !seenLookups.insert(offset).second)
                continue;
            for (size_t s = 0; s < lookup.u16(4) && ++steps < stepLimit; ++s)
                subtables.push_back({lookup.part(lookup.u16(6 + 2 * s))});
        }
    }
    return subtables;
}

uint16_t QDOTSingleSubstGlyph(const SingleSubst& subtable, uint16_t glyph) {
    const auto index = subtable.coverage().indexOf(glyph);
    return index ? subtable.substitute(glyph, *index) : 0;
}

// The caller passes the same `steps` for all subtables, which makes the limit hold for them
// together.
void QDOTSingleSubstCollect(const SingleSubst& subtable, GlyphPairs& pairs, size_t& steps) {
    const Coverage coverage = subtable.coverage();
    for (size_t i = 0; i < coverage.size() && ++steps < stepLimit; ++i) {
        const auto [first, last, firstIndex] = coverage.range(i);
        // The counter is wider than a glyph number because a 16-bit one could never pass a `last`
        // of 0xFFFF. A range once begun is finished, and the limit is tested before the next.
        for (size_t glyph = first; glyph <= last; ++glyph, ++steps)
            if (const uint16_t form = subtable.substitute(uint16_t(glyph), firstIndex + (glyph - first)))
                pairs.emplace(glyph, form);
    }
}

// The array holds one form for each glyph from `first` on, and glyphs that map to themselves are
// left out. With first = 100, item 3 pairs glyph 103 with its value, unless that is 103 too.
GlyphPairs pairsOfTrimmedArray(FontTable lookup) {
    GlyphPairs pairs;
    const uint16_t first = lookup.u16(2);
    for (size_t i = 0; i < lookup.fitting(lookup.u16(4), 6, 2); ++i)
        if (const uint16_t form = lookup.u16(6 + 2 * i); form != first + i) pairs.emplace(first + i, form);
    return pairs;
}

}  // namespace

GlyphPairs QDOTCollectVerticalPairs(FontTable gsub) {
    GlyphPairs pairs;
    size_t steps = 0;
    for (const SingleSubst& subtable : substitutionsOf(gsub, {"vert", "vrt2", "vkna"}))
        QDOTSingleSubstCollect(subtable, pairs, steps);
    return pairs;
}

uint16_t QDOTVerticalGlyph(FontTable gsub, uint16_t glyph) {
    // Glyph 0 is returned at once, since 0 also means that there is no substitution.
    if (glyph == 0) return 0;
    for (const SingleSubst& subtable : substitutionsOf(gsub, {"vert", "vrt2"}))
        if (const uint16_t form = QDOTSingleSubstGlyph(subtable, glyph)) return form;
    return glyph;
}

GlyphPairs QDMorxReadVerticalPairs(FontTable morx) {
    constexpr uint32_t version2 = 0x00020000, nonContextual = 4, verticalOnly = 8, trimmedArray = 8;
    constexpr size_t chainHeader = 16, featureSize = 12, subtableHeader = 12;
    if (morx.u32(0) != version2) return {};
    FontTable rest = morx.part(8);
    for (uint32_t c = 0; c < morx.u32(4) && rest.u32(4) >= chainHeader; ++c) {
        const FontTable chain = rest.part(0, rest.u32(4));
        // The subtables follow the chain's feature records: with three of them, the first is at 16
        // + 3 * 12 = 52.
        FontTable subtable = chain.part(chainHeader + featureSize * chain.u32(8));
        for (uint32_t s = 0; s < chain.u32(12) && subtable.u32(0) >= subtableHeader; ++s) {
            // The type is in the lowest byte and the direction in the top four bits: 0x80000004
            // gives type 4 and direction 8.
            const uint32_t coverage = subtable.u32(4), type = coverage & 0xFF, direction = coverage >> 28;
            const FontTable lookup = subtable.part(subtableHeader);
            if (type == nonContextual && direction == verticalOnly && lookup.u16(0) == trimmedArray)
                return pairsOfTrimmedArray(lookup);
            // The loop has checked that the length is at least that of a header, so each step
            // leads forwards.
            subtable = subtable.part(subtable.u32(0));
        }
        rest = rest.part(chain.size());
    }
    return {};
}

}  // namespace nimbrel
