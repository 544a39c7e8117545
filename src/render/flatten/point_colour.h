// The colour of regions that have only one, worked out at a single point (ISO 32000-1, 11.3 and 11.4).
#pragma once

#include "render/flatten/paint_stack.h"

namespace nimbrel {

struct QCColorContext;

enum class GlyphMasks : bool { LeaveOut, Include };

/// The colour that a stack without patterns and images gives on white paper, in `space`. With its glyph masks it is the
/// colour under their bits.
QCColorValue YRipRegionFlatColor(const PaintStack& stack, QCColorContext* context, const QCColorSpaceRec* space,
                                 GlyphMasks masks);

}  // namespace nimbrel
