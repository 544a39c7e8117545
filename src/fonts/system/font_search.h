// Finds installed fonts by name, by family and by character collection.
#pragma once

#include "fonts/system/font_entry.h"

namespace nimbrel {

enum class SysFontMatch { Exact = 10, Approximate = 11, None = 12 };

struct SysFontSearchFlags {
    /// Admits the CJK fonts that the host added.
    bool includeAdded = false;
    /// Lets a family name stand for the name of one of its faces.
    bool matchFamily = false;
};

struct YTFSysFontRequest {
    std::string name;
    std::optional<std::u16string> wideName;  ///< When set, it is searched for in place of `name`.
    const void* owner = nullptr;             ///< Whose added fonts may be used.

    // For a CJK font that no name finds.
    QUAtom ordering = 0;
    uint32_t pitchAndFamily = 0;
};

struct InstalledFontChoice {
    SysFontPtr entry;  ///< Null when nothing matches.
    SysFontMatch match = SysFontMatch::None;
    bool viaAlias = false;  ///< The font itself is not installed, but this one has the same metrics.
};

/// By name, and else by character collection.
InstalledFontChoice YTFFindSysFont(const YTFSysFontRequest& request);

/// Ignores case, and tries a name that is not ASCII in the CJK code pages and as UTF-8.
SysFontPtr YTFFindSysFontByName(std::string_view name, const void* owner, bool matchFamily = false);
SysFontPtr YTFFindSysFontByUnicodeName(std::u16string_view name, const void* owner, SysFontSearchFlags flags);

/// The key of the font that has the metrics of a font which files count on but few systems have; else empty.
/// "ArialBold" gives "LiberationSansBold".
std::string aliasOf(std::string_view key);

/// The name of the font that has the shapes of the absent one too, for the key of one with its metrics; else empty.
/// "LiberationSansBold" gives "NimbusSans-Bold".
std::string closerLookAlikeOf(std::string_view key);

/// The largest upright font that has a character; null for one of private use, which means something else in each font.
SysFontPtr largestFontWith(char16_t unit);

/// The usual font of a CJK code page, or else the largest of its language; null for any other code page.
SysFontPtr YTFGetCJKFallbackFont(uint32_t codePage);

}  // namespace nimbrel
