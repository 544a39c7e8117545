// The password algorithms of revisions 2 to 4, built on MD5 and RC4 (ISO 32000-1, 7.6.3.3 and 7.6.3.4).
#pragma once

#include "security/standard/data.h"

namespace nimbrel {

/// The bytes of O and U that these revisions use.
constexpr size_t rc4EntrySize = 32;

void StdSecurityComputeO(std::string_view user, std::string_view owner, StdSecurityData& data);

/// Sets U and the file key, which depend on O, P and the file identifier.
void StdSecurityComputeU(std::string_view user, std::string_view fileId, StdSecurityData& data);

/// A success sets the file key, the user password and whether the metadata are encrypted.
bool StdSecurityCheckUserPassword(std::string_view password, std::string_view fileId, StdSecurityData& data);

/// A success sets the owner password too.
bool StdSecurityCheckOwnerPassword(std::string_view password, std::string_view fileId, StdSecurityData& data);

}  // namespace nimbrel
