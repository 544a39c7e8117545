/*
 * Opens a linearized file that may still be arriving and requests byte ranges ahead of the reads
 * that need them. Opening takes the linearization dictionary and the newest cross-reference
 * section; if that is a table, entries it leaves unused are marked RowUnread. Later calls fill
 * marked entries from the main table, finding each row by its object number. The Linearization
 * kept in the document ties these steps together: mainXrefOffset locates the rows, and a
 * fileLength of zero means the document was opened in the ordinary way.
 */
#include "objects/read/remote.h"

#include "objects/read/lexer.h"
#include "objects/read/loader.h"
#include "objects/read/open.h"
#include "objects/read/xref.h"

namespace nimbrel {
namespace {

// The cast undoes the signed storage of large offsets: 3,000,000,000 is held as -1,294,967,296 and
// comes back unchanged.
uint32_t unsignedValue(QabObj number) {
    require(isInteger(number), error::BadHintData);
    return uint32_t(*asInt(number));
}

Linearization QabLinParse(QabObj dict) {
    require(has(dict, atom::Linearized), error::BadHintData);
    // hintStream stays null here; QabDocOpenRemote sets it once the file has been prefetched.
    return {.fileLength = unsignedValue(get(dict, atom::L)),
            .hintOffset = unsignedValue(at(get(dict, atom::H), 0)),
            .hintLength = unsignedValue(at(get(dict, atom::H), 1)),
            .firstPageObject = unsignedValue(get(dict, atom::O)),
            .firstPageEnd = unsignedValue(get(dict, atom::E)),
            .pageCount = unsignedValue(get(dict, atom::N)),
            .mainXrefOffset = unsignedValue(get(dict, atom::T))};
}

Linearization readLinearization(QabDocRec& doc) {
    doc.reader.seek(doc.file.headerOffset);
    QabLexer lexer(doc.reader);
    QabToken token = lexer.QabLexScan();
    // Passes over the object number, generation and keyword before the dictionary; the check for
    // End stops the loop on a file without one.
    for (; token.kind != QabToken::DictOpen; token = lexer.QabLexScan())
        require(token.kind != QabToken::End, error::BadHintData);
    return QabLinParse(TemporaryObj(QabParseObj(&doc, lexer, token, {.isTrailer = true})));
}

QabObj findHintStream(QabDocRec& doc) {
    // Offsets in the dictionary count from the PDF header, and adding in 64 bits keeps the sum
    // from wrapping.
    doc.reader.seek(uint64_t(doc.file.linearization.hintOffset) + doc.file.headerOffset);
    QabLexer lexer(doc.reader);
    const auto id = readObjectHeader(lexer);
    require(id.has_value(), error::BadHintData);
    return referenceTo(doc, id->number, id->generation);
}

void markRowsUnread(QabDocRec& doc) {
    // Bounds the entries created below by the rows that the file has room for, so a false Size
    // cannot demand a huge table.
    require(doc.entries.count() <= doc.file.length / xrefRowSize, error::BadXrefHeader);
    for (uint32_t number = 1; number < doc.entries.count(); ++number)
        if (QabObjEntry& entry = doc.entries.obtain(number); !entry.used()) entry.set(QabObjEntry::RowUnread);
}

/// Reads rows of the main table into the entries that still lack theirs.
void QabXrefReadRowsAt(QabDocRec& doc, uint32_t first, uint32_t count) {
    // T is the offset of the line end before the first row.
    doc.reader.seek(uint64_t(doc.file.linearization.mainXrefOffset) + doc.file.headerOffset +
                    uint64_t(first) * xrefRowSize);
    // Moves from the line end onto the first digit of the row, since readXrefRow must start
    // exactly there.
    QabLexer(doc.reader).QabLexSkipWhite();
    for (uint64_t number = first; number < std::min<uint64_t>(uint64_t(first) + count, doc.entries.count()); ++number) {
        // Read even for an entry that is then skipped, to keep the reader in step with `number`.
        const XrefRow row = readXrefRow(doc.reader);
        QabObjEntry* entry = doc.entries.find(uint32_t(number));
        // An entry without the mark has its place already, perhaps from the newer section, and an
        // older row must not replace it.
        if (!entry || !entry->has(QabObjEntry::RowUnread)) continue;
        if (row.type == XrefRow::InUse) entry->placeAt(row.offset + doc.file.headerOffset, row.generation);
        if (row.type == XrefRow::Free) entry->set(QabObjEntry::RowUnread, false);
    }
}

}  // namespace

QabDoc QabDocOpenRemote(QUFile file, const QabDocOpenParams& params) {
    constexpr uint32_t tailLength = 200;
    ObjectsPtr doc = QabDocRecordNew();
    // Declared after `doc`, so a failure releases the lock before the record is destroyed.
    const DocLock lock(doc->lock);
    if (file)
        setSourceFile(*doc, file);
    else
        setSourceFile(*doc, openFile(params.fileSys, params.path, fileMode::Read));
    const auto header = QabDocProbeHeader(doc->source, params.header);
    require(header && header->linearized, error::NoHeader);
    adoptHeader(*doc, *header);

    Linearization& values = doc->file.linearization = readLinearization(*doc);
    // For 1000 bytes the tail starts at 800; for 150 it starts at 0, where a plain subtraction
    // would wrap.
    const uint32_t tailStart = doc->file.length - std::min(doc->file.length, tailLength);
    prefetchRanges(doc->source, {{{0, values.firstPageEnd}, {tailStart, doc->file.length - tailStart}}});
    values.hintStream = findHintStream(*doc);

    const auto start = QabFindStartxref(doc->reader, doc->file.length);
    require(start.has_value(), error::NeedsRepair);
    QabTrailerRead(*doc, *start, Sections::NewestTableOnly);
    // With a stream as newest section, QabTrailerRead has followed Prev despite NewestTableOnly,
    // so no rows are left to mark.
    if (!doc->file.newestSectionIsStream) markRowsUnread(*doc);
    return doc.release();
}

const Linearization& linearizationOf(QabDoc doc) { return doc->file.linearization; }

void QabByteRangesMerge(std::vector<ByteRange>& ranges) {
    std::erase_if(ranges, [](const ByteRange& range) { return range.length == 0; });
    std::ranges::stable_sort(ranges, {}, &ByteRange::offset);
    std::vector<ByteRange> merged;
    for (size_t i = 0; i < ranges.size(); ++i) {
        merged.push_back(ranges[i]);
        // Stepping `i` past the partner limits a join to two: {0,10}, {10,5}, {15,5} become
        // {0,15}, {15,5}. Overlapping ranges stay apart.
        if (i + 1 < ranges.size() && uint64_t(ranges[i].offset) + ranges[i].length == ranges[i + 1].offset)
            merged.back().length += ranges[++i].length;
    }
    ranges = std::move(merged);
}

bool QabDocRequestByteRanges(QabDoc doc, std::vector<ByteRange> data, std::vector<ByteRange> xrefRows) {
    const DocLock lock(doc->lock);
    const uint32_t table = doc->file.linearization.mainXrefOffset;
    return doc->source && !attempt([&] {
               QabByteRangesMerge(xrefRows);
               QabByteRangesMerge(data);
               prefetchRanges(doc->source, xrefRows);
               prefetchRanges(doc->source, data);
               // Turns bytes into rows: with 20-byte rows and the table at 5000, offset 5040 and
               // length 60 give three rows from object 2. The comparison keeps the subtraction
               // from wrapping.
               for (const ByteRange& rows : xrefRows)
                   if (rows.offset >= table)
                       QabXrefReadRowsAt(*doc, (rows.offset - table) / xrefRowSize, rows.length / xrefRowSize);
           });
}

void QabDocFetchAllObjects(QabDoc doc) {
    const DocLock lock(doc->lock);
    if (doc->file.linearization.fileLength == 0) return;
    prefetchRanges(doc->source, {{{0, doc->file.length}}});
    if (!doc->file.newestSectionIsStream) QabXrefReadRowsAt(*doc, 0, doc->file.objectCount);
}

void fetchUnreadRow(QabDoc doc, uint32_t number) {
    constexpr uint32_t rowsAtOnce = 16;
    QabXrefReadRowsAt(*doc, number, rowsAtOnce);
    const QabObjEntry* entry = doc->entries.findUsed(number);
    // A free row leaves no object to fetch.
    if (!entry) return;

    // The objects of the main table lie in the order of their numbers, and the table behind them.
    const QabObjEntry* last = doc->entries.findUsed(number + rowsAtOnce - 1);
    // If objects 40 and 55 lie at 9000 and 12000, a call for 40 fetches 3000 bytes, up to but not
    // including object 55.
    const uint32_t end = last && last->offset > entry->offset ? last->offset : doc->file.linearization.mainXrefOffset;
    if (end > entry->offset) QabDocRequestByteRanges(doc, {{entry->offset, end - entry->offset}}, {});
}

}  // namespace nimbrel
