#include "security/file_key.h"

#include <nimbrel/memory.h>

#include <algorithm>

#include "document/document.h"
#include "objects/access.h"
#include "objects/crypt.h"
#include "security/registry.h"

namespace nimbrel {
namespace {

/// The methods that a handler reports with its key are the algorithms of an Encrypt dictionary's V.
int32_t longestKeyFor(int32_t method) {
    if (method == cryptVersion::ShortRC4) return keyLength40;
    return int32_t(method == cryptVersion::LongRC4 ? keyLength128 : CryptState::maxKeyLength);
}

void QDDocFreeCryptKey(QDDoc doc, const QDCryptHandler& handler, char* key) {
    if (key && handler.freeCryptKey)
        handler.freeCryptKey(doc, key);
    else
        QUfree(key);
}

}  // namespace

Bytes QDDocGetCryptKey(QDDoc doc, const QDCryptHandler& handler) {
    char* key = nullptr;
    int32_t length = 0, method = 0;
    const ScopeExit release([&] { QDDocFreeCryptKey(doc, handler, key); });
    if (handler.getCryptKeyEx)
        handler.getCryptKeyEx(doc, &key, &length, &method);
    else if (handler.getCryptKey)
        handler.getCryptKey(doc, &key, &length, &length);
    return key ? Bytes(key, key + std::clamp(length, 0, longestKeyFor(method))) : Bytes();
}

void installFileKey(QDDoc doc) {
    // Handlers answer for the next save, so what is pending for that is hidden from them.
    SecurityState& security = doc->security;
    const ScopeExit restore([&, pending = std::exchange(security.newData, nullptr)] { security.newData = pending; });
    QabDocSetCryptKey(doc->objects, QDDocGetCryptKey(doc, *security.handler));
}

bool QDCryptAuthorizeFilterAccess(QDDoc doc, QUAtom filterName) {
    const SecurityState& security = doc->security;
    if (!isDict(security.encryptDict) || hasFileKey(doc)) return true;
    if (!getDict(get(security.encryptDict, atom::CF), filterName) || !security.handler) return false;

    const QDCryptFilterAuthRecord* access = lateSlot(*security.handler, &QDCryptHandler::cryptFilterAuth);
    if (!access || !access->authorizeFilter ||
        !access->authorizeFilter(doc->objects, filterName, security.encryptDict, /*encrypting=*/true,
                                 /*mayPrompt=*/true))
        return false;
    installFileKey(doc);
    return true;
}

}  // namespace nimbrel

using namespace nimbrel;

QUBool QDDocFilterAuthorize(QDDoc doc) {
    return doc && valueOr(false, [&] {
               return std::ranges::all_of(pairsOf(get(doc->security.encryptDict, atom::CF)), [&](DictPair filter) {
                   return QDCryptAuthorizeFilterAccess(doc, filter.key);
               });
           });
}
