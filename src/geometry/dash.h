// Cutting a path into dashes (ISO 32000-1, 8.4.3.6).
#pragma once

#include <optional>

#include "geometry/path.h"
#include "geometry/stroke_state.h"

namespace nimbrel {

/// Replaces `dashes` by one subpath for each dash of `path`, under a pattern that is not invisible. With a device
/// rectangle `visible`, dashes that cannot reach it are left out. A pattern with a negative entry gives no dashes.
///
/// False when there would be millions of them: stroke the path solid then.
[[nodiscard]] bool cutIntoDashes(const YRipPath& path, YRipPath& dashes, const StrokeState& state,
                                 const std::optional<YRipRect>& visible);

}  // namespace nimbrel
