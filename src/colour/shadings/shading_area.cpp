/*
 * Works out a bounding rectangle for a shading straight from its dictionary, without building a
 * YRipShading. areaOf picks a routine by shading type and yields four fixed-point corners in the
 * shading's space; QDShadingGetBBox maps them through the matrix and takes their rectangle. A
 * required array that cannot be read raises, and attempt turns that into the error code.
 */
#include "colour/shadings/shading_area.h"

#include "colour/shadings/shading.h"
#include "document/number_arrays.h"
#include "geometry/affine.h"
#include "geometry/public_types.h"
#include "objects/access.h"
#include "support/error.h"

namespace nimbrel {
namespace {

constexpr double farAway = 16384;  // given
constexpr Extent unbounded{{-farAway, -farAway}, {farAway, farAway}};

template <size_t Count>
std::array<float, Count> requiredNumbers(QabObj shading, QUAtom key) {
    const auto numbers = asNumbers<Count>(get(shading, key));
    require(numbers.has_value(), error::BadShading);
    return *numbers;
}

struct Extend {
    bool start;
    bool end;

    explicit Extend(QabObj shading)
        : start(asBool(at(get(shading, atom::Extend), 0)).value_or(false)),
          end(asBool(at(get(shading, atom::Extend), 1)).value_or(false)) {}
};

/// From the smallest to the largest coordinate that an axis from `from` to `to` paints.
std::pair<double, double> spanOfAxis(double from, double to, Extend extend) {
    // Which side is open depends on the axis's direction: from 10 to 2 with only the start
    // extended gives 2 to 16384. When from equals to, either flag opens both sides.
    const bool lowIsOpen = (extend.start && from <= to) || (extend.end && to <= from);
    const bool highIsOpen = (extend.start && from >= to) || (extend.end && to >= from);
    return {lowIsOpen ? -farAway : std::min(from, to), highIsOpen ? farAway : std::max(from, to)};
}

Extent axialArea(QabObj shading) {
    const auto [x0, y0, x1, y1] = requiredNumbers<4>(shading, atom::Coords);
    Extent area = unbounded;
    // Colour changes only along the axis, so an upright or level axis bounds the area in that
    // direction alone. For a slanted one the area stays unbounded.
    if (x0 == x1)
        std::tie(area.min.y, area.max.y) = spanOfAxis(y0, y1, Extend(shading));
    else if (y0 == y1)
        std::tie(area.min.x, area.max.x) = spanOfAxis(x0, x1, Extend(shading));

    if (const auto bbox = asNumbers<4>(get(shading, atom::BBox))) {
        const Extent box = Extent::of(rectangleCorners((*bbox)[0], (*bbox)[1], (*bbox)[2], (*bbox)[3]));
        area.min = {std::max(area.min.x, box.min.x), std::max(area.min.y, box.min.y)};
        area.max = {std::min(area.max.x, box.max.x), std::min(area.max.y, box.max.y)};
    }
    return area;
}

Extent radialArea(QabObj shading, RadialExtend radialExtend) {
    const auto [x0, y0, r0, x1, y1, r1] = requiredNumbers<6>(shading, atom::Coords);
    Extent box{{std::min(x0 - r0, x1 - r1), std::min(y0 - r0, y1 - r1)},
               {std::max(x0 + r0, x1 + r1), std::max(y0 + r0, y1 + r1)}};
    const Extend extend(shading);
    if (radialExtend == RadialExtend::Ignore || (!extend.start && !extend.end)) return box;
    // Extending the larger circle makes it grow without end. Past this line, only the smaller
    // circle or one of two equal ones can be extended.
    if ((extend.start && r0 > r1) || (extend.end && r1 > r0)) return unbounded;

    // With one circle inside the other, the shrinking circles stay inside it too, so box already
    // holds them.
    const bool isNested = std::abs(r1 - r0) >= YRipPointDistance({x0, y0}, {x1, y1});
    if (isNested) return box;
    // Equal circles sweep a strip that does not close, and would make the divisor below 0.
    // Otherwise the tip is where the radius reaches 0: r0 = 1 at x = 0 and r1 = 3 at x = 10 give 1
    // / (1 - 3) = -0.5, so x = -5.
    if (r0 == r1) return unbounded;

    // Only the smaller circle is extended, and it shrinks to the tip of the cone.
    box.include(interpolate(FloatPoint{x0, y0}, FloatPoint{x1, y1}, double(r0) / (r0 - r1)));
    return box;
}

/// The rectangle of an array [xmin xmax ymin ymax].
Extent rangesOf(QabObj shading, QUAtom key) {
    const auto [x0, x1, y0, y1] = requiredNumbers<4>(shading, key);
    return {{x0, y0}, {x1, y1}};
}

QUFixedQuad cornersOf(const Extent& area) {
    const auto corner = [](double x, double y) {
        return QUFixedPoint{QUDoubleToFixedClamped(x), QUDoubleToFixedClamped(y)};
    };
    return {{corner(area.min.x, area.max.y), corner(area.max.x, area.max.y), corner(area.min.x, area.min.y),
             corner(area.max.x, area.min.y)}};
}

QUFixedQuad functionArea(QabObj shading) {
    // The corners stay a quadrilateral until the caller's matrix is applied, since taking a
    // rectangle after a rotation by Matrix would widen the final one.
    QUFixedQuad corners =
        cornersOf(has(shading, atom::Domain) ? rangesOf(shading, atom::Domain) : Extent{{0, 0}, {1, 1}});
    QUFixedMatrix matrix;
    QDArrayToFixedMatrix(get(shading, atom::Matrix), &matrix);
    QUFixedMatrixTransformQuad(&matrix, corners);
    return corners;
}

std::optional<QUFixedQuad> areaOf(QabObj shading, RadialExtend radialExtend) {
    switch (ShadingType(QabIntegerValue(get(shading, atom::ShadingType)))) {
        case ShadingType::Function: return functionArea(shading);
        case ShadingType::Axial: return cornersOf(axialArea(shading));
        case ShadingType::Radial: return cornersOf(radialArea(shading, radialExtend));
        case ShadingType::FreeForm:
        case ShadingType::Lattice:
        case ShadingType::Coons:
        case ShadingType::Tensor: return cornersOf(rangesOf(shading, atom::Decode));
    }
    // Reached for a number outside 1 to 7; the caller then leaves rect alone.
    return std::nullopt;
}

}  // namespace

QUErrorCode QDShadingGetBBox(QabObj shading, const QUFixedMatrix* matrix, QUFixedRect* rect,
                             RadialExtend radialExtend) {
    return attempt([&] {
        if (std::optional<QUFixedQuad> corners = areaOf(shading, radialExtend))
            *rect = QUFixedMatrixTransformQuad(matrix, *corners);
    });
}

}  // namespace nimbrel
