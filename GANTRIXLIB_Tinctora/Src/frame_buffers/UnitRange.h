#pragma once

// For the bodies of kernels.

#include "pixel_kernels/KernelBody.h"

namespace {

/// Limits to 0 to 1, and takes not-a-number for 0. On the bits, because the compiler keeps the branches of a comparison
/// of floats that arithmetic follows.
inline float ClampedToUnit(float fValue) {
    const auto nBits = As<uint32_t>(fValue);
    const uint32_t isFromZeroToInfinity = -uint32_t(nBits <= As<uint32_t>(__builtin_inff()));
    return As<float>(Min(int32_t(nBits & isFromZeroToInfinity), As<int32_t>(1.0f)));
}

} // namespace
