// Bringing the names that a document keeps in its name trees into another: those of destinations and of scripts.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "assembly/insertion.h"

namespace nimbrel {

/// A named destination of the source that the destination has got.
struct MergedName {
    /// As the source has it, which owns the bytes.
    std::string_view name;
    /// Empty when the name is still the same.
    std::string newName;
};
/// In order of the source's names.
using MergedNames = std::vector<MergedName>;

/// Adds the source's named destinations to the destination's. One whose name is taken gets a number behind it.
MergedNames mergeNamedDestinations(Insertion& insertion);

/// Brings the source's document scripts along, unless the destination has any itself.
void bringScripts(Insertion& insertion);

}  // namespace nimbrel
