// The base of all renderers that paint pixels.
#pragma once

#include "render/backends/pixel_scope.h"
#include "support/bytes.h"

namespace nimbrel {

/// A glyph bitmap, and how to read it.
struct Glyph : GlyphBitmap {
    enum class Kind { Bits, Coverage, ThreeSamples };
    Kind kind = Kind::Coverage;

    /// One byte for each of `count` pixels from device position (left, row) on: in the bitmap, or in `scratch`.
    const uint8_t* coverage(int32_t left, int32_t row, int32_t count, uint8_t* scratch) const;
};

/// The samples of an image under one span; either row may be absent.
struct ImageRow {
    const uint8_t* pixels = nullptr;
    const uint8_t* mask = nullptr;  ///< a stencil's own samples, or those of a picture's mask
};

/// Turns paths, glyphs and images into spans and rows, and leaves the painting of those to its derived classes.
class RasterRenderer : public YRipRenderer {
public:
    bool fill(FillRule rule) override;
    bool stroke() override;
    bool fillStroke(FillRule rule) override;
    bool clip() override;
    bool shFill(QabObj dictionary) override;

    void fillMonoBitmap(const GlyphBitmap& bitmap) override;
    void fillGrayBitmap(const GlyphBitmap& bitmap, bool threeSamples) override;

    ImageHandle imageBegin(QabObj image) override;
    bool imageData(YRipImageState& image) override;
    bool drawInlineImage(const QDImageAttrs& attrs, ByteView samples, ByteView lookup) override;

    std::optional<PaintPattern> tilingPattern(const YRipPatternCellDesc& desc, QabObj content, FormRunner run) override;

    /// Paints what has been read of an image under its spans.
    virtual void paintImageRows(YRipImageState& image) = 0;

    /// The pixels of the raster.
    const PixelScope& scope() const { return scope_; }
    const YRipIRect& bounds() const { return scope_.bounds(); }
    /// The pixels that the clip leaves.
    YRipIRect clipBounds() const { return state.clip ? YRipIRectIntersect(bounds(), state.clip->bbox) : bounds(); }

protected:
    /// The renderer of a draw.
    RasterRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context,
                   const LayerFormat& format, int32_t width, int32_t height);

    /// The renderer of content nested in `parent`. It starts from the parent's state, without its clip, its
    /// transparency and its patterns, and with the base matrix as CTM.
    RasterRenderer(const PixelScope& parent, const QDDrawParams& drawParams, const LayerFormat& format, int32_t width,
                   int32_t height);

    /// Whether a tiling pattern's content is run when a paint needs it, not when the pattern is set.
    virtual bool defersPatterns() const = 0;

    virtual void paintSpans(const YRipSpanList& spans, const YRipPaint& paint, float opacity) = 0;
    virtual void paintGlyph(const Glyph& glyph) = 0;
    /// Paints a shading under the CTM and the clip; it cannot reach beyond `area`.
    virtual void paintShading(const std::shared_ptr<YRipShading>& shading, const YRipIRect& area) = 0;

    /// The rows stay valid until the next call.
    ImageRow sampleImage(YRipImageState& image, const YRipSpan& span);

private:
    /// All that decides the spans of a clip, besides its path.
    struct ClipSettings {
        std::shared_ptr<const YRipSpanList> outerClip;
        FloatMatrix ctm;
        FillRule rule{};
        int32_t flatness = 0;
        bool antialias = false;
        bool snapRects = false;
        bool asFill = false;

        bool operator==(const ClipSettings&) const = default;
    };

    struct ScannedClip {
        ClipSettings settings;
        YRipPath path;
        std::shared_ptr<const YRipSpanList> spans;
    };

    void applyPendingClip(std::optional<FillRule> ruleOfFillSpans);
    void clipToPath();

    PixelScope scope_;
    ScannedClip lastClip_;

    // Kept for their storage.
    YRipSpanList fillSpans_;
    YRipSpanList strokeSpans_;
    Bytes pixelRow_;
    Bytes maskRow_;
};

}  // namespace nimbrel
