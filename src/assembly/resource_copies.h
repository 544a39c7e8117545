// Keeps a document that is put together in many steps from getting the same fonts and images with each of them.
#pragma once

#include <unordered_map>

#include "document/document.h"
#include "objects/cross_copy.h"
#include "objects/same_content.h"

namespace nimbrel {

/// Resources of other documents and their copies in this one, from all operations so far.
struct KnownCopies {
    std::unordered_map<ObjKey, QabObj> copies;

    void objectsRenumbered(const ObjectRenumbering&) { copies.clear(); }
};

/// Shares the resources of one operation with those before and after it.
class ResourceReuse {
public:
    ResourceReuse(QDDoc destination, QDCopyTable& copies)
        : known_(destination->attachments.obtain<KnownCopies>().copies), copies_(copies) {}

    /// To be called before a page of the source is copied. Copies that are still the same will serve it too.
    void offerTo(QabObj page);

    /// Notes what has been copied since.
    void keep();

private:
    void visit(QabObj resources);
    void offer(QabObj resource);

    std::unordered_map<ObjKey, QabObj>& known_;
    QDCopyTable& copies_;
    ContentComparison comparison_;
    VisitedSet visited_;
    std::vector<QabObj> met_, pending_;
};

}  // namespace nimbrel
