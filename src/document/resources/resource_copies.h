// Keeps a document that is put together in many steps from getting the same fonts and profiles with each of them.
#pragma once

#include <unordered_map>

#include "document/document.h"
#include "objects/cross_copy.h"
#include "objects/same_content.h"

namespace nimbrel {

/// Resources of other documents and their copies in this one, from all operations so far.
struct KnownCopies {
    std::unordered_map<ObjKey, QabObj> copies;
    EqualStreams equalStreams;

    void objectsRenumbered(const ObjectRenumbering& newHandle) {
        for (auto& [source, copy] : copies) copy = newHandle(copy);
    }
};

/// Shares what no call changes between one operation and those before and after it. All else that an operation copies
/// is its own: a host that changes one page must not change another that it has inserted apart.
class ResourceReuse {
public:
    ResourceReuse(QDDoc destination, QDCopyTable& copies)
        : ResourceReuse(destination->attachments.obtain<KnownCopies>(), copies) {}

    /// To be called before a page of the source is copied. Copies that are still the same will serve it too.
    void offerTo(QabObj page);

    /// The same before `resources` are copied, or objects that stand among them.
    void offerFor(std::vector<QabObj> resources);

    /// The same before the object itself is copied, and is to stay one whatever it is. Returns whether a copy is there.
    bool offer(QabObj resource);

    /// Notes what has been copied since.
    void keep();

private:
    ResourceReuse(KnownCopies& known, QDCopyTable& copies)
        : known_(known.copies), copies_(copies), comparison_(&known.equalStreams) {}

    std::unordered_map<ObjKey, QabObj>& known_;
    QDCopyTable& copies_;
    ContentComparison comparison_;
    VisitedSet visited_, offered_;
    std::vector<QabObj> met_;
};

}  // namespace nimbrel
