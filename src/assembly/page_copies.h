// The copies of pages that an insertion makes.
#pragma once

#include <span>

#include "assembly/insertion.h"

namespace nimbrel {

/// Makes an empty dictionary for each of the source's pages, so that whatever refers to a page finds its copy.
void reservePages(Insertion& insertion, std::span<const int32_t> numbers);

/// Copies what a page says and inherits.
void copyPage(Insertion& insertion, const InsertedPage& page);

/// The page that a destination of the source names, which some files do by number.
QabObj pageNamedBy(const Insertion& insertion, QabObj destination);

/// Has a copied destination that names its page by number lead to the copy of that page.
void anchorDestination(const Insertion& insertion, QabObj destination);

/// Links the new pages into the destination's page tree.
void linkPages(Insertion& insertion);

}  // namespace nimbrel
