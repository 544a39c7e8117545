#include "render/compose/group_composite.h"

#include "support/bytes.h"

namespace nimbrel {
namespace {

using pixel::quotient;

/// One row of a group. Without a backdrop its colours are the group's alone.
struct GroupRow {
    const uint8_t* colors;
    const uint8_t* alphas;
    const uint8_t* backdrop = nullptr;
    const uint8_t* backdropAlphas = nullptr;
    int32_t count;
    int32_t components;
};

uint8_t clampToByte(int32_t value) { return static_cast<uint8_t>(std::clamp(value, 0, 255)); }

/// Straight colour: Cn + (Cn - C0) (a0 / ag - a0), as in ISO 32000-1, 11.4.8.
uint8_t YRipGroupRemoveBackdrop1(uint8_t color, uint8_t alpha, uint8_t backdrop, uint8_t backdropAlpha) {
    const int32_t factor = static_cast<int32_t>(quotient(backdropAlpha, alpha)) - backdropAlpha;
    return clampToByte(color + (color - backdrop) * factor / 255);
}

/// Premultiplied colour in, straight colour out: C0 + (Cn - C0) / ag.
uint8_t YRipGroupRemoveBackdrop2(uint8_t color, uint8_t alpha, uint8_t backdrop) {
    const auto change = static_cast<int32_t>(quotient(static_cast<uint8_t>(std::abs(color - backdrop)), alpha));
    return clampToByte(color >= backdrop ? backdrop + change : backdrop - change);
}

/// Sets the components of the partly transparent pixels to `ownColor(pixel, component)`, both counted along the row.
/// The other pixels already hold the group's own colour, or none.
void rewritePartialPixels(GroupRow row, uint8_t* __restrict out, auto ownColor) {
    for (int32_t i = 0, k = 0; i < row.count; ++i, k += row.components) {
        if (row.alphas[i] == 0 || row.alphas[i] == 255) continue;
        if (row.components == 3) {
            out[k] = ownColor(i, k);
            out[k + 1] = ownColor(i, k + 1);
            out[k + 2] = ownColor(i, k + 2);
        } else {
            for (int32_t c = k; c < k + row.components; ++c) out[c] = ownColor(i, c);
        }
    }
}

void recoverOwnColors(GroupRow row, bool isPremultiplied, uint8_t* out) {
    if (!row.backdrop)
        rewritePartialPixels(
            row, out, [row](int32_t i, int32_t k) { return pixel::unpremultiply(row.colors[k], row.alphas[i]); });
    else if (isPremultiplied)
        rewritePartialPixels(row, out, [row](int32_t i, int32_t k) {
            return YRipGroupRemoveBackdrop2(row.colors[k], row.alphas[i], row.backdrop[k]);
        });
    else
        rewritePartialPixels(row, out, [row](int32_t i, int32_t k) {
            return YRipGroupRemoveBackdrop1(row.colors[k], row.alphas[i], row.backdrop[k], row.backdropAlphas[i]);
        });
}

/// Whether any alpha is neither 0 nor 255. One more than these is 1 or 0, so the loop needs no branch.
bool hasPartialAlpha(const uint8_t* alphas, int32_t count) {
    uint8_t partial = 0;
    for (int32_t i = 0; i < count; ++i) partial |= static_cast<uint8_t>(alphas[i] + 1) & 0xFE;
    return partial != 0;
}

/// The straight colours that the group itself has painted where `run` lies in the parent.
const uint8_t* ownColors(const Layer& group, const Layer& parent, const PaintRun& run, uint8_t* scratch) {
    const int32_t x = run.x - group.areaInParent().left;
    const int32_t y = run.y - group.areaInParent().bottom;
    GroupRow row{.colors = group.buffer.at(x, y),
                 .alphas = run.alpha,
                 .count = run.count,
                 .components = group.format().components};
    if (group.hasBackdrop()) {
        row.backdrop = (parent.knockout ? parent.backdrop : parent.buffer).at(run.x, run.y);
        row.backdropAlphas = group.backdropAlpha.at(x, y);
    }
    if ((!group.isPremultiplied() && !row.backdrop) || !hasPartialAlpha(row.alphas, row.count)) return row.colors;

    std::copy_n(row.colors, row.count * row.components, scratch);
    recoverOwnColors(row, group.isPremultiplied(), scratch);
    return scratch;
}

}  // namespace

void compositeGroup(const Layer& group, Layer& parent, const YRipIRect& area, PaintSettings settings) {
    if (YRipIRectIsEmpty(area)) return;
    parent.prepare(area);
    settings.alphaIncludesShape = true;
    RunPainter painter(parent, settings);

    const int32_t count = area.width();
    const int32_t groupX = area.left - group.areaInParent().left;
    Bytes scratch(static_cast<size_t>(count * group.format().components));
    for (int32_t y = area.bottom; y < area.top; ++y) {
        const int32_t groupY = y - group.areaInParent().bottom;
        PaintRun run{.x = area.left, .y = y, .count = count, .alpha = group.alpha.at(groupX, groupY)};
        if (!group.shape.empty()) run.shape = group.shape.at(groupX, groupY);
        if (!group.buffer.empty()) run.pixels = ownColors(group, parent, run, scratch.data());
        painter.paint(run);
    }
}

}  // namespace nimbrel
