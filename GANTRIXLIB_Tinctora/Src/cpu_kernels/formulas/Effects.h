/*
 * Computes effects from one pixel's colour, its column and row, or both, with no reads of
 * neighbours. Most kernels follow one pattern: read the input, work on its colour, and put the
 * input's alpha back. The two legalizers share Legalized, and differ in the matrices around it and
 * in the limits they hand it. SepiaTone and LegalizeNTSC share the YIQ matrices.
 */
#pragma once

// Effects that look at one pixel, or only at its place.

#include "cpu_kernels/formulas/Common.h"

enum { kPaletteColors, kPaletteRcpColors };
GX_INLINE Pixel Quantized(Site s, Pixel threshold) {
    // With 4 colours and a reciprocal of 0.25, an input of 0.6 and a threshold of 0.5 give
    // floor(2.9) x 0.25 = 0.5. So 0.5 rounds to the nearest step.
    return WithInputAlpha(s, Flr(Mad(Sat(Input(s, 0, 0)), Parameter(s, kPaletteColors), threshold)) *
                                 Parameter(s, kPaletteRcpColors));
}
GX_INLINE Pixel PaletteCut(Site s) { return Quantized(s, 0.5f); }
GX_INLINE Pixel Dithering(Site s) {
    // Neighbours alternate between 0.25 and 0.75, and green takes the opposite one. With 4
    // colours, 0.6 becomes 0.5 on one pixel and 0.75 on the next, which average near the input.
    const Lanes threshold = MadC(IsOdd(Column(s) + Row(s)), 0.5f, 0.25f);
    return Quantized(s, Rgb(threshold, 1.0f - threshold, threshold));
}

enum { kInversionAmount };
GX_INLINE Pixel Inversion(Site s) { return Lrp(Parameter(s, kInversionAmount), 1.0f - Input(s, 0, 0), Input(s, 0, 0)); }

enum { kTintColor, kTintInverseColor, kTintMultiply, kTintAdd, kTintScreen, kTintLighten, kTintDarken };
/// The last way of mixing that is not negative holds.
GX_INLINE Pixel Tinting(Site s) {
    const Pixel c = Input(s, 0, 0), color = Parameter(s, kTintColor);
    // A negative parameter keeps the result so far. If all five are negative, the plain tint
    // colour is what remains.
    Pixel result = Cmp(Parameter(s, kTintMultiply), color, c * color);
    result = Cmp(Parameter(s, kTintAdd), result, c + color);
    result = Cmp(Parameter(s, kTintScreen), result, 1.0f - (1.0f - c) * Parameter(s, kTintInverseColor));
    result = Cmp(Parameter(s, kTintLighten), result, Max(c, color));
    return Cmp(Parameter(s, kTintDarken), result, Min(c, color));
}

enum { kNightTone };
GX_INLINE Pixel Night(Site s) {
    // What lies below black is no light: the formula would make it bright.
    const Pixel xyz = NightXyz(Max(Input(s, 0, 0), 0.0f));
    // NightVision divides by x, so x is kept from 0. Black still gives 0, because its y multiplies
    // the whole formula.
    return WithInputAlpha(s, NightVision(Max(xyz, Rgb(0.01f, 0.0f, 0.0f))) * Parameter(s, kNightTone));
}

GX_INLINE Pixel ToYiq(Pixel c) {
    return Transform(c, Rgb(0.2989f, 0.5866f, 0.1144f), Rgb(0.5959f, -0.2741f, -0.3218f),
                     Rgb(0.2113f, -0.5227f, 0.3113f));
}
GX_INLINE Pixel FromYiq(Pixel c) {
    return Transform(c, Rgb(1.000162113398f, 0.956268145567f, 0.620971871091f),
                     Rgb(1.000035166139f, -0.271705204519f, -0.648373780342f),
                     Rgb(1.000270243429f, -1.105299613107f, 1.702164049643f));
}

enum { kSepiaChroma };
GX_INLINE Pixel SepiaTone(Site s) {
    const Pixel c = Input(s, 0, 0), chroma = Parameter(s, kSepiaChroma);
    // Only the luma of the pixel is kept. The two colour differences are the same for the whole
    // picture.
    return FromYiq(MakePixel(ToYiq(c).x, chroma.y, chroma.z, c.w));
}

enum { kLegalizeSoftness };
/// Takes chroma out of luma and two colour differences until the composite signal stays from `lowest` to `highest`.
GX_INLINE Pixel Legalized(Site s, Pixel c, float byChroma, float byPeak, float highest, float lowest,
                          float mostChroma) {
    const Lanes y = c.x, chroma = SqrtC(MadC(c.y, c.y, c.z * c.z));
    const Pixel excess = Rgb(byChroma * chroma, byPeak * (y + chroma), byPeak * (1.0f - y + chroma));
    const Lanes softened = chroma * (1.0f - SatC(DphC(excess, Parameter(s, kLegalizeSoftness))));
    // Chroma may reach no further than the room between luma and either limit. For NTSC, luma 0.9
    // with a softened chroma of 0.3 has 0.999 - 0.9 = 0.099 left above, so that is the new chroma.
    const Lanes legal = MinC(MinC(y - MaxC(y - softened, lowest), MinC(y + softened, highest) - y), mostChroma);
    // A grey has no chroma to divide by, and gets the scale 0.
    const Lanes scale = IfLessC(0.0f, chroma, legal / chroma, 0.0f);
    return Rgb(y, c.y * scale, c.z * scale);
}
GX_INLINE Pixel LegalizeNTSC(Site s) {
    const Pixel legal = Legalized(s, ToYiq(Sat(Input(s, 0, 0))), 1.2619f, 0.5578953f, 0.999f, -0.297f, 0.538f);
    return WithInputAlpha(s, Max(FromYiq(legal), 0.0f));
}
GX_INLINE Pixel LegalizePAL(Site s) {
    const Pixel yuv = Transform(Sat(Input(s, 0, 0)), Rgb(0.299f, 0.587f, 0.114f), Rgb(-0.147f, -0.289f, 0.436f),
                                Rgb(0.615f, -0.5151f, -0.1f));
    const Pixel legal = Transform(Legalized(s, yuv, 1.3264874579f, 0.5701676863f, 1.079f, -0.214f, 1.079f),
                                  Rgb(1.0f, 3.9457e-05f, 1.139827967f), Rgb(1.0f, -0.39461016f, -0.580500316f),
                                  Rgb(1.0f, 2.031999684f, 0.000481376f));
    return WithInputAlpha(s, Max(legal, 0.0f));
}

GX_INLINE Pixel TwoStrip(Site s) {
    const Pixel c = Input(s, 0, 0);
    const Lanes cyan = MadC(0.8f, c.y, 0.2f * c.z);
    return MakePixel(c.x, cyan, cyan, c.w);
}
/// The first 25 of the table's 32 points span 0 to 1.
GX_INLINE Pixel ThreeStrip(Site s) {
    // 0 lands on 0.5/32, the centre of the first point, and 1 on 24.5/32, the centre of the 25th.
    return WithInputAlpha(s, Tex3D(s, 2, Mad(Sat(Input(s, 0, 0)), 0.75f, 0.015625f)));
}

/// The left and right edge are the y and z of a place; the x of the scales is one over the height.
enum { kWindowAtLastRow, kWindowAtFirstRow, kWindowScales };
GX_INLINE Pixel FloatingWindow(Site s) {
    const Pixel scales = Parameter(s, kWindowScales);
    const Pixel edges =
        Lrp((Row(s) + 0.5f) * scales.x, Parameter(s, kWindowAtLastRow), Parameter(s, kWindowAtFirstRow));
    // Left of both edges the difference is 0 - 0, between them 1 - 0, and right of both 1 - 1. The
    // y and z of the scales set how steep each edge is: 0.5 fades over two pixels.
    const Pixel passed = Sat((Column(s) + 0.5f - edges) * scales);
    return WithInputAlpha(s, SatC(passed.y - passed.z) * Input(s, 0, 0));
}

/// A red checkerboard.
GX_INLINE Pixel BadTexture(Site s) {
    const Lanes x = (Column(s) + 0.5f) * 0.03125f, y = (Row(s) + 0.5f) * 0.03125f;
    // Squares are 32 pixels wide. Where the sum is even, light is 0 and the square is pure red; in
    // the others it runs from 0.5 to 1.5.
    const Lanes light = IsOdd(FlrC(x) + FlrC(y)) * (FrcC(x * 0.5f) + FrcC(y * 0.5f));
    return MakePixel(1.0f, light, light, 1.0f);
}
