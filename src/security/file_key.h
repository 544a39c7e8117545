// Getting a file key from a handler to the object layer.
#pragma once

#include <nimbrel/security.h>

#include "support/bytes.h"

namespace nimbrel {

/// The key that the handler has for the document's next save; empty when it has none.
Bytes QDDocGetCryptKey(QDDoc doc, const QDCryptHandler& handler);

/// Installs the key of the document's own file, once its handler has granted access.
void installFileKey(QDDoc doc);

/// Whether data behind the named crypt filter may be read. A document that opened without its key gets it here, for
/// which the handler may ask the user.
bool QDCryptAuthorizeFilterAccess(QDDoc doc, QUAtom filterName);

}  // namespace nimbrel
