/*
 * Opens the samples of an image and names the device space of JPEG 2000 data, which can describe
 * its own colours. Other data goes through the plain stream route and gets a null space.
 */
#include "document/resources/image_samples.h"

#include "document/resources/color_components.h"
#include "filters/jpx.h"
#include "objects/access.h"
#include "objects/streams/stream_open.h"

namespace nimbrel {

StreamPtr openImageSamples(QabObj image, int32_t components) {
    if (!isJpx(image)) return openStream(image);
    const bool isMask = QabObjIsTrueValue(get(image, atom::ImageMask));
    const int32_t bitsPerComponent = isMask ? 1 : getInt(image, atom::BitsPerComponent).value_or(8);
    const auto open = [&](bool convertColour) {
        StreamPtr samples = QUFilterOpenJPXDecode(openJpxData(image), bitsPerComponent,
                                                  {.convertColour = convertColour, .mostColours = components});
        require(samples != nullptr, error::BadObject);
        return samples;
    };
    // A mask needs no colour space, so it counts as described even without one.
    const bool isDescribed = isMask || has(image, atom::ColorSpace);
    StreamPtr samples = open(!isDescribed);
    // Too few channels, such as 1 where the image's space has 3, mean that the first choice of
    // convertColour did not suit the data, so it is opened again with the opposite one.
    return QUStmJpxGetNumChannels(samples.get()) < components ? open(isDescribed) : std::move(samples);
}

QabObj colourSpaceInData(QabObj image) {
    if (!isJpx(image)) return nullObj;
    // The smallest resolution tells as much, unless nothing is left of a tiny image.
    constexpr int mostLevels = 32;
    for (const int halvings : {mostLevels, 0})
        if (const auto decoder = QUJpxDecoderOpen(*openJpxData(image), {.convertColour = true, .halvings = halvings}))
            return deviceSpace(int32_t(decoder->numChannels()));
    fail(error::BadObject);
}

}  // namespace nimbrel
