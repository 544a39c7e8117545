// Where a host's bitmap becomes a surface.
#pragma once

#include <nimbrel/drawing.h>

#include "raster/surfaces/surface.h"

namespace nimbrel {

inline bool describesPixels(const QDBitmapDesc* desc) { return desc && desc->width != 0 && desc->height != 0; }

/// A surface over a host's buffer. Fails for a null buffer and for a descriptor that fits no surface.
YRipSurfacePtr QDSurfaceFromBitmapDesc(const QDBitmapDesc& desc, void* buffer);

}  // namespace nimbrel
