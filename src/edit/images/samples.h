// The decoded samples of images, to be changed and stored again.
#pragma once

#include "edit/images/image.h"
#include "support/files/stream.h"

namespace nimbrel {

/// Rows of interleaved samples, each of which begins with a whole byte.
struct ImageSamples {
    StreamPtr rows;
    int32_t width = 0;
    int32_t height = 0;
    int32_t components = 1;
    int32_t bits = 8;

    size_t rowSize() const;
    uint32_t highest() const { return (uint32_t{1} << bits) - 1; }
};

/// Data of JPEG and JPEG 2000 know their own size, and the image takes on a colour space that fits them.
ImageSamples openSamples(QDEImageRec& image);

/// A new soft mask with the opacity that JPEG 2000 data may hold, for when these are replaced. Null without any.
QabObj opacityInData(const QDEImageRec& image);

/// Replaces the data of an image, which `samples` describes, by those that `rows` delivers.
void storeSamples(QDEImageRec& image, const ImageSamples& samples, Stream& rows);

}  // namespace nimbrel
