/*
 * Unpacks the bit fields of a mesh's stream and keeps the vertex colours that come out of it. The
 * reader loads the data when it is constructed, and then one bit position moves forward with each
 * field, so calls have to follow the order of the stream. A stored colour goes by its number, and
 * all of them are converted together when the mesh is drawn.
 */
#include "colour/shadings/mesh_data.h"

#include "colour/packed_samples.h"
#include "geometry/public_types.h"
#include "objects/access.h"
#include "support/call_bounds.h"
#include "support/files/bounded_read.h"
#include "support/limits.h"

namespace nimbrel {

namespace {

/// Where the Decode pairs of the colour values start, after those of x and y.
constexpr size_t firstColorPair = 2;

size_t valuesPerColor(const YRipShading& shading) {
    return shading.functions.empty() ? size_t(QCColorSpaceGetNumComps(shading.colorSpace)) : 1;
}

}  // namespace

MeshColors::MeshColors(const YRipShading& shading) : shading_(shading), components_(valuesPerColor(shading)) {}

uint32_t MeshColors::add(const QCColorValue& color) {
    takeMemory(int64_t(components_ * sizeof(uint16_t)));
    for (size_t index = 0; index < components_; ++index) values_.push_back(color[index]);
    // With three components the second colour brings values_ to 6 entries, and 6 / 3 - 1 gives it
    // number 1.
    return uint32_t(values_.size() / components_ - 1);
}

const std::vector<TargetColor>& MeshColors::converted(const ShadingColors& colors) {
    return converted_.get(colors, [&] {
        std::vector<TargetColor> result;
        result.reserve(values_.size() / components_);
        QCColorValue color;
        for (size_t first = 0; first < values_.size(); first += components_) {
            for (size_t index = 0; index < components_; ++index) color[index] = values_[first + index];
            result.push_back(shading_.functions.empty() ? colors.convert(color) : TargetColor{color[0]});
        }
        return result;
    });
}

TriangleColoring MeshColors::coloring(const ShadingColors& colors) {
    if (shading_.functions.empty()) return {colors.tolerance()};
    const ColorRamp& ramp = ramp_.get(colors, [&] {
        // The ramp spans the parameter's Decode pair, because readColor leaves the parameter as a
        // fraction of that range.
        const float* ends = &shading_.decode[2 * firstColorPair];
        return ColorRamp(colors, ends[0], ends[1], bandCount);
    });
    return {fullComponent / int32_t(bandCount), &ramp};
}

MeshReader::MeshReader(const YRipShading& shading) : shading_(shading), valuesPerColor_(valuesPerColor(shading)) {
    for (const int32_t bits : {shading.bitsPerCoordinate, shading.bitsPerComponent, shading.bitsPerFlag})
        require(bits >= 0 && bits <= 32, error::BadShading);
    // Later reads index decode without a check: x and y take 4 numbers and three components 6
    // more, so 10 are needed.
    require(shading.bitsPerCoordinate > 0 && shading.decode.size() >= 4 + 2 * valuesPerColor_, error::BadShading);
    data_ = readWithin(*openStream(shading.dict), limit::colourDataBytes);
}

uint64_t MeshReader::bitsFor(size_t points, size_t colors) const {
    // With 8 bits a flag, 16 a coordinate, 8 a component and three components, 12 points and 4
    // colours take 8 + 384 + 96 = 488 bits.
    return size_t(shading_.bitsPerFlag) + points * 2 * size_t(shading_.bitsPerCoordinate) +
           colors * valuesPerColor_ * size_t(shading_.bitsPerComponent);
}

uint32_t MeshReader::YRipShadingReadBits(int32_t bits) {
    return readBitField(data_, std::exchange(position_, position_ + uint64_t(bits)), bits);
}

double MeshReader::YRipShadingDecodeValue(int32_t bits, size_t pair) {
    const double raw = YRipShadingReadBits(bits);
    const double min = shading_.decode[2 * pair];
    const double max = shading_.decode[2 * pair + 1];
    const uint32_t largest = QDFunctionSampleMax(bits);
    // For a pair of -100 and 155 and a largest sample of 255, raw 100 gives -100 + 100 * 255 / 255
    // = 0. A largest sample of 0 would divide by zero, so it gives min.
    return largest == 0 ? min : min + raw * (max - min) / largest;
}

FloatPoint MeshReader::readPoint() {
    constexpr int64_t bytesOfVertex = 40;
    checkTime();
    takeMemory(bytesOfVertex);
    const double x = YRipShadingDecodeValue(shading_.bitsPerCoordinate, 0);
    return {x, YRipShadingDecodeValue(shading_.bitsPerCoordinate, 1)};
}

QCColorValue MeshReader::readColor() {
    QCColorValue color;
    if (!shading_.functions.empty()) {
        const uint32_t raw = YRipShadingReadBits(shading_.bitsPerComponent);
        const uint32_t largest = QDFunctionSampleMax(shading_.bitsPerComponent);
        // The product is taken in 64 bits, as raw alone can fill 32.
        color[0] = largest == 0 ? 0 : uint16_t(uint64_t{raw} * fullComponent / largest);
        return color;
    }
    for (size_t index = 0; index < valuesPerColor_; ++index)
        color[index] = encodeComponent(*shading_.colorSpace, int32_t(index),
                                       YRipShadingDecodeValue(shading_.bitsPerComponent, firstColorPair + index));
    return color;
}

}  // namespace nimbrel
