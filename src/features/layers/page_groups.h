// Which groups the pages use, for the operations that take pages away.
#pragma once

#include <nimbrel/optional_content.h>

#include <functional>
#include <vector>

namespace nimbrel {

/// Whether a page's resources, its annotations or an XObject name any layer.
bool refersToLayers(QabObj object);

/// The tiling patterns that the resources of a page lead to and that name any layer.
std::vector<QabObj> layeredPatternsBelow(QabObj resources);

/// Takes those groups out of a list that any of the pages uses.
void removeUsedGroups(std::vector<QDOCG>& groups, QDDoc doc, int32_t first, int32_t last);

/// The groups that pages in the range use, and no others.
std::vector<QDOCG> QDDocGetOCGsOnlyInPageRange(QDDoc doc, int32_t first, int32_t last);

/// Runs a change of the only pages that use some groups, and announces it. Those that it leaves in `groups` go out of
/// the list that viewers show.
void changeWithGroups(QDDoc doc, const std::vector<QDOCG>& groups, const std::function<void()>& change);

}  // namespace nimbrel
