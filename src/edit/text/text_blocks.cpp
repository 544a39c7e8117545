// Joins runs that sit together to lines and paragraphs.
#include "edit/text/text_blocks.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "geometry/rect.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

constexpr QURealRect noRect = {0, 0, 0, 0};

bool boxesTouch(const QURealRect& a, const QURealRect& b, float margin) {
    return a.left - margin <= b.right && b.left <= a.right + margin && a.bottom - margin <= b.top &&
           b.bottom <= a.top + margin;
}

/// How far a point is from the baseline of a run, or from the line that it continues.
float QDETextBaselineDistance(const QDETextBox& run, QURealPoint point) {
    const auto [x1, y1] = run.baselineStart;
    const auto [x2, y2] = run.baselineEnd;
    const float length = std::hypot(x2 - x1, y2 - y1);
    return length == 0 ? 0 : std::abs((y1 - y2) * point.x + (x2 - x1) * point.y + (y2 * x1 - x2 * y1)) / length;
}

bool isHorizontal(const QDETextBox& run) { return run.wholeAngle == 0 || run.wholeAngle == 180; }
bool isVertical(const QDETextBox& run) { return run.wholeAngle == 90 || run.wholeAngle == 270; }

/// From the end of one run to the start of another: across the line and along it.
struct Offset {
    Offset(const QDETextBox& from, const QDETextBox& to) {
        const float dx = to.baselineStart.x - from.baselineEnd.x;
        const float dy = to.baselineStart.y - from.baselineEnd.y;
        across = isHorizontal(from) ? dy : isVertical(from) ? dx : QDETextBaselineDistance(from, to.baselineStart);
        along = isHorizontal(from) ? dx : isVertical(from) ? dy : std::hypot(dx, dy);
        across = std::abs(across);
        along = std::abs(along);
    }

    float across, along;
};

/// Whether a notably smaller run is an index or a footnote mark of a larger one on the same line.
bool isRaised(const QDETextBox& small, const QDETextBox& large) {
    const float rise = small.baselineEnd.y - large.baselineEnd.y;
    const float size = large.fontSize;
    return (rise > 0.375F * size && rise < 0.75F * size) || std::abs(rise) < 0.4F * size;  // given
}

/// Whether the first size is less than three quarters of the second, but more than one quarter.
bool isNotablySmaller(float size, float other) { return size * 4 > other && other * 3 > size * 4; }  // given

/// `areNeighbours` says that the second run follows the first directly. The numbers are given.
bool QDETextBoxSameBlock(const QDETextBox& first, const QDETextBox& second, bool areNeighbours) {
    constexpr int32_t tolerableTurn = 3;
    if (std::abs(first.wholeAngle - second.wholeAngle) >= tolerableTurn) return false;

    const Offset offset(first, second);
    float reach = std::min(first.fontSize, second.fontSize) / 3;
    if (areNeighbours) reach *= 2;
    const bool secondIsSmall = isNotablySmaller(second.fontSize, first.fontSize);
    if (secondIsSmall || isNotablySmaller(first.fontSize, second.fontSize)) {
        reach *= 2;
        if (offset.along > reach || !boxesTouch(first.box, second.box, reach)) return false;
        if (isHorizontal(first) && (secondIsSmall ? isRaised(second, first) : isRaised(first, second))) return true;
    }
    if (offset.across <= reach) return boxesTouch(first.box, second.box, reach);
    const double gap = std::abs(second.baselineStart.x - first.baselineEnd.x);
    return (offset.across < 1.2 * reach && gap < 0.5) || (offset.across < 1.5 * reach && gap < 0.1);
}

/// Finds the runs that can be in one block with another. Comparing all pairs would take too long for a large page.
class NearbyRuns {
public:
    explicit NearbyRuns(const std::vector<QDETextBox>& runs) : runs_(runs), byBottom_(runs.size()) {
        std::iota(byBottom_.begin(), byBottom_.end(), size_t(0));
        std::ranges::sort(byBottom_, {}, [&](size_t run) { return bottomOf(run); });
        for (const QDETextBox& run : runs) tallest_ = std::max(tallest_, run.box.top - run.box.bottom);
    }

    /// Those behind run `index`, in their order.
    std::vector<size_t> behind(size_t index) const {
        const QDETextBox& run = runs_[index];
        // No run reaches further than twice its size.
        const float margin = 2 * run.fontSize;
        const auto bottom = [&](size_t other) { return bottomOf(other); };
        const auto first = std::ranges::lower_bound(byBottom_, run.box.bottom - margin - tallest_, {}, bottom);
        const auto last = std::ranges::upper_bound(byBottom_, run.box.top + margin, {}, bottom);
        std::vector<size_t> nearby;
        if (first < last) {
            checkTime();
            std::copy_if(first, last, std::back_inserter(nearby),
                         [&](size_t other) { return other > index && boxesTouch(run.box, runs_[other].box, margin); });
        }
        std::ranges::sort(nearby);
        return nearby;
    }

private:
    float bottomOf(size_t run) const { return runs_[run].box.bottom; }

    const std::vector<QDETextBox>& runs_;
    std::vector<size_t> byBottom_;
    float tallest_ = 0;
};

/// The blocks so far. One that has gone into another keeps its number, and leads to that.
class Blocks {
public:
    explicit Blocks(std::vector<QDETextBox>& runs) : runs_(runs) {}

    void start(QDETextBox& run) {
        run.block = int32_t(boxes_.size());
        boxes_.push_back(run.box);
        mergedInto_.push_back(run.block);
    }

    void join(QDETextBox& first, QDETextBox& second) {
        if (first.block == noBlock && second.block == noBlock) start(first);
        if (first.block == noBlock) return add(first, current(second.block));
        const int32_t block = current(first.block);
        if (second.block == noBlock) return add(second, block);
        const int32_t other = current(second.block);
        if (block == other) return;
        boxes_[block] = united(boxes_[block], boxes_[other]);
        boxes_[other] = noRect;
        mergedInto_[other] = block;
    }

    std::vector<QURealRect> finish() {
        for (QDETextBox& run : runs_) run.block = current(run.block);
        return std::move(boxes_);
    }

private:
    void add(QDETextBox& run, int32_t block) {
        boxes_[block] = united(boxes_[block], run.box);
        run.block = block;
    }

    int32_t current(int32_t block) {
        while (mergedInto_[block] != block) block = mergedInto_[block] = mergedInto_[mergedInto_[block]];
        return block;
    }

    std::vector<QDETextBox>& runs_;
    std::vector<QURealRect> boxes_;
    std::vector<int32_t> mergedInto_;
};

}  // namespace

std::vector<QURealRect> QDETextBoxGroup(std::vector<QDETextBox>& runs) {
    Blocks blocks(runs);
    const NearbyRuns nearby(runs);
    for (size_t i = 0; i < runs.size(); ++i) {
        for (const size_t j : nearby.behind(i))
            if (QDETextBoxSameBlock(runs[i], runs[j], j == i + 1)) blocks.join(runs[i], runs[j]);
        if (runs[i].block == noBlock) blocks.start(runs[i]);
    }
    return blocks.finish();
}

}  // namespace nimbrel
