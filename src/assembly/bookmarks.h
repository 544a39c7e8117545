// The bookmarks of both documents of an insertion.
#pragma once

#include "assembly/insertion.h"

namespace nimbrel {

/// Makes the destination's bookmarks that go to pages by number follow the pages, whose numbers are about to change.
void anchorBookmarks(const Insertion& insertion);

/// Brings the source's bookmarks along, as the insertion's flags say.
void bringBookmarks(Insertion& insertion);

}  // namespace nimbrel
