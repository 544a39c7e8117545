/*
 * Prepares the encryption of a newly written file and later makes it the document's own security.
 * The constructor has the handler build an Encrypt dictionary and collects the objects that must
 * stay in the clear. After the document has moved to the new file, adopt replaces its security
 * state; without that call, the destructor drops the prepared dictionary and key. Both work on the
 * state in doc_->security, so only one SaveSecurity may be active for a document at a time.
 */
#include "save/save_security.h"

#include "objects/copy.h"
#include "objects/document_record.h"
#include "objects/marks.h"
#include "security/prepare_save.h"
#include "security/registry.h"

namespace nimbrel {
namespace {

/// An Encrypt dictionary keeps the entries that it came with, and one that refers to the catalog would have the whole
/// document written in the clear.
bool exposesContent(QabDoc objects, std::span<const QabObj> clearObjects) {
    // A single object is the dictionary itself, which refers to nothing, so the search through the
    // document can be spared.
    if (clearObjects.size() == 1) return false;
    const std::vector<bool> content = QabDocMarkReachable(objects);
    return std::ranges::any_of(clearObjects, [&](QabObj object) {
        return content[handle::number(object)] && (isString(object) || isArray(object) || isDictOrStream(object));
    });
}

}  // namespace

bool hasNextCryptHandler(QDDoc doc) { return namesHandler(QDDocGetNewCryptHandler(doc)); }

bool securityChanges(QDDoc doc) {
    // A name that stands for no handler counts as 0, so it equals a document that has none.
    const QUAtom nextHandler = hasNextCryptHandler(doc) ? QDDocGetNewCryptHandler(doc) : 0;
    return nextHandler != QDDocGetCryptHandler(doc) || QDDocGetNewSecurityData(doc) != QDDocGetSecurityData(doc);
}

SaveSecurity::SaveSecurity(const SaveJob& job, PdfVersion& version, bool leftToFileSystem)
    : doc_(job.doc), leftToFileSystem_(leftToFileSystem) {
    forgetNextKey();
    // The destructor does not run when a constructor throws, so this clears what was prepared
    // until then.
    ScopeExit forgetOnFailure([&] { forgetNextKey(); });
    QDDocSecurityPrepareSave(doc_, version, job.requestedVersion);
    const QabObj prepared = doc_->security.newEncryptDict;
    if (isDict(prepared) && !leftToFileSystem) {
        // The dictionary needs an object number, because clearObjects_ lists indirect objects
        // only.
        dictionary_ = QabObjIsIndirect(prepared) ? prepared : indirectCopyOf(job.objects, prepared);
        clearObjects_ = indirectObjectsFrom(dictionary_);
        require(!exposesContent(job.objects, clearObjects_), error::EncryptionUnsupported);
    }
    if (leftToFileSystem && hasNextCryptHandler(doc_))
        standIn_ = makeDict(job.objects, {{atom::Filter, makeName(QDDocGetNewCryptHandler(doc_))}});
    forgetOnFailure.dismiss();
}

std::optional<CryptMode> SaveSecurity::encryption() const {
    return leftToFileSystem_ ? std::nullopt : std::optional(CryptMode::Write);
}

void SaveSecurity::adopt() noexcept {
    SecurityState& state = doc_->security;
    const bool secured = hasNextCryptHandler(doc_) && (dictionary_.bits != 0 || leftToFileSystem_);
    SecurityState next{.permissions = QDPermAll, .rightsManaged = leftToFileSystem_};
    if (secured) {
        next.handlerName = QDDocGetNewCryptHandler(doc_);
        // Without a new handler, the current one goes on serving the document.
        next.handler = state.newHandler ? state.newHandler : state.handler;
        next.data = QDDocGetNewSecurityData(doc_);
        next.clientData = state.clientData;
        next.permissions = state.permissions;
        next.encryptDict = leftToFileSystem_ ? standIn_ : trailerOf(doc_->objects).encrypt;
    }
    // The state is replaced before anything is freed, so a handler called below finds no freed
    // data in it.
    const SecurityState old = std::exchange(state, next);
    attempt([&] {
        if (old.data != next.data) QDDocRecFreeSecurityData(doc_, old.handler, old.data);
        // Data that is kept or already freed above is skipped. If old.data and old.newData are
        // both A and next.data is null, A is freed once.
        if (old.newData != next.data && old.newData != old.data)
            QDDocRecFreeSecurityData(doc_, old.newHandler ? old.newHandler : old.handler, old.newData);
    });
}

void SaveSecurity::forgetNextKey() {
    const QabObj prepared = std::exchange(doc_->security.newEncryptDict, nullObj);
    // The prepared dictionary may be the one that the document's trailer already uses, and that
    // one must survive.
    if (prepared.bits != 0 && ObjKey(prepared) != ObjKey(doc_->objects->trailer.encrypt)) QabObjDestroyDeep(prepared);
    doc_->objects->saveCrypt = {};
}

}  // namespace nimbrel
