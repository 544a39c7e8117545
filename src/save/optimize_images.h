#pragma once

#include "save/save_job.h"

namespace nimbrel {

/// Merges duplicate resources and, with QDSaveOptimize, recodes the images with codecs that suit them better. An image
/// that this could damage, or that fails, stays as it is. Returns the oldest version that knows the new codecs.
PdfVersion QDDocOptimizeImages(const SaveJob& job);

}  // namespace nimbrel
