// The syntax of cross-reference sections.
#include <charconv>

#include "objects/characters.h"
#include "objects/read/lexer.h"
#include "objects/read/loader.h"
#include "objects/read/xref.h"

namespace nimbrel {
namespace {

// The trailer of a table and the dictionary of a stream are parsed with the same options, since
// either becomes the trailer of its section.
constexpr ParseOptions trailerOptions{.knownNumbers = KnownNumbers::Any, .isTrailer = true};

constexpr std::string_view startxref = "startxref";

/// A row without its line end.
constexpr size_t rowTextSize = 18;

/// Rows of the wrong size would leave the reader inside the next header, which can then read as other numbers.
void skipLastRow(QUFileRangeReader& reader, uint64_t position) {
    // The last row stands for all: it must start with a digit and end in whitespace and one
    // regular character. The reader stops behind these 18 bytes and leaves the line end to the
    // lexer.
    std::array<uint8_t, rowTextSize> row{};
    reader.seek(position);
    reader.read(row);
    require(isDigit(row[0]) && isWhitespace(row[rowTextSize - 2]) && isRegular(row.back()), error::BadXrefHeader);
}

/// Records the subsections behind the keyword xref, passing over their rows, and reads the trailer.
XrefSection QabXrefTableScan(QabDocRec& doc, QUFileRangeReader& reader, QabLexer& lexer) {
    XrefSection section;
    // Each turn takes a header of two numbers, so any other token than the trailer keyword fails
    // the check below.
    for (QabToken token = lexer.QabLexScan(); token.kind != QabToken::Trailer; token = lexer.QabLexScan()) {
        const auto first = token.asUnsigned();
        const auto count = lexer.QabLexScan().asUnsigned();
        // The sum is made in 64 bits so that it can't wrap. The last number, first + count - 1,
        // must not exceed the mask.
        require(first && count && uint64_t(*first) + *count <= handle::numberMask + 1, error::BadXrefHeader);
        lexer.QabLexSkipWhite();
        const uint64_t rows = reader.offset();
        section.subsections.push_back({uint32_t(rows), *first, *count});
        // With 3 rows from 1000 on, the last starts at 1000 + 2 * 20 = 1040. An empty subsection
        // has no row to look at, and its count - 1 would wrap.
        if (*count > 0) skipLastRow(reader, rows + uint64_t(*count - 1) * xrefRowSize);
    }
    section.trailer = TemporaryObj(QabParseObj(&doc, lexer, trailerOptions));
    require(isDict(section.trailer), error::ExpectedDict);
    return section;
}

XrefSection QabXrefStmProbe(QabDocRec& doc, QUFile file, QUFileRangeReader& reader, QabLexer& lexer) {
    const auto id = readObjectHeader(lexer);
    require(id && id->number > 0 && id->number <= handle::numberMask, error::NoXref);
    QabObjBody body = readObjectValue(doc, file, reader, *id, trailerOptions);
    const auto* stream = bodyAs<QabStreamSource>(&body);
    if (!stream) {
        // No section has taken over the parsed value yet, so its direct members are destroyed
        // before the error is thrown.
        forEachMember(body, destroyIfDirect);
        fail(error::BadXrefEntry);
    }
    XrefSection section{.trailer = TemporaryObj(stream->dictionary), .stream = *stream};
    require(getName(section.trailer, atom::Type) == atom::XRef, error::BadXrefEntry);
    return section;
}

/// Takes the number that `text` starts with, after any spaces; 0 if there is none.
uint32_t takeNumber(std::string_view& text) {
    while (text.starts_with(' ')) text.remove_prefix(1);
    // from_chars leaves this 0 if there are no digits or they exceed 32 bits. In the latter case
    // it still passes over them, so the next call finds the number behind.
    uint32_t number = 0;
    text.remove_prefix(std::from_chars(text.begin(), text.end(), number).ptr - text.begin());
    return number;
}

}  // namespace

std::optional<uint32_t> XrefSection::offsetAt(QUAtom key) const {
    const QabObj value = get(trailer, key);
    // A negative integer wraps in the cast: -1 gives 4294967295.
    return isInteger(value) && asInt(value) != 0 ? std::optional(uint32_t(*asInt(value))) : std::nullopt;
}

// Goes backwards in blocks of up to 2048 bytes, and the last match in a block wins. Each further
// block reaches 9 bytes into the one before, so a keyword across the border is found. From 5000,
// the blocks are 2952 to 5000, 913 to 2961 and 0 to 922.
std::optional<uint32_t> lastStartxref(QUFileRangeReader& reader, uint32_t searchEnd) {
    std::array<uint8_t, 2048> block;
    for (uint64_t end = searchEnd;;) {
        const uint64_t start = end - std::min<uint64_t>(end, block.size());
        reader.seek(start);
        const size_t found = asText(ByteView(block.data(), reader.read(block.data(), end - start))).rfind(startxref);
        if (found != std::string_view::npos) return uint32_t(start + found);
        if (start == 0) return std::nullopt;
        end = start + startxref.size();
    }
}

std::optional<uint32_t> QabFindStartxref(QUFileRangeReader& reader, uint32_t searchEnd) {
    const auto keyword = lastStartxref(reader, searchEnd);
    if (!keyword) return std::nullopt;
    // The search leaves the reader behind the block it read last, not behind the keyword.
    reader.seek(uint64_t(*keyword) + startxref.size());
    const auto offset = QabLexer(reader).QabLexScan().asUnsigned();
    require(offset.has_value(), error::ExpectedNumber);
    return offset;
}

XrefSection readXrefSection(QabDocRec& doc, QUFile file, QUFileRangeReader& reader, uint64_t position) {
    reader.seek(position);
    QabLexer lexer(reader);
    // A digit begins the object header of a stream. That header is still to be read, so a token is
    // taken here only for a table.
    const bool isTable = !isDigit(lexer.QabLexSkipWhite());
    require(!isTable || lexer.QabLexScan().kind == QabToken::Xref, error::NoXref);
    XrefSection section = isTable ? QabXrefTableScan(doc, reader, lexer) : QabXrefStmProbe(doc, file, reader, lexer);
    section.end = reader.offset();
    return section;
}

XrefRow readXrefRow(Stream& reader) {
    // After a short read the last byte stays zero, which makes the row Ignored.
    std::array<uint8_t, rowTextSize> bytes{};
    reader.read(bytes);
    // Takes line ends of any length, and stops at the next row or keyword.
    for (int next = reader.peekByte(); next != Stream::End && next <= ' '; next = reader.peekByte()) reader.consume(1);

    std::string_view text = asText(bytes);
    XrefRow row{.type = text.back() == 'n' ? XrefRow::InUse : text.back() == 'f' ? XrefRow::Free : XrefRow::Ignored};
    // The numbers are cut off the front in turn: "0000000017 00003 n" gives offset 17, then
    // generation 3.
    row.offset = takeNumber(text);
    row.generation = uint16_t(takeNumber(text));
    return row;
}

QabObj detachFromTrailer(QabObj trailer, QUAtom key) {
    const LockedForChange locked(trailer);
    const QabObj value = locked.dict()->remove(key).value_or(nullObj);
    // A direct value would otherwise still have the trailer as its parent.
    QabDirectSetParent(locked.doc(), value, nullObj);
    return value;
}

void readWrapperOffset(QabDocRec& doc, const XrefSection& section) {
    const QabObj wrapper = get(section.trailer, "Wrapper"_atom);
    const auto handler = getName(wrapper, atom::Type);
    // Without a provider that has this handler, the wrapper offset stays as it was. The wrapper's
    // own entry goes before that of the trailer, and 0 stands for neither.
    if (handler && cryptProvider() && cryptProvider()->hasHandler(*handler))
        doc.file.wrapperOffset =
            getInt(wrapper, "WrapperOffset"_atom).value_or(int32_t(section.offsetAt("WrapperOffset"_atom).value_or(0)));
}

}  // namespace nimbrel
