// The default file system: local files, named by UTF-8 strings.
#pragma once

#include <nimbrel/files.h>

#include <string_view>

#include "support/bytes.h"

namespace nimbrel {

QUFileSys localFileSystem();

/// Chooses where temporary files go (empty: the system's folder) and clears out those that were left there.
void setTemporaryFolder(std::string_view folder);

/// Reads from a handle of this file system without moving it. False on failure.
bool readLocalFileAt(QUMDFile handle, uint64_t offset, std::span<uint8_t> out, size_t& count);

/// Another handle of the same bytes, which stays good when the first one closes; null on failure.
QUMDFile duplicateLocalHandle(QUMDFile handle);

/// Opens `path` and only then closes the handle that it replaces, which stays when the file cannot be opened.
QUErrorCode reopenLocalFile(QUMDFile& handle, QUPathName path, uint16_t mode);

/// Whether `path` leads to the very file that is open. Another program may have moved, removed or replaced that.
bool isLocalHandleOf(QUMDFile handle, QUPathName path);
bool isLocalFileAt(QUFile file, QUPathName path);

}  // namespace nimbrel
