// From a stroked path to the outline that is filled in its place.
#pragma once

#include <functional>

#include "geometry/path.h"
#include "geometry/stroke_state.h"

namespace nimbrel {

/// Appends to `outline` the figures, in user space, whose non-zero fill is the stroke of `path`, without dashes.
/// A caller that consumes the figures can keep the outline small: `drain` is then called to empty it whenever it has
/// grown to some size, and at the end. A long subpath comes as several figures in that case.
void strokeSolid(const YRipPath& path, YRipPath& outline, const StrokeState& state,
                 const std::function<void()>& drain = {});

/// The same with the dash pattern. Unless `outlineThin` is set, the dashes of a thin line are not outlined but
/// appended as figures of no area, which scan as hairlines.
void YRipStrokeToOutline(const YRipPath& path, YRipPath& outline, const StrokeState& state, bool antialias,
                         bool outlineThin);

}  // namespace nimbrel
