#pragma once

#include "jbig2/decode/symbol_reader.h"

namespace nimbrel::jbig2 {

/// How a text region places its symbols (T.88 6.4).
struct TextLayout {
    uint32_t instances;
    int stripExponent = 0;
    Corner corner = Corner::TopLeft;
    /// Whether a line runs from top to bottom.
    bool isTransposed = false;
    Combination combination = Combination::Or;
    /// Between two symbols, beside what is coded.
    int spacing = 0;
    bool refines = false;
};

/// Lays the symbols over a bitmap. `refinement` is needed only if the layout refines.
void drawText(SymbolReader& reader, const TextLayout& layout, std::span<const Bitmap* const> symbols,
              RefinementDecoder* refinement, Bitmap& target);

/// The symbol of the next number.
const Bitmap& readSymbol(SymbolReader& reader, std::span<const Bitmap* const> symbols);

}  // namespace nimbrel::jbig2
