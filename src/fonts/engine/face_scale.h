// From a glyph matrix to the scale of a face.
#pragma once

#include "fonts/engine/face.h"
#include "geometry/matrix.h"

namespace nimbrel {

/// False for a matrix that flattens glyphs to next to nothing in one direction.
bool QDFontMatrixAspectOK(const FloatMatrix& matrix);

/// The device pixels that an em spans along each device axis, at least 1.
FloatPoint QDFontMatrixScaleFactors(const FloatMatrix& matrix);

/// Splits a matrix from em to device pixels, y down, into a scale that gives glyphs with y up.
FaceScale splitGlyphMatrix(const FloatMatrix& matrix);

/// Sets the scale of the glyphs that are loaded next.
inline void QDFontFaceSetTransform(QDFontFaceRec& face, const FaceScale& scale) { face.scale = scale; }

}  // namespace nimbrel
