#pragma once

#include <nimbrel/geometry.h>

namespace nimbrel {

/// Whether the area of a radial shading goes on beyond its circles where Extend says so.
enum class RadialExtend { Honour, Ignore };

/// Finds from its dictionary alone the rectangle around the area that a shading can paint, after `matrix` (null for the
/// identity). An area without a bound reaches to 16384 each way. Returns an error code; after an error, and for an
/// unknown type, nothing is written.
QUErrorCode QDShadingGetBBox(QabObj shading, const QUFixedMatrix* matrix, QUFixedRect* rect,
                             RadialExtend radialExtend = RadialExtend::Honour);

}  // namespace nimbrel
