// The numbers and flags of segments (T.88 7.2 to 7.4) that are both written and read.
#pragma once

#include <cstdint>

namespace nimbrel::jbig2 {

/// A region's type is that of its intermediate form, which other segments refer to, or 2 or 3 more if it is shown.
enum class SegmentType : uint8_t {
    SymbolDictionary = 0,
    IntermediateTextRegion = 4,
    TextRegion = 6,
    PatternDictionary = 16,
    IntermediateHalftoneRegion = 20,
    IntermediateGenericRegion = 36,
    GenericRegion = 38,
    IntermediateRefinementRegion = 40,
    PageInformation = 48,
    EndOfPage = 49,
    EndOfStripe = 50,
    EndOfFile = 51,
    Profiles = 52,
    Tables = 53,
    ColourPalette = 54,
    Extension = 62,
};

/// How pixels are combined with those that they are laid over.
enum class Combination : uint8_t { Or, And, Xor, Xnor, Replace };

/// Which corner of a symbol is placed.
enum class Corner : uint8_t { BottomLeft, TopLeft, BottomRight, TopRight };

// The shifts of fields that are wider than a bit, and the bits of the others.

/// In the flags of a page.
inline constexpr int pageIsBlackBit = 2, pageOperatorShift = 3;

/// In the flags of generic regions, halftones and pattern dictionaries alike.
inline constexpr int bitmapUsesMmrBit = 0, bitmapTemplateShift = 1;

struct GenericRegionFlags {
    explicit GenericRegionFlags(uint8_t bits)
        : isMmr(bits >> bitmapUsesMmrBit & 1),
          templateNumber(bits >> bitmapTemplateShift & 3),
          isTypical(bits >> 3 & 1),
          isExtended(bits >> 4 & 1) {}

    bool isMmr;
    int templateNumber;
    bool isTypical, isExtended;
};

/// In the flags of a symbol dictionary.
inline constexpr int dictionaryRefinesBit = 1, dictionaryTemplateShift = 10;

/// In the flags of a text region.
inline constexpr int textRefinesBit = 1, textStripShift = 2, textCornerShift = 4, textOperatorShift = 7;

}  // namespace nimbrel::jbig2
