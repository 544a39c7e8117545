// Where a host's bitmap becomes a surface.
#pragma once

#include <nimbrel/drawing.h>

#include "content/page/render_context.h"
#include "raster/surfaces/surface.h"

namespace nimbrel {

inline bool describesPixels(const QDBitmapDesc* desc) { return desc && desc->width != 0 && desc->height != 0; }

/// A surface over a host's buffer. Fails for a null buffer and for a descriptor that fits no surface.
SurfacePtr QDSurfaceFromBitmapDesc(const QDBitmapDesc& desc, void* buffer);

/// Draws a page, or one side of a form on it, for a host that draws by itself: Movie annotations show their posters,
/// and nobody is told of printing. Without a target, what comes after it is the text that is otherwise invisible. 0, or
/// -1 when the host has stopped the draw. The request has all but the matrix, the options and the filter.
int32_t QDPageDrawVyrCore(QDPage page, const PassFilter& filter, const QURealMatrix& matrix, const QDBitmapDesc& desc,
                          void* buffer, DrawingRequest request);

}  // namespace nimbrel
