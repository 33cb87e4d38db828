#pragma once

// Smoothing that keeps edges, and the mending of single pixels.

#include "cpu_kernels/formulas/Hls.h"
#include "cpu_kernels/formulas/Taps.h"

/// 1 on an edge that runs along (dx, dy) between three smooth lines, else 0.
GX_INLINE Pixel EdgeMask(Site s, int dx, int dy) {
    Pixel sums[3];
    Lanes mask = 1.0f;
    for (int k = -1; k <= 1; ++k) {
        const Pixel a = Input(s, k * dy - dx, k * dx - dy), b = Input(s, k * dy, k * dx),
                    c = Input(s, k * dy + dx, k * dx + dy);
        mask *= SltC(SumOfThree(Abs(a - b) + Abs(a - c)), 0.35f);
        sums[k + 1] = a + b + c;
    }
    const Lanes smallerStep = MinC(SumOfThree(Abs(sums[1] - sums[0])), SumOfThree(Abs(sums[1] - sums[2])));
    return Splat(mask * SgeC(smallerStep * (1.0f / 3.0f), 0.065f));
}
GX_INLINE Pixel AntiAliasH(Site s) { return EdgeMask(s, 1, 0); }
GX_INLINE Pixel AntiAliasV(Site s) { return EdgeMask(s, 0, 1); }

enum { kComposerWeight, kComposerInvSum };
/// Blurs the source across the edges that the pass before has marked.
GX_INLINE Pixel BlurredAcrossEdges(Site s, int dx, int dy) {
    const Pixel source = Original(s, 0, 0), weight = Parameter(s, kComposerWeight);
    const Pixel sum = Mad(weight, Original(s, -dy, -dx), Mad(weight, Original(s, dy, dx), source));
    const Lanes mask = SatC(Input(s, 0, 0).x + Input(s, -dx, -dy).y + Input(s, dx, dy).z);
    return Lrp(mask, sum * Parameter(s, kComposerInvSum), source);
}
GX_INLINE Pixel AntiAliasComposerH(Site s) { return BlurredAcrossEdges(s, 1, 0); }
GX_INLINE Pixel AntiAliasComposerV(Site s) { return BlurredAcrossEdges(s, 0, 1); }

enum { kDegrainMaxDiff, kDegrainStrength };
GX_INLINE Pixel DegrainPass1(Site s) { return MeanOfFlatLines(s, 1, Parameter(s, kDegrainMaxDiff), 0.0f, 1.0f); }
GX_INLINE Pixel Degrained(Site s, int maxDiff, int strength) {
    return Lrp(Parameter(s, strength), MeanOfFlatLines(s, 2, Parameter(s, maxDiff), 0.0f, 1.0f), Original(s, 0, 0));
}
GX_INLINE Pixel DegrainPass2(Site s) { return Degrained(s, kDegrainMaxDiff, kDegrainStrength); }

/// High for saturated pixels with little green.
GX_INLINE Pixel ArtifactMeasure(Site s) {
    const Pixel c = Input(s, 0, 0);
    return Splat((1.0f - c.y) + IfGrey(c, 0.0f, ToHlsForKeys(c).z));
}
/// A pixel whose measure stands out from all four neighbours' becomes mostly their mean.
GX_INLINE Pixel ArtifactRepair(Site s) {
    const Pixel around = MakePixel(Input(s, -1, 0).x, Input(s, 0, -1).y, Input(s, 0, 1).z, Input(s, 1, 0).w);
    const Lanes alike = Dp4C(Slt(Input(s, 0, 0) - around, 0.08f), 1.0f);
    const Pixel mean = ((Original(s, -1, 0) + Original(s, 0, -1)) + (Original(s, 0, 1) + Original(s, 1, 0))) * 0.25f;
    const Pixel source = Original(s, 0, 0);
    return WithAlpha(Lrp(SatC(alike + 0.16666666666f), source, mean), source.w);
}

GX_INLINE Pixel MedianOfThree(Pixel a, Pixel b, Pixel c) { return Max(Min(a, b), Min(Max(a, b), c)); }
/// The lowest and the highest of four cannot be the median of five.
GX_INLINE Pixel MedianOfFive(Pixel a, Pixel b, Pixel c, Pixel d, Pixel e) {
    return MedianOfThree(Max(Min(a, b), Min(c, d)), Min(Max(a, b), Max(c, d)), e);
}
GX_INLINE Pixel Median3(Site s, int dx, int dy) {
    return MedianOfThree(Input(s, -dx, -dy), Input(s, 0, 0), Input(s, dx, dy));
}
GX_INLINE Pixel Median5(Site s, int dx, int dy) {
    return MedianOfFive(Input(s, -2 * dx, -2 * dy), Input(s, -dx, -dy), Input(s, 0, 0), Input(s, dx, dy),
                        Input(s, 2 * dx, 2 * dy));
}
/// Nor the lowest and the highest of five that of seven.
GX_INLINE Pixel Median7(Site s, int dx, int dy) {
    const Pixel a = Input(s, -3 * dx, -3 * dy), b = Input(s, -2 * dx, -2 * dy), c = Input(s, -dx, -dy),
                d = Input(s, 0, 0);
    const Pixel lowest = Min(Min(a, b), Min(c, d)), highest = Max(Max(a, b), Max(c, d));
    return MedianOfFive(Max(Min(a, b), Min(c, d)), Min(Max(a, b), Max(c, d)), Clamp(Input(s, dx, dy), lowest, highest),
                        Input(s, 2 * dx, 2 * dy), Input(s, 3 * dx, 3 * dy));
}
GX_INLINE Pixel Median3H(Site s) { return Median3(s, 1, 0); }
GX_INLINE Pixel Median3V(Site s) { return Median3(s, 0, 1); }
GX_INLINE Pixel Median5H(Site s) { return Median5(s, 1, 0); }
GX_INLINE Pixel Median5V(Site s) { return Median5(s, 0, 1); }
GX_INLINE Pixel Median7H(Site s) { return Median7(s, 1, 0); }
GX_INLINE Pixel Median7V(Site s) { return Median7(s, 0, 1); }
