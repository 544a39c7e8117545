/*
 * Turns paths into the shapes that a device fills, strokes or clips to. widenThinParts() edits a
 * path in its own space and has to come first; YRipPathToDevice() then maps the points with the
 * matrix, rounds them unless they are for a curve, and gathers them in a ShapeBuilder. The two
 * depend on each other: a path with a single subpath is widened by as little as 1/32 of a pixel,
 * because the builder adds a whole pixel to a lone rectangle.
 */
#include "render/printer/path_output.h"

#include "geometry/affine.h"

namespace nimbrel {
namespace {

constexpr size_t cornerCount = 4;
using Corners = std::array<DevicePoint, cornerCount>;

// Halves go up for negative values too: 2.5 becomes 3 and -2.5 becomes -2. A shift by whole pixels
// thus keeps the size of a shape.
DevicePoint nearestPixel(FloatPoint point) { return {std::floor(point.x + 0.5), std::floor(point.y + 0.5)}; }

/// Whether the sides run along the axes, the first one along `first`.
bool isRectangle(const Corners& c, double DevicePoint::*first, double DevicePoint::*second) {
    // Exact comparison works because the corners come here already rounded.
    return c[0].*second == c[1].*second && c[1].*first == c[2].*first && c[2].*second == c[3].*second &&
           c[3].*first == c[0].*first;
}

/// Moves the right and the lower side out by a pixel, and keeps the order of the corners.
void growRectangle(Corners& c, double DevicePoint::*first, double DevicePoint::*second) {
    // The corners (10,20), (30,20), (30,40), (10,40) become (10,20), (31,20), (31,41), (10,41).
    // Where two sides coincide, the other pair moves, so an empty rectangle still gets one pixel.
    for (const size_t corner : c[1].*first > c[0].*first ? std::array<size_t, 2>{1, 2} : std::array<size_t, 2>{0, 3})
        ++(c[corner].*first);
    for (const size_t corner : c[2].*second > c[1].*second ? std::array<size_t, 2>{2, 3} : std::array<size_t, 2>{0, 1})
        ++(c[corner].*second);
}

/// Whether the elements only lead to a point, and maybe back.
bool isLine(std::span<const YRipPathElem> elements) {
    const bool returns = elements.size() == 3 && elements.back().end == elements.front().end;
    return (elements.size() == 2 || returns) && std::ranges::none_of(elements, &YRipPathElem::isCurve);
}

class ShapeBuilder {
public:
    ShapeBuilder(const FloatMatrix& ctm, bool growsRectangles, bool rounds)
        : ctm_(Affine::from(ctm)), growsRectangles_(growsRectangles), rounds_(rounds) {}

    void add(std::span<const YRipPathElem> elements, bool closed) {
        if (elements.empty()) return;
        if (growsRectangles_ && addRectangle(elements)) return;

        const DevicePoint start = onDevice(elements.front().end);
        shape.moveTo(start);
        // A lone point becomes a line of one pixel.
        if (elements.size() == 1) return shape.lineTo({start.x, start.y + 1});
        for (const YRipPathElem& element : elements.subspan(1)) {
            if (element.isCurve)
                shape.curveTo(onDevice(element.control1), onDevice(element.control2), onDevice(element.end));
            else
                shape.lineTo(onDevice(element.end));
        }
        if (closed) shape.close();
    }

    DevicePath shape;

private:
    DevicePoint onDevice(FloatPoint point) const {
        const FloatPoint exact = ctm_.map(point);
        return rounds_ ? nearestPixel(exact) : DevicePoint{exact.x, exact.y};
    }

    // Leaves `shape` untouched when it returns false, so that add() can go on with the same
    // elements. The test follows the rounding: sides that are slightly askew count as upright if
    // their ends round to the same pixel.
    bool addRectangle(std::span<const YRipPathElem> elements) {
        const bool returns = elements.size() == cornerCount + 1 && elements.back().end == elements.front().end;
        if (elements.size() != cornerCount && !returns) return false;
        if (std::ranges::any_of(elements, &YRipPathElem::isCurve)) return false;

        Corners corners;
        for (size_t i = 0; i < cornerCount; ++i) corners[i] = onDevice(elements[i].end);
        if (isRectangle(corners, &DevicePoint::x, &DevicePoint::y))
            growRectangle(corners, &DevicePoint::x, &DevicePoint::y);
        else if (isRectangle(corners, &DevicePoint::y, &DevicePoint::x))
            growRectangle(corners, &DevicePoint::y, &DevicePoint::x);
        else
            return false;

        shape.moveTo(corners[0]);
        for (size_t i = 1; i < cornerCount; ++i) shape.lineTo(corners[i]);
        shape.close();
        return true;
    }

    Affine ctm_;
    bool growsRectangles_, rounds_;
};

}  // namespace

void widenThinParts(YRipPath& path, const FloatMatrix& ctm, bool paintsTouchedPixels) {
    constexpr float hair = 1.0F / 32, pixel = 1.01F;  // The sides must stay apart when they are rounded.
    const double xScale = ctm.xScale(), yScale = ctm.yScale();
    if (!path.finite || !(xScale > 0 && yScale > 0)) return;
    const float lineWidth = paintsTouchedPixels ? hair : pixel;
    // A rectangle that is alone grows by a pixel when it is printed.
    const float thinnest = path.subpaths.size() == 1 ? hair : lineWidth;
    // The limits are in units of the path. At a scale of 2, a limit of 1.01 pixels is 0.505 units.
    const auto leastWidth = float(thinnest / xScale), leastHeight = float(thinnest / yScale);

    // Kept apart until the loop is over, since adding to the path would change the list that
    // erase_if is walking through.
    std::vector<Quad> widened;
    std::erase_if(path.subpaths, [&](const YRipSubpath& part) {
        const auto elements = path.elementsOf(part);
        YRipRect box = boundsOf(elements);
        const bool isPoint = part.count == 1 && !part.closed && !part.dupPoint;
        const bool isThin = !isPoint && (box.width() < leastWidth || box.height() < leastHeight);
        if (isThin) {
            box.right = std::max(box.right, box.left + leastWidth);
            box.top = std::max(box.top, box.bottom + leastHeight);
            widened.push_back(rectangleCorners(box.left, box.bottom, box.right, box.top));
        } else if (isLine(elements)) {
            // The thickness goes across the longer extent on the device. At scale 1, a line from
            // (0,0) to (10,4) is not steep and gets the corners (0,0), (10,4), (10,5.01),
            // (0,1.01).
            const bool isSteep = box.height() * yScale > box.width() * xScale;
            const FloatPoint across = isSteep ? FloatPoint{lineWidth / xScale, 0} : FloatPoint{0, lineWidth / yScale};
            const FloatPoint start = elements[0].end, end = elements[1].end;
            widened.push_back({start, end, end + across, start + across});
        } else {
            return false;
        }
        return true;
    });
    if (YRipPathIsEmpty(path)) YRipPathFree(path);
    for (const Quad& corners : widened) {
        startPathAt(path, corners[0]);
        for (const FloatPoint corner : std::span(corners).subspan(1)) appendPathElement(path, {corner});
        YRipPathClose(path);
    }
}

DevicePath YRipPathToDevice(const YRipPath& path, const FloatMatrix& ctm, ShapeUse use) {
    // In any other path a rectangle may be a hole, which would eat what is around it.
    ShapeBuilder builder(ctm, use == ShapeUse::Area && path.subpaths.size() == 1, use != ShapeUse::Curve);
    // A path with infinite or undefined coordinates gives an empty shape.
    if (path.finite)
        for (const YRipSubpath& subpath : path.subpaths) builder.add(path.elementsOf(subpath), subpath.closed);
    return std::move(builder.shape);
}

}  // namespace nimbrel
