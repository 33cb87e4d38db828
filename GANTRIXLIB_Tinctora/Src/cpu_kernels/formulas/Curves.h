/*
 * Applies drawn curves, stored as rows of tables, to a pixel. The tone kernels bend the channels
 * themselves, with a master curve ahead of the three separate ones. The colour kernels instead
 * read a saturation gain, a hue angle and a luma change, and apply them in that order, each to the
 * result of the one before. With hue isolation on, the colour is first greyed by its distance from
 * the wanted hue, and what lies outside skips the curves. The aware kernels do the same work
 * between conversions that depend on the colour mode.
 */
#pragma once

// Curves that the user draws.

#include "cpu_kernels/formulas/Hls.h"
#include "cpu_kernels/formulas/HueIsolation.h"
#include "cpu_kernels/formulas/PanelSteps.h"

enum { kToneHDR, kToneWithMaster, kToneWithChannels, kToneOptionCount };
enum { kToneScale, kToneOne, kToneZero };

GX_INLINE Pixel WithToneCurves(Site s, bool aware, Pixel c) {
    // The master comes first, so the channel curves below are addressed by its result and not by
    // the incoming colour.
    if (Option(s, kToneWithMaster)) c = WithHueOf(c, OneCurve(s, 0.5f, 3, SignalOf(s, aware, c)));
    return Option(s, kToneWithChannels) ? OwnCurves(s, 2, 0.5f, SignalOf(s, aware, c)) : c;
}
GX_INLINE Pixel ToneCurves(Site s) {
    const Pixel scale = Option(s, kToneHDR) ? Parameter(s, kToneScale) : Splat(1.0f), whole = Input(s, 0, 0) * scale.x;
    // The curves see only 0 to 1. The unclamped colour goes to Recombined beside the result, and
    // scale.y is applied after both are joined.
    return WithInputAlpha(s, Recombined(whole, WithToneCurves(s, false, Sat(whole))) * scale.y);
}
GX_INLINE Pixel ToneCurvesAware(Site s) {
    const Pixel whole = Input(s, 0, 0), c = Clamp(whole, Parameter(s, kToneZero), Parameter(s, kToneOne));
    // What the clamp cut off is added back unchanged. With limits 0 and 1, an input of 1.5 becomes
    // the curve's value at 1, plus 0.5.
    return WithInputAlpha(s, WithToneCurves(s, true, c) + (whole - c));
}

enum { kRGBCurvesLuma };
GX_INLINE Pixel PrimaryRGBCurves(Site s) {
    const Pixel c = Sat(Input(s, 0, 0));
    const Lanes luma = Dp3C(c, Parameter(s, kRGBCurvesLuma));
    // The divisor is the address and not the luma, so a table that returns its own address gives a
    // gain of exactly 1. At luma 0.5 the address is 0.50037, and a curve value of 0.6 gives 1.199.
    const Lanes gain = CurvesAt(s, 2, 0.0625f, luma).w / MaxC(CurveAddress(luma), 1e-08f);
    return WithAlpha(OwnCurves(s, 2, 0.0625f, Sat(c * gain)), c.w);
}

enum {
    kHueToSaturation,
    kHueToHue,
    kHueToLuma,
    kLumaToSaturation,
    kSaturationToSaturation,
    kHueIsolation,
    kColorCurvesOptionCount
};
enum {
    kColorCurvesLuma,
    kColorCurvesRange,
    kColorCurvesIsolation,
    kColorCurvesToRGB,
    kColorCurvesToYUV = kColorCurvesToRGB + 3
};

GX_INLINE Pixel ColorCurvesAt(Site s, int unit, Lanes value) {
    // The range's x and y stretch and shift the stored value, so a table can express negative
    // changes.
    return Mad(CurvesAt(s, unit, 0.0625f, value), Parameter(s, kColorCurvesRange).x, Parameter(s, kColorCurvesRange).y);
}
GX_INLINE Pixel CurveSignal(Pixel c) { return WithAlpha(Pow(c, 0.416666f), c.w); }
GX_INLINE Pixel CurveLinear(Pixel c) { return WithAlpha(Pow(c, 2.4f), c.w); }
/// Hues are those of colours cut to the unit cube, which would make one above white grey.
GX_INLINE Pixel DimmedToWhite(Pixel c) { return c * RcpC(MaxC(Largest(c), 1.0f)); }

// The changes multiply: 0.2 by hue and 0.5 by luma give 1.2 x 1.5 = 1.8. Luma and saturation are
// both measured on the incoming colour, before any gain.
GX_INLINE Pixel WithSaturationCurves(Site s, Pixel c, Lanes hue) {
    const Pixel weights = Parameter(s, kColorCurvesLuma);
    Lanes gain = 1.0f;
    if (Option(s, kHueToSaturation)) gain += ColorCurvesAt(s, 2, hue).x;
    if (Option(s, kLumaToSaturation) || Option(s, kSaturationToSaturation)) {
        const Pixel signal = CurveSignal(c), grey = Dp3(signal, weights), chroma = signal - grey;
        if (Option(s, kLumaToSaturation)) gain *= 1.0f + ColorCurvesAt(s, 2, grey.x).w;
        if (Option(s, kSaturationToSaturation)) gain *= 1.0f + ColorCurvesAt(s, 3, SatC(SqrtC(Dp3C(chroma, chroma)))).x;
    }
    // With gain 2 and equal weights, (0.1, -0.2, -0.2) has a grey of -0.1, and red would reach
    // 0.3. The limit below holds it at c x gain, 0.2.
    const Pixel saturated = Saturated(c, weights, gain);
    // Away from a grey below black, a boost would light the largest channel.
    return Cmp(1.0f - gain, Min(saturated, Max(c * gain, 0.0f)), saturated);
}

GX_INLINE Pixel WithHueTurned(Pixel c, Lanes angle) {
    const Pixel o = Transform(CurveSignal(c), Rgb(0.212671f, 0.71516f, 0.072169f),
                              Rgb(-0.197216f, -0.280654f, 0.47787f), Rgb(0.437934f, -0.389761f, -0.0481728f));
    const Lanes cosine = CosC(angle), sine = SinC(angle);
    // Only the two colour axes turn, so o.x stays. A grey has almost nothing on those axes, and no
    // angle moves it visibly.
    const Pixel turned = Rgb(o.x, cosine * o.y - sine * o.z, cosine * o.z + sine * o.y);
    return CurveLinear(Transform(turned, Rgb(0.99999964f, 0.03164859f, 1.81207827f),
                                 Rgb(1.00000012f, -0.2094867f, -0.57996217f),
                                 Rgb(0.99999992f, 1.98264868f, 0.40722817f)));
}

GX_INLINE Pixel ThroughMatrix(Site s, int rows, Pixel c) {
    return Transform(c, Parameter(s, rows), Parameter(s, rows + 1), Parameter(s, rows + 2));
}

/// Greys, whose hue means nothing, are spared.
GX_INLINE Pixel WithLumaScaled(Site s, bool aware, Pixel c, Lanes change) {
    const Pixel signal = CurveSignal(c);
    const Pixel yuv = aware ? ThroughMatrix(s, kColorCurvesToYUV, signal)
                            : Transform(signal, Rgb(0.212671f, 0.71516f, 0.072169f), Rgb(-0.114572f, -0.385428f, 0.5f),
                                        Rgb(0.5f, -0.454153f, -0.045847f));
    // The change fades in with chroma and is complete from 0.1 on. At chroma 0.05, a change of 0.4
    // scales the luma by 1.2.
    const Lanes coloured = SatC(10.0f * SqrtC(MadC(yuv.y, yuv.y, yuv.z * yuv.z)));
    const Pixel scaled = Rgb(yuv.x * MadC(change, coloured, 1.0f), yuv.y, yuv.z);
    return CurveLinear(aware ? ThroughMatrix(s, kColorCurvesToRGB, scaled)
                             : Transform(scaled, Rgb(1.0f, 0.0f, 1.5748f), Rgb(1.0f, -0.187324f, -0.4681243f),
                                         Rgb(1.0f, 1.8556f, 0.0f)));
}

GX_INLINE Pixel WithColorCurves(Site s, bool aware, Pixel c) {
    // Each curve by hue leaves its address as the hue of the next.
    Lanes hue = ToHlsForKeys(DimmedToWhite(c)).x;
    if (Option(s, kHueToSaturation) || Option(s, kLumaToSaturation) || Option(s, kSaturationToSaturation))
        c = WithSaturationCurves(s, c, hue);
    if (Option(s, kHueToSaturation)) hue = CurveAddress(hue);
    if (Option(s, kHueToHue)) {
        // A curve value of 1 is half a turn. The hue is not measured again afterwards, so the luma
        // curve still goes by the hue the pixel came in with.
        c = WithHueTurned(c, ColorCurvesAt(s, 2, hue).y * -3.1415926536f);
        hue = CurveAddress(hue);
    }
    return Option(s, kHueToLuma) ? WithLumaScaled(s, aware, c, ColorCurvesAt(s, 2, hue).z) : c;
}

GX_INLINE Pixel ColorCurvesOf(Site s, bool aware, Pixel c) {
    Lanes distance = 0.0f;
    if (Option(s, kHueIsolation)) {
        const Pixel isolation = Parameter(s, kColorCurvesIsolation);
        distance = HueDistance(DimmedToWhite(c), isolation.x, isolation.y);
        c = Isolated(c, Parameter(s, kColorCurvesLuma), distance);
    }
    // Without isolation the distance is 0, so every pixel takes the curves. Beyond 1, which
    // includes greys, the isolated colour is returned as it is.
    return Cmp(1.0f - distance, c, WithColorCurves(s, aware, c));
}
GX_INLINE Pixel ColorCurves(Site s) { return WithInputAlpha(s, ColorCurvesOf(s, false, Input(s, 0, 0))); }
GX_INLINE Pixel ColorCurvesAware(Site s) {
    const Pixel curved = ColorCurvesOf(s, true, ToDisplayLike(ColorMode(s), Input(s, 0, 0)));
    return WithInputAlpha(s, FromDisplayLike(ColorMode(s), curved));
}
