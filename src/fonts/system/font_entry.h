// What is known of one installed face. Metrics are in 1/1000 em.
#pragma once

#include <nimbrel/geometry.h>

#include <bitset>
#include <memory>
#include <optional>
#include <string>

#include "fonts/font_table.h"

namespace nimbrel {

/// The two halves of a Windows pitch-and-family byte.
namespace fontPitch {
inline constexpr uint32_t Fixed = 1, Variable = 2, Mask = 0x0F;
}
namespace fontFamily {
inline constexpr uint32_t Unknown = 0, Roman = 0x10, Swiss = 0x20, Modern = 0x30, Script = 0x40, Mask = 0xF0;
}

/// The weight classes of the OS/2 table.
namespace fontWeight {
inline constexpr uint32_t Thin = 100, Regular = 400, SemiBold = 600;
}

inline constexpr uint32_t symbolCharset = 2;

/// The numbers of an entry, laid out as the cache file stores them.
struct SysFontNumbers {
    uint32_t magic = 0x00FF00FF;
    uint32_t language = 0;
    uint32_t reserved1 = 0;
    int32_t ascent = 0;
    int32_t descent = 0;
    uint32_t reserved2 = 0;
    int32_t averageWidth = 0;
    uint32_t reserved3 = 0;
    uint32_t charset = 0;
    uint32_t weight = 0;
    uint32_t flags = 0;  ///< Those of a font descriptor.
    uint32_t pitchAndFamily = 0;
    QUFixedRect boundingBox{};
    int32_t italicAngle = 0;
    int32_t xHeight = 0;
    int32_t capHeight = 0;
    uint32_t stemWidth = 0;
    uint32_t embeddingAllowed = 0;
    uint32_t reserved4 = 0;
    uint32_t faceIndex = 0;
    uint32_t glyphCount = 0;
    uint32_t hasCFF = 0;
    /// When the file was last written, in tenths of a microsecond since 1601, and its size.
    struct Stamp {
        uint32_t timeLow = 0, timeHigh = 0, size = 0;
        bool operator==(const Stamp&) const = default;
    } stamp;
    uint32_t fixedPitch = 0;
    QUFixed lineAscent = 0;
    QUFixed lineDescent = 0;
    QUFixed lineGap = 0;
    uint32_t standardCJK = 0;
    uint32_t spaceHasOutline = 0;
};
static_assert(sizeof(SysFontNumbers) == 136);

enum class SysFontKind { Installed, OfDocument, OfHost };

struct SysFontCharacters;

}  // namespace nimbrel

/// Names are in the host's code page unless said otherwise.
struct YTFSysFontEntry : nimbrel::SysFontNumbers {
    std::string path;
    std::string displayName;  ///< As the system lists it, or else the face's own.
    std::string baseName;     ///< The same without a trailing " Regular".
    std::string keyName;      ///< The same without spaces.
    std::string styledName;   ///< As a PDF file spells it: "Arial,Bold".
    std::string fullName;     ///< English, without spaces.
    std::string familyKey;    ///< English, without spaces.
    std::string postScriptName;
    std::string unicodeFullName;  ///< In the face's own language, as big-endian UTF-16.

    bool registryListed = false;  ///< The system lists it, as opposed to a folder holding it.
    nimbrel::SysFontKind kind = nimbrel::SysFontKind::Installed;
    const void* owner = nullptr;  ///< Of a font that was added at run time.

    /// The UTF-16 units that it maps, found on first use under the table's lock.
    mutable std::shared_ptr<const std::bitset<nimbrel::codeCount16>> coverage;
    /// Their glyphs and widths, likewise.
    mutable std::shared_ptr<const nimbrel::SysFontCharacters> characters;
};

namespace nimbrel {

using SysFontPtr = std::shared_ptr<const YTFSysFontEntry>;

/// Reads one face of a file, but for the stamp. An empty `displayName` takes the face's own. nullopt for a face
/// that cannot be read or lacks a Windows name that is needed.
std::optional<YTFSysFontEntry> YTFSysFontReadEntry(std::string_view displayName, uint32_t faceIndex,
                                                   const std::string& path);

}  // namespace nimbrel
