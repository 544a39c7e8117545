#pragma once

#include "edit/paths/path.h"

namespace nimbrel {

/// Moves a path so that its box starts at the origin of user space, and has its matrix make up for that. Returns false
/// for one that was there already.
bool QDOptReboxPath(QDEPathRec& path);

}  // namespace nimbrel
