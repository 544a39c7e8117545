// What an insertion carries over besides pages.
#pragma once

#include "assembly/insertion.h"

namespace nimbrel {

/// Appends the source's article threads to the destination's.
void QDDocMergeThreads(Insertion& insertion);

/// Completes the destination's information with the source's.
void mergeInfo(const Insertion& insertion);

}  // namespace nimbrel
