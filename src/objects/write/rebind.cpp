#include "objects/write/rebind.h"

#include "objects/copy.h"
#include "objects/marks.h"
#include "objects/read/open.h"

namespace nimbrel {
namespace {

QabStreamSource* streamOf(const QabObjEntry& entry) { return bodyAs<QabStreamSource>(entry.body.get()); }

/// Gives a stream the data that the new file holds for it. It keeps its own dictionary, but for the entries that
/// describe those data, which the writer may have changed.
void adoptStream(QabDocRec& doc, uint32_t number, QabObjEntry& entry, QabObjEntry& old) {
    auto* fresh = bodyAs<QabStreamSource>(findBody(doc, referenceTo(doc, number, entry.generation)));
    if (!fresh) return;
    const QabObj dictionary = streamOf(old)->dictionary;
    const uint16_t flags = entry.flags;
    const KeepLastChange sameData(referenceTo(doc, number, entry.generation));
    for (const QUAtom key : {atom::Length, atom::Filter, atom::DecodeParms}) {
        const QabObj value = get(fresh->dictionary, key);
        if (!QabObjCompare(value, get(dictionary, key))) QabDictPut(dictionary, key, QabObjCopyDirect(&doc, value));
    }
    entry.flags = flags;
    destroyIfDirect(std::exchange(fresh->dictionary, dictionary));
    old.body.reset();
}

void retain(QabDocRec& doc, QabObjEntry& entry, QabObjEntry& old) {
    const auto isOwn = [&](QUFile file) {
        return file == doc.sideFile.get() || std::ranges::count(doc.temporaryFiles, file, &TemporaryFile::get) > 0;
    };
    if (const auto* stream = streamOf(old);
        stream && old.has(QabObjEntry::Changed) && entry.used() && !isOwn(stream->file))
        // Only the dictionary is newer than the file.
        return entry.set(QabObjEntry::Changed);
    entry = std::exchange(old, {});
    QabStreamSource* stream = streamOf(entry);
    if (!stream) return;
    if (!entry.has(QabObjEntry::Changed)) {
        // Its data are read again from the place that the entry names.
        old.flags = entry.flags;
        old.lastChange = entry.lastChange;
        old.body = std::move(entry.body);
    } else if (!isOwn(stream->file)) {
        stream->file = doc.source;
    }
}

}  // namespace

void rebindKeepingObjects(QabDocRec& doc, std::span<const uint32_t> retained) {
    const auto header = QabDocProbeHeader(doc.source, nullptr);
    require(header.has_value(), error::NoHeader);
    setSourceFile(doc, doc.source);
    EntryTable oldEntries = std::exchange(doc.entries, {});
    Trailer oldTrailer = std::exchange(doc.trailer, {});
    FileState oldFile = std::exchange(doc.file, {});
    CryptState oldKey = doc.fileCrypt;
    ScopeExit keepWhatIsLoaded([&] {
        std::swap(doc.entries, oldEntries);
        std::swap(doc.trailer, oldTrailer);
        std::swap(doc.file, oldFile);
        std::swap(doc.fileCrypt, oldKey);
    });
    readSavedFile(doc, *header);
    keepWhatIsLoaded.dismiss();
    doc.entries.growTo(oldEntries.count());
    doc.entries.madeAt = oldEntries.madeAt;  // The objects say what they said.

    for (const uint32_t number : retained) retain(doc, doc.entries.obtain(number), *oldEntries.find(number));
    oldEntries.forEachUsed([&](uint32_t number, QabObjEntry& old) {
        QabObjEntry* entry = doc.entries.findUsed(number);
        if (!entry) return;
        entry->set(old.flags & QabObjEntry::Lasting);
        entry->lastChange = old.lastChange;
        if (!old.body || streamOf(old)) return;
        dropBody(*entry);
        entry->body = std::move(old.body);
    });

    // Streams come last, since reading one takes the objects that its dictionary refers to.
    const KeepDirtyState noChange(&doc);
    oldEntries.forEachUsed([&](uint32_t number, QabObjEntry& old) {
        if (QabObjEntry* entry = doc.entries.findUsed(number); entry && old.body) adoptStream(doc, number, *entry, old);
        dropBody(old);
    });

    const auto isChanged = [&](uint32_t number) { return doc.entries.find(number)->has(QabObjEntry::Changed); };
    if (std::ranges::none_of(retained, isChanged)) doc.temporaryFiles.clear();
}

uint32_t numberOfHolder(QabObj object) {
    const QabDoc doc = QabObjGetDocOrNull(object);
    if (!doc) return 0;
    const DocLock lock(doc->lock);
    while (const DirectSlot* slot = slotOf(*doc, object)) object = slot->parent;
    return handle::isIndirect(object) ? handle::number(object) : 0;
}

}  // namespace nimbrel
