// Turns a renderer's current path into spans, through its CTM and within its clip and a raster of the given size.
// The contents of the output lists are replaced; keep them between calls to reuse their storage.
#pragma once

#include "render/frontend/renderer.h"

namespace nimbrel {

void YRipFillToSpans(const YRipRenderer& renderer, FillRule rule, int32_t width, int32_t height, bool antialias,
                     YRipSpanList& fill, bool isClip = false);

void YRipStrokeToSpans(const YRipRenderer& renderer, int32_t width, int32_t height, bool antialias,
                       YRipSpanList& stroke);

void YRipFillStrokeToSpans(const YRipRenderer& renderer, FillRule rule, int32_t width, int32_t height, bool antialias,
                           YRipSpanList& fill, YRipSpanList& stroke);

/// Makes the spans the clip of the current state.
void YRipSetClipSpans(YRipRenderer& renderer, YRipSpanList spans);

}  // namespace nimbrel
