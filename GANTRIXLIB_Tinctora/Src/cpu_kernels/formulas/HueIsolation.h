#pragma once

// Shows where one hue lies in a picture, by taking the colour out of all others.

#include "cpu_kernels/formulas/Common.h"

/// From 0 to 1, of the colour cut to the unit cube; -1 for grey. Red wins ties, and what is almost grey counts as red.
GX_INLINE Lanes HueFraction(Pixel c) {
    const Pixel k = Sat(c);
    const Lanes high = Largest(k), chroma = high - Smallest(k);
    const Lanes greenOrBlue = IfLessC(high - k.y, 1e-6f, (k.z - k.x) / chroma + 2.0f, (k.x - k.y) / chroma + 4.0f);
    const Lanes hue = FrcC(IfLessC(high - k.x, 1e-6f, (k.y - k.z) / chroma, greenOrBlue) * (1.0f / 6.0f));
    return IfLessC(Smallest(c), Largest(c), IfLessC(1e-6f, chroma, hue, 0.0f), -1.0f);
}

GX_INLINE Lanes AbsLuma(Pixel c, Pixel weights) { return Dp3C(Abs(c), weights); }

GX_INLINE Pixel MixWithLightness(Pixel c, Lanes saturation) {
    return WithAlpha(Lrp(saturation, c, (Smallest(c) + Largest(c)) * 0.5f), c.w);
}

GX_INLINE Pixel MixWithLightnessKeepLuma(Pixel c, Lanes saturation, Pixel weights) {
    const Pixel mixed = MixWithLightness(c, saturation);
    const Lanes gain = MaxC(AbsLuma(c, weights), 1e-8f) / MaxC(AbsLuma(mixed, weights), 1e-8f);
    return WithAlpha(mixed * ClampC(gain, 0.6666667f, 2.5f), c.w);
}

/// In widths from the wanted hue, around the circle: up to 1 is inside. Grey is outside, and so is all of a negative
/// hue.
GX_INLINE Lanes HueDistance(Pixel c, Lanes hue, Lanes width) {
    const Lanes own = HueFraction(c), apart = AbsC(hue - own);
    return CmpC(MinC(hue, own), 2.0f, MinC(apart, 1.0f - apart) / width);
}

GX_INLINE Pixel Isolated(Pixel c, Pixel weights, Lanes distance) {
    return MixWithLightnessKeepLuma(c, SatC(CosC(MinC(distance, 1.0f) * 1.5707964f)), weights);
}
