// Opening and closing documents.
#include "library/open_document.h"

#include <nimbrel/notifications.h>

#include "content/page/progressive.h"
#include "document/damaged_file.h"
#include "features/layers/records.h"
#include "features/metadata/document_xmp.h"
#include "features/metadata/info_mirror.h"
#include "security/authorization.h"
#include "security/registry.h"
#include "support/atoms.h"
#include "support/call_bounds.h"
#include "support/files/protected_files.h"
#include "support/files/read_watch.h"

namespace nimbrel {
namespace {

OpenRequest requestWithFlags(QDAuthProcEx authorize, void* clientData, uint16_t flags, bool reuse) {
    constexpr uint16_t repairBits = 0x00FF, announcementBits = 0xF000;
    return {.authorizeEx = authorize,
            .clientData = clientData,
            .repair = (flags & repairBits) != 0,
            .reuse = reuse,
            .announce = (flags & announcementBits) != QDOpenSilently};
}

bool QDFileIsRUru(QUFile file) { return isProtectedFileSystem(QUFileGetFileSys(file)); }

/// Where the file counts as ending: behind its wrapper if the rights-management handler declines it, or else 0.
uint32_t searchEndOf(QUFile file) {
    const uint32_t wrapperEnd = QDCryptHandlerFind(rightsManagementHandler()) ? QabFileGetWrapperOffset(file) : 0;
    if (wrapperEnd == 0) return 0;
    QDDocRec unopened;
    unopened.file = file;
    return QabCryptHandlerCheckDoc(&unopened, rightsManagementHandler()) ? 0 : wrapperEnd;
}

/// Once the objects are open, an error of the layers below only means that the file is damaged.
QUErrorCode errorOfOpenedFile(QUErrorCode code) {
    constexpr uint32_t documentErrors = 3, modelErrors = 5, registeredErrors = 12;
    const uint32_t system = code >> 16 & 0xFF;  // See QUErrorCode.
    const bool meaningful =
        isPassing(code) || system == documentErrors || system == modelErrors || system == registeredErrors;
    return meaningful ? code : error::FileDamaged;
}

/// Opens the objects of a file, or repairs them.
ObjectsPtr openObjects(QUFile file, bool repair, uint32_t searchEnd) {
    const LossWatch losses;
    ObjectsPtr objects(QabDocOpenFromFile(openParamsFor(file, repair), file, searchEnd));
    losses.check();
    return objects;
}

void readPageTable(QDDoc doc) {
    const LossWatch losses;
    QabDocApplyCatalogVersion(doc->objects);
    QDDocBuildPageTable(doc);
    losses.check();
    require(doc->pageTable.size() > 0, error::NoPages);
    if (const auto metadata = QabDocGetMetadataStream(doc->objects))
        setMetadataNumber(doc->objects, QabObjGetID(*metadata));
}

QDDoc openPath(QUPathName path, QUFileSys fileSys, const OpenRequest& request) {
    return guarded([&] {
        require(path != nullptr);
        FilePtr file = openFile(fileSys, path, fileMode::Read);
        DocPtr doc = QDDocOpenCore(file.get(), request);
        handOverFile(doc.get(), std::move(file));
        return doc;
    });
}

void readMetadata(QDDoc doc) {
    const LossWatch losses;
    QDDocSyncXMPFromInfo(doc);
    losses.check();
}

void closeDocument(QDDoc doc) {
    const LossWatch toldToNobody;
    // Whatever fails, the document is gone.
    attempt([&] {
        NewDocument record(doc);
        Notify_PDDocWillClose(doc);
        QDDocRegistryRemove(doc);
        Notify_PDDocDidClose(doc);
        abandonProgressiveDraws(doc);
        record.reset();
    });
}

}  // namespace

QabDocOpenParams openParamsFor(QUFile file, bool repair) {
    return {sizeof(QabDocOpenParams), repair, QUFileGetFileSys(file), nullptr, "%PDF-"};
}

NewDocument QDDocRecNew(QUFile file, ObjectsPtr objects) {
    auto doc = std::make_unique<QDDocRec>();
    doc->objects = objects.release();
    QabDocSetClientDoc(doc->objects, doc.get());
    doc->file = file;
    doc->diPath = diPathOf(file);
    doc->security.rightsManaged = QDFileIsRUru(file);
    return doc;
}

void unlockDocument(QDDoc doc, const OpenRequest& request) {
    QDDocSecurityOpen(doc, const_cast<char*>(request.password), [&] {
        if (request.authorize) return request.authorize(doc) != 0;
        return request.authorizeEx && request.authorizeEx(doc, request.clientData);
    });
}

DocPtr publishDocument(NewDocument doc, const OpenRequest& request) {
    doc->shareable = request.reuse;
    QDDocRegistryAdd(doc.get());
    ScopeExit withdraw([&] { QDDocRegistryRemove(doc.get()); });
    // A document that is still arriving does not wait for its metadata.
    if (!doc->hints) readMetadata(doc.get());
    withdraw.dismiss();
    DocPtr opened(doc.release());
    if (request.announce) Notify_PDDocDidOpen(opened.get());
    QDDocCreateOCContext(opened.get());
    return opened;
}

DocPtr findSharedDocument(QUFile file) {
    const std::string diPath = diPathOf(file);
    while (DocPtr doc{QDDocRegistryFind(diPath, file)}) {
        if (attempt([&] { requireSoundFile(doc.get()); }) == 0) return doc;
        // Another program has written over its file, which is a new one to whoever opens it now.
        stopSharing(doc.get());
    }
    return nullptr;
}

DocPtr QDDocOpenCore(QUFile file, const OpenRequest& request) {
    require(file != nullptr);
    if (DocPtr shared = request.reuse ? findSharedDocument(file) : nullptr) return shared;

    const uint32_t searchEnd = searchEndOf(file);
    QUFileSetPos(file, 0);
    NewDocument doc = QDDocRecNew(file, openObjects(file, request.repair, searchEnd));
    const QUErrorCode failure = attempt([&] {
        unlockDocument(doc.get(), request);
        readPageTable(doc.get());
    });
    if (failure) fail(errorOfOpenedFile(failure));
    return publishDocument(std::move(doc), request);
}

void QDDocRegistryCloseAll() {
    for (const QDDoc doc : openDocuments()) {
        // A listener may have closed it together with an earlier one.
        if (!QDDocIsRegistered(doc)) continue;
        doc->references = 1;
        attempt([&] { QDDocClose(doc); });
    }
}

}  // namespace nimbrel

using namespace nimbrel;

QDDoc QDDocOpen(QUPathName path, QUFileSys fileSys, QDAuthProc authorize, QUBool repair) {
    return openPath(path, fileSys, {.authorize = authorize, .repair = repair != 0});
}

QDDoc QDDocOpenEx(QUPathName path, QUFileSys fileSys, QDAuthProcEx authorize, void* clientData, uint16_t flags) {
    return QDDocOpenEx2(path, fileSys, authorize, clientData, flags, /*reuse=*/true);
}

QDDoc QDDocOpenEx2(QUPathName path, QUFileSys fileSys, QDAuthProcEx authorize, void* clientData, uint16_t flags,
                   QUBool reuse) {
    return openPath(path, fileSys, requestWithFlags(authorize, clientData, flags, reuse));
}

QDDoc QDDocOpenFromQUFile(QUFile file, QDAuthProc authorize, QUBool repair) {
    return guarded([&] { return QDDocOpenCore(file, {.authorize = authorize, .repair = repair != 0}); });
}

QDDoc QDDocOpenFromQUFileEx(QUFile file, QDAuthProcEx authorize, void* clientData, uint16_t flags) {
    return guarded([&] { return QDDocOpenCore(file, requestWithFlags(authorize, clientData, flags, /*reuse=*/true)); });
}

void QDDocClose(QDDoc doc) {
    guarded([&] {
        if (dropReference(doc)) closeDocument(doc);
    });
}

void QDDocRelease(QDDoc doc) { QDDocClose(doc); }
