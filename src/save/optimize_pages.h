// What QDSaveOptimize does to pages and form fonts, before any file is written.
#pragma once

#include "save/save_job.h"

namespace nimbrel {

/// Takes the programs out of the form's fonts where a standard font does as well.
void QDDocOptimizeFormFonts(QDDoc doc);

/// Rids the pages of XObjects that they do not draw, moves their long paths to small coordinates, and fills
/// `job.imageUses`. A page whose content cannot be read, or is held by a host, stays as it is.
void QDDocOptimizePages(SaveJob& job);

}  // namespace nimbrel
