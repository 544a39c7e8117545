#pragma once

#include "save/save_job.h"

namespace nimbrel {

/// Makes the pages refer to one copy of each font, image, form, pattern, graphics state and colour profile, so that the
/// other copies are no longer reachable. If the document is to go on from the file, only fonts and profiles are merged
/// unless QDSaveOptimize asks for more. That also merges the appearances of annotations, and lifts the time limit. A
/// failure ends the pass and leaves the merges made so far.
///
/// Returns the images that it met, each together with its copies.
std::vector<std::vector<QabObj>> mergeDuplicateResources(const SaveJob& job);

}  // namespace nimbrel
