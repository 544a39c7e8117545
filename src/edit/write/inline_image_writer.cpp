// Writing inline images.
#include "edit/write/element_writer.h"
#include "objects/document.h"

namespace nimbrel {
namespace {

/// The decode array of an image: all of it, if it was read from a page.
std::vector<float> decodeValues(const QDEImageRec& image, const QDEImageAttrs& attributes, size_t count) {
    if (const auto values = asNumbers(get(image.inlineDict, atom::D, atom::Decode))) return *values;
    std::vector<float> values;
    for (const QUFixed value : std::span(attributes.decode).first(std::min(count, std::size(attributes.decode))))
        values.push_back(QUFixedToFloat(value));
    return values;
}

/// The name that a colour space has in every inline image; null for one that only the resources can name.
const char* spaceName(const QDEColorSpaceRec& space) {
    switch (space.family) {
        case atom::DeviceGray: return "/G ";
        case atom::DeviceRGB: return "/RGB ";
        case atom::DeviceCMYK: return "/CMYK ";
        default: return nullptr;
    }
}

}  // namespace

void ElementWriter::writeInlineImage(QDEImageRec& image) {
    const QDEImageAttrs attributes = attributesOf(image);
    const bool isStencil = attributes.flags & QDEImageIsMask;
    const QDEColorSpaceRec* space = isStencil ? nullptr : spaceOf(image);

    out_.op("BI");
    const auto number = [&](const char* key, int64_t value) { out_.raw(key).integer(value); };
    number("/W ", attributes.width);
    number("/H ", attributes.height);
    number("/BPC ", attributes.bitsPerComponent);
    if (attributes.flags & QDEImageInterpolate) out_.raw("/I true ");
    if (isStencil) out_.raw("/IM true ");
    if (space) {
        out_.raw("/CS ");
        if (const char* name = spaceName(*space))
            out_.raw(name);
        else
            out_.name(resources_.nameOf(atom::ColorSpace, "CS", space->object));
    }
    if (attributes.flags & QDEImageHasDecode) {
        out_.raw("/D [");
        for (const float value : decodeValues(image, attributes, space ? 2 * componentCount(space->object) : 2))
            out_.number(value);
        out_.raw("] ");
    }

    // Data that nobody has changed stay as they are, and others are left to the filter of the content.
    const bool isEncoded = !image.encodedData.empty();
    if (isEncoded) {
        out_.raw("/F ").value(get(image.inlineDict, atom::F, atom::Filter));
        const QabObj parameters = get(image.inlineDict, atom::DP, atom::DecodeParms);
        if (!isNull(parameters)) out_.raw("/DP ").value(parameters);
    }
    const Bytes& data = isEncoded ? image.encodedData : image.data;
    if (QabDocGetVersion(target_).major >= 2) number("/L ", data.size());
    out_.raw("\nID ").raw(asText(data)).raw("\nEI\n");
}

}  // namespace nimbrel
