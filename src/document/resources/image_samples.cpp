#include "document/resources/image_samples.h"

#include "filters/jpx.h"
#include "objects/access.h"
#include "objects/streams/stream_open.h"

namespace nimbrel {

StreamPtr openImageSamples(QabObj image, int32_t components) {
    if (!isJpx(image)) return openStream(image);
    const int32_t bitsPerComponent = getInt(image, atom::BitsPerComponent).value_or(8);
    const auto open = [&](bool convertColour) {
        StreamPtr samples = QUFilterOpenJPXDecode(openJpxData(image), bitsPerComponent,
                                                  {.convertColour = convertColour, .mostColours = components});
        require(samples != nullptr, error::BadObject);
        return samples;
    };
    StreamPtr samples = open(/*convertColour=*/false);
    return QUStmJpxGetNumChannels(samples.get()) < components ? open(/*convertColour=*/true) : std::move(samples);
}

}  // namespace nimbrel
