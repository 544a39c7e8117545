// What a draw hands to its renderer.
#pragma once

#include <nimbrel/types.h>

#include "geometry/matrix.h"
#include "platform/device_context.h"

namespace nimbrel {

class YRipDevice;
struct QCColorSpaceRec;

/// A draw on a printer, and what it and the back end that flattens its transparency tell each other.
struct PrinterDraw {
    DeviceContext* context = nullptr;
    bool largeImages = false;  ///< the page has such large images that it is drawn at about 300 dpi
    /// Around what is left to be printed as a picture, in device pixels; without area when there is nothing.
    YRipRect remainder;
};

/// The settings of one draw. Every renderer keeps its own copy.
struct QDDrawParams {
    FloatMatrix baseMatrix;                             ///< the draw's user space to device pixels
    const QCColorSpaceRec* colorSpace = nullptr;        ///< what is painted in; null for the device's own space
    bool directDraw = false;                            ///< the content needs no transparency compositing
    bool backdrop = false;                              ///< paint over what the target holds, not over white
    HostProc<QUBool(void* data)> cancelProc = nullptr;  ///< answers true to stop
    void* cancelData = nullptr;
    bool textAntialias = false;
    bool antialias = false;
    bool smoothImages = false;
    bool exactAntialias = false;  ///< rectangles and thin lines are not snapped to pixels
    bool isolated = false;        ///< of the page group
    bool knockout = false;
    PrinterDraw* printerDraw = nullptr;  ///< null unless printing

    bool cancelled() const { return cancelProc && cancelProc(cancelData); }
};

/// What text drawing and nested content need to know of the draw that they are part of.
struct DrawClient {
    uint32_t flags = 0;         ///< the caller's draw flags
    bool lcd = false;           ///< glyphs may have three samples per pixel
    bool transparency = false;  ///< the page is composited
    YRipDevice* device = nullptr;
};

}  // namespace nimbrel
