// Regions as paths: combining two of them, and cutting one by a clip. Curves come out as lines.
#pragma once

#include "geometry/matrix.h"
#include "geometry/polygon_sweep.h"

namespace nimbrel {

/// Combines two paths that are filled with the even-odd rule. Either rule fills what the sweep made of them; a subpath
/// that meets nothing of the other path stays as it is.
YRipPath YRipPathBoolean(const YRipPath& first, const YRipPath& second, PathOperation operation);

/// The part of a path, mapped by `ctm`, that lies inside `clip`, a region of the device with the even-odd rule. That
/// rule fills the result as well.
YRipPath YRipPathClipToPath(const YRipPath& path, const FloatMatrix& ctm, FillRule rule, const YRipPath& clip);

YRipPath YRipPathTransformCopy(const YRipPath& path, const FloatMatrix& matrix);

/// Whether the path is a rectangle around the box of `other`.
bool YRipPathIsRectContaining(const YRipPath& path, const YRipPath& other);

}  // namespace nimbrel
