// Keeping the structure tree sound when pages are deleted.
#pragma once

#include <functional>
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

    /// The same for the forms and images of pages that have got others. Their annotations and marked content stay.
    void removeXObjectsOf(std::span<const QabObj> replacedPages);

private:
    /// Takes out the items on the given pages for which `isGone` answers true.
    void remove(std::span<const QabObj> pages, const std::function<bool(QabObj item)>& isGone);
    void add(QabObj page, QabObj element);
    void removeEmpty(std::vector<QabObj> elements) const;

    QabObj root_;
    std::unordered_map<ObjKey, std::vector<QabObj>> elements_;
};

}  // namespace nimbrel
