#pragma once

/** The arithmetic of the vector machine, in what C++ and OpenCL C share; `Lanes.h` or the OpenCL prelude comes first.
 *
 *  A name that ends in C works on one component, its twin on all four. Each step rounds once, in the order written. */

#ifdef __cplusplus
namespace {
#endif

GX_INLINE Lanes MovC(Lanes a) { return a; }
GX_INLINE Lanes NegC(Lanes a) { return -a; }
GX_INLINE Lanes AbsC(Lanes a) { return FromBits(BitsOf(a) & 0x7FFFFFFF); }
GX_INLINE Lanes AddC(Lanes a, Lanes b) { return a + b; }
GX_INLINE Lanes SubC(Lanes a, Lanes b) { return a - b; }
GX_INLINE Lanes MulC(Lanes a, Lanes b) { return a * b; }
GX_INLINE Lanes RcpC(Lanes a) { return 1.0f / a; }
GX_INLINE Lanes RsqC(Lanes a) { return 1.0f / SqrtC(a); }
GX_INLINE Lanes FrcC(Lanes a) { return a - FlrC(a); }
/// Not-a-number becomes `low`.
GX_INLINE Lanes ClampC(Lanes a, Lanes low, Lanes high) { return MinC(MaxC(a, low), high); }
GX_INLINE Lanes SatC(Lanes a) { return ClampC(a, 0.0f, 1.0f); }
GX_INLINE Lanes SltC(Lanes a, Lanes b) { return IfLessC(a, b, 1.0f, 0.0f); }
GX_INLINE Lanes SgeC(Lanes a, Lanes b) { return IfLessC(a, b, 0.0f, 1.0f); }
/// b where a is 1, c where it is 0.
GX_INLINE Lanes LrpC(Lanes a, Lanes b, Lanes c) { return MadC(1.0f - a, c, a * b); }

/// -126 for what is not positive.
GX_INLINE Lanes Lg2C(Lanes a) {
    const float kSmallestNormal = 0x1p-126f, kLog2OfE = 0x1.715476p0f;
    const Ints bits = BitsOf(MaxC(a, kSmallestNormal));
    // A mantissa from 0.707 to 1.414. From 1 to 2 the series is off by 2e-5 just below a power of two, which is where
    // PQ needs it, 79 times enlarged.
    const int kRootOfHalf = 0x3F3504F3;
    const Ints exponent = (bits - kRootOfHalf) >> 23;
    const Lanes mantissa = FromBits(bits - exponent * (1 << 23));
    const Lanes ratio = (mantissa - 1.0f) / (mantissa + 1.0f);
    const Lanes z = ratio + ratio, w = z * z;
    const Lanes r = MadC(MadC(-0x1.9443dep-1f, w, 0x1.062fc8p4f), w, -0x1.009062p6f);
    const Lanes s = MadC(MadC(-0x1.1d60d4p5f, w, 0x1.381802p8f), w, -0x1.80d892p9f);
    return MadC(w * r / s * z, kLog2OfE, MadC(z, kLog2OfE, FromInts(exponent)));
}

/// 0 for a base that is not positive, whatever the exponent; never infinite.
GX_INLINE Lanes PowC(Lanes a, Lanes b) {
    const float kLimit = 0x1.fdfffep6f;
    const Lanes y = MaxC(MinC(Lg2C(a) * b, kLimit), -kLimit);
    const Lanes h = y + 0.5f;
    const Lanes n = FromInts(Truncate(h)) - IfLessC(0.0f, h, 0.0f, 1.0f);
    const Lanes f = y - n, g = f * f;
    const Lanes p = f * MadC(MadC(0x1.7a5c86p-6f, g, 0x1.433baap4f), g, 0x1.7a7a0ap10f);
    const Lanes ratio = p / (MadC(0x1.d25e50p7f, g, 0x1.110362p12f) - p);
    const Lanes scale = IfLessC(0.0f, a, FromBits((Truncate(n) + 127) << 23), 0.0f);
#ifdef GX_FUSED
    return MadC(ratio + ratio, scale, scale);
#else
    return (1.0f + (ratio + ratio)) * scale;
#endif
}

#define GX_ON_FOUR_1(Name)                                                                                             \
    GX_INLINE Pixel Name(Pixel a) { return MakePixel(Name##C(a.x), Name##C(a.y), Name##C(a.z), Name##C(a.w)); }
#define GX_ON_FOUR_2(Name)                                                                                             \
    GX_INLINE Pixel Name(Pixel a, Pixel b) {                                                                           \
        return MakePixel(Name##C(a.x, b.x), Name##C(a.y, b.y), Name##C(a.z, b.z), Name##C(a.w, b.w));                  \
    }
#define GX_ON_FOUR_3(Name)                                                                                             \
    GX_INLINE Pixel Name(Pixel a, Pixel b, Pixel c) {                                                                  \
        return MakePixel(Name##C(a.x, b.x, c.x), Name##C(a.y, b.y, c.y), Name##C(a.z, b.z, c.z),                       \
                         Name##C(a.w, b.w, c.w));                                                                      \
    }

// A component that nobody uses costs nothing.
GX_ON_FOUR_1(Mov)
GX_ON_FOUR_1(Neg)
GX_ON_FOUR_1(Abs)
GX_ON_FOUR_1(Sat)
GX_ON_FOUR_1(Flr)
GX_ON_FOUR_1(Frc)
GX_ON_FOUR_1(Lg2)
GX_ON_FOUR_2(Add)
GX_ON_FOUR_2(Sub)
GX_ON_FOUR_2(Mul)
GX_ON_FOUR_2(Max)
GX_ON_FOUR_2(Min)
GX_ON_FOUR_2(Sge)
GX_ON_FOUR_2(Slt)
GX_ON_FOUR_2(Pow)
GX_ON_FOUR_3(Mad)
GX_ON_FOUR_3(Lrp)
GX_ON_FOUR_3(Cmp)
GX_ON_FOUR_3(Clamp)

GX_INLINE Pixel Splat(Lanes a) { return MakePixel(a, a, a, a); }
GX_INLINE Pixel DupXY(Pixel a) { return MakePixel(a.x, a.y, a.x, a.y); }
GX_INLINE Pixel DupZW(Pixel a) { return MakePixel(a.z, a.w, a.z, a.w); }
GX_INLINE Pixel WithAlpha(Pixel a, Lanes alpha) { return MakePixel(a.x, a.y, a.z, alpha); }
GX_INLINE Pixel Rcp(Lanes a) { return Splat(RcpC(a)); }
GX_INLINE Pixel Rsq(Lanes a) { return Splat(RsqC(a)); }
GX_INLINE Pixel LrpS(Pixel a, Lanes b, Lanes c) { return Lrp(a, Splat(b), Splat(c)); }

GX_INLINE Lanes Dp3C(Pixel a, Pixel b) { return SumOfThree(a * b); }
GX_INLINE Pixel Dp3(Pixel a, Pixel b) { return Splat(Dp3C(a, b)); }
/// Of three components, plus b.w.
GX_INLINE Lanes DphC(Pixel a, Pixel b) { return SumOfThreeAndOffset(a * b, b.w); }
GX_INLINE Lanes Dp4C(Pixel a, Pixel b) {
    const Pixel p = a * b;
    return (p.x + p.y) + (p.z + p.w);
}
GX_INLINE Pixel Xpd(Pixel a, Pixel b) {
    return MakePixel(a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x, a.x * b.x - a.x * b.x);
}

#ifdef __cplusplus
} // namespace
#endif
