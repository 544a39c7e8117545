/*
 * Stores font entries in one binary file and reads them back. Writing puts the version text first
 * and then appends each entry's numbers, strings and reserved bytes; reading takes the same parts
 * in the same order. Both sides share the list of string members and the length limit, so they
 * change together. Reading is all or nothing: one bad entry empties the result, and the fonts are
 * then read afresh.
 */
#include "fonts/system/font_map_cache.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "platform/files.h"
#include "platform/mapped_file.h"
#include "support/bytes.h"

namespace nimbrel {
namespace {

static_assert(std::endian::native == std::endian::little, "the numbers are stored as they lie in memory");

// It must change with the layout of SysFontNumbers or the order of storedStrings, or a file of the
// earlier layout would be read as the new one.
constexpr std::string_view versionText = "000000AB";
constexpr uint8_t stringEnd = 0x0F;
// Counts the end byte, so a text has at most 1023 bytes of its own. fitsFormat applies the same
// limit before writing.
constexpr size_t longestString = 1024;
constexpr size_t reservedBytes = 8;

// The order here is the order in the file.
constexpr std::string YTFSysFontEntry::*storedStrings[] = {
    &YTFSysFontEntry::keyName,  &YTFSysFontEntry::unicodeFullName, &YTFSysFontEntry::fullName,
    &YTFSysFontEntry::baseName, &YTFSysFontEntry::styledName,      &YTFSysFontEntry::postScriptName,
    &YTFSysFontEntry::path,     &YTFSysFontEntry::displayName,     &YTFSysFontEntry::familyKey,
};

YTFSysFontEntry readEntry(LittleEndianReader& file) {
    SysFontNumbers numbers;
    std::memcpy(&numbers, file.take(sizeof numbers).data(), sizeof numbers);
    // A wrong magic number shows that the reader has lost its place among the variable-length
    // strings, and ends the whole read.
    require(numbers.magic == SysFontNumbers().magic);
    YTFSysFontEntry entry{numbers};
    for (const auto member : storedStrings) {
        const ByteView text = file.take(file.u16());
        // The length includes the end byte: "Arial" is stored with length 6 and an empty string
        // with length 1. A length of 0 is therefore damage.
        require(!text.empty() && text.size() <= longestString && text.back() == stringEnd);
        entry.*member = asText(text.first(text.size() - 1));
    }
    file.skip(reservedBytes);
    return entry;
}

void appendEntry(Bytes& file, const YTFSysFontEntry& entry) {
    // Copies just the base part of the entry. registryListed, kind and owner are not stored and
    // have their defaults after reading.
    const auto numbers = std::bit_cast<std::array<uint8_t, sizeof(SysFontNumbers)>>(SysFontNumbers(entry));
    file.insert(file.end(), numbers.begin(), numbers.end());
    for (const auto member : storedStrings) {
        const std::string& text = entry.*member;
        appendLittleEndian(file, text.size() + 1, 2);
        file.insert(file.end(), text.begin(), text.end());
        file.push_back(stringEnd);
    }
    file.resize(file.size() + reservedBytes);
}

bool fitsFormat(const YTFSysFontEntry& entry) {
    return std::ranges::all_of(storedStrings, [&](auto member) { return (entry.*member).size() < longestString; });
}

}  // namespace

std::string fontMapCachePath() {
    const std::string folder = platform::userCacheFolder();
    return folder.empty() ? folder : folder + "/__VOLSE30_FMP.dat";
}

std::vector<YTFSysFontEntry> YTFSysFontCacheRead(const std::string& path) {
    const auto mapped = MappedFile::open(path);
    if (!mapped || !asText(mapped->bytes()).starts_with(versionText)) return {};
    return valueOr<std::vector<YTFSysFontEntry>>({}, [&] {
        LittleEndianReader file(mapped->bytes().subspan(versionText.size()), error::BadParameter);
        std::vector<YTFSysFontEntry> entries;
        while (file.remaining() > 0) entries.push_back(readEntry(file));
        return entries;
    });
}

void YTFSysFontCacheWrite(const std::string& path, std::span<const YTFSysFontEntry> entries) {
    // The path is empty when there is no cache folder.
    if (path.empty()) return;
    Bytes file(versionText.begin(), versionText.end());
    // An entry that the reader would refuse must not cost the others their place.
    for (const YTFSysFontEntry& entry : entries)
        if (fitsFormat(entry)) appendEntry(file, entry);
    platform::replaceFile(path, file, platform::Readers::Owner);
}

}  // namespace nimbrel
