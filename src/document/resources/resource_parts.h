// Tells what several pages may have in common from what each must have for itself.
#pragma once

#include <vector>

#include "objects/access.h"
#include "objects/copy_table.h"

namespace nimbrel {

/// Indirect objects that the resources of a page lead to.
struct ResourceParts {
    /// Images, forms, patterns and graphics states, which calls change in place, and what leads to them.
    std::vector<QabObj> editable;
    /// Fonts with their CMaps, colour spaces with their profiles, shadings and functions, which no call changes.
    std::vector<QabObj> constant;
    /// Layers and whatever else is not the page's.
    std::vector<QabObj> foreign;
};

/// Goes through resources, or through any objects that stand among them. What `visited` has is left out.
ResourceParts partsOf(std::vector<QabObj> resources, VisitedSet& visited);

/// What ownCopyOf has copied, and what it has gone through for that.
struct OwnCopies {
    CopyTable table;
    VisitedSet visited;
};

/// A copy in the same document, of resources or of an object that stands among them. It has nothing in common with the
/// original that calls can change. Copies that share `copies` go on sharing what their originals share.
QabObj ownCopyOf(QabObj resource, OwnCopies& copies);

}  // namespace nimbrel
