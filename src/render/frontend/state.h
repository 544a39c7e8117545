// The graphics state as a renderer sees it. Large parts are shared between a state and its saved copies.
#pragma once

#include <nimbrel/types.h>

#include <functional>
#include <memory>

#include "colour/colour_value.h"
#include "geometry/stroke_state.h"
#include "geometry/tile_lattice.h"
#include "raster/scan/scan.h"

namespace nimbrel {

class YRipRenderer;
struct YRipShading;

// The back ends define these two; the state only keeps them alive.
struct YRipSoftMaskRecord;
struct YRipTileRecord;

/// Draws the content of a pattern or a soft mask on a renderer. False when the draw was aborted.
using YRipFormRunner = std::function<bool(YRipRenderer& target)>;

enum class YRipPatternKind {
    Tile = 1,      ///< a tiling pattern whose cell is drawn already
    Shading = 2,   ///< a shading pattern
    Prepared = 3,  ///< a tiling pattern whose content is run when a paint needs it
};

struct YRipPattern {
    YRipPatternKind kind = YRipPatternKind::Tile;
    YRipMatrix matrix;  ///< pattern space to the pixels of the renderer that the pattern was set on

    YRipPatternCellDesc desc;  ///< Tile and Prepared

    std::shared_ptr<const YRipTileRecord> tile;  ///< Tile

    std::shared_ptr<YRipShading> shading;  ///< Shading; null paints nothing

    QabObj content{};  ///< Prepared
    YRipFormRunner run;

    /// Whether the pattern brings its own colours, instead of showing the paint's colour through its alpha.
    bool isColored() const { return kind == YRipPatternKind::Shading || desc.paintType == YRipPaintType::Colored; }
};

struct YRipPaint {
    QCColorValue color;                          ///< in the renderer's colour space; zero with a coloured pattern
    std::shared_ptr<const YRipPattern> pattern;  ///< null for a solid colour
    bool sepNone = false;                        ///< the colourant None of a Separation space: paints nothing
};

enum class YRipPaintSide : bool { Fill = false, Stroke = true };

enum class YRipRenderingIntent : int32_t { AbsoluteColorimetric, RelativeColorimetric, Saturation, Perceptual };

struct YRipState : YRipStrokeState {
    YRipMatrix savedBase;  ///< the renderer's base matrix outside the in-place group that is open above this state
    int32_t flatness = defaultFlatness;
    YRipRenderingIntent renderingIntent = YRipRenderingIntent::RelativeColorimetric;
    bool strokeAdjust = false;
    float fillAlpha = 1;
    float strokeAlpha = 1;
    int32_t blendMode = 0;  ///< 0 to 15, in the order of ISO 32000-1, 11.3.5
    bool alphaIsShape = false;
    float smoothness = 0.005F;
    std::shared_ptr<const TransferTables> transfer;  ///< null for none
    std::shared_ptr<YRipSoftMaskRecord> softMask;    ///< null for none
    std::shared_ptr<const YRipSpanList> clip;        ///< null for none
    YRipPaint fillPaint;
    YRipPaint strokePaint;

    YRipPaint& paint(YRipPaintSide side) { return side == YRipPaintSide::Stroke ? strokePaint : fillPaint; }
    const YRipPaint& paint(YRipPaintSide side) const { return side == YRipPaintSide::Stroke ? strokePaint : fillPaint; }
};

}  // namespace nimbrel
