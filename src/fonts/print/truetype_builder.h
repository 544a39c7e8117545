// Builds small TrueType files out of single glyphs.
#pragma once

#include <span>
#include <string_view>

#include "support/bytes.h"

namespace nimbrel {

/// A simple glyph in units of 1/1000 em.
struct QDTrueTypeGlyph {
    int16_t xMin = 0, yMin = 0, xMax = 0, yMax = 0;
    uint16_t contourCount = 0, pointCount = 0;
    uint16_t advance = 0;
    uint16_t code = 0;  ///< A Unicode value, or one from 0xF000 to 0xF0FF for a symbol.
    Bytes outline;      ///< As the glyf table holds it; empty without contours.
};

class QDTrueTypeBuilder {
public:
    /// The file starts with a few blank glyphs, of which a large font gets fewer.
    explicit QDTrueTypeBuilder(size_t expectedGlyphs);

    /// The number of the glyph in the file; 0 when that is full.
    uint16_t add(const QDTrueTypeGlyph& glyph);

    /// The whole file.
    Bytes save(std::u16string_view faceName) const;

private:
    struct Entry {
        uint16_t code, glyph;
        auto operator<=>(const Entry&) const = default;
    };

    Bytes headTable() const;
    Bytes hheaTable() const;
    Bytes os2Table(bool symbol, uint16_t lastCode) const;
    Bytes maxpTable() const;

    QDTrueTypeGlyph most_;  ///< The largest of each field over all glyphs; the smallest of xMin and yMin.
    int16_t minRightSideBearing_ = 0;
    uint32_t advanceSum_ = 0;
    std::vector<Entry> entries_;  ///< Of every glyph, in order.
    size_t reservedGlyphs_;
    Bytes glyf_, loca_, hmtx_;
};

}  // namespace nimbrel
