// Where pixels are made on behalf of a renderer. A raster renderer makes all its pixels in one scope; a vector renderer
// has one for the patterns, shadings and images that its device cannot draw by itself.
#pragma once

#include "colour/images/image.h"
#include "render/compose/layer.h"
#include "render/frontend/renderer.h"

namespace nimbrel {

class CellCache;
struct YRipBitMask;

class PixelScope {
public:
    /// The scope of a draw, whose pixels go from (0, 0) on.
    PixelScope(const YRipRenderer& renderer, const LayerFormat& format, int32_t width, int32_t height);

    /// The scope of content nested in `parent`, which shares the caches of the draw.
    PixelScope(const YRipRenderer& renderer, const PixelScope& parent, const LayerFormat& format, int32_t width,
               int32_t height);

    const YRipRenderer& renderer() const { return renderer_; }
    const YRipIRect& bounds() const { return bounds_; }

    /// What the pixels record. The cells, groups and masks opened here store their colours in the same way.
    const LayerFormat& format() const { return format_; }
    bool recordsColor() const { return format_.components > 0; }

    /// False when cells, groups and masks are nested so deeply that no further one should be opened.
    bool canNest() const;

    CellCache& cellCache() const;

    /// For opening an image under the renderer's CTM and clip.
    ImageTarget imageTarget() const;

    /// Paints a shading into `pixels` and `painted`, either of which may be null, and which cover `area`.
    void renderShading(YRipShading& shading, const FloatMatrix& toDevice, const YRipIRect& area,
                       YRipPixelBuffer* pixels, YRipBitMask* painted) const;

private:
    struct DrawCaches;

    const YRipRenderer& renderer_;
    YRipIRect bounds_;
    LayerFormat format_;
    int32_t depth_ = 0;
    std::shared_ptr<DrawCaches> caches_;
};

/// The format of pixels in `space`, or of ones that record only alpha.
LayerFormat layerFormat(ColorStorage storage, const QCColorSpaceRec* space, bool recordsColor);

}  // namespace nimbrel
