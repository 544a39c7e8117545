#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

/// Takes the images that a page does not draw out of its resources, where these list nothing but images. Dictionaries
/// that others may share are left alone: the page gets its own. Does nothing if any page inherits its resources.
/// XObjects that have lost a page since the last call go from all lists, unless something still draws them.
void removeUnusedImages(QDDoc doc);

}  // namespace nimbrel
