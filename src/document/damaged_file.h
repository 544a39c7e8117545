#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

/// Fails for a document whose file a save has damaged, and for one whose file another program has written to.
void requireSoundFile(QDDoc doc);

}  // namespace nimbrel
