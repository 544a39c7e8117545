// Joining the runs of a text.
#pragma once

#include "edit/text/text.h"

namespace nimbrel {

/// Joins each run that could be part of the one before it: it looks the same and starts where that one ends.
void QDETextMergeRuns(QDETextRec& text);

}  // namespace nimbrel
