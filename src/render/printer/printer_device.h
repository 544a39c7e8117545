#pragma once

#include <memory>

#include "raster/surfaces/vector_device.h"

namespace nimbrel {

/// The printer behind a device context, which must outlive the device.
std::unique_ptr<VectorDevice> YRipPrinterDeviceCreate(DeviceContext& context);

}  // namespace nimbrel
