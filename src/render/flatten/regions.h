// The page as regions that a printer can draw one after the other, without any transparency between them.
#pragma once

#include <deque>

#include "geometry/path_boolean.h"
#include "render/flatten/paint_stack.h"
#include "render/flatten/region_grid.h"

namespace nimbrel {

/// How an object treats what lies under its area.
enum class Cover : uint8_t {
    Hides,   ///< paints all of the area, so that nothing below matters
    Spares,  ///< paints some places and leaves the others alone, as a stencil does
    Blends,
};

/// An object, and where it paints.
struct PaintedArea {
    YRipPath path;  ///< in device pixels, with the even-odd rule
    std::shared_ptr<const YRipDLObject> object;
    Cover cover = Cover::Blends;
};

struct YRipDLRegion {
    YRipPath path;
    /// All that paints the region. For an object that spares some places, those show the older regions.
    PaintStack stack;
    Cover cover = Cover::Blends;
    int32_t sequence = 0;  ///< the painting operation that made the region
};

/// Regions that look right when they are drawn from the oldest to the newest, each over those before it. Where an
/// object blends with older regions, it makes new ones, whose stacks are those of the older ones with the object on
/// top. All other objects get one region each, and are never cut up.
class YRipDL {
public:
    explicit YRipDL(const YRipIRect& bounds) : grid_(bounds) {}

    /// Records one painting operation. Its parts do not overlap, and together make up `area`.
    void add(const std::vector<PaintedArea>& parts, YRipPath area);

    /// Records a finished transparency group. `partsOf` says what a region of the group paints here.
    template <class PartsOf>
    void YRipDLAddGroupRegion(YRipDL& group, PartsOf partsOf) {
        const int32_t older = sequence_;
        for (const YRipDLRegion* region : group.regions()) {
            sequence_ = older + 1 + region->sequence;
            for (const PaintedArea& part : partsOf(*region)) YRipDLAddObject(part, older);
        }
        sequence_ = older + 1 + group.sequence_;
        std::ranges::move(group.areas_, std::back_inserter(areas_));
        dropCovered();
    }

    /// A part of an area that has one stack, which is empty where nothing was painted.
    struct Piece {
        YRipPath path;
        PaintStack stack;
    };
    std::vector<Piece> piecesOf(const YRipPath& area) { return cutUp(area, sequence_); }

    /// From the oldest to the newest.
    std::vector<const YRipDLRegion*> regions() const;

    /// The number of painting operations.
    size_t size() const { return areas_.size(); }
    size_t regionCount() const { return regions_.size(); }

private:
    /// An area that is being cut up.
    struct Cut {
        YRipPath rest;
        int32_t newest = 0;  ///< the newest operation whose regions lie under it
        /// Objects over the area that spare some of its places, from the bottom up.
        std::vector<std::shared_ptr<const YRipDLObject>> above;

        Piece pieceOf(YRipPath path, PaintStack stack) const;
        Cut under(YRipPath path, const YRipDLRegion& region) const;
    };

    /// Places an object above the regions up to `newestBelow`.
    void YRipDLAddObject(const PaintedArea& part, int32_t newestBelow);
    void addRegion(YRipDLRegion region);
    /// Removes the regions that nothing shows any more. Those of a group need what they cover until all are placed.
    void dropCovered();

    std::vector<Piece> cutUp(const YRipPath& area, int32_t newest);
    /// The regions that can meet `box`, from the newest to the oldest.
    std::vector<YRipDLRegion*> regionsNear(const YRipRect& box, int32_t newest);

    std::deque<YRipDLRegion> regions_;  ///< one without a path is gone
    RegionGrid grid_;
    std::vector<YRipDLRegion*> covered_;
    std::vector<YRipPath> areas_;  ///< of the painting operations, by their sequence numbers
    int32_t sequence_ = -1;
};

}  // namespace nimbrel
