// The logical structure of inserted pages.
#pragma once

#include "assembly/insertion.h"

namespace nimbrel {

/// Adds the elements that describe inserted pages to the destination's structure tree, with their roles and classes.
/// Everything that was copied until now gets its place in the destination's parent tree.
void QDDocMergeStructTree(Insertion& insertion);

}  // namespace nimbrel
