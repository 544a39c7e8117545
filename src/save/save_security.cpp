#include "save/save_security.h"

#include "objects/copy.h"
#include "objects/document_record.h"
#include "objects/marks.h"

namespace nimbrel {
namespace {

constexpr QUAtom noAtom = 0xFFFFFFFF;
constexpr uint32_t allPermissions = 0x7FFF;

}  // namespace

bool hasNextCryptHandler(QDDoc doc) {
    const QUAtom name = QDDocGetNewCryptHandler(doc);
    return name != 0 && name != noAtom;
}

bool securityChanges(QDDoc doc) {
    void* const current = QDDocGetSecurityData(doc);
    return current != QDDocGetNewSecurityData(doc) || (current && !hasNextCryptHandler(doc));
}

SaveSecurity::SaveSecurity(const SaveJob& job, [[maybe_unused]] PdfVersion& version, bool leftToFileSystem)
    : doc_(job.doc), leftToFileSystem_(leftToFileSystem) {
    forgetNextKey();
    ScopeExit forgetOnFailure([&] { forgetNextKey(); });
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
    SecurityState next{.permissions = allPermissions, .rightsManaged = leftToFileSystem_};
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
    doc_->security.newEncryptDict = nullObj;
    doc_->objects->saveCrypt = {};
}

}  // namespace nimbrel
