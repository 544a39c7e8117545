#pragma once

#include "document/attachments.h"

namespace nimbrel {

/// Attached to a document whose file a save has damaged and could not put back, or could not read back.
struct DamagedFile {
    void objectsRenumbered(const ObjectRenumbering&) {}
};

/// Fails for such a document, and for one whose file another program has written to.
void requireSoundFile(QDDoc doc);

}  // namespace nimbrel
