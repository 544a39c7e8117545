/*
 * Opens the data of an image as rows of plain samples and stores changed rows in their place.
 * Opening settles the size, the bits and the number of components, from the dictionary or from
 * JPEG and JPEG 2000 data themselves, and may change the colour space of the image to fit. Storing
 * relies on that same description and writes it back with the rows, so the samples passed to it
 * have to come from opening the same image. Opacity inside JPEG 2000 data has to be taken out
 * before storing, which removes the entry that announces it.
 */
#include "edit/images/samples.h"

#include <bit>

#include "filters/dct.h"
#include "filters/jpx.h"
#include "objects/copy.h"
#include "objects/streams/stream_open.h"

namespace nimbrel {
namespace {

bool isStencil(QDEImageRec& image) { return attributesOf(image).flags & QDEImageIsMask; }

int32_t componentsOf(const QDEColorSpaceRec* space) { return space ? componentCount(space->object) : 0; }

/// For data that say themselves how many components they have.
void takeComponents(QDEImageRec& image, ImageSamples& samples, int32_t components) {
    // A space with the right number of components is kept, even if the data were written with
    // another in mind. Otherwise a device space is chosen by the number alone, and a number
    // without such a space is an error.
    samples.components = components;
    if (components == componentsOf(image.colorSpace.get())) return;
    image.colorSpace = deviceSpaceWith(components);
    require(image.colorSpace != nullptr, error::UnknownColorSpace);
}

ImageSamples openJpx(QDEImageRec& image) {
    const QabObj stream = image.xobject->object;
    const bool isMask = isStencil(image);
    const auto open = [&](bool convertColour) {
        const StreamPtr encoded = openJpxData(stream);
        const bool isIndexed = image.colorSpace && image.colorSpace->family == atom::Indexed;
        auto decoder =
            QUJpxDecoderOpen(*encoded, {.bilevel = isMask, .indexed = isIndexed, .convertColour = convertColour});
        require(decoder != nullptr);
        return decoder;
    };
    // Without a described space the decoder converts the colours at once. With one, the channels
    // are first taken as they are, and the data are opened again with conversion only if their
    // number does not fit.
    auto decoder = open(!isMask && !image.colorSpace);
    // The data may bring along a palette or an opacity that the dictionary does not count.
    if (!isMask && image.colorSpace && int32_t(decoder->numChannels()) != componentsOf(image.colorSpace.get()))
        decoder = open(/*convertColour=*/true);

    // A stencil is delivered with 1 bit and keeps the single component that is the default;
    // anything else comes with 8 bits.
    ImageSamples samples{
        .width = int32_t(decoder->width()), .height = int32_t(decoder->height()), .bits = isMask ? 1 : 8};
    if (!isMask) takeComponents(image, samples, int32_t(decoder->numChannels()));
    samples.rows = std::move(decoder);
    return samples;
}

}  // namespace

// Rows are filled up to a whole byte: 10 pixels of one component at 1 bit take (10 + 7) / 8 = 2
// bytes.
size_t ImageSamples::rowSize() const { return (checkedSize(width, components, bits) + 7) / 8; }

ImageSamples openSamples(QDEImageRec& image) {
    const QDEImageAttrs attrs = attributesOf(image);
    const bool isMask = attrs.flags & QDEImageIsMask;
    const QabObj stream = image.xobject ? image.xobject->object : nullObj;
    if (isJpx(stream)) return openJpx(image);

    ImageSamples samples{.width = attrs.width, .height = attrs.height, .bits = attrs.bitsPerComponent};
    if (!isMask) samples.components = componentsOf(spaceOf(image));
    require(samples.components > 0, error::UnknownColorSpace);
    // This leaves 1, 2, 4, 8 and 16 bits, which the writing of single samples relies on; 0 is
    // refused as well.
    require(samples.bits <= 16 && std::has_single_bit(uint32_t(samples.bits)), error::BadColorSpaceValue);
    if (!image.xobject) {
        samples.rows = std::make_unique<MemoryStream>(image.data);
        return samples;
    }
    JpegFrame frame;
    samples.rows = QUStmOpenStreamDecoded(stream, ExternalData::Honour, {.refuseBlanks = true, .jpegFrame = &frame});
    require(samples.rows != nullptr);
    // The decoded rows follow the frame of the JPEG data, so its size wins over the dictionary, or
    // the rows would be cut at the wrong places.
    if (frame.components > 0 && !isMask) {
        samples.width = frame.width;
        samples.height = frame.height;
        samples.bits = 8;
        takeComponents(image, samples, frame.components);
    }
    return samples;
}

QabObj opacityInData(const QDEImageRec& image) {
    constexpr int32_t opacityIsInData = 1;
    const QabObj stream = image.dictionary();
    if (getInt(stream, "SMaskInData"_atom) != opacityIsInData) return nullObj;
    const auto open = [&](bool convertColour) {
        const StreamPtr encoded = openJpxData(stream);
        auto decoder = QUJpxDecoderOpen(*encoded, {.alpha = true, .convertColour = convertColour});
        require(decoder != nullptr);
        return decoder;
    };
    const auto described = uint32_t(componentsOf(image.colorSpace.get()));
    // Opacity needs a channel beyond the described colours. With three described, an index and its
    // opacity make only two channels, so the data are opened again with the palette applied.
    auto decoder = open(/*convertColour=*/described == 0);
    // The data may bring along a palette for the colours that are described.
    if (described > 0 && decoder->numChannels() <= described) decoder = open(/*convertColour=*/true);

    // It follows the colours.
    const uint32_t channels = decoder->numChannels(), colours = described > 0 ? described : channels <= 2 ? 1 : 3;
    // Without a described space, up to two channels count as one colour and more as three. Four
    // channels then have opacity at 3, 7, 11 and so on; three have none.
    if (colours >= channels) return nullObj;
    const Bytes pixels = decoder->readAll(checkedSize(decoder->width(), decoder->height(), channels));
    Bytes opacity;
    for (size_t i = colours; i < pixels.size(); i += channels) opacity.push_back(pixels[i]);
    const QabDoc doc = QabObjGetDoc(stream);
    return makeStream(doc, opacity,
                      makeDict(doc, {{atom::Type, makeName(atom::XObject)},
                                     {atom::Subtype, makeName(atom::Image)},
                                     {atom::Width, makeInt(int32_t(decoder->width()))},
                                     {atom::Height, makeInt(int32_t(decoder->height()))},
                                     {atom::ColorSpace, makeName(atom::DeviceGray)},
                                     {atom::BitsPerComponent, makeInt(8)},
                                     {atom::Filter, makeName(atom::FlateDecode)}}));
}

void storeSamples(QDEImageRec& image, const ImageSamples& samples, Stream& rows) {
    if (!image.xobject) {
        // Inline data are stored without a filter, so both the short and the long names of the
        // filter entries have to go.
        image.setInlineData(rows.readAll(image.data.size()));
        for (const QUAtom key : {atom::F, atom::Filter, atom::DP, atom::DecodeParms})
            if (isDict(image.inlineDict)) QabDictRemove(image.inlineDict, key);
        image.filters.clear();
        return;
    }
    const QabObj stream = image.xobject->object;
    QabStreamReplaceData(stream, &rows, 0, makeName(atom::FlateDecode), nullObj, /*encode=*/true, -1);
    // Alternates hold the picture as it was, and the others describe data that have gone.
    for (const QUAtom key : {QUAtom(atom::DecodeParms), "Alternates"_atom, "SMaskInData"_atom, QUAtom(atom::F)})
        QabDictRemove(stream, key);
    QabDictPut(stream, atom::Width, makeInt(samples.width));
    QabDictPut(stream, atom::Height, makeInt(samples.height));
    QabDictPut(stream, atom::BitsPerComponent, makeInt(samples.bits));
    if (isStencil(image)) return;
    const QabObj space = image.colorSpace->object;
    // The space is written only when it differs from the stored one, as after a palette has grown
    // or a device space was chosen.
    if (ObjKey(space) != ObjKey(get(stream, atom::ColorSpace)))
        QabDictPut(stream, atom::ColorSpace, storableIn(QabObjGetDoc(stream), space));
}

}  // namespace nimbrel
