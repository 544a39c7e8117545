/*
 * Converts an outline of lines and cubic curves into the bytes of a simple TrueType glyph.
 * QDPathToTrueTypeGlyph scales the points and feeds them verb by verb to GlyphPoints, which
 * replaces each cubic by quadratic curves or lines, rounds the points and notes where contours
 * end. Once the last contour is closed, encoded packs the points into flags and distances.
 */
#include "fonts/print/truetype_outline.h"

#include <algorithm>
#include <optional>

#include "geometry/point.h"

namespace nimbrel {
namespace {

constexpr double unitsPerEm = 1000;

/// Where the line from `a` to `b` meets that from `c` to `d`; nullopt when they are parallel.
std::optional<FloatPoint> QDLineIntersect(FloatPoint a, FloatPoint b, FloatPoint c, FloatPoint d) {
    constexpr double parallelSine = 0.001;
    const FloatPoint first = b - a, second = d - c;
    const double area = cross(first, second);
    // The cross product is both lengths times the sine of the angle. A control point that lies on
    // its end gives length 0 and counts as parallel, so the division below doesn't meet 0.
    if (std::abs(area) <= parallelSine * YRipPointDistance(a, b) * YRipPointDistance(c, d)) return std::nullopt;
    return a + cross(c - a, second) / area * first;
}

struct Cubic {
    FloatPoint start, control1, control2, end;

    bool isStraight() const {
        constexpr double tolerance = 0.5;
        const double length = YRipPointDistance(start, end);
        // The cross product divided by the length is a control point's distance from the line,
        // which may be up to half a unit.
        return std::abs(cross(end - start, control1 - start)) <= tolerance * length &&
               std::abs(cross(end - start, control2 - start)) <= tolerance * length;
    }

    std::array<Cubic, 2> halves() const {
        const FloatPoint middle = interpolate(control1, control2, 0.5);
        const FloatPoint a = interpolate(start, control1, 0.5), b = interpolate(control2, end, 0.5);
        const FloatPoint c = interpolate(a, middle, 0.5), d = interpolate(middle, b, 0.5);
        const FloatPoint split = interpolate(c, d, 0.5);
        return {{{start, a, c, split}, {split, d, b, end}}};
    }
};

/// The points of the glyph's contours, on whole units.
class GlyphPoints {
public:
    void moveTo(FloatPoint point) {
        close();
        lineTo(point);
    }

    void lineTo(FloatPoint point) {
        add(point, /*onCurve=*/true);
        // Keeps the point as it was before rounding, so that the next curve is fitted from its
        // exact start.
        current_ = point;
    }

    void curveTo(FloatPoint control1, FloatPoint control2, FloatPoint end) {
        QDCubicToQuadratic({current_, control1, control2, end}, /*splits=*/3);
    }

    /// A contour ends where it began, without naming that point again.
    void close() {
        if (points_.size() == contourStart_) return;
        // A square given with 5 points keeps 4. The size check keeps a contour of one point from
        // being matched with itself and emptied.
        if (points_.size() - contourStart_ > 1 && points_.back() == points_[contourStart_]) points_.pop_back();
        contourEnds_.push_back(uint16_t(points_.size() - 1));
        contourStart_ = points_.size();
    }

    QDTrueTypeGlyph encoded() const;

private:
    struct Point {
        int16_t x, y;
        bool onCurve;

        bool operator==(const Point&) const = default;
    };

    static int16_t wholeUnit(double value) {
        // Halves go up, so 2.5 becomes 3 and -2.5 becomes -2. A NaN fails the check below, since
        // its comparisons are false.
        const double rounded = std::floor(value + 0.5);
        require(rounded >= INT16_MIN && rounded <= INT16_MAX, error::NumberOutOfRange);
        return int16_t(rounded);
    }

    void add(FloatPoint point, bool onCurve) {
        require(points_.size() < UINT16_MAX, error::NumberOutOfRange);
        points_.push_back({wholeUnit(point.x), wholeUnit(point.y), onCurve});
    }

    void QDCubicToQuadratic(const Cubic& cubic, int splits);

    std::vector<Point> points_;
    std::vector<uint16_t> contourEnds_;
    size_t contourStart_ = 0;
    FloatPoint current_;
};

void GlyphPoints::QDCubicToQuadratic(const Cubic& cubic, int splits) {
    constexpr double tolerance = 2;  // given
    const auto isNear = [](FloatPoint a, FloatPoint b) {
        return std::abs(a.x - b.x) <= tolerance && std::abs(a.y - b.y) <= tolerance;
    };
    const auto& [start, control1, control2, end] = cubic;
    // A quadratic curve equals the cubic whose control points lie a third of the way from the
    // quadratic's control point to each end. With ends (0,0) and (60,0) and control points (20,40)
    // and (40,40), the lines meet at (30,60), and a third of the way from there leads back to
    // those two.
    const auto control = QDLineIntersect(start, control1, control2, end);
    if (control && isNear(interpolate(*control, start, 1.0 / 3), control1) &&
        isNear(interpolate(*control, end, 1.0 / 3), control2)) {
        add(*control, /*onCurve=*/false);
        return lineTo(end);
    }
    // Three levels of halving give at most 8 pieces; a piece of the last level that still doesn't
    // fit becomes a line.
    if (splits == 0 || cubic.isStraight()) return lineTo(end);
    for (const Cubic& half : cubic.halves()) QDCubicToQuadratic(half, splits - 1);
}

/// Every point has a flag byte, and takes as few bytes as its distance from the last one needs.
QDTrueTypeGlyph GlyphPoints::encoded() const {
    enum Flag : uint8_t { OnCurve = 1, ShortX = 2, ShortY = 4, SameOrPositiveX = 16, SameOrPositiveY = 32 };
    QDTrueTypeGlyph glyph;
    if (points_.empty()) return glyph;
    const auto [left, right] = std::ranges::minmax(points_, {}, &Point::x);
    const auto [bottom, top] = std::ranges::minmax(points_, {}, &Point::y);
    // More would be taken for a composite glyph.
    require(contourEnds_.size() <= INT16_MAX, error::NumberOutOfRange);
    glyph = {.xMin = left.x, .yMin = bottom.y, .xMax = right.x, .yMax = top.y};
    glyph.contourCount = uint16_t(contourEnds_.size());
    glyph.pointCount = uint16_t(points_.size());

    Bytes flags, xs, ys;
    // A distance of 0 takes no byte and sets sameOrPositive alone; 100 sets both flags and takes
    // one byte, -100 sets the short flag with the byte 100, and 300 sets neither and takes the
    // bytes 01 2C.
    const auto encode = [](int delta, uint8_t shortFlag, uint8_t sameOrPositive, Bytes& out) -> uint8_t {
        if (delta == 0) return sameOrPositive;
        const bool isShort = std::abs(delta) < 256;
        appendBigEndian(out, isShort ? std::abs(delta) : uint16_t(delta), isShort ? 1 : 2);
        return isShort ? shortFlag | (delta > 0 ? sameOrPositive : 0) : 0;
    };
    for (Point last{}; const Point& point : points_) {
        // Two coordinates may fit 16 bits while their distance doesn't: from -20000 to 20000 it is
        // 40000, which fails.
        require(std::abs(point.x - last.x) <= INT16_MAX && std::abs(point.y - last.y) <= INT16_MAX,
                error::NumberOutOfRange);
        flags.push_back((point.onCurve ? OnCurve : 0) | encode(point.x - last.x, ShortX, SameOrPositiveX, xs) |
                        encode(point.y - last.y, ShortY, SameOrPositiveY, ys));
        last = point;
    }

    for (const int value : {int(glyph.contourCount), int(left.x), int(bottom.y), int(right.x), int(top.y)})
        appendBigEndian(glyph.outline, uint16_t(value), 2);
    for (const uint16_t end : contourEnds_) appendBigEndian(glyph.outline, end, 2);
    constexpr uint16_t instructionLength = 0;
    appendBigEndian(glyph.outline, instructionLength, 2);
    // The format wants the flags first, then the x and then the y distances; a reader learns their
    // sizes from the flags.
    for (const Bytes* part : {&flags, &xs, &ys}) glyph.outline.insert(glyph.outline.end(), part->begin(), part->end());
    return glyph;
}

}  // namespace

QDTrueTypeGlyph QDPathToTrueTypeGlyph(const DevicePath& outline) {
    using enum DevicePath::Verb;
    GlyphPoints points;
    const DevicePoint* next = outline.points.data();
    const auto point = [&] {
        // Nothing marks which verb a point belongs to, so each must take exactly its share: one
        // for a move or a line, three for a curve, none for a close.
        const DevicePoint em = *next++;
        return unitsPerEm * FloatPoint{em.x, em.y};
    };
    for (const DevicePath::Verb verb : outline.verbs) {
        if (verb == Move) {
            points.moveTo(point());
        } else if (verb == Line) {
            points.lineTo(point());
        } else if (verb == Curve) {
            const FloatPoint control1 = point(), control2 = point();
            points.curveTo(control1, control2, point());
        } else {
            points.close();
        }
    }
    // The last contour may lack a Close verb, and its end would then be missing from contourEnds_.
    points.close();
    return points.encoded();
}

}  // namespace nimbrel
