// The front of a linearized file and its hint stream describe what follows them. So the body is written first, behind
// room for the front, and is then moved on by the length of the hint stream.
//
//     with tables:   front, catalog, hints, Encrypt, opening, first page, later pages, groups, main table
//     with streams:  front, hints, catalog, Encrypt, opening, first page, later pages, groups, main stream
//
// The front holds the header, the linearization dictionary and the first page's cross-references.
#include "save/linearized/assembly.h"

#include "objects/handle.h"
#include "save/linearized/hint_stream.h"
#include "save/xref_stream.h"

namespace nimbrel {
namespace {

// Only the front with tables counts this; the one with a stream is reckoned from
// firstStreamOffset.
constexpr uint32_t headerLength = 14;
/// Where the first page's cross-references start, which is what the file's last startxref says.
constexpr uint32_t firstTableOffset = 173;
// The same for a front with a stream. What comes before it has to end by byte 214, which leaves
// two bytes for the line end.
constexpr uint32_t firstStreamOffset = 216;

// Fills with spaces up to a position that was fixed beforehand. Text that already reaches past it
// means that the room was reckoned too small, which is an internal error.
void padTo(OutputSink& out, uint32_t position) {
    require(out.position() <= position, error::Internal);
    out.write(std::string(position - out.position(), ' '));
}

/// Moves the bytes from `start` up to `end` further into the file, the last ones first.
void moveBytes(QUFile file, uint32_t start, uint32_t end, uint32_t distance) {
    constexpr uint32_t blockSize = 128 * 1024;
    // Positions are 32 bits wide, so the moved end has to fit as well.
    require(end < UINT32_MAX - distance, error::DiskFull);
    Bytes buffer(blockSize);
    // If the distance is shorter than the range, the target overlaps the source, and going
    // forwards would overwrite bytes not yet read. Of 300 KiB, the last 128 KiB move first, then
    // the 128 KiB before them, then the first 44 KiB.
    while (end > start) {
        const auto block = std::span(buffer).first(std::min(end - start, blockSize));
        end -= uint32_t(block.size());
        require(readFileAt(file, end, block) == block.size(), error::FileIO);
        QUFileSetPos(file, end + distance);
        writeFile(file, block);
    }
}

// The placements in body_ tie the steps together: the hint stream is made from those of the body
// and then shifts them, and both cross-reference sections are written from the shifted ones.
class Assembly {
public:
    Assembly(const SaveJob& job, NewFile& file, const OrderRequest& request, const ObjectOrder& order,
             const NumberPlan& plan)
        : job_(job),
          file_(file),
          request_(request),
          order_(order),
          plan_(plan),
          usesStreams_(request.layout == Layout::Streams),
          frontLength_(usesStreams_ ? frontLengthWithStream() : frontLengthWithTable()),
          out_(file.output(), frontLength_),
          body_(job.objects, out_, plan.size, file.security().encryption(), plan.numberMap) {}

    // The order matters. The hint stream needs the finished body, the main section needs the
    // shifted placements, and the front comes last because it states the file's length and where
    // the hints, the first page's end and the main section are.
    void run(ProgressTicker& progress) {
        out_.streams = file_.streams();
        job_.followMarkedObjects(out_);
        writeBody(progress);
        insertHintStream();
        if (usesStreams_)
            writeMainStream();
        else
            writeMainTable();
        // writeAt goes straight to the file, so the sink's buffer is emptied first.
        out_.flush();
        writeAt(0, makeFront().buffered());
    }

private:
    // The first section runs from the linearization dictionary's number to the end of the
    // numbering, and the main one covers the numbers below. With size 50 and dictionary number 38
    // there are 12 rows, 38 to 49.
    uint32_t firstPageRows() const { return plan_.size - plan_.linearizationNumber; }
    Placement& placementOf(uint32_t number) { return body_.placements()[number]; }

    // A row takes 20 bytes in either form that writeRows prints, so the length is known before any
    // position is. With 10 rows and a permanentLength of 16 it is 14 + 379 + 200 + 32 = 625.
    uint32_t frontLengthWithTable() const {
        constexpr uint32_t rowLength = 20, fixedText = 379;
        return headerLength + fixedText + firstPageRows() * rowLength + 2 * uint32_t(file_.id().permanentLength());
    }

    // The stream's rows hold positions that are not known yet, so this takes the greater of two
    // estimates. With 20 rows and a trailer of 150 bytes they are 456 and 460, and the front gets
    // 216 + 460 = 676 bytes. writeFirstStream pads what is left over.
    uint32_t frontLengthWithStream() const {
        constexpr uint32_t usualRowRoom = 10, usualRoom = 256;
        // What the stream can take at most, which a long identifier makes more than the usual room.
        constexpr uint32_t longestRow = 7, longestFixedText = 170;
        OutputSink trailer;
        writeObjectValue(trailer, firstStreamTrailer(0), plan_.numberMap);
        return firstStreamOffset + std::max(usualRoom + firstPageRows() * usualRowRoom,
                                            longestFixedText + trailer.position() + firstPageRows() * longestRow);
    }

    void writeAt(uint32_t position, std::string_view text) const {
        QUFileSetPos(file_.output(), position);
        writeFile(file_.output(), asBytes(text));
    }

    // The body

    void writeBody(ProgressTicker& progress) {
        // The section's highest number has to be written last, since the dictionary takes the end
        // of the first page from it.
        const auto writeSection = [&](const Section& section) {
            for (const QabObj object : section.plain) body_.writePlain(object);
            body_.writeObjectStreams(section.packed, section.firstStreamNumber());
            progress.tick();
        };

        // This line end lies behind the place for the hints, so it parts them from the catalog
        // once they are inserted.
        if (usesStreams_) out_.write("\r\n");
        body_.writePlain(QabDocGetRoot(job_.objects));
        // With tables the catalog stays in front of the hints and is not moved; with streams the
        // whole body is.
        hintPosition_ = usesStreams_ ? frontLength_ : out_.position();
        if (!usesStreams_ && plan_.firstXrefNumber != 0) writeHybridStream();
        // A reader needs the encryption dictionary before it can decrypt anything.
        for (const QabObj object : plan_.security.plain) body_.writeInTheClear(object);
        writeSection(plan_.opening);
        writeSection(plan_.firstPage);
        std::ranges::for_each(plan_.laterPages, writeSection);
        std::ranges::for_each(plan_.groups, writeSection);
        // insertHintStream reads the body back from the file, so nothing may be left in the
        // buffer.
        out_.flush();
    }

    /// It lists only the packed objects of the structure, whose places follow from the plan.
    void writeHybridStream() {
        const Section& structure = plan_.groups[NumberPlan::Structure];
        XrefStreamRows rows;
        // The rows have to match how writeObjectStreams fills the streams later. The object at i =
        // 2 * objectsPerStream + 3 is in the third stream, firstStreamNumber() + 2, at index 3.
        for (uint32_t i = 0; i < structure.packed.size(); ++i) {
            rows.push_back({plan_.firstPackedNumber + i, XrefStreamRow::Packed,
                            structure.firstStreamNumber() + uint32_t(i / objectsPerStream),
                            uint32_t(i % objectsPerStream)});
        }
        placementOf(plan_.firstXrefNumber).start = out_.position();
        body_.writeFileStream(out_, plan_.firstXrefNumber, QDXRefStmBuild(job_.objects, rows, plan_.size));
    }

    // The length is known only once the stream is built, so it is built in memory first, from
    // placements that do not count it. With 300 bytes of hints at 1000, an object at 940 stays and
    // one at 1000 goes to 1300.
    void insertHintStream() {
        OutputSink hints;
        body_.writeFileStream(hints, plan_.hintNumber,
                              QDHintStreamMake(job_.objects, order_, plan_, body_.placements()));
        const uint32_t length = hints.position();
        moveBytes(file_.output(), hintPosition_, out_.position(), length);
        writeAt(hintPosition_, hints.buffered());
        out_ = OutputSink(file_.output(), out_.position() + length);

        for (Placement& placement : body_.placements()) {
            // A packed object is found through its stream and has no position of its own to move.
            if (!placement.isPlain() || placement.start < hintPosition_) continue;
            placement.start += length;
            placement.end += length;
        }
        // Set after the loop, which would otherwise move the hint stream by its own length.
        placementOf(plan_.hintNumber) = {hintPosition_, hintPosition_ + length};
        const auto moveOn = [&](uint32_t& position) { position += position >= hintPosition_ ? length : 0; };
        for (SaveJob::Report& report : job_.reports) moveOn(report.position);
        if (file_.streams())
            for (WrittenStream& stream : *file_.streams()) moveOn(stream.position);
    }

    // The cross-references of the later pages and the groups

    void writeMainStream() {
        const uint32_t size = plan_.linearizationNumber;
        // The start of the stream serves both as Prev and as T. It is noted before the rows are
        // read from the placements.
        mainSection_ = firstMainRow_ = placementOf(plan_.mainXrefNumber).start = out_.position();
        body_.writeFileStream(out_, plan_.mainXrefNumber,
                              QDXRefStmBuild(job_.objects, rowsOfRange(body_.placements(), 0, size), size));
        // Reading starts at the first page's section, whose Prev leads on to this one.
        QabDocWriteFormat(out_, "startxref\r%u\r%%%%EOF\r", firstStreamOffset);
    }

    void writeMainTable() {
        const uint32_t size = plan_.linearizationNumber;
        mainSection_ = QabDocWriteFormat(out_, "xref\r0 %u\r", size);
        // If the section starts at 50000 and size is 120, the text before the rows takes 11 bytes,
        // and this is 50010, the place of its last line end.
        firstMainRow_ = out_.position() - 1;
        writeRows(out_, 0, size);
        const TemporaryObj trailer =
            makeTrailer(job_.objects, {{atom::Size, makeInt(int32_t(size))}, {atom::ID, file_.id().makeArray()}});
        writeTrailer(out_, trailer, firstTableOffset);
    }

    // A packed object is listed as free; the hybrid stream, if there is one, says where those of
    // the structure are. Both forms have the same length, which frontLengthWithTable counts on.
    void writeRows(OutputSink& out, uint32_t first, uint32_t end) {
        for (uint32_t number = first; number < end; ++number) {
            if (const Placement& placement = placementOf(number); placement.isPlain())
                QabDocWriteFormat(out, "%010u 00000 n\r\n", placement.start);
            else
                out.write("0000000000 65535 f\r\n");
        }
    }

    void writeTrailer(OutputSink& out, QabObj trailer, uint32_t startxref) const {
        out.write("trailer\r\n");
        writeObjectValue(out, trailer, plan_.numberMap);
        QabDocWriteFormat(out, "\rstartxref\r%u\r%%%%EOF\r", startxref);
    }

    // The front

    OutputSink makeFront() {
        OutputSink front;
        writeHeader(front, file_.version());
        front.write(usesStreams_ ? "\r\n" : " \r");
        // Comes before the cross-references because it notes its own place, which they list.
        writeLinearizationDictionary(front);
        if (usesStreams_)
            writeFirstStream(front);
        else
            writeFirstTable(front);
        return front;
    }

    // L is right only because the main section is already written. The first page's section must
    // not be empty, as E is the end of its last object.
    void writeLinearizationDictionary(OutputSink& front) {
        const Placement& hints = placementOf(plan_.hintNumber);
        placementOf(plan_.linearizationNumber).start =
            QabDocWriteFormat(front, "%u 0 obj\r<</Linearized 1/O %u/H [ %u %u]/L %u/E %u/N %zu/T %u>>\rendobj\r",
                              plan_.linearizationNumber, plan_.numberMap[handle::number(request_.pages.front())],
                              hints.start, hints.end - hints.start, out_.position(),
                              placementOf(plan_.firstPage.endNumber() - 1).end, request_.pages.size(), firstMainRow_);
    }

    // Made once with 0 to measure the front and once with the real position to write it. Both need
    // the same entries, or the measured room would be wrong.
    TemporaryObj firstStreamTrailer(uint32_t previous) const {
        return makeTrailer(job_.objects, {{atom::Prev, QabNewOffsetInteger(previous)},
                                          {atom::Encrypt, file_.security().dictionary()},
                                          {atom::Root, QabDocGetRoot(job_.objects)},
                                          {atom::Info, request_.info},
                                          {atom::ID, file_.id().makeArray()}});
    }

    void writeFirstStream(OutputSink& front) {
        constexpr std::string_view lineEnd = "\r\n";
        padTo(front, firstStreamOffset - lineEnd.size());
        front.write(lineEnd);
        placementOf(plan_.firstXrefNumber).start = firstStreamOffset;
        const XrefStreamRows rows = rowsOfRange(body_.placements(), plan_.linearizationNumber, plan_.size);
        body_.writeFileStream(front, plan_.firstXrefNumber,
                              QDXRefStmBuild(job_.objects, rows, plan_.size, firstStreamTrailer(mainSection_)));
        // The front has to fill its room exactly, since the hint stream starts at frontLength_.
        padTo(front, frontLength_ - lineEnd.size());
        front.write(lineEnd);
    }

    void writeFirstTable(OutputSink& front) {
        // The line end takes byte 172, so that xref lands on 173.
        padTo(front, firstTableOffset - 1);
        QabDocWriteFormat(front, "\rxref\r%u %u \r", plan_.linearizationNumber, firstPageRows());
        writeRows(front, plan_.linearizationNumber, plan_.size);
        // Read only now, after insertHintStream has moved the hybrid stream.
        const QabObj hybridStream =
            plan_.firstXrefNumber != 0 ? QabNewOffsetInteger(placementOf(plan_.firstXrefNumber).start) : nullObj;
        const TemporaryObj trailer = makeTrailer(job_.objects, {{atom::Encrypt, file_.security().dictionary()},
                                                                {atom::XRefStm, hybridStream},
                                                                {atom::Root, QabDocGetRoot(job_.objects)},
                                                                {atom::Info, request_.info},
                                                                {atom::Size, makeInt(int32_t(plan_.size))},
                                                                {atom::Prev, QabNewOffsetInteger(mainSection_)},
                                                                {atom::ID, file_.id().makeArray()}});
        // A reader starts from the last startxref in the file, so this one gives no position.
        writeTrailer(front, trailer, 0);
        padTo(front, frontLength_ - 1);
        front.write("\r");
    }

    // The order of declaration matters: frontLength_ is computed by methods that use the members
    // above it, and out_ starts at frontLength_.
    const SaveJob& job_;
    NewFile& file_;
    const OrderRequest& request_;
    const ObjectOrder& order_;
    const NumberPlan& plan_;
    bool usesStreams_;
    uint32_t frontLength_;
    OutputSink out_;
    BodyWriter body_;

    // What lies at or behind this position moves when the hints go in.
    uint32_t hintPosition_ = 0;
    uint32_t mainSection_ = 0;
    /// The linearization dictionary's T: the line end before the main table's first row, or the main stream.
    uint32_t firstMainRow_ = 0;
};

}  // namespace

// An Assembly serves for one run, because the shift of the placements cannot be repeated.
void assembleLinearizedFile(const SaveJob& job, NewFile& file, const OrderRequest& request, const ObjectOrder& order,
                            const NumberPlan& plan, ProgressTicker& progress) {
    Assembly(job, file, request, order, plan).run(progress);
}

}  // namespace nimbrel
