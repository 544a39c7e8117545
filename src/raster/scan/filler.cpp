#include "raster/scan/filler.h"

#include <memory>

#include "raster/scan/active_chain.h"
#include "raster/scan/coverage_row.h"
#include "support/call_bounds.h"
#include "support/per_thread.h"

namespace nimbrel {
namespace {

constexpr int32_t coverageOfCells(int32_t cells) { return cells * 16 - (cells > cellsPerPixel / 2 ? 1 : 0); }

/// Moves a finished row into a span list, cut to the clip's spans of that row if there is a clip.
template <class Row>
void YRipRowEmitCoverage(Row& row, int32_t y, const SpanCursor* clip, YRipSpanList& out) {
    if (!clip) {
        row.takeRuns([&](int32_t xStart, int32_t xEnd, int32_t cells) {
            YRipSpanListAdd(out, y, xStart, xEnd, coverageOfCells(cells));
        });
        return;
    }
    auto next = clip->rowSpans.begin();
    const auto end = clip->rowSpans.end();
    row.takeRuns([&](int32_t xStart, int32_t xEnd, int32_t cells) {
        if (next != end && next->xEnd <= xStart)
            next = std::ranges::upper_bound(next, end, xStart, {}, &YRipSpan::xEnd);
        for (auto span = next; span != end && span->xStart < xEnd; ++span) {
            YRipSpanListAdd(out, y, std::max(xStart, span->xStart), std::min(xEnd, span->xEnd),
                            span->coverage * cells / cellsPerPixel);
        }
    });
}

/// Sweeps an edge set upwards band by band. An object is reused for many scans, for the sake of its storage.
template <int SampleShift>
class Filler {
public:
    void scan(const YRipEdgeSet& edges, FillRule rule, const ScanTarget& target, ScanOutputs outputs) {
        const YRipIRect bounds = target.bounds();
        if (edges.chains.empty() || YRipIRectIsEmpty(bounds)) return;
        begin(edges, rule, bounds, outputs);

        SpanCursor clipRow;
        size_t untimedWork = 0;
        for (int32_t nextRow = bounds.bottom; hasChainsLeft();) {
            int32_t row = nextRow;
            if (active_.empty() && arrivals_.empty()) row = std::max(row, waiting_[nextWaiting_].y >> fixedShift);
            if (target.clip) row = seekClipRow(*target.clip, row, clipRow);
            if (row >= bounds.top) break;
            if (row != nextRow) skipTo(int64_t{row} * fixedOne);
            scanRow(row, target.clip ? &clipRow : nullptr);
            // Most shapes are glyphs, of which a whole row takes no longer than a look at the clock.
            untimedWork += active_.size() + 1;
            if (untimedWork > 64) {
                checkTime();
                untimedWork = 0;
            }
            nextRow = row + 1;
        }
    }

private:
    using Row = CoverageRow<SampleShift>;
    using Chain = ActiveChain<Row::bandHeight>;

    struct ChainStart {
        int32_t y;
        uint32_t index;
    };

    void begin(const YRipEdgeSet& edges, FillRule rule, const YRipIRect& bounds, ScanOutputs outputs) {
        edges_ = &edges;
        outputs_ = outputs;
        windingMask_ = rule == FillRule::NonZero ? -1 : 1;
        fillRow_.reset(bounds.left, bounds.right);
        hairlineRow_.reset(bounds.left, bounds.right);
        active_.clear();
        arrivals_.clear();
        pending_.clear();

        waiting_.clear();
        for (const YRipEdgeChain& chain : edges.chains)
            waiting_.push_back({edges.points[chain.firstPoint].y, static_cast<uint32_t>(waiting_.size())});
        std::ranges::sort(waiting_, {}, &ChainStart::y);
        nextWaiting_ = 0;
    }

    bool hasChainsLeft() const { return !active_.empty() || !arrivals_.empty() || nextWaiting_ < waiting_.size(); }

    /// Moves the cursor to the first row of the clip at or after `row`, and returns that row.
    static int32_t seekClipRow(const YRipSpanList& clip, int32_t row, SpanCursor& cursor) {
        if (!cursor.atEnd() && cursor.row() + 1 == row)
            YRipSpanListNextRow(cursor);
        else
            cursor = YRipSpanListSeekRow(clip, row);
        return cursor.atEnd() ? INT32_MAX : cursor.row();
    }

    void skipTo(int64_t y) {
        for (std::vector<Chain>* chains : {&active_, &arrivals_}) {
            for (Chain& chain : *chains) chain.skipTo(y);
            std::erase_if(*chains, [](const Chain& chain) { return chain.finished(); });
        }
        inOrder_ = false;
    }

    void scanRow(int32_t row, const SpanCursor* clipRow) {
        for (int band = 0; band < Row::bandCount; ++band) {
            const int64_t y = int64_t{row} * fixedOne + band * Row::bandHeight;
            const int64_t yNext = y + Row::bandHeight;
            while (nextWaiting_ < waiting_.size() && waiting_[nextWaiting_].y < yNext)
                admit(edges_->chains[waiting_[nextWaiting_++].index], band, y);
            if (!inOrder_) restoreOrder();
            if (!arrivals_.empty()) mergeArrivals();
            sweepActive(band, yNext);
            if (!pending_.empty()) std::swap(arrivals_, pending_);
        }
        if (outputs_.fill) YRipRowEmitCoverage(fillRow_, row, clipRow, *outputs_.fill);
        if (outputs_.hairline) YRipRowEmitCoverage(hairlineRow_, row, clipRow, *outputs_.hairline);
    }

    /// Only chains that cross the lower border `y` of a band count towards its winding. Those that start inside
    /// just mark what they touch, and join the others in the next band.
    void admit(const YRipEdgeChain& edge, int band, int64_t y) {
        const FixedPoint* start = &edges_->points[edge.firstPoint];
        if (edge.direction == 0) {
            if (start->y >= y) touch(band, {start[0].x, start[1].x}, edge.closingEdge);
            return;
        }
        Chain chain(edge, edges_->points.data());
        if (start->y <= y) {
            chain.skipTo(y);
            if (!chain.finished()) arrivals_.push_back(chain);
        } else {
            touch(band, chain.sweepFromStart(y + Row::bandHeight), edge.closingEdge);
            if (!chain.finished()) pending_.push_back(chain);
        }
    }

    void touch(int band, ScanExtent extent, bool closingEdge) {
        if (outputs_.fill) fillRow_.add(band, extent.xMin, extent.xMax);
        if (outputs_.hairline && !closingEdge) hairlineRow_.add(band, extent.xMin, extent.xMax);
    }

    /// Few chains cross each other in one band, which suits an insertion sort. When many do, it gives way.
    void restoreOrder() {
        inOrder_ = true;
        if (!outputs_.fill) return;
        size_t movesLeft = 8 * active_.size();
        for (size_t index = 1; index < active_.size(); ++index) {
            if (active_[index - 1].x() <= active_[index].x()) continue;
            const Chain chain = active_[index];
            size_t place = index;
            for (; place > 0 && active_[place - 1].x() > chain.x(); --place) active_[place] = active_[place - 1];
            active_[place] = chain;
            if (index - place > movesLeft) return sortActive();
            movesLeft -= index - place;
        }
    }

    void sortActive() { std::ranges::sort(active_, {}, &Chain::x); }

    /// Merges from the back, where the room is. A hairline has no winding and so needs no order.
    void mergeArrivals() {
        size_t unmerged = active_.size();
        active_.insert(active_.end(), arrivals_.begin(), arrivals_.end());
        if (outputs_.fill) {
            std::ranges::sort(arrivals_, {}, &Chain::x);
            for (size_t before = arrivals_.size(); before-- > 0;) {
                const Chain& arrival = arrivals_[before];
                for (; unmerged > 0 && active_[unmerged - 1].x() > arrival.x(); --unmerged)
                    active_[unmerged + before] = active_[unmerged - 1];
                active_[unmerged + before] = arrival;
            }
        }
        arrivals_.clear();
    }

    /// Takes every active chain through the band, covers the stretches that are inside, and drops the chains that end.
    void sweepActive(int band, int64_t yNext) {
        const bool fills = outputs_.fill != nullptr;
        const bool hairlines = outputs_.hairline != nullptr;
        int winding = 0;
        ScanExtent inside{};
        int32_t previousX = INT32_MIN;
        bool inOrder = true;
        auto kept = active_.begin();
        for (Chain& chain : active_) {
            const ScanExtent extent = chain.sweep(yNext);
            if (hairlines && !chain.isClosingEdge()) hairlineRow_.add(band, extent.xMin, extent.xMax);
            if (fills) {
                if ((winding & windingMask_) == 0)
                    inside = extent;
                else
                    inside = {std::min(inside.xMin, extent.xMin), std::max(inside.xMax, extent.xMax)};
                winding += chain.direction();
                if ((winding & windingMask_) == 0) fillRow_.add(band, inside.xMin, inside.xMax);
            }
            if (chain.finished()) continue;
            inOrder &= std::exchange(previousX, chain.x()) <= chain.x();
            if (&*kept != &chain) *kept = chain;
            ++kept;
        }
        active_.erase(kept, active_.end());
        inOrder_ = inOrder;
    }

    const YRipEdgeSet* edges_ = nullptr;
    ScanOutputs outputs_;
    int windingMask_ = 0;  ///< a point is inside when its winding number has one of these bits
    Row fillRow_;
    Row hairlineRow_;

    std::vector<ChainStart> waiting_;  ///< all chains, by their lowest y
    size_t nextWaiting_ = 0;
    std::vector<Chain> pending_;   ///< started inside this band
    std::vector<Chain> arrivals_;  ///< join the active ones in this band
    std::vector<Chain> active_;    ///< cross the band's lower border
    bool inOrder_ = true;          ///< `active_` is sorted by x
};

}  // namespace

void YRipScanFillAliased(const YRipEdgeSet& edges, FillRule rule, const ScanTarget& target, ScanOutputs outputs) {
    perThread<Filler<0>>().scan(edges, rule, target, outputs);
}

void YRipScanFillAntialiased(const YRipEdgeSet& edges, FillRule rule, const ScanTarget& target, ScanOutputs outputs) {
    perThread<Filler<2>>().scan(edges, rule, target, outputs);
}

}  // namespace nimbrel
