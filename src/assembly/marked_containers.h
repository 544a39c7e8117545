// Marked content as it is in the editable content of pages.
#pragma once

#include <map>
#include <unordered_map>

#include "edit/content.h"
#include "features/structure/page_references.h"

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

    /// What an item of the structure tree has lost since `before`.
    Loss lossOf(QabObj item, const DescribedContent& before) const;

private:
    size_t add(QDEContentRec& content, QabObj form);
    bool includes(QabObj item) const;
    size_t sizeOf(QabObj item) const;

    /// How many elements there are in each form, and in each marked content by the form that it is in, null for the
    /// page's own. An image is one.
    std::unordered_map<ObjKey, size_t> drawn_;
    std::map<std::pair<ObjKey, int32_t>, size_t> marks_;
};

}  // namespace nimbrel
