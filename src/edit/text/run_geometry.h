// Where the glyphs of a run are.
#pragma once

#include <vector>

#include "edit/text/text_part.h"

namespace nimbrel {

/// Whether the space behind a character counts as part of it.
enum class Spacing { Without, With };

/// Works in text space for a font of size 1 until it places something. Lines run rightwards or, in vertical writing,
/// downwards.
class RunGeometry {
public:
    explicit RunGeometry(const QDETextItemRec& run) : RunGeometry(run, codesOf(run)) {}
    /// For many runs in one font.
    RunGeometry(const QDETextItemRec& run, const FontCodes& codes);

    /// How far a part of the string moves the text on.
    FloatPoint advance(ByteView codes, Spacing spacing = Spacing::With) const;
    /// The same behind each glyph.
    std::vector<FloatPoint> advances(ByteView codes) const;

    /// Size and scaling, without the rise.
    Affine sizing() const { return {size_ * scale_, 0, 0, size_, 0, 0}; }

    /// The text matrix, moved to where the byte at `offset` starts.
    Affine matrixAt(size_t offset) const;
    /// Maps a glyph there of size 1 into the space of the text.
    Affine glyphMatrixAt(size_t offset) const;

    /// The corners of a part: top left, top right, bottom left, bottom right.
    std::array<FloatPoint, 4> cornersOf(const TextPart& part, Spacing spacing) const;

private:
    template <class Visitor>
    void forEachGlyph(ByteView codes, Visitor visit) const;
    FloatPoint along(double distance) const {
        return font_.isVertical() ? FloatPoint{0, distance} : FloatPoint{distance, 0};
    }

    const QDETextItemRec& run_;
    const FontCodes font_;
    double size_, scale_, rise_;
    /// Divided by the size.
    double charSpacing_ = 0, wordSpacing_ = 0;
};

QUFixedMatrix toFixed(const Affine& matrix);
QUFixedPoint toFixed(FloatPoint point);

}  // namespace nimbrel
