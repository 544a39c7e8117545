#pragma once

#include "render/backends/raster_renderer.h"
#include "render/compose/run_painter.h"
#include "support/bytes.h"

namespace nimbrel {

/// Paints into a layer with opacity, blend modes, soft masks and groups. By itself it is the renderer of a
/// transparency group; pages, soft masks and pattern cells derive from it.
class CompositingRenderer : public RasterRenderer {
public:
    /// The renderer of content nested in `parent`.
    CompositingRenderer(const PixelScope& parent, const QDDrawParams& drawParams, Layer layer);

    bool fillStroke(FillRule rule) override;

    YRipRenderer* beginGroup(const GroupDesc& desc) override;
    void endGroup(YRipRenderer& group) override;

    void setSoftMask(const SoftMaskDesc& desc, FormRunner run) override;

protected:
    /// The renderer of a draw.
    CompositingRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context, Layer layer);

    /// The parameters for a cell or a mask, which may be needed in the middle of a text object and is no part of it.
    static QDDrawParams paramsOutsideText(const YRipRenderer& parent, const FloatMatrix& baseMatrix);

    /// Gives nested content the clip of its parent, in whose pixels this renderer covers `area`.
    void inheritClip(const std::shared_ptr<const YRipSpanList>& parentClip, const YRipIRect& area);

    /// Clips to a box that the layer's own edges do not follow, because it is rotated or skewed.
    void clipToSlantedBox(const YRipRect& box);

    Layer layer_;
    YRipIRect changed_;  ///< around all that has been painted since it was last reset
    bool defersSoftMasks_ = false;

private:
    bool defersPatterns() const override { return true; }
    void paintSpans(const YRipSpanList& spans, const YRipPaint& paint, float opacity) override;
    void paintGlyph(const Glyph& glyph) override;
    void paintImageRows(YRipImageState& image) override;
    void paintShading(const std::shared_ptr<YRipShading>& shading, const YRipIRect& area) override;

    /// The state's blend settings for painting `area`, which is cut to what the layer and the soft mask let through
    /// and made ready.
    PaintSettings beginPainting(YRipIRect& area, float opacity, bool usesSoftMask = true);

    bool drawsInPlace(const GroupDesc& desc) const;

    /// The state's soft mask, valid at least over `area`; null when there is none.
    const MaskPlane* YRipSoftMaskRender(const YRipIRect& area);

    std::vector<std::unique_ptr<CompositingRenderer>> openGroups_;
    Bytes glyphRow_;
};

}  // namespace nimbrel
