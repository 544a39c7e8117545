// The graphics state as a renderer sees it. Large parts are shared between a state and its saved copies.
#pragma once

#include <nimbrel/types.h>

#include <functional>
#include <memory>

#include "colour/colour_value.h"
#include "geometry/stroke_state.h"
#include "geometry/tile_lattice.h"
#include "raster/scan/scan.h"
#include "render/frontend/blend_mode.h"

namespace nimbrel {

class YRipRenderer;
struct YRipShading;

// What a back end keeps of a soft mask or of a finished pattern cell. Each back end derives records of its own; the
// state only keeps them alive.
struct SoftMask {
    virtual ~SoftMask() = default;
};
struct PatternTile {
    virtual ~PatternTile() = default;
};

/// Draws the content of a pattern or a soft mask on a renderer. False when the draw was aborted.
using FormRunner = std::function<bool(YRipRenderer& target)>;

enum class PatternKind {
    Tile = 1,      ///< a tiling pattern whose cell is drawn already
    Shading = 2,   ///< a shading pattern
    Prepared = 3,  ///< a tiling pattern whose content is run when a paint needs it
};

struct PaintPattern {
    PatternKind kind = PatternKind::Tile;
    FloatMatrix matrix;  ///< pattern space to the pixels of the renderer that the pattern was set on

    YRipPatternCellDesc desc;  ///< Tile and Prepared

    std::shared_ptr<const PatternTile> tile;  ///< Tile

    std::shared_ptr<YRipShading> shading;  ///< Shading; null paints nothing

    QabObj content{};  ///< Prepared
    FormRunner run;

    /// Whether the pattern brings its own colours, instead of showing the paint's colour through its alpha.
    bool isColored() const { return kind == PatternKind::Shading || desc.paintType == PaintType::Colored; }
};

struct YRipPaint {
    QCColorValue color;                           ///< in the renderer's colour space; zero with a coloured pattern
    std::shared_ptr<const PaintPattern> pattern;  ///< null for a solid colour
    bool sepNone = false;                         ///< the colourant None of a Separation space: paints nothing
};

enum class PaintSide : bool { Fill = false, Stroke = true };

enum class RenderingIntent : int32_t { AbsoluteColorimetric, RelativeColorimetric, Saturation, Perceptual };

struct YRipState : StrokeState {
    FloatMatrix savedBase;  ///< the renderer's base matrix outside the in-place group that is open above this state
    int32_t flatness = defaultFlatness;
    RenderingIntent renderingIntent = RenderingIntent::RelativeColorimetric;
    bool strokeAdjust = false;
    float fillAlpha = 1;
    float strokeAlpha = 1;
    BlendMode blendMode = BlendMode::Normal;
    bool alphaIsShape = false;
    float smoothness = 0.005F;                       // given
    std::shared_ptr<const TransferTables> transfer;  ///< null for none
    std::shared_ptr<SoftMask> softMask;              ///< null for none
    std::shared_ptr<const YRipSpanList> clip;        ///< null for none
    /// The clip of the back ends that keep it as a path, in device pixels; null for none.
    std::shared_ptr<const YRipPath> clipPath;
    YRipPaint fillPaint;
    YRipPaint strokePaint;

    YRipPaint& paint(PaintSide side) { return side == PaintSide::Stroke ? strokePaint : fillPaint; }
    const YRipPaint& paint(PaintSide side) const { return side == PaintSide::Stroke ? strokePaint : fillPaint; }

    /// Whether a path may let through what lies below it.
    bool isTransparent() const {
        return fillAlpha < 1 || strokeAlpha < 1 || blendMode != BlendMode::Normal || softMask;
    }
};

}  // namespace nimbrel
