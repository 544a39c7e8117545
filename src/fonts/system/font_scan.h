#pragma once

#include <span>
#include <vector>

#include "fonts/system/font_entry.h"
#include "platform/installed_fonts.h"

namespace nimbrel {

/// The entries of the faces that the system lists and of the font files in a folder, sorted by name and each name
/// once. The cache file, unless its path is empty, spares reading the files that have not changed.
std::vector<YTFSysFontEntry> scanFonts(std::span<const platform::InstalledFace> listed, const std::string& folder,
                                       const std::string& cachePath);

/// The name under which a host sees an entry. A font of the host's own CJK language has its native one.
std::string YTFGetSysFontDisplayName(const YTFSysFontEntry& entry);

}  // namespace nimbrel
