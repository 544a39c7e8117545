// Joining the runs of a text.
#pragma once

#include "edit/text/text.h"

namespace nimbrel {

/// Joins each run that could be part of the one before it: it looks the same and starts where that one ends. Goes
/// through the runs from `first` up to `end`.
void QDETextMergeRuns(QDETextRec& text, size_t first = 0, size_t end = SIZE_MAX);

}  // namespace nimbrel
