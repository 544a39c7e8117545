// The file system "URL", which reads files from web servers by byte ranges.
#pragma once

namespace nimbrel {

/// Registers the file system and makes it the one that prefetches. It is forgotten with all others at shut-down.
void registerUrlFileSystem();

}  // namespace nimbrel
