// Finds out which objects several pages use.
#pragma once

#include "save/linearized/object_order.h"

namespace nimbrel {

/// Moves what two later pages both call their own to their shareable objects, and fills `order.shared`.
void QDLinClassifyShared(ObjectOrder& order, uint32_t objectCount);

/// Fills the shared references of the later pages.
void QDLinCollectSharedRefs(ObjectOrder& order, QabDoc objects);

/// By object number: the objects that the shared object hint table describes.
std::vector<bool> sharedOrOnFirstPage(const ObjectOrder& order, uint32_t objectCount);

}  // namespace nimbrel
