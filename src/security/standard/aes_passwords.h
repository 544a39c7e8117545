// The password algorithms of revisions 5 and 6, built on SHA-2 and AES-256 (ISO 32000-2, 7.6.4.3 and 7.6.4.4).
#pragma once

#include "security/standard/data.h"

namespace nimbrel {

/// Sets U, and UE from the file key. O depends on U, so it must be computed afterwards.
void StdSecurityComputeUAES(std::string_view user, StdSecurityData& data);

/// Sets O, and OE from the file key.
void StdSecurityComputeOAES(std::string_view owner, StdSecurityData& data);

/// Seals the permissions and the choice for the metadata under the file key.
void StdSecurityComputePerms(StdSecurityData& data);

/// A success sets the file key, and the password's field if that is empty.
bool StdSecurityCheckUserPasswordAES(std::string_view password, StdSecurityData& data);
bool StdSecurityCheckOwnerPasswordAES(std::string_view password, StdSecurityData& data);

/// Whether Perms confirms the permissions. It also has the last word on whether the metadata are encrypted.
bool StdSecurityCheckPerms(StdSecurityData& data);

/// Whether the record's file key is the one that Perms was sealed under.
bool holdsFileKey(const StdSecurityData& data);

}  // namespace nimbrel
