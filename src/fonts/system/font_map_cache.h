// Keeps the entries of the installed fonts between runs, so that only new and changed font files are read.
//
// The file is a version text and then, for each entry, its numbers, nine strings and two reserved 32-bit values.
// A string is a 16-bit length and that many bytes, of which the last is 0x0F. Numbers are little-endian.
#pragma once

#include <span>
#include <vector>

#include "fonts/system/font_entry.h"

namespace nimbrel {

/// In the user's own cache folder; empty when there is no such folder.
std::string fontMapCachePath();

/// A file that is missing, damaged or of another version gives no entries.
std::vector<YTFSysFontEntry> YTFSysFontCacheRead(const std::string& path);

/// A failure only costs the next run some time, and is not reported.
void YTFSysFontCacheWrite(const std::string& path, std::span<const YTFSysFontEntry> entries);

}  // namespace nimbrel
