#include "objects/draft.h"

#include "objects/copy.h"
#include "objects/idle_tick.h"
#include "objects/marks.h"
#include "objects/sources.h"
#include "objects/write/writer.h"
#include "support/checked.h"

namespace nimbrel {

Draft::Draft(QabDocRec& doc, Purpose purpose) : Draft(doc) {
    copyEntries(purpose);
    for (QabObj Trailer::*entry : {&Trailer::root, &Trailer::info, &Trailer::id, &Trailer::encrypt})
        other_.trailer.*entry = copyIfDirect(doc.trailer.*entry);
    {
        // Decoded data can be many, and those of the draft may come to differ.
        FileState caches;
        const auto exchangeCaches = [&] {
            std::swap(caches.objectStreams, doc.file.objectStreams);
            std::swap(caches.streamCache, doc.file.streamCache);
        };
        exchangeCaches();
        const ScopeExit putBack(exchangeCaches);
        other_.file = doc.file;
    }
    other_.file.bytesLoaded = other_.file.memoryTaken = 0;
    other_.saveCrypt = doc.saveCrypt;
    other_.saveObjList = doc.saveObjList;
    other_.flags = doc.flags;
    other_.dirty = doc.dirty;
    exchange();
}

Draft::~Draft() {
    if (isInPlace_) exchange();
    other_.entries.forEachUsed([](uint32_t, QabObjEntry& entry) { dropBody(entry); });
    for (const QabObj entry : {other_.trailer.root, other_.trailer.info, other_.trailer.id, other_.trailer.encrypt})
        destroyIfDirect(entry);
}

void Draft::exchange() noexcept {
    std::swap(doc_.entries, other_.entries);
    std::swap(doc_.trailer, other_.trailer);
    std::swap(doc_.file, other_.file);
    std::swap(doc_.temporaryFiles, other_.temporaryFiles);
    std::swap(doc_.saveCrypt, other_.saveCrypt);
    std::swap(doc_.saveObjList, other_.saveObjList);
    std::swap(doc_.metadataNumber, other_.metadataNumber);
    std::swap(doc_.flags, other_.flags);
    std::swap(doc_.touchedLocks, other_.touchedLocks);
    std::swap(doc_.dirty, other_.dirty);
    isInPlace_ = !isInPlace_;
    sourcesHaveChanged(doc_);
    // A listener would find the draft.
    QabIdleTickSuspensions += isInPlace_ ? 1 : -1;
    // A number that one has given to a new object means no other object in the other one. A failure is remembered, and
    // ends the save.
    attempt([&] { doc_.entries.growTo(other_.entries.count()); });
}

void Draft::copyEntries(Purpose purpose) {
    other_.entries = doc_.entries.unloadedCopy();
    other_.entries.forEachUsed([&](uint32_t number, QabObjEntry& copy) {
        // From here on, this tells what the save changes.
        copy.set(QabObjEntry::Updated, false);
        const QabObjEntry& own = *doc_.entries.find(number);
        const auto* stream = bodyAs<QabStreamSource>(own.body.get());
        // A host is only just delivering its first data.
        if (stream && !stream->file) return void(copy = {});
        if (!own.body || (purpose == Purpose::Update && !isUnsaved(own))) return;
        copy.body = std::make_unique<QabObjBody>(copyOf(*own.body));
        const QabObj object = referenceTo(doc_, number, own.generation);
        forEachMember(*copy.body, [&](QabObj member) { QabDirectSetParent(doc_, member, object); });
    });
}

QabObjBody Draft::copyOf(const QabObjBody& body) {
    const DepthGuard guard(depth_, limit::nesting + 1, error::ObjectTooComplex);
    if (const auto* string = std::get_if<StringBody>(&body)) return *string;
    if (const auto* scalar = std::get_if<QabObj>(&body)) return *scalar;
    if (const auto* stream = std::get_if<StreamBody>(&body)) {
        QabStreamSource source = *stream->source;
        source.dictionary = copyIfDirect(source.dictionary);
        return source;
    }
    if (const auto* array = std::get_if<ArrayBody>(&body)) {
        ArrayBody copy = *array;
        for (QabObj& element : copy) element = copyIfDirect(element);
        return copy;
    }
    const std::span<const DictPair> pairs = std::get<DictBody>(body).pairs();
    std::vector<DictPair> copies(pairs.begin(), pairs.end());
    for (DictPair& pair : copies) pair.value = copyIfDirect(pair.value);
    return DictBody(copies);
}

QabObj Draft::copyIfDirect(QabObj object) {
    const DirectSlot* own = slotOf(doc_, object);
    if (!own) return object;
    const QabObj copy = addDirectObject(doc_, copyOf(own->body));
    if (own->flags & DirectSlot::SaveMark) {
        QabObjSetMark(copy, true);
        marked_[ObjKey(copy)] = object;
    }
    return copy;
}

QabObj Draft::originalOf(QabObj object) const {
    const auto found = marked_.find(ObjKey(object));
    return found == marked_.end() ? object : found->second;
}

void Draft::finish() {
    if (!isInPlace_) return;
    exchange();
    doc_.saveCrypt = std::exchange(other_.saveCrypt, {});
    doc_.saveObjList = std::exchange(other_.saveObjList, {});
    doc_.metadataNumber = other_.metadataNumber;
}

void Draft::adoptChanges() {
    const KeepDirtyState noChange(&doc_);
    other_.entries.forEachUsed([&](uint32_t number, QabObjEntry& saved) {
        QabObjEntry* own = doc_.entries.findUsed(number);
        if (!saved.has(QabObjEntry::Updated) || !saved.body || !own || isUnsaved(*own)) return;
        if (!own->body) return void(own->lastChange = saved.lastChange);  // It is going to be read from the new file.
        const uint16_t flags = own->flags;
        const QabObj object = referenceTo(doc_, number, own->generation);
        DictBody* dict = std::get_if<DictBody>(saved.body.get());
        if (const auto* stream = bodyAs<QabStreamSource>(saved.body.get()))
            dict = std::get_if<DictBody>(findBody(doc_, stream->dictionary));
        if (dict && isDictOrStream(object))
            takeOver(object, *dict);
        else
            replaceBody(doc_, number, copyOf(*saved.body));
        own->flags = flags;
    });
}

void Draft::takeOver(QabObj own, DictBody& saved) {
    // The new file says how a stream's data are stored there.
    const auto describesData = [&](QUAtom key) {
        return isStream(own) && (key == atom::Length || key == atom::Filter || key == atom::DecodeParms);
    };
    for (const auto& [key, value] : pairsOf(own))
        if (!describesData(key) && !saved.find(key)) QabDictRemove(own, key);
    for (const auto& [key, value] : saved.pairs()) {
        const QabObj mine = get(own, key);
        const DirectSlot* ownSlot = slotOf(doc_, mine);
        DirectSlot* savedSlot = slotOf(doc_, value);
        DictBody* dict = savedSlot ? std::get_if<DictBody>(&savedSlot->body) : nullptr;
        if (ownSlot && dict && isDict(mine))
            takeOver(mine, *dict);
        else if (!describesData(key) && !QabObjCompare(mine, value))
            QabDictPut(own, key, copyIfDirect(value));
    }
}

}  // namespace nimbrel
