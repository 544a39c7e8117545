// Finding elements by where they are.
#include "edit/paths/hit_test.h"

namespace nimbrel {
namespace {

/// How far a path's line reaches to either side after it was mapped by a matrix; 0 for one without a line.
double halfLineWidth(const QDEPathRec& path, const Affine& matrix) {
    // A path that is only filled ends at its outline, so it has no reach.
    if (!(path.paintOp & QDEPathStroke)) return 0;
    const double width = path.gstate ? path.gstate->lineWidth : 1;
    // Half the width is scaled by the mean of the two scales: a width of 4 under scales 2 and 1
    // gives 2 * 3 / 2 = 3.
    return width / 2 * (matrix.xScale() + matrix.yScale()) / 2;
}

Extent extentOf(const QUFixedRect& rect) {
    const YRipRect box = toRect(rect);
    return {{box.left, box.bottom}, {box.right, box.top}};
}

// Goes from cheap tests to the exact one: a box that misses the rectangle or lies wholly within it
// settles the matter, and only a partial overlap needs the outline.
bool isAt(QDEElementRec& element, const Affine& matrix, Extent rect) {
    if (isNoBox(element.boundingBox())) return false;
    const Quad corners = matrix.map(cornersAround(element.quad()));
    const Extent box = Extent::of(corners);
    if (!overlap(box, rect)) return false;
    if (contains(rect, box.min) && contains(rect, box.max)) return true;

    const auto* path = as<QDEPathRec>(&element);
    // Other elements count as their filled quadrilateral, so that a turned one is not hit in the
    // empty corners of its box.
    if (!path) {
        YRipPath outline;
        addPolygon(outline, corners);
        return touchesRect(outline, QDEPathFill, rect);
    }
    const Affine placement = path->exactMatrix().then(matrix);
    const double reach = halfLineWidth(*path, placement);
    // The rectangle grows by the reach of the line instead of the path doing so. Otherwise a
    // rectangle beside the centre of a thick line would miss it.
    rect = {rect.min - FloatPoint{reach, reach}, rect.max + FloatPoint{reach, reach}};
    return touchesRect(QDEPathDataToRipPath(*path, placement), path->paintOp, rect);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUBool QDEElementIsAtPoint(QDEElement element, QUFixedPoint point) {
    return guarded([&] {
        auto& record = checked<QDEElementRec>(element);
        const FloatPoint place = {QUFixedToFloat(point.h), QUFixedToFloat(point.v)};
        if (!contains(extentOf(record.boundingBox()), place)) return false;
        const auto* path = as<QDEPathRec>(&record);
        if (!path) return true;
        const Affine placement = path->exactMatrix();
        // The extra 1 leaves a margin around the path, also where it has no line and its reach is
        // 0.
        return QDEPathHitTest(QDEPathDataToRipPath(*path, placement), path->paintOp, place,
                              halfLineWidth(*path, placement) + 1);
    });
}

QUBool QDEElementIsAtRectWithMatrix(QDEElement element, const QUFixedMatrix* matrix, const QUFixedRect* rect) {
    return guarded([&] {
        auto& record = checked<QDEElementRec>(element);
        require(rect != nullptr);
        return isAt(record, matrix ? toAffine(*matrix) : Affine(), extentOf(*rect));
    });
}

QUBool QDEElementIsAtRect(QDEElement element, const QUFixedRect* rect) {
    return QDEElementIsAtRectWithMatrix(element, nullptr, rect);
}
