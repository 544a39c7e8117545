#pragma once

#include "render/scan/span_list.h"

namespace nimbrel {

/// Calls `visit(rect, coverage)` for the parts of `area` that lie in the clip, which may be null. Equal spans of
/// neighbouring rows are joined, so that a glyph under a rectangular clip is one call.
template <class Visit>
void forEachClippedRect(const YRipSpanList* clip, const YRipIRect& area, Visit visit) {
    if (YRipIRectIsEmpty(area)) return;
    if (!clip) return visit(area, fullCoverage);

    YRipIRect pending;
    int32_t coverage = 0;
    for (const YRipSpan& span : YRipSpanListRows(*clip, area.bottom, area.top)) {
        const int32_t left = std::max(span.xStart, area.left);
        const int32_t right = std::min(span.xEnd, area.right);
        if (left >= right) continue;
        if (span.y == pending.top && left == pending.left && right == pending.right && span.coverage == coverage) {
            ++pending.top;
            continue;
        }
        if (!YRipIRectIsEmpty(pending)) visit(pending, coverage);
        pending = {left, span.y + 1, right, span.y};
        coverage = span.coverage;
    }
    if (!YRipIRectIsEmpty(pending)) visit(pending, coverage);
}

/// Calls `visit` with the part of each span that lies in `area`.
template <class Visit>
void forEachSpanWithin(const YRipSpanList& list, const YRipIRect& area, Visit visit) {
    for (YRipSpan span : YRipSpanListRows(list, area.bottom, area.top)) {
        span.xStart = std::max(span.xStart, area.left);
        span.xEnd = std::min(span.xEnd, area.right);
        if (span.xStart < span.xEnd) visit(span);
    }
}

}  // namespace nimbrel
