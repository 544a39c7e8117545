// An annotation's appearance and where it goes (ISO 32000-1, 12.5.5).
#pragma once

#include <nimbrel/annotations.h>

#include <optional>

#include "geometry/matrix.h"

namespace nimbrel {

/// The entry N of AP, or its entry for the state that AS names.
QabObj normalAppearanceOf(QDAnnot annot);

/// What an annotation is shown for.
struct Showing {
    /// What its handler is asked for, such as QDAppearanceForPrinting. A screen shows what is there, with 0.
    uint32_t handlerMode;
    /// Whether movies show their posters, upright on a page of that rotation.
    bool moviePosters;
    int32_t rotation;
};

/// The form that the annotation then shows. Anything but a stream means that there is nothing to draw.
QabObj shownFormOf(QDAnnot annot, const Showing& showing);

/// The bounds of a form's box under its own matrix; nullopt when they have no area.
std::optional<YRipRect> appearanceBox(QabObj form);

/// The matrix that fits that box into the annotation's rectangle; nullopt when either has no area. On a page of that
/// rotation, an annotation that does not turn with the page stays upright and keeps its upper left corner.
std::optional<FloatMatrix> appearanceFit(QDAnnot annot, QabObj form, int32_t rotation);

}  // namespace nimbrel
