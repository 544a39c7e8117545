/*
 * Gives a layer's planes their initial content piece by piece, as prepare() asks for it. New
 * pixels start transparent or, in a group with a backdrop, as a copy of the parent's. That copy
 * first prepares the same area of the parent, which may turn to its own parent, so backdrops are
 * drawn down through nested groups on demand.
 */
#include "render/compose/layer.h"

#include "support/call_bounds.h"

#include <algorithm>

namespace nimbrel {
namespace {

/// The prepared area grows in whole blocks, so that a line of glyphs does not extend it glyph by glyph.
YRipIRect roundOutToBlocks(const YRipIRect& area) {
    // Masking with a negative power of two rounds down, below zero too: columns 37 to 70 become 32
    // to 96. Top is the greater y here, so it is rounded up.
    constexpr int32_t columns = 32;
    constexpr int32_t rows = 8;
    return {area.left & -columns, (area.top + rows - 1) & -rows, (area.right + columns - 1) & -columns,
            area.bottom & -rows};
}

/// a + b - a b / 255, rounded, without a division.
uint8_t uniteBytes(uint8_t a, uint8_t b) {
    // The sum fits 16 bits, being at most 255 * 255 + 128 = 65153. For 128 and 128 the product
    // term is 64, which gives 192.
    const auto product = static_cast<uint16_t>(a * b + 128);
    return static_cast<uint8_t>(a + b - ((product + (product >> 8)) >> 8));
}

}  // namespace

Layer::Layer(const LayerFormat& format, int32_t width, int32_t height, bool isKnockout)
    : knockout(isKnockout), format_(format) {
    buffer.allocate(format.components, width, height);
    buffer.colorSpace = format.colorSpace;
    alpha.allocate(1, width, height);
}

Layer::Layer(Layer& parent, const YRipIRect& area, bool isolated, bool isKnockout)
    : Layer(parent.format_, area.width(), area.height(), isKnockout) {
    areaInParent_ = area;
    // A parent with a shape plane passes the need on, so shape can reach a knockout layer through
    // several levels of groups.
    if (parent.knockout || !parent.shape.empty()) shape.allocate(1, alpha.width, alpha.height);

    // In a knockout parent every object lies on the parent's own backdrop, which may be transparent.
    if (isolated || (parent.knockout && !parent.hasBackdrop())) return;
    backdropSource_ = &parent;
    backdropAlpha.allocate(1, alpha.width, alpha.height);
    // Painting overwrites the backdrop in `buffer`, while a knockout layer needs it again for
    // later objects.
    if (knockout) backdrop.allocate(format_.components, alpha.width, alpha.height);
}

void Layer::adoptBufferAsBackdrop() {
    // Without this, a later prepare() would initialise the planes over the pixels already written.
    prepared_ = bounds();
    alpha.fill(255);
    if (!knockout) return;
    YRipAlphaPlaneInit(backdropAlpha, alpha.width, alpha.height, 255);
    backdrop.allocate(format_.components, alpha.width, alpha.height);
    std::copy_n(buffer.bytes.get(), buffer.size(), backdrop.bytes.get());
}

void Layer::extendPrepared(const YRipIRect& area) {
    const YRipIRect inside = YRipIRectIntersect(area, bounds());
    if (YRipIRectIsEmpty(inside)) return;
    const YRipIRect wanted = YRipIRectIntersect(roundOutToBlocks(inside), bounds());
    if (YRipIRectIsEmpty(prepared_)) {
        initialise(wanted);
        prepared_ = wanted;
        return;
    }

    const YRipIRect old = prepared_;
    const YRipIRect all = YRipIRectUnion(old, wanted);
    // Four disjoint strips, below, left, right and above, make up what the union adds to the old
    // area, so nothing painted is reset. initialise() skips the empty ones.
    initialise({all.left, old.bottom, all.right, all.bottom});
    initialise({all.left, old.top, old.left, old.bottom});
    initialise({old.right, old.top, all.right, old.bottom});
    initialise({all.left, all.top, all.right, old.top});
    prepared_ = all;
}

void Layer::initialise(const YRipIRect& area) {
    if (YRipIRectIsEmpty(area)) return;
    alpha.fill(area, 0);
    shape.fill(area, 0);
    if (backdropSource_)
        copyBackdrop(area);
    else
        buffer.fill(area, isPremultiplied() ? 0 : 0xFF);
}

void Layer::copyBackdrop(const YRipIRect& area) {
    Layer& parent = *backdropSource_;
    const int32_t dx = areaInParent_.left;
    const int32_t dy = areaInParent_.bottom;
    parent.prepare(offsetRect(area, dx, dy));

    const YRipPixelBuffer& colors = parent.knockout ? parent.backdrop : parent.buffer;
    const YRipAlphaPlane& alphas = parent.knockout ? parent.backdropAlpha : parent.alpha;
    // The parent's `alpha` leaves out the backdrop it started with, though its colours include it,
    // so the two alphas must be united. A knockout parent lends its initial planes, which need no
    // such step.
    const bool includesParentBackdrop = !parent.knockout && parent.hasBackdrop();
    const int32_t x = area.left;
    const int32_t count = area.width();
    for (int32_t y = area.bottom; y < area.top; ++y) {
        for (YRipPixelBuffer* target : {&buffer, &backdrop})
            if (!target->empty()) std::copy_n(colors.at(x + dx, y + dy), count * colors.components, target->at(x, y));

        const uint8_t* parentAlpha = alphas.at(x + dx, y + dy);
        if (includesParentBackdrop)
            std::transform(parentAlpha, parentAlpha + count, parent.backdropAlpha.at(x + dx, y + dy),
                           backdropAlpha.at(x, y), [](uint8_t a, uint8_t b) { return uniteBytes(a, b); });
        else
            std::copy_n(parentAlpha, count, backdropAlpha.at(x, y));
    }
}

}  // namespace nimbrel
