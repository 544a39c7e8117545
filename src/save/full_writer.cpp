// Writes a whole document, every object under its own number.
#include "edit/wrapper.h"
#include "features/structure/structure_objects.h"
#include "objects/copy.h"
#include "objects/document_record.h"
#include "objects/write/rebind.h"
#include "save/new_file.h"
#include "save/rebind.h"
#include "save/recompression.h"
#include "save/writers.h"
#include "save/xref_stream.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

// Table has no object streams, Stream packs all that may be packed, and Hybrid packs only objects
// of the structure tree while an ordinary table still leads to the rest.
enum class Form { Table, Stream, Hybrid };

// Object streams win when both options are set. The file's present form counts only if no option
// at all is given; any other option alone leads to Table.
Form chooseForm(const SaveJob& job) {
    if (job.hasOption(QDSaveOptionObjectStreams)) return Form::Stream;
    if (job.hasOption(QDSaveOptionHybrid)) return Form::Hybrid;
    return job.options == 0 && QabDocHasObjStreams(job.objects) ? Form::Stream : Form::Table;
}

// A requested version wins even if it is below the least one. Otherwise a document of 1.2 becomes
// 1.3 when the job tidies, and one whose major version is below 1 counts as 1.2 before that
// comparison.
PdfVersion chooseVersion(const SaveJob& job) {
    const PdfVersion least = job.tidies ? PdfVersion{1, 3} : PdfVersion{1, 0};
    const PdfVersion own = QabDocGetVersion(job.objects);
    if (job.requestedVersion) return *job.requestedVersion;
    return std::max(own.major < 1 ? PdfVersion{1, 2} : own, least);
}

/// Nothing is read from this entry, and the file is written as a whole. So the draft need not note for each page that
/// it has changed, which would take a copy of the page.
void removeProcSet(QabObj resources) {
    if (!has(resources, atom::ProcSet)) return;
    LockedForChange(resources).dict()->remove(atom::ProcSet);
}

void preparePages(const SaveJob& job) {
    const OptionalWork smaller;
    for (const QabObj page : job.pages) {
        QDSaveRecompressContents(get(page, atom::Contents), Unfiltered::Leave);
        const auto resources = getDict(page, atom::Resources);
        if (resources && job.tidies) removeProcSet(*resources);
    }
}

// A cross-reference entry for a packed object has no room for a generation, which readers take to
// be 0. So an object of another generation must stay outside.
bool QDSaveObjStmEligible(QabObj object) { return handle::generation(object) == 0 && !QDSaveObjNeedsPlain(object); }

// Gives each object number a fate, then writes the body in order of number and the
// cross-references after it. The steps of save() build on each other: classify() settles fates_
// and form_, writeFile() relies on both and sets xrefNumber_, and the side file and the commit
// look up in fates_ what was left out.
class FullWriter {
public:
    explicit FullWriter(const SaveJob& job)
        : job_(job),
          objects_(job.objects),
          file_(job, chooseVersion(job)),
          out_(file_.output()),
          info_(job.tidies && isPdfA4(job) ? nullObj : objects_->trailer.info) {
        out_.streams = file_.streams();
        job.followMarkedObjects(out_);
    }

    void save() {
        // This changes the pages, so it comes before classify(), which then judges the objects as
        // they will be written.
        preparePages(job_);
        classify();
        writeFile();
        out_.flush();
        // The objects left out are still read through the document here, so this has to happen
        // before the commit moves it to the new file.
        if (job_.keepsLeftOut) writeSideFile();
        file_.commit([&] { detachFromDropped(); },
                     [&](Rebinding& rebinding) {
                         for (const auto [number, position] : sideObjects_) rebinding.retain(number, position);
                     });
        // The document takes over the new side file only after the commit has succeeded; the
        // former one goes away with this writer. A copy leaves the document with the side file it
        // had.
        if (!job_.has(QDSaveCopy)) std::swap(objects_->sideFile, sideFile_);
    }

private:
    // Dropped has to stay first: fates_ is filled with zeros, so each number that nothing else
    // claims is Dropped, number 0 among them.
    enum class Fate : uint8_t { Dropped, Plain, InTheClear, Packed };

    struct SideObject {
        uint32_t number;
        uint32_t position;
    };

    QabObj objectAt(uint32_t number) const { return QabDocGetObjByNum(objects_, number); }

    // Either what can be reached, with info_ as a further starting point, or each object that
    // exists. The second way passes over the former file's own streams and its encryption
    // dictionary; an encryption dictionary that the new file needs comes in through clearObjects()
    // in classify().
    std::vector<bool> objectsToWrite() const {
        if (job_.writesOnlyReachable) return QabDocMarkReachable(objects_, info_);
        std::vector<bool> wanted(QabDocGetObjCount(objects_));
        for (uint32_t number = 1; number < wanted.size(); ++number) {
            const QabObj object = objectAt(number);
            wanted[number] =
                !isNull(object) && !isFileStructure(object) && ObjKey(object) != ObjKey(objects_->trailer.encrypt);
        }
        return wanted;
    }

    // A first guess, which classify() narrows: everything for Stream, nothing for Table, and the
    // structure tree's objects for Hybrid. A hybrid file without a structure tree gets nothing to
    // pack and so ends as a Table.
    std::vector<bool> objectsToPack(size_t count) const {
        std::vector<bool> packable(count, form_ == Form::Stream);
        if (const auto structure = form_ == Form::Hybrid ? QDSTreeCollectObjects(job_.doc) : std::nullopt)
            for (uint32_t number = 1; number < count; ++number) packable[number] = structure->contains(number);
        return packable;
    }

    void classify() {
        const std::vector<bool> wanted = objectsToWrite();
        // objectsToPack() reads form_, so the choice has to be made before that call.
        form_ = chooseForm(job_);
        std::vector<bool> packable = objectsToPack(wanted.size());
        const auto keepPlain = [&](QabObj object) {
            if (handle::isIndirect(object) && handle::number(object) < packable.size())
                packable[handle::number(object)] = false;
        };

        // In a hybrid file the table shows packed objects as free. A reader that knows only the
        // table must still find the catalog, so that is never packed.
        keepPlain(objects_->trailer.root);
        for (uint32_t number = 1; number < wanted.size() && form_ != Form::Table; ++number) {
            if (!wanted[number]) continue;
            const QabObj object = objectAt(number);
            if (!QDSaveObjStmEligible(object)) keepPlain(object);
            // An indirect Length stays plain, so that a reader can tell where a stream ends
            // without first unpacking another one.
            if (isStream(object)) keepPlain(get(object, atom::Length));
        }

        fates_.resize(wanted.size());
        for (uint32_t number = 1; number < wanted.size(); ++number)
            if (wanted[number]) fates_[number] = packable[number] ? Fate::Packed : Fate::Plain;
        // This follows the loop on purpose: it overrides Packed and Plain, and brings in objects
        // that were not wanted so far.
        for (const QabObj object : file_.security().clearObjects()) fates_[handle::number(object)] = Fate::InTheClear;
        // Without a packed object there is no use for the streams. As a Table the file also keeps
        // its version, which Stream would raise to 1.5.
        if (std::ranges::find(fates_, Fate::Packed) == fates_.end()) form_ = Form::Table;
    }

    /// The object streams and cross-references of the former file leave theirs to those of the new one.
    std::vector<uint32_t> numbersForStreams(size_t streamCount) {
        // The result ascends, which writeFile() needs to find the highest number at the back. Say
        // fates_ has 100 entries, three numbers are needed, and old streams had 12 and 40: the
        // result is 12, 40, 100.
        std::vector<uint32_t> numbers;
        for (uint32_t number = 1; number < fates_.size() && numbers.size() < streamCount; ++number) {
            if (fates_[number] != Fate::Dropped || !isFileStructure(objectAt(number))) continue;
            QabObjEntry& entry = objects_->entries.obtain(number);
            if (entry.generation != 0) continue;
            dropBody(entry);
            // Everything the entry said of the old stream is reset, but whether it has a draft
            // must be kept.
            entry = {.hasDraft = entry.hasDraft};
            numbers.push_back(number);
        }
        for (auto next = uint32_t(fates_.size()); numbers.size() < streamCount; ++next) numbers.push_back(next);
        return numbers;
    }

    void writeFile() {
        constexpr PdfVersion firstWithXrefStreams{1, 5};
        // Only the Stream form depends on 1.5. A hybrid file keeps its version, since older
        // readers can use its table.
        writeHeader(out_, form_ == Form::Stream ? std::max(file_.version(), firstWithXrefStreams) : file_.version());
        out_.write("\r\n");

        const auto count = uint32_t(fates_.size());
        const size_t packedCount = size_t(std::ranges::count(fates_, Fate::Packed));
        // The comparison adds one number for the cross-reference stream, which both Stream and
        // Hybrid have.
        const std::vector<uint32_t> streams = numbersForStreams(objectStreamsFor(packedCount) + (form_ != Form::Table));
        // New numbers can lie beyond the objects. With a count of 100 and streams at 12, 40 and
        // 100, the size is 101; if all numbers were reused, it stays 100.
        const uint32_t size = streams.empty() ? count : std::max(count, streams.back() + 1);
        BodyWriter body(objects_, out_, size, file_.security().encryption());
        std::vector<QabObj> packed;
        for (uint32_t number = 1; number < count; ++number) {
            job_.step(number, count);
            switch (fates_[number]) {
                case Fate::Plain: body.writePlain(objectAt(number)); break;
                case Fate::InTheClear: body.writeInTheClear(objectAt(number)); break;
                // Packed objects are only gathered here, because their streams are written in
                // groups once the plain objects are out.
                case Fate::Packed: packed.push_back(objectAt(number)); break;
                // Nothing is written, but the number keeps its generation for its entry in the
                // cross-references.
                case Fate::Dropped: body.placements()[number].generation = QabDocGetObjGeneration(objects_, number);
            }
        }
        // Each stream takes the next objectsPerStream objects and the last one takes the
        // remainder. If the limit were 100, then 250 objects would fill streams of 100, 100 and
        // 50.
        for (size_t i = 0; i < objectStreamsFor(packedCount); ++i) {
            const auto rest = std::span(packed).subspan(i * objectsPerStream);
            body.writeObjectStreams(rest.first(std::min(rest.size(), objectsPerStream)), streams[i]);
        }
        // The object streams have used the numbers before the last, so the last is left for the
        // cross-references.
        if (form_ != Form::Table) xrefNumber_ = streams.back();

        switch (form_) {
            case Form::Table: return writeTable(body);
            case Form::Stream: return writeStreamSection(body);
            case Form::Hybrid: return writeHybridSections(body);
        }
    }

    void writeTable(const BodyWriter& body) {
        const TemporaryObj trailer = makeTrailer(objects_, {{atom::Size, makeInt(int32_t(body.placements().size()))},
                                                            {atom::Info, info_},
                                                            {atom::Root, objects_->trailer.root},
                                                            {atom::ID, file_.id().makeArray()},
                                                            {atom::Encrypt, file_.security().dictionary()}});
        QabWriteXrefFull(out_, objects_, body.offsets(), trailer);
    }

    /// Returns the stream's position.
    uint32_t writeXrefStream(BodyWriter& body, QabObj trailer) {
        const auto size = uint32_t(body.placements().size());
        // The stream lists itself among the objects, so its own position must be noted before the
        // rows are built.
        const uint32_t start = body.placements()[xrefNumber_].start = out_.position();
        body.writeFileStream(out_, xrefNumber_,
                             QDXRefStmBuild(objects_, rowsOfRange(body.placements(), 0, size), size, trailer));
        return start;
    }

    void writeStreamSection(BodyWriter& body) {
        const TemporaryObj trailer = makeTrailer(objects_, {{atom::Root, objects_->trailer.root},
                                                            {atom::Info, info_},
                                                            {atom::ID, file_.id().makeArray()},
                                                            {atom::Encrypt, file_.security().dictionary()}});
        // The argument is evaluated before the call, so the stream is already in the file when
        // startxref and its position follow.
        QabDocWriteFormat(out_, "startxref\r\n%u\r\n%%%%EOF\r", writeXrefStream(body, trailer));
    }

    /// A table in which the packed objects are free, and an empty update that names the stream which has them.
    void writeHybridSections(BodyWriter& body) {
        // This stream comes first because the last trailer needs its position. It gets no trailer
        // entries, as those stand in the tables' trailers.
        const uint32_t stream = writeXrefStream(body, nullObj);
        std::vector<uint32_t> offsets = body.offsets();
        std::vector<bool> hidden(offsets.size());
        for (size_t number = 0; number < offsets.size(); ++number) {
            hidden[number] = body.placements()[number].isPacked();
            if (hidden[number]) offsets[number] = 0;
        }

        const QabObj size = makeInt(int32_t(offsets.size()));
        const QabObj root = objects_->trailer.root;
        // This section ends without startxref, since the file does not end here. Its trailer has
        // only what a reader needs to get on; the full one follows.
        const uint32_t table =
            QabWriteXrefFull(out_, objects_, offsets, makeTrailer(objects_, {{atom::Size, size}, {atom::Root, root}}),
                             {.withStartxref = false, .excluded = &hidden});
        // A reader looks in the newest section first, then in its XRefStm, and only then in Prev.
        // So one that knows XRefStm finds a packed object in the stream before it meets the free
        // entry in the table; an older one goes straight to the table.
        const TemporaryObj trailer = makeTrailer(objects_, {{atom::Size, size},
                                                            {atom::Root, root},
                                                            {atom::Info, info_},
                                                            {atom::ID, file_.id().makeArray()},
                                                            {atom::Prev, QabNewOffsetInteger(table)},
                                                            {atom::Encrypt, file_.security().dictionary()},
                                                            {atom::XRefStm, QabNewOffsetInteger(stream)}});
        QabWriteXrefFull(out_, objects_, {}, trailer);
    }

    /// Keeps the objects that nothing refers to, under the new key, for when the old file is gone.
    void writeSideFile() {
        sideFile_ = file_.target().openTemporaryFile();
        OutputSink out(sideFile_.get());
        std::vector<WrittenStream>& streams = *(out.streams = file_.streams());
        // The list already has the streams of the main file. Only those added from here on lie in
        // the side file, and the last loop sets their file accordingly.
        const size_t streamsBefore = streams.size();
        out.write("Temp\r");
        for (uint32_t number = 1; number < fates_.size(); ++number) {
            const QabObj object = fates_[number] == Fate::Dropped ? objectAt(number) : nullObj;
            if (!isNull(object) && !isFileStructure(object))
                sideObjects_.push_back({number, QabWriteObject(out, object, {file_.security().encryption()})});
        }
        out.flush();
        for (WrittenStream& stream : std::span(streams).subspan(streamsBefore)) stream.file = sideFile_.get();
    }

    // Numbers past the end were not there when the fates were settled, and count as not written.
    bool wasWritten(uint32_t number) const { return number < fates_.size() && fates_[number] != Fate::Dropped; }

    /// Elements that are on no page at the time may still be put on one, with their resources.
    void detachFromDropped() {
        // With a side file the objects left out remain readable, so nothing needs to be detached.
        if (job_.keepsLeftOut) return;
        QDEDocDetachObjects(objects_, [&](QabObj object) {
            // If an indirect object holds this one, that holder's fate decides. Otherwise all
            // references inside it must have been written; an object without references passes, as
            // all_of holds for an empty list.
            if (const uint32_t holder = numberOfHolder(object)) return wasWritten(holder);
            std::vector<QabObj> references;
            QabDocCollectRefs(object, references);
            return std::ranges::all_of(references, [&](QabObj each) { return wasWritten(handle::number(each)); });
        });
    }

    const SaveJob& job_;
    QabDoc objects_;
    // Has to be declared before out_, which is built on its output.
    NewFile file_;
    OutputSink out_;
    // Null when a tidying save makes PDF/A-4. Then neither the search for reachable objects nor
    // the trailer leads to Info.
    QabObj info_;
    Form form_ = Form::Table;
    // Stays 0 in the Table form, which has no such stream.
    uint32_t xrefNumber_ = 0;
    /// By object number.
    std::vector<Fate> fates_;
    TemporaryFile sideFile_;
    // Where each object lies in the side file. The commit hands these to the rebinding, so that
    // the document finds them there.
    std::vector<SideObject> sideObjects_;
};

}  // namespace

void QDDocWriteFull(const SaveJob& job) { FullWriter(job).save(); }

}  // namespace nimbrel
