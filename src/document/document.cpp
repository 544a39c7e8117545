// The document record: its end, its flags and its plain accessors.
#include "document/document.h"

#include <nimbrel/memory.h>
#include <nimbrel/notifications.h>

#include <algorithm>

#include "document/damaged_file.h"
#include "document/info.h"
#include "document/pages/page.h"
#include "document/remote.h"
#include "document/resources/resource_cache.h"
#include "objects/document_record.h"

namespace nimbrel {
namespace {

constexpr int32_t maxRevisionLabelBytes = 2048;  // given

}  // namespace

void QDDocRecFreeSecurityData(QDDoc doc, const QDCryptHandler* handler, void* data) {
    if (!data) return;
    if (handler && handler->freeSecurityData)
        attempt([&] { handler->freeSecurityData(doc, data); });
    else
        QUfree(data);
}

void requireSoundFile(QDDoc doc) {
    require(!doc->hasDamagedFile, error::FileIO);
    const std::lock_guard lock(lockOf(doc->objects));
    doc->objects->sourceSeal.check(doc->objects->source);
}

std::string diPathOf(QUFile file) { return diPathOf(QUFileGetFileSys(file), pathOf(file)); }

}  // namespace nimbrel

using namespace nimbrel;

QDDocRec::QDDocRec() = default;

QDDocRec::~QDDocRec() {
    // Attachments may hold pages.
    attachments.clear();
    pageCache.clear();
    QDDocRecFreeSecurityData(this, security.handler, security.data);
    if (security.newData != security.data)
        QDDocRecFreeSecurityData(this, security.newHandler ? security.newHandler : security.handler, security.newData);

    const bool removeFile = objects && QabDocGetFlags(objects) & QDDocFlagDeleteOnClose;
    FilePtr ownFile(ownsFile || removeFile ? file : nullptr);
    QDResCachePurgeDoc(objects);
    attempt([&] { QabDocClose(objects); });
    if (removeFile) closeAndRemove(std::move(ownFile));
}

void QDDocAcquire(QDDoc doc) {
    if (doc) ++doc->references;
}

void QDDocReadAhead(QDDoc, uint32_t, void*) {}

QabDoc QDDocGetQabDoc(QDDoc doc) {
    return guarded([&] {
        require(doc != nullptr, error::NoHostEncoding);
        return doc->objects;
    });
}

QDDoc QDDocFromQabDoc(QabDoc objects) { return objects ? QabDocGetClientDoc(objects) : nullptr; }

QUFile QDDocGetFile(QDDoc doc) { return doc ? doc->file : nullptr; }

QUBool QDDocIsOptimizedDoc(QDDoc doc) { return doc && QDDocIsOptimized(doc); }

uint32_t QDDocGetFlags(QDDoc doc) {
    if (!QDDocIsRegistered(doc)) return 0;
    const std::lock_guard lock(lockOf(doc->objects));
    if (QabDocGetDirty(doc->objects))
        QabDocSetFlags(doc->objects, QabDocGetFlags(doc->objects) | QDDocFlagChanged | QDDocFlagModified);
    return QabDocGetFlags(doc->objects);
}

void QDDocSetFlags(QDDoc doc, uint32_t flags) {
    guarded([&] {
        const QabDoc objects = QDDocGetQabDoc(doc);
        if (flags == allowOnePageEdit) {
            doc->security.pageEditAllowed = true;
            return;
        }
        QabDocSetFlags(objects, QabDocGetFlags(objects) | (flags & QDDocSettableFlags));
        Notify_PDDocDidSetFlags(doc, flags & QDDocSettableFlags, nullptr);
    });
}

void QDDocClearFlags(QDDoc doc, uint32_t flags) {
    guarded([&] {
        const QabDoc objects = QDDocGetQabDoc(doc);
        // Changes that nobody has asked about yet count too, or clearing any other flag would lose them.
        const uint32_t pending = QabDocGetDirty(objects) ? QDDocFlagChanged : 0;
        const uint32_t remaining = (QabDocGetFlags(objects) | pending) & ~(flags & QDDocClearableFlags);
        QabDocSetFlags(objects, remaining);
        if (!(remaining & QDDocFlagChanged)) QabDocSetDirty(objects, false);
    });
}

void QDDocLockTWFlag(QDDoc doc) {
    guarded([&] { QabDocLockTWFlag(QDDocGetQabDoc(doc)); });
}

void QDDocUnlockTWFlag(QDDoc doc) {
    guarded([&] { QabDocUnlockTWFlag(QDDocGetQabDoc(doc)); });
}

void QDDocSetTWFlag(QDDoc doc) {
    guarded([&] { QabDocSetTWFlag(QDDocGetQabDoc(doc)); });
}

void QDDocSetDocParams(QDDoc doc, const QDDocParams* params) {
    if (!doc || !params || !(params->flags & QDDocParamQuality)) return;
    doc->saveSettings.imageQualityPercent = params->quality;
    doc->saveSettings.isQualityNew = true;
}

void QDDocSetNewRevisionLabel(QDDoc doc, const char* label, int32_t length) {
    guarded([&] {
        if (!doc) return;
        require(!isInfoLost(doc), error::NeedsRepair);
        doc->saveSettings.revisionLabel = label ? std::string(label, std::clamp(length, 0, maxRevisionLabelBytes)) : "";
    });
}
