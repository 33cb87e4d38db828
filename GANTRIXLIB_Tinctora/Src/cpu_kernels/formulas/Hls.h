#pragma once

// Hue, lightness and saturation, each from 0 to 1, as x, y and z.

#include "cpu_kernels/formulas/Common.h"

/// Of the colour cut to the unit cube. Grey has the hue of green, and black an infinite saturation: see `IfGrey`.
GX_INLINE Pixel ToHlsForKeys(Pixel c) {
    const Lanes high = SatC(Largest(c)), low = SatC(Smallest(c));
    const Lanes chroma = MaxC(high - low, 1e-10f), sum = high + low, lightness = sum * 0.5f;
    const Pixel k = Sat(c);
    const Lanes sixth = RcpC(chroma) * (1.0f / 6.0f);
    const Lanes redOrBlue = CmpC(c.x - high, MadC(k.x - k.y, sixth, 0.6666666667f), (k.y - k.z) * sixth);
    const Lanes hue = CmpC(c.y - high, redOrBlue, MadC(k.z - k.x, sixth, 0.3333333333f));
    return Rgb(FrcC(hue), lightness, chroma / CmpC(0.5f - lightness, 2.000001f - sum, sum));
}

/// The same, but black is not saturated.
GX_INLINE Pixel ToHls(Pixel c) {
    const Pixel hls = ToHlsForKeys(c);
    return Rgb(hls.x, hls.y, IfLessC(0.0f, hls.y, hls.z, 0.0f));
}

/// Chooses for black, grey and white, which have neither hue nor saturation. Rounding may have tinted them, most of all
/// in keys of HDR.
GX_INLINE Lanes IfGrey(Pixel c, Lanes grey, Lanes coloured) {
    return IfLessC(SatC(Largest(c)) - SatC(Smallest(c)), 2e-5f, grey, coloured);
}

/// The colour of `hls` + `shift`. Hue wraps, the others stop at their ends.
GX_INLINE Pixel FromShiftedHls(Pixel hls, Pixel shift) {
    const Lanes h = FrcC(hls.x + shift.x), l = SatC(hls.y + shift.y), saturation = SatC(hls.z + shift.z);
    const Lanes high = CmpC(l - 0.5f, MadC(saturation, l, l), MadC(-saturation, l, l) + saturation);
    const Pixel distance = Abs(h - Rgb(0.5f, 0.3333333333f, 0.6666666667f));
    return LrpS(Sat(Mad(distance, Rgb(6.0f, -6.0f, -6.0f), Rgb(-1.0f, 2.0f, 2.0f))), high, MadC(2.0f, l, -high));
}

/// The sum of each range's shifted colour, by weight. Three parameters in a row hold the ranges' shifts of H, L and S.
GX_INLINE Pixel ShiftedByRange(Site s, Pixel c, int shifts, int count, Pixel weights) {
    const Pixel hls = ToHls(c);
    Pixel sum = 0.0f;
    for (int k = 0; k < count; ++k) {
        const Pixel shift = Rgb(Component(Parameter(s, shifts), k), Component(Parameter(s, shifts + 1), k),
                                Component(Parameter(s, shifts + 2), k));
        sum = Mad(Component(weights, k), FromShiftedHls(hls, shift), sum);
    }
    return sum;
}

/// How much a colour belongs to a key: the product of the three curves of the table on unit 2. For greys, the table's w
/// stands in for that of the hue. It is the same everywhere.
GX_INLINE Lanes KeyOf(Site s, Pixel c) {
    const Pixel hls = ToHlsForKeys(c), bySaturation = CurvesAt(s, 2, 0.125f, IfGrey(c, 0.0f, hls.z));
    const Lanes byHue = CurvesAt(s, 2, 0.125f, hls.x).x, byLightness = CurvesAt(s, 2, 0.125f, hls.y).y;
    return IfGrey(c, bySaturation.w, byHue) * byLightness * bySaturation.z;
}
