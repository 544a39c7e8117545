// What all renderers that paint pixels share: turning paths, glyphs and images into spans and rows.
#pragma once

#include "render/compose/layer.h"
#include "render/frontend/renderer.h"

namespace nimbrel {

class CellCache;
struct ImageTarget;
struct YRipBitMask;

/// A glyph bitmap, and how to read it.
struct Glyph : YRipGlyphBitmap {
    enum class Kind { Bits, Coverage, ThreeSamples };
    Kind kind = Kind::Coverage;
    bool polarity = true;  ///< the bit value that paints

    /// One byte for each of `count` pixels from device position (left, row) on: in the bitmap, or in `scratch`.
    const uint8_t* coverage(int32_t left, int32_t row, int32_t count, uint8_t* scratch) const;
};

/// The samples of an image under one span; either row may be absent.
struct ImageRow {
    const uint8_t* pixels = nullptr;
    const uint8_t* mask = nullptr;  ///< a stencil's own samples, or those of a picture's mask
};

/// What every renderer that paints pixels shares: it turns paths, glyphs and images into spans and rows, and leaves
/// the painting of those to its derived classes.
class RasterRenderer : public YRipRenderer {
public:
    bool fill(YRipFillRule rule) override;
    bool stroke() override;
    bool fillStroke(YRipFillRule rule) override;
    bool clip() override;
    bool shFill(QabObj dictionary) override;

    void fillMonoBitmap(const YRipGlyphBitmap& bitmap, bool polarity) override;
    void fillGrayBitmap(const YRipGlyphBitmap& bitmap, bool threeSamples) override;

    YRipImageHandle imageBegin(QabObj image) override;
    bool imageData(YRipImageState& image) override;
    bool drawInlineImage(const QDImageAttrs& attrs, ByteView samples, ByteView lookup) override;

    std::unique_ptr<YRipRenderer> beginPatternCell(const YRipPatternCellDesc& desc) override;

    /// The pixels of the raster, from (0, 0) on.
    const YRipIRect& bounds() const { return bounds_; }
    /// The pixels that the clip leaves.
    YRipIRect clipBounds() const { return state.clip ? YRipIRectIntersect(bounds_, state.clip->bbox) : bounds_; }

    /// What the raster records. The cells, groups and masks opened here store their colours in the same way.
    const LayerFormat& format() const { return format_; }
    bool recordsColor() const { return format_.components > 0; }

    /// False when cells, groups and masks are nested so deeply that no further one should be opened.
    bool canNest() const;

    CellCache& cellCache();

    /// Paints a shading into `pixels` and `painted`, either of which may be null, and which cover `area`.
    void renderShading(YRipShading& shading, const YRipMatrix& toDevice, const YRipIRect& area, YRipPixelBuffer* pixels,
                       YRipBitMask* painted) const;

protected:
    /// The renderer of a draw.
    RasterRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context,
                   const LayerFormat& format, int32_t width, int32_t height);

    /// The renderer of content nested in `parent`. It starts from the parent's state, without its clip, its
    /// transparency and its patterns, and with the base matrix as CTM.
    RasterRenderer(const RasterRenderer& parent, const QDDrawParams& drawParams, const LayerFormat& format,
                   int32_t width, int32_t height);

    virtual void paintSpans(const YRipSpanList& spans, const YRipPaint& paint, float opacity) = 0;
    virtual void paintGlyph(const Glyph& glyph) = 0;
    virtual void paintImageRows(YRipImageState& image) = 0;
    /// Paints a shading under the CTM and the clip; it cannot reach beyond `area`.
    virtual void paintShading(const std::shared_ptr<YRipShading>& shading, const YRipIRect& area) = 0;

    /// The rows stay valid until the next call.
    ImageRow sampleImage(YRipImageState& image, const YRipSpan& span);

private:
    struct DrawCaches;

    /// All that decides the spans of a clip, besides its path.
    struct ClipSettings {
        std::shared_ptr<const YRipSpanList> outerClip;
        YRipMatrix ctm;
        YRipFillRule rule{};
        int32_t flatness = 0;
        bool antialias = false;
        bool snapRects = false;

        bool operator==(const ClipSettings&) const = default;
    };

    struct ScannedClip {
        ClipSettings settings;
        YRipPath path;
        std::shared_ptr<const YRipSpanList> spans;
    };

    void applyPendingClip(std::optional<YRipFillRule> ruleOfFillSpans);
    void clipToPath();
    ImageTarget imageTarget() const;

    YRipIRect bounds_;
    LayerFormat format_;
    int32_t depth_ = 0;
    std::shared_ptr<DrawCaches> caches_;  ///< one for all renderers of a draw
    ScannedClip lastClip_;

    // Kept for their storage.
    YRipSpanList fillSpans_;
    YRipSpanList strokeSpans_;
    std::vector<uint8_t> pixelRow_;
    std::vector<uint8_t> maskRow_;
};

/// The format of a raster in `space`, or of one that records only alpha.
LayerFormat layerFormat(ColorStorage storage, const QCColorSpaceRec* space, bool recordsColor);

}  // namespace nimbrel
