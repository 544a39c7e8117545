// What becomes of a page's resources when it gets new ones.
#pragma once

#include "objects/access.h"

namespace nimbrel {

/// Resources as any number of objects can refer to them: an indirect copy of direct ones, with the same members.
QabObj shareableResources(QabObj resources);

/// Gives a page's old resources to all that used them for want of its own: forms, tiling patterns, soft masks, Type 3
/// fonts and the appearances of annotations. Objects in `finished` have been looked at before.
void handDownResources(QabObj page, QabObj resources, VisitedSet& finished);

}  // namespace nimbrel
