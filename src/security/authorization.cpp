#include "security/authorization.h"

#include <nimbrel/memory.h>

#include "document/document.h"
#include "objects/access.h"
#include "objects/copy.h"
#include "objects/crypt.h"
#include "objects/load_watch.h"
#include "security/file_key.h"
#include "security/registry.h"

namespace nimbrel {
namespace {

constexpr uint32_t accessBits = QDPermOpen | QDPermOwner;

/// The request that stands for each bit of the permission word, in the order in which they are put.
constexpr struct {
    uint32_t bit;
    int32_t kind;
    int32_t operation;
} bitRequests[] = {
    {QDPermOwner, QDPermObjDoc, QDPermOpSecure},   {QDPermOpen, QDPermObjDoc, QDPermOpOpen},
    {QDPermPrint, QDPermObjDoc, QDPermOpPrintLow}, {QDPermEdit, QDPermObjPage, QDPermOpAll},
    {QDPermCopy, QDPermObjDoc, QDPermOpCopy},      {QDPermEditNotes, QDPermObjAnnot, QDPermOpAll},
};

/// A rights-managed file has no Encrypt dictionary, so it gets one that lives in memory only.
QabObj encryptDictOf(QDDoc doc) {
    const QabObj stored = QabDocGetEncryptDict(doc->objects);
    if (!QDDocIsRUruFile(doc)) return stored;
    require(!has(stored, atom::Filter), error::OnlyCertified);
    const KeepDirtyState stayClean(doc->objects);
    return makeIndirectDict(doc->objects, {{atom::Filter, makeName(rightsManagementHandler())}});
}

QUAtom handlerNameIn(QabObj encrypt) {
    for (const QUAtom key : {QUAtom(atom::Filter), "SubFilter"_atom})
        if (const auto name = getName(encrypt, key); name && QDCryptHandlerFind(*name)) return *name;
    fail(error::NoCryptHandler);
}

/// Whether nothing is encrypted but the streams that name a crypt filter themselves.
bool QDEncryptDictIsIdentityOnly(QabObj encrypt) {
    const auto isIdentity = [&](QUAtom key) {
        return getName(encrypt, key).value_or(atom::Identity) == atom::Identity;
    };
    const auto version = getInt(encrypt, atom::V);
    const bool ignoresCryptFilters = version == cryptVersion::ShortRC4 || version == cryptVersion::LongRC4;
    return getDict(encrypt, atom::CF) && !ignoresCryptFilters && isIdentity(atom::StmF) && isIdentity(atom::StrF);
}

/// Whether strings or streams are under a key that only the Standard handler can give.
bool needsStandardKey(QabObj encrypt) {
    if (getName(encrypt, atom::Filter) != atom::Standard) return false;
    QabCryptConfig config;
    QabCryptConfigParse(encrypt, config);
    return config.strings.name != atom::Identity || config.streams.name != atom::Identity;
}

void attachHandler(QDDoc doc, QabObj encrypt) {
    SecurityState& security = doc->security;
    security.handlerName = handlerNameIn(encrypt);
    security.handler = QDCryptHandlerFind(security.handlerName);
    if (security.handler->newSecurityData) {
        security.data = security.handler->newSecurityData(doc, encrypt);
        require(security.data != nullptr, error::NeedsPassword);
    }
    security.encryptDict = encrypt;
    // What the dictionary refers to is in the clear, so it is read before there is a key.
    indirectObjectsFrom(encrypt);
}

void recordAccess(QDDoc doc, uint32_t asked, uint32_t granted, void* authData) {
    uint32_t& word = doc->security.permissions;
    const bool becomesOwner = asked & granted & QDPermOwner && !(word & QDPermOwner);
    if (word == 0 || becomesOwner) word |= granted;

    // A password that was only asked to open the document may be the owner's.
    const bool hasText = authData && *static_cast<const char*>(authData) != '\0';
    if (hasText && !(word & QDPermOwner)) word |= QDDocAuthorizeViaHandler(doc, authData, QDPermOwner) & QDPermOwner;
}

}  // namespace

void QDDocSecurityOpen(QDDoc doc, void* authData, const std::function<bool()>& askHost) {
    QabObj encrypt;
    bool isInTheClear;
    {
        // Without all of its dictionary, a file would pass for one in the clear, or give more rights than it has.
        const LoadWatch loads(*doc->objects);
        encrypt = encryptDictOf(doc);
        if (isDict(encrypt)) attachHandler(doc, encrypt);
        isInTheClear = !isDict(encrypt) || QDEncryptDictIsIdentityOnly(encrypt);
        loads.check();
    }
    if (isInTheClear) {
        doc->security.permissions = QDPermAll;
        return;
    }
    require(QDDocAuthorize(doc, QDPermOpen, authData) & QDPermOpen || askHost(), error::NeedsPassword);
    installFileKey(doc);
    // A host may take any answer of QDDocAuthorize for success. Without the key an update would write in the clear.
    require(hasFileKey(doc) || !needsStandardKey(encrypt), error::NeedsPassword);
}

uint32_t QDDocAuthorizeViaHandler(QDDoc doc, void* authData, uint32_t wanted) {
    const QDCryptHandler& handler = *doc->security.handler;
    if (!handler.authorizeEx) return handler.authorize ? handler.authorize(doc, authData, wanted) : ~0u;

    if (doc->security.permissions == 0) wanted |= ~accessBits;
    uint32_t granted = QDPermSaveAs;
    for (const auto [bit, kind, operation] : bitRequests)
        if (wanted & bit && handler.authorizeEx(doc, kind, operation, authData) == QDPermGranted) granted |= bit;
    return granted;
}

}  // namespace nimbrel

using namespace nimbrel;

uint32_t QDDocAuthorize(QDDoc doc, uint32_t wanted, void* authData) {
    return guarded([&] {
        require(doc != nullptr);
        if (!doc->security.handler) return wanted;

        const uint32_t needed = wanted & QDPermEverything ? wanted | QDPermOwner : wanted;
        const uint32_t asked = needed & accessBits ? needed : uint32_t(QDPermOpen);
        uint32_t granted = QDDocAuthorizeViaHandler(doc, authData, asked);
        if (granted & accessBits)
            recordAccess(doc, asked, granted, authData);
        else if (doc->security.permissions != 0)
            granted = doc->security.permissions;

        if ((granted & needed) == needed) return wanted;
        return (granted & basicPermissions) | (doc->security.permissions & QDPermOwner);
    });
}

QUBool QDDocGetAuthData(QDDoc doc, uint32_t wanted, void** authData) {
    return guarded([&]() -> QUBool {
        const QDCryptHandler* handler = doc ? doc->security.handler : nullptr;
        if (handler && handler->getAuthDataEx)
            return handler->getAuthDataEx(doc, QDPermObjDoc, wanted == QDPermOwner ? QDPermOpSecure : QDPermOpOpen,
                                          authData);
        return handler && handler->getAuthData && handler->getAuthData(doc, wanted, authData);
    });
}

void QDDocAuthDataRelease(QDDoc doc, void* authData) {
    guarded([&] {
        const QDCryptHandler* handler = doc ? doc->security.handler : nullptr;
        if (handler && handler->freeAuthData)
            handler->freeAuthData(doc, authData);
        else
            QUfree(authData);
    });
}
