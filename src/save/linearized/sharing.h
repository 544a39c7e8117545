// Finds out which objects several pages use.
#pragma once

#include "save/linearized/object_order.h"

namespace nimbrel {

/// Fills `order.shared`. The later pages still list what they share among their own objects, too.
void QDLinClassifyShared(ObjectOrder& order, QabDoc objects);

/// Fills the shared references of the later pages.
void QDLinCollectSharedRefs(ObjectOrder& order, QabDoc objects);

/// By object number: the objects that the shared object hint table describes.
std::vector<bool> sharedOrOnFirstPage(const ObjectOrder& order, uint32_t objectCount);

}  // namespace nimbrel
