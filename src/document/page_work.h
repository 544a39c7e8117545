#pragma once

#include <nimbrel/types.h>

#include "support/work_budget.h"

namespace nimbrel {

class YRipDevice;

/// The budget of one call that runs content of `doc`, or of one pass of a save over all its pages; `doc` may be null.
/// It grows with the file and with the target, so that it ends only work that is out of all proportion to both.
int64_t workAllowedFor(QabDoc doc, const YRipDevice* target = nullptr);

/// The budget of printing one page, which all its passes and bands share: that of the largest target, since a printer's
/// page may be drawn twice.
int64_t workToPrint(QabDoc doc);

/// The budget of one step of opening a file.
int64_t workToOpen(QUFile file);

}  // namespace nimbrel
