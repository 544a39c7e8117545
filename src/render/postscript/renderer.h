// The renderer that turns a page without transparency into PostScript as it is drawn.
#pragma once

#include <memory>
#include <span>

#include "render/frontend/renderer.h"

namespace nimbrel {

class YRipPSDevice;

/// The counterpart of YRipDirectVectorRendererCreate for a PostScript printer. Its colours are red, green and blue.
std::unique_ptr<YRipRenderer> YRipPSRendererCreate(YRipPSDevice& device, const QDDrawParams& params,
                                                   QCColorContext* colorContext, std::span<const YRipRect> clipRects);

/// For text that is shown with the printer's own fonts, on a renderer of the kind above: makes the fill paint the
/// printer's current colour, for whatever is painted within `deviceBox` next. False when that paints nothing.
bool YRipPSSetBoxPaint(YRipRenderer& renderer, const YRipIRect& deviceBox);

}  // namespace nimbrel
