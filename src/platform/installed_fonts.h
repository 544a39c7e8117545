// The fonts that the system knows of.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace nimbrel::platform {

struct InstalledFace {
    std::string path;
    uint32_t faceIndex;
    std::string fullName;  ///< UTF-8; empty when the system knows none.

    auto operator<=>(const InstalledFace&) const = default;
};

/// The TrueType and OpenType faces that fontconfig lists, without the instances of variable fonts, sorted by path.
std::vector<InstalledFace> listInstalledFaces();

}  // namespace nimbrel::platform
