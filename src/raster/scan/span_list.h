// Shapes and clips as horizontal spans of coverage.
#pragma once

#include "geometry/rect.h"
#include "support/counted_memory.h"

#include <span>
#include <vector>

namespace nimbrel {

inline constexpr int32_t fullCoverage = 255;

/// The pixels xStart to xEnd - 1 of row y, all with one coverage from 0 to 255.
struct YRipSpan {
    int32_t xStart = 0;
    int32_t xEnd = 0;
    int32_t y = 0;
    int32_t coverage = 0;

    bool operator==(const YRipSpan&) const = default;
};

/// An area as spans that are not empty, do not overlap, and are sorted by y and then by x.
struct YRipSpanList {
    YRipIRect bbox;  ///< of all spans; all zero when there are none
    CountedVector<YRipSpan> spans;

    bool empty() const { return spans.empty(); }
};

/// Empties the list, which keeps its storage.
inline void YRipSpanListReset(YRipSpanList& list) {
    list.spans.clear();
    list.bbox = {};
}

/// Appends a span, which must come after all the others.
inline void YRipSpanListAdd(YRipSpanList& list, int32_t y, int32_t xStart, int32_t xEnd, int32_t coverage) {
    if (list.empty()) list.bbox = {xStart, y, xEnd, y};
    list.bbox.left = std::min(list.bbox.left, xStart);
    list.bbox.right = std::max(list.bbox.right, xEnd);
    list.bbox.top = y + 1;
    list.spans.emplace_back(xStart, xEnd, y, coverage);
}

/// Appends a rectangle: fully covered, or the part of `clip` that lies in it when that is not null.
void addRectToSpans(YRipSpanList& list, const YRipIRect& rect, const YRipSpanList* clip = nullptr);

inline YRipSpanList spansOfRect(const YRipIRect& rect, const YRipSpanList* clip = nullptr) {
    YRipSpanList list;
    addRectToSpans(list, rect, clip);
    return list;
}

/// Appends the common part of two lists, with the smaller of the two coverages.
void YRipSpanListIntersect(const YRipSpanList& a, const YRipSpanList& b, YRipSpanList& out);

/// The spans of the rows bottom to top - 1.
std::span<const YRipSpan> rowsOfSpans(const YRipSpanList& list, int32_t bottom, int32_t top);

/// Calls `visit` with the part of each span that lies in `area`.
template <class Visit>
void forEachSpanWithin(const YRipSpanList& list, const YRipIRect& area, Visit visit) {
    for (YRipSpan span : rowsOfSpans(list, area.bottom, area.top)) {
        span.xStart = std::max(span.xStart, area.left);
        span.xEnd = std::min(span.xEnd, area.right);
        if (span.xStart < span.xEnd) visit(span);
    }
}

/// A position in a span list. It is kept outside the list, so that a clip can be shared.
struct SpanCursor {
    std::span<const YRipSpan> rowSpans;  ///< empty after the last row
    const YRipSpan* listEnd = nullptr;

    bool atEnd() const { return rowSpans.empty(); }
    int32_t row() const { return rowSpans.front().y; }
};

/// A cursor on the first row at or after y.
SpanCursor YRipSpanListSeekRow(const YRipSpanList& list, int32_t y);

void YRipSpanListNextRow(SpanCursor& cursor);

}  // namespace nimbrel
