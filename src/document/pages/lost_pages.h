#pragma once

#include <nimbrel/types.h>

#include <unordered_map>

#include "objects/access.h"

namespace nimbrel {

/// Attached to a document with kids of the page tree that could not be read. Each comes with what has taken its place:
/// a blank page or, for one that the tree does not count, the root. As long as that is there, a save without the kid
/// would lose it.
struct LostPages {
    std::unordered_multimap<ObjKey, QabObj> standIns;
};

/// Fails if a repair finds a page, or contents or pictures of it, that could not be read. What is made of the page
/// would be blank. What `checked` has is left out.
void requireInReach(QDDoc doc, int32_t page, VisitedSet& checked);

}  // namespace nimbrel
