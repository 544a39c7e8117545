// The compositing of pixels, one run of a row at a time.
#pragma once

#include "render/compose/blend.h"
#include "render/compose/layer.h"
#include "render/compose/mask_plane.h"
#include "render/compose/pixel_math.h"

namespace nimbrel {

/// What holds for all of one painting operation.
struct PaintSettings {
    const uint16_t* color = nullptr;  ///< for runs without pixels; in the layer's colour space
    uint16_t opacity = pixel::one;
    BlendMode blendMode = BlendMode::Normal;
    bool alphaIsShape = false;
    const MaskPlane* softMask = nullptr;
    bool alphaIncludesShape = false;  ///< as a finished group's does; otherwise the two multiply
};

/// Neighbouring pixels of one row. Every row of bytes is optional and starts at the run's first pixel.
struct PaintRun {
    int32_t x = 0;
    int32_t y = 0;
    int32_t count = 0;
    uint8_t coverage = 255;           ///< of the whole run
    const uint8_t* pixels = nullptr;  ///< straight colours
    const uint8_t* alpha = nullptr;   ///< of a pattern or a group
    const uint8_t* shape = nullptr;   ///< of a glyph, a stencil, an image's mask or a group
};

/// Composites runs into a layer (ISO 32000-1, 11.3.6 and 11.4.8).
///
/// Whatever the storage, and with or without knockout, a pixel's new colour is a weighted mean of the blended
/// source, the layer's initial backdrop and the pixel's old colour. Only the weights differ. So a run passes, a
/// chunk at a time, through a few plain loops over arrays, each of which is chosen once and can be vectorised.
class RunPainter {
public:
    RunPainter(Layer& layer, const PaintSettings& settings);

    /// The run must lie within the layer's prepared area.
    void paint(const PaintRun& run);

private:
    static constexpr int32_t chunkPixels = 256;
    static constexpr int32_t chunkComponents = 4 * chunkPixels;
    using PerPixel = std::array<uint16_t, chunkPixels>;
    using PerComponent = std::array<uint16_t, chunkComponents>;

    void storeOpaque(const PaintRun& run);
    bool paintQuads(const PaintRun& run);  ///< false when it declines
    void paintShortRun(const PaintRun& run);
    void paintChunk(const PaintRun& run);
    void uniteShape(const PaintRun& run);

    // Steps of paintChunk
    void computeAlpha(const PaintRun& run);
    void computeShapeAndAlpha(const PaintRun& run);
    const uint8_t* softMaskValues(const PaintRun& run);
    const uint16_t* sourceColors(const PaintRun& run);
    const uint16_t* blendWithBackdrop(const PaintRun& run, const uint16_t* source);
    void loadBackdrop(const PaintRun& run, uint16_t* colors, uint16_t* alphas) const;
    void compositeOver(const PaintRun& run, const uint16_t* source);
    void compositeKnockout(const PaintRun& run, const uint16_t* source);

    Layer& layer_;
    const PaintSettings settings_;
    const int32_t components_;
    const bool isNormal_;
    const bool isSimpleRgb_;  ///< premultiplied, and with neither knockout nor a shape: the layer of most pages

    PerPixel alpha_;  ///< of the source, shape included
    PerPixel shape_;  ///< of the source, in a knockout layer
    PerComponent source_;
    PerComponent blended_;
    int32_t solidPixelsLoaded_ = 0;  ///< how far source_ holds the settings' colour
    std::array<uint8_t, chunkPixels> maskScratch_;
};

}  // namespace nimbrel
