// The three writers. Each commits its output and, unless the save is a copy, moves the document there. If a host has
// changed the document meanwhile, they return false instead, and the target is as it was.
#pragma once

#include "save/save_job.h"

namespace nimbrel {

/// Writes every reachable object under its own number.
bool QDDocWriteFull(const SaveJob& job);

/// Appends the changed objects to the document's file or, with QDSaveIncrementalToPath, to a copy of it.
bool QDDocWriteIncremental(const SaveJob& job);

/// Writes the objects in the order in which a viewer needs them (ISO 32000-1, annex F), under new numbers.
bool QDDocWriteLinearized(const SaveJob& job);

}  // namespace nimbrel
