#include "security/standard/prompts.h"

#include <nimbrel/memory.h>

#include "document/document.h"
#include "security/standard/access.h"
#include "support/plugins/function_tables.h"

namespace nimbrel {
namespace {

enum ViewerSelector { SecurityDialog = 208, PasswordPrompt = 209, WrongPasswordNotice = 1001, SecurityDisplay = 1051 };

enum class Prompt : uint32_t { User = 1, Owner = 2, EmbeddedFiles = 0x80000000 };

constexpr int passwordTries = 3;  // given

Prompt promptFor(QDDoc doc, int32_t kind, int32_t operation) {
    if (kind != QDPermObjDoc) return kind == QDPermObjEmbeddedFile ? Prompt::EmbeddedFiles : Prompt::User;
    if (operation == QDPermOpSecure) return Prompt::Owner;
    const StdSecurityData* data = currentStandardData(doc);
    return data && data->embeddedFilesOnly ? Prompt::EmbeddedFiles : Prompt::User;
}

/// A dialog sets only what the user can choose.
void completeSettings(StdSecurityData& data) {
    constexpr int32_t definedBits = 0xF3F;
    data.permissions |= ~definedBits;
    switch (data.keyLength) {
        case keyLength40:
            data.version = 1;
            data.revision = 2;
            break;
        case keyLength128: data.version = data.revision == 4 ? 4 : 2; break;
        case keyLength256: data.version = 5; break;
        default: data.keyLength = data.revision == 2 ? keyLength40 : usesAes256(data) ? keyLength256 : keyLength128;
    }
}

}  // namespace

QUBool StdSecurityGetAuthDataEx(QDDoc doc, int32_t kind, int32_t operation, void** authData) {
    if (!authData) return false;
    *authData = nullptr;
    const auto prompt = hostProcedure<QUBool(QDDoc, uint32_t, void**)>(HostTable::Viewer, PasswordPrompt);
    return prompt && prompt(doc, uint32_t(promptFor(doc, kind, operation)), authData);
}

QUBool StdSecurityUpdateSecurityData(QDDoc doc, QUAtom*, void** securityData) {
    const StdSecurityData* data = nextStandardData(doc);
    const auto dialog = hostProcedure<QUBool(QDDoc, StdSecurityData*)>(HostTable::Viewer, SecurityDialog);
    if (!data || !dialog) return false;
    StdSecurityData edited = *data;
    if (!dialog(doc, &edited)) return false;
    completeSettings(edited);
    *securityData = newRecord(edited);
    return true;
}

QUBool StdSecurityDisplaySecurityData(QDDoc doc, QUAtom) {
    const auto display = hostProcedure<void(StdSecurityData*)>(HostTable::Viewer, SecurityDisplay);
    if (display) display(nextStandardData(doc));
    return display != nullptr;
}

QUBool StdSecurityCryptFilterAuthorize(QabDoc objects, QUAtom, QabObj, QUBool, QUBool mayPrompt) {
    const QDDoc doc = QDDocFromQabDoc(objects);
    for (int tries = 0; doc && mayPrompt && tries < passwordTries; ++tries) {
        void* answer = nullptr;
        if (!StdSecurityGetAuthDataEx(doc, QDPermObjEmbeddedFile, QDPermOpOpen, &answer)) return false;
        const Owned<char*, QUfree> password(static_cast<char*>(answer));
        if (authorizeUser(doc, password.get())) return true;
        if (const auto notice = hostProcedure<void(QDDoc, intptr_t, intptr_t)>(HostTable::Viewer, WrongPasswordNotice))
            notice(doc, 0, 0);
    }
    return false;
}

}  // namespace nimbrel
