#pragma once

#include "Zorvik/Device.h"

namespace ZV {

/** Blurs a plane of floats in a block of the device, in place. The radii are the Gaussian's sigma; one that is not
 *  above 0 leaves its direction alone. Only the plane's own samples weigh, as with `GxRecursiveGaussianBlur`. The
 *  format and the last two arguments change nothing. */
int32_t SingleChannelBlur(const DeviceRef& device, void* data, int32_t rowBytes, zelmediatypes::PixelFormat format,
                          int32_t width, int32_t height, float radiusX, float radiusY, bool repeatEdges, void* stream);

} // namespace ZV
