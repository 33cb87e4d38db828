#pragma once

/** Between memory, where a pixel's components lie together, and `Pixel`, where each component has a vector: loads,
 *  stores, and the samplers of tables. Any address will do. */

#include "cpu_context/GxTextureUnit.h"
#include "cpu_ops/Lanes.h"

#include "cpu_ops/Operations.h"

namespace {

using AnyTexel [[gnu::vector_size(16), gnu::aligned(1), gnu::may_alias]] = float;
using AnyFloats [[gnu::vector_size(4 * kLanes), gnu::aligned(1), gnu::may_alias]] = float;

// Shuffles are cheap only within 16 bytes. So vector k of a block holds texel k and, where there is room, texel k + 4.
#ifdef __AVX__
#define GX_SHUFFLE(a, b, i, j, k, l) __builtin_shufflevector(a, b, i, j, k + 8, l + 8, i + 4, j + 4, k + 12, l + 12)
#else
#define GX_SHUFFLE(a, b, i, j, k, l) __builtin_shufflevector(a, b, i, j, k + 4, l + 4)
#endif

/// Its own inverse.
GX_INLINE Pixel Transpose(Pixel p) {
    const Floats low01 = GX_SHUFFLE(p.x.v, p.y.v, 0, 1, 0, 1), high01 = GX_SHUFFLE(p.x.v, p.y.v, 2, 3, 2, 3);
    const Floats low23 = GX_SHUFFLE(p.z.v, p.w.v, 0, 1, 0, 1), high23 = GX_SHUFFLE(p.z.v, p.w.v, 2, 3, 2, 3);
    return {GX_SHUFFLE(low01, low23, 0, 2, 0, 2), GX_SHUFFLE(low01, low23, 1, 3, 1, 3),
            GX_SHUFFLE(high01, high23, 0, 2, 0, 2), GX_SHUFFLE(high01, high23, 1, 3, 1, 3)};
}

/// Vector k of a block whose texel i lies at `address(i)`.
template <int k, class Address>
GX_INLINE Lanes LoadTexels(Address address) {
    const AnyTexel low = *reinterpret_cast<const AnyTexel*>(address(k));
#ifdef __AVX__
    return __builtin_ia32_vinsertf128_ps256(__builtin_ia32_ps256_ps(low),
                                            *reinterpret_cast<const AnyTexel*>(address(k + 4)), 1);
#else
    return Floats(low);
#endif
}

template <class Address>
GX_INLINE Pixel Gather(Address address) {
    return Transpose({LoadTexels<0>(address), LoadTexels<1>(address), LoadTexels<2>(address), LoadTexels<3>(address)});
}

GX_INLINE Pixel LoadPixel(const float* pFirst) {
    return Gather([=](int i) { return pFirst + 4 * i; });
}

GX_INLINE Lanes LoadLanes(const float* pFirst) { return Floats(*reinterpret_cast<const AnyFloats*>(pFirst)); }

GX_INLINE void StorePixel(float* pFirst, Pixel pixel) {
    const Pixel t = Transpose(pixel);
    AnyFloats* const pVectors = reinterpret_cast<AnyFloats*>(pFirst);
#ifdef __AVX__
    constexpr int kLowHalves = 0x20, kHighHalves = 0x31;
    pVectors[0] = __builtin_ia32_vperm2f128_ps256(t.x.v, t.y.v, kLowHalves);
    pVectors[1] = __builtin_ia32_vperm2f128_ps256(t.z.v, t.w.v, kLowHalves);
    pVectors[2] = __builtin_ia32_vperm2f128_ps256(t.x.v, t.y.v, kHighHalves);
    pVectors[3] = __builtin_ia32_vperm2f128_ps256(t.z.v, t.w.v, kHighHalves);
#else
    pVectors[0] = t.x.v, pVectors[1] = t.y.v, pVectors[2] = t.z.v, pVectors[3] = t.w.v;
#endif
}

constexpr int32_t kTexelFloats = 4;

/// Where a coordinate from 0 to 1 falls on an axis: the texel before it, and how far behind.
struct Between {
    GX_ALWAYS_INLINE Between(Lanes coordinate, const SGxTextureUnit::SAxis& axis) {
        const Lanes position = ClampC(MadC(coordinate, axis.fSize, -0.5f), 0.0f, axis.fMaxLinear);
        first = Truncate(MinC(position, axis.fMaxFirst));
        weight = position - FromInts(first);
    }

    Ints first;
    Lanes weight;
};

/// Each pixel's texels are read whole, and mixed before they are transposed. `mix<k>(texels)` gives vector k, where
/// `texels(step)` is that vector for the texels `step` floats behind the offsets.
template <class Mix>
GX_INLINE Pixel Interpolate(const float* pData, Ints offsets, Mix mix) {
    // Through memory: taking eight numbers out of a register one by one is slower.
    alignas(Ints) int32_t anOffsets[kLanes];
    __builtin_memcpy(anOffsets, &offsets, sizeof offsets);
    asm("" : "+m"(anOffsets));
    const auto vector = [&]<int k>() __attribute__((always_inline)) {
        return mix.template operator()<k>([&](ptrdiff_t nStep) __attribute__((always_inline)) {
            return LoadTexels<k>([&](int i) { return pData + nStep + anOffsets[i]; });
        });
    };
    return Transpose({vector.template operator()<0>(), vector.template operator()<1>(), vector.template operator()<2>(),
                      vector.template operator()<3>()});
}

/// From p towards q, for vector k of a block.
template <int k>
GX_INLINE Lanes MixTexels(Lanes p, Lanes q, Lanes weights) {
    return MadC(q - p, GX_SHUFFLE(weights.v, weights.v, k, k, k, k), p);
}

GX_INLINE Pixel SampleRows(const SGxTextureUnit& table, Lanes u, Ints rowOffsets) {
    const Between x(u, table.x);
    return Interpolate(
        table.pData, x.first * kTexelFloats + rowOffsets, [&]<int k>(auto texels) __attribute__((always_inline)) {
            return MixTexels<k>(texels(0), texels(table.x.nStep), x.weight);
        });
}

/// Linear along a.x.
GX_INLINE Pixel Sample1D(Pixel a, const SGxTextureUnit& table) { return SampleRows(table, a.x, Ints{}); }

/// The same in the row in which a.y lies.
GX_INLINE Pixel Sample2D(Pixel a, const SGxTextureUnit& table) {
    const Ints row = Truncate(ClampC(a.y * table.y.fSize, 0.0f, table.y.fMaxNearest));
    return SampleRows(table, a.x, row * static_cast<int32_t>(table.y.nStep));
}

/// Trilinear.
GX_INLINE Pixel Sample3D(Pixel a, const SGxTextureUnit& table) {
    const Between x(a.x, table.x), y(a.y, table.y), z(a.z, table.z);
    const Ints offsets = x.first * kTexelFloats + y.first * static_cast<int32_t>(table.y.nStep) +
                         z.first * static_cast<int32_t>(table.z.nStep);
    return Interpolate(
        table.pData, offsets, [&]<int k>(auto texels) __attribute__((always_inline)) {
            const auto line = [&](ptrdiff_t nAt) __attribute__((always_inline)) {
                return MixTexels<k>(texels(nAt), texels(nAt + table.x.nStep), x.weight);
            };
            const auto plane = [&](ptrdiff_t nAt) __attribute__((always_inline)) {
                return MixTexels<k>(line(nAt), line(nAt + table.y.nStep), y.weight);
            };
            return MixTexels<k>(plane(0), plane(table.z.nStep), z.weight);
        });
}

} // namespace
