// The XObjects that a page lists, and whatever else may draw them by their names.
#pragma once

#include <functional>

#include "objects/access.h"

namespace nimbrel {

/// The content below the pages: forms, tiling patterns, soft masks, Type 3 fonts and appearances of annotations.
class NestedContents {
public:
    /// Shows `visit` what the page leads to and no earlier search has met. Ends and returns false when `visit` does.
    bool search(QabObj page, QabObj resources, const std::function<bool(QabObj content)>& visit);

private:
    void addIfContent(QabObj object);
    void addResources(QabObj resources);
    void addAppearances(QabObj annot);

    VisitedSet visited_;
    std::vector<QabObj> pending_;
};

/// Looks for content that lacks resources of its own, and so may draw a page's XObjects by their names.
class BorrowerSearch {
public:
    bool findsIn(QabObj page, QabObj resources);

private:
    /// What it has met has resources, and so has all that follows.
    NestedContents sound_;
    VisitedSet borrowed_;
};

/// Gives the page resources of its own that list only these of its XObjects. Others may share the old ones.
void keepOnly(const std::vector<QUAtom>& names, QabObj page, QabObj resources, QabObj xobjects);

}  // namespace nimbrel
