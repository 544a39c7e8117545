#pragma once

#include "render/compose/run_painter.h"

namespace nimbrel {

/// Paints a finished transparency group into its parent as one object.
/// `area`, in the parent's pixels, must lie within the group's prepared area.
void compositeGroup(const Layer& group, Layer& parent, const YRipIRect& area, PaintSettings settings);

}  // namespace nimbrel
