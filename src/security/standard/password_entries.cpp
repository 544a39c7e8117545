#include "security/standard/password_entries.h"

#include <algorithm>

#include "document/document.h"
#include "security/random.h"
#include "security/standard/aes_passwords.h"
#include "security/standard/encrypt_dict.h"
#include "security/standard/rc4_passwords.h"

namespace nimbrel {
namespace {

/// Nothing for a password that is set but not known.
using Password = std::optional<std::string_view>;

Password ifKnown(const PasswordField& field) { return *field ? Password(textOf(field)) : std::nullopt; }

Password userPasswordOf(const StdSecurityData& data) {
    return data.userPasswordRequired ? ifKnown(data.userPassword) : Password("");
}

Password ownerPasswordOf(const StdSecurityData& data) {
    return data.ownerPasswordSet ? ifKnown(data.ownerPassword) : userPasswordOf(data);
}

bool isBlank(ByteView entry) {
    return std::ranges::all_of(entry, [](uint8_t byte) { return byte == 0; });
}

bool asksToRecompute(const StdSecurityData& data) { return data.recomputeUser || data.recomputeOwner; }

/// The settings of the document's file, if that is where the record's O comes from.
std::optional<StdSecurityData> originOf(QDDoc doc, const StdSecurityData& data) {
    if (!currentStandardData(doc)) return std::nullopt;
    const StdSecurityData stored = readEncryptDict(doc->security.encryptDict);
    return std::ranges::equal(stored.O, data.O) ? std::optional(stored) : std::nullopt;
}

// Revisions 2 to 4

/// O is the user password under a key that depends on the owner password, the key length and the revision.
bool canKeepRc4OwnerEntry(QDDoc doc, const StdSecurityData& data, std::string_view user) {
    auto origin = originOf(doc, data);
    if (!origin) return !isBlank(data.O) && isBlank(data.OE) && !asksToRecompute(data);
    return origin->keyLength == data.keyLength && (origin->revision == 2) == (data.revision == 2) &&
           StdSecurityCheckUserPassword(user, permanentFileId(doc), *origin);
}

void computeRc4Entries(QDDoc doc, StdSecurityData& data) {
    const Password user = userPasswordOf(data), owner = ownerPasswordOf(data);
    require(user && (owner || canKeepRc4OwnerEntry(doc, data, *user)));
    if (owner) StdSecurityComputeO(*user, *owner, data);
    StdSecurityComputeU(*user, permanentFileId(doc), data);
    std::ranges::fill(data.OE, 0);
}

// Revisions 5 and 6

bool hasAesEntries(QDDoc doc, const StdSecurityData& data) {
    const auto origin = originOf(doc, data);
    return !isBlank(data.OE) && (!origin || origin->revision == data.revision);
}

void computeAesEntries(QDDoc doc, StdSecurityData& data) {
    const Password user = userPasswordOf(data), owner = ownerPasswordOf(data);
    if (user && owner) {
        randomize(data.fileKey);
        StdSecurityComputeUAES(*user, data);
        StdSecurityComputeOAES(*owner, data);
    } else {
        require(data.ownerPasswordSet && hasAesEntries(doc, data));
        // The key stays, and so does U, since O covers it.
        if (user)
            require(StdSecurityCheckUserPasswordAES(*user, data));
        else
            require(holdsFileKey(data) || (owner && StdSecurityCheckOwnerPasswordAES(*owner, data)));
        if (owner) StdSecurityComputeOAES(*owner, data);
    }
    StdSecurityComputePerms(data);
}

bool passwordsStay(QDDoc doc, const StdSecurityData& data) {
    return data.userPasswordRequired && data.ownerPasswordSet && !asksToRecompute(data) && hasAesEntries(doc, data) &&
           holdsFileKey(data);
}

}  // namespace

void computePasswordEntries(QDDoc doc, StdSecurityData& data) {
    if (!usesAes256(data))
        computeRc4Entries(doc, data);
    else if (passwordsStay(doc, data))
        StdSecurityComputePerms(data);
    else
        computeAesEntries(doc, data);
}

void StdSecurityComputeAES256Entries(QDDoc doc, StdSecurityData& data) {
    if (usesAes256(data) && data.method == StdSecurityAESV3) computeAesEntries(doc, data);
}

}  // namespace nimbrel
