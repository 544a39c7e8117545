/*
 * Keeps the regions of a page and cuts new paint along them. A blending part is divided by the
 * regions below it, from the newest down, and each piece takes over the stack it lies on. Sequence
 * numbers link a region to its painting operation and are also indices into `areas_`, so both must
 * grow together. A region that is no longer shown just loses its path. Its place in the deque
 * stays, which keeps grid numbers and pointers valid.
 */
#include "render/flatten/regions.h"

#include "support/call_bounds.h"

namespace nimbrel {
namespace {

/// Twice the area of a subpath over its length: about the width of a long shape.
double thicknessOf(std::span<const YRipPathElem> elements) {
    // A strip of 10 by 0.01 gives 0.2 / 20.02, about 0.01, while a square of 10 by 10 gives 200 /
    // 40 = 5, half its width. Starting from the last end point closes the shape. There must be at
    // least one element.
    double area = 0, length = 0;
    FloatPoint from = elements.back().end;
    for (const YRipPathElem& element : elements) {
        area += cross(from - elements[0].end, element.end - elements[0].end);
        length += YRipPointDistance(from, element.end);
        from = element.end;
    }
    return length > 0 ? std::abs(area) / length : 0;
}

double thicknessOf(const YRipPath& path) {
    double thickness = 0;
    for (const YRipSubpath& subpath : path.subpaths)
        thickness = std::max(thickness, thicknessOf(path.elementsOf(subpath)));
    // The thickest subpath counts, and a path without any has thickness 0.
    return thickness;
}

/// Combines regions without the slivers that rounding leaves along edges that they share.
class RegionCutter {
public:
    /// For cutting up an area, which may itself be thin.
    explicit RegionCutter(const YRipPath& area) : thinnest_(std::min(1.0 / 64, thicknessOf(area) / 4)) {}

    YRipPath common(const YRipPath& a, const YRipPath& b) const { return cut(a, b, PathOperation::Intersection); }
    YRipPath without(const YRipPath& a, const YRipPath& b) const { return cut(a, b, PathOperation::Difference); }
    bool contains(const YRipPath& outer, const YRipPath& inner) const {
        // Comparing boxes first saves the costly path operation in most misses. A remainder made
        // of slivers alone does not count against containment.
        return YRipBoxContains(outer.bbox, inner.bbox) && YRipPathIsEmpty(without(inner, outer));
    }

private:
    YRipPath cut(const YRipPath& a, const YRipPath& b, PathOperation operation) const {
        YRipPath result = YRipPathBoolean(a, b, operation);
        const auto isSliver = [&](const YRipSubpath& subpath) {
            return thicknessOf(result.elementsOf(subpath)) < thinnest_;
        };
        // The elements of a dropped subpath stay, and are never looked at.
        std::erase_if(result.subpaths, isSliver);
        return result;
    }

    // Subpaths thinner than this are dropped. It is 1/64 at most; an area 0.01 thick gets 0.0025,
    // so that its own pieces are not taken for slivers.
    double thinnest_;
};

}  // namespace

void YRipDL::add(const std::vector<PaintedArea>& parts, YRipPath area) {
    // Leaves before a number is taken, as an empty area gets no entry in `areas_`.
    if (YRipPathIsEmpty(area)) return;
    ++sequence_;
    // Parts look no further than the operation before, so those of one operation never stack on
    // each other. The first operation has number 0 and finds nothing below -1.
    for (const PaintedArea& part : parts) YRipDLAddObject(part, sequence_ - 1);
    areas_.push_back(std::move(area));
    dropCovered();
}

void YRipDL::YRipDLAddObject(const PaintedArea& part, int32_t newestBelow) {
    if (YRipPathIsEmpty(part.path)) return;
    std::vector<Piece> pieces;
    if (part.cover == Cover::Blends) {
        pieces = cutUp(part.path, newestBelow);
        const RegionCutter cutter(part.path);
        // What lies wholly inside the part now lives on in the stacks of the new pieces. It is
        // merely noted here, because other parts of a group may still need it.
        for (YRipDLRegion* region : regionsNear(part.path.bbox, newestBelow))
            if (cutter.contains(part.path, region->path)) covered_.push_back(region);
    } else {
        // An object that hides or spares what is below starts with an empty stack and keeps its
        // area in one piece.
        pieces.push_back({part.path, {}});
    }
    for (auto& [path, stack] : pieces) {
        stack.push(part.object);
        addRegion({std::move(path), std::move(stack), part.cover, sequence_});
    }
}

void YRipDL::dropCovered() {
    for (YRipDLRegion* region : covered_) YRipPathFree(region->path);
    covered_.clear();
}

YRipDL::Piece YRipDL::Cut::pieceOf(YRipPath path, PaintStack stack) const {
    // The stack holds what lies below, so the sparing objects go on top of it, the lowest first.
    for (const auto& object : above) stack.push(object);
    return {std::move(path), std::move(stack)};
}

YRipDL::Cut YRipDL::Cut::under(YRipPath path, const YRipDLRegion& region) const {
    checkTime();
    // The search goes on below the sparing region: under one of operation 5, it looks at
    // operations up to 4. The object of that region lies beneath those already passed, so it goes
    // first.
    Cut cut{std::move(path), region.sequence - 1, {region.stack.top()}};
    cut.above.insert(cut.above.end(), above.begin(), above.end());
    return cut;
}

std::vector<YRipDL::Piece> YRipDL::cutUp(const YRipPath& area, int32_t newest) {
    const RegionCutter cutter(area);
    std::vector<Piece> pieces;
    // Each entry is an area still to be matched with older regions. Sparing regions add entries
    // with a lower `newest`, so the loop comes to an end.
    std::vector<Cut> cuts{{area, newest, {}}};
    while (!cuts.empty()) {
        Cut cut = std::move(cuts.back());
        cuts.pop_back();
        const std::vector<YRipDLRegion*> below = regionsNear(cut.rest.bbox, cut.newest);
        bool isTouched = false;
        for (size_t i = 0; i < below.size() && !YRipPathIsEmpty(cut.rest); ++i) {
            const YRipDLRegion& region = *below[i];
            if (YRipPath shared = cutter.common(cut.rest, region.path); !YRipPathIsEmpty(shared)) {
                isTouched = true;
                // A sparing region shows what is below it, so the shared part needs a search of
                // its own. With any other region, its stack already says all that matters there.
                if (region.cover == Cover::Spares)
                    cuts.push_back(cut.under(std::move(shared), region));
                else
                    pieces.push_back(cut.pieceOf(std::move(shared), region.stack));
            }
            // The regions of one operation make up its area. Taking that away at once leaves no seams between them.
            const bool isLastOfOperation = i + 1 == below.size() || below[i + 1]->sequence != region.sequence;
            // The flag is cleared for the next operation. An operation that shares nothing with
            // the rest costs no difference.
            if (isLastOfOperation && std::exchange(isTouched, false))
                cut.rest = cutter.without(cut.rest, areas_[static_cast<size_t>(region.sequence)]);
        }
        // Nothing was painted under what remains, so its stack holds just the sparing objects
        // above it, if any.
        if (!YRipPathIsEmpty(cut.rest)) pieces.push_back(cut.pieceOf(std::move(cut.rest), {}));
    }
    return pieces;
}

void YRipDL::addRegion(YRipDLRegion region) {
    // The number given to the grid is the index the region is about to get, so this must come
    // before the `push_back`.
    grid_.add(regions_.size(), region.path.bbox);
    regions_.push_back(std::move(region));
}

std::vector<YRipDLRegion*> YRipDL::regionsNear(const YRipRect& box, int32_t newest) {
    std::vector<YRipDLRegion*> found;
    for (const size_t id : grid_.near(box, [&](size_t region) { return YRipPathIsEmpty(regions_[region].path); })) {
        YRipDLRegion& region = regions_[id];
        // The grid works with coarse cells and knows no sequence, so both have to be checked
        // again.
        if (region.sequence <= newest && YRipRectsOverlap(region.path.bbox, box)) found.push_back(&region);
    }
    checkTime();
    // The grid returns ascending numbers, and regions are stored in the order of their operations.
    // Reversed, the newest come first and those of one operation stay together, as `cutUp` needs.
    std::ranges::reverse(found);
    return found;
}

std::vector<const YRipDLRegion*> YRipDL::regions() const {
    std::vector<const YRipDLRegion*> result;
    for (const YRipDLRegion& region : regions_)
        if (!YRipPathIsEmpty(region.path)) result.push_back(&region);
    return result;
}

}  // namespace nimbrel
