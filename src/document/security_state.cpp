// Reading a document's security state.
#include "document/document.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

// Without a document, the functions that call this answer from a default state. It is static, so
// the reference stays valid after the return.
const SecurityState& securityOf(QDDoc doc) {
    static constexpr SecurityState none;
    return doc ? doc->security : none;
}

}  // namespace

int32_t encryptionRevision(QDDoc doc) {
    const QabObj revision = get(doc->security.encryptDict, atom::R);
    // An R that is missing or no integer counts as 2, which is below what QDPermAssemble needs in
    // QDDocCanModifyPages.
    return isInteger(revision) ? *asInt(revision) : 2;
}

bool hasFileKey(QDDoc doc) { return hasFileKey(doc->objects); }

bool QDDocCanModifyPages(QDDoc doc) {
    if (!isDict(doc->security.encryptDict) || QDDocHasOwnerAccess(doc)) return true;
    uint32_t permissions = 0;
    QDDocGetNewSecurityInfo(doc, &permissions);
    // QDPermEdit suffices at any revision, while QDPermAssemble alone counts from revision 3 on.
    // So a document that grants just QDPermAssemble and has no R is refused.
    return permissions & QDPermEdit || (permissions & QDPermAssemble && encryptionRevision(doc) >= 3);
}

}  // namespace nimbrel

using namespace nimbrel;

QUAtom QDDocGetCryptHandler(QDDoc doc) { return securityOf(doc).handlerName; }

QUAtom QDDocGetNewCryptHandler(QDDoc doc) {
    const SecurityState& security = securityOf(doc);
    return security.newHandlerName != 0 ? security.newHandlerName : security.handlerName;
}

void* QDDocGetSecurityData(QDDoc doc) { return securityOf(doc).data; }

void* QDDocGetNewSecurityData(QDDoc doc) {
    const SecurityState& security = securityOf(doc);
    return security.newData ? security.newData : security.data;
}

void QDDocGetNewSecurityInfo(QDDoc doc, uint32_t* permissions) {
    guarded([&] {
        constexpr uint32_t allButOpenAndOwner = 0xFFFC;
        require(permissions != nullptr);
        *permissions = allButOpenAndOwner;
        // The handler comes last and may replace the default set above. Without a handler, or with
        // one that has no getSecurityInfo, the default stands.
        const QDCryptHandler* handler = securityOf(doc).handler;
        if (handler && handler->getSecurityInfo) handler->getSecurityInfo(doc, permissions);
    });
}

void* QDDocGetCryptHandlerClientData(QDDoc doc) {
    return guarded([&] {
        // There is no default state to fall back on here: an unregistered document is an error.
        require(QDDocIsRegistered(doc));
        return doc->security.clientData;
    });
}

QUBool QDDocContainEncryptFileAttachments(QDDoc doc, QUBool* unlocked) {
    return guarded([&] {
        if (!isName(get(securityOf(doc).encryptDict, "EFF"_atom))) return false;
        // When the result is false, `unlocked` keeps what the caller had in it.
        if (unlocked) *unlocked = hasFileKey(doc);
        return true;
    });
}

uint32_t QDDocGetPermissions(QDDoc doc) { return securityOf(doc).permissions & basicPermissions; }

uint32_t QDDocGetPermissionsEx(QDDoc doc) { return securityOf(doc).permissions; }
