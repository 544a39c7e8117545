#pragma once

#include "content/interpreter/machine.h"

namespace nimbrel {

/// Lays out strings and adjustments in the current font, records them as one text element and moves the text
/// position behind them. Fails for an operand that is neither a string nor a number.
void QDDisplayListRecordShowText(QDContentMachine& machine, std::span<const Operand> pieces);

}  // namespace nimbrel
