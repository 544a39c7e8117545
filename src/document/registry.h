// The process-wide list of open documents.
#pragma once

#include <nimbrel/types.h>

#include <string_view>
#include <vector>

#include "support/files/file.h"

namespace nimbrel {

/// Fails when 128 documents are open.
void QDDocRegistryAdd(QDDoc doc);
void QDDocRegistryRemove(QDDoc doc);

/// Whether the pointer is an open document.
bool QDDocIsRegistered(QDDoc doc);

/// The shareable document of the same file, with a new reference; null when there is none. A document that reads a
/// host's own file is shared only over that very file.
QDDoc QDDocRegistryFind(std::string_view diPath, QUFile file);

/// Lets no later open of the same file find the document.
void stopSharing(QDDoc doc);

// Other threads look at every document's file when they open one, so these have a lock.

/// Makes `file` the one that an open document reads and owns. Returns whether it owned the old one, which stays open.
bool changeFile(QDDoc doc, FilePtr file);

/// Makes the document the owner of the file, unless it is one that was already open over another.
void handOverFile(QDDoc doc, FilePtr file);

/// Drops a reference of an open document. True, only once, when that was the last: the caller then closes it.
bool dropReference(QDDoc doc);

std::vector<QDDoc> openDocuments();

}  // namespace nimbrel
