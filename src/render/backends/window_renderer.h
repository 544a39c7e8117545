#pragma once

#include "raster/surfaces/surface.h"
#include "render/backends/band.h"
#include "render/backends/direct_renderer.h"

namespace nimbrel {

/// A window cannot blend, so a direct draw goes to a surface over the band, which every flush copies to the window.
class WindowRenderer final : public DirectRenderer {
public:
    WindowRenderer(YRipDevice& window, const QDDrawParams& drawParams, QCColorContext* context, Band band);

    void flush() override;
    void finish() override { flush(); }
    TextRunPlace textRun(const YRipIRect& box) override { return RasterRenderer::textRun(box); }

private:
    bool defersPatterns() const override { return false; }

    WindowRenderer(SurfacePtr surface, YRipDevice& window, const QDDrawParams& drawParams, QCColorContext* context,
                   Band& band);

    SurfacePtr surface_;
    Band band_;
};

}  // namespace nimbrel
