// Colours and patterns as PostScript's current colour. The current user space must be device space.
#pragma once

#include "render/backends/pixel_scope.h"
#include "render/postscript/device.h"

namespace nimbrel {

/// The cell of a tiling pattern, as a pattern resource of the printer.
struct PatternResource final : PatternTile {
    explicit PatternResource(uint32_t resourceNumber) : number(resourceNumber) {}

    uint32_t number;
};

/// Takes a colour of the renderer's space, and applies its transfer functions.
void YRipPSSetSolidPaint(PostScriptWriter& out, const YRipRenderer& renderer, const QCColorValue& color);

/// False for a pattern whose cell is no resource.
bool YRipPSUseTilingPattern(PostScriptWriter& out, const YRipRenderer& renderer, const YRipPaint& paint);

/// Sets any paint, for whatever is painted within `box` next. False when that paints nothing.
bool setPaint(YRipPSDevice& device, const PixelScope& scope, const YRipPaint& paint, const YRipIRect& box);

}  // namespace nimbrel
