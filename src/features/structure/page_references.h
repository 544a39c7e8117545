// Keeping the structure tree sound when pages are deleted.
#pragma once

#include <span>
#include <unordered_map>
#include <vector>

#include "objects/access.h"

namespace nimbrel {

/// The elements of a structure tree by the pages that they refer to.
class PageReferences {
public:
    /// Reads the whole tree, and takes kids out of it that are null.
    explicit PageReferences(QabObj root);

    /// Removes all that lies on the given pages from the tree, and with it the elements that are left empty, but for
    /// the root's own kids. Call it before the pages' dictionaries are destroyed.
    void QDSElementRemovePageRefs(std::span<const QabObj> deletedPages);

private:
    void add(QabObj page, QabObj element);
    void removeEmpty(std::vector<QabObj> elements) const;

    QabObj root_;
    std::unordered_map<ObjKey, std::vector<QabObj>> elements_;
};

}  // namespace nimbrel
