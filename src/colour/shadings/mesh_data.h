// The packed vertices of triangle and patch meshes.
#pragma once

#include "colour/shadings/colour_ramp.h"
#include "colour/shadings/shading_canvas.h"
#include "support/bytes.h"

namespace nimbrel {

/// The colours of a mesh, by their numbers. Only the components in use are stored. With functions a vertex has a
/// parameter in place of a colour, which is interpolated as it is: the functions apply to each pixel.
class MeshColors {
public:
    explicit MeshColors(const YRipShading& shading);

    uint32_t add(const QCColorValue& color);

    /// All the colours in the target's space, or the parameters.
    const std::vector<TargetColor>& converted(const ShadingColors& colors);

    /// How triangles with these colours are filled; valid until the next call.
    TriangleColoring coloring(const ShadingColors& colors);

private:
    /// A parameter's range in bands of colour.
    static constexpr size_t bandCount = 4096;

    const YRipShading& shading_;
    size_t components_;
    std::vector<uint16_t> values_;
    KeptColors<std::vector<TargetColor>> converted_;
    KeptColors<ColorRamp> ramp_;
};

/// Reads the fields of a mesh's stream in their order.
class MeshReader {
public:
    /// Raises when the stream cannot be read, a field is wider than 32 bits, or Decode is too short.
    explicit MeshReader(const YRipShading& shading);

    uint64_t bitsLeft() const { return data_.size() * 8 - std::min<uint64_t>(position_, data_.size() * 8); }

    /// The bits that a flag and so many points and colours take.
    uint64_t bitsFor(size_t points, size_t colors) const;

    /// Only the low two bits of a flag count. A lattice has no flags, and gives 0.
    uint32_t readFlag() {
        const uint32_t flag = YRipShadingReadBits(shading_.bitsPerFlag);
        flagsAreValid_ &= flag <= 3;
        return flag & 3;
    }
    FloatPoint readPoint();
    /// With functions, the only component is the place of the parameter between the ends of its Decode pair.
    QCColorValue readColor();
    void skipToByte() { position_ = (position_ + 7) / 8 * 8; }

    bool isAtByte() const { return position_ % 8 == 0; }
    /// Whether every byte has been read, and every flag was a valid one.
    bool isUsedUp() const { return bitsLeft() == 0 && flagsAreValid_; }

private:
    uint32_t YRipShadingReadBits(int32_t bits);

    /// Reads a field and maps it onto pair `pair` of Decode.
    double YRipShadingDecodeValue(int32_t bits, size_t pair);

    const YRipShading& shading_;
    size_t valuesPerColor_;
    Bytes data_;
    uint64_t position_ = 0;
    bool flagsAreValid_ = true;
};

}  // namespace nimbrel
