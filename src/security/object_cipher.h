// RC4 and AES under the key of one object (ISO 32000-2, 7.6.3).
#pragma once

#include "objects/crypt.h"

namespace nimbrel {

/// Null without a file key. In write mode, selecting a target whose filter is not Identity throws if no cipher fits it.
CryptContextPtr newObjectCipher(const CryptState& state, ObjectId object, CryptMode mode);

}  // namespace nimbrel
