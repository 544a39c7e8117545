// What the links of copied objects lead to in their new document.
#pragma once

#include "assembly/insertion.h"
#include "assembly/named_destinations.h"

namespace nimbrel {

/// Gives the links of all copies their places in the destination. `names` are those that were merged; other names give
/// way to what they stand for, if the source knows that. Links to what was not carried over are dropped.
void closeLinks(Insertion& insertion, const MergedNames& names);

/// Does so early for those of the links from index `first` on that lead to a copied annotation.
void closeAnnotationLinks(Insertion& insertion, size_t first);

}  // namespace nimbrel
