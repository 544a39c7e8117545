// The security layer as the object layer sees it.
#pragma once

#include "objects/crypt.h"

namespace nimbrel {

/// Gives each object the built-in cipher, or that of the rights-management handler. It lives for ever.
CryptProvider& handlerCryptProvider();

}  // namespace nimbrel
