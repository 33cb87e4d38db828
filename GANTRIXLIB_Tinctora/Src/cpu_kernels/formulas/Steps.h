/*
 * Colour corrections that each take one pixel of the input, at offset (0, 0), and never its
 * neighbours. An enum ahead of a function gives the parameter slots it reads, so the order of its
 * members is a layout that whoever fills the parameters must share. Gain, Offset and Contrast run
 * alpha through the same arithmetic as the colours.
 */
#pragma once

// Corrections of one step.

#include "cpu_kernels/formulas/Hls.h"

enum { kGainGain };
GX_INLINE Pixel Gain(Site s) { return Input(s, 0, 0) * Parameter(s, kGainGain); }

enum { kOffsetOffset };
GX_INLINE Pixel Offset(Site s) { return Input(s, 0, 0) + Parameter(s, kOffsetOffset); }

// Offset comes before gain here, the reverse of GainOffset's slots.
enum { kContrastOffset, kContrastGain };
GX_INLINE Pixel Contrast(Site s) {
    return Mad(Input(s, 0, 0), Parameter(s, kContrastGain), Parameter(s, kContrastOffset));
}

enum { kSaturationGainSaturation, kSaturationGainGain, kSaturationGainLuma };
GX_INLINE Pixel SaturationGainOf(Site s, Pixel c) {
    return Saturated(c, Parameter(s, kSaturationGainLuma), Parameter(s, kSaturationGainSaturation)) *
           Parameter(s, kSaturationGainGain);
}
GX_INLINE Pixel SaturationGain(Site s) { return WithInputAlpha(s, SaturationGainOf(s, Input(s, 0, 0))); }
// Shares SaturationGain's three slots and multiplies that result by the pixel's own luma.
GX_INLINE Pixel BleachBypass(Site s) {
    const Pixel c = Input(s, 0, 0);
    // Below black, two negative factors would make it bright.
    return WithAlpha(SaturationGainOf(s, c) * Max(Dp3(c, Parameter(s, kSaturationGainLuma)), 0.0f), c.w);
}

enum { kHlsShift };
GX_INLINE Pixel HlsShift(Site s) {
    return WithInputAlpha(s, FromShiftedHls(ToHls(Input(s, 0, 0)), Parameter(s, kHlsShift)));
}

enum { kGammaGamma };
// The sign survives the power: -0.25 with exponent 0.5 gives -0.5.
GX_INLINE Pixel Gamma(Site s) { return WithInputAlpha(s, SignedPow(Input(s, 0, 0), Parameter(s, kGammaGamma))); }

enum { kHDRLayerAlpha, kHDRLayerGain };
GX_INLINE Pixel HDRLayer(Site s) {
    return WithAlpha(Input(s, 0, 0) * Parameter(s, kHDRLayerGain), Parameter(s, kHDRLayerAlpha).x);
}

enum { kGainOffsetGain, kGainOffsetOffset };
GX_INLINE Pixel GainOffset(Site s) {
    return WithInputAlpha(s, Mad(Input(s, 0, 0), Parameter(s, kGainOffsetGain), Parameter(s, kGainOffsetOffset)));
}

enum { kMatchBlack, kMatchInScale, kMatchRefBlack, kMatchOutScale, kMatchExponent };
GX_INLINE Pixel ColorMatch(Site s) {
    const Pixel scaled = (Input(s, 0, 0) - Parameter(s, kMatchBlack)) * Parameter(s, kMatchInScale);
    // Alpha skips the curve but not this last step: it leaves as alpha * kMatchOutScale.w +
    // kMatchRefBlack.w, so only 1 and 0 there keep it.
    return Mad(WithInputAlpha(s, SignedPow(scaled, Parameter(s, kMatchExponent))), Parameter(s, kMatchOutScale),
               Parameter(s, kMatchRefBlack));
}

enum { kMatch2Black, kMatch2Scale, kMatch2RefBlack, kMatch2Exponent };
GX_INLINE Pixel ColorMatch2(Site s) {
    // Here the curve comes first, on the unscaled input, and black is subtracted afterwards.
    const Pixel curved = WithInputAlpha(s, SignedPow(Input(s, 0, 0), Parameter(s, kMatch2Exponent)));
    return Mad(curved - Parameter(s, kMatch2Black), Parameter(s, kMatch2Scale), Parameter(s, kMatch2RefBlack));
}

/// Shows the key that the keyer packs into red, from 1000 to 2000.
GX_INLINE Pixel ScaledRedToGrey(Site s) { return WithInputAlpha(s, (Input(s, 0, 0).x - 1000.0f) * 0.001f); }

/// A curve for each channel, mirrored below 0 and straight above 1.
GX_INLINE Pixel SimpleWheels(Site s) {
    const Pixel c = Input(s, 0, 0), magnitude = Abs(c), inside = Sat(magnitude);
    const Pixel curved = OwnCurves(s, 2, 0.5f, Root24(inside));
    // Up to 1 the excess is 0 and the curve stands alone. For -3 the excess is 2, so the result is
    // 3 times the curve's value at 1, negated.
    return WithAlpha(Mad(magnitude - inside, curved, curved) * Cmp(c, -1.0f, 1.0f), c.w);
}
