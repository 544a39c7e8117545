// The properties of a document.
#include <charconv>

#include <nimbrel/notifications.h>

#include "objects/change_count.h"
#include "objects/document_record.h"
#include "support/error.h"
#include "support/files/waiting.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// How many changes that are to leave a document clean this thread is making.
constinit thread_local uint32_t ownCleanChanges = 0;

template <class Read>
auto locked(QabDoc doc, Read read) {
    require(doc != nullptr);
    const DocLock lock(doc->lock);
    return read();
}

std::optional<PdfVersion> parseVersion(std::string_view text) {
    const size_t point = text.substr(0, 5).find('.');
    if (point == text.npos) return std::nullopt;
    PdfVersion version;
    std::from_chars(text.begin(), text.end(), version.major);
    std::from_chars(text.begin() + point + 1, text.end(), version.minor);
    return version;
}

void handOver(std::optional<std::string_view> bytes, char** copy, int32_t* length) {
    if (copy) *copy = bytes ? copyForHost(*bytes) : nullptr;
    if (length) *length = bytes ? int32_t(bytes->size()) : 0;
}

}  // namespace

std::recursive_mutex& lockOf(QabDoc doc) { return doc->lock; }

QDDoc QabDocGetClientDoc(QabDoc doc) { return doc ? doc->owner : nullptr; }

void QabDocSetClientDoc(QabDoc doc, QDDoc owner) {
    if (doc) doc->owner = owner;
}

QUFile QabDocGetFile(QabDoc doc) {
    return locked(doc, [&] { return doc->source; });
}

uint32_t QabDocGetFlags(QabDoc doc) {
    return locked(doc, [&] { return doc->flags; });
}

void QabDocSetFlags(QabDoc doc, uint32_t flags) {
    locked(doc, [&] { doc->flags = flags; });
}

PdfVersion QabDocGetVersion(QabDoc doc) {
    return locked(doc, [&] { return doc->version; });
}

void QabDocSetVersion(QabDoc doc, PdfVersion version) {
    locked(doc, [&] { doc->version = version; });
}

void QabDocApplyCatalogVersion(QabDoc doc) {
    const DocLock lock(doc->lock);
    const QUAtom name = getName(doc->trailer.root, atom::Version).value_or(atom::Empty);
    if (const auto version = parseVersion(atomName(name))) doc->version = std::max(doc->version, *version);
}

bool QabDocIsLinearized(QabDoc doc) {
    return locked(doc, [&] { return doc->file.linearized; });
}

bool QabDocHasObjStreams(QabDoc doc) {
    return locked(doc, [&] { return doc->file.hasObjectStreams; });
}

void QabDocSetInfoDict(QabDoc doc, QabObj info) {
    requireComplete();
    locked(doc, [&] { doc->trailer.info = info; });
}

std::optional<QabObj> QabDocGetMetadataStream(QabDoc doc) { return getStream(QabDocGetRoot(doc), atom::Metadata); }

void setMetadataNumber(QabDoc doc, uint32_t number) {
    locked(doc, [&] { doc->metadataNumber = number; });
}

uint32_t metadataNumber(QabDoc doc) {
    return locked(doc, [&] { return doc->metadataNumber; });
}

const Trailer& trailerOf(QabDoc doc) { return doc->trailer; }

bool hasFileKey(QabDoc doc) {
    return locked(doc, [&] { return !doc->fileCrypt.key.empty(); });
}

uint32_t QabDocGetObjCount(QabDoc doc) {
    return locked(doc, [&] { return doc->entries.count(); });
}

uint32_t fileObjectCount(QabDoc doc) {
    return locked(doc, [&] { return doc->file.objectCount; });
}

QabObj QabDocMakeRef(QabDoc doc, uint32_t number) {
    return QabDocIndexOf(doc) ? referenceTo(*doc, number, /*generation=*/0) : nullObj;
}

uint16_t QabDocGetObjGeneration(QabDoc doc, uint32_t number) {
    const DocLock lock(doc->lock);
    const QabObjEntry* entry = doc->entries.find(number);
    return entry ? entry->generation : 0;
}

bool QabDocObjIsFree(QabDoc doc, uint32_t number) {
    const DocLock lock(doc->lock);
    const QabObjEntry* entry = doc->entries.find(number);
    return entry && entry->flags == 0 && entry->offset == QabObjEntry::noOffset;
}

void setKeeper(QabDoc doc, ObjectKeeper* keeper) {
    locked(doc, [&] { doc->keeper = keeper; });
}

uint64_t linkChangeCountOf(QabDoc doc) {
    return locked(doc, [&] { return doc->linkChangeCount; });
}

uint64_t pageTreeChangeCountOf(QabDoc doc) { return doc->pageTreeChangeCount; }

uint64_t repeatedAnnotsCountOf(QabDoc doc) {
    return locked(doc, [&] { return doc->repeatedAnnotsCount; });
}

void QabDocMarkDirty(QabDoc doc, bool dirty) {
    const DocLock lock(doc->lock);
    doc->dirty = dirty;
    if (dirty) ++objectChangeCount, ++doc->changeCount;
    if (dirty && doc->touchedLocks == 0) QabDocSetTWFlag(doc);
}

bool QabDocGetTWFlag(QabDoc doc) {
    return locked(doc, [&] { return doc->touched; });
}

void QabDocSetTWFlag(QabDoc doc) {
    const DocLock lock(doc->lock);
    if (!std::exchange(doc->touched, true)) Notify_PDDocWasModified(doc->owner);
}

void QabDocLockTWFlag(QabDoc doc) {
    locked(doc, [&] { ++doc->touchedLocks; });
}

void QabDocUnlockTWFlag(QabDoc doc) {
    const DocLock lock(doc->lock);
    if (doc->touchedLocks > 0) --doc->touchedLocks;
}

bool QabDocSaveDirty(QabDoc doc) {
    const DocLock lock(doc->lock);
    if (doc->dirty && doc->cleanChanges == 0) return true;
    ++doc->cleanChanges;
    ++ownCleanChanges;
    QabDocLockTWFlag(doc);
    return false;
}

void QabDocRestoreDirty(QabDoc doc, bool wasDirty) {
    if (wasDirty) return;
    const DocLock lock(doc->lock);
    --doc->cleanChanges;
    --ownCleanChanges;
    QabDocUnlockTWFlag(doc);
    QabDocMarkDirty(doc, false);
}

}  // namespace nimbrel

using namespace nimbrel;

QabObj QabDocGetRoot(QabDoc doc) {
    return guarded([&] { return locked(doc, [&] { return doc->trailer.root; }); });
}

QabObj QabDocGetEncryptDict(QabDoc doc) {
    return guarded([&] { return locked(doc, [&] { return doc->trailer.encrypt; }); });
}

QabObj QabDocGetInfoDict(QabDoc doc) {
    return guarded([&] {
        const QabObj info = locked(doc, [&] { return doc->trailer.info; });
        if (doc->openedWithParams || isDict(info)) return info;
        const DocLock lock(doc->lock);
        // Another thread may have been faster.
        if (ObjKey(doc->trailer.info) != ObjKey(info)) return doc->trailer.info;
        const KeepDirtyState stayClean(doc);
        QabDocSetInfoDict(doc, makeIndirectDict(doc));
        return doc->trailer.info;
    });
}

QUBool QabDocGetID(QabDoc doc, char** instanceId, char** permanentId, int32_t* instanceLength,
                   int32_t* permanentLength) {
    return guarded([&] {
        const QabObj id = locked(doc, [&] { return doc->trailer.id; });
        const bool found = lengthOf(id) == 2 && isString(at(id, 0)) && isString(at(id, 1));
        handOver(found ? asString(at(id, 0)) : std::nullopt, permanentId, permanentLength);
        handOver(found ? asString(at(id, 1)) : std::nullopt, instanceId, instanceLength);
        return found;
    });
}

QabObj QabDocGetObjByID(QabDoc doc, uint32_t number) {
    if (!doc) return nullObj;
    const DocLock lock(doc->lock);
    const QabObjEntry* entry = doc->entries.findUsed(number);
    return entry ? referenceTo(*doc, number, entry->generation) : nullObj;
}

QUBool QabDocGetDirty(QabDoc doc) {
    // Other threads never see changes that are to leave it clean. A host's procedure amid them may save its own.
    return guarded(
        [&] { return locked(doc, [&] { return doc->dirty && (doc->cleanChanges == 0 || ownCleanChanges > 0); }); });
}

void QabDocSetDirty(QabDoc doc, QUBool dirty) {
    guarded([&] { locked(doc, [&] { QabDocMarkDirty(doc, dirty); }); });
}

QUBool QabDocEnumIndirect(QabDoc doc, QabObjEnumProc proc, void* clientData) {
    return guarded([&] {
        require(proc != nullptr);
        for (uint32_t number = 1, count = QabDocGetObjCount(doc); number < count; ++number) {
            const QabObj object = QabDocGetObjByID(doc, number);
            if (object.bits != 0 && !proc(object, nullObj, clientData)) return false;
        }
        return true;
    });
}
