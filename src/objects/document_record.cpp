#include "objects/document_record.h"

#include "objects/closing.h"
#include "objects/marks.h"
#include "objects/read/loader.h"
#include "objects/sources.h"
#include "support/error.h"
#include "support/files/protected_files.h"
#include "support/files/url_file_system.h"
#include "support/files/waiting.h"

namespace nimbrel {

std::array<std::atomic<QabDoc>, handle::documentSlots> documentTable;

namespace {

std::atomic<void (*)(QabDoc)> closingProc;

/// Held to fill or clear a slot, and to keep the documents of other threads from closing during a walk.
std::recursive_mutex tableLock;

/// The caller's lock is let go while the object has to arrive, unless another lock of the same thread is around it.
void loadAsItArrives(QabDocRec& doc, uint32_t number) {
    if (!doc.lock.isHeldOnce() || QUFileGetFileSys(doc.source) != QUURLFileSysNew())
        return QabLoadIndirect(doc, number);
    doc.lock.unlock();
    const ScopeExit lockAgain([&] { lockBriefly(doc.lock); });
    waitingUnlocked([&] {
        const DocLock lock(doc.lock);
        // What is read twice counts once.
        const ScopeExit forgive([&, read = doc.file.bytesLoaded, taken = doc.file.memoryTaken] {
            if (isWaitPostponed()) std::tie(doc.file.bytesLoaded, doc.file.memoryTaken) = std::tuple(read, taken);
        });
        QabLoadIndirect(doc, number);
    });
}

void adoptMembers(QabDocRec& doc, const QabObjBody& body, QabObj container) {
    forEachMember(body, [&](QabObj member) {
        if (!handle::isDirectScalar(member)) QabDirectSetParent(doc, member, container);
    });
}

}  // namespace

ObjectsPtr QabDocRecordNew() {
    auto doc = std::make_unique<QabDocRec>();
    const std::lock_guard lock(tableLock);
    const auto slot = std::ranges::find(documentTable, nullptr, [](auto& entry) { return entry.load(); });
    require(slot != documentTable.end(), error::DocTableFull);
    doc->slot = slot - documentTable.begin();
    *slot = doc.get();
    return ObjectsPtr(doc.release());
}

uint64_t serialOf(QabDoc doc) { return doc->serial; }

void setClosingProc(void (*proc)(QabDoc doc)) { closingProc = proc; }

void DocCloser::operator()(QabDoc doc) const noexcept {
    if (const auto proc = closingProc.load(); proc && QabDocIndexOf(doc)) attempt([&] { proc(doc); });
    std::unique_ptr<QabDocRec> closing;
    const std::lock_guard lock(tableLock);
    const auto slot = QabDocIndexOf(doc);
    if (!slot) return;
    documentTable[*slot] = nullptr;
    sourcesHaveChanged(*doc);
    closing.reset(doc);
    forgetCopiesOf(*doc);
}

void forgetCopiesOf(const QabDocRec& doc) {
    const std::lock_guard lock(tableLock);
    for (const QabDoc other : documentTable)
        if (other) other->copyTable.forgetDocument(doc.slot);
}

std::optional<uint32_t> QabDocIndexOf(QabDoc doc) {
    for (uint32_t slot = 0; doc && slot < documentTable.size(); ++slot)
        if (documentTable[slot].load(std::memory_order_acquire) == doc) return slot;
    return std::nullopt;
}

SourceSeal::SourceSeal(QUFile file) {
    if (!file) return;
    length_ = QUFileGetEOF(file);
    ownChanges_ = changesOf(file);
    // Elsewhere every read may be slow, and other programs rarely write to such files.
    if (QUFileGetFileSys(file) == QUGetDefaultFileSys()) ends_ = readEnds(file, length_);
}

SourceSeal::Ends SourceSeal::readEnds(QUFile file, uint32_t length) {
    Ends ends{};
    constexpr uint32_t half = ends.size() / 2;
    readFileAt(file, 0, std::span(ends).first(half));
    readFileAt(file, length > half ? length - half : 0, std::span(ends).last(half));
    return ends;
}

SourceSeal SourceSeal::on(QUFile file) const {
    SourceSeal seal = *this;
    seal.ownChanges_ = changesOf(file);
    if (QUFileGetFileSys(file) != QUGetDefaultFileSys()) seal.ends_.reset();
    return seal;
}

void SourceSeal::check(QUFile file) const {
    if (!file) return;
    const uint32_t length = QUFileGetEOF(file);
    require(length >= length_, error::FileIO);
    if (changesOf(file) != ownChanges_) return;
    require(length == length_ && (!ends_ || readEnds(file, length) == *ends_), error::FileIO);
}

void setSourceFile(QabDocRec& doc, QUFile file) {
    // A file that was written over may be shorter now.
    if (file) expectLength(file, QUFileGetEOF(file));
    // It reads the file. When that fails, the document stays on the old one.
    const SourceSeal seal(file);
    if (file != doc.ownedSource.get()) doc.ownedSource.reset();
    doc.source = file;
    doc.sourceSeal = seal;
    doc.dataLength = file ? QUFileGetEOF(file) : 0;
    growBoundsWithFile(doc.dataLength);
    doc.reader.setSource(file, 0, QUFileRangeReader::ToEndOfFile);
}

void setSourceFile(QabDocRec& doc, FilePtr file) {
    setSourceFile(doc, file.get());
    doc.ownedSource = std::move(file);
}

QUFile temporaryFileOf(QabDocRec& doc, size_t nested) {
    while (doc.temporaryFiles.size() <= nested)
        doc.temporaryFiles.push_back(openTemporaryFileFor(QUFileGetFileSys(doc.source)));
    return std::next(doc.temporaryFiles.begin(), ptrdiff_t(nested))->get();
}

void forgetObjects(QabDocRec& doc) {
    doc.entries = {};
    sourcesHaveChanged(doc);
    doc.directs.freeAll();
    doc.trailer = {};
    doc.file = {.length = doc.file.length, .headerOffset = doc.file.headerOffset};
}

QabObjEntry* entryOf(QabDocRec& doc, QabObj object) {
    const uint16_t generation = handle::generation(object);
    if (!handle::isIndirect(object) || generation > handle::maxGeneration) return nullptr;
    QabObjEntry* entry = doc.entries.find(handle::number(object));
    if (!entry) return nullptr;
    const bool alive = entry->used() && (entry->generation == generation || entry->inObjectStream());
    return alive || entry->has(QabObjEntry::RowUnread) ? entry : nullptr;
}

const QabObjBody* findBody(QabDocRec& doc, QabObj object) noexcept {
    DirectSlot* slot = slotOf(doc, object);
    QabObjEntry* entry = slot ? nullptr : entryOf(doc, object);
    if (entry && !entry->body) {
        attempt([&] { loadAsItArrives(doc, handle::number(object)); });
        entry = entryOf(doc, object);
    }
    if (SourceReader* reader = SourceReader::current()) [[unlikely]]
        reader->note(doc, object);
    return slot ? &slot->body : entry ? entry->body.get() : nullptr;
}

QabObjBody* bodyForChange(QabDocRec& doc, QabObj object) {
    if (DirectSlot* slot = slotForChange(doc, object)) return &slot->body;
    return findBody(doc, object) ? entryForChange(doc, object)->body.get() : nullptr;
}

QabObj addDirectObject(QabDocRec& doc, QabObjBody&& body) {
    const uint32_t number = doc.directs.allocate(std::move(body));
    const DirectSlot& slot = doc.directs[number];
    const QabObj object = handle::direct(doc.slot, kindOf(slot.body), number, slot.generation);
    adoptMembers(doc, slot.body, object);
    return object;
}

QabObj addIndirectObject(QabDocRec& doc, QabObjBody&& body) {
    const bool isReused = doc.firstFreeNumber != 0;
    const uint32_t number = isReused ? doc.firstFreeNumber : doc.entries.count();
    QabObjEntry& entry = doc.entries.obtain(number);
    if (isReused) doc.firstFreeNumber = std::exchange(entry.index, 0);
    entry.flags = QabObjEntry::Used | QabObjEntry::Changed;
    const QabObj object = handle::indirect(doc.slot, kindOf(body), number, entry.generation);
    // What a host makes while it delivers data is its own.
    if (doc.keeper && doc.openStores == 0) doc.keeper->made(object);
    replaceBody(doc, number, std::move(body));
    QabDocMarkDirty(&doc, true);
    // The number may have been that of another object.
    entry.lastChange = uint32_t(objectChangeCount);
    return object;
}

void replaceBody(QabDocRec& doc, uint32_t number, QabObjBody&& body) {
    QabObjEntry& entry = doc.entries.obtain(number);
    if (entry.body) {
        forEachMember(*entry.body, destroyIfDirect);
        *entry.body = std::move(body);
    } else {
        entry.body = std::make_unique<QabObjBody>(std::move(body));
    }
    adoptMembers(doc, *entry.body, referenceTo(doc, number, entry.generation));
}

uint32_t filePositionOf(const QabDocRec& doc, const QabObjEntry& entry) {
    const QabObjEntry* holder = entry.inObjectStream() ? doc.entries.find(entry.container) : &entry;
    return holder ? holder->offset : 0;
}

void dropBody(QabObjEntry& entry) {
    if (!entry.body) return;
    forEachMember(*entry.body, destroyIfDirect);
    entry.body.reset();
}

}  // namespace nimbrel
