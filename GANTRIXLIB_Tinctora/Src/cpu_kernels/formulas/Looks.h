/*
 * Grades a pixel for three parts of the colour panel: the creative looks, the wheels, and a
 * secondary correction made of a key and of the layer that the key reveals. The kernels come in
 * pairs around an `aware` switch, which picks the encoding by which curves are addressed and, for
 * wheels and secondary, takes black and white from parameters instead of 0 and 1. Option bytes
 * turn steps on, and curves are read from tables by unit and row. Enum values and row numbers are
 * therefore a contract with whoever fills the parameters and tables.
 */
#pragma once

// The panel's creative section, its wheels, and its secondary correction.

#include "cpu_kernels/formulas/Hls.h"
#include "cpu_kernels/formulas/PanelSteps.h"
#include "cpu_kernels/formulas/Taps.h"

enum {
    kLookSplitToning,
    kLookFade,
    kLookVibrancePlus,
    kLookVibranceMinus,
    kLookSaturationPlus,
    kLookSaturationMinus,
    kLookOptionCount
};
enum { kLookVibrance = 2, kLookSaturation, kLookLuma };

/// Saturation that spares dark and strong colours, and on the way up the hues of skin.
GX_INLINE Pixel WithVibrance(Site s, Pixel c) {
    // The floor under the divisor gives black a saturation of 0 rather than 0 / 0. `lit` climbs
    // from 0 at black to 1 once the largest channel reaches 1/16.
    const Lanes v = Parameter(s, kLookVibrance).x, low = SatC(Smallest(c)), high = SatC(Largest(c));
    const Lanes saturation = (high - low) / MaxC(high, 1e-10f);
    const Lanes a = SatC(16.0f * high), lit = a * (2.0f - a);
    const Lanes q = saturation * (1.0f - saturation), lift = lit * q * (2.0f - q) * (1.0f - high);
    if (!Option(s, kLookVibrancePlus)) {
        // Distances are taken from the largest channel, so within 0 to 1 that channel moves only
        // by `lift`, and greys stay as they are. With v = -1, lit = 1 and saturation 0.5, `kept`
        // is 1 - 0.625 = 0.375.
        const Lanes kept = MadC(v, 1.0f - lit * saturation * MadC(0.5f, saturation, 0.5f), 1.0f);
        return Mad(MadC(0.25f, v, 1.0f) * kept, c - high, high * MadC(v, lift, 1.0f));
    }
    // The shift by a sixth puts the skin hues on one ramp without a wrap at hue 0. `skin` rises
    // from hue -1/6 to 0, is full up to 1/12 and is gone at 1/8, before strong saturation reduces
    // it.
    const Lanes sixths = 6.0f * FrcC(ToHlsForKeys(c).x + 1.0f / 6.0f);
    const Lanes skin = SatC(MinC(MadC(sixths, -4.0f, 7.0f), sixths)) * (1.0f - saturation * saturation);
    // Full skin turns v into v * v, so 0.5 acts as 0.25, while other hues keep v. For v up to 1,
    // `pull` stays at or below 0.8333, which keeps the divisor below from reaching 0.
    const Lanes amount = v * MadC(skin, v - 1.0f, 1.0f);
    const Lanes pull = MadC(skin, -0.404761571f, 0.833333333f) * amount * (1.0f - low);
    return Mad(RcpC(1.0f - lit * pull * (1.0f - saturation)), c - high, high * MadC(0.25f * amount, lift, 1.0f));
}

GX_INLINE Pixel EncodedIf(Site s, bool aware, Pixel c) { return aware ? EncodeColor(ColorMode(s), c) : c; }
GX_INLINE Pixel DecodedIf(Site s, bool aware, Pixel c) { return aware ? DecodeColor(ColorMode(s), c) : c; }

/// Fade and toning work on the part of `whole` that lies from 0 to 1. When aware, that is decided on the signal.
GX_INLINE Pixel LookAdjustmentsOf(Site s, bool aware) {
    const SaturationSetup saturation = {
        kLookSaturationPlus, kLookSaturationMinus, kLookLuma, kLookSaturation, 2, 0.75f, 2};
    const bool vibrance = Option(s, kLookVibrancePlus) || Option(s, kLookVibranceMinus);
    // `whole` keeps what lies outside 0 to 1, while `c` is its clamped part in linear light. From
    // here on the two must be brought together before either is used as the full colour.
    Pixel whole = EncodedIf(s, aware, Input(s, 0, 0)), c = DecodedIf(s, aware, Sat(whole));
    if (Option(s, kLookFade)) {
        // One lookup by luma gives a gain in x and an offset in y, the same for the three
        // channels. The saturation boost reads the z of this same table row.
        const Pixel line = CurvesAt(s, 2, 0.75f, SignalOfGrey(s, aware, Dp3C(c, Parameter(s, kLookLuma))));
        c = Mad(line.x, c, line.y);
    }
    if (vibrance || ChangesSaturation(s, saturation)) {
        // Puts the faded colour back into `whole` first, since vibrance and saturation work on the
        // unclamped value. `c` is then taken anew, or toning would start from the colour before
        // them.
        whole = Recombined(whole, EncodedIf(s, aware, c));
        whole = WithSaturation(s, saturation, vibrance ? WithVibrance(s, whole) : whole);
        c = DecodedIf(s, aware, Sat(whole));
    }
    if (Option(s, kLookSplitToning)) {
        c = OwnCurves(s, 2, 0.25f, SignalOf(s, aware, c));
        // The curves deliver light for a display of gamma 2.4, so it is made a signal again before
        // the colour mode decodes it to working light.
        if (aware) c = DecodeColor(ColorMode(s), Root24(c));
    }
    return WithInputAlpha(s, DecodedIf(s, aware, Recombined(whole, EncodedIf(s, aware, c))));
}
GX_INLINE Pixel LookAdjustments(Site s) { return LookAdjustmentsOf(s, false); }
GX_INLINE Pixel LookAdjustmentsAware(Site s) { return LookAdjustmentsOf(s, true); }

enum { kWheelsHDR, kWheelsOptionCount };
enum { kWheelsOne = kWheelsKnee + 1, kWheelsZero };
GX_INLINE Pixel Wheels(Site s) {
    return WithInputAlpha(s, WithWheels(s, false, Option(s, kWheelsHDR), 2, 0.5f, 0.0f, 1.0f, Input(s, 0, 0)));
}
// Passes false for HDR, so the scale, specular and knee parameters are not read here.
GX_INLINE Pixel WheelsAware(Site s) {
    return WithInputAlpha(
        s, WithWheels(s, true, false, 2, 0.5f, Parameter(s, kWheelsZero), Parameter(s, kWheelsOne), Input(s, 0, 0)));
}

enum { kKeyDenoise, kKeyHDR, kKeyOptionCount };
enum { kKeyInvert, kKeyMaxDiff, kKeyStrength, kKeyOne, kKeyZero };

GX_INLINE Pixel SecondaryKeyOf(Site s, bool aware, Pixel zero, Pixel one) {
    Pixel c = Input(s, 0, 0);
    // The strength blends from the source at 0 to the smoothed colour at 1. Only the key is made
    // from the result, so the picture itself is not smoothed.
    if (Option(s, kKeyDenoise))
        c = Lrp(Parameter(s, kKeyStrength), MeanOfFlatLines(s, 2, Parameter(s, kKeyMaxDiff), zero, one), c);
    const Lanes key = KeyOf(s, !aware && Option(s, kKeyHDR) ? PQOfUnit(c) : SignalOf(s, aware, c));
    // Inversion is a blend: a key of 0.3 stays 0.3 at 0 and becomes 0.7 at 1.
    return LrpS(Parameter(s, kKeyInvert), 1.0f - key, key);
}
GX_INLINE Pixel SecondaryKey(Site s) { return SecondaryKeyOf(s, false, 0.0f, 1.0f); }
GX_INLINE Pixel SecondaryKeyAware(Site s) {
    return SecondaryKeyOf(s, true, Parameter(s, kKeyZero), Parameter(s, kKeyOne));
}

enum {
    kLayerWheels,
    kLayerHDR,
    kLayerWithTempTint,
    kLayerWithContrast,
    kLayerSaturationPlus,
    kLayerSaturationMinus,
    kLayerOptionCount
};
enum { kLayerTempTint = kWheelsZero + 1, kLayerContrastLimits, kLayerSaturation, kLayerLuma };

/// The colour that the key reveals.
GX_INLINE Pixel SecondaryLayerOf(Site s, bool aware, Pixel zero, Pixel one) {
    const bool hdr = !aware && Option(s, kLayerHDR);
    Pixel c = Input(s, 0, 0);
    if (Option(s, kLayerWheels)) c = WithWheels(s, aware, hdr, 3, 0.25f, zero, one, c);
    if (Option(s, kLayerWithTempTint)) c *= Parameter(s, kLayerTempTint);
    if (Option(s, kLayerWithContrast)) {
        // The wheels have already undone their own scaling, so contrast scales again for its
        // lookup and back afterwards.
        if (hdr) c *= Parameter(s, kWheelsScale).x;
        // Without what lies below black, which would take dark lamps across the step of the gain at 0.
        const Lanes luma = Dp3C(Max(c, zero), Parameter(s, kLayerLuma));
        const Lanes gain = CurvesAt(s, 3, 0.25f, SignalOfGrey(s, aware, luma)).w;
        // A clipped channel takes the gain of its colour, or clipped blue light would get an edge.
        c *= Cmp(c - zero, Parameter(s, kLayerContrastLimits).x, gain);
        if (hdr) c *= Parameter(s, kWheelsScale).y;
    }
    const SaturationSetup saturation = {
        kLayerSaturationPlus, kLayerSaturationMinus, kLayerLuma, kLayerSaturation, 3, 0.75f, 0};
    return WithInputAlpha(s, WithSaturationOfSignal(s, aware, saturation, c));
}
GX_INLINE Pixel SecondaryLayer(Site s) { return SecondaryLayerOf(s, false, 0.0f, 1.0f); }
GX_INLINE Pixel SecondaryLayerAware(Site s) {
    return SecondaryLayerOf(s, true, Parameter(s, kWheelsZero), Parameter(s, kWheelsOne));
}
