#include "render/postscript/mask_outline.h"

#include <utility>

namespace nimbrel {
namespace {

struct Corner {
    int32_t x;
    int32_t y;

    bool operator==(const Corner&) const = default;
};

/// The four ways along the grid, each a quarter turn to the right of the one before when y grows downwards.
constexpr Corner steps[] = {{1, 0}, {0, 1}, {-1, 0}, {0, -1}};
constexpr int right = 0;

constexpr int turned(int direction, int quarters) { return (direction + quarters) & 3; }

/// Walks along the edges of the set pixels and keeps those to its right.
class Tracer {
public:
    Tracer(const YRipBitMask& mask, double inset) : mask_(mask), inset_(inset) {
        YRipBitMaskInit(walked_, mask.width, mask.height);
    }

    YRipPath trace() {
        // Each outline has a top edge somewhere.
        for (int32_t y = 0; y < mask_.height; ++y)
            for (int32_t x = 0; x < mask_.width; ++x)
                if (isSet(x, y) && !isSet(x, y - 1) && !bitAt(walked_, x, y)) follow({x, y});
        return std::move(outline_);
    }

private:
    static bool bitAt(const YRipBitMask& mask, int32_t x, int32_t y) { return mask.row(y)[x / 8] >> (7 - x % 8) & 1; }

    bool isSet(int32_t x, int32_t y) const {
        return x >= 0 && y >= 0 && x < mask_.width && y < mask_.height && bitAt(mask_, x, y);
    }

    /// The pixel ahead of a corner, on the right or the left of the way.
    bool isSetAhead(Corner corner, int direction, bool onRight) const {
        const int side = onRight ? direction : turned(direction, -1);
        constexpr Corner pixelToRight[] = {{0, 0}, {-1, 0}, {-1, -1}, {0, -1}};
        return isSet(corner.x + pixelToRight[side].x, corner.y + pixelToRight[side].y);
    }

    void follow(const Corner start) {
        Corner corner = start;
        int direction = right;
        bool isFirst = true;
        do {
            if (direction == right) setBitRun(walked_.row(corner.y), corner.x, 1, /*set=*/true);
            corner = {corner.x + steps[direction].x, corner.y + steps[direction].y};
            int next = direction;
            if (!isSetAhead(corner, direction, /*onRight=*/true))
                next = turned(direction, 1);
            else if (isSetAhead(corner, direction, /*onRight=*/false))
                next = turned(direction, -1);
            if (next == direction) continue;
            addPoint(corner, direction, next, std::exchange(isFirst, false));
            direction = next;
        } while (corner != start || direction != right);
        YRipPathClose(outline_);
    }

    /// The inside lies to the right of both edges.
    void addPoint(Corner corner, int arriving, int leaving, bool isFirst) {
        const Corner a = steps[turned(arriving, 1)];
        const Corner b = steps[turned(leaving, 1)];
        const auto x = static_cast<float>(corner.x + (a.x + b.x) * inset_);
        const auto y = static_cast<float>(corner.y + (a.y + b.y) * inset_);
        isFirst ? YRipPathMoveTo(outline_, x, y) : YRipPathLineTo(outline_, x, y);
    }

    const YRipBitMask& mask_;
    double inset_;
    YRipBitMask walked_;  ///< the pixels whose top edge has been followed
    YRipPath outline_;
};

}  // namespace

YRipPath YRipPSTraceMask(const YRipBitMask& mask, double inset) { return Tracer(mask, inset).trace(); }

}  // namespace nimbrel
