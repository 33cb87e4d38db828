/*
 * Computes a kernel over a frame, one row at a time. The constructor gathers options, modes and
 * parameters into a strip; ComputeRow then aims the strip at the rows around the wanted one and
 * calls the kernel's row function. Blocks whose taps stay inside the row read the picture
 * directly, the others a padded copy on the stack. The strip is rewritten for each row, so one
 * pass must not compute two rows at once.
 */
#include "cpu_context/KernelPass.h"

#include "pixel_kernels/MixKernels.h"

#include <algorithm>
#include <cstring>
#include <xmmintrin.h>

namespace {

constexpr uint32_t kBlock = CGxCPUShaderContext::kBlockPixels;

/** Around the kernel calls of a row: the rounding that the context asks for, and the caller's vector registers kept. */
class CRowGuard {
public:
    // The member initializer has read MXCSR before this body changes it, so the destructor puts
    // back the caller's rounding.
    explicit CRowGuard(CGxCPUShaderContext& context) : mContext(context) {
        if (mContext.bRoundDown) _mm_setcsr((mSavedMxcsr & ~_MM_ROUND_MASK) | _MM_ROUND_DOWN);
        // The save area belongs to the context, so two guards alive at once on one context would
        // overwrite each other's registers.
        GxSaveVectorRegisters(mContext.aSaveArea);
    }
    ~CRowGuard() {
        GxRestoreVectorRegisters(mContext.aSaveArea);
        if (mContext.bRoundDown) _mm_setcsr(mSavedMxcsr);
    }

private:
    CGxCPUShaderContext& mContext;
    const uint32_t mSavedMxcsr = _mm_getcsr();
};

} // namespace

CKernelPass::CKernelPass(const SGxKernel& kernel, CGxCPUShaderContext& context, uint32_t nWidth, uint32_t nHeight)
    : mKernel(kernel), mContext(context), mWidth(nWidth), mHeight(nHeight) {
    // A non-zero byte sets its bit, whatever its value: the bytes 1, 0, 5 give nOptions 5. This
    // must come before Bind, which selects variables by these bits.
    for (uint32_t i = 0; context.pKernelOptions && i < kernel.nOptionCount; ++i)
        mStrip.nOptions |= uint32_t{context.pKernelOptions[i] != 0} << i;
    mStrip.nKernelMode = context.nKernelMode;
    mStrip.nColorMode = context.nColorMode;
    // Kernels index from this pointer by unit number, so the units must lie one after another in
    // memory.
    mStrip.poTextureUnits = context.apTextureUnits[0];
    Bind();
}

// Works through the context's registers and copies them out at the end. A parameter that neither
// loop sets keeps what its register held before.
void CKernelPass::Bind() {
    float* const* const ppParameters = mContext.apRegisters + CGxCPUShaderContext::kFirstParameter;
    for (const SGxKernel::SVariable& variable : mKernel.variables)
        if (variable.pcName && (!variable.nWithAnyOf || (variable.nWithAnyOf & mStrip.nOptions)))
            mContext.SetRegisterFromVariables(ppParameters[variable.nIndex], variable.pcName);
    // With nFirstMatrixRow 4, parameters 4 to 6 take the rows of mYUVToRGB and 7 to 9 those of
    // mRGBToYUV.
    for (int i = 0; mKernel.nFirstMatrixRow >= 0 && i < 6; ++i) {
        const auto& matrices = mContext.aConversionMatrices;
        // Not `(a ? b : c)[i]`: with the sanitizer for undefined behaviour, GCC 12 takes a wrong row from that.
        const float* const pRow = i < 3 ? matrices.mYUVToRGB[i] : matrices.mRGBToYUV[i - 3];
        mContext.SetRegister3(ppParameters[mKernel.nFirstMatrixRow + i], pRow[0], pRow[1], pRow[2]);
    }
    // The passes of a run take turns row by row, so each keeps its own copy.
    for (size_t i = 0; i < CGxCPUShaderContext::kParameterCount; ++i)
        std::copy_n(ppParameters[i], 4, mStrip.afParameters[i]);
}

// Tables that the current options leave unread do not count, and entries left at their defaults
// pass because their target is kNone.
bool CKernelPass::bHasItsTables() const {
    return std::all_of(std::begin(mKernel.tables), std::end(mKernel.tables), [this](const SGxKernel::STable& table) {
        const uint32_t nOptions = mStrip.nOptions;
        const bool bRead = table.nTarget != GxTextureTarget::kNone && !(table.nWithAllOf & ~nOptions) &&
                           !(table.nWithNoneOf & nOptions) && (!table.nWithAnyOf || (table.nWithAnyOf & nOptions));
        const SGxTextureUnit& unit = *mContext.apTextureUnits[table.nUnit];
        return !bRead || (unit.nTarget == table.nTarget && unit.nComponents == 4);
    });
}

// The signed 64-bit sum matters at the top: row 0 with dy -1 gives -1 and clamps to row 0, where
// unsigned arithmetic would wrap and clamp to the last row.
const float* CKernelPass::pGetRow(Rows rows, uint32_t nRow, int dy) const {
    return reinterpret_cast<const float*>(rows[std::clamp<int64_t>(int64_t{nRow} + dy, 0, mHeight - 1)]);
}

void CKernelPass::ComputeRow(uint32_t nRow, Rows input, Rows original, float* pOutput) {
    const CRowGuard guard(mContext);
    const uint32_t nReach = mKernel.reach.x;
    mStrip.nRow = nRow;

    // The blocks whose taps all lie inside the row.
    const uint32_t nFirst = nReach ? kBlock : 0;
    // If kBlock is 8, a width of 100 and a reach of 3 give 97 / 8 * 8 = 96, so pixels 8 to 95 are
    // read directly. The min stops the subtraction from wrapping in a row narrower than the reach;
    // the max stops the loop below from computing the first block a second time.
    const uint32_t nEnd = std::max(nFirst, (mWidth - std::min(nReach, mWidth)) / kBlock * kBlock);
    if (nFirst < nEnd) {
        for (int dy = -mKernel.reach.y; dy <= mKernel.reach.y; ++dy) {
            // The input has nChannels floats per pixel, but the original has four in every case,
            // hence the two strides.
            mStrip.input[kGxMaxReach + dy] = pGetRow(input, nRow, dy) + nFirst * mKernel.nChannels;
            if (mKernel.bReadsOriginal) mStrip.original[kGxMaxReach + dy] = pGetRow(original, nRow, dy) + nFirst * 4;
        }
        mStrip.nColumn = nFirst;
        mKernel.pfnRow(mStrip, pOutput + nFirst * 4, nEnd - nFirst);
    }

    if (nFirst > 0) ComputeEdgeBlock(0, nRow, input, original, pOutput);
    for (uint32_t x = nEnd; x < mWidth; x += kBlock) ComputeEdgeBlock(x, nRow, input, original, pOutput);
}

// The block's surroundings are copied with the edge repeated, so that no kernel needs a second form that clamps.
void CKernelPass::ComputeEdgeBlock(uint32_t nColumn, uint32_t nRow, Rows input, Rows original, float* pOutput) {
    using Patch = float[2 * kGxMaxReach + 1][(kBlock + 2 * kGxMaxReach) * 4];
    // pBlock starts kGxMaxReach pixels into the patch row, which leaves room for taps to its left.
    // At nColumn 0 with a reach of 2, the pixels at dx -2 and -1 become copies of pixel 0.
    const auto fill = [&]<size_t kChannels>(Patch& patch, Rows rows, SGxKernelStrip::Rows& pointers) {
        const int nReach = mKernel.reach.x;
        for (int dy = -mKernel.reach.y; dy <= mKernel.reach.y; ++dy) {
            const float* const pRow = pGetRow(rows, nRow, dy);
            float* const pBlock = patch[kGxMaxReach + dy] + kGxMaxReach * kChannels;
            for (int dx = -nReach; dx < static_cast<int>(kBlock) + nReach; ++dx)
                std::memcpy(pBlock + dx * ptrdiff_t{kChannels},
                            pRow + std::clamp<int64_t>(int64_t{nColumn} + dx, 0, mWidth - 1) * kChannels,
                            kChannels * sizeof(float));
            pointers[kGxMaxReach + dy] = pBlock;
        }
    };

    // Only what lies within the kernel's declared reach gets filled; the rest stays uninitialised,
    // so a reach declared too small makes the kernel read garbage.
    Patch inputPatch, originalPatch;
    if (mKernel.nChannels == 1)
        fill.operator()<1>(inputPatch, input, mStrip.input);
    else
        fill.operator()<4>(inputPatch, input, mStrip.input);
    if (mKernel.bReadsOriginal) fill.operator()<4>(originalPatch, original, mStrip.original);

    // The kernel writes a whole block even where the row ends sooner, so its result lands here
    // first. With blocks of 8 and a width of 100, the block at 96 passes on four pixels.
    float afResult[kBlock * 4];
    mStrip.nColumn = nColumn;
    mKernel.pfnRow(mStrip, afResult, kBlock);
    std::memcpy(pOutput + size_t{nColumn} * 4, afResult, std::min(kBlock, mWidth - nColumn) * 4 * sizeof(float));
}
