#pragma once

// What a formula may ask about its place on a device. `cpu_kernels/KernelRows.h` says what each name means.

#include "cpu_kernels/formulas/Prelude.cl"

#include "cpu_kernels/formulas/Transfer.h"

typedef global const Pixel* Block;

/// As `ZV::ColorConvertParams`.
typedef struct {
    int workingSpace, conversionMode, isSceneReferred;
    float luma[3];
} ColorParams;

enum { kMostParameters = 13 };

/// Most of it is known when a program is compiled, and then costs nothing.
typedef struct {
    int2 place;
    Pixel center; ///< the input there, which is read once
    uint options;

    Block block;
    bool isArranged; ///< the formula counts its parameters otherwise than the block, and finds them in `arranged`
    Pixel arranged[kMostParameters];

    bool isAware;
    global const ColorParams* color;
    bool linearizes; ///< every tap of the input
    float gamma;

    bool isTetrahedral;
} SiteOfProgram;

// An image cannot lie in a record: it can only be handed from call to call. So a formula's one parameter is several
// here. The build writes GX_SITE for its declaration, and its name stands for the whole list.
#define GX_IMAGE(name) read_only image2d_t name
#define GX_FLAT_SITE SiteOfProgram *site, GX_IMAGE(input), GX_IMAGE(original), GX_IMAGE(table), GX_IMAGE(thirdUnit)
#ifdef GX_WITH_CUBE
#define GX_SITE GX_FLAT_SITE, read_only image3d_t lattice
#define s site, input, original, table, thirdUnit, lattice
#else
#define GX_SITE GX_FLAT_SITE
#define s site, input, original, table, thirdUnit
#endif

constant sampler_t kNearest = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST;

GX_INLINE Lanes Column(Site s) { return site->place.x; }
GX_INLINE Lanes Row(Site s) { return site->place.y; }
GX_INLINE Pixel Parameter(Site s, int index) { return site->isArranged ? site->arranged[index] : site->block[index]; }
GX_INLINE bool Option(Site s, int bit) { return site->options >> bit & 1; }
/// Only kernels that have no program here know modes.
GX_INLINE unsigned KernelMode(Site s) { return 0; }

GX_INLINE unsigned ColorModeOf(global const ColorParams* color) {
    enum { kRec709 = 0, kRec2100PQ = 3, kRec2100HLG = 4, kACEScct = 1000 };
    const int space = color->workingSpace;
    return space == kRec709       ? kModePower24
           : space == kRec2100PQ  ? kModePQ
           : space == kRec2100HLG ? kModeHLG
           : space == kACEScct    ? kModeACEScct
                                  : 0;
}
GX_INLINE unsigned ColorMode(Site s) { return ColorModeOf(site->color); }

/// The formula's parameter `places[i]` is the block's i-th.
GX_INLINE void ArrangeParameters(Site s, constant int* places, int count) {
    site->isArranged = true;
#pragma unroll
    for (int i = 0; i < count; ++i) site->arranged[places[i]] = site->block[i];
}
#define GX_ARRANGE(places) ArrangeParameters(s, places, sizeof(places) / sizeof(int))

// A "Linearize" layer before or after a kernel may be folded into it. Two bits in a row ask for that, and unless the
// program is aware, two parameters in a row of its block have the exponents.

GX_CALLED Pixel WithGamma(Pixel c, float gamma) { return WithAlpha(SignedPow(c, gamma), c.w); }

GX_INLINE Pixel Linearized(Site s, Pixel c) {
    if (!site->linearizes) return c;
    return site->isAware ? DecodeColor(ColorMode(s), c) : WithGamma(c, site->gamma);
}

GX_INLINE void ObeyStepBefore(Site s, int firstBit, int firstGamma) {
    site->linearizes = Option(s, firstBit);
    if (!site->isAware) site->gamma = site->block[firstGamma].x;
    site->center = Linearized(s, site->center);
}

GX_INLINE Pixel WithStepAfter(Site s, int firstBit, int firstGamma, Pixel c) {
    if (!Option(s, firstBit + 1)) return c;
    return site->isAware ? EncodeColor(ColorMode(s), c) : WithGamma(c, site->block[firstGamma + 1].x);
}

#define GX_BETWEEN_STEPS(firstBit, firstGamma, result)                                                                 \
    (ObeyStepBefore(s, firstBit, firstGamma), WithStepAfter(s, firstBit, firstGamma, result))

GX_INLINE Pixel Input(Site s, int dx, int dy) {
    if (dx == 0 && dy == 0) return site->center;
    return Linearized(s, read_imagef(input, kNearest, site->place + (int2)(dx, dy)));
}
GX_INLINE Lanes InputC(Site s, int dx, int dy) { return Input(s, dx, dy).x; }
GX_INLINE Pixel Original(Site s, int dx, int dy) {
    return read_imagef(original, kNearest, site->place + (int2)(dx, dy));
}

// Tables are interpolated as `cpu_ops/Texels.h` does it: a graphics processor's own filter has coarse weights.

/// In texels.
GX_INLINE Lanes PositionOnAxis(Lanes coordinate, float size) {
    return ClampC(MadC(coordinate, size, -0.5f), 0.0f, size - 1.0f);
}
/// Of the two texels between which a position lies. The last texel is the second of its pair.
GX_INLINE int FirstTexel(Lanes position, int size) { return min(Truncate(position), max(size - 2, 0)); }
GX_INLINE Pixel MixTexels(Pixel p, Pixel q, Lanes weight) { return fma(q - p, weight, p); }

/// Along the line of `size` texels that begins at `first`.
GX_INLINE Pixel SampleLine(GX_IMAGE(table), int2 first, int2 step, int size, Lanes u) {
    const Lanes position = PositionOnAxis(u, size);
    const int index = FirstTexel(position, size);
    const int2 at = first + index * step;
    return MixTexels(read_imagef(table, kNearest, at), read_imagef(table, kNearest, at + step), position - index);
}

/// A table that is not 1024 wide is transposed. Rows are counted as if there were a power of two of them.
GX_INLINE Pixel SampleCurves(GX_IMAGE(table), Lanes u, Lanes v) {
    enum { kCurveTexels = 1024 };
    const int2 size = get_image_dim(table);
    const bool isTransposed = size.x != kCurveTexels;
    const int rows = isTransposed ? size.x : size.y;
    const int row = Truncate(v * (1 << (32 - clz(rows - 1))));
    const int2 step = isTransposed ? (int2)(0, 1) : (int2)(1, 0);
    return SampleLine(table, row * step.yx, step, kCurveTexels, u);
}

GX_INLINE Pixel Tex1D(Site s, int unit, Lanes u) {
    return SampleLine(table, (int2)(0, 0), (int2)(1, 0), get_image_width(table), u);
}
GX_INLINE Pixel Tex2D(Site s, int unit, Lanes u, Lanes v) {
    if (unit == 3) return SampleCurves(thirdUnit, u, v);
    return SampleCurves(table, u, v);
}

#ifdef GX_WITH_CUBE

GX_INLINE Pixel Corner(read_only image3d_t lattice, int4 at) { return read_imagef(lattice, kNearest, at); }

GX_INLINE Pixel SampleTrilinear(read_only image3d_t lattice, Pixel uvw) {
    const Pixel size = convert_float4(get_image_dim(lattice));
    const Pixel position =
        MakePixel(PositionOnAxis(uvw.x, size.x), PositionOnAxis(uvw.y, size.y), PositionOnAxis(uvw.z, size.z), 0.0f);
    const int4 first =
        (int4)(FirstTexel(position.x, size.x), FirstTexel(position.y, size.y), FirstTexel(position.z, size.z), 0);
    const Pixel weight = position - convert_float4(first);
    Pixel lines[4];
#pragma unroll
    for (int i = 0; i < 4; ++i) {
        const int4 at = first + (int4)(0, i % 2, i / 2, 0);
        lines[i] = MixTexels(Corner(lattice, at), Corner(lattice, at + (int4)(1, 0, 0, 0)), weight.x);
    }
    return MixTexels(MixTexels(lines[0], lines[1], weight.y), MixTexels(lines[2], lines[3], weight.y), weight.z);
}

/// From the cell's first corner to its last along three edges, that of the greatest weight first.
GX_INLINE Pixel SampleTetrahedral(read_only image3d_t lattice, Pixel uvw) {
    const Pixel size = convert_float4(get_image_dim(lattice));
    const Pixel position = WithAlpha(Clamp(Mad(uvw, size, -0.5f), 0.0f, size - 1.0f), 0.0f);
    const int4 first = convert_int4(position), last = first + (int4)(1, 1, 1, 0);
    const Pixel w = position - convert_float4(first);

    // How many of the other two each weight beats.
    const int xy = w.x >= w.y, xz = w.x >= w.z, yz = w.y >= w.z;
    const int4 rank = (int4)(xy + xz, 1 - xy + yz, 2 - xz - yz, 0);
    const Lanes most = MaxC(MaxC(w.x, w.y), w.z), least = MinC(MinC(w.x, w.y), w.z);
    const Lanes middle = MaxC(MinC(w.x, w.y), MinC(MaxC(w.x, w.y), w.z));
    return (1.0f - most) * Corner(lattice, first) + (most - middle) * Corner(lattice, first + (rank >> 1)) +
           (middle - least) * Corner(lattice, first + min(rank, 1)) + least * Corner(lattice, last);
}

GX_INLINE Pixel Tex3D(Site s, int unit, Pixel uvw) {
    return site->isTetrahedral ? SampleTetrahedral(lattice, uvw) : SampleTrilinear(lattice, uvw);
}

#else

/// For the formulas that come along in a header: no program of this file has a cube, or calls them.
GX_INLINE Pixel Tex3D(Site s, int unit, Pixel uvw) { return NAN; }

#endif
