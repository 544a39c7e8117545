#include "fonts/system/sfnt_face.h"

#include <nimbrel/system_fonts.h>

#include <deque>
#include <mutex>

#include "fonts/system/sfnt_writer.h"
#include "platform/files.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

constexpr size_t mostTables = 256;
constexpr size_t facesKeptOpen = 8;

struct OpenFaces {
    struct Key {
        platform::FileIdentity file;
        uint64_t size;
        int64_t seconds;
        uint32_t nanoseconds, faceIndex;

        bool operator==(const Key&) const = default;
    };
    using Entry = std::pair<Key, std::shared_ptr<const SfntFace>>;

    std::mutex lock;
    std::deque<Entry> newestFirst;
};

}  // namespace

std::optional<SfntDirectory> SfntDirectory::read(FontTable file, uint32_t faceIndex) {
    constexpr size_t faceCount = 8, faceOffsets = 12;  // In the header of a collection.
    const bool collection = file.tag(0) == "ttcf";
    if (faceIndex >= (collection ? file.fitting(file.u32(faceCount), faceOffsets, 4) : 1)) return std::nullopt;
    const FontTable face = file.part(collection ? file.u32(faceOffsets + 4 * size_t(faceIndex)) : 0);
    const size_t count = face.u16(4);
    if (count > mostTables || face.size() < headerSize + count * entrySize) return std::nullopt;

    SfntDirectory directory{face.part(0, headerSize + count * entrySize), {}};
    for (size_t i = 0; i < count; ++i) {
        const FontTable entry = face.part(headerSize + i * entrySize);
        directory.entries.push_back({entry.tag(0), entry.u32(4), entry.u32(8), entry.u32(12)});
    }
    return directory;
}

std::optional<SfntDirectory::Entry> SfntDirectory::find(std::string_view tag) const {
    const auto entry = std::ranges::find(entries, tag, &Entry::tag);
    return entry == entries.end() ? std::nullopt : std::optional(*entry);
}

std::shared_ptr<const SfntFace> SfntFace::from(std::optional<MappedFile> file, uint32_t faceIndex) {
    auto directory = file ? SfntDirectory::read(FontTable(file->bytes()), faceIndex) : std::nullopt;
    return directory ? std::make_shared<SfntFace>(std::move(*file), std::move(*directory)) : nullptr;
}

std::shared_ptr<const SfntFace> SfntFace::open(const std::string& path, uint32_t faceIndex) {
    const auto info = platform::itemInfo(path.c_str());
    if (!info) return nullptr;
    const platform::FileTime modified = info->modified.value_or(platform::FileTime{});
    const OpenFaces::Key key{info->identity, info->size, modified.seconds, modified.nanoseconds, faceIndex};

    auto& [mutex, faces] = immortal<OpenFaces>();
    const std::lock_guard lock(mutex);
    if (const auto known = std::ranges::find(faces, key, &OpenFaces::Entry::first); known != faces.end())
        return known->second;
    const auto face = from(MappedFile::open(path), faceIndex);
    if (face) faces.emplace_front(key, face);
    if (faces.size() > facesKeptOpen) faces.pop_back();
    return face;
}

void SfntFace::forgetOpenFaces() {
    auto& [mutex, faces] = immortal<OpenFaces>();
    const std::lock_guard lock(mutex);
    faces.clear();
}

FontTable SfntFace::table(std::string_view tag) const {
    const auto entry = directory_.find(tag);
    const FontTable table = entry ? FontTable(file_.bytes()).part(entry->offset, entry->length) : FontTable();
    return entry && table.size() == entry->length ? table : FontTable();
}

FontTable SfntFace::wholeTable(std::string_view tag, QUErrorCode code) const {
    const auto entry = directory_.find(tag);
    require(entry && table(tag).size() == entry->length, code);
    return table(tag);
}

FontTable SfntFace::head() const {
    constexpr uint32_t magicNumber = 0x5F0F3CF5;
    const FontTable head = table("head");
    return head.u32(12) == magicNumber ? head : FontTable();
}

uint16_t SfntFace::widthInThousandths(uint16_t glyph) const {
    const uint32_t em = unitsPerEm();
    return em ? uint16_t((advanceWidths().of(glyph) * 2000u + em) / (2 * em)) : 0;
}

bool SfntFace::isEmbeddable() const {
    constexpr size_t licenceOffset = 8;
    constexpr uint16_t restrictedLicence = 0x0002;
    const FontTable os2 = table("OS/2");
    return !os2.empty() && os2.u16(licenceOffset) != restrictedLicence;
}

Bytes YTFBuildFaceFont(const std::string& path, uint32_t faceIndex) {
    constexpr std::string_view leftOut[] = {"glyf", "EBDT", "EBLC", "hdmx", "post", "loca", "vmtx", "CFF "};
    const auto face = SfntFace::open(path, faceIndex);
    if (!face) return {};
    std::vector<SfntTable> kept;
    for (const SfntDirectory::Entry& entry : face->directory().entries)
        if (!std::ranges::count(leftOut, entry.tag)) kept.push_back({entry.tag, face->table(entry.tag).bytes()});
    return joinSfntTables(sfntVersion::TrueType, kept, /*alignment=*/1);
}

}  // namespace nimbrel

using namespace nimbrel;

int32_t ytt_FindCFFTable(const char* fontPath, uint32_t* length, uint32_t* offset) {
    return valueOr<int32_t>(0, [&] {
        const auto face = fontPath ? SfntFace::open(fontPath, 0) : nullptr;
        const auto cff = face && !face->isInCollection() ? face->directory().find("CFF ") : std::nullopt;
        if (cff && length) *length = cff->length;
        if (cff && offset) *offset = cff->offset;
        return cff.has_value();
    });
}

int32_t ytt_IsEmbeddable(const char* fontPath) {
    return valueOr<int32_t>(0, [&] {
        const auto face = fontPath ? SfntFace::open(fontPath, 0) : nullptr;
        return face && face->isEmbeddable();
    });
}
