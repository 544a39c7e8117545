/*
 * Finds the Standard handler's records on a document, both in force and for the next save, and
 * reads the passwords they hold. The pointers returned lead into the document's own record, so
 * they are borrowed.
 */
#include "security/standard/data.h"

#include "document/document.h"
#include "security/standard/aes_passwords.h"
#include "support/memory.h"

namespace nimbrel {

void setText(PasswordField& field, std::string_view text) {
    // Goes through a zeroed buffer because the text may lie in the field itself. This also ends
    // the text with a zero and leaves nothing of a longer password behind.
    PasswordField padded = {};
    text.copy(padded, sizeof padded - 1);
    std::memcpy(field, padded, sizeof field);
}

void* newRecord(const StdSecurityData& data) {
    return copyForHost({reinterpret_cast<const char*>(&data), sizeof data});
}

StdSecurityData* currentStandardData(QDDoc doc) {
    return doc->security.handlerName == atom::Standard ? static_cast<StdSecurityData*>(doc->security.data) : nullptr;
}

StdSecurityData* nextStandardData(QDDoc doc) {
    void* const pending = QDDocGetNewCryptHandler(doc) == atom::Standard ? doc->security.newData : nullptr;
    return pending ? static_cast<StdSecurityData*>(pending) : currentStandardData(doc);
}

const char* knownPassword(QDDoc doc) {
    const StdSecurityData* data = nextStandardData(doc);
    // An owner password that is set but not known falls through to the user's.
    if (data && data->ownerPasswordSet && *data->ownerPassword) return data->ownerPassword;
    return data && data->userPasswordRequired && *data->userPassword ? data->userPassword : nullptr;
}

std::string_view permanentFileId(QDDoc doc) { return asString(at(trailerOf(doc->objects).id, 0)).value_or(""); }

}  // namespace nimbrel

using namespace nimbrel;

QUBool StdSecurityCheckSamePW(StdSecurityData* data) {
    return guarded([&] {
        if (!data || !data->ownerPasswordSet || !data->userPasswordRequired) return false;
        const std::string_view owner = textOf(data->ownerPassword), user = textOf(data->userPassword);
        if (owner == user) return true;
        // The checks below need a complete record and the AES-256 entries.
        if (data->size != StdSecurityDataSize || !usesAes256(*data)) return false;
        // When just one password is known, it is tried on the other side. A match also fills in
        // the missing password and the file key.
        if (owner.empty()) return StdSecurityCheckOwnerPasswordAES(user, *data);
        return user.empty() && StdSecurityCheckUserPasswordAES(owner, *data);
    });
}
