// How buffers lie over the pixels of a device or of another buffer.
#pragma once

#include <span>
#include <vector>

#include "raster/surfaces/byte_raster.h"
#include "raster/surfaces/device.h"
#include "render/frontend/draw_params.h"

namespace nimbrel {

/// The part of a device that a draw may change, in device pixels.
struct Band {
    /// From the host's clip rectangles, in the space of `baseMatrix`; without any, the whole device.
    Band(const YRipDevice& device, const FloatMatrix& baseMatrix, std::span<const YRipRect> clipRects);

    std::vector<YRipIRect> rects;  ///< none of them empty
    YRipIRect bounds;
};

/// A raster's rows as they lie over `area`, for a device to paint from; none for an empty raster.
inline PixelRows rowsOver(const ByteRaster& raster, const YRipIRect& area) {
    return {raster.bytes.get(), raster.stride, area.left - raster.originX, area.bottom - raster.originY};
}

/// The matrix for drawing into a buffer whose first pixel is that of `area`.
inline FloatMatrix shiftedTo(const FloatMatrix& matrix, const YRipIRect& area) {
    return offsetMatrix(matrix, -static_cast<float>(area.left), -static_cast<float>(area.bottom));
}

inline QDDrawParams shiftedTo(QDDrawParams params, const YRipIRect& area) {
    params.baseMatrix = shiftedTo(params.baseMatrix, area);
    return params;
}

}  // namespace nimbrel
