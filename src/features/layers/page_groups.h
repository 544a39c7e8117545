// Which groups the pages use, for the operations that take pages away.
#pragma once

#include <nimbrel/optional_content.h>

#include <functional>
#include <vector>

#include "objects/access.h"

namespace nimbrel {

/// Visits everything through which pages can refer to a group, the groups included.
class GroupSearch {
public:
    void searchPage(QabObj page);
    void searchFrom(QabObj start);

    bool reached(QabObj object) const { return visited_.contains(object); }
    /// All that was reached, what is nearest first.
    const std::vector<QabObj>& objects() const { return objects_; }

private:
    std::vector<QabObj> objects_;
    size_t next_ = 0;
    VisitedSet visited_, listed_;
};

/// Tells what names any layer, for an operation that takes layers away. It looks once at what pages share.
class LayerSearch {
public:
    /// For a page's resources, its annotations or an XObject. What has named a layer before still counts.
    bool refersToLayers(QabObj object);
    /// Has an object looked at again that names no layer any more.
    void forget(QabObj object) { objects_.layered.erase(object); }

    /// The tiling patterns that the resources of a page lead to and that name any layer, but for those that it has
    /// returned before.
    std::vector<QabObj> newPatternsBelow(QabObj resources);

private:
    struct Known {
        VisitedSet plain, layered;
    };
    /// Apart, the dictionaries of which only the values count.
    Known objects_, lists_;
    GroupSearch reached_;
};

/// Takes those groups out of a list that any of the pages uses.
void removeUsedGroups(std::vector<QDOCG>& groups, QDDoc doc, int32_t first, int32_t last);

/// The groups that pages in the range use, and no others.
std::vector<QDOCG> QDDocGetOCGsOnlyInPageRange(QDDoc doc, int32_t first, int32_t last);

/// Runs a change of the only pages that use some groups, and announces it. Those that it leaves in `groups` go out of
/// the list that viewers show.
void changeWithGroups(QDDoc doc, const std::vector<QDOCG>& groups, const std::function<void()>& change);

}  // namespace nimbrel
