/*
 * Collects the parts of the clip rectangles that lie on the device, with a box around them.
 */
#include "render/backends/band.h"

namespace nimbrel {

Band::Band(const YRipDevice& device, const FloatMatrix& baseMatrix, std::span<const YRipRect> clipRects) {
    const auto add = [&](const YRipIRect& wanted) {
        const YRipIRect rect = YRipIRectIntersect(wanted, device.bounds());
        if (YRipIRectIsEmpty(rect)) return;
        bounds = rects.empty() ? rect : YRipIRectUnion(bounds, rect);
        rects.push_back(rect);
    };
    // Clip rectangles that all miss the device leave rects empty; the whole device is taken only
    // when none are given.
    if (clipRects.empty()) add(device.bounds());
    for (const YRipRect& rect : clipRects) add(roundRectOut(YRipMatrixTransformRect(rect, baseMatrix)));
}

}  // namespace nimbrel
