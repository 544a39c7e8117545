// Visiting the pixels of an area that a clip lets through.
#pragma once

#include "raster/scan/span_list.h"

namespace nimbrel {

/// Whether the clip leaves all of `area` untouched, with one span in each row.
inline bool coversFully(const YRipSpanList& clip, const YRipIRect& area) {
    const std::span<const YRipSpan> rows = rowsOfSpans(clip, area.bottom, area.top);
    // Spans that all hold the same columns lie in different rows.
    return std::ssize(rows) == area.height() && std::ranges::all_of(rows, [&](const YRipSpan& span) {
               return span.xStart <= area.left && span.xEnd >= area.right && span.coverage == fullCoverage;
           });
}

/// Calls `visit(rect, coverage)` for the parts of `area` that lie in the clip, which may be null. Equal spans of
/// neighbouring rows are joined, so that a glyph under a rectangular clip is one call.
template <class Visit>
void forEachClippedRect(const YRipSpanList* clip, const YRipIRect& area, Visit visit) {
    if (YRipIRectIsEmpty(area)) return;
    if (!clip || coversFully(*clip, area)) return visit(area, fullCoverage);

    YRipIRect pending;
    int32_t coverage = 0;
    forEachSpanWithin(*clip, area, [&](const YRipSpan& span) {
        if (span == YRipSpan{pending.left, pending.right, pending.top, coverage}) {
            ++pending.top;
            return;
        }
        if (!YRipIRectIsEmpty(pending)) visit(pending, coverage);
        pending = {span.xStart, span.y + 1, span.xEnd, span.y};
        coverage = span.coverage;
    });
    if (!YRipIRectIsEmpty(pending)) visit(pending, coverage);
}

}  // namespace nimbrel
