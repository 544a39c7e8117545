#pragma once

#include "render/backends/raster_renderer.h"

namespace nimbrel {

struct PaintSource;

/// Paints straight onto a device and knows no transparency: groups are drawn in place, and opacity, blend modes and
/// soft masks are ignored. On a mask device every colour is full coverage.
class DirectRenderer : public RasterRenderer {
public:
    DirectRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context)
        : DirectRenderer(target, target, drawParams, context) {}

    TextRunPlace textRun(const YRipIRect& box) override;
    YRipRenderer* beginGroup(const GroupDesc& desc) override;
    void endGroup(YRipRenderer& group) override;
    void setSoftMask(const SoftMaskDesc&, FormRunner) override {}

protected:
    /// Paints on `canvas`, which stands in for `target`.
    DirectRenderer(YRipDevice& target, YRipDevice& canvas, const QDDrawParams& drawParams, QCColorContext* context);

    bool defersPatterns() const override { return !canvas_.isMask; }

private:
    void paintSpans(const YRipSpanList& spans, const YRipPaint& paint, float opacity) override;
    void paintGlyph(const Glyph& glyph) override;
    void paintImageRows(YRipImageState& image) override;
    void paintShading(const std::shared_ptr<YRipShading>& shading, const YRipIRect& area) override;

    void paintShadingStrip(YRipShading& shading, const YRipIRect& area);
    bool blendsSpans() const { return params.antialias || params.textAntialias; }
    PackedPixel pixelOf(const QCColorValue& color) const;

    YRipDevice& canvas_;
};

}  // namespace nimbrel
