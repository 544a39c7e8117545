/*
 * Collects the installed fonts from the system's list and from one folder, reusing cached entries
 * where it can. scanFonts loads the cache into a FontScan, adds the listed faces, then the
 * folder's files, writes the cache if a file had to be read, and finally sorts and removes
 * duplicates. Each face passes through addFace, which compares the file's stamp with the cached
 * one and parses the file only when they differ or the name does.
 */
#include "fonts/system/font_scan.h"

#include <map>
#include <unordered_set>

#include "fonts/system/font_map_cache.h"
#include "fonts/system/languages.h"
#include "fonts/system/style_names.h"
#include "platform/files.h"
#include "support/ascii.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

using Stamp = SysFontNumbers::Stamp;

constexpr uint32_t mostFacesOfCollection = 100;

/// nullopt for a file that is missing or empty.
std::optional<Stamp> stampOf(const std::string& path) {
    constexpr uint64_t secondsFrom1601To1970 = 11644473600, ticksPerSecond = 10'000'000;
    const auto info = platform::itemInfo(path.c_str());
    if (!info || !info->isRegular || info->size == 0) return std::nullopt;
    // A file without a known time gets the same fixed one on each run, so only its size can then
    // show a change.
    const platform::FileTime time = info->modified.value_or(platform::FileTime{});
    // Ticks of 100 nanoseconds, counted from 1601: the start of 1970 gives 116444736000000000. The
    // value needs 64 bits and is stored as two halves.
    const uint64_t ticks = (time.seconds + secondsFrom1601To1970) * ticksPerSecond + time.nanoseconds / 100;
    return Stamp{uint32_t(ticks), uint32_t(ticks >> 32), uint32_t(info->size)};
}

class FontScan {
public:
    explicit FontScan(std::vector<YTFSysFontEntry> cached) {
        for (YTFSysFontEntry& entry : cached) {
            // Copies the path before the next line moves the entry away. If two cached entries
            // share a path and index, emplace keeps the first.
            Place place(entry.path, entry.faceIndex);
            cached_.emplace(std::move(place), std::move(entry));
        }
    }

    void YTFSysFontAddRegistryFont(const platform::InstalledFace& face) {
        const std::string name = withoutRegular(toCodePage(QUGetACP(), fromUtf8(face.fullName)));
        const auto stamp = stampOf(face.path);
        // A name with a "?" has lost characters, so an empty one is passed and the face's own
        // names are used instead.
        if (!stamp || !addFace(face.path, face.faceIndex, *stamp, contains(name, "?") ? "" : name)) return;
        // The face just added is the last entry, which holds only because addFace succeeded. The
        // cache file does not keep this flag, so it is set again on each run.
        entries.back().registryListed = true;
        entries.back().standardCJK = YTFIsStandardCJKName(name);
    }

    void YTFSysFontScanFolder(const std::string& folder) {
        const std::vector<std::string> names = platform::namesIn(folder);
        // The names are put straight after the folder, so the folder must end with a separator.
        // All .ttf files are added before the .ttc and .otf files.
        for (const std::string_view extension : {".ttf", ".ttc", ".otf"})
            for (const std::string& name : names)
                if (lowerAscii(name).ends_with(extension)) YTFSysFontAddFile(folder + name, extension == ".ttc");
    }

    std::vector<YTFSysFontEntry> entries;
    bool changed = false;  ///< A font file had to be read.

private:
    using Place = std::pair<std::string, uint32_t>;

    void YTFSysFontAddFile(const std::string& path, bool collection) {
        const auto stamp = stampOf(path);
        const uint32_t mostFaces = collection ? mostFacesOfCollection : 1;
        // The first index that cannot be added ends the loop, which is how the end of a collection
        // is found: with three readable faces, indices 0 to 2 succeed and 3 fails. A missing or
        // empty file has no stamp and adds nothing.
        for (uint32_t index = 0; stamp && index < mostFaces && addFace(path, index, *stamp, "");) ++index;
    }

    bool addFace(const std::string& path, uint32_t faceIndex, Stamp stamp, const std::string& name) {
        const auto known = cached_.find({path, faceIndex});
        // An empty name accepts the cached entry whatever it is called; a given one must match,
        // since the other names are derived from it.
        if (known != cached_.end() && known->second.stamp == stamp &&
            (name.empty() || name == known->second.displayName)) {
            // Copied, not moved, because the same face may be both listed by the system and found
            // in the folder.
            entries.push_back(known->second);
            return true;
        }
        auto entry = YTFSysFontReadEntry(name, faceIndex, path);
        if (!entry) return false;
        entry->stamp = stamp;
        entries.push_back(std::move(*entry));
        // Set only after a successful read, so a file that fails on each run does not cause the
        // cache to be rewritten each time.
        return changed = true;
    }

    std::map<Place, YTFSysFontEntry> cached_;
};

/// By name, ignoring case, with a folder's copy before the system's. Of faces that share a name the first stays.
std::vector<YTFSysFontEntry> sortedWithoutDuplicates(std::vector<YTFSysFontEntry> entries) {
    // false sorts before true, so the folder's copy comes first among equal names; entries with
    // fully equal keys keep their order of arrival. The pointers stay valid because the vector is
    // not resized meanwhile.
    std::multimap<std::pair<std::string, bool>, YTFSysFontEntry*> ordered;
    for (YTFSysFontEntry& entry : entries)
        ordered.emplace(std::pair(lowerAscii(YTFGetSysFontDisplayName(entry)), entry.registryListed), &entry);

    std::unordered_set<std::string> places, styledNames, displayNames;
    std::vector<YTFSysFontEntry> kept;
    for (const auto& [key, entry] : ordered) {
        // The tests run from left to right and stop at the first repeat, so an entry refused for
        // its place does not reserve its names against others.
        if (places.insert(std::to_string(entry->faceIndex) + ":" + entry->path).second &&
            styledNames.insert(entry->styledName).second && displayNames.insert(entry->displayName).second)
            kept.push_back(std::move(*entry));
    }
    return kept;
}

}  // namespace

std::vector<YTFSysFontEntry> scanFonts(std::span<const platform::InstalledFace> listed, const std::string& folder,
                                       const std::string& cachePath) {
    FontScan scan(YTFSysFontCacheRead(cachePath));
    for (const platform::InstalledFace& face : listed) scan.YTFSysFontAddRegistryFont(face);
    scan.YTFSysFontScanFolder(folder);
    // Written before duplicates are dropped and entries moved away. The dropped faces thus stay in
    // the cache and need not be parsed in the next run.
    if (scan.changed) YTFSysFontCacheWrite(cachePath, scan.entries);
    return sortedWithoutDuplicates(std::move(scan.entries));
}

std::string YTFGetSysFontDisplayName(const YTFSysFontEntry& entry) {
    const uint32_t hostLanguage = languageOfCodePage(QUGetACP());
    const bool native =
        hostLanguage != language::English && (entry.language == hostLanguage || contains(entry.displayName, "?"));
    // The native name is stored as big-endian UTF-16 and converted here. YTFFindSysFontByKeyName
    // turns a '.' in a key back into '?'.
    return native ? toCodePage(QUGetACP(), unitsFromBytes(entry.unicodeFullName), '.') : entry.displayName;
}

}  // namespace nimbrel
