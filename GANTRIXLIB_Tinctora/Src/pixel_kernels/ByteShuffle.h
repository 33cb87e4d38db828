#pragma once

#include "pixel_kernels/KernelBody.h"

#ifdef __SSSE3__
namespace {

/// For the bodies of kernels. In each unit, byte i becomes the byte that byte i of `places` names, or 0 where that has
/// its top bit set. The vectors are no wider than `kByteVectorBytes`.
template <class Bytes>
[[gnu::always_inline]] inline Bytes ShuffleInUnits(Bytes bytes, Bytes places) {
    if constexpr (sizeof(Bytes) == 16) return As<Bytes>(_mm_shuffle_epi8(As<__m128i>(bytes), As<__m128i>(places)));
#ifdef __AVX2__
    if constexpr (sizeof(Bytes) == 32) return As<Bytes>(_mm256_shuffle_epi8(As<__m256i>(bytes), As<__m256i>(places)));
#endif
#ifdef __AVX512BW__
    if constexpr (sizeof(Bytes) == 64) return As<Bytes>(_mm512_shuffle_epi8(As<__m512i>(bytes), As<__m512i>(places)));
#endif
}

} // namespace
#endif
