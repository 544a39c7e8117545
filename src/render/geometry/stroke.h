#pragma once

#include "render/geometry/path.h"
#include "render/geometry/stroke_state.h"

namespace nimbrel {

/// Appends to `outline` the figures, in user space, whose non-zero fill is the stroke of `path`, without dashes.
void YRipStrokeSolid(const YRipPath& path, YRipPath& outline, const YRipStrokeState& state);

/// The same with the dash pattern. Unless `outlineThin` is set, the dashes of a thin line are not outlined but
/// appended as figures of no area, which scan as hairlines.
void YRipStrokeToOutline(const YRipPath& path, YRipPath& outline, const YRipStrokeState& state, bool antialias,
                         bool outlineThin);

inline void YRipStrokeToOutlineDefault(const YRipPath& path, YRipPath& outline, const YRipStrokeState& state,
                                       bool antialias) {
    YRipStrokeToOutline(path, outline, state, antialias, false);
}

}  // namespace nimbrel
