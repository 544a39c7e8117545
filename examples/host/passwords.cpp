// Presenting a password, and choosing the encryption of a save.
#include <cstdio>

#include "host.h"

namespace {

/// Ciphers before AES-256 expect PDFDocEncoding rather than UTF-8. A text that it cannot hold stays as it is.
std::string inDocumentEncoding(const std::string& password) {
    const std::string converted = toPdfText(password);
    // These two bytes are the mark that begins UTF-16 text, which means that PDFDocEncoding could
    // not hold the password.
    return converted.starts_with("\xFE\xFF") ? password : converted;
}

void setPassword(const std::string& password, const Cipher& cipher, QUBool& isSet,
                 char (&field)[StdSecurityPasswordSize]) {
    isSet = !password.empty();
    const std::string text = cipher.method == StdSecurityAESV3 ? password : inDocumentEncoding(password);
    // Keeps at most one byte less than the field's size, and always ends the text with a zero.
    std::snprintf(field, sizeof field, "%s", text.c_str());
}

}  // namespace

bool presentPassword(QDDoc doc, uint32_t access, const std::string& password) {
    // The text is taken by value because the library wants a buffer that is not const.
    const auto gives = [&](std::string text) { return (QDDocAuthorize(doc, access, text.data()) & access) != 0; };
    const std::string converted = inDocumentEncoding(password);
    // The second try is made only if conversion changes the bytes: "ü" is C3 BC in UTF-8 but FC in
    // PDFDocEncoding, while an ASCII password is tried once.
    return gives(password) || (converted != password && gives(converted));
}

// Call this only when options.cipher is set, as it is read without a check.
void chooseEncryption(QDDoc doc, const Options& options) {
    if (!presentPassword(doc, QDPermOwner, options.password))
        throw std::runtime_error("Changing the encryption needs the owner's password.");
    QDDocSetNewCryptHandler(doc, QUAtomFromString("Standard"));

    const Cipher& cipher = *options.cipher;
    Owned<StdSecurityData*, QUfree> data(static_cast<StdSecurityData*>(QDDocNewSecurityData(doc)));
    setPassword(options.userPassword, cipher, data->userPasswordRequired, data->userPassword);
    setPassword(options.ownerPassword, cipher, data->ownerPasswordSet, data->ownerPassword);
    data->recomputeUser = data->recomputeOwner = true;
    data->keyLength = cipher.keyLength;
    data->revision = cipher.revision;
    data->method = cipher.method;
    QDDocSetNewSecurityData(doc, data.get());
    // Gives up ownership without freeing. Until this point, an error thrown above still frees the
    // block.
    data.release();
}
