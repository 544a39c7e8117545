// The compositing renderers that a draw starts with. They change the device only when they are flushed or finished.
#pragma once

#include "render/backends/band.h"
#include "render/backends/compositing_renderer.h"

namespace nimbrel {

/// Composites in premultiplied colour over the band, and writes the result as it looks on white paper.
class BandRenderer final : public CompositingRenderer {
public:
    BandRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context, Band band);

    void flush() override;
    void finish() override;

private:
    /// Writes an area given in device pixels.
    void output(const YRipIRect& area);

    Band band_;
};

/// Composites in straight colour over what a memory surface holds, and leaves alone what is not painted.
class SurfaceRenderer final : public CompositingRenderer {
public:
    SurfaceRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context);

    void finish() override;
};

/// Gives a mask device the alpha of the page as its coverage.
class MaskRenderer final : public CompositingRenderer {
public:
    MaskRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context);

    void finish() override;

private:
    bool defersPatterns() const override { return false; }
};

}  // namespace nimbrel
