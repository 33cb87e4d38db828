#pragma once

/** What the bodies of kernels are written with: the compiler's vector types, as wide as the instruction set that the
 *  file is being compiled for (`GX_INSTRUCTION_SET`) allows.
 *
 *  Everything in a body has internal linkage, and a body calls no inline function of another header (`std::min`): the
 *  linker may keep the AVX-512 copy of such a function for everybody. */

#include "pixel_kernels/KernelVariants.h"

#include <utility>

#ifdef __FMA4__
#include <x86intrin.h>
#elif defined __AVX__
#include <immintrin.h>
#else
#include <smmintrin.h>
#endif

/// At file scope: the rest is the function that is this set's variant of the family. Where the family has no variant
/// for this set, no code is made.
#define GX_KERNEL_BODY(Family, ...) GX_APPLY(GX_DEFINE_VARIANT, Family, GX_INSTRUCTION_SET, __VA_ARGS__)
#define GX_DEFINE_VARIANT(Family, Set, ...)                                                                            \
    [[maybe_unused]] constexpr decltype(Family)::Kernel Family##CompiledFor##Set = __VA_ARGS__

namespace {

// The bytes of the widest register that works on floats, on integers of 32 or 64 bits, and on those of 8 or 16.
#if defined __AVX512BW__
constexpr size_t kFloatVectorBytes = 64, kDwordVectorBytes = 64, kByteVectorBytes = 64;
#elif defined __AVX512F__
constexpr size_t kFloatVectorBytes = 64, kDwordVectorBytes = 64, kByteVectorBytes = 32;
#elif defined __AVX2__
constexpr size_t kFloatVectorBytes = 32, kDwordVectorBytes = 32, kByteVectorBytes = 32;
#elif defined __AVX__
constexpr size_t kFloatVectorBytes = 32, kDwordVectorBytes = 16, kByteVectorBytes = 16;
#else
constexpr size_t kFloatVectorBytes = 16, kDwordVectorBytes = 16, kByteVectorBytes = 16;
#endif

template <class Lane, size_t kLanes>
using Vector [[gnu::vector_size(sizeof(Lane) * kLanes)]] = Lane;
/// The same by its size.
template <class Lane, size_t kBytes>
using VectorOfBytes = Vector<Lane, kBytes / sizeof(Lane)>;

/// A number or a vector, at any address.
template <class Value>
[[gnu::always_inline]] inline Value Load(const void* pRow, size_t nByteOffset = 0) {
    Value value;
    __builtin_memcpy(&value, static_cast<const char*>(pRow) + nByteOffset, sizeof value);
    return value;
}
template <class Value>
[[gnu::always_inline]] inline void Store(void* pRow, size_t nByteOffset, Value value) {
    __builtin_memcpy(static_cast<char*>(pRow) + nByteOffset, &value, sizeof value);
}

/// The same bits as another type.
template <class To, class From>
[[gnu::always_inline]] inline To As(From value) {
    return __builtin_bit_cast(To, value);
}

/// As the processor's instructions: where a NaN takes part, the result is `b`.
template <class Value>
[[gnu::always_inline]] inline Value Min(Value a, Value b) {
    return a < b ? a : b;
}
template <class Value>
[[gnu::always_inline]] inline Value Max(Value a, Value b) {
    return a > b ? a : b;
}

template <class Place, size_t... kLane, class Value>
[[gnu::always_inline]] inline auto PickLanes(Value a, Value b, std::index_sequence<kLane...>) {
    return __builtin_shufflevector(a, b, Place{}(kLane)...);
}
/// A vector whose lane i is lane `place(i)` of `a` followed by `b`. `place` is a lambda without captures.
template <size_t kLanes, class Value, class Place>
[[gnu::always_inline]] inline auto Pick(Value a, Value b, Place) {
    return PickLanes<Place>(a, b, std::make_index_sequence<kLanes>());
}

/// What a slot of the parameters starts with: a number, an address. A wide vector repeats the slot's 16 bytes.
template <class Value>
[[gnu::always_inline]] inline Value Slot(const void* pParams, size_t nSlot) {
    if constexpr (sizeof(Value) <= kGxUnitBytes) {
        return Load<Value>(pParams, nSlot * kGxUnitBytes);
    } else {
        const auto unit = Load<Vector<uint32_t, 4>>(pParams, nSlot * kGxUnitBytes);
        return As<Value>(Pick<sizeof(Value) / 4>(unit, unit, [](size_t i) { return i % 4; }));
    }
}

/// a x b + c on vectors of floats, rounded once in the sets that fuse and twice in the others.
template <class Floats>
[[gnu::always_inline]] inline Floats MultiplyAdd(Floats a, Floats b, Floats c) {
#if defined __AVX512F__
    if constexpr (sizeof(Floats) == 64) {
        return _mm512_fmadd_ps(a, b, c);
    } else { // this set has no narrower form
        for (size_t i = 0; i < sizeof(Floats) / sizeof(float); ++i) c[i] = __builtin_fmaf(a[i], b[i], c[i]);
        return c;
    }
#elif defined __FMA__
    if constexpr (sizeof(Floats) == 32) return _mm256_fmadd_ps(a, b, c);
    if constexpr (sizeof(Floats) == 16) return _mm_fmadd_ps(a, b, c);
#elif defined __FMA4__
    if constexpr (sizeof(Floats) == 32) return _mm256_macc_ps(a, b, c);
    if constexpr (sizeof(Floats) == 16) return _mm_macc_ps(a, b, c);
#else
    return a * b + c;
#endif
}

/** Walks over `nCount` things, `kWide` at a time and the rest `kNarrow` at a time, with one body for both:
 *
 *      InBlocks<kByteVectorBytes, kGxUnitBytes>(nBytes, [=]<size_t kBytes>(size_t at) { ... });
 *
 *  Both loops are inlined, so what the body computes from its parameters alone is computed once, provided that it has
 *  them by value: a store may change anything that a pointer leads to. */
template <size_t kWide, size_t kNarrow, class Body>
[[gnu::flatten]] inline void InBlocks(size_t nCount, const Body body) {
    size_t at = 0;
    for (; at + kWide <= nCount; at += kWide) body.template operator()<kWide>(at);
    if constexpr (kNarrow < kWide)
        for (; at + kNarrow <= nCount; at += kNarrow) body.template operator()<kNarrow>(at);
}

/// The first `kCount` slots by value, for a body of `InBlocks` to capture: `Slot<Floats>(&slots, 1)`.
template <size_t kCount>
struct Slots {
    explicit Slots(const void* pParams) { __builtin_memcpy(bytes, pParams, sizeof bytes); }
    unsigned char bytes[kCount * kGxUnitBytes];
};

/// The addresses of a side that has several planes, by value.
template <size_t kCount>
struct Planes {
    explicit Planes(const void* pArray) { __builtin_memcpy(rows, pArray, sizeof rows); }
    void* operator[](size_t nPlane) const { return rows[nPlane]; }
    void* rows[kCount];
};

} // namespace
