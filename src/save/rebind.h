// Moving a document to the file that it was just saved to.
#pragma once

#include <functional>
#include <span>

#include "save/save_target.h"

namespace nimbrel {

/// Makes the committed `target` the document's file (null: that file was updated in place), has `rebindObjects` read
/// it, and leaves the document unchanged with only `lastingFlags` of its flags. Any failure throws error::AfterSave.
void moveToSavedFile(QDDoc doc, const SaveTarget* target, uint32_t lastingFlags,
                     const std::function<void()>& rebindObjects);

/// For a file in which objects have kept their numbers. All handles stay valid but those of the objects that the file
/// lacks, unless they are among the `retained` numbers, which keep their state.
/// What the save has changed is changed in the loaded objects too.
void rebindSameNumbers(const SaveJob& job, std::span<const uint32_t> retained);

/// For objects that have changed behind the document's back: drops all that was worked out from the former ones, and
/// reads the pages afresh.
void rereadDocument(QDDoc doc);

/// For a file in which `numberMap` gives each object's new number. All handles become stale, so whatever holds one is
/// dropped or brought up to date.
void rebindNewNumbers(QDDoc doc, std::span<const uint32_t> numberMap);

/// To be called before that, while the old file can be read: saves what editable content uses of objects that go.
void detachFromUnnumbered(QDDoc doc, std::span<const uint32_t> numberMap);

}  // namespace nimbrel
