#pragma once

// A secondary correction in four passes, of which the first is that of the degrain; and the keyer.

#include "cpu_kernels/formulas/Repairs.h"

enum { kPass2Invert, kPass2MaxDiff, kPass2Strength };
/// The source's colour, with the key of the smoothed one as its alpha.
GX_INLINE Pixel SecondaryPass2(Site s) {
    const Lanes key = KeyOf(s, Degrained(s, kPass2MaxDiff, kPass2Strength));
    return WithAlpha(Original(s, 0, 0), LrpC(Parameter(s, kPass2Invert).x, 1.0f - key, key));
}

/// The components of `weights` belong to the distances 1 to 4.
GX_INLINE Lanes BlurredAlpha(Site s, int dx, int dy, Pixel weights, Lanes invSum) {
    Lanes sum = Input(s, 0, 0).w;
    for (int k = 1; k <= kShortReach; ++k)
        sum = MadC(Component(weights, k - 1), Input(s, k * dx, k * dy).w + Input(s, -k * dx, -k * dy).w, sum);
    return sum * invSum;
}

enum { kPass3Weights, kPass3InvSum };
GX_INLINE Pixel SecondaryPass3(Site s) {
    return WithAlpha(Input(s, 0, 0), BlurredAlpha(s, 1, 0, Parameter(s, kPass3Weights), Parameter(s, kPass3InvSum).w));
}

enum {
    kPass4Offset,
    kPass4Gamma,
    kPass4Gain,
    kPass4Weights,
    kPass4InvSum,
    kPass4OutsideGain,
    kPass4OutsideOffset,
    kPass4Luma,
    kPass4Saturation,
    kPass4PostSaturation
};
GX_INLINE Pixel SecondaryPass4(Site s) {
    const Pixel c = Input(s, 0, 0), luma = Parameter(s, kPass4Luma);
    const Lanes key = BlurredAlpha(s, 0, 1, Parameter(s, kPass4Weights), Parameter(s, kPass4InvSum).w);
    Pixel inside =
        Mad(Saturated(c, luma, Parameter(s, kPass4Saturation)), Parameter(s, kPass4Gain), Parameter(s, kPass4Offset));
    inside = Saturated(SignedPow(inside, Parameter(s, kPass4Gamma)), luma, Parameter(s, kPass4PostSaturation));
    const Pixel outside = Mad(c, Parameter(s, kPass4OutsideGain), Parameter(s, kPass4OutsideOffset));
    return WithAlpha(Lrp(key, inside, outside), Original(s, 0, 0).w);
}

enum { kKeyerScreen, kKeyerScale, kKeyerRemap, kKeyerShowRange };
/// Remapped, a keyed pixel has 1000 + 1000 x key before the point and its colour behind it.
GX_INLINE Pixel Keyer(Site s) {
    const Pixel c = Input(s, 0, 0);
    const Lanes excess = CmpC(Parameter(s, kKeyerScreen).x, c.y - MaxC(c.x, c.z), c.z - MaxC(c.x, c.y));
    const Lanes key = SatC(SatC(excess) * Parameter(s, kKeyerScale).x);
    const Pixel packed = FlrC(LrpC(key, 2000.0f, 1000.0f)) + Sat(Min(c, 0.9995f));
    const Pixel shown = Lrp(Parameter(s, kKeyerShowRange), WithAlpha(c * (1.0f - key), c.w), WithAlpha(c, 1.0f - key));
    return Lrp(Parameter(s, kKeyerRemap), WithAlpha(Cmp(-key, packed, c), c.w), shown);
}
