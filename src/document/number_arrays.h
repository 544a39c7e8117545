// Matrices and rectangles as arrays of numbers. An element that is missing or no number reads as 0.
#pragma once

#include <nimbrel/geometry.h>

#include <optional>

#include "geometry/matrix.h"

namespace nimbrel {

/// The identity for anything but an array.
void QDArrayToFixedMatrix(QabObj array, QUFixedMatrix* matrix);
void QDArrayToRealMatrix(QabObj array, QURealMatrix* matrix);

/// Orders the sides. Anything but an array leaves the rectangle as it is.
void QDArrayToFixedRect(QabObj array, QUFixedRect* rect);

/// The identity for anything but an array.
FloatMatrix readMatrix(QabObj array);
/// With its sides ordered; nullopt for anything but an array.
std::optional<YRipRect> readRect(QabObj array);

/// [left bottom right top], with the sides ordered.
QabObj QDFixedRectToArray(QabDoc doc, const QUFixedRect* rect);

}  // namespace nimbrel
