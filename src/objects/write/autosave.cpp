// The autosave file: each append holds the objects changed since the one before, then a table that chains to it.
// The table also shows as free what has been destroyed so far.
#include <map>

#include "objects/marks.h"
#include "objects/read/lexer.h"
#include "objects/read/loader.h"
#include "objects/read/xref.h"
#include "objects/write/writer.h"

namespace nimbrel {
namespace {

constexpr size_t maxPathLength = 511;
// The single byte between the end of a section and its startxref keyword. Recovery relies on
// exactly this distance to recognise a finished section.
constexpr uint32_t lineEndSize = 1;

bool isNewToAutoSave(const QabObjEntry& entry) { return isUnsaved(entry) && !entry.has(QabObjEntry::AutoSaved); }

/// A new autosave file has none of what earlier ones were given.
void startAutoSaveAfresh(QabDocRec& doc) {
    // The path is carried over and the other members fall back to their defaults. With the
    // AutoSaved flags cleared as well, the next append writes all unsaved objects again, from
    // position 0.
    doc.autoSave = {.path = std::move(doc.autoSave.path)};
    doc.entries.forEachUsed([](uint32_t, QabObjEntry& entry) { entry.set(QabObjEntry::AutoSaved, false); });
}

/// Since the document was opened or saved.
uint32_t destroyedCountOf(QabDoc doc) {
    // Counting starts at 1, so entry 0 is left out. QabDocAutoSave compares this count with the
    // one of its last append to notice objects destroyed in between.
    uint32_t count = 0;
    for (uint32_t number = 1; number < doc->entries.count(); ++number) count += QabDocObjIsFree(doc, number);
    return count;
}

PathPtr pathFrom(const std::string& text) {
    require(!text.empty() && text.size() <= maxPathLength);
    return PathPtr(QUPathFromPlatformPath(text.c_str()));
}

FilePtr openAutoSave(const AutoSaveState& state, uint16_t mode) {
    return openFile(nullptr, pathFrom(state.path).get(), mode);
}

/// Those who clean up folders of temporary files may have removed the file, or emptied it.
bool isStillWhole(const AutoSaveState& state) {
    // Length 0 means that nothing has been written yet, so no file is needed. A file that cannot
    // be opened counts as lost. With 5000 bytes recorded, a file of 4096 is not whole, while a
    // longer one is, since the next append starts at 5000 anyway.
    return state.length == 0 ||
           valueOr(false, [&] { return QUFileGetEOF(openAutoSave(state, fileMode::Read).get()) >= state.length; });
}

/// Data that the document's file still has are left out. All is under the file's own key.
uint32_t writeRecord(OutputSink& out, QabDocRec& doc, uint32_t number, const QabObjEntry& entry) {
    const QabObj object = referenceTo(doc, number, entry.generation);
    // Take a file with 100 objects. Stream 120 is new and brings its data without a mark. Stream
    // 40 with just its dictionary changed brings none. Stream 40 with new data brings them along
    // with a mark, by which attachData knows not to go back to the document for them.
    const bool isNew = number >= doc.file.objectCount;
    // A save may have left a stream out that nothing referred to then.
    const bool replaced =
        entry.has(QabObjEntry::DataReplaced) || (isStream(object) && QabStreamGetSource(object).file != doc.source);
    // The encryption dictionary is written in the clear, and QabAutoSaveReplayObj makes the same
    // exception when it reads the record back. The two must agree.
    const bool isEncryptDict = ObjKey(object) == ObjKey(doc.trailer.encrypt);
    return QabWriteObject(out, object,
                          {.encryption = isEncryptDict ? std::nullopt : std::optional(CryptMode::Read),
                           .withStreamData = isNew || replaced,
                           .markDataReplaced = replaced && !isNew});
}

// Brings the records of an autosave file back into an open document. All steps share one reader,
// so each must seek before it reads and cannot count on the position another step left behind.
class Recovery {
public:
    Recovery(QabDocRec& doc, QUFile file) : doc_(doc), file_(file) {
        reader_.setSource(file, 0, QUFileRangeReader::ToEndOfFile);
    }

    /// Returns the position of the newest section.
    uint32_t replayAll(bool keep) {
        if (!doc_.file.repaired) dropChangesSinceOpening();
        const uint32_t newest = newestSection();
        // The map is ordered, so records are replayed by rising object number. Rows in use replace
        // the object, and free rows destroy it.
        for (const auto& [number, row] : listRecords(newest)) {
            if (row.type == XrefRow::InUse) QabAutoSaveReplayObj(number, row.offset, keep);
            if (row.type == XrefRow::Free) QabObjDestroy(QabDocGetObjByID(&doc_, number));
        }
        const XrefSection section = readXrefSection(doc_, file_, reader_, newest);
        // This has to follow the replay, because Info may refer to a record that was only just
        // brought back. If it does not lead to a dictionary, the document keeps the Info it has.
        if (const QabObj info = get(section.trailer, atom::Info); isDict(info)) doc_.trailer.info = info;
        return newest;
    }

private:
    /// Behind it may be the start of one that was never finished, with attachments that have the keyword in their data.
    uint32_t newestSection() {
        // Searches backwards from the end of the file. A keyword counts only if the section it
        // points to ends one byte before it: a section that ends at 899 fits a keyword at 900.
        // Otherwise the search goes on before that keyword, and it raises ExpectedNumber when none
        // is left.
        for (uint32_t end = QUFileGetEOF(file_);;) {
            checkTime();
            const auto keyword = lastStartxref(reader_, end);
            require(keyword.has_value(), error::ExpectedNumber);
            const auto isWhole = [&](uint32_t section) {
                return readXrefSection(doc_, file_, reader_, section).end + lineEndSize == *keyword;
            };
            // An error while reading the offset or the section means that this candidate is no
            // good, not that recovery has failed.
            const auto offset = valueOr<std::optional<uint32_t>>({}, [&] { return QabFindStartxref(reader_, end); });
            if (offset && valueOr(false, [&] { return isWhole(*offset); })) return *offset;
            end = *keyword;
        }
    }

    /// New objects would share their numbers with those of the autosave file.
    void dropChangesSinceOpening() {
        const auto isNew = [this](QabObj object) {
            return handle::isIndirect(object) && handle::number(object) >= doc_.file.objectCount;
        };
        if (isNew(doc_.trailer.info)) doc_.trailer.info = nullObj;
        // Objects made since opening are collected first and destroyed after the walk, so the
        // table is not altered while forEachUsed goes through it. Changed objects of the file stay
        // in the table and lose just their new body and their flags.
        std::vector<QabObj> madeSince;
        doc_.entries.forEachUsed([&](uint32_t number, QabObjEntry& entry) {
            const QabObj object = referenceTo(doc_, number, entry.generation);
            if (isNew(object)) return madeSince.push_back(object);
            if (!entry.has(QabObjEntry::Changed)) return;
            dropBody(entry);
            for (const auto flag : {QabObjEntry::Changed, QabObjEntry::AutoSaved, QabObjEntry::DataReplaced})
                entry.set(flag, false);
        });
        for (const QabObj object : madeSince) QabObjDestroy(object);
    }

    /// The newest row of each number.
    std::map<uint32_t, XrefRow> listRecords(uint32_t newest) {
        std::map<uint32_t, XrefRow> records;
        // Remembers the sections already read, so that a chain of Prev offsets that leads back to
        // itself comes to an end.
        std::unordered_set<uint32_t> visited;
        for (std::optional offset = newest; offset && visited.insert(*offset).second;) {
            const XrefSection section = readXrefSection(doc_, file_, reader_, *offset);
            // The table must have room before the replay, which rejects numbers beyond its count.
            doc_.entries.growTo(section.offsetAt(atom::Size).value_or(0));
            for (const XrefSubsection& subsection : section.subsections) {
                reader_.seek(subsection.position);
                // Sections come newest first and try_emplace keeps what is there: if object 12 has
                // rows in the sections at 9000 and 4000, the one at 9000 stays. The row is read
                // even when it is then dropped, which moves the reader on to the next one.
                for (uint32_t i = 0; i < subsection.count; ++i)
                    records.try_emplace(subsection.first + i, readXrefRow(reader_));
            }
            offset = section.offsetAt(atom::Prev);
        }
        return records;
    }

    // The label at the position must carry the number from the table, or the record is refused
    // before anything in the document changes.
    void QabAutoSaveReplayObj(uint32_t number, uint32_t position, bool keep) {
        reader_.seek(position);
        QabLexer lexer(reader_);
        const auto id = readObjectHeader(lexer);
        require(id && id->number == number && doc_.entries.count() > number && number > 0, error::BadObjectLabel);
        const bool isEncryptDict = ObjKey(referenceTo(doc_, number, id->generation)) == ObjKey(doc_.trailer.encrypt);
        const CryptContextPtr cipher = isEncryptDict ? nullptr : QabCryptContextNew(&doc_, *id, CryptMode::Read);
        QabObjBody body =
            readObjectValue(doc_, file_, reader_, *id, {.cipher = cipher.get(), .isSecurityData = isEncryptDict});
        auto* stream = bodyAs<QabStreamSource>(&body);
        // This must come before replaceBody: for a stream whose data stayed in the document,
        // attachData asks the object's present body where they are.
        const bool broughtData = stream && attachData(*stream, number);

        QabObjEntry& entry = doc_.entries.obtain(number);
        entry.generation = id->generation;
        // The assignment wipes all earlier flags. Changed makes the next save write the object.
        // AutoSaved follows `keep`: if this file stays in use it already holds the record,
        // otherwise a later autosave has to write it.
        entry.flags = QabObjEntry::Used | QabObjEntry::Changed;
        entry.set(QabObjEntry::AutoSaved, keep);
        entry.set(QabObjEntry::DataReplaced, broughtData);
        replaceBody(doc_, number, std::move(body));
        // Cached data belong to the body that was just replaced.
        doc_.file.streamCache.erase(number);
        QabDocMarkDirty(&doc_, true);
    }

    /// Points a record's stream at data that outlive the autosave file. True if they came from the record.
    bool attachData(QabStreamSource& stream, uint32_t number) {
        // Kept aside because the whole source is overwritten below, while the record's dictionary
        // must survive.
        const QabObj dictionary = stream.dictionary;
        if (number < doc_.file.objectCount && getInt(dictionary, "StmRep"_atom) != 1) {
            stream = QabStreamGetSource(QabDocGetObjByID(&doc_, number));
            stream.dictionary = dictionary;
            return false;
        }
        // The mark has a meaning in autosave files alone, so it is removed before the dictionary
        // becomes part of the document.
        QabDictRemove(dictionary, "StmRep"_atom);
        // The old position has to be used before it is overwritten with the place in the temporary
        // file.
        reader_.seek(stream.position);
        stream.file = temporaryFileOf(doc_);
        stream.position = QUFileGetEOF(stream.file);
        OutputSink out(stream.file, stream.position);
        // A negative Length counts as 0, and one that is not a number raises an error. The bytes
        // are then copied without a cipher, exactly as the record has them.
        const int32_t length = std::max(QabIntegerValue(get(dictionary, atom::Length)), 0);
        writeStreamData(out, *openLimited(borrow(reader_), length), nullptr);
        out.flush();
        return true;
    }

    QabDocRec& doc_;
    QUFile file_;
    QUFileRangeReader reader_{QabDocRec::readerBlockSize};
};

}  // namespace

bool isUnsaved(const QabObjEntry& entry) {
    return entry.has(QabObjEntry::Changed) || entry.kind == QabObjEntry::Kind::SideFile;
}

bool QabDocHasChanges(QabDoc doc) {
    const DocLock lock(doc->lock);
    bool found = false;
    // What a save left out matters only once an edit refers to it again.
    doc->entries.forEachUsed([&](uint32_t, const QabObjEntry& entry) {
        found |= entry.has(QabObjEntry::Changed) && isNewToAutoSave(entry);
    });
    return found;
}

void QabDocSetAutoSavePath(QabDoc doc, std::string_view path) {
    if (!doc) return;
    const DocLock lock(doc->lock);
    // Checked before the state is touched, so a path that is too long leaves the present autosave
    // as it was.
    require(path.size() <= maxPathLength);
    doc->autoSave = {.path = std::string(path)};
    startAutoSaveAfresh(*doc);
}

void QabDocAutoSave(QabDoc doc) {
    const DocLock lock(doc->lock);
    AutoSaveState& state = doc->autoSave;
    if (!isStillWhole(state)) startAutoSaveAfresh(*doc);
    const uint32_t destroyedCount = destroyedCountOf(doc);
    // A destroyed object leaves no changed entry behind, so the count has to be compared too.
    if (!QabDocHasChanges(doc) && destroyedCount == state.destroyedCount) return;
    const FilePtr file = openAutoSave(state, state.length == 0 ? fileMode::UpdateNew : fileMode::Update);
    // If anything below fails, the file is cut back to its former length and the state still
    // describes it. Declared after `file`, this runs while the file is still open.
    ScopeExit cutBack([&] { QUFileSetEOF(file.get(), state.length); });
    OutputSink out(file.get(), state.length);
    std::vector<uint32_t> offsets(doc->entries.count(), notWritten);
    doc->entries.forEachUsed([&](uint32_t number, const QabObjEntry& entry) {
        if (isNewToAutoSave(entry)) offsets[number] = writeRecord(out, *doc, number, entry);
    });
    const uint32_t section = QabWriteXrefAutosave(out, doc, offsets, state.previousSection);
    out.flush();
    // Not before the flush, which can itself fail and leave half an append behind.
    cutBack.dismiss();

    state.previousSection = section;
    state.length = out.position();
    state.destroyedCount = destroyedCount;
    // Flags are set once the append is complete, so the objects of a failed one are written again
    // next time.
    for (uint32_t number = 1; number < offsets.size(); ++number)
        if (offsets[number] != notWritten) doc->entries.obtain(number).set(QabObjEntry::AutoSaved);
}

void emptyAutoSave(QabDocRec& doc) {
    if (doc.autoSave.path.empty()) return;
    startAutoSaveAfresh(doc);
    // The file is emptied, not removed, and QabDocAutoSaveRecover takes an empty file to mean that
    // there is nothing to recover. A failure here is ignored.
    attempt([&] { QUFileSetEOF(openAutoSave(doc.autoSave, fileMode::Update).get(), 0); });
}

void QabDocAutoSaveRecover(QabDoc doc, std::string_view path, bool keep) {
    const DocLock lock(doc->lock);
    const FilePtr file = openFile(nullptr, pathFrom(std::string(path)).get(), fileMode::Read);
    if (QUFileGetEOF(file.get()) == 0) {
        // The document has been saved since.
        if (keep) doc->autoSave = {.path = std::string(path)};
        return;
    }
    const uint32_t newestSection = Recovery(*doc, file.get()).replayAll(keep);
    // The destroyed objects are counted after the replay, so those the file already shows as free
    // do not cause another append.
    if (keep) doc->autoSave = {std::string(path), QUFileGetEOF(file.get()), newestSection, destroyedCountOf(doc)};
}

}  // namespace nimbrel
