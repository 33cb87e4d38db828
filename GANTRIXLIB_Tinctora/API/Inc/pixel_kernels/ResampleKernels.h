#pragma once

/** Scaling and turning of float pictures (four floats a pixel) through a separable reconstruction filter. Positions
 *  count source pixels, whose centres lie at whole numbers; row 0 is the top. */

#include "pixel_kernels/KernelVariants.h"

/// The weight at a distance in pixels; 0 beyond the filter's radius.
using GxResampleFilter = float (*)(float x);

float ResampleFilterBox(float x);           ///< id 0, and every unknown one
float ResampleFilterTriangle(float x);      ///< 1
float ResampleFilterGaussian(float x);      ///< 2
float ResampleFilterBlackman(float x);      ///< 3
float ResampleFilterHermite(float x);       ///< 4
float ResampleFilterHermiteScaled(float x); ///< 5
float ResampleFilterCubicSharp(float x);    ///< 6: cubic convolution, a = -1
float ResampleFilterCatmullRom(float x);    ///< 7: a = -0.5
float ResampleFilterMitchell(float x);      ///< 8: B = C = 1/3
float ResampleFilterLanczos3(float x);      ///< 9

GxResampleFilter GetResampleFilter(uint32_t id, double* radius);

inline constexpr size_t kGxResampleTableEntries = 1024;
/// Tabulates a filter from 0 to its radius, which it returns.
double GxFillResampleTable(uint32_t id, float table[kGxResampleTableEntries]);

/** What the row kernel knows of the source, the filter's window and the row at hand. */
struct SGxResampleRowParams {
    static constexpr size_t kBlockPixels = 8;

    struct Axis {
        /// Where `scale` reduces, the window is that much wider than the filter. `radius / scale` is below 2^30.
        Axis(uint32_t size, double radius, double scale);
        /// The next row starts at `position`, and each pixel lies `step` behind the one before.
        void StartRow(float position, float step);

        uint32_t nSize; ///< of the source
        uint32_t nTaps;
        float fSupport;    ///< half the window
        float fTableScale; ///< entries for one source pixel
        /// Of the block before the next: the kernel moves them on.
        float aPositions[kBlockPixels] = {};
        float fBlockStep = 0;
    };

    /// Rows lie `stride` bytes apart, with row 0 first in memory or last.
    SGxResampleRowParams(const Axis& columns, const Axis& rows, uint32_t stride, bool topRowFirst);

    Axis x, y;
    ptrdiff_t nRowPitch;     ///< from a row to the one below
    ptrdiff_t nTopRowOffset; ///< from the source's address
};

using GxResampleRowKernel = void (*)(const float* pTable, float* pDst, float* pDstEnd, SGxResampleRowParams* pParams,
                                     const void* pSource);
/// Makes any number of pixels, at any address. `pSource` is the picture's first byte in memory. The picture's edges are
/// repeated as far as the filter's window reaches, and behind that all is transparent. No position leads to a read
/// outside it.
GX_KERNEL_FAMILY(resample_row, GxResampleRowKernel, (avx2, AVX2FMA), (fma4, FMA4), (avx, AVX), (sse41, SSE41),
                 (sse2, SSE2));
inline constexpr GxDispatchEntry<resample_row> resample_row_filtered;
