#include "save/save_security.h"

#include "objects/copy.h"
#include "objects/document_record.h"
#include "objects/marks.h"
#include "security/prepare_save.h"
#include "security/registry.h"

namespace nimbrel {

bool hasNextCryptHandler(QDDoc doc) { return namesHandler(QDDocGetNewCryptHandler(doc)); }

bool securityChanges(QDDoc doc) {
    const QUAtom nextHandler = hasNextCryptHandler(doc) ? QDDocGetNewCryptHandler(doc) : 0;
    return nextHandler != QDDocGetCryptHandler(doc) || QDDocGetNewSecurityData(doc) != QDDocGetSecurityData(doc);
}

SaveSecurity::SaveSecurity(const SaveJob& job, PdfVersion& version, bool leftToFileSystem)
    : doc_(job.doc), leftToFileSystem_(leftToFileSystem) {
    forgetNextKey();
    ScopeExit forgetOnFailure([&] { forgetNextKey(); });
    QDDocSecurityPrepareSave(doc_, version, job.requestedVersion);
    const QabObj prepared = doc_->security.newEncryptDict;
    if (isDict(prepared) && !leftToFileSystem) {
        dictionary_ = QabObjIsIndirect(prepared) ? prepared : indirectCopyOf(job.objects, prepared);
        clearObjects_ = indirectObjectsFrom(dictionary_);
    }
    forgetOnFailure.dismiss();
}

std::optional<CryptMode> SaveSecurity::encryption() const {
    return leftToFileSystem_ ? std::nullopt : std::optional(CryptMode::Write);
}

void SaveSecurity::adopt() {
    SecurityState& state = doc_->security;
    const bool secured = hasNextCryptHandler(doc_) && (dictionary_.bits != 0 || leftToFileSystem_);
    SecurityState next{.permissions = QDPermAll, .rightsManaged = leftToFileSystem_};
    if (secured) {
        next.handlerName = QDDocGetNewCryptHandler(doc_);
        next.handler = state.newHandler ? state.newHandler : state.handler;
        next.data = QDDocGetNewSecurityData(doc_);
        next.clientData = state.clientData;
        next.permissions = state.permissions;
        // On the protected file system the dictionary lives in memory only.
        next.encryptDict = leftToFileSystem_ ? makeDict(doc_->objects, {{atom::Filter, makeName(next.handlerName)}})
                                             : QabDocGetEncryptDict(doc_->objects);
    }

    if (state.data != next.data) QDDocRecFreeSecurityData(doc_, state.handler, state.data);
    if (state.newData != next.data && state.newData != state.data)
        QDDocRecFreeSecurityData(doc_, state.newHandler ? state.newHandler : state.handler, state.newData);
    state = next;
}

void SaveSecurity::forgetNextKey() {
    const QabObj prepared = std::exchange(doc_->security.newEncryptDict, nullObj);
    if (prepared.bits != 0 && ObjKey(prepared) != ObjKey(doc_->objects->trailer.encrypt)) QabObjDestroyDeep(prepared);
    doc_->objects->saveCrypt = {};
}

}  // namespace nimbrel
