/*
 * Picks one of nine row kernels by a blend mode and a mask mode, and hands it the destination row,
 * the matching source row, the width and a pointer to the opacity.
 */
#include "cpu_context/GxCPUShaderContext.h"

#include "pixel_kernels/MixKernels.h"

namespace {

/// A mode of 0 is no weight, 1 the weight, and any other its complement.
template <class None, class Plain, class Inverted, class... Arguments>
void CallByMode(uint32_t nMode, None none, Plain plain, Inverted inverted, Arguments... arguments) {
    nMode == 0 ? none(arguments...) : nMode == 1 ? plain(arguments...) : inverted(arguments...);
}

} // namespace

void CGxCPUShaderContext::BlendRow(float* pRow, uint32_t nRow) const {
    if (bNoBlend) return;
    const float* const pSource = reinterpret_cast<const float*>(ppSrcRows[nRow]);
    // A null mask overrides the mask mode: with nMaskMode 2 and no mask, the maskless kernels
    // still run.
    if (!pMask || nMaskMode == 0)
        return CallByMode(nBlendMode, GxBlendRows, GxBlendRowsAlpha, GxBlendRowsInvAlpha, pRow, pSource, nSrcWidth,
                          &fOpacity);

    // The mask holds one float per pixel without padding: at a width of 100, row 3 starts at float
    // 300.
    const float* const pMaskRow = pMask + size_t{nSrcWidth} * nRow;
    if (nMaskMode == 1)
        CallByMode(nBlendMode, GxBlendRowsMask, GxBlendRowsAlphaMask, GxBlendRowsInvAlphaMask, pRow, pSource, pMaskRow,
                   nSrcWidth, &fOpacity);
    else
        CallByMode(nBlendMode, GxBlendRowsInvMask, GxBlendRowsAlphaInvMask, GxBlendRowsInvAlphaInvMask, pRow, pSource,
                   pMaskRow, nSrcWidth, &fOpacity);
}
