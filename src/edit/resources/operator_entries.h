#pragma once

#include <optional>

#include "edit/graphics_state.h"

namespace nimbrel {

/// How many lengths the dash pattern of a record has at most.
inline constexpr size_t mostDashLengths = 10;

/// Reads [[lengths] phase], but for the lengths that a record has no room for.
std::optional<Dash> readDash(QabObj entry);

/// Takes over the entries of a parameter dictionary that operators set too: the line parameters, the flatness and the
/// rendering intent. Later operators override them.
void takeOperatorEntries(GState& state, QabObj dictionary);

}  // namespace nimbrel
