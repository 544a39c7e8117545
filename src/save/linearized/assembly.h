// Puts the bytes of a linearized file together.
#pragma once

#include "save/linearized/number_plan.h"
#include "save/new_file.h"

namespace nimbrel {

/// Fills the output of `file`.
void assembleLinearizedFile(const SaveJob& job, NewFile& file, const OrderRequest& request, const ObjectOrder& order,
                            const NumberPlan& plan, ProgressTicker& progress);

}  // namespace nimbrel
