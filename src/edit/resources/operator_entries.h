#pragma once

#include <nimbrel/content_state.h>

#include <optional>

namespace nimbrel {

/// How many lengths the dash pattern of a record has at most.
inline constexpr size_t mostDashLengths = 10;

/// Reads [[lengths] phase], but for the lengths that a record has no room for.
std::optional<QDEDash> readDash(QabObj entry);

/// Takes over the entries of a parameter dictionary that operators set too: the line parameters, the flatness and the
/// rendering intent. Later operators override them.
void takeOperatorEntries(QDEGraphicState& state, QabObj dictionary);

}  // namespace nimbrel
