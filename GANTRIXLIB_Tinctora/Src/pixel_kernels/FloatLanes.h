#pragma once

// For the bodies of kernels: arithmetic on vectors of floats.

#include "pixel_kernels/Components.h"

namespace {

/// What a comparison gives: as many 32-bit integers.
template <class Lanes>
using BitsOf = decltype(Lanes{} < Lanes{});

constexpr int32_t kFloatSign = INT32_MIN;

template <class Lanes>
[[gnu::always_inline]] inline Lanes Splat(float value) {
    return value - Lanes{};
}

/// The bits of `set` where `where` has ones, and those of `clear` elsewhere.
template <class Lanes>
[[gnu::always_inline]] inline Lanes Select(Lanes where, Lanes set, Lanes clear) {
    const auto mask = As<BitsOf<Lanes>>(where);
    return As<Lanes>((As<BitsOf<Lanes>>(set) & mask) | (As<BitsOf<Lanes>>(clear) & ~mask));
}

template <class Lanes>
[[gnu::always_inline]] inline Lanes Magnitude(Lanes x) {
    return As<Lanes>(As<BitsOf<Lanes>>(x) & ~kFloatSign);
}

/// Towards zero. The lanes must fit 32-bit integers.
template <class Lanes>
[[gnu::always_inline]] inline Lanes Truncate(Lanes x) {
    return __builtin_convertvector(__builtin_convertvector(x, BitsOf<Lanes>), Lanes);
}

template <class Lanes>
[[gnu::always_inline]] inline Lanes Floor(Lanes x) {
    constexpr float kAlwaysWhole = 0x1p23f;
    const Lanes whole = Magnitude(x) < kAlwaysWhole ? Truncate(x) : x;
    return whole > x ? whole - 1 : whole;
}

} // namespace
