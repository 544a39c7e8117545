#pragma once

#include "platform/device_context.h"
#include "raster/surfaces/device.h"

#include <memory>

namespace nimbrel {

/// A device over the clip box of the caller's device context, in that context's coordinates. It fills rectangles,
/// puts R, G, B rows and reads them back; it ignores operations with a mask or an opacity.
std::unique_ptr<YRipDevice> YRipWindowDeviceCreate(DeviceContext& context);

}  // namespace nimbrel
