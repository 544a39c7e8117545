#pragma once

#include <nimbrel/types.h>

#include "support/files/stream.h"

namespace nimbrel {

/// Opens the decoded samples of an image with so many colour components. JPEG 2000 data may also hold an opacity, which
/// is left out, and a palette, which is applied. Where the image has no colour space, they come in gray or RGB.
StreamPtr openImageSamples(QabObj image, int32_t components);

/// The device space of JPEG 2000 data, for an image that has none. Null for other data.
QabObj colourSpaceInData(QabObj image);

}  // namespace nimbrel
