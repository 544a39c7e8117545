#pragma once

#include <nimbrel/content_state.h>

namespace nimbrel {

/// How many lengths a dash pattern has at most.
inline constexpr int32_t mostDashLengths = 10;

/// Takes over the entries of a parameter dictionary that operators set too: the line parameters, the flatness and the
/// rendering intent. Later operators override them.
void takeOperatorEntries(QDEGraphicState& state, QabObj dictionary);

}  // namespace nimbrel
