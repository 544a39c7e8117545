// Counts of changes, for indexes over all pages and for what hosts edit. Anything else that is kept has its Sources.
#pragma once

#include <nimbrel/types.h>

#include <atomic>
#include <cstdint>

namespace nimbrel {

/// Rises with every change of an indirect object, or of anything within one, in any document, and with every document.
inline constinit std::atomic<uint64_t> objectChangeCount = 0;

/// What the count was, but for its high bits, when an indirect object or anything within it last changed, or its
/// document was opened. Two calls return the same only for an object that is still there and says the same.
uint32_t lastChangeOf(QabObj object);

/// A number that no other document has had, not even one that was at the same address.
uint64_t serialOf(QabDoc doc);

/// Rises when a change may alter where the pages, fields, annotations and structure elements of one document are found,
/// or what its fields are called. Values, appearances and contents don't count.
uint64_t linkChangeCountOf(QabDoc doc);

/// Rises when another page, node or number of pages comes to stand in a page tree.
uint64_t pageTreeChangeCountOf(QabDoc doc);
/// For the kids of a node of the page tree. It matters only where the array is an object of its own.
void markPageKids(QabObj array);

/// Rises when an array comes to stand under /Annots that already did so, or that `markAnnots` was given.
uint64_t repeatedAnnotsCountOf(QabDoc doc);
void markAnnots(QabObj array);

}  // namespace nimbrel
