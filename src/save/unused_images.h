#pragma once

#include "save/save_job.h"

namespace nimbrel {

/// Takes the images that a page does not draw out of its resources, where these list nothing but images. Dictionaries
/// that others may share are left alone: the page gets its own. Does nothing if any page inherits its resources.
/// XObjects that have lost a page since the last save go from all lists, unless something still draws them.
void removeUnusedImages(const SaveJob& job);

}  // namespace nimbrel
