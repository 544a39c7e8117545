// Copying into another document, in any number of steps that share their copies.
#pragma once

#include <nimbrel/atoms.h>

#include <vector>

#include "objects/copy_table.h"

namespace nimbrel {

/// A deep copy of `source` that shares what `copies` already has in `destination`, and adds the rest.
QabObj QabCopyTblLookup(CopyTable& copies, QabObj source, QabDoc destination);

/// Whether an object is a page, a node of a page tree or the catalog, which lead to every page.
bool isInPageTree(QabObj object);

/// A link to something that may stay behind. It is left out of the copy, because only the end of the operation tells
/// what it has to say.
struct OpenLink {
    /// The copied dictionary that lacks `key`.
    QabObj holder;
    QUAtom key;
    /// The value in the source document.
    QabObj value;
};

/// Whether a member of `dict` is an OpenLink.
using LinkRule = bool(QabObj dict, const DictPair& member);

/// An object that belongs to the logical structure: a page or a form with marked content (StructParents), or a whole
/// object (StructParent). Its key is left out of the copy, since it would lead to an element of the other document.
struct StructureKey {
    /// The copied dictionary that lacks `entry`.
    QabObj holder;
    QUAtom entry;
    /// In the parent tree of the source document.
    int32_t key;
};

/// What has become of the objects of one document in another. The owner of an operation may settle that for some of
/// them itself, before or between the copies that it makes.
class QDCopyTable {
public:
    /// Without a rule no link is left open.
    explicit QDCopyTable(QabDoc destination, LinkRule* isLink = nullptr);

    /// Null for an object that has no copy, or was left out.
    QabObj find(QabObj source) const { return copies_.QabCopyTblFind(source, destinationSlot_).value_or(nullObj); }

    /// Makes every later reference to `source` lead to `copy`. The null object leaves such references out.
    void set(QabObj source, QabObj copy) { copies_.QabCopyTblAdd(source, copy); }

    /// Has the next reference to `source` make a new copy.
    void forget(QabObj source) { copies_.erase(source); }

    /// The links of all copies so far.
    std::vector<OpenLink> openLinks;
    std::vector<StructureKey> structureKeys;

private:
    friend QabObj QDObjDeepCopy(QDCopyTable&, QabObj, QUAtom);

    QabDoc destination_;
    LinkRule* isLink_;
    uint32_t destinationSlot_;
    CopyTable copies_;
};

/// The copy of `source`, which is made together with all that it refers to unless the table has it. A page that is not
/// in the table copies to null, and an object of the destination is its own copy. `skippedKey` is left out of the
/// dictionary `source`, but not of those in it. A failure forgets only the copies that the call has begun.
QabObj QDObjDeepCopy(QDCopyTable& copies, QabObj source, QUAtom skippedKey = QUAtomNull);

}  // namespace nimbrel
