// Marked content as it is in the editable content of pages.
#pragma once

#include <set>

#include "edit/content.h"

namespace nimbrel {

/// The MCID of a container; empty for one that is in no structure.
std::optional<int32_t> mcidOf(const QDEContainerRec& container);

/// The container with that MCID in a page's own contents, or in the stream of a form that the page draws. Null when
/// there is none. It belongs to the page's content, which the library keeps for a while.
QDEContainerRec* QDSPageFindMCContainer(QabObj page, QabObj stream, int32_t mcid);

/// What a page's content has that the structure tree can describe: marked content that is not empty, forms and images.
class DescribedContent {
public:
    explicit DescribedContent(QDEContentRec& content) { add(content, nullObj); }

    /// Whether that is the place of an item of the structure tree. In a form, it need not be there itself.
    bool includes(QabObj item) const;
    bool holds(QabObj item) const;

private:
    bool add(QDEContentRec& content, QabObj form);

    VisitedSet drawn_;
    /// By the form that they are in; null for the page's own.
    std::set<std::pair<ObjKey, int32_t>> marks_;
};

}  // namespace nimbrel
