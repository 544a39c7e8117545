// The three writers. Each commits its output and, unless the save is a copy, moves the document there.
#pragma once

#include "save/save_job.h"

namespace nimbrel {

/// Writes every reachable object under its own number.
void QDDocWriteFull(const SaveJob& job);

/// Appends the changed objects to the document's file or, with QDSaveIncrementalToPath, to a copy of it.
void QDDocWriteIncremental(const SaveJob& job);

/// Writes the objects in the order in which a viewer needs them (ISO 32000-1, annex F), under new numbers.
void QDDocWriteLinearized(const SaveJob& job);

}  // namespace nimbrel
