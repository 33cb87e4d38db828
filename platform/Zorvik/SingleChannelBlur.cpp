/*
 * Blurs a plane of floats in two passes of one kernel, along the rows into a temporary block and
 * along the columns back into the plane. For each pass a lambda derives the weights from the
 * radius, loads a table of gains for the length of a line and launches. The first negative result
 * ends the work.
 */
#include "Zorvik/SingleChannelBlur.h"

#include "Sorvane/GaussianWeights.h"
#include "Zorvik/DeviceMemory.h"
#include "Zorvik/Launch.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace ZV {
namespace {

int32_t LoadGains(const DeviceRef& device, const SvGaussianWeights& weights, float sigma, int32_t length,
                  std::shared_ptr<void>& gains) {
    constexpr std::string_view kName = "SingleChannelBlur";
    zelcore::utility::HashValueMixerState hash;
    // The key covers all that the table depends on, as the weights follow from sigma; the name
    // keeps it apart from other data with equal numbers.
    UpdateHashState(hash, kName.data(), kName.size());
    UpdateHashState(hash, &sigma, sizeof(sigma));
    UpdateHashState(hash, &length, sizeof(length));
    const auto fill = [&](void* memory, uint64_t size) {
        std::memcpy(memory, SV_GetGaussianGains(weights, sigma, length).data(), size);
    };
    return LoadDeviceMemory(device, fill, gains, length * sizeof(float), kAssetParameters, GetHashResult(hash));
}

} // namespace

int32_t SingleChannelBlur(const DeviceRef& device, void* data, int32_t rowBytes, zelmediatypes::PixelFormat,
                          int32_t width, int32_t height, float radiusX, float radiusY, bool, void*) {
    const int32_t pitch = rowBytes / int32_t(sizeof(float));
    if (!data || width <= 0 || height <= 0 || pitch < width) return host::kOperationFailed;
    // The last row ends at its width, not at the pitch: pitch 8, width 5 and height 3 give (8 * 2
    // + 5) * 4 = 84 bytes.
    const uint64_t size = (uint64_t(pitch) * (height - 1) + width) * sizeof(float);
    const std::shared_ptr<void> between = AllocateDeviceMemory(device, size);
    if (!between) return host::kNoBuffer;

    const auto blur = [&](void* from, void* to, float radius, int32_t lines, int32_t lineStep, int32_t length,
                          int32_t step) {
        const float sigma = std::max(0.0f, radius); // in this order also for what is no number
        // A radius of 0 still needs its pass, which carries the plane to the other block.
        const SvGaussianWeights weights = sigma > 0 ? SV_GetGaussianWeights(sigma) : SvGaussianWeights{{1, 0}};
        std::shared_ptr<void> gains;
        const int32_t result = LoadGains(device, weights, sigma, length, gains);
        return result < 0 ? result
                          : LaunchOverArea(device, "SingleChannelBlur", "BlurLines", lines, 1, from, to, gains.get(),
                                           lines, lineStep, length, step, weights);
    };
    // Rows are lines that start a pitch apart with neighbouring samples; for the columns the two
    // steps change places.
    const int32_t result = blur(data, between.get(), radiusX, height, pitch, width, 1);
    return result < 0 ? result : blur(between.get(), data, radiusY, width, 1, height, pitch);
}

} // namespace ZV
