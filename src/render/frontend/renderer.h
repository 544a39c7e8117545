// The renderer that every draw goes through. Drawing code calls the functions of front.h, which keep the state and
// the current path and hand the painting to the operations of a back end.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "raster/surfaces/device.h"
#include "render/frontend/draw_params.h"
#include "render/frontend/state.h"
#include "render/frontend/text_mode.h"
#include "support/bytes.h"
#include "support/counted_memory.h"

struct QDImageAttrs;

namespace nimbrel {

struct QCColorContext;
struct YRipImageState;

/// An image that is being drawn in batches of rows.
using ImageHandle = std::shared_ptr<YRipImageState>;

/// Lets a printer draw text in place of the bitmap that shows it, with the bitmap's clip and in any colour. It owns all
/// that it needs but the printer.
using RecordedText = std::function<void(DeviceContext::Color)>;

/// A glyph's pixels. Row r lies on device row y + r and starts at bits + r x pitch.
struct GlyphBitmap {
    const uint8_t* bits = nullptr;
    int32_t width = 0;
    int32_t height = 0;
    int32_t x = 0;
    int32_t y = 0;
    ptrdiff_t pitch = 0;  ///< may be negative
    std::shared_ptr<const RecordedText> text = nullptr;

    YRipIRect bounds() const { return YRipIRect::at(x, y, width, height); }
};

enum class TextRunPlace { Outside = 0, PartlyInside = 1, Inside = 2 };

/// What a renderer does with text that its printer could draw by itself.
enum class PrinterText : uint8_t {
    Shapes,    ///< it has no printer, or paints on something else first
    Direct,    ///< the printer may draw it at once
    Recorded,  ///< one-bit bitmaps may bring their text along
};

/// A form or a transparency group.
struct GroupDesc {
    bool transparency = false;
    bool isolated = false;
    bool knockout = false;
    const QCColorSpaceRec* colorSpace = nullptr;
    std::optional<FloatMatrix> matrix;  ///< applied before the CTM
    std::optional<YRipRect> bbox;
};

struct SoftMaskDesc {
    bool isolated = false;
    bool knockout = false;
    const QCColorSpaceRec* colorSpace = nullptr;  ///< of the backdrop
    std::optional<FloatMatrix> matrix;            ///< applied before the CTM
    YRipRect bbox;
    bool luminosity = false;
    std::optional<QCColorValue> backdrop;
    QabObj transfer{};  ///< a function, or null
};

/// The text object that is open on a renderer, if any, and all that its end brings back.
struct OpenText {
    bool isOpen = false;
    TextMode mode = TextMode::Fill;  ///< painted paths also join `clipPath` in the clipping modes
    bool clipsAtEnd = false;         ///< glyphs are shown in a clipping mode, be it without any path
    YRipPath clipPath;
    FloatMatrix outerCTM;
    bool outerAntialias = false;
    std::unique_ptr<OpenText> outer;  ///< the one that this one interrupts, in a Type 3 glyph or a form
};

/// A back end must say how it paints paths, shadings, images and glyph bitmaps, how it takes patterns, groups and soft
/// masks, and bring its target up to date in `finish` if it paints on anything else. What it has no use for gets an
/// empty body. The front end leaves out what paints nothing: an empty path, and the colourant None.
class YRipRenderer {
public:
    YRipRenderer(const YRipRenderer&) = delete;
    YRipRenderer& operator=(const YRipRenderer&) = delete;
    virtual ~YRipRenderer() = default;

    /// Brings the target up to date with what has been painted so far.
    virtual void flush() {}
    virtual void finish() {}

    // These paint `path` and then, when there is a `pendingClip`, cut the clip to the path and reset the rule. They
    // leave the path alone, and answer false to stop the draw.
    virtual bool fill(FillRule rule) = 0;
    virtual bool stroke() = 0;
    /// The fill must not show through its own stroke (ISO 32000-1, 11.7.4.4).
    virtual bool fillStroke(FillRule rule) = 0;
    virtual bool clip() = 0;

    virtual bool shFill(QabObj shading) = 0;

    /// Opens an image that is painted in batches. Null when there is nothing to draw, or when it is painted already.
    virtual ImageHandle imageBegin(QabObj image) = 0;
    /// Paints the next batch of rows; false when none was left.
    virtual bool imageData(YRipImageState&) { return false; }
    virtual bool drawInlineImage(const QDImageAttrs& attrs, ByteView samples, ByteView lookup) = 0;

    virtual void fillMonoBitmap(const GlyphBitmap& bitmap) = 0;
    virtual void fillGrayBitmap(const GlyphBitmap& bitmap, bool threeSamples) = 0;
    /// Where the device box of a run of glyphs lies against the clip.
    virtual TextRunPlace textRun(const YRipIRect&) { return TextRunPlace::Inside; }

    /// The pattern that paints with a cell. Either the back end runs the content now and gives the finished tile, or it
    /// keeps `run` in the pattern and runs it when a paint needs it. Nullopt when the cell cannot be drawn.
    virtual std::optional<PaintPattern> tilingPattern(const YRipPatternCellDesc& desc, QabObj content,
                                                      FormRunner run) = 0;

    /// The renderer for the group's content, or null. It stays this renderer's, and may be this renderer.
    virtual YRipRenderer* beginGroup(const GroupDesc& desc) = 0;
    virtual void endGroup(YRipRenderer& group) = 0;

    /// Puts a soft mask in force, whose content may be run now or when a paint needs it.
    virtual void setSoftMask(const SoftMaskDesc& desc, FormRunner run) = 0;

    virtual PrinterText printerText() const { return PrinterText::Shapes; }

    // Called after the state is saved or restored, for the back ends that mirror it on a device.
    virtual void saveHook() {}
    virtual void restoreHook() {}

    YRipState state;
    QDDrawParams params;  ///< `colorSpace` is set whenever there is a colour context
    QCColorContext* const colorContext;
    YRipDevice* const device;
    DrawClient* clientData = nullptr;

    YRipPath path;
    std::optional<FillRule> pendingClip;  ///< the next path operation also clips to `path`
    OpenText text;

    bool glyphOutlines = false;  ///< glyphs must come as paths, not bitmaps
    bool snapRects = true;       ///< thin rectangles are snapped to whole pixels
    bool clipsAsFills = false;   ///< clips get the edges that a fill of the same path has

protected:
    /// The renderer of a draw, in the default state. The derived class calls YRipSetInitialClip last.
    YRipRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context);

    /// A renderer for content nested in `parent`, with its colour context, device and client.
    YRipRenderer(const YRipRenderer& parent, const QDDrawParams& drawParams, YRipState firstState);

private:
    friend void YRipGSave(YRipRenderer& renderer);
    friend void YRipGRestore(YRipRenderer& renderer);

    CountedVector<YRipState> savedStates_;
};

}  // namespace nimbrel
