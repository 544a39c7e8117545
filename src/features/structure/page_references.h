// Keeping the structure tree sound when pages are deleted.
#pragma once

#include <nimbrel/types.h>

#include <span>

namespace nimbrel {

/// Removes all that lies on the given pages from the tree below `root`, and with it the elements that are left empty,
/// but for the root's own kids. Call it before the pages' dictionaries are destroyed.
void QDSElementRemovePageRefs(QabObj root, std::span<const QabObj> deletedPages);

}  // namespace nimbrel
