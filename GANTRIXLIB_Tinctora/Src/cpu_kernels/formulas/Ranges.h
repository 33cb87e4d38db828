#pragma once

// Corrections that reach only a range of hue, lightness and saturation. The qualifier's parameters follow the
// correction's.

#include "cpu_kernels/formulas/Steps.h"
#include "cpu_kernels/formulas/Taps.h"

enum { kQualifierMiddle, kQualifierTolerance, kQualifierRcpTolerance, kQualifierRangeCount };

/// Greys have no hue. Where nearly all hues qualify they do too, or they would stand out among their neighbours: wholly
/// when a tenth of the circle is left out, and not at all from two tenths on.
GX_INLINE Lanes ShareOfGreys(Lanes tolerance, Lanes rcpSoftness) {
    const Lanes unselected = 1.0f - SatC((tolerance - 0.5f) * rcpSoftness), beyond = MaxC(0.5f - tolerance, 0.0f);
    return SatC(2.0f - 10.0f * MadC(2.0f, beyond, unselected * unselected * RcpC(rcpSoftness)));
}

/// From 0 to 1, of the picture smoothed with the 3 x 3 weights.
GX_INLINE Lanes QualifierApart(Site s, int kind, int range, int weights) {
    const Pixel smoothed = Sum3x3(s, kind, weights), tolerance = Parameter(s, range + kQualifierTolerance),
                rcpTolerance = Parameter(s, range + kQualifierRcpTolerance);
    const Pixel d = Abs(ToHls(smoothed) - Parameter(s, range + kQualifierMiddle));
    const Pixel distance = Rgb(MinC(AbsC(d.x - 1.0f), d.x), d.y, d.z);
    const Pixel m = Sat((tolerance - distance) * rcpTolerance);
    return IfGrey(smoothed, ShareOfGreys(tolerance.x, rcpTolerance.x), m.x) * m.y * m.z;
}
GX_INLINE Lanes Qualifier(Site s, int first) {
    return QualifierApart(s, kTapInput, first, first + kQualifierRangeCount);
}
GX_INLINE Pixel Qualified(Site s, int first, Pixel corrected) {
    return Lrp(Qualifier(s, first), corrected, Input(s, 0, 0));
}

enum {
    kAfterOne = 1,
    kAfterContrast = kContrastGain + 1,
    kAfterSaturationGain = kSaturationGainLuma + 1,
    kAfterBlur = kShortReach + 1
};

GX_INLINE Pixel GainInRange(Site s) { return Qualified(s, kAfterOne, Gain(s)); }
GX_INLINE Pixel OffsetInRange(Site s) { return Qualified(s, kAfterOne, Offset(s)); }
GX_INLINE Pixel ContrastInRange(Site s) { return Qualified(s, kAfterContrast, Contrast(s)); }
GX_INLINE Pixel HlsInRange(Site s) { return WithInputAlpha(s, Qualified(s, kAfterOne, HlsShift(s))); }
GX_INLINE Pixel SaturationGainInRange(Site s) {
    return WithInputAlpha(s, Qualified(s, kAfterSaturationGain, SaturationGain(s)));
}
/// The vertical pass of a blur.
GX_INLINE Pixel BlurInRange(Site s) {
    return Lrp(QualifierApart(s, kTapOriginal, kAfterBlur, (int)kAfterBlur + kQualifierRangeCount),
               LineSum(s, 0, 1, kShortReach), Original(s, 0, 0));
}

// With four ranges: low, mid, high, and the qualified one, which takes its share from the others.

GX_INLINE Pixel FourWeights(Pixel three, Lanes qualified) { return WithAlpha(three * (1.0f - qualified), qualified); }

enum { kFourGains, kFourOffsets = 4, kFourShifts = 8, kFourCrossovers = 11, kFourQualifier = 14 };

GX_INLINE Pixel GradedInFourRanges(Site s, bool contrastFirst) {
    Pixel c = Input(s, 0, 0);
    const Pixel weights = FourWeights(RangeWeights(s, kFourCrossovers, Luma601(c)), Qualifier(s, kFourQualifier));
    if (!contrastFirst) c = ShiftedByRange(s, c, kFourShifts, 4, weights);
    c = GainAndOffsetByRange(s, c - 0.5f, kFourGains, kFourOffsets, 4, weights);
    return WithInputAlpha(s, contrastFirst ? ShiftedByRange(s, c, kFourShifts, 4, weights) : c);
}
GX_INLINE Pixel Grading(Site s) { return GradedInFourRanges(s, true); }
GX_INLINE Pixel HlsContrastLMHC(Site s) { return GradedInFourRanges(s, false); }

enum { kFourSatCrossovers = 8, kFourSatRange = 11, kFourSatSaturations = 14, kFourSatLuma, kFourSatSmoothing };
GX_INLINE Pixel SaturationContrastLMHC(Site s) {
    const Pixel c = Input(s, 0, 0), luma = Parameter(s, kFourSatLuma);
    const Pixel weights = FourWeights(RangeWeights(s, kFourSatCrossovers, Dp3C(c, luma)),
                                      QualifierApart(s, kTapInput, kFourSatRange, kFourSatSmoothing));
    Pixel sum = 0.0f;
    for (int k = 0; k < 4; ++k) {
        const Pixel saturated = Saturated(c, luma, Component(Parameter(s, kFourSatSaturations), k));
        sum = Mad(Component(weights, k), Mad(saturated, Parameter(s, kFourGains + k), Parameter(s, kFourOffsets + k)),
                  sum);
    }
    return WithAlpha(sum, c.w);
}
