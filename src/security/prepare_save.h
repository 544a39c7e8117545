// Turning the security that was chosen for the next save into an Encrypt dictionary and a key.
#pragma once

#include "objects/document.h"

namespace nimbrel {

/// Sets the document's `newEncryptDict` and its key for writing, or neither for a file in the clear. The dictionary is
/// a new indirect one, also after a failure, unless the document has no key and so keeps its own. The first part of the
/// file identifier must be in place. `version` is raised as far as the cipher needs; the Standard handler leaves one
/// alone that the caller has `requested`.
void QDDocSecurityPrepareSave(QDDoc doc, PdfVersion& version, std::optional<PdfVersion> requested);

/// Throws if what an update appends to an encrypted file would be in the clear, because no cipher fits its filters.
void requireCiphersForUpdate(QDDoc doc);

/// Whether the document's attachments are encrypted and it was opened without their key.
bool hasLockedEmbeddedFiles(QDDoc doc);

/// Whether that goes for any stream, such as one that names a crypt filter itself.
bool hasLockedStreams(QDDoc doc);

}  // namespace nimbrel
