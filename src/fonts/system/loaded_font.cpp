// Copies of font tables in the forms that hosts read. The library itself reads the mapped file (SfntFace).
#include "fonts/system/loaded_font.h"

#include <nimbrel/memory.h>

#include <cstring>

#include "fonts/system/character_map.h"
#include "fonts/system/name_table.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

// Some blocks begin with a pointer into the table that follows it; the table then starts this many
// bytes into the block.
constexpr size_t leadingWord = sizeof(void*);

// For example, 10 gives 12, while 12 stays 12.
uint32_t roundedUpTo4(size_t value) { return uint32_t((value + 3) / 4 * 4); }

/// A table's copy in a block for the host, whose fields are turned to host order one after another. The caller lists
/// them with spaces between, by the names of the OpenType standard; `times` repeats the list.
class HostTable {
public:
    /// The block is long enough for the fixed fields of any table, even when this one is cut short.
    explicit HostTable(FontTable table, size_t lead = 0)
        : size_(std::max<size_t>(roundedUpTo4(table.size()), sizeof(YttOS2Table))),
          block_(allocateForHost<uint8_t>(lead + size_)),
          data_(block_ + lead) {
        std::ranges::copy(table.bytes(), data_);
    }

    HostTable& shorts(std::string_view fields, size_t times = 1) { return numbers(times * countOf(fields), 2); }
    HostTable& longs(std::string_view fields) { return numbers(countOf(fields), 4); }
    /// Leaves fields of `size` bytes each as they are stored.
    HostTable& raw(size_t size, std::string_view fields) {
        // Moves on without looking at the table's end; `numbers` makes that check before it
        // touches any byte.
        position_ += size * countOf(fields);
        return *this;
    }

    /// Makes the leading word point into the table: by default, past the fields turned so far.
    HostTable& leadTo(std::optional<size_t> offset = std::nullopt) {
        const uint8_t* target = data_ + offset.value_or(position_);
        // Needs a table made with `lead` set to leadingWord; without it, the pointer would
        // overwrite the table's first bytes.
        std::memcpy(block_, &target, leadingWord);
        return *this;
    }

    // There is no destructor, so the block has to end up in a field of YttLoadedFont, where
    // ytt_ReleaseFont frees it.
    void* block() const { return block_; }

private:
    // Counts separators, so "version nTables" gives 2. A doubled space would count as another
    // field and shift all that follow.
    static size_t countOf(std::string_view fields) { return 1 + std::ranges::count(fields, ' '); }

    HostTable& numbers(size_t count, size_t width) {
        // Stops at the first field that would cross the end, so a table cut short is turned only
        // as far as it goes.
        for (; count > 0 && position_ + width <= size_; --count, position_ += width)
            if constexpr (std::endian::native == std::endian::little)
                std::reverse(data_ + position_, data_ + position_ + width);
        return *this;
    }

    // The constructor computes each of these from the one before, so their order here matters.
    size_t size_;
    uint8_t* block_;
    uint8_t* data_;
    size_t position_ = 0;
};

// Returns the size of the directory in bytes and sets no field but `directory`. Tags keep their
// four characters in order, which lets loadedLength compare them as text.
int32_t loadDirectory(const SfntDirectory& directory, YttLoadedFont& font) {
    HostTable table(directory.bytes);
    table.longs("version").shorts("numTables searchRange entrySelector rangeShift");
    for (size_t i = 0; i < directory.entries.size(); ++i) table.raw(4, "tag").longs("checkSum offset length");
    font.directory = static_cast<YttTableDirectory*>(table.block());
    return int32_t(directory.bytes.size());
}

/// An hhea or vhea table.
void* hostMetricsHeader(FontTable table) {
    // Both tables share one layout: a 4-byte version and 16 shorts, 36 bytes in all.
    return HostTable(table)
        .longs("version")
        .shorts(
            "ascender descender lineGap advanceMax minFirstBearing minSecondBearing maxExtent caretSlopeRise "
            "caretSlopeRun caretOffset reserved1 reserved2 reserved3 reserved4 metricDataFormat numberOfMetrics")
        .block();
}

// Copies the tables whose bits are set in the mask into the record. An absent table is a failure
// if it is asked for through `required` and is skipped if through `ifPresent`. Blocks go into the
// record as they are made, so after a failure loadTables has to free what is already there.
class TableLoader {
public:
    TableLoader(const SfntFace& face, uint32_t mask, YttLoadedFont& font) : face_(face), mask_(mask), font_(font) {}

    void load() {
        loadPlaces();
        loadMetrics();
        if (const auto cmap = ifPresent(YttCmap, "cmap")) loadCmap(*cmap);
        if (const auto maxp = required(YttMaxp, "maxp")) loadMaxp(*maxp);
        if (const auto name = ifPresent(YttName, "name")) loadName(*name);
        if (const auto os2 = ifPresent(YttOS2, "OS/2")) loadOS2(*os2);
        // The offsets keep the file's byte order; so does all table data after the fields that are
        // listed by name.
        if (const auto loca = required(YttLoca, "loca")) font_.loca = HostTable(*loca).block();
        // The fixed header is 32 bytes long; any glyph names behind it stay as stored.
        if (const auto post = ifPresent(YttPost, "post"))
            font_.post = HostTable(*post)
                             .longs("version italicAngle")
                             .shorts("underlinePosition underlineThickness")
                             .longs("isFixedPitch minMemType42 maxMemType42 minMemType1 maxMemType1")
                             .block();
        if (const auto hdmx = ifPresent(YttHdmx, "hdmx"))
            font_.hdmx = HostTable(*hdmx).shorts("version numRecords").longs("sizeDeviceRecord").block();
        if (const auto ltsh = ifPresent(YttLTSH, "LTSH"))
            font_.LTSH = HostTable(*ltsh).shorts("version numGlyphs").block();
        if (const auto mort = ifPresent(YttMort, "mort")) loadMortPairs(mortLookupOf(*mort));
        // With one subtable, 4 + 6 = 10 bytes are turned, and the leading word points at offset
        // 10, just past the subtable's header.
        if (const auto kern = ifPresent(YttKern, "kern"))
            font_.kern = HostTable(*kern, leadingWord)
                             .shorts("version nTables")
                             .shorts("version length coverage", /*times=*/kern->u16(2))
                             .leadTo()
                             .block();
        // GSUB has no bit of its own and comes with vhea, as it serves vertical forms here. It
        // stays in file order because QDOTVerticalGlyph parses it again, and an unreadable one is
        // skipped without failing the load.
        if ((mask_ & YttVhea) && !face_.table("GSUB").empty()) font_.GSUB = HostTable(face_.table("GSUB")).block();
    }

private:
    std::optional<SfntDirectory::Entry> placeOf(uint32_t bit, std::string_view tag) const {
        return mask_ & bit ? face_.directory().find(tag) : std::nullopt;
    }

    /// Fails for a table that is listed but cannot be read.
    std::optional<FontTable> ifPresent(uint32_t bit, std::string_view tag) const {
        const auto place = placeOf(bit, tag);
        // A table listed with 100 bytes of which only 60 can be read fails here, so no partial
        // copy reaches the host.
        require(!place || face_.table(tag).size() == place->length);
        return place ? std::optional(face_.table(tag)) : std::nullopt;
    }

    std::optional<FontTable> required(uint32_t bit, std::string_view tag) const {
        // Absence matters only when the table was asked for; with its bit clear, this passes and
        // ifPresent returns nullopt.
        require(!(mask_ & bit) || face_.has(tag));
        return ifPresent(bit, tag);
    }

    void loadPlaces() {
        // Outlines are not copied: the record gives only their offset in the file. The second
        // lookup cannot come back empty, since `required` has just found the table.
        if (required(YttGlyf, "glyf")) font_.glyfOffset = placeOf(YttGlyf, "glyf")->offset;
        if (const auto cff = placeOf(YttCFF, "CFF ")) {
            font_.hasCFF = 1;
            font_.cffOffset = cff->offset;
            font_.cffLength = cff->length;
        }
        if (const auto cvt = ifPresent(YttCvt, "cvt ")) {
            font_.cvtOffset = placeOf(YttCvt, "cvt ")->offset;
            // Control values take 2 bytes each in the file, and the buffer has 4 for each: a table
            // of 40 bytes gets 80.
            font_.cvtBuffer = allocateForHost<uint8_t>(2 * cvt->size());
            font_.cvtBufferSize = uint32_t(2 * cvt->size());
        }
        // When fpgm is asked for as well but the face lacks it, prep is left out too. Without the
        // fpgm bit, prep is reported on its own.
        if (const auto prep = placeOf(YttPrep, "prep"); prep && (!(mask_ & YttFpgm) || face_.has("fpgm"))) {
            font_.prepOffset = prep->offset;
            font_.prepLength = prep->length;
        }
    }

    void loadMetrics() {
        if (const auto head = required(YttHead, "head")) {
            // Being present is not enough: the face must also have accepted the head table's
            // contents.
            require(!face_.head().empty());
            // The fields add up to 16 + 4 + 16 + 18 = 54 bytes, the whole table. The two 8-byte
            // dates keep the file's byte order.
            font_.head = HostTable(*head)
                             .longs("version fontRevision checkSumAdjustment magicNumber")
                             .shorts("flags unitsPerEm")
                             .raw(8, "created modified")
                             .shorts(
                                 "xMin yMin xMax yMax macStyle lowestRecPPEM fontDirectionHint indexToLocFormat "
                                 "glyphDataFormat")
                             .block();
        }
        // Either bit brings in hhea, because hmtx cannot be read without the number of metrics it
        // holds.
        if (const auto hhea = required(YttHhea | YttHmtx, "hhea")) font_.hhea = hostMetricsHeader(*hhea);
        // No field has been turned yet, so the leading word points at the table's first byte.
        if (const auto hmtx = required(YttHmtx, "hmtx")) font_.hmtx = HostTable(*hmtx, leadingWord).leadTo().block();
        if (const auto vhea = ifPresent(YttVhea, "vhea")) font_.vhea = hostMetricsHeader(*vhea);
        // Depends on the vhea loaded just above: asking for vmtx without vhea gives nothing.
        if (const auto vmtx = font_.vhea ? ifPresent(YttVmtx, "vmtx") : std::nullopt)
            font_.vmtx = HostTable(*vmtx, leadingWord).leadTo().block();
    }

    void loadCmap(FontTable cmap) {
        const auto subtable = subtableForMapping(cmap);
        require(subtable && !subtable->data.empty());
        font_.cmapPlatform = subtable->platform;
        font_.cmapEncoding = subtable->encoding;
        // The subtable's data runs to the end of the cmap, so the difference of the sizes is its
        // offset: 1000 bytes with 900 left gives 100. Nothing is turned, as loadedSubtable parses
        // the copy again.
        font_.cmap = HostTable(cmap, leadingWord).leadTo(cmap.size() - subtable->data.size()).block();
    }

    /// The block comes without a length, so it holds as many pairs as it says.
    void loadMortPairs(FontTable lookup) {
        Bytes padded(lookup.bytes().begin(), lookup.bytes().end());
        // Adds zeros up to the size that the lookup claims and never cuts it. ytt_MortSubstitute
        // trusts that claim and would otherwise read past the block.
        padded.resize(std::max(padded.size(), mortLookupSize(lookup)));
        font_.mortPairs = HostTable(FontTable(padded)).block();
    }

    void loadMaxp(FontTable maxp) {
        // Byte offsets into the table as stored.
        constexpr size_t points = 6, contours = 8, compositePoints = 10, compositeContours = 12, twilightPoints = 16;
        font_.maxp = HostTable(maxp)
                         .longs("version")
                         .shorts(
                             "numGlyphs maxPoints maxContours maxCompositePoints maxCompositeContours maxZones "
                             "maxTwilightPoints maxStorage maxFunctionDefs maxInstructionDefs maxStackElements "
                             "maxSizeOfInstructions maxComponentElements maxComponentDepth")
                         .block();
        // The larger of the simple and composite limits counts: 90 and 122 points give 124.
        font_.maxPointsRounded = roundedUpTo4(std::max(maxp.u16(points), maxp.u16(compositePoints)));
        font_.maxContoursRounded = roundedUpTo4(std::max(maxp.u16(contours), maxp.u16(compositeContours)));
        // Overwrites the value already turned to host order, at index 8 of the shorts; 13 becomes
        // 16. Even a 6-byte maxp has room for this write, as a HostTable block is never smaller
        // than YttOS2Table.
        static_cast<uint16_t*>(font_.maxp)[twilightPoints / 2] = uint16_t(roundedUpTo4(maxp.u16(twilightPoints)));
    }

    void loadName(FontTable name) {
        using namespace nameTable;
        const size_t count = name.u16(recordCount), storage = name.u16(storageOffset);
        // The records and the start of the text must lie within the table, because the host
        // follows these offsets without knowing its size.
        require(count <= mostRecords && storage < name.size() && headerSize + count * recordSize <= name.size());
        for (size_t i = 0; i < count; ++i) {
            const FontTable record = name.part(headerSize + i * recordSize);
            // Text at 78 + 20 with length 30 needs a table of at least 128 bytes. One record that
            // reaches further fails the whole load.
            require(storage + record.u16(textOffset) + record.u16(textLength) <= name.size());
        }
        font_.name = static_cast<YttNameTable*>(
            HostTable(name, leadingWord)
                .shorts("format count stringOffset")
                .shorts("platformID encodingID languageID nameID length offset", /*times=*/count)
                .leadTo(storage)
                .block());
    }

    /// The record is the table with two bytes of padding before its first 32-bit field.
    void loadOS2(FontTable os2) {
        // In the file the first 32-bit field is at 42, which is not a multiple of 4. The padding
        // moves it to 44, so the 86 bytes kept here fill 88; fields of later table versions are
        // dropped.
        constexpr size_t firstLong = 42, keptSize = 86;
        Bytes padded(sizeof(YttOS2Table));
        std::ranges::copy(os2.part(0, firstLong).bytes(), padded.begin());
        std::ranges::copy(os2.part(firstLong, keptSize - firstLong).bytes(),
                          &padded[offsetof(YttOS2Table, ulUnicodeRange)]);
        font_.os2 = static_cast<YttOS2Table*>(
            HostTable(FontTable(padded))
                .shorts("version xAvgCharWidth usWeightClass usWidthClass fsType ySubscriptXSize ySubscriptYSize "
                        "ySubscriptXOffset ySubscriptYOffset ySuperscriptXSize ySuperscriptYSize ySuperscriptXOffset "
                        "ySuperscriptYOffset yStrikeoutSize yStrikeoutPosition")
                .raw(2, "sFamilyClass")
                .raw(10, "panose")
                .raw(2, "padding")
                .longs("ulUnicodeRange1 ulUnicodeRange2 ulUnicodeRange3 ulUnicodeRange4")
                .raw(4, "achVendID")
                .shorts("fsSelection usFirstCharIndex usLastCharIndex sTypoAscender sTypoDescender sTypoLineGap "
                        "usWinAscent usWinDescent")
                .longs("ulCodePageRange1 ulCodePageRange2")
                .block());
    }

    const SfntFace& face_;
    uint32_t mask_;
    YttLoadedFont& font_;
};

// A view and not a copy, so the block must outlive the result.
FontTable tableAt(const void* start, size_t size) { return FontTable({static_cast<const uint8_t*>(start), size}); }

// The blocks carry no lengths, so these come from the directory, which must already be in host
// order. Without a directory or a matching entry the length is 0.
size_t loadedLength(const YttLoadedFont& font, std::string_view tag) {
    if (!font.directory) return 0;
    const auto* entries = reinterpret_cast<const YttTableEntry*>(font.directory + 1);
    for (const YttTableEntry& entry : std::span(entries, font.directory->numTables))
        if (std::string_view(entry.tag, sizeof entry.tag) == tag) return entry.length;
    return 0;
}

std::optional<CmapSubtable> loadedSubtable(const YttLoadedFont& font) {
    if (!font.cmap) return std::nullopt;
    // Skips the leading word and chooses with the same function as loadCmap, so both settle on the
    // same subtable.
    return subtableForMapping(
        tableAt(static_cast<const uint8_t*>(font.cmap) + leadingWord, loadedLength(font, "cmap")));
}

uint16_t verticalForm(const YttLoadedFont& font, uint16_t glyph) {
    // The result can be ignored: without pairs, or without one for this glyph, `glyph` keeps its
    // value and goes on to GSUB.
    ytt_MortSubstitute(font.mortPairs, glyph, &glyph);
    return font.GSUB ? QDOTVerticalGlyph(tableAt(font.GSUB, loadedLength(font, "GSUB")), glyph) : glyph;
}

std::shared_ptr<const SfntFace> faceOfDescriptor(int32_t fd, uint32_t faceIndex) {
    auto face = SfntFace::from(MappedFile::ofDescriptor(fd), faceIndex);
    require(face != nullptr);
    return face;
}

/// A record that could not be loaded whole is left empty.
void loadTables(const SfntFace& face, uint32_t mask, YttLoadedFont& font) {
    // Set up before the first block is made, so that a failure at any later point frees everything
    // and empties the record.
    ScopeExit release([&] { ytt_ReleaseFont(&font); });
    loadDirectory(face.directory(), font);
    TableLoader(face, mask, font).load();
    release.dismiss();
}

}  // namespace

// A destructor does not run for an object whose constructor throws, so the cleanup has to happen
// within loadTables. The base starts empty, so that cleanup meets only null pointers and blocks
// made here.
LoadedFont::LoadedFont(const SfntFace& face, uint32_t tableMask) : YttLoadedFont{} {
    loadTables(face, tableMask, *this);
}

}  // namespace nimbrel

using namespace nimbrel;

// Returns the directory's size in bytes. On success the record owns the new block, and its other
// fields stay as they were.
int32_t ytt_loadTableDir(int32_t fd, YttLoadedFont* font, uint32_t faceIndex) {
    if (!font) return YttFailure;
    return valueOr<int32_t>(YttFailure,
                            [&] { return loadDirectory(faceOfDescriptor(fd, faceIndex)->directory(), *font); });
}

int32_t ytt_loadPartialFont(int32_t fd, uint32_t faceIndex, uint32_t tableMask, YttLoadedFont* font) {
    if (!font) return YttFailure;
    *font = {.fd = fd};
    // loadTables empties the record when it fails, but opening the face can fail before that; the
    // reset below then clears the descriptor too.
    if (attempt([&] { loadTables(*faceOfDescriptor(fd, faceIndex), tableMask, *font); }) == 0) return 0;
    *font = {};
    return YttFailure;
}

// Returns 0 with the glyph, which may be 0 for a character the font lacks, or YttNotMapped when
// the code has no counterpart in the subtable's encoding. Without a cmap the code itself is passed
// back as the glyph, also with YttNotMapped.
int32_t ytt_MapCode(const YttLoadedFont* font, uint16_t code, uint16_t* glyph, QUBool vertical) {
    if (!font || !glyph) return YttFailure;
    return valueOr<int32_t>(YttFailure, [&]() -> int32_t {
        const auto subtable = loadedSubtable(*font);
        *glyph = subtable ? 0 : code;
        const auto ownCode = subtable ? subtable->codeOf(code) : std::nullopt;
        if (!ownCode) return YttNotMapped;
        // The glyph has been set to 0 by now, so a subtable of unknown format does not leave an
        // old value behind.
        if (!subtable->hasKnownFormat()) return YttFailure;
        *glyph = subtable->lookUp(*ownCode);
        if (vertical && *glyph != 0) *glyph = verticalForm(*font, *glyph);
        return 0;
    });
}

int32_t ytt_MortSubstitute(const void* pairs, uint16_t glyph, uint16_t* substitute) {
    constexpr size_t bytesUpToCount = 4;
    if (!pairs || !substitute) return YttFailure;
    return valueOr<int32_t>(YttFailure, [&] {
        // Works in two steps: the first 4 bytes tell how large the lookup is, and then all of it
        // is parsed.
        const GlyphPairs all = pairsOfMortLookup(tableAt(pairs, mortLookupSize(tableAt(pairs, bytesUpToCount))));
        const auto pair = all.find(glyph);
        // `*substitute` stays untouched when there is no pair, which verticalForm relies on.
        if (pair == all.end()) return YttFailure;
        *substitute = pair->second;
        return 0;
    });
}

// The result is above the value even when that is a power of two itself: 5 gives 8, 8 gives 16,
// and 0 counts as 1 and gives 2.
uint32_t ytt_NextPowerOfTwo(uint32_t value) { return 2 * std::bit_floor(std::max(value, 1u)); }

void ytt_ReleaseFont(YttLoadedFont* font) {
    if (!font) return;
    // These are the starts of the blocks, leading words included, as HostTable allocated them.
    // Emptying the record afterwards means a second release finds only null pointers. The file
    // descriptor is not closed.
    for (void* block :
         std::initializer_list<void*>{font->directory, font->cmap, font->head, font->hhea, font->hmtx, font->vhea,
                                      font->vmtx, font->loca, font->mortPairs, font->maxp, font->name, font->os2,
                                      font->post, font->cvtBuffer, font->kern, font->hdmx, font->LTSH, font->GSUB})
        QUfree(block);
    *font = {};
}
