// The cipher that the rights-management handler brings with it.
#pragma once

#include <nimbrel/security.h>

#include "objects/crypt.h"

namespace nimbrel {

/// A piece that the handler fails to decrypt gives no bytes; one that it fails to encrypt throws.
CryptContextPtr newHandlerCipher(const QDCryptFilterProcs& procs, QabDoc objects, CryptMode mode);

}  // namespace nimbrel
