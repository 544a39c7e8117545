// Which elements of a document describe pages that are copied.
#pragma once

#include <unordered_map>

#include "assembly/insertion.h"
#include "features/structure/parent_tree.h"

namespace nimbrel {

class StructureSelection {
public:
    /// With QDInsertAll, every element is selected. Otherwise those that hold something which has come along, with all
    /// that they are in. They are found from the parent tree, so the others cost nothing.
    StructureSelection(const Insertion& insertion, QabObj root, ParentTreeReader& parents,
                       std::span<const StructureKey> keys);

    /// The kids of a selected element, or of the root, that are selected or have come along.
    std::vector<QabObj> kidsOf(QabObj node) const;

private:
    bool isCarried(QabObj node, QabObj kid) const;
    bool QDStructElemHasCopiedContent(QabObj element) const;
    void select(QabObj element);
    std::vector<QabObj> candidatesIn(QabObj node) const;

    const Insertion& insertion_;
    QabObj root_;
    VisitedSet selected_;
    /// The selected kids of each node, in any order.
    std::unordered_map<ObjKey, std::vector<QabObj>> selectedKids_;
};

}  // namespace nimbrel
