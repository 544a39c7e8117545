#include "raster/scan/span_list.h"

namespace nimbrel {
namespace {

std::span<const YRipSpan> spansFromRow(std::span<const YRipSpan> spans, int32_t y) {
    // Most clips have one span in each row, which spares every glyph a search.
    const size_t guess = spans.empty() ? 0 : static_cast<size_t>(int64_t{y} - spans.front().y);
    if (guess > 0 && guess < spans.size() && spans[guess].y == y && spans[guess - 1].y < y) return spans.subspan(guess);
    return {std::ranges::lower_bound(spans, y, {}, &YRipSpan::y), spans.end()};
}

/// Whether `span` lies wholly before pixel (x, y) in the order of a list.
bool endsBefore(const YRipSpan& span, int32_t x, int32_t y) { return span.y < y || (span.y == y && span.xEnd <= x); }

/// Calls `visit(other, xStart, xEnd)` for each span of `others` that overlaps `span`, with the common columns.
/// Spans that no later call can meet are dropped from `others`.
template <class Visit>
void forEachOverlap(const YRipSpan& span, std::span<const YRipSpan>& others, Visit visit) {
    while (!others.empty() && endsBefore(others.front(), span.xStart, span.y)) others = others.subspan(1);
    for (const YRipSpan& other : others) {
        if (other.y != span.y || other.xStart >= span.xEnd) break;
        visit(other, std::max(span.xStart, other.xStart), std::min(span.xEnd, other.xEnd));
    }
}

}  // namespace

void addRectToSpans(YRipSpanList& list, const YRipIRect& rect, const YRipSpanList* clip) {
    if (YRipIRectIsEmpty(rect)) return;
    list.spans.reserve(static_cast<size_t>(rect.height()));
    if (clip) {
        forEachSpanWithin(*clip, rect, [&list](const YRipSpan& span) {
            YRipSpanListAdd(list, span.y, span.xStart, span.xEnd, span.coverage);
        });
    } else {
        for (int32_t y = rect.bottom; y < rect.top; ++y) YRipSpanListAdd(list, y, rect.left, rect.right, fullCoverage);
    }
}

void YRipSpanListIntersect(const YRipSpanList& a, const YRipSpanList& b, YRipSpanList& out) {
    auto others = spansFromRow(b.spans, a.bbox.bottom);
    for (const YRipSpan& span : rowsOfSpans(a, b.bbox.bottom, b.bbox.top)) {
        forEachOverlap(span, others, [&](const YRipSpan& other, int32_t xStart, int32_t xEnd) {
            YRipSpanListAdd(out, span.y, xStart, xEnd, std::min(span.coverage, other.coverage));
        });
    }
}

std::span<const YRipSpan> rowsOfSpans(const YRipSpanList& list, int32_t bottom, int32_t top) {
    std::span<const YRipSpan> rows = list.spans;
    if (bottom > list.bbox.bottom) rows = spansFromRow(rows, bottom);
    if (top < list.bbox.top) rows = rows.first(rows.size() - spansFromRow(rows, top).size());
    return rows;
}

SpanCursor YRipSpanListSeekRow(const YRipSpanList& list, int32_t y) {
    const auto rest = spansFromRow(list.spans, y);
    SpanCursor cursor{rest.first(0), rest.data() + rest.size()};
    YRipSpanListNextRow(cursor);
    return cursor;
}

void YRipSpanListNextRow(SpanCursor& cursor) {
    const std::span rest(cursor.rowSpans.data() + cursor.rowSpans.size(), cursor.listEnd);
    // Most rows hold one span, but a small shape must not pay for a row of thousands: widen the search by doubling.
    size_t window = 1;
    while (window < rest.size() && rest[window].y == rest.front().y) window *= 2;
    const auto candidates = rest.first(std::min(window, rest.size()));
    cursor.rowSpans = candidates.size() <= 1
                          ? candidates
                          : candidates.first(candidates.size() - spansFromRow(candidates, rest.front().y + 1).size());
}

}  // namespace nimbrel
