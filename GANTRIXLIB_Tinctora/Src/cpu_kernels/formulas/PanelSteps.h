#pragma once

// Steps that the kernels of the colour panel share. With `aware`, colours are linear light of the working colour space;
// without, they are linear light for a display of gamma 2.4.

#include "cpu_kernels/formulas/Common.h"

/// The values by which the panel's curves are addressed.
GX_INLINE Pixel SignalOf(Site s, bool aware, Pixel c) { return aware ? EncodeColor(ColorMode(s), c) : Root24(c); }
GX_INLINE Lanes SignalOfGrey(Site s, bool aware, Lanes luma) {
    return aware ? EncodeGrey(ColorMode(s), luma) : Root24C(luma);
}

/// `inside` where `c` lies from `zero` to just below `one`.
GX_INLINE Pixel ByZone(Pixel c, Pixel zero, Pixel one, Pixel below, Pixel inside, Pixel above) {
    return Cmp(c - one, Cmp(c - zero, below, inside), above);
}

/// What was made of the part of `whole` inside 0 to 1, with the rest put back.
GX_INLINE Pixel Recombined(Pixel whole, Pixel adjusted) {
    return Mad(Cmp(whole, 1.0f - adjusted, adjusted), whole - Sat(whole), adjusted);
}

/// One of a table's four curves, on each channel.
GX_INLINE Pixel OneCurve(Site s, float row, int curve, Pixel signal) {
    return Rgb(Component(CurvesAt(s, 2, row, signal.x), curve), Component(CurvesAt(s, 2, row, signal.y), curve),
               Component(CurvesAt(s, 2, row, signal.z), curve));
}

/// The channels of `c`, stretched to reach from the smallest to the largest of `curved`. That keeps the hue.
GX_INLINE Pixel WithHueOf(Pixel c, Pixel curved) {
    const Lanes low = Smallest(c), newLow = Smallest(curved);
    return Mad(c - low, (Largest(curved) - newLow) / MaxC(Largest(c) - low, 1e-10f), newLow);
}

/// Scales the distance from the knee, the more the brighter a channel was `before` its curve.
GX_INLINE Pixel WithSpecular(Pixel before, Pixel c, Pixel amount, Pixel kneeScale) {
    const Pixel weight = Sat((before - 0.8f) * 5.0f), knee = Mad(weight, 0.1f, 0.8f) * kneeScale;
    return Lrp(weight, Mad(c - knee, amount, knee), c);
}

/// Where a kernel finds its saturation: option bytes, parameters, and the curve of the boost.
typedef struct {
    int plus, minus, luma, amount, unit;
    float row;
    int curve;
} SaturationSetup;

GX_INLINE bool ChangesSaturation(Site s, SaturationSetup setup) {
    return Option(s, setup.plus) || Option(s, setup.minus);
}

/// The boost gives out as a channel comes near 0. White is no such bound: clipped colours would stay behind those
/// around.
GX_INLINE Pixel WithSaturation(Site s, SaturationSetup setup, Pixel c) {
    if (!ChangesSaturation(s, setup)) return c;
    const Lanes luma = Dp3C(c, Parameter(s, setup.luma));
    const Pixel d = c - luma;
    if (!Option(s, setup.plus)) return Mad(Parameter(s, setup.amount).x, d, luma);
    const Lanes used = (luma - Smallest(c)) / MaxC(luma, 1e-10f);
    return Mad(Component(CurvesAt(s, setup.unit, setup.row, used), setup.curve), d, luma);
}

GX_INLINE Pixel WithSaturationOfSignal(Site s, bool aware, SaturationSetup setup, Pixel c) {
    if (!aware || !ChangesSaturation(s, setup)) return WithSaturation(s, setup, c);
    return DecodeColor(ColorMode(s), WithSaturation(s, setup, EncodeColor(ColorMode(s), c)));
}

/// The first parameters of a kernel with wheels; the last three only without `aware`.
enum { kWheelsMinGain, kWheelsMinOffset, kWheelsMaxGain, kWheelsMaxOffset, kWheelsScale, kWheelsSpecular, kWheelsKnee };

/// A curve for each channel, continued by straight lines.
GX_INLINE Pixel WithWheels(Site s, bool aware, bool hdr, int unit, float row, Pixel zero, Pixel one, Pixel c) {
    if (hdr) c *= Parameter(s, kWheelsScale).x;
    const Pixel graded = ByZone(c, zero, one, Mad(c, Parameter(s, kWheelsMinGain), Parameter(s, kWheelsMinOffset)),
                                OwnCurves(s, unit, row, SignalOf(s, aware, c)),
                                Mad(c, Parameter(s, kWheelsMaxGain), Parameter(s, kWheelsMaxOffset)));
    if (!hdr) return graded;
    return Parameter(s, kWheelsScale).y *
           WithSpecular(c, graded, Parameter(s, kWheelsSpecular), Parameter(s, kWheelsKnee));
}
