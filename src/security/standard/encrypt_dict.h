// Between the Standard handler's record and its Encrypt dictionary (ISO 32000-2, 7.6.4.2).
#pragma once

#include <nimbrel/objects.h>

#include "security/standard/data.h"

namespace nimbrel {

/// The record for a dictionary, before any password is tried; the defaults for anything else. Throws for a revision or
/// key length that is not supported.
StdSecurityData readEncryptDict(QabObj encrypt);

/// Brings the dependent settings into line, and throws if no cipher fits them.
void normalizeForSave(StdSecurityData& data);

void writeEncryptDict(const StdSecurityData& data, QabObj encrypt);

}  // namespace nimbrel
