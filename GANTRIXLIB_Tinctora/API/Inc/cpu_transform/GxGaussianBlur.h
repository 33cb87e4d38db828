#pragma once

namespace Tinctora {

inline constexpr unsigned kGxBlurRows = 1, kGxBlurColumns = 2;

/** Blurs a plane of floats along its rows, its columns or both, as `flags` says; with neither, nothing is written.
 *
 *  Deriche's recursion stands in for the Gaussian, so the time does not depend on `sigma` (in samples). Near the border
 *  a sample is weighed by those that lie in the plane: what is even stays so. Unless `sigma` is above 0, the plane is
 *  copied. Strides are in bytes and may be negative. The two planes may be the same.
 *  Throws `std::bad_alloc` for want of memory. */
void GxRecursiveGaussianBlur(const float* source, int sourceStride, float* destination, int destinationStride,
                             int width, int height, double sigma, unsigned flags);

} // namespace Tinctora
