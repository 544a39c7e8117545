// What an insertion carries over besides pages.
#pragma once

#include "assembly/insertion.h"

namespace nimbrel {

/// Appends the source's article threads to the destination's.
void QDDocMergeThreads(Insertion& insertion);

/// Gives the links of all copies their places in the destination. Links to what was not carried over are dropped.
void closeLinks(Insertion& insertion);

/// Completes the destination's information with the source's.
void mergeInfo(const Insertion& insertion);

}  // namespace nimbrel
