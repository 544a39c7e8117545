// What becomes of a page's resources when it gets new ones.
#pragma once

#include "objects/access.h"

namespace nimbrel {

/// Gives a page's old resources to all that used them for want of its own: forms, tiling patterns, soft masks, Type 3
/// fonts and the appearances of annotations. Objects in `finished` have been looked at before.
void handDownResources(QabObj page, QabObj resources, VisitedSet& finished);

}  // namespace nimbrel
