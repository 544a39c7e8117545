// Makes the hint stream, which tells a viewer what bytes to fetch for each page (ISO 32000-1, F.4).
#pragma once

#include "save/linearized/number_plan.h"

namespace nimbrel {

/// `placements` are those of a file without the hint stream, which is how its tables give locations.
FileStream QDHintStreamMake(QabDoc objects, const ObjectOrder& order, const NumberPlan& plan,
                            const Placements& placements);

}  // namespace nimbrel
