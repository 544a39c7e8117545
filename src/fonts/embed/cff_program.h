// Reads a CFF font program. Whatever is damaged fails with error::CannotSubsetFont.
#pragma once

#include <optional>

#include "fonts/font_table.h"

namespace nimbrel {

/// An integer in the form that DICTs and charstrings share, whose first byte is 28 or from 32 to 254.
int32_t readCffInteger(ByteReader& reader, uint8_t first);

/// An array of byte strings.
class QDCffIndex {
public:
    QDCffIndex() = default;
    /// Checks all offsets, so that the items can be relied on.
    explicit QDCffIndex(FontTable from);

    size_t count() const { return count_; }
    size_t offsetSize() const { return offsetSize_; }
    ByteView operator[](size_t item) const;
    /// The whole of it as it lies in the program.
    ByteView stored() const { return stored_.bytes(); }

private:
    static constexpr size_t headerSize = 3;

    size_t offset(size_t item) const;

    FontTable stored_;
    size_t count_ = 0, offsetSize_ = 1, dataStart_ = 0;
};

namespace cff {
/// The operators that concern a subset. An escaped one has 12 in its high byte.
enum Operator : uint16_t {
    FontBBox = 5,
    Charset = 15,
    Encoding = 16,
    CharStrings = 17,
    Private = 18,
    Subrs = 19,
    DefaultWidth = 20,
    NominalWidth = 21,
    FontMatrix = 0x0C07,
    FontDicts = 0x0C24,
    FontDictSelect = 0x0C25
};
}  // namespace cff

class CffDict {
public:
    struct Entry {
        uint16_t code;
        ByteView operands;            ///< As they are stored.
        std::vector<int32_t> values;  ///< The same as numbers, with 0 for a real one.
    };

    CffDict() = default;
    explicit CffDict(ByteView bytes);

    const std::vector<Entry>& entries() const { return entries_; }
    /// Whether the operator is there, with an operand.
    bool has(cff::Operator code) const;
    /// The last operand of an operator, or one before it; 0 when that is missing.
    uint32_t operand(cff::Operator code, size_t fromLast = 0) const;

private:
    std::vector<Entry> entries_;
};

/// A Private DICT and its subroutines.
struct CffPrivate {
    CffDict dict;
    QDCffIndex subrs;
};

/// The glyph names or CIDs of all glyphs, and the bytes that the table takes.
struct CffCharset {
    std::vector<uint16_t> ids;
    size_t size;
};

/// A program with one font, as an OpenType file has it.
class QDCffParser {
public:
    explicit QDCffParser(ByteView bytes);

    bool isCidKeyed() const { return top.has(cff::FontDicts); }
    size_t size() const { return bytes_.size(); }
    size_t glyphCount() const { return charStrings.count(); }
    // Whether they are tables of the program rather than predefined ones.
    bool hasOwnCharset() const { return top.operand(cff::Charset) > 2; }
    bool hasOwnEncoding() const { return top.operand(cff::Encoding) > 1; }
    /// The part of the program that starts where an operand of the Top DICT says.
    FontTable at(cff::Operator code) const { return partFrom(top.operand(code)); }

    /// The Private DICT that a Top or Font DICT names; nullopt when it names none.
    std::optional<CffPrivate> privateOf(const CffDict& owner) const;
    CffCharset charset() const;
    size_t QDCffEncodingSize() const;
    /// The number of a glyph's Font DICT.
    uint8_t QDCffFDSelectLookup(size_t glyph) const;

    FontTable header;
    QDCffIndex names, topDicts, strings, globalSubrs;
    CffDict top;
    QDCffIndex charStrings;

private:
    FontTable partFrom(size_t offset) const { return bytes_.part(offset); }

    FontTable bytes_;
    /// Is looked into for every glyph.
    FontTable fontDictSelect_;
};

}  // namespace nimbrel
