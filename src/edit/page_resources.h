// What draws with the resources around it for want of its own: forms, tiling patterns, soft masks, Type 3 fonts and the
// appearances of annotations. Reading leaves them so. They are given what they use before they go elsewhere, or before
// what is around them gets new resources. Anything more would keep in the file what a host has removed.
#pragma once

#include <nimbrel/types.h>

#include <vector>

#include "objects/copy_table.h"

namespace nimbrel {

/// What in a resource draws with those around it: the resource itself, or the group of its soft mask. Null for nothing.
QabObj borrowerIn(QabObj resource);

/// Gives a resource what it uses of `lenders`, the last of which count first, and so on for all that it draws with. If
/// it is a copy from another document, `copies` has what else has been copied from there.
void giveBorrowedResources(QabObj resource, const std::vector<QabObj>& lenders, CopyTable* copies = nullptr);

/// Before a page or a form gets other resources: gives `newResources`, and the appearances of the page's annotations,
/// what they use of the old ones.
void handDownResources(QabObj owner, QabObj newResources);

}  // namespace nimbrel
