#include "services/GxHalf.h"

namespace {

constexpr int kBiasDifference = 127 - 15;
constexpr int kDroppedBits = 23 - 10;
constexpr uint32_t kLeadingOne = 1u << 23;
constexpr uint32_t kFloatExponentOfInfinity = 0xFF;
constexpr int kLeastExponent = -10; ///< of half of the smallest denormal
constexpr uint32_t kHalfInfinity = 0x7C00;

/// The highest dropped bit alone decides. A carry runs on into the exponent above, which is what it should do.
uint32_t Round(uint32_t bits) { return (bits + (1u << (kDroppedBits - 1))) >> kDroppedBits; }

} // namespace

uint16_t GxFloatToHalf(uint32_t floatBits) {
    const uint32_t sign = (floatBits >> 16) & 0x8000;
    const uint32_t floatExponent = (floatBits >> 23) & 0xFF;
    const uint32_t mantissa = floatBits & (kLeadingOne - 1);
    const int exponent = static_cast<int>(floatExponent) - kBiasDifference;

    if (exponent < kLeastExponent) return 0;
    if (exponent <= 0) return sign | Round((mantissa | kLeadingOne) >> (1 - exponent));
    if (floatExponent == kFloatExponentOfInfinity) {
        const uint32_t payload = mantissa >> kDroppedBits;
        // A NaN whose payload lies in the dropped bits must not become infinity.
        return sign | kHalfInfinity | (payload == 0 && mantissa != 0 ? 1 : payload);
    }
    const uint32_t magnitude = Round(exponent * kLeadingOne | mantissa);
    if (magnitude < kHalfInfinity) return sign | magnitude;
    GxHalfOverflow();
    return sign | kHalfInfinity;
}

float GxHalfOverflow() {
    volatile float value = 1e10f; // the processor must do the multiplications, not the compiler
    for (int i = 0; i < 10; ++i) value = value * value;
    return value;
}
