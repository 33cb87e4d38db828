#include "Zorvik/SingleChannelBlur.h"

#include "Sorvane/GaussianWeights.h"
#include "Zorvik/DeviceMemory.h"
#include "Zorvik/Launch.h"

namespace ZV {

int32_t SingleChannelBlur(const DeviceRef& device, void* data, int32_t rowBytes, zelmediatypes::PixelFormat,
                          int32_t width, int32_t height, float radiusX, float radiusY, bool, void*) {
    const int32_t pitch = rowBytes / int32_t(sizeof(float));
    if (!data || width <= 0 || height <= 0 || pitch < width) return host::kOperationFailed;
    const uint64_t size = (uint64_t(pitch) * (height - 1) + width) * sizeof(float);
    const std::shared_ptr<void> between = AllocateDeviceMemory(device, size);
    if (!between) return host::kNoBuffer;

    const auto blur = [&](void* from, void* to, float sigma, int32_t lines, int32_t lineStep, int32_t length,
                          int32_t step) {
        const SvGaussianWeights weights = sigma > 0 ? SV_GetGaussianWeights(sigma) : SvGaussianWeights{{1, 0}};
        return LaunchOverArea(device, "SingleChannelBlur", "BlurLines", lines, 1, from, to, lines, lineStep, length,
                              step, weights);
    };
    const int32_t result = blur(data, between.get(), radiusX, height, pitch, width, 1);
    return result < 0 ? result : blur(between.get(), data, radiusY, width, 1, height, pitch);
}

} // namespace ZV
