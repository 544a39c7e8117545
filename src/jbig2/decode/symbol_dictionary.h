#pragma once

#include <deque>

#include "jbig2/decode/symbol_reader.h"

namespace nimbrel::jbig2 {

struct SymbolDictionary {
    explicit SymbolDictionary(Memory memory) : made(memory), exported(memory) {}

    /// The dictionary's own symbols.
    std::pmr::deque<Bitmap> made;
    /// What those see that refer to it: its own symbols, and any that it passes on.
    Vector<const Bitmap*> exported;
    /// What its coders have learnt, if others may go on from there.
    std::optional<GenericDecoder> generic;
    std::optional<RefinementDecoder> refinement;
};

/// Decodes the data of a segment (T.88 7.4.2), which can use symbols and go on from another dictionary. When it fails,
/// the dictionary has the symbols before the damage, and empty ones for the others.
void decodeSymbolDictionary(CodedData data, std::span<const Bitmap* const> symbols, const SymbolDictionary* previous,
                            TableChoice& tables, SymbolDictionary& dictionary);

}  // namespace nimbrel::jbig2
