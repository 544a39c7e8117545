/*
 * Finds the direction of a vector in whole degrees, and the page axis that the lines of two
 * matrices share when both face the same way.
 */
#include "text/geometry.h"

#include <cmath>

namespace nimbrel {

int QDMatrixAngle(QUFixed a, QUFixed b) {
    // A hair below pi, so that cutting off the fraction leaves 45 degrees at 45.
    constexpr double pi = 3.1415926;  // given
    if (a == 0) return b >= 0 ? 90 : 270;
    if (b == 0) return a > 0 ? 0 : 180;
    // atan covers the right half plane, so a negative a adds 180: (-1, -1) gives 45 + 180 = 225.
    const double degrees = std::atan(double(b) / a) * 180 / pi + (a < 0 ? 180 : 0);
    return (int(degrees) + 360) % 360;
}

const Axes* sharedAxes(const QUFixedMatrix& first, const QUFixedMatrix& second) {
    const auto bothZero = [&](QUFixed QUFixedMatrix::*entry) { return first.*entry == 0 && second.*entry == 0; };
    const auto sameSign = [&](QUFixed QUFixedMatrix::*entry) { return (first.*entry < 0) == (second.*entry < 0); };
    using M = QUFixedMatrix;
    if (bothZero(&M::b) && bothZero(&M::c) && sameSign(&M::a) && sameSign(&M::d)) return &horizontalAxes;
    if (bothZero(&M::a) && bothZero(&M::d) && sameSign(&M::b) && sameSign(&M::c)) return &verticalAxes;
    return nullptr;
}

}  // namespace nimbrel
