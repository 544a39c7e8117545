/*
 * Finds the connected black shapes of a page and cuts out those of a suitable size. The page is
 * turned into runs, touching runs are joined into sets, and the sets are numbered and measured;
 * then the runs are drawn again into a small bitmap for each shape that is kept. Runs stay in
 * reading order throughout, which both the joining and the labelling need. A separate flood fill
 * counts the white or black regions of a bitmap.
 */
#include "jbig2/encode/components.h"

#include <algorithm>
#include <tuple>

#include "jbig2/encode/disjoint_sets.h"
#include "support/fax_row.h"

namespace nimbrel::jbig2 {
namespace {

constexpr int32_t longestSymbolSide = 500;                          // given
constexpr int64_t fewestSymbolPixels = 4, mostSymbolPixels = 1000;  // given

/// A page beyond these is a halftone or a photograph, in which looking for symbols takes long and finds none.
constexpr size_t mostRuns = 1 << 22, mostComponents = 1 << 18;

/// Black pixels from `start` to `end`, both included.
struct JB2_Run {
    int32_t start, end, row;
    uint32_t label = 0;
};

struct Extent {
    int32_t left, right, top, bottom;
    int64_t pixels = 0;
    // Stays null for a component that is not kept, whose runs are then skipped when the bitmaps
    // are drawn.
    JB2_Component* component = nullptr;

    int32_t width() const { return right - left + 1; }
    int32_t height() const { return bottom - top + 1; }
    bool suitsSymbol() const {
        return std::max(width(), height()) <= longestSymbolSide && pixels >= fewestSymbolPixels &&
               pixels <= mostSymbolPixels;
    }
};

/// Ends early beyond `mostRuns`.
Vector<JB2_Run> findRuns(const Bitmap& page) {
    Vector<JB2_Run> runs(page.memory());
    FaxRow row(page.width(), page.memory());
    // The limit is tested between rows, so the result can exceed it by part of a row. The caller
    // takes any excess as a sign of an unfinished list.
    for (int32_t y = 0; y < page.height() && runs.size() <= mostRuns; ++y) {
        row.assign(page.row(y), true);
        row.forEachBlackRun([&](int32_t start, int32_t end) { runs.push_back({start, end - 1, y}); });
    }
    return runs;
}

DisjointSets joinTouchingRuns(const Vector<JB2_Run>& runs) {
    DisjointSets sets(runs.size(), runs.get_allocator().resource());
    // `above` trails behind: it is the first run that can still touch the present one from the row before.
    for (uint32_t index = 0, above = 0; index < runs.size(); ++index) {
        // Runs that touch at a corner count too. For a run from 5 to 8, one above that ends at 3
        // is passed over, while one that ends at 4 touches. The search stops at the present run at
        // the latest, as its row is not above itself.
        const JB2_Run& run = runs[index];
        while (std::pair(runs[above].row, runs[above].end + 1) < std::pair(run.row - 1, run.start)) ++above;
        // `above` itself stays put, because a long run above may also touch the next run of this
        // row. Here a run above may start at 9 for one that ends at 8, but not at 10.
        for (uint32_t other = above; runs[other].row < run.row && runs[other].start <= run.end + 1; ++other)
            sets.join(other, index);
    }
    return sets;
}

/// Numbers the components in the order of their first runs, and measures them.
Vector<Extent> labelRuns(Vector<JB2_Run>& runs) {
    DisjointSets sets = joinTouchingRuns(runs);
    Vector<Extent> extents(runs.get_allocator());
    for (uint32_t index = 0; index < runs.size(); ++index) {
        JB2_Run& run = runs[index];
        const uint32_t first = sets.find(index);
        // A set is known by its lowest run, so that run comes first here and its label is ready
        // for the others.
        run.label = first == index ? extents.size() : runs[first].label;
        if (first == index) extents.push_back({run.start, run.end, run.row, run.row});
        Extent& extent = extents[run.label];
        extent.left = std::min(extent.left, run.start);
        extent.right = std::max(extent.right, run.end);
        // Rows never decrease, so the last run gives the bottom, as the first gave the top.
        extent.bottom = run.row;
        extent.pixels += run.end - run.start + 1;
    }
    return extents;
}

enum Colour : uint8_t { White, Black, Counted };

int32_t countRegions(const Bitmap& bitmap, Colour border, Colour wanted) {
    // A margin of one cell on each side joins whatever of its colour touches the edge into one
    // region.
    const int32_t width = bitmap.width() + 2, height = bitmap.height() + 2;
    JB2_Flood_Fill map(width, height, border, bitmap.memory());
    for (int32_t y = 0; y < bitmap.height(); ++y)
        for (int32_t x = 0; x < bitmap.width(); ++x) map.at({x + 1, y + 1}) = bitmap.pixel(x, y) ? Black : White;

    int32_t count = 0;
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x) {
            if (map.at({x, y}) != wanted) continue;
            // The new value keeps the rest of the region from being counted again.
            map.fill({x, y}, Counted);
            ++count;
        }
    return count;
}

}  // namespace

PageComponents extractComponents(const Bitmap& page) {
    Vector<JB2_Run> runs = findRuns(page);
    if (runs.size() > mostRuns) return {Vector<JB2_Component>(page.memory()), false};
    Vector<Extent> extents = labelRuns(runs);

    Vector<Extent*> kept(page.memory());
    for (Extent& extent : extents)
        if (extent.suitsSymbol()) kept.push_back(&extent);
    // Clearing the list also makes the result incomplete, since the extents remain. A blank page
    // has neither and counts as complete.
    if (kept.size() > mostComponents) kept.clear();
    // The address comes last, which puts components of equal size in the order of their first
    // runs.
    std::ranges::sort(kept, {}, [](Extent* extent) { return std::tuple(extent->height(), extent->width(), extent); });

    Vector<JB2_Component> components(page.memory());
    // The extents keep pointers to the components, so the vector must not move while it grows.
    components.reserve(kept.size());
    for (Extent* extent : kept) {
        components.push_back({extent->left, extent->top, int32_t(extent->pixels),
                              Bitmap(extent->width(), extent->height(), page.memory())});
        extent->component = &components.back();
    }
    for (const JB2_Run& run : runs)
        if (JB2_Component* owner = extents[run.label].component)
            owner->bitmap.setRun(run.row - owner->top, run.start - owner->left, run.end - owner->left);
    return {std::move(components), kept.size() == extents.size()};
}

int32_t JB2_Component::holes() const {
    // 0 can mean not counted yet, because the background makes the count at least 1.
    if (cachedHoles == 0) cachedHoles = JB2_Component_Count_Holes(bitmap);
    return cachedHoles;
}

std::span<const JB2_Flood_Fill::Point> JB2_Flood_Fill::fill(Point start, uint8_t value) {
    // `value` must differ from the old one, as the change is what marks a cell as visited.
    const uint8_t old = std::exchange(at(start), value);
    region_.assign(1, start);
    for (size_t next = 0; next < region_.size(); ++next) {
        // The point is copied, since adding to the region may move its cells.
        const auto [x, y] = region_[next];
        for (const Point beside : {Point{x + 1, y}, {x - 1, y}, {x, y + 1}, {x, y - 1}}) {
            if (beside.x < 0 || beside.x >= width_ || beside.y < 0 || beside.y >= height_ || at(beside) != old)
                continue;
            at(beside) = value;
            region_.push_back(beside);
        }
    }
    return region_;
}

// A closed ring around one white pixel gives 2 here, and 1 in each of the two counts below.
int32_t JB2_Component_Count_Holes(const Bitmap& bitmap) { return countRegions(bitmap, White, White); }
int32_t JB2_Component_Count_White(const Bitmap& bitmap) { return countRegions(bitmap, Black, White); }
// Black pixels that touch only at a corner are separate regions here, though they belong to one
// component.
int32_t JB2_Component_Count_Black(const Bitmap& bitmap) { return countRegions(bitmap, White, Black); }

}  // namespace nimbrel::jbig2
