// The pixels and alphas of a page or a transparency group while it is being painted.
#pragma once

#include "raster/surfaces/alpha_plane.h"
#include "raster/surfaces/pixel_buffer.h"

namespace nimbrel {

/// How a layer keeps its colours.
enum class ColorStorage : uint8_t {
    Straight,       ///< the colour itself; white where nothing is painted
    Premultiplied,  ///< the colour times the pixel's alpha; zero where nothing is painted
};

struct LayerFormat {
    ColorStorage storage = ColorStorage::Premultiplied;
    const QCColorSpaceRec* colorSpace = nullptr;
    int32_t components = 0;  ///< 0 for a layer that records only alpha
};

/// The planes that a page, group, soft mask or pattern cell is painted into.
///
/// Groups often claim the whole page and paint little of it, so the planes are given their initial content only
/// as far as someone asks: call prepare() before reading or writing an area.
class Layer {
public:
    /// A layer that starts transparent.
    Layer(const LayerFormat& format, int32_t width, int32_t height, bool knockout = false);

    /// The layer of a transparency group over `area` of `parent`, which must outlive it and stay as it is.
    Layer(Layer& parent, const YRipIRect& area, bool isolated, bool knockout);

    void prepare(const YRipIRect& area) {
        if (!YRipBoxContains(prepared_, area)) extendPrepared(area);
    }

    /// Takes what has been written into all of `buffer` as an opaque backdrop.
    void adoptBufferAsBackdrop();

    /// A rectangle outside which nothing has been painted.
    const YRipIRect& prepared() const { return prepared_; }
    YRipIRect bounds() const { return alpha.bounds(); }
    const YRipIRect& areaInParent() const { return areaInParent_; }
    const LayerFormat& format() const { return format_; }
    bool isPremultiplied() const { return format_.storage == ColorStorage::Premultiplied; }
    bool hasBackdrop() const { return !backdropAlpha.empty(); }

    const bool knockout;
    YRipPixelBuffer buffer;        ///< the colour so far, backdrop included
    YRipAlphaPlane alpha;          ///< the alpha of what the layer itself has painted
    YRipPixelBuffer backdrop;      ///< the initial colour; kept only by a knockout layer with a backdrop
    YRipAlphaPlane backdropAlpha;  ///< the initial alpha; empty when the layer starts transparent
    YRipAlphaPlane shape;          ///< what has been covered; kept only below a knockout layer

private:
    void extendPrepared(const YRipIRect& area);
    void initialise(const YRipIRect& area);
    void copyBackdrop(const YRipIRect& area);

    LayerFormat format_;
    Layer* backdropSource_ = nullptr;
    YRipIRect areaInParent_{};
    YRipIRect prepared_{};
};

}  // namespace nimbrel
