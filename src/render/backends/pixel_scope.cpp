/*
 * Ties a raster to the renderer that it is made for, and hands that renderer's current state to
 * the image and shading code. Scopes nested in one draw share a single set of caches and count
 * their depth, which limits how far cells, groups and masks can open one another.
 */
#include "render/backends/pixel_scope.h"

#include "colour/colour_space.h"
#include "colour/shadings/shading.h"
#include "render/backends/band.h"
#include "render/backends/tiling.h"
#include "support/call_bounds.h"
#include "support/limits.h"

namespace nimbrel {

// Members are destroyed in reverse order, so `recycling` outlives the images and cells.
struct PixelScope::DrawCaches {
    RasterRecycling recycling;
    ImageSlots images;
    CellCache cells;
};

LayerFormat layerFormat(ColorStorage storage, const QCColorSpaceRec* space, bool recordsColor) {
    // A component count of 0 is what marks an alpha-only format; `recordsColor` tests just that,
    // and the colour space stays set.
    return {storage, space, recordsColor ? QCColorSpaceGetNumComps(space) : 0};
}

PixelScope::PixelScope(const YRipRenderer& renderer, const LayerFormat& format, int32_t width, int32_t height)
    : renderer_(renderer),
      bounds_(YRipIRect::at(0, 0, width, height)),
      format_(format),
      caches_(std::make_shared<DrawCaches>()) {}

PixelScope::PixelScope(const YRipRenderer& renderer, const PixelScope& parent, const LayerFormat& format, int32_t width,
                       int32_t height)
    : renderer_(renderer),
      bounds_(YRipIRect::at(0, 0, width, height)),
      format_(format),
      depth_(parent.depth_ + 1),
      caches_(parent.caches_) {}

bool PixelScope::canNest() const {
    // The draw's own scope has depth 0. At the limit the loss is recorded and the caller is
    // expected to do without the nested content.
    if (depth_ < limit::rendererNesting) return true;
    rememberLoss(error::TooComplex);
    return false;
}

CellCache& PixelScope::cellCache() const { return caches_->cells; }

ImageTarget PixelScope::imageTarget() const {
    const YRipState& state = renderer_.state;
    // The clip and transfer are bare pointers into the renderer's state, so the target must not be
    // used after they are replaced. Width and height are those of this scope, not of the device.
    return {.colorContext = renderer_.colorContext,
            .colorSpace = renderer_.params.colorSpace,
            .ctm = state.ctm,
            .deviceWidth = bounds_.width(),
            .deviceHeight = bounds_.height(),
            .clip = state.clip.get(),
            .transfer = state.transfer.get(),
            .smooth = renderer_.params.smoothImages,
            .slots = &caches_->images};
}

void PixelScope::renderShading(YRipShading& shading, const FloatMatrix& toDevice, const YRipIRect& area,
                               YRipPixelBuffer* pixels, YRipBitMask* painted) const {
    checkTime();
    const YRipState& state = renderer_.state;
    const ShadingOptions options{renderer_.colorContext, state.smoothness, state.transfer.get()};
    // The buffers begin at the corner of `area`, so the matrix is shifted to match.
    YRipShadingRender(options, pixels, painted, shiftedTo(toDevice, area), shading);
}

}  // namespace nimbrel
