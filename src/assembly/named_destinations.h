// Bringing the names that a document keeps in its name trees into another: those of destinations and of scripts.
#pragma once

#include <string>
#include <unordered_map>

#include "assembly/insertion.h"

namespace nimbrel {

/// By the name of a destination in the source, the one that it has got in the destination.
using DestinationNames = std::unordered_map<std::string, std::string>;

/// Adds the source's named destinations to the destination's. One whose name is taken gets a number behind it.
DestinationNames mergeNamedDestinations(Insertion& insertion);

/// Brings the source's document scripts along, unless the destination has any itself.
void bringScripts(Insertion& insertion);

/// Gives the links of all copies their places in the destination. `names` are those that were merged; other names give
/// way to what they stand for. Links to what was not carried over are dropped.
void closeLinks(Insertion& insertion, const DestinationNames& names);

}  // namespace nimbrel
