/*
 * Loads CMaps and CID-to-Unicode tables from little-endian binary files. The fields have no
 * offsets: each is found only by reading the ones before it, so the order of the reads is the file
 * format. FileReader checks each count against the bytes left before memory is set aside for the
 * records. The two loading functions at the end turn a failure into null or an empty table. A
 * loaded CMap names its base but has no baseMap yet, and its code lengths still have to be
 * settled.
 */
#include "fonts/cmap/cmap_file.h"

#include <charconv>

#include "platform/mapped_file.h"
#include "support/atoms.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

constexpr std::string_view cmapVersion1 = "Pelandi CMap file v1.0";
constexpr std::string_view cmapVersion2 = "Pelandi CMap file v2.0";
constexpr std::string_view cidToUnicodeVersion1 = "Pelandi CID-UNI mapping 1.0";
constexpr CodespaceRange big5OneByteCodes = {0x00, 0x80, 1}, big5TwoByteCodes = {0xA140, 0xFEFE, 2};

/// The codes that a file has no room for. Without their ranges, a string would fall apart into wrong codes.
struct LongCodes {
    // The start of the CMap's name.
    std::string_view family;
    CodespaceRange range;
};
constexpr LongCodes longCodes[] = {
    {"GBK2K-", {0x81308130, 0xFE39FE39, 4}},
    {"CNS-EUC-", {0x8EA1A1A1, 0x8EA7FEFE, 4}},
};

// The sizes of the text fields.
constexpr size_t shortText = 32;
constexpr size_t longText = 128;

// The variant gets the Unicode text of the original.
struct CIDPair {
    uint16_t original, variant;
};
constexpr CIDPair japan1Variants[] = {
#include "fonts/tables/japan1_variants.inc"
};
constexpr size_t japan1Supplement4Count = 15444;

class FileReader : public LittleEndianReader {
public:
    explicit FileReader(ByteView bytes) : LittleEndianReader(bytes, error::BadCMap) {}

    std::string_view text(size_t size) {
        const std::string_view field = asText(take(size));
        // A field without a zero byte is taken whole. The result points into the file's bytes, so
        // it must not outlive them.
        return field.substr(0, field.find('\0'));
    }
    /// A count of records that the rest of the file can hold.
    size_t count(size_t recordSize) {
        const size_t records = u32();
        // Dividing the bytes left avoids the overflow that multiplying the count could cause. With
        // 60 bytes left, up to 10 records of 6 bytes pass.
        require(records <= remaining() / recordSize, error::BadCMap);
        return records;
    }
};

std::vector<CodespaceRange> readCodespace(FileReader& file) {
    std::vector<CodespaceRange> ranges(file.count(2 * sizeof(uint16_t)));
    require(ranges.size() <= limit::codespaceRanges, error::BadCMap);
    for (CodespaceRange& range : ranges) {
        range.low = file.u16();
        range.high = file.u16();
        // The file does not store the length, so it follows from the larger bound: 00 to 80 has
        // one byte, A140 to FEFE two.
        range.length = std::max(range.low, range.high) > 0xFF ? 2 : 1;
    }
    return ranges;
}

std::vector<CIDRange> readRanges(FileReader& file) {
    std::vector<CIDRange> ranges(file.count(3 * sizeof(uint16_t)));
    // The braces guarantee evaluation from left to right, so the three reads arrive as low, high
    // and CID.
    for (CIDRange& range : ranges) range = {file.u16(), file.u16(), file.u16()};
    return ranges;
}

/// Each of the three keywords says, by the number behind it, whether all codes have two bytes.
void readKeywords(FileReader& file, QDCMapRec& cmap) {
    // A rest shorter than a whole record is ignored. If several records match, the last one
    // decides.
    while (file.remaining() >= longText) {
        const std::string_view record = file.text(longText);
        for (const std::string_view keyword : {"TwoByteCode", "Unicode", "Japanese"}) {
            // A bare keyword is skipped, which also keeps the start of the number below within the
            // record.
            if (!record.starts_with(keyword) || record.size() == keyword.size()) continue;
            int value = 0;
            // Exactly one separator is stepped over, as in "TwoByteCode 1". Text that is no number
            // leaves the value 0 and so clears twoByte.
            std::from_chars(record.data() + keyword.size() + 1, record.data() + record.size(), value);
            cmap.twoByte = value != 0;
        }
    }
}

void readVersion1(FileReader& file, QDCMapRec& cmap) {
    cmap.name = atomOf(file.text(longText));
    cmap.base = atomOf(file.text(longText));
    cmap.registry = atomOf(file.text(shortText));
    cmap.ordering = atomOf(file.text(shortText));
    cmap.supplement = int32_t(file.u32());
    cmap.wMode = int32_t(file.u32());

    cmap.spaces = readCodespace(file);
    // Left empty, the codespace would later be taken from the base or count as two-byte
    // throughout.
    if (cmap.name == atom::ETenms_B5_H && cmap.spaces.empty()) cmap.spaces = {big5OneByteCodes, big5TwoByteCodes};
    // An empty codespace is left alone: with a four-byte range as its only entry,
    // settleCodeLengths would no longer take over the ranges of the base.
    for (const auto& [family, range] : longCodes)
        if (atomName(cmap.name).starts_with(family) && !cmap.spaces.empty()) cmap.spaces.push_back(range);
    cmap.singleRanges = RangeTable(readRanges(file));

    std::vector<CIDRange> ranges = readRanges(file);
    if (cmap.base == atom::GBK_EUC_H) {
        // Its ASCII codes keep the half-width glyphs of the base.
        const auto proportionalAscii = std::ranges::find_if(
            ranges, [](const CIDRange& range) { return range.low == ' ' && range.high == '~' && range.cid == 1; });
        // The blanked entry covers only code 0, so a lookup of an ASCII code finds no CID range
        // here and goes on to the base.
        if (proportionalAscii != ranges.end()) *proportionalAscii = {};
    }
    cmap.cidRanges = RangeTable(std::move(ranges));
    readKeywords(file, cmap);
}

QDCIDToUnicodeRec readCIDToUnicode(FileReader file) {
    require(file.text(shortText) == cidToUnicodeVersion1, error::BadCMap);
    const std::string_view collection = file.text(longText);
    // One byte per CID, giving the number of UTF-16 units in its text.
    const ByteView runs = file.take(file.count(1));

    QDCIDToUnicodeRec table;
    table.entries.reserve(runs.size());
    size_t units = 0;
    for (const uint8_t run : runs) {
        // Runs of 1, 0 and 2 units give the entries (0, 1), (1, 0) and (1, 2) and a pool of 3
        // units.
        table.entries.push_back({uint32_t(units), run});
        units += run;
    }
    // Checked before the pool is sized, as up to 255 units per CID can add up to far more than the
    // file holds.
    require(units <= file.remaining() / 2, error::BadCMap);
    table.pool.resize(units);
    for (char16_t& unit : table.pool) unit = file.u16();

    if (collection == atomName(atom::Japan1_UCS2) && runs.size() > japan1Supplement4Count) {
        // Only the position and length are copied, so both CIDs share one text in the pool. Pairs
        // that reach beyond the table are passed over.
        for (const auto [original, variant] : japan1Variants)
            if (std::max(original, variant) < runs.size()) table.entries[variant] = table.entries[original];
    }
    return table;
}

}  // namespace

std::shared_ptr<QDCMapRec> QDCMapLoadFile(const std::string& path) {
    return valueOr<std::shared_ptr<QDCMapRec>>(nullptr, [&] {
        // Has to stay open while the reader and the version text are in use, since both refer to
        // its bytes.
        const MappedFile mapped = MappedFile::open(path).value();
        FileReader file(mapped.bytes());
        const std::string_view version = file.text(shortText);
        require(version == cmapVersion1 || version == cmapVersion2, error::BadCMap);
        auto cmap = std::make_shared<QDCMapRec>();
        if (version == cmapVersion1) readVersion1(file, *cmap);
        return cmap;
    });
}

QDCIDToUnicodeRec loadCIDToUnicodeFile(const std::string& path) {
    // The mapping is a temporary that lasts until readCIDToUnicode has returned, by which time the
    // table has its own copy of the text.
    return valueOr<QDCIDToUnicodeRec>(
        {}, [&] { return readCIDToUnicode(FileReader(MappedFile::open(path).value().bytes())); });
}

}  // namespace nimbrel
