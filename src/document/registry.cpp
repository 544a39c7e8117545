#include "document/registry.h"

#include <algorithm>

#include "document/document.h"
#include "support/ascii.h"
#include "support/files/local_file_system.h"

namespace nimbrel {
namespace {

struct QDDocRegistry {
    std::recursive_mutex lock;
    /// Null where free. They change under the lock. Whoever only looks for a document takes none, since it is held
    /// while a host is given all documents.
    std::array<std::atomic<QDDoc>, 128> slots{};
    /// Guards which file each document reads, and whether it owns that. A save takes it while it holds the locks of its
    /// document.
    std::mutex filesLock;
};

QDDocRegistry& registry() { return immortal<QDDocRegistry>(); }

bool readsSameFile(const QDDocRec& doc, std::string_view diPath, QUFile file) {
    const std::lock_guard lock(registry().filesLock);
    // A host may close the file that it opened itself while others would still use the document.
    if (!doc.ownsFile && doc.file != file) return false;
    const QUFileSys fileSys = QUFileGetFileSys(file);
    if (QUFileGetFileSys(doc.file) != fileSys) return false;
    if (fileSys == QUGetDefaultFileSys()) return isLocalFileAt(doc.file, pathOf(file));
    return !diPath.empty() && lowerAscii(doc.diPath) == lowerAscii(diPath);
}

}  // namespace

void QDDocRegistryAdd(QDDoc doc) {
    const std::lock_guard lock(registry().lock);
    const auto slot = std::find(registry().slots.begin(), registry().slots.end(), nullptr);
    require(slot != registry().slots.end(), error::DocTableFull);
    *slot = doc;
}

void QDDocRegistryRemove(QDDoc doc) {
    const std::lock_guard lock(registry().lock);
    for (auto& slot : registry().slots)
        if (slot == doc) slot = nullptr;
}

bool QDDocIsRegistered(QDDoc doc) {
    return doc && std::find(registry().slots.begin(), registry().slots.end(), doc) != registry().slots.end();
}

QDDoc QDDocRegistryFind(std::string_view diPath, QUFile file) {
    const std::lock_guard lock(registry().lock);
    for (const QDDoc doc : registry().slots) {
        if (!doc || !doc->shareable || doc->closing || !readsSameFile(*doc, diPath, file)) continue;
        if (doc->hasDamagedFile) continue;
        ++doc->references;
        return doc;
    }
    return nullptr;
}

void stopSharing(QDDoc doc) {
    const std::lock_guard lock(registry().lock);
    doc->shareable = false;
}

bool changeFile(QDDoc doc, FilePtr file) {
    std::string diPath = valueOr(std::string(), [&] { return diPathOf(file.get()); });
    const std::lock_guard lock(registry().filesLock);
    doc->file = file.release();
    doc->diPath = std::move(diPath);
    return std::exchange(doc->ownsFile, true);
}

void handOverFile(QDDoc doc, FilePtr file) {
    const std::lock_guard lock(registry().filesLock);
    if (doc->file == file.get()) doc->ownsFile = file.release() != nullptr;
}

bool dropReference(QDDoc doc) {
    const std::lock_guard lock(registry().lock);
    return QDDocIsRegistered(doc) && --doc->references <= 0 && !std::exchange(doc->closing, true);
}

std::vector<QDDoc> openDocuments() {
    const std::lock_guard lock(registry().lock);
    std::vector<QDDoc> documents;
    std::remove_copy(registry().slots.begin(), registry().slots.end(), std::back_inserter(documents), nullptr);
    return documents;
}

}  // namespace nimbrel

using namespace nimbrel;

void QDEnumDocs(HostProc<QUBool(QDDoc, void*)> proc, void* clientData) {
    guarded([&] {
        require(proc != nullptr);
        const std::lock_guard lock(registry().lock);
        // The procedure may close documents that it has not been given yet.
        for (const QDDoc doc : openDocuments())
            if (QDDocIsRegistered(doc) && !proc(doc, clientData)) break;
    });
}
