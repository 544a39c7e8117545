/*
 * Chooses the cipher for one object by the security handler that applies: the current one when
 * reading, the one chosen for the next save when writing. The rights-management handler works
 * through its own registered procedures, and everything else gets the built-in object cipher. On
 * reading, a null context goes back where there is nothing to decrypt.
 */
#include "security/provider.h"

#include "document/document.h"
#include "security/file_key.h"
#include "security/handler_cipher.h"
#include "security/object_cipher.h"
#include "security/registry.h"

namespace nimbrel {
namespace {

// The metadata object is exempt only on reading; in the other mode it gets a cipher like the rest.
CryptContextPtr newRightsManagementCipher(QDDoc doc, ObjectId object, CryptMode mode) {
    if (mode == CryptMode::Read && object.number == metadataNumber(doc->objects)) return nullptr;
    const QDCryptFilterProcs* procs = QDCryptFilterProcsFind(rightsManagementHandler());
    require(procs != nullptr, error::EncryptionUnsupported);
    return newHandlerCipher(*procs, doc->objects, mode);
}

class HandlerCryptProvider final : public CryptProvider {
    CryptContextPtr newContext(QabDoc objects, const CryptState& state, ObjectId object, CryptMode mode) override {
        const QDDoc doc = QabDocGetClientDoc(objects);
        // The protected file system has decrypted its files already.
        if (mode == CryptMode::Read && doc && QDDocIsRUruFile(doc)) return nullptr;
        const QUAtom handler = mode == CryptMode::Read ? QDDocGetCryptHandler(doc) : QDDocGetNewCryptHandler(doc);
        if (handler == rightsManagementHandler()) return newRightsManagementCipher(doc, object, mode);
        return newObjectCipher(state, object, mode);
    }

    bool authorizesFilter(QabDoc objects, QUAtom name) override {
        if (const QDDoc doc = QabDocGetClientDoc(objects)) return QDCryptAuthorizeFilterAccess(doc, name);
        // Without a document there is no handler to ask for a missing key.
        return !isDict(trailerOf(objects).encrypt) || hasFileKey(objects);
    }

    // The lookup also tries the second public-key name, so either name succeeds if one of them is
    // registered.
    bool hasHandler(QUAtom filterName) override { return QDCryptHandlerFind(filterName) != nullptr; }
};

}  // namespace

CryptProvider& handlerCryptProvider() { return immortal<HandlerCryptProvider>(); }

}  // namespace nimbrel
