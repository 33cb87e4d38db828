#pragma once

// Work in place on rows of floats, at any address. A pixel is R, G, B, A.

#include <cstdint>

namespace Tinctora {

/// destination += (source - destination) x t. For a t of 0 and of 1 the result is exact.
void GxLerpRow(float* destination, const float* source, uint32_t floats, float t);
void GxFill32(void* destination, uint32_t value, uint64_t words);
/// The source has straight alpha, which the opacity scales.
void GxOverRow(float* destination, const float* source, uint32_t pixels, float opacity);
/// The source is premultiplied, and is added as it is: the opacity only tells how much of the destination it covers.
void GxOverPremultipliedRow(float* destination, const float* source, uint32_t pixels, float opacity);

} // namespace Tinctora
