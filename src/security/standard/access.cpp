/*
 * Checks passwords against the Standard handler's record and answers permission requests from the
 * result. Each password test goes by revision, to the AES-256 algorithms or to the older ones,
 * which also need the file identifier. A request is settled by owner access first, and otherwise
 * by a password, the open state or the stored permission bits, depending on the operation. The
 * checks also update the record, so a request can change its password flags.
 */
#include "security/standard/access.h"

#include "document/document.h"
#include "security/granted_bits.h"
#include "security/standard/aes_passwords.h"
#include "security/standard/rc4_passwords.h"

namespace nimbrel {
namespace {

bool isUserPassword(QDDoc doc, std::string_view password, StdSecurityData& data) {
    return usesAes256(data) ? StdSecurityCheckUserPasswordAES(password, data)
                            : StdSecurityCheckUserPassword(password, permanentFileId(doc), data);
}

bool isOwnerPassword(QDDoc doc, std::string_view password, StdSecurityData& data) {
    return usesAes256(data) ? StdSecurityCheckOwnerPasswordAES(password, data)
                            : StdSecurityCheckOwnerPassword(password, permanentFileId(doc), data);
}

StdSecurityData& dataInForce(QDDoc doc) {
    StdSecurityData* data = currentStandardData(doc);
    // The pointer is null when another handler is in force, whose data must not be read as this
    // record.
    require(data != nullptr);
    return *data;
}

bool allowOnDocument(QDDoc doc, int32_t operation, const char* password, const GrantedBits& bits) {
    const bool isOpen = doc->security.permissions & QDPermOpen;
    switch (operation) {
        case QDPermOpSecure: return authorizeOwner(doc, password);
        case QDPermOpOpen: return isOpen || authorizeUser(doc, password);
        // These need only an open document; the permission bits are not consulted.
        case QDPermOpSelect:
        case QDPermOpFullSave:
        case QDPermOpAny: return isOpen;
        case QDPermOpPrintLow: return bits.any(QDPermPrint);
        case QDPermOpImport: return bits.assembles();
        default: return bits.allow(QDPermObjDoc, operation);
    }
}

bool allowOnEmbeddedFile(QDDoc doc, int32_t operation, const char* password, const GrantedBits& bits) {
    switch (operation) {
        case QDPermOpAll:
        case QDPermOpSecure:
        // Reached only without owner access. Even the right password is not enough if the
        // permissions are 0.
        case QDPermOpExport: return authorizeOwner(doc, password) && dataInForce(doc).permissions != 0;
        case QDPermOpCreate:
        case QDPermOpDelete:
        case QDPermOpImport: return bits.any(QDPermEditNotes);
        case QDPermOpModify:
        case QDPermOpReplace:
        case QDPermOpAny: return bits.any(QDPermEditNotes) || bits.anyNewer(QDPermFillAndSign);
        default: return false;
    }
}

bool allow(QDDoc doc, int32_t kind, int32_t operation, const char* password) {
    // The right to everything takes the owner's password each time.
    if (kind == QDPermObjDoc && operation == QDPermOpAll) return authorizeOwner(doc, password);
    if (QDDocHasOwnerAccess(doc)) return true;

    const StdSecurityData& data = dataInForce(doc);
    const GrantedBits bits(uint32_t(data.permissions), int32_t(data.revision));
    switch (kind) {
        case QDPermObjDoc: return allowOnDocument(doc, operation, password, bits);
        case QDPermObjEmbeddedFile: return allowOnEmbeddedFile(doc, operation, password, bits);
        default: return bits.allow(kind, operation);
    }
}

}  // namespace

void tryEmptyPassword(QDDoc doc, StdSecurityData& data) {
    // If the empty password opens the file, the second line asks whether it is the owner's as
    // well; if so, no separate owner password exists. If a password is required, the owner flag
    // stays false until one is entered.
    data.userPasswordRequired = !isUserPassword(doc, "", data);
    data.ownerPasswordSet = !data.userPasswordRequired && !isOwnerPassword(doc, "", data);
}

bool authorizeUser(QDDoc doc, const char* password) {
    StdSecurityData& data = dataInForce(doc);
    // Without a password, the answer rests on the earlier trial of the empty one.
    if (!password) return !data.userPasswordRequired;
    const bool asUser = isUserPassword(doc, password, data);
    // Both tests run even if the first succeeds, because the owner flag needs both results: a
    // password that fits both sides means that there is no separate owner password.
    const bool asOwner = isOwnerPassword(doc, password, data);
    if (!asUser && !asOwner) return false;
    // Perms can be decrypted only now, since a successful password check is what puts the file key
    // in the record.
    require(!usesAes256(data) || StdSecurityCheckPerms(data), error::Undecryptable);
    data.ownerPasswordSet = !(asUser && asOwner);
    return true;
}

bool authorizeOwner(QDDoc doc, const char* password) {
    StdSecurityData& data = dataInForce(doc);
    if (!password || !isOwnerPassword(doc, password, data)) return false;
    // An empty owner password is not the same as a user password that is merely unknown.
    const bool userIsKnown = !data.userPasswordRequired || *data.userPassword;
    data.ownerPasswordSet = !userIsKnown || textOf(data.ownerPassword) != textOf(data.userPassword);
    return true;
}

int16_t StdSecurityAuthorizeEx(QDDoc doc, int32_t kind, int32_t operation, void* authData) {
    return allow(doc, kind, operation, static_cast<const char*>(authData)) ? QDPermGranted : QDPermDenied;
}

}  // namespace nimbrel
