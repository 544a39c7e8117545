// Content is interpreted in floats; hosts, fonts and the text state speak 16.16 fixed point.
#pragma once

#include <limits>
#include <optional>
#include <span>

#include "document/number_arrays.h"
#include "geometry/matrix.h"
#include "geometry/public_types.h"

namespace nimbrel {

inline float toFloat(QUFixed value) { return float(value) / QUFixedOne; }

inline QURealMatrix toReal(const YRipMatrix& m) { return {m.a, m.b, m.c, m.d, m.e, m.f}; }
inline QUFixedMatrix toFixed(const YRipMatrix& m) { return QURealMatrixToFixed(toReal(m)); }
inline YRipMatrix toMatrix(const QURealMatrix& m) { return {m.a, m.b, m.c, m.d, m.h, m.v}; }
inline YRipMatrix toMatrix(const QUFixedMatrix& m) { return toMatrix(QUFixedMatrixToReal(m)); }

inline QUFixedRect toFixed(const YRipRect& r) { return QURealRectToFixed({r.left, r.top, r.right, r.bottom}); }
inline YRipRect toRect(const QUFixedRect& r) {
    return {toFloat(r.left), toFloat(r.top), toFloat(r.right), toFloat(r.bottom)};
}

inline constexpr YRipRect unitSquare = {0, 1, 1, 0};

inline constexpr float farAway = 1e12f;
/// Any union replaces it.
inline constexpr YRipRect emptyBox = {farAway, -farAway, -farAway, farAway};
inline constexpr YRipRect unboundedBox = {-farAway, farAway, farAway, -farAway};

inline bool isEmptyBox(const YRipRect& box) { return box.left > box.right || box.bottom > box.top; }

inline void includePoint(YRipRect& box, float x, float y) { box = YRipRectUnion(box, {x, y, x, y}); }

/// Moves the sides to whole units: left and bottom down, unless they are a hair below one, the others to the nearest.
YRipRect QDFixedRectOutsetToInt(const YRipRect& box);

/// Whether the box comes near one of the rectangles of a region. An empty list stands for the whole plane.
inline bool QDRegionTouchesBox(std::span<const YRipRect> region, const YRipRect& box) {
    constexpr float slack = 5;
    for (const YRipRect& rect : region) {
        const bool apart = rect.left - slack > box.right || rect.right + slack < box.left ||
                           box.top < rect.bottom - slack || rect.top + slack < box.bottom;
        if (!apart) return true;
    }
    return region.empty();
}

/// Places an annotation that does not turn with its page: the matrix scales by `sx` and `sy`, and turns the box about
/// the top left corner of `rect`. `zoom` is 1 unless the annotation keeps its size too. Nullopt for a rotation that
/// is no quarter turn.
std::optional<YRipMatrix> QDPageRotationMatrix(int rotation, const YRipRect& rect, float sx, float sy, float zoom = 1);

}  // namespace nimbrel
