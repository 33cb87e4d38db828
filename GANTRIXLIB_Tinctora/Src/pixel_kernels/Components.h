#pragma once

/** For the bodies of kernels: components between memory and the lanes of a vector of floats or of 32-bit integers.
 *  These are the processor's own instructions, which the compiler does not find by itself. A vector has 4, 8 or 16
 *  lanes, and is no wider than `kFloatVectorBytes`. */

#include "pixel_kernels/KernelBody.h"

namespace {

template <size_t kLanes>
using Floats = Vector<float, kLanes>;
template <size_t kLanes>
using Integers = Vector<int32_t, kLanes>;

constexpr size_t kFloatLanes = kFloatVectorBytes / sizeof(float);

/// Up to 16 bytes in the low end of a register, and back.
template <size_t kBytes>
[[gnu::always_inline]] inline __m128i LoadLow(const void* pRow, size_t nByteOffset) {
    if constexpr (kBytes == 4) return _mm_cvtsi32_si128(Load<int32_t>(pRow, nByteOffset));
    if constexpr (kBytes == 8) return _mm_cvtsi64_si128(Load<int64_t>(pRow, nByteOffset));
    if constexpr (kBytes == 16) return Load<__m128i>(pRow, nByteOffset);
}
template <size_t kBytes>
[[gnu::always_inline]] inline void StoreLow(void* pRow, size_t nByteOffset, __m128i bytes) {
    __builtin_memcpy(static_cast<char*>(pRow) + nByteOffset, &bytes, kBytes);
}

#ifdef __AVX512F__
// The forms without a mask start from an undefined register, of which the compiler warns.
constexpr __mmask16 kAllLanes = 0xFFFF;
#endif

/// Unsigned components of 8 or 16 bits.
template <class Component, size_t kLanes>
[[gnu::always_inline]] inline Integers<kLanes> LoadIntegers(const void* pRow, size_t nByteOffset) {
    constexpr bool kBytes = sizeof(Component) == 1;
    if constexpr (kLanes == 4) {
        const __m128i low = LoadLow<4 * sizeof(Component)>(pRow, nByteOffset);
#ifdef __SSE4_1__
        return As<Integers<4>>(kBytes ? _mm_cvtepu8_epi32(low) : _mm_cvtepu16_epi32(low));
#else
        return As<Integers<4>>(_mm_unpacklo_epi16(kBytes ? _mm_unpacklo_epi8(low, __m128i{}) : low, __m128i{}));
#endif
    }
#if defined __AVX2__
    if constexpr (kLanes == 8) {
        const __m128i low = LoadLow<8 * sizeof(Component)>(pRow, nByteOffset);
        return As<Integers<8>>(kBytes ? _mm256_cvtepu8_epi32(low) : _mm256_cvtepu16_epi32(low));
    }
#elif defined __AVX__
    if constexpr (kLanes == 8)
        return As<Integers<8>>(
            _mm256_set_m128i(As<__m128i>(LoadIntegers<Component, 4>(pRow, nByteOffset + 4 * sizeof(Component))),
                             As<__m128i>(LoadIntegers<Component, 4>(pRow, nByteOffset))));
#endif
#ifdef __AVX512F__
    if constexpr (kLanes == 16 && kBytes)
        return As<Integers<16>>(_mm512_maskz_cvtepu8_epi32(kAllLanes, Load<__m128i>(pRow, nByteOffset)));
    if constexpr (kLanes == 16 && !kBytes)
        return As<Integers<16>>(_mm512_maskz_cvtepu16_epi32(kAllLanes, Load<__m256i>(pRow, nByteOffset)));
#endif
}

/// The lanes must fit the components.
template <class Component, size_t kLanes>
[[gnu::always_inline]] inline void StoreIntegers(void* pRow, size_t nByteOffset, Integers<kLanes> lanes) {
    if constexpr (kLanes == 16) {
        Store(pRow, nByteOffset, __builtin_convertvector(lanes, Vector<Component, 16>));
    } else {
        const auto low = As<__m128i>(Pick<4>(lanes, lanes, [](size_t i) { return i; }));
        const auto high = As<__m128i>(Pick<4>(lanes, lanes, [](size_t i) { return kLanes - 4 + i; }));
#ifdef __SSE4_1__
        const __m128i words = _mm_packus_epi32(low, high);
#else
        const auto withSign = [](__m128i half) { return _mm_srai_epi32(_mm_slli_epi32(half, 16), 16); };
        const __m128i words = _mm_packs_epi32(withSign(low), withSign(high));
#endif
        StoreLow<kLanes * sizeof(Component)>(pRow, nByteOffset,
                                             sizeof(Component) == 1 ? _mm_packus_epi16(words, words) : words);
    }
}

/// Ties go to the even number.
template <size_t kLanes>
[[gnu::always_inline]] inline Integers<kLanes> RoundToIntegers(Floats<kLanes> lanes) {
    if constexpr (kLanes == 4) return As<Integers<4>>(_mm_cvtps_epi32(lanes));
#ifdef __AVX__
    if constexpr (kLanes == 8) return As<Integers<8>>(_mm256_cvtps_epi32(lanes));
#endif
#ifdef __AVX512F__
    if constexpr (kLanes == 16) return As<Integers<16>>(_mm512_maskz_cvtps_epi32(kAllLanes, lanes));
#endif
}

#if defined __F16C__ || defined __AVX512F__
#define GX_CONVERTS_HALVES

template <size_t kLanes>
[[gnu::always_inline]] inline Floats<kLanes> LoadHalves(const void* pRow, size_t nByteOffset) {
#ifdef __AVX512F__
    // This set has only the widest form.
    __m256i halves{};
    __builtin_memcpy(&halves, static_cast<const char*>(pRow) + nByteOffset, kLanes * sizeof(uint16_t));
    const Floats<16> lanes = _mm512_maskz_cvtph_ps(kAllLanes, halves);
    return Pick<kLanes>(lanes, lanes, [](size_t i) { return i; });
#else
    if constexpr (kLanes == 4) return _mm_cvtph_ps(LoadLow<8>(pRow, nByteOffset));
    if constexpr (kLanes == 8) return _mm256_cvtph_ps(LoadLow<16>(pRow, nByteOffset));
#endif
}

/// Rounds to nearest, ties to even.
template <size_t kLanes>
[[gnu::always_inline]] inline void StoreHalves(void* pRow, size_t nByteOffset, Floats<kLanes> lanes) {
#ifdef __AVX512F__
    const Floats<16> wide = Pick<16>(lanes, lanes, [](size_t i) { return i % kLanes; });
    const __m256i halves = _mm512_maskz_cvtps_ph(kAllLanes, wide, _MM_FROUND_TO_NEAREST_INT);
    __builtin_memcpy(static_cast<char*>(pRow) + nByteOffset, &halves, kLanes * sizeof(uint16_t));
#else
    if constexpr (kLanes == 4) StoreLow<8>(pRow, nByteOffset, _mm_cvtps_ph(lanes, _MM_FROUND_TO_NEAREST_INT));
    if constexpr (kLanes == 8) StoreLow<16>(pRow, nByteOffset, _mm256_cvtps_ph(lanes, _MM_FROUND_TO_NEAREST_INT));
#endif
}
#endif

} // namespace
