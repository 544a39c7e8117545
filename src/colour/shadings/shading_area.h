#pragma once

#include <nimbrel/geometry.h>

namespace nimbrel {

/// Finds from its dictionary alone the area that a shading can paint, as a quadrilateral after `matrix` (null for the
/// identity) and the rectangle around it. An area without a bound reaches to 16384 each way. `quad` may be null.
/// Returns an error code; after an error, and for an unknown type, nothing is written.
QUErrorCode QDShadingGetBBox(QabObj shading, const QUFixedMatrix* matrix, QUFixedRect* rect, QUFixedQuad* quad,
                             bool honourRadialExtend);

}  // namespace nimbrel
