#pragma once

/** What a formula may ask about its place on the CPU, and the loop that makes a row function of it.
 *  `resources/gpu_programs/Site.h` defines the same names for OpenCL; `docs/adding-a-kernel.md` shows their use. */

#include "cpu_kernels/Kernel.h"
#include "cpu_ops/Texels.h"

namespace {

/// Where a formula is evaluated.
struct Site {
    const SGxKernelStrip& strip;
    ptrdiff_t nOffset; ///< pixels from the strip's first
};

/// The pixel `dx` to the right and `dy` below, the edges repeated. Neither may exceed the kernel's reach.
GX_INLINE Pixel Input(Site s, int dx, int dy) {
    return LoadPixel(s.strip.input[kGxMaxReach + dy] + 4 * (s.nOffset + dx));
}
/// The same for a kernel that reads one channel.
GX_INLINE Lanes InputC(Site s, int dx, int dy) { return LoadLanes(s.strip.input[kGxMaxReach + dy] + (s.nOffset + dx)); }
/// The same from the source of the run, whatever the passes before have made of it.
GX_INLINE Pixel Original(Site s, int dx, int dy) {
    return LoadPixel(s.strip.original[kGxMaxReach + dy] + 4 * (s.nOffset + dx));
}

/// Whole numbers, from the top left.
GX_INLINE Lanes Column(Site s) {
    Ints lane{};
    for (int i = 0; i < kLanes; ++i) lane[i] = i;
    return FromInts(lane + static_cast<int32_t>(s.strip.nColumn + s.nOffset));
}
GX_INLINE Lanes Row(Site s) { return static_cast<float>(s.strip.nRow); }

GX_INLINE Pixel Parameter(Site s, int nIndex) {
    const float* const p = s.strip.afParameters[nIndex];
    return {p[0], p[1], p[2], p[3]};
}
GX_INLINE bool Option(Site s, int nByte) { return s.strip.nOptions >> nByte & 1; }
GX_INLINE unsigned KernelMode(Site s) { return s.strip.nKernelMode; }
GX_INLINE unsigned ColorMode(Site s) { return s.strip.nColorMode; }

/// Tables, at coordinates from 0 to 1.
GX_INLINE Pixel Tex1D(Site s, int nUnit, Lanes u) { return Sample1D(u, s.strip.poTextureUnits[nUnit]); }
GX_INLINE Pixel Tex2D(Site s, int nUnit, Lanes u, Lanes v) {
    return Sample2D({u, v, v, v}, s.strip.poTextureUnits[nUnit]);
}
GX_INLINE Pixel Tex3D(Site s, int nUnit, Pixel uvw) { return Sample3D(uvw, s.strip.poTextureUnits[nUnit]); }

template <Pixel (*kFormula)(Site)>
void RowOf(const SGxKernelStrip& __restrict strip, float* __restrict pOutput, size_t nPixels) {
    for (ptrdiff_t x = 0; x < static_cast<ptrdiff_t>(nPixels); x += kLanes)
        StorePixel(pOutput + 4 * x, kFormula({strip, x}));
}

using Form = SGxKernel::Form;
using namespace GxTextureTarget;

} // namespace

// Rows of a binder that several kernels have.
#define GX_BY_RANGE(first, name, suffix)                                                                               \
    {first, name "Low" suffix}, {first + 1, name "Mid" suffix}, { first + 2, name "High" suffix }
#define GX_CROSSOVERS(first)                                                                                           \
    {int{first} + kRcpLowMid, "rcpLowMid"}, {int{first} + kMidHigh, "midHigh"}, {                                      \
        int{first} + kRcpOneMinusMidHigh, "rcpOneMinusMidHigh"                                                         \
    }
#define GX_HLS_SHIFTS(first, name)                                                                                     \
    {first, name "_H"}, {first + 1, name "_L"}, { first + 2, name "_S" }
#define GX_WEIGHTS_3X3(first, invSum)                                                                                  \
    {int{first} + k3x3Center, "center"}, {int{first} + k3x3Side, "side"}, {int{first} + k3x3Corner, "corner"}, {       \
        int{first} + k3x3InvSum, invSum                                                                                \
    }
#define GX_LINEAR_LIMITS(zero, one)                                                                                    \
    {zero, "zeroInLinearSpace"}, { one, "oneInLinearSpace" }
#define GX_SHORT_LINE                                                                                                  \
    {0, "w1"}, {1, "w2"}, {2, "w3"}, {3, "w4"}, { kShortReach, "invSum" }

/// At file scope: makes the array `kKernels` this instruction set's list of a family that `KernelTable.cpp` names.
#define GX_KERNEL_LIST(Family) GX_KERNEL_LIST_FOR(Family, GX_INSTRUCTION_SET)
#define GX_KERNEL_LIST_FOR(Family, Set) GX_DEFINE_KERNEL_LIST(Family, Set)
#define GX_DEFINE_KERNEL_LIST(Family, Set)                                                                             \
    extern constinit const SGxKernelList kGx##Family##Set = {kKernels, kKernels + sizeof kKernels / sizeof *kKernels}
