// The renderer that every draw goes through. Drawing code calls the functions of front.h, which keep the state and
// the current path and hand the painting to the virtual operations that a back end overrides.
#pragma once

#include <optional>
#include <vector>

#include "raster/surfaces/device.h"
#include "render/frontend/draw_params.h"
#include "render/frontend/state.h"
#include "support/bytes.h"

struct QDImageAttrs;

namespace nimbrel {

struct QCColorContext;
struct YRipImageState;

/// An image that is being drawn in batches of rows.
using YRipImageHandle = std::shared_ptr<YRipImageState>;

/// A glyph's pixels. Row r lies on device row y + r and starts at bits + r x pitch.
struct YRipGlyphBitmap {
    const uint8_t* bits = nullptr;
    int32_t width = 0;
    int32_t height = 0;
    int32_t x = 0;
    int32_t y = 0;
    ptrdiff_t pitch = 0;  ///< may be negative

    YRipIRect bounds() const { return YRipIRect::at(x, y, width, height); }
};

enum class YRipTextRunPlace { Outside = 0, PartlyInside = 1, Inside = 2 };

/// A form or a transparency group.
struct YRipGroupDesc {
    bool transparency = false;
    bool isolated = false;
    bool knockout = false;
    const QCColorSpaceRec* colorSpace = nullptr;
    std::optional<YRipMatrix> matrix;  ///< applied before the CTM
    std::optional<YRipRect> bbox;
};

struct YRipSoftMaskDesc {
    bool isolated = false;
    bool knockout = false;
    const QCColorSpaceRec* colorSpace = nullptr;  ///< of the backdrop
    std::optional<YRipMatrix> matrix;             ///< applied before the CTM
    YRipRect bbox;
    bool luminosity = false;
    std::optional<QCColorValue> backdrop;
    QabObj transfer{};  ///< a function, or null
};

/// Why a save or restore happens, for the back ends that mirror them on a device.
enum class YRipNestMode : uint16_t {
    Internal = 0,
    ContentSave = 1,
    ContentRestore = 2,
    GroupEnd = 4,
    InForm = 256,     ///< sticks until LeaveForm
    LeaveForm = 512,  ///< only ever set, never held
};

class YRipRenderer {
public:
    YRipRenderer(const YRipRenderer&) = delete;
    YRipRenderer& operator=(const YRipRenderer&) = delete;
    virtual ~YRipRenderer() = default;

    /// Brings the target up to date with what has been painted so far.
    virtual void flush() {}
    virtual void finish() {}

    // These paint `path` and then, when `clipPending` is set, cut the clip to it and clear the flag. They leave the
    // path alone, and answer false to stop the draw.
    virtual bool fill(YRipFillRule) { return true; }
    virtual bool stroke() { return true; }
    virtual bool fillStroke(YRipFillRule) { return true; }
    virtual bool clip() { return true; }

    virtual bool shFill(QabObj /*shading*/) { return true; }

    /// Null when there is nothing to draw.
    virtual YRipImageHandle imageBegin(QabObj /*image*/) { return nullptr; }
    /// Paints the next batch of rows; false when none was left.
    virtual bool imageData(YRipImageState&) { return false; }
    virtual void imageEnd(YRipImageState&) {}
    virtual bool drawInlineImage(const QDImageAttrs&, ByteView /*samples*/, ByteView /*lookup*/) { return true; }

    virtual void fillMonoBitmap(const YRipGlyphBitmap&, bool /*polarity*/) {}
    virtual void fillGrayBitmap(const YRipGlyphBitmap&, bool /*threeSamples*/) {}
    /// Where the device box of a run of glyphs lies against the clip.
    virtual YRipTextRunPlace textRun(const YRipIRect&) { return YRipTextRunPlace::Inside; }

    /// The renderer for a pattern's cell, or null. Destroying it ends the cell.
    virtual std::unique_ptr<YRipRenderer> beginPatternCell(const YRipPatternCellDesc&) { return nullptr; }
    /// On a cell renderer: gives up what has been drawn, as a pattern with its `desc` and `tile` set.
    virtual YRipPattern takeTile() { return {}; }
    /// Whether the back end can run a pattern's content by itself, so that YRipSetPatternPaint takes effect.
    virtual bool hasSetPatternPaint() const { return false; }

    /// The renderer for the group's content, or null. It stays this renderer's, and may be this renderer.
    virtual YRipRenderer* beginGroup(const YRipGroupDesc&) { return nullptr; }
    virtual void endGroup(YRipRenderer& /*group*/) {}

    /// The renderer for a soft mask's content, or null.
    virtual std::unique_ptr<YRipRenderer> beginSoftMask(const YRipSoftMaskDesc&) { return nullptr; }
    /// On a soft-mask renderer: turns what has been drawn into the mask.
    virtual void endSoftMask() {}
    /// Takes the mask of an ended soft-mask renderer; null removes the mask.
    virtual void setSoftMask(YRipRenderer* /*mask*/) {}
    /// Whether the back end can run a mask's content by itself, so that setSoftMaskDict takes effect.
    virtual bool hasSetSoftMaskDict() const { return false; }
    virtual void setSoftMaskDict(const YRipSoftMaskDesc&, const YRipFormRunner&) {}

    virtual void saveHook() {}
    virtual void restoreHook() {}

    YRipState state;
    std::vector<YRipState> savedStates;
    QDDrawParams params;  ///< `colorSpace` is set whenever there is a colour context
    QCColorContext* colorContext = nullptr;
    YRipDevice* device = nullptr;
    QDDrawClient* clientData = nullptr;

    YRipPath path;
    bool clipPending = false;  ///< the next path operation also clips to `path`
    YRipFillRule clipRule = YRipFillRule::NonZero;

    bool textClip = false;  ///< a text object is open, so paths of the clipping modes are collected
    int32_t textMode = 0;   ///< 0 to 7; it outlasts its text object
    YRipPath textClipPath;
    YRipMatrix savedCTM;  ///< from before the text object
    bool savedAntialias = false;

    bool glyphOutlines = false;  ///< glyphs must come as paths, not bitmaps
    bool snapRects = true;       ///< thin rectangles are snapped to whole pixels
    YRipNestMode nestMode = YRipNestMode::Internal;

protected:
    /// The renderer of a draw, in the default state. The derived class calls YRipSetInitialClip last.
    YRipRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context);

    /// A renderer for content nested in `parent`, with its colour context, device and client.
    YRipRenderer(const YRipRenderer& parent, const QDDrawParams& drawParams, YRipState firstState);
};

}  // namespace nimbrel
