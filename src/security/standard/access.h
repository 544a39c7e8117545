// What a password gives under the Standard handler.
#pragma once

#include "security/standard/data.h"

namespace nimbrel {

/// Sets the two password flags of a record that has just been read, and its file key if no password is needed.
void tryEmptyPassword(QDDoc doc, StdSecurityData& data);

/// Whether the password, which may be null, opens the document. The record in force learns what it reveals. Throws if
/// the permissions of an AES-256 file have been tampered with.
bool authorizeUser(QDDoc doc, const char* password);

/// Whether it is the owner's password.
bool authorizeOwner(QDDoc doc, const char* password);

/// Answers a permission request; `authData` is a password or null.
int16_t StdSecurityAuthorizeEx(QDDoc doc, int32_t kind, int32_t operation, void* authData);

}  // namespace nimbrel
