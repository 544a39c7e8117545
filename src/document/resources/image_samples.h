#pragma once

#include <nimbrel/types.h>

#include "support/files/stream.h"

namespace nimbrel {

/// Opens the decoded samples of an image with so many colour components. JPEG 2000 data may also hold an opacity, which
/// is left out, and a palette, which is applied.
StreamPtr openImageSamples(QabObj image, int32_t components);

}  // namespace nimbrel
