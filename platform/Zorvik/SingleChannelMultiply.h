#pragma once

#include "Zorvik/Device.h"

namespace ZV {

/** Multiplies a plane of floats in a block of the device by the plane `weights`, or when `inverted` by 1 minus that.
 *  The rows of both follow each other without a gap. */
int32_t SingleChannelMultiply(const DeviceRef& device, void* data, void* weights, int32_t width, int32_t height,
                              bool inverted);

} // namespace ZV
