#pragma once

#include "pixel_kernels/KernelVariants.h"

/** How the bytes of one kind of pixel are picked from those of another; both have 1 to 16 bytes. It reorders, drops and
 *  adds channels, and narrows integers to their highest byte. */
struct SGxPixelShuffle {
    /// As a place: the byte comes from `aFill`.
    static constexpr uint8_t kFilled = 0x80;

    /// Pixels as they lie in memory, with little-endian components.
    struct Layout {
        uint32_t nChannels;
        uint32_t nComponentBytes;
    };

    /// `to` has components no longer than those of `from`, and keeps their high bytes. `bExchange` lets the first and
    /// third channel change places. A channel that `from` lacks gets the low bytes of `nFill`.
    SGxPixelShuffle(Layout to, Layout from, bool bExchange, uint32_t nFill = 0xFFFFFFFF);

    /// Takes any count at any address. The runs do not overlap, or are the same run with pixels of one size.
    void Apply(void* pDst, const void* pSrc, size_t nPixels) const;

    uint32_t nToBytes, nFromBytes;
    /// As many pixels as fit into 16 bytes on both sides. The two arrays describe these.
    uint32_t nStepPixels;
    uint8_t aPlaces[kGxUnitBytes] = {};
    uint8_t aFill[kGxUnitBytes] = {};
};

using GxShufflePixelsKernelType = void (*)(void* pDst, const void* pSrc, size_t nPixels,
                                           const SGxPixelShuffle* pShuffle);
GX_KERNEL_FAMILY(GxShufflePixelsKernel, GxShufflePixelsKernelType, SSSE3, SSE2);
