// The copies of pages that an insertion makes.
#pragma once

#include <span>

#include "assembly/insertion.h"

namespace nimbrel {

/// Makes an empty dictionary for each of the source's pages, so that whatever refers to a page finds its copy.
void reservePages(Insertion& insertion, std::span<const int32_t> numbers);

/// Copies what a page says and inherits.
void copyPage(Insertion& insertion, const InsertedPage& page);

/// Links the new pages into the destination's page tree.
void linkPages(Insertion& insertion);

}  // namespace nimbrel
