/*
 * Produces the font data to embed, choosing by the kind of outlines in the face. Faces with a CFF
 * table go to the CFF functions, and the rest have their glyph tables reduced by subsetOutlines
 * and are put together again by trueTypeFile. The TrueType variants differ in the tables they
 * carry over, in the character map and in the alignment of outlines. The result says which kind it
 * is, since callers get bare CFF data in one case and a font file in the other.
 */
#include "fonts/embed/subset.h"

#include <numeric>
#include <unordered_set>

#include "fonts/embed/cff_subset.h"
#include "fonts/embed/outline_subset.h"
#include "fonts/system/character_map.h"
#include "fonts/system/sfnt_writer.h"

namespace nimbrel {
namespace {

bool hasCff(const SfntFace& face) { return face.has("CFF "); }

ByteView cffOf(const SfntFace& face) { return face.wholeTable("CFF ", error::CannotSubsetFont).bytes(); }

/// The face's own tables of these names, as far as it has them, and then those of its glyphs.
Bytes trueTypeFile(const SfntFace& face, std::span<const std::string_view> tags, const OutlineTables& glyphs,
                   ByteView cmap = {}) {
    // Called only for the failure: the loop below passes over missing tables, but these three are
    // indispensable.
    for (const std::string_view needed : {"head", "hhea", "maxp"}) face.wholeTable(needed, error::CannotSubsetFont);
    std::vector<SfntTable> tables;
    for (const std::string_view tag : tags)
        if (face.has(tag)) tables.push_back({tag, face.wholeTable(tag, error::CannotSubsetFont).bytes()});
    // Callers either list "cmap" among the tags or pass a table here; doing both would put it in
    // twice.
    if (!cmap.empty()) tables.push_back({"cmap", cmap});
    tables.push_back({"hmtx", glyphs.hmtx});
    tables.push_back({"loca", glyphs.loca});
    tables.push_back({"glyf", glyphs.glyf});
    // The first four bytes of the face's directory tell the kind of font file and are carried
    // over.
    return joinSfntTables(face.directory().bytes.u32(0), tables);
}

/// All glyph numbers from the first one on.
std::vector<uint16_t> glyphsFrom(uint16_t first, const SfntFace& face) {
    // The maximum keeps the subtraction from going below zero when the face has fewer glyphs than
    // the first number. Three glyphs from 1 on give 1 and 2.
    std::vector<uint16_t> glyphs(std::max(face.glyphCount(), first) - first);
    std::iota(glyphs.begin(), glyphs.end(), first);
    return glyphs;
}

/// The table with the characters of these glyphs alone, unless they are more than any simple font shows.
Bytes cmapOf(const SfntFace& face, std::span<const uint16_t> glyphs) {
    constexpr size_t mostCharacters = 4096;
    constexpr int headerSize = 12;
    const ByteView whole = face.table("cmap").bytes();
    const auto subtable = subtableForMapping(FontTable(whole));
    const std::unordered_set<uint16_t> wanted(glyphs.begin(), glyphs.end());
    std::map<uint16_t, uint16_t> glyphOfCode;
    // Stops before 0xFFFF, which format 4 segments reserve for their end mark; a 16-bit counter
    // could also never get past it.
    for (uint16_t code = 0; subtable && code < UINT16_MAX; ++code)
        if (const uint16_t glyph = subtable->lookUp(code); glyph && wanted.contains(glyph)) glyphOfCode[code] = glyph;
    // Without a Windows subtable to imitate, the face's own table is returned whole, which is
    // empty if it has none.
    if (!subtable || subtable->platform != windowsPlatform || glyphOfCode.size() > mostCharacters)
        return {whole.begin(), whole.end()};

    Bytes cmap;
    // Six fields of 2 bytes make the 12 bytes of the header: version 0, one subtable, its platform
    // and encoding, and its 32-bit offset, written as 0 and 12.
    for (const int field : {0, 1, int(subtable->platform), int(subtable->encoding), 0, headerSize})
        appendBigEndian(cmap, field, 2);
    const Bytes segments = makeCmapSegments(glyphOfCode);
    cmap.insert(cmap.end(), segments.begin(), segments.end());
    return cmap;
}

}  // namespace

// The order matters, as cffOf demands the table that hasCff only looks for.
bool isCidKeyed(const SfntFace& face) { return hasCff(face) && isCidKeyedCff(cffOf(face)); }

// The CIDs matter only to CFF data. TrueType glyphs keep their numbers, and the file gets no
// character map.
SubsetFont subsetForCIDFont(const SfntFace& face, std::span<const uint16_t> glyphs, std::span<const uint32_t> cids) {
    if (hasCff(face)) return {QDCffSubset(cffOf(face), glyphs, cids), /*isCff=*/true};
    constexpr std::string_view tags[] = {"head", "hhea", "maxp", "cvt ", "fpgm", "prep"};
    return {trueTypeFile(face, tags, subsetOutlines(face, glyphs, /*alignment=*/4)), /*isCff=*/false};
}

// Unlike a CID font's file, this one carries a character map, cut down to the requested glyphs
// where cmapOf can do so.
SubsetFont subsetForSimpleFont(const SfntFace& face, std::span<const uint16_t> glyphs) {
    if (hasCff(face)) return {QDCffSubset(cffOf(face), glyphs, {}), /*isCff=*/true};
    constexpr std::string_view tags[] = {"OS/2", "cvt ", "fpgm", "head", "hhea", "maxp", "prep"};
    const OutlineTables kept = subsetOutlines(face, glyphs, /*alignment=*/1);
    return {trueTypeFile(face, tags, kept, cmapOf(face, glyphs)), /*isCff=*/false};
}

// Carries over the character map, names and "post" table uncut, even when only some outlines are
// kept.
SubsetFont fileForSimpleFont(const SfntFace& face, std::span<const uint16_t> glyphs) {
    if (hasCff(face)) return {QDCffSubset(cffOf(face), glyphs, {}), /*isCff=*/true};
    constexpr std::string_view tags[] = {"OS/2", "cmap", "cvt ", "fpgm", "head",
                                         "hhea", "maxp", "name", "post", "prep"};
    // For TrueType outlines an empty list asks for all glyphs. The vector is a local because the
    // span below merely points into it.
    const std::vector<uint16_t> all = glyphs.empty() ? glyphsFrom(0, face) : std::vector<uint16_t>();
    return {trueTypeFile(face, tags, subsetOutlines(face, glyphs.empty() ? std::span(all) : glyphs, /*alignment=*/1)),
            /*isCff=*/false};
}

SubsetFont wholeForSimpleFont(const SfntFace& face) {
    if (hasCff(face)) return {cffWithoutMissingGlyph(cffOf(face)), /*isCff=*/true};
    // In a face of several glyphs, starting at 1 empties the outline of glyph 0, unless another
    // glyph is composed of it.
    return fileForSimpleFont(face, glyphsFrom(1, face));
}

// Has no TrueType branch, so the face must have a CFF table. The map hands over the glyphs sorted
// by name, not by number.
SubsetFont subsetWithNames(const SfntFace& face, const std::map<std::string_view, uint16_t>& glyphs) {
    const Advances advances = face.advanceWidths();
    std::vector<NamedGlyph> named;
    for (const auto& [name, glyph] : glyphs) named.push_back({name, glyph, advances.of(glyph)});
    return {nameCffGlyphs(cffOf(face), named), /*isCff=*/true};
}

}  // namespace nimbrel
