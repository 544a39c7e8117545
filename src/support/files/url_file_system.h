// The file system "URL", which reads files from web servers by byte ranges.
#pragma once

#include <nimbrel/files.h>

#include <span>

namespace nimbrel {

/// Returns the file system, which is never freed.
QUFileSys QUURLFileSysNew();

/// Reads from a handle of this file system without moving it. Any number of threads may do so at once.
size_t readUrlAt(QUMDFile handle, uint64_t offset, std::span<uint8_t> out);

/// Another handle of the same bytes, which stays good when the first one closes.
QUMDFile duplicateUrlHandle(QUMDFile handle);

}  // namespace nimbrel
