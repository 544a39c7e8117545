#pragma once

#include <nimbrel/types.h>

#include <utility>
#include <vector>

namespace nimbrel {

/// Attached to a document with kids of the page tree that could not be read. Each comes with what has taken its place:
/// a blank page or, for one that the tree does not count, the root. As long as that is there, a save without the kid
/// would lose it.
struct LostPages {
    std::vector<std::pair<QabObj, QabObj>> standIns;
};

}  // namespace nimbrel
