/*
 * Turns sensor codes into light, mixes the channels by a matrix and looks the result up in a
 * table. The steps share no state, and the caller runs them one after another. ApplyMatrix takes a
 * single row, so its caller walks the picture, and it has to come before the lookup, which swaps
 * red and blue.
 */
#include "Sorvane/SonyRawUtils.h"

#include <algorithm>
#include <cstddef>

namespace SonyRawUtils {
namespace {

constexpr ptrdiff_t kChannels = 4;
constexpr float kLastEntry = 65535;

float* GetRow(float* pixels, int32_t rowBytes, ptrdiff_t y) {
    return reinterpret_cast<float*>(reinterpret_cast<uint8_t*>(pixels) + y * rowBytes);
}

} // namespace

void ConvertSony16uTo32f(const uint16_t* source, float* destination, int32_t destinationRowBytes, int32_t width,
                         int32_t height, float black, float white, float gainValue, float gainBase) {
    // With black 100, white 1100 and a gain of 2 over 1 the scale is 0.002, so code 600 becomes
    // 1.0. Codes below black become negative and are not clipped.
    const float scale = gainValue / gainBase / (white - black);
    const ptrdiff_t count = width * kChannels;
    for (ptrdiff_t y = 0; y < height; ++y)
        std::transform(source + y * count, source + (y + 1) * count, GetRow(destination, destinationRowBytes, y),
                       [=](uint16_t code) { return (code - black) * scale; });
}

void ApplyMatrix(float* row, int32_t width, const float matrix[9]) {
    for (float* pixel = row; pixel != row + width * kChannels; pixel += kChannels) {
        // All three are read before the first is written, because each result needs the old
        // values. The fourth float stays as it is.
        const float r = pixel[0], g = pixel[1], b = pixel[2];
        for (int c = 0; c < 3; ++c) pixel[c] = matrix[3 * c] * r + matrix[3 * c + 1] * g + matrix[3 * c + 2] * b;
    }
}

void ApplyLUTAndSwapChannels(float* pixels, int32_t rowBytes, int32_t width, int32_t height, float levelMin,
                             float levelMax, const float* table) {
    // With levels 0 and 2, light 1 lands on 32767.5, and the 0.5 added before truncation selects
    // entry 32768. Light beyond either level takes the first or last entry.
    const float scale = kLastEntry / (levelMax - levelMin);
    const auto lookUp = [=](float light) {
        // In this order of arguments, what is no number becomes the first entry.
        return table[static_cast<int>(std::min(std::max(0.0f, (light - levelMin) * scale), kLastEntry) + 0.5f)];
    };
    for (ptrdiff_t y = 0; y < height; ++y) {
        float* const row = GetRow(pixels, rowBytes, y);
        for (float* pixel = row; pixel != row + width * kChannels; pixel += kChannels) {
            // Kept aside because the next line overwrites pixel[0] with blue.
            const float red = lookUp(pixel[0]);
            pixel[0] = lookUp(pixel[2]);
            pixel[1] = lookUp(pixel[1]);
            pixel[2] = red;
            pixel[3] = 0;
        }
    }
}

} // namespace SonyRawUtils
