#include "security/prepare_save.h"

#include "document/document.h"
#include "objects/access.h"
#include "objects/copy.h"
#include "objects/crypt.h"
#include "objects/streams/stream.h"
#include "security/file_key.h"
#include "security/registry.h"

namespace nimbrel {
namespace {

/// Opened without its key, because only streams that name a crypt filter are encrypted.
bool isKeyless(QDDoc doc) { return doc->security.handlerName == atom::Standard && !hasFileKey(doc); }

/// Its embedded files can only be copied as they are, so its security must stay.
void keepKeylessSecurity(QDDoc doc) {
    SecurityState& security = doc->security;
    const bool dataChange = QDDocGetNewSecurityData(doc) != security.data;
    require(!dataChange && QDDocGetNewCryptHandler(doc) == atom::Standard, error::NeedsPassword);
    security.newEncryptDict = security.encryptDict;
}

QabObj newEncryptDict(QDDoc doc, const QDCryptHandler& handler) {
    const SecurityState& security = doc->security;
    const QabObj encrypt = makeIndirectDict(doc->objects, {{atom::Filter, makeName(QDDocGetNewCryptHandler(doc))}});
    if (&handler == security.handler)
        for (const auto [key, value] : pairsOf(security.encryptDict))
            QabDictPut(encrypt, key, QabObjCopyDirect(doc->objects, value));
    return encrypt;
}

/// A handler without a key, or a filter that no cipher fits, would leave the data in the clear.
void requireCiphers(QDDoc doc, QabObj encrypt, CryptMode mode) {
    QabCryptConfig config;
    QabCryptConfigParse(encrypt, config);
    for (const CryptTarget target : {CryptTarget::String, CryptTarget::Stream, CryptTarget::EmbeddedFile})
        require(config.filterFor(target).name == atom::Identity || selectedCipher(doc->objects, {}, mode, target),
                error::EncryptionUnsupported);
}

void makeDictionaryAndKey(QDDoc doc, const QDCryptHandler& handler) {
    SecurityState& security = doc->security;
    // The data in force mean nothing to another handler.
    require(&handler == security.handler || security.newData, error::EncryptionUnsupported);
    const QabObj encrypt = security.newEncryptDict = newEncryptDict(doc, handler);
    if (handler.fillEncryptDict) handler.fillEncryptDict(doc, encrypt);

    std::optional<bool> encryptMetadata;
    if (const auto getEncryptMetadata = lateSlot(handler, &QDCryptHandler::getEncryptMetadata))
        encryptMetadata = getEncryptMetadata(doc);
    QabDocSetNewCryptKey(doc->objects, encrypt, QDDocGetCryptKey(doc, handler), encryptMetadata);
    if (QDDocGetNewCryptHandler(doc) != rightsManagementHandler()) requireCiphers(doc, encrypt, CryptMode::Write);
}

PdfVersion leastVersionFor(QDDoc doc, std::optional<PdfVersion> requested) {
    constexpr PdfVersion any{}, oldestToRequest{1, 3};
    if (QDDocGetNewCryptHandler(doc) != atom::Standard) return {1, 6};
    if (requested >= oldestToRequest) return any;
    switch (getInt(doc->security.newEncryptDict, atom::R).value_or(0)) {
        case 2: return {1, 3};
        case 3: return {1, 4};
        case 4: return {1, 6};
        default: return any;
    }
}

}  // namespace

bool hasLockedEmbeddedFiles(QDDoc doc) {
    return isKeyless(doc) && getName(doc->security.encryptDict, atom::EFF).value_or(atom::Identity) != atom::Identity;
}

bool hasLockedStreams(QDDoc doc) {
    if (!isKeyless(doc)) return false;
    if (hasLockedEmbeddedFiles(doc)) return true;
    for (uint32_t number = 1; number < QabDocGetObjCount(doc->objects); ++number) {
        const QabObj object = QabDocGetObjByNum(doc->objects, number);
        if (isStream(object) && storedDataMode(object) == QabOpenInternalRaw) return true;
    }
    return false;
}

void requireCiphersForUpdate(QDDoc doc) {
    if (!hasFileKey(doc) || QDDocGetCryptHandler(doc) == rightsManagementHandler()) return;
    requireCiphers(doc, QabDocGetEncryptDict(doc->objects), CryptMode::Read);
}

void QDDocSecurityPrepareSave(QDDoc doc, PdfVersion& version, std::optional<PdfVersion> requested) {
    const QUAtom name = QDDocGetNewCryptHandler(doc);
    const QDCryptHandler* handler = QDCryptHandlerFind(name);
    if (!namesHandler(name)) return require(!hasLockedStreams(doc), error::NeedsPassword);
    require(handler != nullptr, error::NoCryptHandler);

    if (isKeyless(doc))
        keepKeylessSecurity(doc);
    else
        makeDictionaryAndKey(doc, *handler);
    version = std::max(version, leastVersionFor(doc, requested));
}

}  // namespace nimbrel
