#pragma once

#include <algorithm>
#include <vector>

#include "geometry/rect.h"
#include "support/call_bounds.h"

namespace nimbrel {

/// Finds the boxes that can meet another one, so that a page of many small objects is not searched for each of them.
class RegionGrid {
public:
    explicit RegionGrid(const YRipIRect& bounds) : bounds_(YRipIRectToFloat(bounds)) {}

    void add(size_t id, const YRipRect& box) {
        const YRipIRect cells = cellsOf(box);
        if (cells.width() * cells.height() > mostCells) return widespread_.push_back(id);
        if (cells_.empty()) cells_.resize(static_cast<size_t>(side * side));
        forEachCell(cells, [id](std::vector<size_t>& ids) { ids.push_back(id); });
    }

    /// The boxes near `box`, in ascending order of their numbers. Those that `isGone` are forgotten.
    template <class IsGone>
    std::vector<size_t> near(const YRipRect& box, IsGone isGone) {
        std::vector<size_t> found;
        const auto collect = [&](std::vector<size_t>& ids) {
            std::erase_if(ids, isGone);
            found.insert(found.end(), ids.begin(), ids.end());
        };
        collect(widespread_);
        if (!cells_.empty()) forEachCell(cellsOf(box), collect);
        std::ranges::sort(found);
        found.erase(std::ranges::unique(found).begin(), found.end());
        return found;
    }

private:
    static constexpr int32_t side = 64;
    static constexpr int32_t mostCells = 64;

    YRipIRect cellsOf(const YRipRect& box) const {
        const auto cellAt = [](float value, float low, float size) {
            return std::clamp(clampToPixel(std::floor((value - low) / size * side)), 0, side - 1);
        };
        const float width = std::max(bounds_.width(), 1.0F), height = std::max(bounds_.height(), 1.0F);
        return {cellAt(box.left, bounds_.left, width), cellAt(box.top, bounds_.bottom, height) + 1,
                cellAt(box.right, bounds_.left, width) + 1, cellAt(box.bottom, bounds_.bottom, height)};
    }

    template <class Visit>
    void forEachCell(const YRipIRect& cells, Visit visit) {
        checkTime();
        for (int32_t y = cells.bottom; y < cells.top; ++y)
            for (int32_t x = cells.left; x < cells.right; ++x) visit(cells_[static_cast<size_t>(y * side + x)]);
    }

    YRipRect bounds_;
    std::vector<std::vector<size_t>> cells_;  ///< none before one is needed: most groups are small or paint all over
    std::vector<size_t> widespread_;
};

}  // namespace nimbrel
