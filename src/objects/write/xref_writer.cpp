// Writes cross-reference tables and their trailers.
#include "objects/document_record.h"
#include "objects/write/writer.h"

namespace nimbrel {
namespace {

// Fills a template of zeros from the right, so every row is exactly 20 bytes. The largest uint32_t
// has ten digits and the largest uint16_t five, so neither loop can leave its field. Offset 1234
// of generation 0 becomes "0000001234 00000 n " and the carriage return.
void writeRow(OutputSink& out, uint32_t offset, uint16_t generation, char type) {
    constexpr size_t offsetEnd = 9, generationEnd = 15, typeColumn = 17;
    char row[] = "0000000000 00000 n \r";
    for (char* digit = row + offsetEnd; offset > 0; offset /= 10) *digit-- = char('0' + offset % 10);
    for (char* digit = row + generationEnd; generation > 0; generation /= 10) *digit-- = char('0' + generation % 10);
    row[typeColumn] = type;
    out.write(row);
}

/// Writes a subsection for each run of numbers that were written, with `shift` added to their offsets, or destroyed.
void writeRuns(OutputSink& out, QabDoc doc, std::span<const uint32_t> offsets, uint32_t shift) {
    const auto free = [&](uint32_t number) { return QabDocObjIsFree(doc, number); };
    // The number at `end` has already failed the test, so the next run can start after it. If only
    // 4, 5 and 8 qualify, the headers are "4 2" and "8 1".
    for (uint32_t first = 0, end = 0; first < offsets.size(); first = end + 1) {
        for (end = first; end < offsets.size() && (offsets[end] != notWritten || free(end));) ++end;
        if (end > first) QabDocWriteFormat(out, "%u %u\r", first, end - first);
        for (uint32_t number = first; number < end; ++number) {
            const bool isFree = free(number);
            // A free number may still hold `notWritten`, so its offset must not be used; the row
            // gets 0 instead.
            writeRow(out, isFree ? 0 : offsets[number] + shift, QabDocGetObjGeneration(doc, number),
                     isFree ? 'f' : 'n');
        }
    }
}

// The hex flag must be set before the trailer is written. It is set on the strings of the ID array
// themselves and is not taken back here.
void writeTrailer(OutputSink& out, QabObj trailer) {
    for (const QabObj part : elementsOf(get(trailer, atom::ID)))
        if (isString(part)) QabStringSetHexFlag(part, true);
    out.write("trailer\r");
    writeObjectValue(out, trailer);
    out.write("\r");
}

void writeStartxref(OutputSink& out, uint32_t offset) { QabDocWriteFormat(out, "startxref\r%u\r%%%%EOF\r", offset); }

}  // namespace

// Each step takes one number and the free ones that follow it. With 300 numbers, of which 10 to
// 249 are free, the result is [0, 10) and [250, 300).
std::vector<std::pair<uint32_t, uint32_t>> listedNumbers(uint32_t count,
                                                         const std::function<bool(uint32_t number)>& isFree) {
    constexpr uint32_t longRun = 100;
    std::vector<std::pair<uint32_t, uint32_t>> listed;
    for (uint32_t first = 0, end = 0; first < count; first = end) {
        // The last number is always listed: the size of a file is one more than that.
        for (end = first + 1; end + 1 < count && isFree(end);) ++end;
        // The run counts the number that starts it, so 100 or more free followers are dropped and
        // 99 are kept. The first number stays because it may be in use.
        const uint32_t listedEnd = end - first > longRun ? first + 1 : end;
        if (!listed.empty() && listed.back().second == first)
            listed.back().second = listedEnd;
        else
            listed.emplace_back(first, listedEnd);
    }
    return listed;
}

uint32_t QabWriteXrefFull(OutputSink& out, QabDoc doc, std::span<const uint32_t> offsets, QabObj trailer,
                          const XrefOptions& options) {
    const DocLock lock(doc->lock);
    const uint32_t start = QabDocWriteFormat(out, "xref\r");
    // Number 0 heads the list of free numbers, whatever `offsets` says of it.
    const auto isFree = [&](uint32_t number) { return number == 0 || offsets[number] == notWritten; };
    const auto runs = listedNumbers(uint32_t(offsets.size()), isFree);
    std::vector<uint32_t> freeNumbers;
    // Each free row names the next free number, so they are all collected before the first row is
    // written. Numbers that the runs leave out do not enter the chain.
    for (const auto& [first, end] : runs)
        for (uint32_t number = first; number < end; ++number)
            if (isFree(number)) freeNumbers.push_back(number);
    // That closes the list.
    freeNumbers.push_back(0);

    if (runs.empty()) out.write("0 0\r");
    for (size_t next = 0; const auto& [first, end] : runs) {
        QabDocWriteFormat(out, "%u %u\r", first, end - first);
        for (uint32_t number = first; number < end; ++number) {
            // `next` goes on across runs and is raised first, to step past the number's own entry.
            // If 0, 3 and 7 are free, their rows name 3, 7 and 0. Excluded numbers stay outside
            // this chain.
            if (isFree(number))
                writeRow(out, freeNumbers[++next], number == 0 ? UINT16_MAX : 0, 'f');
            else if (options.excluded && number < options.excluded->size() && (*options.excluded)[number])
                writeRow(out, 0, UINT16_MAX, 'f');
            else
                writeRow(out, offsets[number], QabDocGetObjGeneration(doc, number), 'n');
        }
    }
    writeTrailer(out, trailer);
    if (options.withStartxref) writeStartxref(out, start);
    return start;
}

uint32_t QabWriteXrefIncr(OutputSink& out, QabDoc doc, std::span<const uint32_t> offsets, QabObj trailer) {
    const DocLock lock(doc->lock);
    const uint32_t start = QabDocWriteFormat(out, "xref\r");
    // Turns a position in this output into one counted from the file's header. With a base of 5000
    // and a header offset of 10, position 200 is written as 5190, but the function still returns
    // 200.
    const uint32_t shift = out.base - doc->file.headerOffset;
    writeRuns(out, doc, offsets, shift);
    writeTrailer(out, trailer);
    writeStartxref(out, start + shift);
    return start;
}

uint32_t QabWriteXrefAutosave(OutputSink& out, QabDoc doc, std::span<const uint32_t> offsets, uint32_t previous) {
    const uint32_t start = QabDocWriteFormat(out, "xref\r");
    writeRuns(out, doc, offsets, 0);
    QabDocWriteFormat(out, "trailer\r<</Size %zu", offsets.size());
    // The first append has no table before it, so leaving out Prev ends the chain there.
    if (previous != 0) QabDocWriteFormat(out, "/Prev %u", previous);
    if (const QabObj info = doc->trailer.info; handle::isIndirect(info))
        QabDocWriteFormat(out, "/Info %u %u R", handle::number(info), handle::generation(info));
    out.write(">>\r");
    writeStartxref(out, start);
    return start;
}

}  // namespace nimbrel
