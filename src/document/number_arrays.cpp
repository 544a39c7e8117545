#include "document/number_arrays.h"

#include "geometry/public_types.h"
#include "objects/access.h"
#include "support/error.h"

namespace nimbrel {
namespace {

QUFixed fixedAt(QabObj array, size_t index) { return asFixed(at(array, index)).value_or(0); }
float realAt(QabObj array, size_t index) { return asNumber(at(array, index)).value_or(0); }

template <class Rect>
Rect withOrderedSides(Rect rect) {
    if (rect.left > rect.right) std::swap(rect.left, rect.right);
    if (rect.bottom > rect.top) std::swap(rect.bottom, rect.top);
    return rect;
}

template <class Rect, class Read>
void readSides(QabObj array, Rect* rect, Read number) {
    if (!isArray(array)) return;
    *rect = withOrderedSides(
        Rect{.left = number(array, 0), .top = number(array, 3), .right = number(array, 2), .bottom = number(array, 1)});
}

template <class Matrix, class Read>
Matrix readEntries(QabObj array, Read number) {
    return {number(array, 0), number(array, 1), number(array, 2), number(array, 3), number(array, 4), number(array, 5)};
}

}  // namespace

void QDArrayToFixedMatrix(QabObj array, QUFixedMatrix* matrix) {
    *matrix = isArray(array) ? readEntries<QUFixedMatrix>(array, fixedAt) : fixedIdentity;
}

void QDArrayToRealMatrix(QabObj array, QURealMatrix* matrix) {
    *matrix = isArray(array) ? readEntries<QURealMatrix>(array, realAt) : realIdentity;
}

void QDArrayToFixedRect(QabObj array, QUFixedRect* rect) { readSides(array, rect, fixedAt); }

FloatMatrix readMatrix(QabObj array) {
    return isArray(array) ? readEntries<FloatMatrix>(array, realAt) : FloatMatrix();
}

std::optional<YRipRect> readRect(QabObj array) {
    if (!isArray(array)) return std::nullopt;
    YRipRect rect;
    readSides(array, &rect, realAt);
    return rect;
}

QabObj QDFixedRectToArray(QabDoc doc, const QUFixedRect* rect) {
    const auto [left, top, right, bottom] = withOrderedSides(*rect);
    return makeArray(doc, {makeFixed(left), makeFixed(bottom), makeFixed(right), makeFixed(top)});
}

}  // namespace nimbrel
