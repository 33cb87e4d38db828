#pragma once

#include <cstdint>

/** The renderer's steps that develop a Sony RAW picture. Between them a pixel is four floats. */
namespace SonyRawUtils {

/// Sensor codes (R, G, B, X, in rows without padding) become light: 0 at `black` and, without gain, 1 at `white`.
void ConvertSony16uTo32f(const uint16_t* source, float* destination, int32_t destinationRowBytes, int32_t width,
                         int32_t height, float black, float white, float gainValue, float gainBase);

/// Row r of the matrix makes channel r of R, G, B.
void ApplyMatrix(float* row, int32_t width, const float matrix[9]);

/// Looks R, G, B up in a table of 65,536 entries for the light from `levelMin` to `levelMax`, and leaves B, G, R, 0.
void ApplyLUTAndSwapChannels(float* pixels, int32_t rowBytes, int32_t width, int32_t height, float levelMin,
                             float levelMax, const float* table);

} // namespace SonyRawUtils
