/*
 * Computes a pixel of the basic correction, with option bits that turn the steps on.
 * BasicCorrectionOf runs them in a fixed order: exposure, then tone and specular, then the
 * temperature and tint factors, then saturation. The entry points at the end only fix the
 * generation and whether the form is colour-aware.
 */
#pragma once

// The three generations of the panel's basic correction.

#include "cpu_kernels/formulas/PanelSteps.h"

// Bit numbers in the strip's nOptions, so the order must match the option bytes, and
// kBasicOptionCount must stay last.
enum {
    kBasicHDR,
    kBasicWithTempTint,
    kBasicWithExposure,
    kBasicWithTone,
    kBasicSaturationPlus,
    kBasicSaturationMinus,
    kBasicWithSpecular,
    kBasicWithBlacksWhites,
    kBasicOptionCount
};
// Indices into the strip's parameters; each must agree with the nIndex that the binder gives its
// variable.
enum {
    kBasicTempTint,
    kBasicSaturation,
    kBasicLuma,
    kBasicMax,
    kBasicScale,
    kBasicHDRExposure,
    kBasicSpecular,
    kBasicMin,
    kBasicBlacks,
    kBasicWhites,
    kBasicOne,
    kBasicZero
};

/// The first generation: a gain and an offset by luma, as the x and y of table and limits, or for `tone` as z and w.
GX_INLINE Pixel WithGainByLuma(Site s, bool tone, Pixel c) {
    const int gain = tone ? 2 : 0, offset = gain + 1;
    const Pixel weights = Parameter(s, kBasicLuma), low = Parameter(s, kBasicMin), high = Parameter(s, kBasicMax);
    const Pixel line = CurvesAt(s, 2, 0.25f, Root24C(Dp3C(c, weights)));
    const Pixel moved = Mad(Component(line, gain), c, Component(line, offset));
    // What has left the gamut is drawn back towards its grey.
    const Lanes least = Smallest(moved), luma = SatC(Dp3C(moved, weights));
    // Scales the distance from luma so that the least component lands on its clipped value. With
    // luma 0.5 and least -0.1 the factor is 0.5 / 0.6, and -0.1 becomes 0. If least is already
    // between 0 and luma, the factor is 1. The 1e-10 avoids a division by zero for a grey.
    const Pixel inside = Mad(moved - luma, (luma - SatC(least)) / MaxC(luma - least, 1e-10f), luma);
    return ByZone(c, 0.0f, 1.0f, Mad(Component(low, gain), c, Component(low, offset)), inside,
                  Mad(Component(high, gain), c, Component(high, offset)));
}

GX_INLINE Pixel WithExposureCurve(Site s, Pixel c) {
    // The part that the curve's range leaves out: 1.5 gives 0.5, -0.25 gives -0.25, and 0.4 gives
    // 0.
    const Pixel excess = c - Sat(c);
    return WithHueOf(c, OneCurve(s, 0.5f, 0, Root24(c)) + Cmp(excess, excess, excess * Parameter(s, kBasicMax).x));
}

GX_INLINE Pixel WithToneCurve(Site s, bool aware, Pixel c) {
    // The aware form takes the ends of its range from parameters instead of 0 and 1. The excess is
    // added back unscaled.
    const Pixel excess = c - (aware ? Clamp(c, Parameter(s, kBasicZero), Parameter(s, kBasicOne)) : Sat(c));
    return WithHueOf(c, OneCurve(s, 0.5f, 1, SignalOf(s, aware, c)) + excess);
}

GX_INLINE Pixel WithTone(Site s, int generation, bool aware, Pixel c) {
    const bool scaled = !aware && Option(s, kBasicHDR);
    // Scaled before it is kept, so that WithSpecular gets both colours on the same scale. The
    // result is multiplied by y at the end, which undoes this only if y is the reciprocal of x.
    const Pixel before = scaled ? c * Parameter(s, kBasicScale).x : c;
    c = before;
    if (Option(s, kBasicWithTone)) c = generation == 1 ? WithGainByLuma(s, true, c) : WithToneCurve(s, aware, c);
    if (Option(s, kBasicWithSpecular)) {
        Lanes white = 1.0f;
        // What the high line of WithGainByLuma makes of an input of 1 for tone: with z 0.5 and w
        // 0.6, white is 1.1.
        if (generation == 1) white = Parameter(s, kBasicMax).z + Parameter(s, kBasicMax).w;
        c = WithSpecular(before, c, Parameter(s, kBasicSpecular).x, white);
    }
    return scaled ? c * Parameter(s, kBasicScale).y : c;
}

GX_INLINE Pixel BasicCorrectionOf(Site s, int generation, bool aware) {
    Pixel c = Input(s, 0, 0);
    // Works out as 1 + blacks * (whites * c - 1). With whites 1 and blacks 1.2, an input of 0
    // becomes -0.2 and 1 stays 1.
    if (generation == 3 && Option(s, kBasicWithBlacksWhites))
        c = Mad(Parameter(s, kBasicBlacks).x, Mad(Parameter(s, kBasicWhites).x, c, -1.0f), 1.0f);
    if (Option(s, kBasicWithExposure)) {
        if (aware || Option(s, kBasicHDR))
            c *= Parameter(s, kBasicHDRExposure).x;
        else
            c = generation == 1 ? WithGainByLuma(s, false, c) : WithExposureCurve(s, c);
    }
    // The aware first generation ends here, so its tone, specular, temperature and saturation
    // options have no effect.
    if (generation == 1 && aware) return WithInputAlpha(s, c);

    if (Option(s, kBasicWithTone) || Option(s, kBasicWithSpecular)) c = WithTone(s, generation, aware, c);
    if (Option(s, kBasicWithTempTint)) c *= Parameter(s, kBasicTempTint);
    // Filled by position, so this list must follow the order of the fields in SaturationSetup.
    // Only the last two values depend on the generation.
    const SaturationSetup saturation = {
        kBasicSaturationPlus,           kBasicSaturationMinus,  kBasicLuma, kBasicSaturation, 2,
        generation == 1 ? 0.75f : 0.5f, generation == 1 ? 0 : 2};
    return WithInputAlpha(s, WithSaturationOfSignal(s, aware, saturation, c));
}

GX_INLINE Pixel BasicCorrection(Site s) { return BasicCorrectionOf(s, 1, false); }
GX_INLINE Pixel BasicCorrectionAware(Site s) { return BasicCorrectionOf(s, 1, true); }
GX_INLINE Pixel BasicCorrection2(Site s) { return BasicCorrectionOf(s, 2, false); }
// Differs from the second generation only in the blacks and whites step.
GX_INLINE Pixel BasicCorrection3(Site s) { return BasicCorrectionOf(s, 3, false); }
GX_INLINE Pixel BasicCorrection3Aware(Site s) { return BasicCorrectionOf(s, 3, true); }
