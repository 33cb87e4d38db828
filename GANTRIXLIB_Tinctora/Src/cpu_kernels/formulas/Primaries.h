/*
 * Computes primary corrections per pixel, either uniformly or as a sum of low, mid and high
 * results weighted by the luma of the input. Weights come from a curve table in `Primary` and from
 * crossover parameters in the LMH kernels, and are taken before any grading, so a correction
 * cannot move a pixel into another range. The arithmetic runs over four components, so the kernels
 * put alpha back at the end; `ASCCombined` scales it instead.
 */
#pragma once

// Primary corrections, for the whole picture or by range of luma. A range's parameters follow each other: low, mid,
// high.

#include "cpu_kernels/formulas/Hls.h"

// Gains, offsets and gammas take three parameters in a row, here from 2, 5 and 8. Saturations take
// one parameter whose components are the ranges.
enum {
    kPrimaryLuma,
    kPrimarySaturations,
    kPrimaryGains,
    kPrimaryOffsets = kPrimaryGains + 3,
    kPrimaryGammas = kPrimaryOffsets + 3,
    kPrimaryPostSaturations = kPrimaryGammas + 3
};
enum {
    kPrimaryByRange,
    kPrimaryGammaOfRange,
    kPrimarySingleRange = kPrimaryGammaOfRange + 3,
    kPrimaryGamma,
    kPrimaryPostSaturation,
    kPrimaryPostSaturationOfRange,
    kPrimaryOptionCount = kPrimaryPostSaturationOfRange + 3
};

// The order is fixed: saturation, gain, offset, gamma, second saturation. Gain comes before
// offset, so 0.5 with gain 2 and offset 0.1 gives 1.1, not 1.2.
GX_INLINE Pixel PrimaryOfRange(Site s, Pixel c, int k, bool gamma, bool postSaturation) {
    const Pixel luma = Parameter(s, kPrimaryLuma);
    c = Mad(Saturated(c, luma, Component(Parameter(s, kPrimarySaturations), k)), Parameter(s, kPrimaryGains + k),
            Parameter(s, kPrimaryOffsets + k));
    if (gamma) c = SignedPow(c, Parameter(s, kPrimaryGammas + k));
    return postSaturation ? Saturated(c, luma, Component(Parameter(s, kPrimaryPostSaturations), k)) : c;
}

GX_INLINE Pixel Primary(Site s) {
    const Pixel c = Input(s, 0, 0);
    if (!Option(s, kPrimaryByRange)) {
        // Without either option the input passes through untouched. A single range uses the slots
        // of the low range, k = 0.
        if (!Option(s, kPrimarySingleRange)) return c;
        return WithAlpha(PrimaryOfRange(s, c, 0, Option(s, kPrimaryGamma), Option(s, kPrimaryPostSaturation)), c.w);
    }
    // The weights are used as read, without being normalised, so the table's three curves have to
    // add up to 1 if brightness is to be kept.
    const Pixel weights = CurvesAt(s, 2, 0.0625f, Dp3C(c, Parameter(s, kPrimaryLuma)));
    Pixel sum = 0.0f;
    for (int k = 0; k < 3; ++k) {
        // Every range starts from the same input `c`, not from the result of the one before.
        // Weights 0.25, 0.75 and 0 with results 0.2 and 0.6 for low and mid sum to 0.5.
        const Pixel graded =
            PrimaryOfRange(s, c, k, Option(s, kPrimaryGammaOfRange + k), Option(s, kPrimaryPostSaturationOfRange + k));
        sum = Mad(Component(weights, k), graded, sum);
    }
    return WithAlpha(sum, c.w);
}

enum {
    kSimplePreGain,
    kSimplePreOffset,
    kSimplePostGain,
    kSimplePostOffset,
    kSimpleLuma,
    kSimplePreSaturation,
    kSimplePostSaturation,
    kSimpleGamma
};
enum { kSimpleWithGamma, kSimpleWithPreSaturation, kSimpleWithPostSaturation, kSimpleOptionCount };

// Both gain and offset steps run whatever the options say, so a caller who wants one neutral must
// pass gain 1 and offset 0. Gamma, if on, lies between them.
GX_INLINE Pixel SimplePrimary(Site s) {
    const Pixel luma = Parameter(s, kSimpleLuma);
    Pixel c = Input(s, 0, 0);
    if (Option(s, kSimpleWithPreSaturation)) c = Saturated(c, luma, Parameter(s, kSimplePreSaturation));
    c = Mad(c, Parameter(s, kSimplePreGain), Parameter(s, kSimplePreOffset));
    if (Option(s, kSimpleWithGamma)) c = SignedPow(c, Parameter(s, kSimpleGamma));
    c = Mad(c, Parameter(s, kSimplePostGain), Parameter(s, kSimplePostOffset));
    if (Option(s, kSimpleWithPostSaturation)) c = Saturated(c, luma, Parameter(s, kSimplePostSaturation));
    return WithInputAlpha(s, c);
}

enum { kASCSlope, kASCOffset, kASCPower, kASCSaturation };
GX_INLINE Pixel ASCCombined(Site s) {
    const Pixel c = Input(s, 0, 0), saturation = Parameter(s, kASCSaturation);
    // Slope, offset, then power: 0.4 with slope 1.5, offset -0.1 and power 2 becomes 0.5 and then
    // 0.25. Saturation follows on the result, with the luma weights of Rec. 709.
    const Pixel graded = SignedPow(Mad(c, Parameter(s, kASCSlope), Parameter(s, kASCOffset)), Parameter(s, kASCPower));
    // The fourth component of the saturation parameter multiplies alpha, so it must be 1 for alpha
    // to survive.
    return WithAlpha(Saturated(graded, Rgb(0.2126f, 0.7152f, 0.0722f), saturation), c.w * saturation.w);
}

enum { kContrastLMHOffsets, kContrastLMHGains = 3, kContrastLMHCrossovers = 6 };
GX_INLINE Pixel ContrastLMH(Site s) {
    const Pixel c = Input(s, 0, 0), weights = RangeWeights(s, kContrastLMHCrossovers, Luma601(c));
    return WithAlpha(GainAndOffsetByRange(s, c, kContrastLMHGains, kContrastLMHOffsets, 3, weights), c.w);
}

/// Of the kernels with one value for each range.
enum { kLMHValues, kLMHCrossovers = 3 };
GX_INLINE Pixel GainLMH(Site s) {
    const Pixel c = Input(s, 0, 0);
    return WithAlpha(c * WeightedParameters(s, kLMHValues, 3, RangeWeights(s, kLMHCrossovers, Luma601(c))), c.w);
}
GX_INLINE Pixel OffsetLMH(Site s) {
    const Pixel c = Input(s, 0, 0), weights = RangeWeights(s, kLMHCrossovers, Luma601(c));
    // Equals the weighted sum of the colour plus each range's offset; the colour keeps its level
    // only where the weights add up to 1.
    return WithAlpha(Mad(c, weights.x + weights.y + weights.z, WeightedParameters(s, kLMHValues, 3, weights)), c.w);
}
GX_INLINE Pixel HlsLMH(Site s) {
    const Pixel c = Input(s, 0, 0);
    return WithAlpha(ShiftedByRange(s, c, kLMHValues, 3, RangeWeights(s, kLMHCrossovers, Luma601(c))), c.w);
}

enum { kSaturationLMHSaturations, kSaturationLMHGains = 3, kSaturationLMHLuma = 6, kSaturationLMHCrossovers };
GX_INLINE Pixel SaturationGainLMH(Site s) {
    const Pixel c = Input(s, 0, 0), luma = Parameter(s, kSaturationLMHLuma);
    // Ranges are split by the luma parameter that also drives the saturation, not by `Luma601` as
    // in the neighbouring kernels.
    const Pixel weights = RangeWeights(s, kSaturationLMHCrossovers, Dp3C(c, luma));
    Pixel sum = 0.0f;
    for (int k = 0; k < 3; ++k) {
        const Pixel saturated = Saturated(c, luma, Parameter(s, kSaturationLMHSaturations + k));
        sum = Mad(Component(weights, k), saturated * Parameter(s, kSaturationLMHGains + k), sum);
    }
    return WithAlpha(sum, c.w);
}

// Gains come first here and offsets second, the reverse of `ContrastLMH`.
enum { kContrastHlsGains, kContrastHlsOffsets = 3, kContrastHlsShifts = 6, kContrastHlsCrossovers = 9 };
GX_INLINE Pixel ContrastHlsLMH(Site s) {
    const Pixel c = Input(s, 0, 0), weights = RangeWeights(s, kContrastHlsCrossovers, Luma601(c));
    // Taking off 0.5 makes middle grey the pivot of the gains. The weights still belong to the
    // unshifted input and serve the HLS shift too.
    const Pixel contrasted = GainAndOffsetByRange(s, c - 0.5f, kContrastHlsGains, kContrastHlsOffsets, 3, weights);
    return WithAlpha(ShiftedByRange(s, contrasted, kContrastHlsShifts, 3, weights), c.w);
}
