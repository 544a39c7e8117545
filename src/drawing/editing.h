// The editing brackets of documents, and the pictures of pages that they keep.
#pragma once

#include "document/document.h"
#include "drawing/page_cache.h"

struct VyrDrawContextRec;

namespace nimbrel {

/// A draw that is open keeps its picture, whatever happens to the list.
using PicturePtr = std::shared_ptr<const VyrPageCache>;

/// Attached to a document that is being edited.
struct VyrEditingDoc {
    /// Newest first.
    std::vector<PicturePtr> pictures;

    void objectsRenumbered(const ObjectRenumbering&) { pictures.clear(); }
};

/// Null outside an editing bracket.
VyrEditingDoc* VyrEditingFindDoc(QDDoc doc);

/// Listens for the changes of layers that make pictures stale.
void listenForChangedLayers();

}  // namespace nimbrel
