// The file system of rights-managed files. A host registers it; it encrypts what it stores and decrypts what it reads.
#pragma once

#include "support/files/file.h"

namespace nimbrel {

bool isProtectedFileSystem(QUFileSys fileSys);

/// Creates a temporary file for data that come from `fileSys` or go there, or throws. Those of the protected file
/// system are in the clear, so they go to its own place for temporary files and to no other.
TemporaryFile openTemporaryFileFor(QUFileSys fileSys);

}  // namespace nimbrel
