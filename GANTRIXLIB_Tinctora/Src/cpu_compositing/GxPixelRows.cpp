/*
 * Mixes one row of float pixels into another, four floats to a pixel with alpha last, writing the
 * result over the destination. An opacity or mixing factor of 0 leaves the destination as it is.
 */
#include "cpu_compositing/GxPixelRows.h"

#include "pixel_kernels/MemoryKernels.h"

#include <cstring>

namespace Tinctora {
namespace {

using Pixel = float __attribute__((vector_size(4 * sizeof(float))));
constexpr int kAlpha = 3;

template <class Combine>
void ForEachPixel(float* destination, const float* source, uint32_t pixels, Combine combine) {
    // Widened before multiplying, so a large pixel count does not wrap at 32 bits.
    for (size_t i = 0; i < size_t{pixels} * 4; i += 4) {
        Pixel below, above;
        // Copying in and out allows rows that are not aligned to 16 bytes, which direct access to
        // the vector type would require.
        std::memcpy(&below, destination + i, sizeof below);
        std::memcpy(&above, source + i, sizeof above);
        const Pixel result = combine(below, above);
        std::memcpy(destination + i, &result, sizeof result);
    }
}

} // namespace

// The length counts floats here, but pixels in the two functions that lay one row over another.
void GxLerpRow(float* destination, const float* source, uint32_t floats, float t) {
    if (t == 0 || destination == source) return;
    // A plain copy gives the exact source values, with no rounding and nothing left of the
    // destination.
    if (t == 1)
        GxCopyPixelBytes(destination, source, uint64_t{floats} * sizeof(float));
    else
        lerp_f32_unaligned(destination, source, floats, &t);
}

void GxFill32(void* destination, uint32_t value, uint64_t words) { GxFillWords(destination, value, words); }

void GxOverRow(float* destination, const float* source, uint32_t pixels, float opacity) {
    if (opacity == 0) return;
    ForEachPixel(destination, source, pixels, [opacity](Pixel below, Pixel above) {
        const float cover = opacity * above[kAlpha];
        // Lets alpha go through the same formula as colour. With both alphas 0.5 and opacity 1,
        // cover is 0.5 and the new alpha is 0.5 + (1 - 0.5) * 0.5 = 0.75.
        above[kAlpha] = 1;
        return cover == 0 ? below : below + (above - below) * cover;
    });
}

void GxOverPremultipliedRow(float* destination, const float* source, uint32_t pixels, float opacity) {
    if (opacity == 0) return;
    ForEachPixel(destination, source, pixels, [opacity](Pixel below, Pixel above) {
        const float kept = 1 - opacity * above[kAlpha];
        return kept < 1 ? below * kept + above : below;
    });
}

} // namespace Tinctora
