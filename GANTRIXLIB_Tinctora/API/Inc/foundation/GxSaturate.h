#pragma once

#include <cstdint>

/// Truncates towards zero. What 32 bits cannot hold becomes the nearer limit, and not-a-number 0.
constexpr int32_t nGxSaturateToInt(double fValue) {
    if (fValue >= INT32_MAX) return INT32_MAX;
    if (fValue <= INT32_MIN) return INT32_MIN;
    return fValue == fValue ? static_cast<int32_t>(fValue) : 0;
}
