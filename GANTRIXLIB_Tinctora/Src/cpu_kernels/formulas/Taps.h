#pragma once

// Sums over a pixel's neighbours that kernels of several families take.

#include "cpu_kernels/formulas/Common.h"

/// What a sum reads.
enum { kTapInput, kTapOriginal, kTapDisplayLike };

GX_INLINE Pixel Tap(Site s, int kind, int dx, int dy) {
    if (kind == kTapOriginal) return Original(s, dx, dy);
    return kind == kTapDisplayLike ? ToDisplayLike(ColorMode(s), Input(s, dx, dy)) : Input(s, dx, dy);
}

/// Four parameters in a row.
enum { k3x3Center, k3x3Side, k3x3Corner, k3x3InvSum, k3x3Count };

GX_INLINE Pixel Sum3x3(Site s, int kind, int weights) {
    const Pixel corner = Parameter(s, weights + k3x3Corner), side = Parameter(s, weights + k3x3Side);
    Pixel sum = Tap(s, kind, 0, 0) * Parameter(s, weights + k3x3Center);
    sum = Mad(Tap(s, kind, -1, -1), corner, sum);
    sum = Mad(Tap(s, kind, 1, -1), corner, sum);
    sum = Mad(Tap(s, kind, -1, 1), corner, sum);
    sum = Mad(Tap(s, kind, 1, 1), corner, sum);
    sum = Mad(Tap(s, kind, -1, 0), side, sum);
    sum = Mad(Tap(s, kind, 1, 0), side, sum);
    sum = Mad(Tap(s, kind, 0, -1), side, sum);
    sum = Mad(Tap(s, kind, 0, 1), side, sum);
    return sum * Parameter(s, weights + k3x3InvSum);
}

/// The weights of the distances 1 to `reach` are the first parameters, and the normaliser follows them.
enum { kShortReach = 4, kLongReach = 7, kEveryComponent = -1 };

GX_INLINE Pixel LineWeight(Site s, int index, int component) {
    return component == kEveryComponent ? Parameter(s, index) : Splat(Component(Parameter(s, index), component));
}
GX_INLINE Pixel TapAtLeast(Site s, int dx, int dy, bool limited, Pixel least) {
    return limited ? Max(Input(s, dx, dy), least) : Input(s, dx, dy);
}

/// Along (dx, dy), to both sides. The pixel itself weighs 1.
GX_INLINE Pixel AnyLineSum(Site s, int dx, int dy, int reach, int component, bool limited, Pixel least) {
    Pixel sum = TapAtLeast(s, 0, 0, limited, least);
    for (int k = 1; k <= reach; ++k) {
        const Pixel weight = LineWeight(s, k - 1, component);
        sum = Mad(TapAtLeast(s, k * dx, k * dy, limited, least), weight, sum);
        sum = Mad(TapAtLeast(s, -k * dx, -k * dy, limited, least), weight, sum);
    }
    return sum * LineWeight(s, reach, component);
}
GX_INLINE Pixel LineSum(Site s, int dx, int dy, int reach) {
    return AnyLineSum(s, dx, dy, reach, kEveryComponent, false, 0.0f);
}

/** The mean of the pixel and of those of the four lines through it that are flat. A line may vary by `maxDiff.x` where
 * it is black and by `maxDiff.y` where it is white; it takes black and white from its component of `zero` and `one`. */
GX_INLINE Pixel MeanOfFlatLines(Site s, int reach, Pixel maxDiff, Pixel zero, Pixel one) {
    const Pixel centre = Input(s, 0, 0), brightness = Rgb(0.9f, 1.0f, 0.8f);
    const float taps = 2.0f * reach;
    Pixel total = centre;
    Lanes count = 1.0f;
    for (int line = 0; line < 4; ++line) { // horizontal, rising, vertical, falling
        const int dx = line == 1 ? -1 : line == 2 ? 0 : 1, dy = line == 0 ? 0 : 1;
        Pixel sum = 0.0f;
        Lanes high = Dp3C(centre, brightness), low = high;
        for (int k = -reach; k <= reach; ++k) {
            if (k == 0) continue;
            const Pixel tap = Input(s, k * dx, k * dy);
            sum += tap;
            high = MaxC(high, Dp3C(tap, brightness));
            low = MinC(low, Dp3C(tap, brightness));
        }
        const Lanes black = Component(zero, line);
        const Lanes luma = ClampC(Luma601(sum + centre) * (1.0f / (taps + 1.0f)), black, Component(one, line));
        const Lanes flat = SltC(high - low, LrpC(SatC((luma - black) / (one.x - zero.x)), maxDiff.y, maxDiff.x));
        total = Mad(sum, flat, total);
        count = MadC(flat, taps, count);
    }
    return total * Rcp(count);
}
