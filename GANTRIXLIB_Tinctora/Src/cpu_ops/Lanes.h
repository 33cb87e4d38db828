#pragma once

/** The two types in which operations and kernels are written, and the few steps that differ between processors.
 *  `cpu_kernels/formulas/Prelude.cl` defines the same names for OpenCL.
 *
 *  All here has internal linkage and calls no library header: it is compiled for several instruction sets. */

#include <cstddef>
#include <cstdint>

// Under a sanitizer the copies of a large kernel would take minutes to compile.
#if defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
#define GX_ALWAYS_INLINE inline
#else
#define GX_ALWAYS_INLINE [[gnu::always_inline]] inline
#endif

/// A function that becomes part of its caller.
#define GX_INLINE GX_ALWAYS_INLINE
/// A long one, of which one copy is enough.
#define GX_CALLED [[gnu::noinline]] inline

#if defined __FMA__ || defined __FMA4__
#define GX_FUSED 1
#endif

#ifdef __AVX__
#define GX_PROCESSOR(instruction) __builtin_ia32_##instruction##256
#else
#define GX_PROCESSOR(instruction) __builtin_ia32_##instruction
#endif

namespace {

#ifdef __AVX__
constexpr int kLanes = 8;
#else
constexpr int kLanes = 4;
#endif

using Floats [[gnu::vector_size(4 * kLanes)]] = float;
using Ints [[gnu::vector_size(4 * kLanes)]] = int32_t;

/// One component of neighbouring pixels. A float stands for itself in all of them.
struct Lanes {
    Lanes() = default;
    GX_ALWAYS_INLINE Lanes(Floats values) : v(values) {}
#ifdef __AVX__
    GX_ALWAYS_INLINE Lanes(float f) : v{f, f, f, f, f, f, f, f} {}
#else
    GX_ALWAYS_INLINE Lanes(float f) : v{f, f, f, f} {}
#endif
    /// OpenCL devices need not have doubles: write 0.5f.
    Lanes(double) = delete;

    Floats v;
};

/// Red, green, blue and alpha of neighbouring pixels. One component stands for itself in all four.
struct Pixel {
    Pixel() = default;
    GX_ALWAYS_INLINE Pixel(Lanes a, Lanes b, Lanes c, Lanes d) : x(a), y(b), z(c), w(d) {}
    GX_ALWAYS_INLINE Pixel(Lanes a) : Pixel(a, a, a, a) {}
    GX_ALWAYS_INLINE Pixel(float f) : Pixel(Lanes(f)) {}
    Pixel(double) = delete;

    Lanes x, y, z, w;
};

GX_INLINE Pixel MakePixel(Lanes x, Lanes y, Lanes z, Lanes w) { return {x, y, z, w}; }

#define GX_ARITHMETIC(op)                                                                                              \
    GX_INLINE Lanes operator op(Lanes a, Lanes b) { return a.v op b.v; }                                               \
    GX_INLINE Pixel operator op(Pixel a, Pixel b) { return {a.x op b.x, a.y op b.y, a.z op b.z, a.w op b.w}; }         \
    GX_INLINE void operator op##=(Lanes& a, Lanes b) { a = a op b; }                                                   \
    GX_INLINE void operator op##=(Pixel& a, Pixel b) { a = a op b; }
GX_ARITHMETIC(+)
GX_ARITHMETIC(-)
GX_ARITHMETIC(*)
GX_ARITHMETIC(/)
#undef GX_ARITHMETIC
GX_INLINE Lanes operator-(Lanes a) { return -a.v; }
GX_INLINE Pixel operator-(Pixel a) { return {-a.x, -a.y, -a.z, -a.w}; }

GX_INLINE Ints BitsOf(Lanes a) { return reinterpret_cast<Ints>(a.v); }
GX_INLINE Lanes FromBits(Ints a) { return reinterpret_cast<Floats>(a); }
/// Towards zero. What does not fit becomes the lowest integer.
GX_INLINE Ints Truncate(Lanes a) { return GX_PROCESSOR(cvttps2dq)(a.v); }
GX_INLINE Lanes FromInts(Ints a) { return __builtin_convertvector(a, Floats); }

/// `yes` where a < b, else `no`; so `no` where either is not a number.
GX_INLINE Lanes IfLessC(Lanes a, Lanes b, Lanes yes, Lanes no) { return a.v < b.v ? yes.v : no.v; }
/// b where a is negative or not a number, else c.
GX_INLINE Lanes CmpC(Lanes a, Lanes b, Lanes c) { return Floats{} <= a.v ? c.v : b.v; }
/// b where either is not a number, or both are zeros.
GX_INLINE Lanes MaxC(Lanes a, Lanes b) { return GX_PROCESSOR(maxps)(a.v, b.v); }
GX_INLINE Lanes MinC(Lanes a, Lanes b) { return GX_PROCESSOR(minps)(a.v, b.v); }
GX_INLINE Lanes SqrtC(Lanes a) { return GX_PROCESSOR(sqrtps)(a.v); }

/// a x b + c, rounded once where the processor fuses.
GX_INLINE Lanes MadC(Lanes a, Lanes b, Lanes c) {
#ifdef GX_FUSED
    return GX_PROCESSOR(vfmaddps)(a.v, b.v, c.v);
#else
    return a * b + c;
#endif
}

/// In any rounding mode. Without SSE4.1, what 32 bits cannot hold becomes the lowest integer.
GX_INLINE Lanes FlrC(Lanes a) {
#ifdef __SSE4_1__
    constexpr int kDownQuietly = 9;
    return GX_PROCESSOR(roundps)(a.v, kDownQuietly);
#else
    const Ints whole = Truncate(a);
    return FromInts(whole + ((a.v < FromInts(whole).v) & (whole != INT32_MIN)));
#endif
}

// The sums of a dot product, in the order in which each instruction set's own instructions add.
#if defined __SSE4_1__
GX_INLINE Lanes SumOfThree(Pixel p) { return (p.x + p.y) + (p.z + 0.0f); }
GX_INLINE Lanes SumOfThreeAndOffset(Pixel p, Lanes offset) { return (p.x + p.y) + (p.z + offset); }
#elif defined __SSE3__
GX_INLINE Lanes SumOfThree(Pixel p) { return (0.0f + p.x) + (p.y + p.z); }
GX_INLINE Lanes SumOfThreeAndOffset(Pixel p, Lanes offset) { return ((0.0f + offset) + p.x) + (p.y + p.z); }
#else
GX_INLINE Lanes SumOfThree(Pixel p) { return (p.x + p.z) + p.y; }
GX_INLINE Lanes SumOfThreeAndOffset(Pixel p, Lanes offset) { return SumOfThree(p) + offset; }
#endif

#ifdef __AVX2__
// The C library's own forms for eight floats. They need rounding to nearest, so the older sets cannot use theirs.
extern "C" Floats _ZGVdN8v_sinf(Floats);
extern "C" Floats _ZGVdN8v_cosf(Floats);
GX_INLINE Lanes SinC(Lanes a) { return _ZGVdN8v_sinf(a.v); }
GX_INLINE Lanes CosC(Lanes a) { return _ZGVdN8v_cosf(a.v); }
#else
GX_INLINE Lanes SinC(Lanes a) {
    for (int i = 0; i < kLanes; ++i) a.v[i] = __builtin_sinf(a.v[i]);
    return a;
}
GX_INLINE Lanes CosC(Lanes a) {
    for (int i = 0; i < kLanes; ++i) a.v[i] = __builtin_cosf(a.v[i]);
    return a;
}
#endif

} // namespace
