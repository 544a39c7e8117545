// Appends an update to a file: the changed objects, and a section of cross-references that points back at the last.
#include "document/info.h"
#include "edit/page_contents.h"
#include "objects/copy.h"
#include "save/file_id.h"
#include "save/rebind.h"
#include "save/save_target.h"
#include "save/writers.h"
#include "save/xref_stream.h"
#include "security/prepare_save.h"

namespace nimbrel {
namespace {

// Both ways of saving put the update behind the old bytes with appendUpdate() and end in finish().
// The first fills written_ and streams_, from which the second learns what the document can now
// read from the file and what still waits for a later save.
class IncrementalWriter {
public:
    explicit IncrementalWriter(const SaveJob& job)
        : job_(job), objects_(job.objects), hasChanges_(QDDocGetFlags(job.doc) & QDDocFlagChanged) {}

    void saveInPlace() {
        const QUFile file = job_.doc->file;
        require(QUFileGetFileSys(file) == QUGetDefaultFileSys(), error::Internal);
        reopenForUpdate(job_.doc);
        // Runs on every way out, also after a failure.
        const ScopeExit readOnlyAgain([&] { QUFileReopen(file, fileMode::Read); });
        if (!hasChanges_) return;

        const uint32_t length = QUFileGetEOF(file);
        // Guards end in reverse order, so after a failure the file is cut back to its old length
        // while it is still open for writing.
        ScopeExit cutBack([&] { QUFileSetEOF(file, length); });
        appendUpdate(file, length);
        finish(file, [&] {
            QUFileFlush(file);
            // Only after the flush is the update sure to stay. Until then any failure, also one in
            // prepareCommit(), restores the old length.
            cutBack.dismiss();
            return SavedFile{.isAtHome = true};
        });
    }

    void saveToOtherFile() {
        SaveTarget target(job_);
        const uint32_t length = copyFileContents(job_.doc->file, target.output());
        // Without changes the other file is a plain copy, and it still goes through finish() to be
        // committed.
        if (hasChanges_) appendUpdate(target.output(), length);
        finish(target.output(), [&] { return SavedFile{target.commit(), target.isOwnFile()}; });
    }

private:
    void appendUpdate(QUFile file, uint32_t position) {
        requireCiphersForUpdate(job_.doc);
        // Making entries indirect can add objects, so the objects are counted only after this.
        makeTrailerEntriesIndirect(objects_);
        id_.emplace(job_.doc);
        // An update keeps to the kind of section that the file ended with.
        const bool asStream = objects_->file.newestSectionIsStream;
        const auto count = QabDocGetObjCount(objects_);

        OutputSink out(file, position);
        // These records serve to rebind the document to the written file, which a copy does not
        // do.
        if (!job_.has(QDSaveCopy)) out.streams = &streams_;
        job_.followMarkedObjects(out);
        out.write("\r\n");
        // The older objects stay in the file as they are, so the update has to use the encryption
        // they were read with. A cross-reference stream needs one more number: with a count of 50
        // it becomes object 50.
        BodyWriter body(objects_, out, count + asStream, CryptMode::Read);
        writeChangedObjects(body, count);

        // A repair finds Info by the trailer, which refers only to what can be read. So there is something for now.
        const bool isLost = isInfoLost(job_.doc);
        const uint32_t info = handle::number(objects_->trailer.info);
        if (isLost) replaceBody(*objects_, info, DictBody());
        // The empty dictionary serves only this section; afterwards Info is without a body again,
        // even if writing fails.
        const ScopeExit lostAgain([&] {
            if (isLost) dropBody(objects_->entries.obtain(info));
        });
        if (asStream)
            writeStreamSection(out, body);
        else
            writeTable(out, body);
        out.flush();
        written_ = std::move(body.placements());
    }

    /// What the save itself has made is always wanted.
    bool isWanted(uint32_t number) const { return number >= job_.reachable.size() || job_.reachable[number]; }

    // Numbers that are unused, unwanted or already saved get no entry here. The older sections go
    // on answering for them.
    void writeChangedObjects(BodyWriter& body, uint32_t count) {
        for (uint32_t number = 1; number < count; ++number) {
            job_.step(number, count);
            const QabObjEntry* entry = objects_->entries.findUsed(number);
            if (!entry || !isWanted(number) || !isUnsaved(*entry)) continue;
            const QabObj object = referenceTo(*objects_, number, entry->generation);
            // A reader needs this dictionary before it can decrypt anything, so it must not be
            // encrypted itself.
            if (ObjKey(object) == ObjKey(objects_->trailer.encrypt))
                body.writeInTheClear(object);
            else
                body.writePlain(object);
        }
    }

    QabObj previousSection() const {
        // Positions in the file count from its header, which may follow other bytes: with the
        // header at 10 and the section at 5010, Prev is 5000.
        return QabNewOffsetInteger(objects_->file.newestXrefOffset - objects_->file.headerOffset);
    }

    void writeTable(OutputSink& out, const BodyWriter& body) {
        // Size counts up to the last number that the file has. New objects beyond it may have been left out.
        std::vector<uint32_t> offsets = body.offsets();
        while (offsets.size() > objects_->file.objectCount && offsets.back() == notWritten) offsets.pop_back();
        // If the file has 100 numbers, there are 105 offsets and 102 was the last written, then
        // 103 and 104 have been taken off and Size is 103.
        const TemporaryObj trailer = makeTrailer(objects_, {{atom::Size, makeInt(int32_t(offsets.size()))},
                                                            {atom::Info, objects_->trailer.info},
                                                            {atom::Root, objects_->trailer.root},
                                                            {atom::Prev, previousSection()},
                                                            {atom::ID, id_->makeArray()},
                                                            {atom::Encrypt, objects_->trailer.encrypt}});
        QabWriteXrefIncr(out, objects_, offsets, trailer);
    }

    /// The stream takes the last number.
    void writeStreamSection(OutputSink& out, BodyWriter& body) {
        const TemporaryObj trailer = makeTrailer(objects_, {{atom::Prev, previousSection()},
                                                            {atom::Root, objects_->trailer.root},
                                                            {atom::Info, objects_->trailer.info},
                                                            {atom::ID, id_->makeArray()},
                                                            {atom::Encrypt, objects_->trailer.encrypt}});
        const uint32_t headerOffset = objects_->file.headerOffset;
        const auto size = uint32_t(body.placements().size());
        // Must be set before the rows are made, since the stream has an entry for itself.
        const uint32_t start = body.placements().back().start = out.position();
        const XrefStreamRows rows = rowsOfUpdate(objects_, body.placements(), headerOffset);
        body.writeFileStream(out, size - 1, QDXRefStmBuild(objects_, rows, size, trailer));
        QabDocWriteFormat(out, "startxref\r\n%u\r\n%%%%EOF\r\n", start - headerOffset);
    }

    /// Changed objects that nothing refers to yet. A later update writes them.
    void retainObjectsLeftOut(Rebinding& rebinding) const {
        objects_->entries.forEachUsed([&](uint32_t number, const QabObjEntry& entry) {
            // After a save without changes written_ is empty, so each unsaved object is retained.
            const bool wasWritten = number < written_.size() && written_[number].isPlain();
            if (isUnsaved(entry) && !wasWritten) rebinding.retain(number);
        });
    }

    /// `commit` is the last step that can fail.
    template <class Commit>
    void finish(QUFile written, Commit commit) {
        job_.prepareCommit();
        // A copy is done once it is committed; the document stays with its present file and its
        // changes stay unsaved.
        if (job_.has(QDSaveCopy)) return void(commit());
        {
            const Draft::Aside aside(job_.draft.get());
            QDEDocReleasePageContents(objects_);
        }
        Rebinding rebinding(*objects_, written, std::move(streams_), Rebinding::Key::Same);
        retainObjectsLeftOut(rebinding);
        // commit() runs before moveToSavedFile() is entered, so if it fails the document has not
        // been moved.
        moveToSavedFile(job_, rebinding, commit(), job_.tidies ? 0 : QDDocFlagNoNewInfo);
    }

    const SaveJob& job_;
    QabDoc objects_;
    bool hasChanges_;
    std::optional<FileId> id_;
    // Filled at the end of appendUpdate(), when the section no longer needs the placements.
    Placements written_;
    std::vector<WrittenStream> streams_;
};

}  // namespace

void QDDocWriteIncremental(const SaveJob& job) {
    const QUFileSys sourceFileSys = QUFileGetFileSys(job.doc->file);
    require(!job.updatesOnlyDefaultFileSys || sourceFileSys == QUGetDefaultFileSys(), error::Internal);
    if (job.has(QDSaveIncrementalToPath)) {
        // A path that leads to the document's own file must not be handled as another file, which
        // would be written while it is being read. Such a save goes on in place, and so it cannot
        // be a copy or name another file system.
        if (!isOwnFile(job.doc, job.params.fileSys, job.params.path)) return IncrementalWriter(job).saveToOtherFile();
        require(!job.has(QDSaveCopy) && job.params.fileSys == sourceFileSys, error::CannotWrite);
    }
    return IncrementalWriter(job).saveInPlace();
}

}  // namespace nimbrel
