// The file system "URL", which reads files from web servers by byte ranges.
#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

/// Returns the file system, which is never freed, and makes it the one that prefetches.
QUFileSys QUURLFileSysNew();

}  // namespace nimbrel
