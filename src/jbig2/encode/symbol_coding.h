// The data of symbol dictionary and text region segments, arithmetically coded (T.88 6.5 and 6.4).
#pragma once

#include "jbig2/encode/symbols.h"

namespace nimbrel::jbig2 {

enum class Dictionary {
    Base,
    Refined,  ///< Refers to the base dictionary, and exports its symbols too.
};

void JB2_Symbol_Dict_Encode(Vector<uint8_t>& data, const SymbolPlan& plan, Dictionary which, uint32_t templateNumber);

/// Appends what follows the region segment information. It sorts the instances.
void JB2_Text_Region_Encoder_Encode(Vector<uint8_t>& data, SymbolPlan& plan);

}  // namespace nimbrel::jbig2
