// Writing inline images.
#include "edit/write/element_writer.h"
#include "filters/dct.h"
#include "objects/document.h"

namespace nimbrel {
namespace {

/// How many components JPEG data have for a colour space; 0 for one that they cannot be in.
int32_t jpegComponents(const QDEColorSpaceRec* space) {
    switch (space ? space->family : 0) {
        case atom::DeviceGray: return 1;
        case atom::DeviceRGB: return 3;
        case atom::DeviceCMYK: return 4;
        default: return 0;
    }
}

bool wasJpeg(const QDEImageRec& image) {
    const QabObj filter = get(image.inlineDict, atom::F, atom::Filter);
    return isName(filter, atom::DCT) || isName(filter, atom::DCTDecode);
}

Bytes encodeJpeg(ByteView samples, const QDEImageAttrs& attributes, int32_t components) {
    Bytes encoded;
    QUJpegEncoder encoder({.width = attributes.width,
                           .height = attributes.height,
                           .components = components,
                           .quality = jpegQualityNamed("Low")},
                          [&](ByteView piece) { encoded.insert(encoded.end(), piece.begin(), piece.end()); });
    const size_t rowSize = size_t(attributes.width) * components;
    for (int32_t row = 0; row < attributes.height; ++row) encoder.writeLine(samples.data() + row * rowSize);
    encoder.finish();
    return encoded;
}

/// The decode array of an image: all of it, if it was read from a page.
std::vector<float> decodeValues(const QDEImageRec& image, const QDEImageAttrs& attributes, size_t count) {
    if (const auto values = asNumbers(get(image.inlineDict, atom::D, atom::Decode))) return *values;
    std::vector<float> values;
    for (const QUFixed value : std::span(attributes.decode).first(std::min(count, std::size(attributes.decode))))
        values.push_back(QUFixedToFloat(value));
    return values;
}

/// The data of an image as JPEG. Nothing where that cannot hold them, or saves too little.
std::optional<Bytes> asJpeg(const QDEImageRec& image, const QDEImageAttrs& attributes, int32_t components) {
    if (components == 0 || attributes.bitsPerComponent != 8) return std::nullopt;
    // Samples take much room in a content stream, where nothing but the stream's own filter compresses them.
    constexpr size_t mostPerComponent = 4096;
    const bool areAllThere = image.data.size() >= checkedSize(attributes.width, attributes.height, components);
    const bool areMany = image.data.size() > components * mostPerComponent;
    if (!areAllThere || !(areMany || wasJpeg(image))) return std::nullopt;
    return encodeJpeg(image.data, attributes, components);
}

}  // namespace

void ElementWriter::writeInlineImage(QDEImageRec& image) {
    const QDEImageAttrs attributes = attributesOf(image);
    const bool isStencil = attributes.flags & QDEImageIsMask;
    const QDEColorSpaceRec* space = isStencil ? nullptr : spaceOf(image);
    const int32_t components = jpegComponents(space);

    out_.op("BI");
    const auto number = [&](const char* key, int64_t value) { out_.raw(key).integer(value); };
    number("/W ", attributes.width);
    number("/H ", attributes.height);
    number("/BPC ", attributes.bitsPerComponent);
    if (attributes.flags & QDEImageInterpolate) out_.raw("/I true ");
    if (isStencil) out_.raw("/IM true ");
    if (components != 0)
        out_.raw(components == 1 ? "/CS /G " : components == 3 ? "/CS /RGB " : "/CS /CMYK ");
    else if (space)
        out_.raw("/CS ").name(resources_.nameOf(atom::ColorSpace, "CS", space->object));
    if (attributes.flags & QDEImageHasDecode) {
        out_.raw("/D [");
        for (const float value : decodeValues(image, attributes, space ? 2 * componentCount(space->object) : 2))
            out_.number(value);
        out_.raw("] ");
    }

    const std::optional<Bytes> jpeg = asJpeg(image, attributes, components);
    const Bytes& data = jpeg ? *jpeg : image.data;
    if (jpeg) out_.raw("/F /DCT ");
    if (QabDocGetVersion(target_).major >= 2) number("/L ", data.size());
    out_.raw("\nID ").raw(asText(data)).raw("\nEI\n");
}

}  // namespace nimbrel
