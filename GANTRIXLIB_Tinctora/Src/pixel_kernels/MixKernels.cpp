/*
 * Sets the fourth float of each four-float pixel to 1 and leaves the other three.
 */
#include "pixel_kernels/MixKernels.h"

void fill_alpha_one(float* pRow, uint32_t nPixels) {
    for (size_t i = 0; i < nPixels; ++i) pRow[4 * i + 3] = 1;
}
