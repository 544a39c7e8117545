/*
 * Turns a painted mask group into a plane of bytes and hands out runs of it. Only the group's
 * prepared area is stored; everywhere else one value, worked out by the same rule, stands in for
 * the plane.
 */
#include "render/compose/mask_plane.h"

#include <algorithm>

namespace nimbrel {
namespace {

void grayOverBackdrop(const Layer& group, int32_t x, int32_t y, int32_t count, uint8_t backdrop, uint8_t* out) {
    const uint8_t* grays = group.buffer.at(x, y);
    const uint8_t* alphas = group.alpha.at(x, y);
    if (group.isPremultiplied()) {
        std::transform(grays, grays + count, alphas, out, [backdrop](uint8_t gray, uint8_t alpha) {
            const auto showing = static_cast<uint16_t>((255 - alpha) * backdrop);
            // A gray no greater than its alpha cannot pass 255 here; the clamp keeps a greater one
            // from wrapping round.
            return static_cast<uint8_t>(std::min(gray + showing / 255, 255));
        });
    } else {
        std::transform(grays, grays + count, alphas, out, [backdrop](uint8_t gray, uint8_t alpha) {
            // The sum is at most 255 * 255, so it fits 16 bits. Gray 200 at alpha 128 over
            // backdrop 100 gives 38300 / 255 = 150.
            return static_cast<uint8_t>(static_cast<uint16_t>((255 - alpha) * backdrop + gray * alpha) / 255);
        });
    }
}

}  // namespace

const uint8_t* MaskPlane::values(int32_t x, int32_t y, int32_t count, uint8_t* scratch) const {
    const YRipIRect inside = YRipIRectIntersect(YRipIRect::at(x, y, count, 1), plane.bounds());
    const int32_t countInside = YRipIRectIsEmpty(inside) ? 0 : inside.width();
    if (countInside == count) return plane.at(x, y);

    std::fill_n(scratch, count, outside);
    // For a plane starting at column 10 and a run of 8 from column 6, four values land at scratch
    // + 4.
    if (countInside > 0) std::copy_n(plane.at(inside.left, y), countInside, scratch + (inside.left - x));
    return scratch;
}

MaskPlane YRipSoftMaskFinish(const Layer& group, int32_t originX, int32_t originY, const MaskRule& rule) {
    MaskPlane mask;
    const uint8_t unpainted = rule.luminosity ? rule.backdropGray : 0;
    // Unpainted pixels inside the plane reduce to this same value, so its edge does not show.
    mask.outside = rule.transfer ? (*rule.transfer)[unpainted] : unpainted;

    const YRipIRect area = group.prepared();
    const int32_t count = area.width();
    mask.plane.allocate(1, count, area.height());
    mask.plane.originX = originX + area.left;
    mask.plane.originY = originY + area.bottom;
    for (int32_t y = area.bottom; y < area.top; ++y) {
        uint8_t* row = mask.plane.row(y - area.bottom);
        if (rule.luminosity)
            grayOverBackdrop(group, area.left, y, count, rule.backdropGray, row);
        else
            std::copy_n(group.alpha.at(area.left, y), count, row);
        if (rule.transfer)
            std::transform(row, row + count, row, [&](uint8_t value) { return (*rule.transfer)[value]; });
    }
    return mask;
}

}  // namespace nimbrel
