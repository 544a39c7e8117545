// What a certifying signature still allows (ISO 32000-1, 12.8.2.2).
#pragma once

#include <nimbrel/security.h>

namespace nimbrel {

/// Asks the host's signature table for the document's certification level. Without that table everything is allowed.
bool QDDocPermRequestViaDigSig(QDDoc doc, int32_t kind, int32_t operation);

}  // namespace nimbrel
