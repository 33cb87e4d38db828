/*
 * Checks the planes and their size, then launches the kernel that multiplies them.
 */
#include "Zorvik/SingleChannelMultiply.h"

#include "Zorvik/Launch.h"

namespace ZV {

int32_t SingleChannelMultiply(const DeviceRef& device, void* data, void* weights, int32_t width, int32_t height,
                              bool inverted) {
    if (!data || !weights || width <= 0 || height <= 0) return host::kOperationFailed;
    // An OpenCL kernel cannot take a bool, so the flag goes as 0 or 1.
    return LaunchOverArea(device, "SingleChannelMultiply", "MultiplyPlanes", width, height, data, weights, width,
                          height, int32_t{inverted});
}

} // namespace ZV
