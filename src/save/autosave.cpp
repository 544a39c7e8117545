// Keeping the changes of an open document in a file beside it, and taking them back after a crash.
#include <nimbrel/document.h>

#include "features/metadata/document_xmp.h"
#include "objects/document_record.h"
#include "save/rebind.h"
#include "save/save_metadata.h"

using namespace nimbrel;

namespace {

std::string autoSavePath(QUPathName path) {
    require(path != nullptr);
    return QUFileSysGetPathString(QUGetDefaultFileSys(), path);
}

}  // namespace

void QDDocCreateAutoSave(QDDoc doc, QUPathName path) {
    guarded([&] { QabDocSetAutoSavePath(QDDocGetQabDoc(doc), autoSavePath(path)); });
}

void QDDocDoAutoSave(QDDoc doc) {
    guarded([&] {
        const QabDoc objects = QDDocGetQabDoc(doc);
        if (doc->attachments.find<DocumentXmp>() && xmpOf(doc).isEdited()) storeXmpPacket(doc);
        QabDocAutoSave(objects);
    });
}

void QDDocDoAutoSaveRecovery(QDDoc doc, QUPathName path, QUBool keep) {
    guarded([&] {
        const QabDoc objects = QDDocGetQabDoc(doc);
        const std::lock_guard pagesLock(doc->pageCache.lock);
        // What was worked out before, even by a failed recovery, describes other objects.
        const ScopeExit startAfresh([&] { rereadDocument(doc); });
        QabDocAutoSaveRecover(objects, autoSavePath(path), keep);
    });
}
