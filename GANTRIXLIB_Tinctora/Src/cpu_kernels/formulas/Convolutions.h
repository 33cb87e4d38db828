#pragma once

// Weighted sums over a pixel's neighbours. A name that ends in V is the second pass of the one that ends in H.

#include "cpu_kernels/formulas/Taps.h"

GX_INLINE Pixel Convolve(Site s) { return Sum3x3(s, kTapInput, 0); }
GX_INLINE Pixel ConvolveAware(Site s) {
    return WithInputAlpha(s, FromDisplayLike(ColorMode(s), Sum3x3(s, kTapDisplayLike, 0)));
}

GX_INLINE Pixel ConvolveH(Site s) { return LineSum(s, 1, 0, kShortReach); }
GX_INLINE Pixel ConvolveV(Site s) { return LineSum(s, 0, 1, kShortReach); }

enum { kBloomThreshold = kLongReach + 1, kBloomIntensity, kBloomBlend };
GX_INLINE Pixel BloomH(Site s) {
    return AnyLineSum(s, 1, 0, kLongReach, kEveryComponent, true, Parameter(s, kBloomThreshold));
}
/// Its threshold is given negated.
GX_INLINE Pixel BloomV(Site s) {
    const Pixel glow = LineSum(s, 0, 1, kLongReach) + Parameter(s, kBloomThreshold), source = Original(s, 0, 0);
    return Lrp(Parameter(s, kBloomBlend), Mad(glow, Parameter(s, kBloomIntensity), source), source);
}

enum { kGlowAmplification = kShortReach + 1 };
GX_INLINE Pixel OverRangeGlowH(Site s) { return AnyLineSum(s, 1, 0, kShortReach, kEveryComponent, true, 1.0f); }
GX_INLINE Pixel OverRangeGlowV(Site s) {
    return Mad(Max(ConvolveV(s) - 1.0f, 0.0f), Parameter(s, kGlowAmplification), Min(Original(s, 0, 0), 1.0f));
}

enum { kDay2NiteBleach = kShortReach + 1 };
GX_INLINE Lanes BlurredNightVision(Site s, int component) {
    // What lies below black is no light: the formulas would make it bright.
    const Pixel blurred = AnyLineSum(s, 1, 0, kShortReach, component, true, 0.0f);
    const Lanes l = 0.5f * (blurred.x + blurred.y + blurred.z);
    const Pixel bleached = 2.0f * Mad(0.75f, blurred * l - l * l, l * l);
    const Pixel xyz = NightXyz(Lrp(Parameter(s, kDay2NiteBleach), bleached, blurred));
    return NightVision(Rgb(MaxC(xyz.x, 0.001f), xyz.y, xyz.z));
}
/// Two blurs, by the x and the y of the weights.
GX_INLINE Pixel Day2NiteH(Site s) { return MakePixel(BlurredNightVision(s, 0), BlurredNightVision(s, 1), 0.0f, 0.0f); }

enum { kDay2NiteTone = kShortReach + 1, kDay2NiteDesaturation };
GX_INLINE Pixel Day2NiteV(Site s) {
    const Pixel blurs = ConvolveV(s), source = Original(s, 0, 0);
    const Lanes detail = blurs.x - blurs.y;
    const Lanes night = LrpC(SatC(PowC(MaxC(detail, 0.001f), 0.8f) / detail), blurs.x, blurs.y);
    const Lanes around = 0.25f * Luma601(source + Original(s, -1, 0) + Original(s, 0, -1) + Original(s, 1, 1));
    const Pixel day = Sat(around + Parameter(s, kDay2NiteDesaturation));
    return WithAlpha(Lrp(day, source, night * Parameter(s, kDay2NiteTone)), source.w);
}
