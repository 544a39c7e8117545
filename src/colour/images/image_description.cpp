/*
 * Turns the dictionary of an image, or the attributes of an inline one, into an ImageDescription.
 * The steps build on each other: the declared depth gives the layout, the layout helps to choose
 * the colour space, and the colour space gives the number of channels. Masks come last, as a
 * colour key is scaled by the declared depth. What cannot be drawn raises through `require` on the
 * way.
 */
#include "colour/images/image_description.h"

#include "objects/streams/stream_open.h"

namespace nimbrel {
namespace {

constexpr size_t maxMatteValues = 16;

/// The numbers at the start of an array, up to the first element that is none.
std::vector<QUFixed> leadingNumbers(QabObj array, size_t capacity) {
    std::vector<QUFixed> numbers;
    while (numbers.size() < capacity && isNumber(at(array, numbers.size())))
        numbers.push_back(*asFixed(at(array, numbers.size())));
    return numbers;
}

SampleLayout makeLayout(int32_t width, int32_t height, int32_t bpc) {
    require(bpc == 1 || bpc == 2 || bpc == 4 || bpc == 8 || bpc == 16);
    // Samples of 16 bits are described as 8-bit ones with `wide16` set, so code that looks at
    // `bpc` meets at most 8.
    return {.width = width, .height = height, .bpc = std::min(bpc, 8), .wide16 = bpc == 16};
}

SampleLayout readLayout(QabObj stream, int32_t bpc) {
    return makeLayout(QabIntegerValue(get(stream, atom::Width)), QabIntegerValue(get(stream, atom::Height)), bpc);
}

int32_t declaredDepth(const ImageDescription& image) {
    const QabObj entry = get(image.stream, atom::BitsPerComponent);
    if (image.imageMask) {
        // A stencil may leave out its depth, but any depth other than 1 raises.
        require(isNull(entry) || QabIntegerValue(entry) == 1);
        return 1;
    }
    if (image.jpx) return isInteger(entry) ? *asInt(entry) : 8;
    return QabIntegerValue(entry);
}

/// Some writers keep the profile of an image that they have converted. The length of its data then shows that N was
/// right after all.
const QCColorSpaceRec* spaceThatFitsData(QCColorContext* context, const QCColorSpaceRec* space,
                                         const ImageDescription& image) {
    if (space->iccDeclaredComponents == space->iccComponents || image.jpx) return space;
    const QCColorSpaceRec* declared = deviceSpaceWithComponents(context, space->iccDeclaredComponents);
    if (!declared) return space;

    const bool profileIsWider = space->iccComponents > space->iccDeclaredComponents;
    SampleLayout layout = image.layout;
    layout.channels = std::max(space->iccComponents, space->iccDeclaredComponents);
    // Asks for all rows but the last, which may be cut short, at the larger component count. For
    // 100 x 50 samples of 8 bits, with 3 components in the profile and 4 declared, that is 400 *
    // 49 = 19600 bytes.
    const uint64_t needed = layout.storedRowBytes() * uint64_t(std::max(layout.height - 1, 1));
    const bool dataAreWide = openStream(image.stream)->skip(needed) == needed;
    // Long data speak for the larger count, short data for the smaller. In the example, 20000
    // bytes are enough while the profile is the narrower, so the declared space is taken; 15000
    // bytes are too few, and the profile stays.
    return dataAreWide == profileIsWider ? space : declared;
}

const QCColorSpaceRec* readColorSpace(QCColorContext* context, const ImageDescription& image) {
    if (const QabObj space = get(image.stream, atom::ColorSpace); !isNull(space))
        return spaceThatFitsData(context, QCColorSpaceFromObj(context, space), image);
    if (image.jpx) return nullptr;

    const QabObj filter = get(image.stream, atom::Filter);
    // Without a ColorSpace, only 1-bit fax or JBIG2 data are accepted, and they are read as gray.
    require(image.declaredBpc == 1 && (isName(filter, atom::CCITTFaxDecode) || isName(filter, atom::JBIG2Decode)));
    return QCColorContextGetGraySpace(context);
}

MaskDescription readMaskStream(QabObj stream, int32_t bpc) {
    MaskDescription mask{stream, readLayout(stream, bpc), getBool(stream, atom::Interpolate).value_or(false)};
    // Numbers that are missing from Decode keep their defaults, 0 and 1.
    std::ranges::copy(leadingNumbers(get(stream, atom::Decode), mask.decode.size()), mask.decode.begin());
    if (bpc != 1) mask.matte = leadingNumbers(get(stream, "Matte"_atom), maxMatteValues);
    return mask;
}

std::vector<int32_t> readColorKey(QabObj array, const ImageDescription& image) {
    // Has the full length whatever the array holds, with 0 for missing bounds, so that
    // matchColorKey can index each component without a check.
    std::vector<int32_t> ranges(2 * maxColorComponents);
    for (size_t index = 0; index < std::min(ranges.size(), lengthOf(array)); ++index)
        ranges[index] = QabIntegerValue(at(array, index)) >> (image.declaredBpc == 16 ? 8 : 0);
    return ranges;
}

void readMasks(ImageDescription& image) {
    // An SMask wins over a Mask, which is then not looked at.
    if (const std::optional<QabObj> softMask = getStream(image.stream, atom::SMask)) {
        image.mask = readMaskStream(*softMask, QabIntegerValue(get(*softMask, atom::BitsPerComponent)));
        image.softMask = image.maskIsSMask = true;
        return;
    }

    const QabObj mask = get(image.stream, "Mask"_atom);
    require(isNull(mask) || !image.imageMask);
    if (isArray(mask)) image.colorKeyRanges = readColorKey(mask, image);
    if (!isStream(mask)) return;

    const int32_t bpc = getInt(mask, atom::BitsPerComponent).value_or(1);
    // A Mask stream with more than one bit is treated as soft, though it is no SMask.
    image.softMask = bpc != 1;
    image.mask = readMaskStream(mask, bpc);
    // A bilevel picture in the place of a stencil is meant like any gray mask: white shows the image.
    if (!image.softMask && getBool(mask, atom::ImageMask) != true) std::ranges::reverse(image.mask->decode);
}

}  // namespace

ImageDescription YRipImageParseDict(QCColorContext* context, QabObj stream) {
    ImageDescription image{.stream = stream};
    image.jpx = isJpx(stream);
    image.imageMask = getBool(stream, atom::ImageMask).value_or(false);
    image.interpolate = getBool(stream, atom::Interpolate).value_or(false);
    image.declaredBpc = declaredDepth(image);
    // The colours of JPEG 2000 data are laid out at 8 bits, whatever depth is declared.
    image.layout = readLayout(stream, image.jpx && !image.imageMask ? 8 : image.declaredBpc);

    if (!image.imageMask) image.colorSpace = readColorSpace(context, image);
    // srcComps() asks the colour space, so this has to follow readColorSpace.
    image.layout.channels = image.srcComps();
    if (image.imageMask || image.colorSpace)
        image.decode = leadingNumbers(get(stream, atom::Decode), 2 * maxColorComponents);

    if (image.jpx) image.sMaskInData = getInt(stream, "SMaskInData"_atom).value_or(0);
    // With a nonzero SMaskInData, SMask, Mask and colour key are all ignored.
    if (image.sMaskInData == 0) readMasks(image);
    return image;
}

ImageDescription describeInlineImage(QCColorContext* context, const QDImageAttrs& attrs) {
    ImageDescription image;
    image.imageMask = attrs.imageMask;
    image.interpolate = attrs.interpolate;
    image.declaredBpc = image.imageMask ? 1 : attrs.bitsPerComponent;
    image.layout = makeLayout(attrs.width, attrs.height, image.declaredBpc);
    if (!image.imageMask) image.colorSpace = QCColorSpaceFromObj(context, attrs.colorSpace);
    image.layout.channels = image.srcComps();
    if (attrs.hasDecode) image.decode.assign(std::begin(attrs.decode), std::end(attrs.decode));
    return image;
}

}  // namespace nimbrel
