/*
 * Parses the structure of a CFF program: integers, indexes, DICTs and the tables that map glyphs.
 * QDCffParser reads the header and four indexes one after the other, since only the end of one
 * tells where the next begins, and finds everything else through offsets in the Top DICT. DICT
 * entries refer to the bytes they were read from, so the program must outlive them.
 */
#include "fonts/embed/cff_program.h"

namespace nimbrel {
namespace {

constexpr QUErrorCode damaged = error::CannotSubsetFont;

/// Far more than any DICT takes.
constexpr size_t mostDictBytes = 1 << 16;

/// Skips the nibbles of a real number, whose last one is 15.
void skipReal(ByteReader& reader) {
    // The end mark fills the low half of the last byte even where it begins in the high half, so
    // testing the low half is enough.
    while ((reader.u8() & 0x0F) != 0x0F) {
    }
}

int32_t readOperand(ByteReader& reader, uint8_t first) {
    if (first == 29) return int32_t(reader.u32());
    if (first == 30) return skipReal(reader), 0;
    // 255 starts a fixed-point number in charstrings but has no meaning in a DICT, and
    // readCffInteger would take it for a two-byte integer.
    require(first != 255, damaged);
    return readCffInteger(reader, first);
}

}  // namespace

int32_t readCffInteger(ByteReader& reader, uint8_t first) {
    if (first == 28) return reader.s16();
    require(first >= 32, damaged);
    // One byte covers -107 to 107, with 139 as 0. Two bytes go on from there: 247, 0 is 108 and
    // 250, 255 is 1131, while 251, 0 is -108.
    if (first <= 246) return first - 139;
    return first <= 250 ? (first - 247) * 256 + reader.u8() + 108 : -(first - 251) * 256 - reader.u8() - 108;
}

QDCffIndex::QDCffIndex(FontTable from) : stored_(from), count_(from.u16(0)) {
    require(from.size() >= 2, damaged);
    // An empty index is only its count, without an offset size or offsets.
    if (count_ == 0) {
        stored_ = from.part(0, 2);
        return;
    }
    offsetSize_ = from.u8(2);
    dataStart_ = headerSize + (count_ + 1) * offsetSize_;
    // The order matters: offset can be used only once the offset size and the room for all offsets
    // have been checked.
    require(offsetSize_ >= 1 && offsetSize_ <= 4 && dataStart_ <= from.size() && offset(0) == 1, damaged);
    for (size_t item = 0; item < count_; ++item) require(offset(item) <= offset(item + 1), damaged);
    // Offsets count from 1, hence the subtraction. The exact size matters because QDCffParser
    // steps over an index by the size of what is stored.
    const size_t size = dataStart_ + offset(count_) - 1;
    require(size <= from.size(), damaged);
    stored_ = from.part(0, size);
}

size_t QDCffIndex::offset(size_t item) const {
    // Reads four bytes whatever the offset size is and shifts out those that follow. Offsets of
    // two bytes are shifted by 16 bits.
    return stored_.u32(headerSize + item * offsetSize_) >> 8 * (4 - offsetSize_);
}

ByteView QDCffIndex::operator[](size_t item) const {
    require(item < count_, damaged);
    return stored_.part(dataStart_ + offset(item) - 1, offset(item + 1) - offset(item)).bytes();
}

CffDict::CffDict(ByteView bytes) {
    constexpr uint8_t escape = 12, lastOperator = 21;
    require(bytes.size() <= mostDictBytes, damaged);
    ByteReader reader(bytes, damaged);
    std::vector<int32_t> values;
    for (size_t start = 0; reader.remaining() > 0;) {
        const size_t position = reader.position();
        const uint8_t first = reader.u8();
        if (first > lastOperator) {
            values.push_back(readOperand(reader, first));
            continue;
        }
        // Operands come before their operator. An escaped one such as 12, 7 becomes 0x0C07, as in
        // cff::Operator.
        const uint16_t code = first == escape ? uint16_t(escape << 8 | reader.u8()) : first;
        entries_.push_back({code, bytes.subspan(start, position - start), std::exchange(values, {})});
        start = reader.position();
    }
    require(values.empty(), damaged);
}

bool CffDict::has(cff::Operator code) const {
    return std::ranges::any_of(entries_, [&](const Entry& e) { return e.code == code && !e.values.empty(); });
}

uint32_t CffDict::operand(cff::Operator code, size_t fromLast) const {
    // Searches from the end, so the last entry counts if an operator is repeated.
    const auto entry = std::find_if(entries_.rbegin(), entries_.rend(), [&](const Entry& e) { return e.code == code; });
    return entry != entries_.rend() && fromLast < entry->values.size() ? entry->values.rbegin()[fromLast] : 0;
}

QDCffParser::QDCffParser(ByteView bytes) : bytes_(bytes) {
    header = bytes_.part(0, bytes_.u8(2));
    size_t position = header.size();
    for (QDCffIndex* index : {&names, &topDicts, &strings, &globalSubrs}) {
        *index = QDCffIndex(partFrom(position));
        position += index->stored().size();
    }
    top = CffDict(topDicts[0]);
    charStrings = QDCffIndex(at(cff::CharStrings));
    // A missing operator yields offset 0, which is the header, so its presence has to be checked
    // separately.
    require(top.has(cff::CharStrings) && glyphCount() > 0, damaged);
    if (top.has(cff::FontDictSelect)) fontDictSelect_ = at(cff::FontDictSelect);
}

std::optional<CffPrivate> QDCffParser::privateOf(const CffDict& owner) const {
    // The size comes before the offset, so it is the last operand but one.
    const size_t size = owner.operand(cff::Private, 1), offset = owner.operand(cff::Private);
    if (size == 0 || offset == 0) return std::nullopt;
    require(partFrom(offset).size() >= size, damaged);
    CffPrivate found{CffDict(partFrom(offset).part(0, size).bytes()), {}};
    // The offset of the subroutines counts from the Private DICT: 40 in a DICT at 2000 means 2040.
    if (const size_t subrs = found.dict.operand(cff::Subrs)) found.subrs = QDCffIndex(partFrom(offset + subrs));
    return found;
}

CffCharset QDCffParser::charset() const {
    // Glyph 0 is not stored in the table, so its entry is supplied here.
    CffCharset charset{{0}, 0};
    ByteReader reader(at(cff::Charset).bytes(), damaged);
    const uint8_t format = reader.u8();
    require(format <= 2, damaged);
    while (charset.ids.size() < glyphCount()) {
        const uint16_t first = reader.u16();
        // Formats 1 and 2 store ranges, with a count of the ids after the first: 34 with 2 more
        // gives 34, 35 and 36. The format is also the number of bytes in that count.
        const size_t more = format == 0 ? 0 : reader.number(format);
        for (size_t i = 0; i <= more && charset.ids.size() < glyphCount(); ++i)
            charset.ids.push_back(uint16_t(first + i));
    }
    charset.size = reader.position();
    return charset;
}

size_t QDCffParser::QDCffEncodingSize() const {
    constexpr uint8_t supplemented = 0x80;
    ByteReader reader(at(cff::Encoding).bytes(), damaged);
    const uint8_t format = reader.u8();
    // Format 0 has one byte per code and format 1 two per range; a set high bit adds supplements
    // of three bytes. Format 0x81 with four ranges and two supplements takes 1 + 1 + 8 + 1 + 6 =
    // 17 bytes.
    reader.skip(reader.u8() * (format & ~supplemented ? 2 : 1));
    if (format & supplemented) reader.skip(reader.u8() * 3);
    return reader.position();
}

uint8_t QDCffParser::QDCffFDSelectLookup(size_t glyph) const {
    constexpr size_t firstRange = 3, rangeSize = 3;
    const FontTable& table = fontDictSelect_;
    if (table.empty()) return 0;
    const uint8_t format = table.u8(0);
    if (format == 0) return table.u8(1 + glyph);
    require(format == 3, damaged);
    // Finds the first range that starts after the glyph; the one before it holds the glyph. For
    // ranges from 0, 10 and 50, glyph 12 gives 2, and the Font DICT's number is the last byte of
    // the second range, byte 8.
    const size_t after = firstIndexWhere(table.fitting(table.u16(1), firstRange, rangeSize), [&](size_t range) {
        return table.u16(firstRange + range * rangeSize) > glyph;
    });
    require(after > 0, damaged);
    return table.u8(firstRange + after * rangeSize - 1);
}

}  // namespace nimbrel
