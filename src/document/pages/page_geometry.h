// The boxes and the rotation of pages.
#pragma once

#include "document/pages/page.h"

namespace nimbrel {

/// Fills the boxes and the rotation of a record from its page object. A page without a media box is given one.
void readPageGeometry(QDPageRec& page);

}  // namespace nimbrel
