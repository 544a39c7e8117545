// The appearance that stands in for a movie that is not playing.
#pragma once

#include <nimbrel/annotations.h>

namespace nimbrel {

/// A new form with the movie's poster inside the annotation's border, upright on a page of that rotation. The null
/// object when there is no poster, and on failure. The document stays clean.
QabObj QDAnnotBuildDefaultAppearance(QDAnnot annot, int32_t rotation) noexcept;

}  // namespace nimbrel
