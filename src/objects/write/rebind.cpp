/*
 * Moves an open document onto a file that has just been written, while its objects stay loaded.
 * The constructor lends the document's reading state to the new file, reads the cross-references
 * there and swaps the state back, so the document still works from its old file. What was read
 * waits in the members, where retain() can add objects that the new file lacks. finish() then
 * carries the loaded bodies over and swaps once more, this time for good. It cannot report a
 * failure, so whatever it needs must have been prepared by then.
 */
#include "objects/write/rebind.h"

#include "objects/copy.h"
#include "objects/marks.h"
#include "objects/sources.h"
#include "support/files/read_watch.h"

namespace nimbrel {
namespace {

QabStreamSource* streamOf(const QabObjEntry& entry) { return bodyAs<QabStreamSource>(entry.body.get()); }

}  // namespace

Rebinding::Rebinding(QabDocRec& doc, QUFile written, std::vector<WrittenStream> streams, Key key,
                     std::span<const uint32_t> numberMap, const char* marker)
    : doc_(doc),
      key_(key),
      streams_(std::move(streams)),
      numberMap_(numberMap),
      source_(written),
      seal_(written),
      flags_(doc.flags) {
    {
        const ReadWatch reads(written);
        const auto header = QabDocProbeHeader(written, marker);
        require(header.has_value(), error::NoHeader);
        // From here to the end of the block the document reads the new file. The scope guard swaps
        // back even when reading fails, so an error leaves the document on its old file.
        exchange();
        const ScopeExit putBack([&] { exchange(); });
        // An update follows what the document has read.
        const KnownSections known{entries_, file_};
        const QUErrorCode failure = attempt([&] { readSavedFile(doc, *header, key == Key::Same ? &known : nullptr); });
        // A failed read of the file is raised first, since it may be what made the parsing fail.
        raiseIf(reads.failure());
        raiseIf(failure);
    }
    // The tables are back in their places here, so entries_ is that of the new file. It is made at
    // least as long as the document's own.
    entries_.growTo(doc.entries.count());
    // Under the same numbers, the objects say what they said.
    if (numberMap.empty()) entries_.madeAt = doc.entries.madeAt;
    describeData();
}

/// Puts what has been read from the one file in the place of what has been read from the other.
void Rebinding::exchange() noexcept {
    // Applying this twice restores the first state, which the constructor relies on. The reader is
    // not swapped, so it has to be pointed at the current source each time.
    std::swap(doc_.source, source_);
    std::swap(doc_.entries, entries_);
    std::swap(doc_.trailer, trailer_);
    std::swap(doc_.file, file_);
    std::swap(doc_.version, version_);
    std::swap(doc_.flags, flags_);
    doc_.reader.setSource(doc_.source, 0, QUFileRangeReader::ToEndOfFile);
}

/// Gives streams the entries that describe their data in the new file.
void Rebinding::describeData() {
    for (const auto& [stream, file, position, dictionary] : streams_) {
        // A null dictionary means that the stream was written with its own one, so its entries
        // already fit.
        if (isNull(dictionary)) continue;
        const KeepLastChange sameData(stream);
        for (const QUAtom key : {QUAtom(atom::Length), QUAtom(atom::Filter), QUAtom(atom::DecodeParms), "DL"_atom}) {
            const QabObj value = get(dictionary, key);
            if (!QabObjCompare(value, get(stream, key))) QabDictPut(stream, key, QabObjCopyDirect(&doc_, value));
        }
    }
}

void Rebinding::retain(uint32_t number, std::optional<uint32_t> sidePosition) {
    // The slot is made now because finish() cannot fail and moveEntries() uses it without a test.
    entries_.obtain(number);
    retained_.push_back({number, sidePosition});
}

void Rebinding::finish(QUFile file) noexcept {
    // The order matters. The streams are looked up in the old table and compared with the old
    // source, the bodies then leave that table, and renumbering works on the table that received
    // them.
    moveStreams(file);
    moveEntries();
    if (!numberMap_.empty()) renumber();
    // The cross-references may have been read from a temporary file, but the document goes on with
    // this one.
    source_ = file;
    const uint32_t ownFlags = doc_.flags;
    exchange();
    // After the exchange doc_.flags holds what was read from the new file. Just the header bits
    // are taken from it, and the rest stay the document's own.
    doc_.flags = (ownFlags & ~headerFlags) | (doc_.flags & headerFlags);
    if (numberMap_.empty()) doc_.file.streamCache.swap(file_.streamCache);
    sourcesHaveChanged(doc_);
    doc_.sourceSeal = seal_.on(file);
    doc_.dataLength = doc_.file.length;
    expectLength(file, doc_.file.length);
    growBoundsWithFile(doc_.dataLength);
    doc_.saveObjList.clear();
    // The key of the save is now the key for reading, and no key is left set for the next save.
    if (key_ == Key::OfTheSave) doc_.fileCrypt = std::exchange(doc_.saveCrypt, {});
    doc_.fileCrypt.dictionary = doc_.trailer.encrypt;
}

uint32_t Rebinding::newNumberOf(uint32_t number) const {
    // With the map {0, 3, 0}, object 1 becomes 3, while 2 and 7 give 0. Without a map each number
    // stays.
    return numberMap_.empty() ? number : number < numberMap_.size() ? numberMap_[number] : 0;
}

void Rebinding::moveStreams(QUFile file) noexcept {
    // The streams that were written get their new positions first. Others that lay in the old
    // source then change the file but keep their position, which relies on their bytes being in
    // the same place there.
    for (const auto& [stream, sideFile, position, dictionary] : streams_) {
        const QabObjEntry* entry = doc_.entries.findUsed(handle::number(stream));
        QabStreamSource* source = entry ? streamOf(*entry) : nullptr;
        if (!source) continue;
        const uint32_t number = newNumberOf(handle::number(stream));
        const uint16_t generation = numberMap_.empty() ? entry->generation : 0;
        *source = {source->dictionary, sideFile ? sideFile : file, position, {number, generation}};
    }
    doc_.entries.forEachUsed([&](uint32_t, const QabObjEntry& entry) {
        if (QabStreamSource* source = streamOf(entry); source && source->file == doc_.source) source->file = file;
    });
}

void Rebinding::moveEntries() noexcept {
    for (const auto [number, sidePosition] : retained_) {
        QabObjEntry& entry = *entries_.find(number);
        // Taking the whole entry out of the old table keeps the loop below from handling it again.
        entry = std::exchange(*doc_.entries.find(number), {});
        if (!sidePosition) continue;
        entry.offset = *sidePosition;
        entry.kind = QabObjEntry::Kind::SideFile;
        entry.flags &= QabObjEntry::Used | QabObjEntry::Lasting;
    }
    doc_.entries.forEachUsed([&](uint32_t number, QabObjEntry& old) {
        // The new entry knows where the object lies in the new file, and the old one has the
        // loaded body. Together they save reading the object again.
        QabObjEntry* entry = entries_.findUsed(newNumberOf(number));
        if (!entry) return dropBody(old);
        entry->set(old.flags & QabObjEntry::Lasting);
        // An update leaves damaged objects as they are.
        if (key_ == Key::Same && !old.has(QabObjEntry::Changed)) entry->set(old.flags & QabObjEntry::Unreadable);
        entry->lastChange = old.lastChange;
        entry->body = std::move(old.body);
    });
    // Streams that the file lacks still have their data in these.
    std::list<TemporaryFile> used;
    entries_.forEachUsed([&](uint32_t, const QabObjEntry& entry) {
        const QabStreamSource* source = streamOf(entry);
        if (!source) return;
        const auto file = std::ranges::find(doc_.temporaryFiles, source->file, &TemporaryFile::get);
        // A file is moved to the list once, and a second stream in it finds nothing more to move.
        // Files that no stream uses are released when the list is replaced.
        if (file != doc_.temporaryFiles.end()) used.splice(used.end(), doc_.temporaryFiles, file);
    });
    doc_.temporaryFiles = std::move(used);
    doc_.sizeToTidy = 0;
}

/// References to what the file lacks become null, so that they never lead to another object.
void Rebinding::renumber() noexcept {
    // This must run once for each reference. With a map that swaps 1 and 2, a second pass would
    // undo the first.
    const auto follow = [&](QabObj& object) {
        if (!handle::isIndirect(object)) return;
        const uint32_t number = newNumberOf(handle::number(object));
        object = number == 0 ? nullObj : handle::indirect(doc_.slot, handle::kind(object), number, 0);
    };
    entries_.forEachUsed([&](uint32_t, const QabObjEntry& entry) {
        if (entry.body) changeMembers(*entry.body, follow);
    });
    doc_.directs.forEachUsed([&](DirectSlot& slot) {
        changeMembers(slot.body, follow);
        follow(slot.parent);
    });
}

uint32_t numberOfHolder(QabObj object) {
    const QabDoc doc = QabObjGetDocOrNull(object);
    if (!doc) return 0;
    // An array in a dictionary in object 12 gives 12. The climb ends at the first object without a
    // slot, which is either indirect or no holder at all.
    const DocLock lock(doc->lock);
    while (const DirectSlot* slot = slotOf(*doc, object)) object = slot->parent;
    return handle::isIndirect(object) ? handle::number(object) : 0;
}

}  // namespace nimbrel
