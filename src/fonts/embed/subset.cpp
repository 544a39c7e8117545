#include "fonts/embed/subset.h"

#include <numeric>

#include "fonts/embed/cff_subset.h"
#include "fonts/embed/outline_subset.h"
#include "fonts/system/sfnt_writer.h"

namespace nimbrel {
namespace {

bool hasCff(const SfntFace& face) { return face.has("CFF "); }

ByteView cffOf(const SfntFace& face) { return face.wholeTable("CFF ", error::CannotSubsetFont).bytes(); }

/// The face's own tables of these names, as far as it has them, and then its outlines.
Bytes trueTypeFile(const SfntFace& face, std::span<const std::string_view> tags, const OutlineTables& outlines) {
    for (const std::string_view needed : {"head", "hhea", "hmtx", "maxp"})
        face.wholeTable(needed, error::CannotSubsetFont);
    std::vector<SfntTable> tables;
    for (const std::string_view tag : tags)
        if (face.has(tag)) tables.push_back({tag, face.wholeTable(tag, error::CannotSubsetFont).bytes()});
    tables.push_back({"loca", outlines.loca});
    tables.push_back({"glyf", outlines.glyf});
    return joinSfntTables(face.directory().bytes.u32(0), tables);
}

}  // namespace

bool isCidKeyed(const SfntFace& face) { return hasCff(face) && isCidKeyedCff(cffOf(face)); }

SubsetFont subsetForCIDFont(const SfntFace& face, std::span<const uint16_t> glyphs, std::span<const uint32_t> cids) {
    if (hasCff(face)) return {QDCffSubset(cffOf(face), glyphs, cids), /*isCff=*/true};
    constexpr std::string_view tags[] = {"head", "hhea", "hmtx", "maxp", "cvt ", "fpgm", "prep"};
    return {trueTypeFile(face, tags, subsetOutlines(face, glyphs, /*alignment=*/4)), /*isCff=*/false};
}

SubsetFont subsetForSimpleFont(const SfntFace& face, std::span<const uint16_t> glyphs) {
    if (hasCff(face)) return {QDCffSubset(cffOf(face), glyphs, {}), /*isCff=*/true};
    constexpr std::string_view tags[] = {"OS/2", "cmap", "cvt ", "fpgm", "head", "hhea",
                                         "hmtx", "maxp", "name", "post", "prep"};
    std::vector<uint16_t> all(glyphs.empty() ? face.glyphCount() : 0);
    std::iota(all.begin(), all.end(), 0);
    const OutlineTables outlines = subsetOutlines(face, glyphs.empty() ? all : glyphs, /*alignment=*/1);
    return {trueTypeFile(face, tags, outlines), /*isCff=*/false};
}

}  // namespace nimbrel
