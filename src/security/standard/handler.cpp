#include "security/standard/handler.h"

#include <algorithm>

#include "objects/access.h"
#include "security/standard/access.h"
#include "security/standard/encrypt_dict.h"
#include "security/standard/password_entries.h"
#include "security/standard/prompts.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

void* StdSecurityNewSecurityData(QDDoc doc, QabObj encrypt) {
    StdSecurityData data = readEncryptDict(encrypt);
    if (isDict(encrypt)) tryEmptyPassword(doc, data);
    return newRecord(data);
}

void StdSecurityFillEncryptDict(QDDoc doc, QabObj encrypt) {
    StdSecurityData* data = nextStandardData(doc);
    if (!data) return;
    normalizeForSave(*data);
    computePasswordEntries(doc, *data);
    writeEncryptDict(*data, encrypt);
}

void StdSecurityGetCryptKeyEx(QDDoc doc, char** key, int32_t* length, int32_t* method) {
    const StdSecurityData* data = nextStandardData(doc);
    const auto isSet = [](uint8_t byte) { return byte != 0; };
    // There is none before a password has been accepted.
    if (!data || std::ranges::none_of(data->fileKey, isSet)) return;
    *length = int32_t(data->revision == 2 ? keyLength40 : std::min(data->keyLength, keyLength256));
    *key = copyForHost(asText({data->fileKey, size_t(*length)}));
    *method = int32_t(data->revision);
}

/// The permissions with what they imply, and in the two lowest bits which passwords there are.
uint32_t securityInfoOf(const StdSecurityData& data) {
    auto info = uint32_t(data.permissions);
    if (data.ownerPasswordSet) info |= QDPermOwner;
    if (data.userPasswordRequired) info |= QDPermOpen;
    if (data.revision == 2) {
        info &= ~(QDPermFillAndSign | QDPermAccessible | QDPermAssemble | QDPermPrintHigh);
        if (info & QDPermPrint) info |= QDPermPrintHigh;
    }
    if (info & QDPermEdit) info |= QDPermFillAndSign | QDPermAssemble;
    if (info & QDPermCopy) info |= QDPermAccessible;
    return info;
}

void StdSecurityGetSecurityInfo(QDDoc doc, uint32_t* info) {
    const StdSecurityData* data = nextStandardData(doc);
    *info = data ? securityInfoOf(*data) : 0;
}

QUBool StdSecurityGetEncryptMetadata(QDDoc doc) {
    const StdSecurityData* data = nextStandardData(doc);
    return !data || data->encryptMetadata;
}

QDCryptFilterAuthRecord filterAccess = {sizeof filterAccess, StdSecurityCryptFilterAuthorize};

}  // namespace

// Without procedures to free them, data, passwords and keys go to QUfree.
const QDCryptHandler standardHandler = {.size = sizeof standardHandler,
                                        .newSecurityData = StdSecurityNewSecurityData,
                                        .updateSecurityData = StdSecurityUpdateSecurityData,
                                        .fillEncryptDict = StdSecurityFillEncryptDict,
                                        .getSecurityInfo = StdSecurityGetSecurityInfo,
                                        .getCryptKeyEx = StdSecurityGetCryptKeyEx,
                                        .authorizeEx = StdSecurityAuthorizeEx,
                                        .getAuthDataEx = StdSecurityGetAuthDataEx,
                                        .displaySecurityData = StdSecurityDisplaySecurityData,
                                        .cryptFilterAuth = &filterAccess,
                                        .getEncryptMetadata = StdSecurityGetEncryptMetadata};

}  // namespace nimbrel
