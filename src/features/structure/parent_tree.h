// The tree that leads from content back to the elements that hold it (ISO 32000-1, 14.7.4.4).
#pragma once

#include <nimbrel/trees.h>

namespace nimbrel {

/// The parent tree of the object's document, or the null object. Fails when the document has no structure tree.
QDNumTree QDSGetParentTree(QabObj object);

/// A key that is above all of a parent tree's.
int32_t keyAbove(QDNumTree tree);

/// Takes a new key for an object's document, whose parent tree is made if need be.
int32_t takeParentTreeKey(QabObj object);

}  // namespace nimbrel
