/*
 * Chooses how the samples of an image become bytes for the device. YRipImageSetupColor tells
 * stencils, Indexed images, images for a device with its own palette and the remaining ones apart,
 * and returns for each an unpacker, a row converter and the number of bytes per pixel. The choices
 * must agree with one another: what the unpacker gives for a pixel is what the converter takes,
 * and a palette is applied in only one of the two.
 */
#include "colour/images/image_colour.h"

#include <numeric>

#include "support/checked.h"

namespace nimbrel {
namespace {

constexpr int32_t maxDeviceComponents = 4;
constexpr double fixedUnit = QUFixedOne;

void invertBytes(const uint8_t* __restrict in, uint8_t* __restrict out, size_t pixels) {
    for (size_t pixel = 0; pixel < pixels; ++pixel) out[pixel] = uint8_t(~in[pixel]);
}

std::vector<DecodeRange> decodeRanges(const ImageDescription& image) {
    std::vector<DecodeRange> ranges = QCColorSpaceGetDefaultDecode(image.colorSpace);
    // Decode replaces the defaults value by value, so a short array leaves the remaining defaults
    // and a long one is cut off. Index 3 is the maximum of component 1.
    for (size_t index = 0; index < std::min(image.decode.size(), 2 * ranges.size()); ++index) {
        DecodeRange& range = ranges[index / 2];
        (index % 2 ? range.max : range.min) =
            saturate(componentScale(*image.colorSpace, int32_t(index / 2), image.decode[index] / fixedUnit));
    }
    return ranges;
}

/// The device bytes for each value that a sample of an Indexed image can have.
Bytes indexedPalette(const ImageDescription& image, const QCColorTransform& transform, size_t components) {
    const double maxSample = image.layout.maxSample();
    // ISO 32000-1, 7.4.9: JPEG 2000 data know nothing of a decode array.
    const bool isDecoded = image.decode.size() >= 2 && !image.jpx;
    const double low = isDecoded ? image.decode[0] / fixedUnit : 0;
    const double high = isDecoded ? image.decode[1] / fixedUnit : maxSample;

    Bytes palette;
    QCColorValue color;
    std::optional<uint16_t> converted;
    for (uint32_t value = 0; value <= image.layout.maxSample(); ++value) {
        // With 4 bits and a Decode of 15 to 0, value 3 becomes 15 + 3 * (0 - 15) / 15 = 12.
        // Without Decode a value is its own index.
        const uint16_t index = encodeComponent(*image.colorSpace, 0, low + value * (high - low) / maxSample);
        // Neighbouring values may lead to the same index, and then the last colour is used again.
        // The optional starts empty, so the first value is converted in any case.
        if (std::exchange(converted, index) != index) color = QCColorTransformApply(&transform, {index});
        for (size_t component = 0; component < components; ++component) palette.push_back(color.byte(component));
    }
    return palette;
}

/// The 256 steps from the first of two colours to the second.
Bytes blendsOf(const Bytes& pair, size_t components) {
    Bytes table;
    // From 0 to 200, a share of 51 gives 200 * 51 / 255 = 40. Shares 0 and 255 give exactly the
    // two colours.
    for (int32_t share = 0; share < 256; ++share) {
        for (size_t component = 0; component < components; ++component) {
            const int32_t from = pair[component];
            table.push_back(uint8_t(from + (pair[components + component] - from) * share / 255));
        }
    }
    return table;
}

/// An image in the device's own family is taken as it is, whatever default space is set.
QCColorTransform transformFor(const QCColorSpaceRec* space, const ImageTarget& target) {
    // Only copyOfTransform is given the colour context, so returning before it leaves the context
    // out.
    if (isDeviceFamily(space->type) && space->type == target.colorSpace->type) return {space, target.colorSpace, space};
    return copyOfTransform(target.colorContext, space, target.colorSpace);
}

ImageColors stencilColors(const ImageDescription& image, const GridAxis& columns) {
    // The output is coverage, 255 for full paint. Where 0 paints, the samples have to be inverted;
    // a Decode that starts with another value lets them through as they are.
    const bool zeroPaints = image.decode.empty() || image.decode[0] == 0;
    return {{image.layout, columns, 1}, zeroPaints ? invertBytes : makeCopyConverter(1), 1};
}

ImageColors indexedColors(const ImageDescription& image, const QCColorTransform& transform, const GridAxis& columns) {
    const int32_t components = QCColorSpaceGetNumComps(transform.dest);
    Bytes palette = indexedPalette(image, transform, size_t(components));
    // Two colours can be averaged as bits.
    if (image.layout.bpc == 1)
        return {{image.layout, columns, 1},
                makeTableConverter(blendsOf(palette, size_t(components)), components),
                components};
    // With more than two colours a mean of indices would mean nothing, so the unpacker itself
    // looks up the palette and gives colours.
    return {{image.layout, columns, components, std::move(palette)}, makeCopyConverter(components), components};
}

/// Leaves the samples as they are, for a device that maps them through a palette itself.
ImageColors YRipImageDevicePalette(const ImageDescription& image, const ImageTarget& target,
                                   const RowConverter& convert, const GridAxis& columns) {
    constexpr int32_t rgb = 3;
    // A palette that maps each value to itself makes the unpacker give the plain sample values.
    Bytes values(image.layout.maxSample() + 1);
    std::iota(values.begin(), values.end(), 0);

    Bytes widened;
    // The converter takes samples spread over the whole byte: 2-bit values become 0, 85, 170 and
    // 255.
    for (const uint8_t value : values) widened.push_back(uint8_t(value * 255u / image.layout.maxSample()));
    Bytes palette(rgb * values.size());
    convert(widened.data(), palette.data(), widened.size());
    // The transfer goes into the palette, as the result returned here carries no transfer tables
    // of its own.
    if (target.transfer) applyTransfer(*target.transfer, rgb, palette);
    return {{image.layout, columns, 1, std::move(values)}, makeCopyConverter(1), 1, std::move(palette)};
}

}  // namespace

ImageColors YRipImageSetupColor(const ImageDescription& image, const ImageTarget& target, const GridAxis& columns) {
    // Stencils leave before the device's colour space is looked at, since they hold coverage and
    // no colours. They get no transfer either.
    if (image.imageMask) return stencilColors(image, columns);

    const int32_t outComps = QCColorSpaceGetNumComps(target.colorSpace);
    require(outComps >= 1 && outComps <= maxDeviceComponents);
    const QCColorTransform transform = transformFor(image.colorSpace, target);
    // outComps sets the size of a pixel in the output, while the converters write as many
    // components as the transform's destination has, so the two must be equal.
    require(QCColorSpaceGetNumComps(transform.dest) == outComps);

    const bool isIndexed = QCColorSpaceIsIndexed(image.colorSpace);
    ImageColors colors = isIndexed ? indexedColors(image, transform, columns)
                                   : ImageColors{{image.layout, columns, image.srcComps()},
                                                 makeRowConverter(transform, decodeRanges(image)),
                                                 outComps};
    // The palette holds red, green and blue, so the device must have three components, and only
    // one sample per pixel can serve as its index. The converter chosen above is used once, to
    // fill the palette.
    if (target.takesPalette && !isIndexed && !image.jpx && image.srcComps() == 1 && outComps == 3)
        return YRipImageDevicePalette(image, target, colors.convert, columns);
    if (target.transfer) colors.transfer = *target.transfer;
    return colors;
}

}  // namespace nimbrel
