#pragma once

// Between linear light and the signal of a working colour space. Alpha passes through.

#include "cpu_ops/Operations.h"

/// The magnitude, negative where `of` is.
GX_INLINE Lanes WithSignC(Lanes magnitude, Lanes of) { return CmpC(of, -1.0f, 1.0f) * magnitude; }
/// The power of the magnitude, with the sign kept.
GX_INLINE Lanes SignedPowC(Lanes x, Lanes exponent) { return WithSignC(PowC(AbsC(x), exponent), x); }
GX_ON_FOUR_2(SignedPow)

#define GX_ON_COLOR(Name)                                                                                              \
    GX_INLINE Pixel Name(Pixel c) { return MakePixel(Name##C(c.x), Name##C(c.y), Name##C(c.z), c.w); }

GX_INLINE Lanes Root24C(Lanes x) { return PowC(x, 0.416666666667f); }
GX_INLINE Lanes SignedRoot24C(Lanes x) { return WithSignC(Root24C(AbsC(x)), x); }
GX_INLINE Lanes SignedPow24C(Lanes x) { return SignedPowC(x, 2.4f); }

/// SMPTE ST 2084, of light from 0 to 1 for 10,000 cd/m².
GX_INLINE Lanes PQOfUnitC(Lanes x) {
    const Lanes p = PowC(AbsC(x), 0.1593017578125f);
    return WithSignC(PowC(MadC(p, 18.8515625f, 0.8359375f) * RcpC(MadC(p, 18.6875f, 1.0f)), 78.84375f), x);
}
/// Of light in cd/m².
GX_INLINE Lanes PQEncodeC(Lanes x) { return PQOfUnitC(x * 0.0001f); }
/// The curve has a pole at 1.992, which saturated colours can pass. From 1.9 on it stays all but flat.
GX_INLINE Lanes PQDecodeC(Lanes x) {
    const Lanes p = PowC(AbsC(x), 0.0126833135156f);
    const Lanes r = MaxC((p - 0.8359375f) * RcpC(MaxC(18.8515625f - p * 18.6875f, 0.0113f)), 0.0f);
    return WithSignC(PowC(r, 6.2773946360153f) * 10000.0f, x);
}

/// The BT.709 camera curve, stretched so that 1 shows as 10,000 cd/m² on a display of gamma 2.4.
GX_INLINE Lanes SceneToDisplayC(Lanes x) {
    const Lanes a = AbsC(x);
    const Lanes v = CmpC(a - 0.00033608f, a * 267.84f, MadC(1.099f, PowC(a * 59.520834f, 0.45f), -0.099f));
    return WithSignC(PowC(v, 2.4f) * 100.0f, x);
}
GX_INLINE Lanes DisplayToSceneC(Lanes x) {
    const Lanes v = PowC(AbsC(x) * 0.01f, 0.416666667f);
    const Lanes curved = PowC((v + 0.099f) * 0.9099181073703367f, 2.22222222222f) * 0.01680083985f;
    return WithSignC(CmpC(v - 0.0900156672f, v * 0.00373357228196f, curved), x);
}
GX_INLINE Lanes LinearToPQC(Lanes x) { return PQEncodeC(SceneToDisplayC(x)); }
GX_INLINE Lanes PQToLinearC(Lanes x) { return DisplayToSceneC(PQDecodeC(x)); }

/// ITU-R BT.2100.
GX_INLINE Lanes HLGEncodeC(Lanes x) {
    const Lanes a = AbsC(x);
    const Lanes logarithmic = MadC(Lg2C(MadC(a, 12.0f, -0.28466892f)) * 0.6931471805599f, 0.17883277f, 0.55991073f);
    return WithSignC(CmpC(a - 0.0833333333f, PowC(a * 3.0f, 0.5f), logarithmic), x);
}
GX_INLINE Lanes HLGDecodeC(Lanes x) {
    const Lanes a = AbsC(x);
    const Lanes exponential = (PowC(2.71828f, (a - 0.55991073f) * 5.59181631f) + 0.28466892f) * 0.08333333f;
    return WithSignC(CmpC(a - 0.5f, a * a * 0.3333333333f, exponential), x);
}

/// Its straight part goes on below zero.
GX_INLINE Lanes ACEScctEncodeC(Lanes x) {
    return CmpC(x - 0.0078125f, MadC(10.5402377416545f, x, 0.07290553419f), (Lg2C(x) + 9.72f) * 0.05707762557f);
}
GX_INLINE Lanes ACEScctDecodeC(Lanes x) {
    return CmpC(x - 0.1552511415525f, (x - 0.07290553419f) * 0.09487452033914f, PowC(2.0f, MadC(x, 17.52f, -9.72f)));
}

GX_ON_COLOR(Root24)
GX_ON_COLOR(SignedRoot24)
GX_ON_COLOR(SignedPow24)
GX_ON_COLOR(PQOfUnit)
GX_ON_COLOR(PQEncode)
GX_ON_COLOR(PQDecode)
GX_ON_COLOR(SceneToDisplay)
GX_ON_COLOR(DisplayToScene)
GX_ON_COLOR(LinearToPQ)
GX_ON_COLOR(PQToLinear)
GX_ON_COLOR(HLGEncode)
GX_ON_COLOR(HLGDecode)
GX_ON_COLOR(ACEScctEncode)
GX_ON_COLOR(ACEScctDecode)

/// As `GxColorMode`.
enum { kModePower24 = 1, kModeHLG = 2, kModePQ = 4, kModeACEScct = 8 };

GX_INLINE Pixel EncodeInlined(unsigned mode, Pixel c) {
    if (mode & kModePower24) return SignedRoot24(c);
    if (mode & kModeHLG) return HLGEncode(c);
    if (mode & kModePQ) return LinearToPQ(c);
    return mode & kModeACEScct ? ACEScctEncode(c) : c;
}
GX_CALLED Pixel EncodeColor(unsigned mode, Pixel c) { return EncodeInlined(mode, c); }
GX_CALLED Lanes EncodeGrey(unsigned mode, Lanes luma) { return EncodeInlined(mode, Splat(luma)).x; }

GX_CALLED Pixel DecodeColor(unsigned mode, Pixel c) {
    if (mode & kModePower24) return SignedPow24(c);
    if (mode & kModeHLG) return HLGDecode(c);
    if (mode & kModePQ) return PQToLinear(c);
    return mode & kModeACEScct ? ACEScctDecode(c) : c;
}

/// The signal, linearised as a display of gamma 2.4 would: there filters and curves act alike in every colour space.
GX_CALLED Pixel ToDisplayLike(unsigned mode, Pixel c) { return SignedPow24(EncodeColor(mode, c)); }
GX_CALLED Pixel FromDisplayLike(unsigned mode, Pixel c) { return DecodeColor(mode, SignedRoot24(c)); }
