// What the two ways of painting a path share.
#pragma once

#include "content/draw/painter.h"

namespace nimbrel {

/// Makes the element's path the renderer's current one. Its clip is applied apart, after all painting.
inline void loadPath(YRipRenderer& renderer, const PathElement& path) {
    YRipAppendOpBuffer(renderer, path.ops);
    renderer.pendingClip.reset();
}

/// Paints one side of a path, whose colour is a tiling pattern, by clipping to it and running the pattern's content for
/// each tile. That is sharper than copies of one rendered cell, and needs no memory for a huge one. False when the
/// pattern is better left to the renderer. The renderer must be in step with the state.
bool QDDrawTilingPatternDirect(const Painter& painter, const QDContentGState& state, const PathElement& path,
                               PaintSide side);

}  // namespace nimbrel
