/*
 * Runs a chain of kernels over a picture, one output row at a time. bGxRunCPUKernel checks the
 * pictures, develops a mosaic if need be and fills the context; CRun then sets up the passes and
 * writes the rows. Each row is pulled from the last pass, which makes the passes before it compute
 * just the rows it reads, held in small rings. The context is shared by all passes and carries the
 * source's rows while the run lasts, so one context serves one run at a time.
 */
#include "cpu_context/GxCPUKernelRunner.h"

#include "cpu_context/KernelPass.h"
#include "cpu_kernels/KernelTable.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "services/GxAlignedAlloc.h"

#include <algorithm>
#include <cstring>

namespace Tinctora {
namespace {

/// Whether the kernels can work in the buffer's own memory.
bool bIsDirect(const CGxComplexFrameBuffer& frame, uint32_t nType) {
    const SGxFrameBufferFormat& format = frame.GetFormat();
    // The channel order matters only with several channels; a single plane of floats is usable
    // whatever it says.
    return format.nType == nType && format.nPrecision == GxFormat::kFloat && !format.bBigEndian &&
           (nType == GxFormat::kIntensity || format.nChannelOrder == GxFormat::kOrderRGB);
}

// The ranges are half open, so pictures that only touch don't overlap: one at bytes 0 to 1000 and
// the next from 1000 on give false. The product is taken in 64 bits because stride times height
// can pass 32.
bool bOverlap(const CGxComplexFrameBuffer& a, const CGxComplexFrameBuffer& b) {
    const auto start = [](const CGxComplexFrameBuffer& frame) {
        return reinterpret_cast<uintptr_t>(frame.pvGetData());
    };
    const auto end = [&](const CGxComplexFrameBuffer& frame) {
        return start(frame) + uint64_t{frame.nGetLineStride()} * frame.nGetHeight();
    };
    return start(a) < end(b) && start(b) < end(a);
}

/// The picture in memory of its own, as floats of that type; or null.
std::unique_ptr<CGxComplexFrameBuffer> poCopyAsFloats(const CGxComplexFrameBuffer& source, uint32_t nType) {
    const SGxFrameBufferFormat format(nType, GxFormat::kFloat, GxFormat::kOrderRGB, false, source.bIsBottomUp());
    auto poCopy = CGxComplexFrameBuffer::poCreate(source.nGetWidth(), source.nGetHeight(), format);
    if (!poCopy) return nullptr;
    const bool bWiden = source.GetFormat().nType == GxFormat::kIntensity && nType == GxFormat::kRGBA;
    // `bCopyTo` would share what is direct, and has no converter that widens.
    if (!bWiden && !bIsDirect(source, nType)) return source.bCopyTo(poCopy.get()) ? std::move(poCopy) : nullptr;
    // Rows are found through the row tables of both pictures, as their strides may differ.
    for (uint32_t y = 0; y < source.nGetHeight(); ++y) {
        uint8_t* const pRow = poCopy->ppGetSharedRows()[y];
        if (bWiden)
            source.ReadPixelsFloat(y, 0, source.nGetWidth(), reinterpret_cast<float*>(pRow));
        else
            std::memcpy(pRow, source.ppGetRows()[y], format.nGetRowBytes(source.nGetWidth()));
    }
    return poCopy;
}

/** An RGBA picture of which only the last few rows are kept: a row takes the place of an earlier one. */
class CRowRing {
public:
    CRowRing(uint32_t nWidth, uint32_t nHeight, uint32_t nKept) : mRows(nHeight) {
        // Rounds up to a multiple of the alignment that is always above the row's own size. Were
        // the alignment 64, 100 pixels of 1600 bytes would get 26 * 64 = 1664, and 1600 bytes is a
        // full 25 units, so even then some room is left behind the row.
        const uint64_t nPitch = (uint64_t{nWidth} * 4 * sizeof(float) / kGxAlignment + 1) * kGxAlignment;
        mMemory.reset(static_cast<uint8_t*>(GxAlignedAlloc(nPitch * nKept)));
        if (!mMemory) throw std::bad_alloc();
        // The table has an entry for each row of the picture, so kernels can use plain row
        // numbers. With three rows kept, rows 0, 3 and 6 share one place, and writing row 3 ends
        // the life of row 0.
        for (uint32_t y = 0; y < nHeight; ++y) mRows[y] = mMemory.get() + y % nKept * nPitch;
    }

    uint8_t* const* ppGetRows() const { return mRows.data(); }
    float* operator[](uint32_t nRow) const { return reinterpret_cast<float*>(mRows[nRow]); }

private:
    CGxAlignedPtr<uint8_t[]> mMemory;
    std::vector<uint8_t*> mRows;
};

/** The passes of one run. Each stays just as far ahead of the next as that one reaches, so no picture lies between
 *  them: only a few rows, which stay in the cache. */
class CRun {
public:
    CRun(CGxCPUShaderContext& context, uint32_t nWidth, uint32_t nHeight)
        : mContext(context), mWidth(nWidth), mHeight(nHeight) {}

    // Looks up all kernels before it makes any pass, so an unknown name fails early. There must be
    // at least one name, as the first kernel decides how the source is read.
    bool bAddPasses(const CGxString* psNames, uint32_t nPasses, bool bOneChannelSource) {
        std::vector<const SGxKernel*> kernels;
        for (uint32_t i = 0; i < nPasses; ++i) kernels.push_back(poGxFindKernel(psNames[i], mContext));
        if (std::count(kernels.begin(), kernels.end(), nullptr)) return false;

        const bool bReadsOneChannel = kernels[0]->nChannels == 1;
        const auto readsOriginal = [](const SGxKernel* poKernel) { return poKernel->bReadsOriginal; };
        // A plane of single floats can be read directly only if no later pass wants the original,
        // which would have to be RGBA. Otherwise the source is RGBA, and a one-channel kernel gets
        // a copying pass ahead of it, since ComputeRow packs red only between passes.
        if (bOneChannelSource && bReadsOneChannel && std::none_of(kernels.begin(), kernels.end(), readsOriginal))
            mSourceType = GxFormat::kIntensity;
        else if (bReadsOneChannel) // it gets red, as it would from any pass before it
            kernels.insert(kernels.begin(), poGxFindKernel("SourceCopy", mContext));

        for (const SGxKernel* poKernel : kernels) {
            // The ring holds what the new pass reads around one row: with a reach of 2, row 10
            // needs rows 8 to 12, which is five. The first pass reads the source and has no ring,
            // so ring i lies in front of pass i + 1.
            if (!mPasses.empty()) mBetween.push_back({CRowRing(mWidth, mHeight, 2 * poKernel->reach.y + 1)});
            if (!mPasses.emplace_back(*poKernel, mContext, mWidth, mHeight).bHasItsTables()) return false;
        }
        return true;
    }

    // Prepares source and destination in an order that matters. A source of the wrong layout is
    // converted first; then the destination may get memory of its own, and only then can overlap
    // be judged and row pointers be taken.
    bool bRun(CGxComplexFrameBuffer& destination, const CGxComplexFrameBuffer& source) {
        std::unique_ptr<CGxComplexFrameBuffer> poCopy;
        if (!bIsDirect(source, mSourceType) && !(poCopy = poCopyAsFloats(source, mSourceType))) return false;
        if (!mContext.bNoMakeUnique && !destination.MakeUnique()) return false;
        // The same object on both sides is no reason for a copy, because WriteRows can work in
        // place. Two objects over common memory can be shifted against each other, which its delay
        // doesn't allow for.
        const bool bOverlaps = !poCopy && &source != &destination && bOverlap(source, destination);
        if (bOverlaps && !(poCopy = poCopyAsFloats(source, mSourceType))) return false;

        mContext.ppSrcRows = (poCopy ? *poCopy : source).ppGetRows();
        mContext.nSrcWidth = mWidth;
        WriteRows(destination, !poCopy && &source == &destination);
        // The rows may belong to the copy, which ends with this function.
        mContext.ppSrcRows = nullptr;
        return true;
    }

private:
    // Rows are made from the top down, each once, and the count says which comes next.
    struct SBetween {
        CRowRing ring;
        uint32_t nRowsDone = 0;
    };

    // Computes straight into the destination where that is float RGBA apart from the source.
    // Otherwise rows go through a staging ring, to be converted, to be held back, or both.
    void WriteRows(CGxComplexFrameBuffer& destination, bool bInPlace) {
        const bool bDirect = bIsDirect(destination, GxFormat::kRGBA);
        uint8_t* const* const ppRows = destination.ppGetSharedRows();
        if (bDirect && !bInPlace) {
            for (uint32_t y = 0; y < mHeight; ++y) FinishRow(y, reinterpret_cast<float*>(ppRows[y]));
            return;
        }

        // In place, a row waits until no pass will read the source's row any more.
        uint32_t nDelay = 0;
        for (const CKernelPass& pass : mPasses)
            if (bInPlace) nDelay = std::max<uint32_t>(nDelay, pass.Kernel().reach.y);
        // With a reach of 2, row 8 is written once row 10 is finished, since row 11 reads from row
        // 9 on. Three staged rows are enough: row 11 then takes the place of row 8.
        const CRowRing staging(mWidth, mHeight, nDelay + 1);
        // The extra turns compute nothing and write out the rows still held back at the bottom.
        for (uint32_t y = 0; y < mHeight + nDelay; ++y) {
            if (y < mHeight) FinishRow(y, staging[y]);
            if (y < nDelay) continue;
            if (bDirect)
                std::memcpy(ppRows[y - nDelay], staging[y - nDelay], size_t{mWidth} * 4 * sizeof(float));
            else
                destination.WritePixelsFloat(y - nDelay, 0, mWidth, staging[y - nDelay], true);
        }
    }

    // With a one-channel source the context's rows hold single floats instead of RGBA, so the
    // blend is left out.
    void FinishRow(uint32_t nRow, float* pOutput) {
        ComputeRow(mPasses.size() - 1, nRow, pOutput);
        if (mSourceType == GxFormat::kRGBA) mContext.BlendRow(pOutput, nRow);
    }

    // Calls itself for the pass before until the ring holds what this row needs. If the last of
    // two passes has a reach of 1, its row 0 makes the first compute rows 0 and 1, and its row 1
    // adds only row 2. Rows must be asked for in rising order, because the ring has already
    // dropped earlier ones.
    void ComputeRow(size_t nPass, uint32_t nRow, float* pOutput) {
        CKernelPass& pass = mPasses[nPass];
        if (nPass == 0) return pass.ComputeRow(nRow, mContext.ppSrcRows, mContext.ppSrcRows, pOutput);

        // Bound by reference, so the count lasts from one call to the next.
        auto& [ring, nRowsDone] = mBetween[nPass - 1];
        for (; nRowsDone < mHeight && nRowsDone <= nRow + pass.Kernel().reach.y; ++nRowsDone) {
            float* const pRow = ring[nRowsDone];
            ComputeRow(nPass - 1, nRowsDone, pRow);
            if (pass.Kernel().nChannels == 1)
                for (size_t x = 0; x < mWidth; ++x) pRow[x] = pRow[4 * x];
        }
        pass.ComputeRow(nRow, ring.ppGetRows(), mContext.ppSrcRows, pOutput);
    }

    CGxCPUShaderContext& mContext;
    const uint32_t mWidth, mHeight;
    uint32_t mSourceType = GxFormat::kRGBA;
    std::vector<CKernelPass> mPasses;
    std::vector<SBetween> mBetween; ///< what each pass but the last has made
};

bool bHoldsPixels(const CGxComplexFrameBuffer* poFrame) {
    return poFrame && poFrame->pvGetData() && poFrame->nGetWidth() > 0 && poFrame->GetFormat().bIsKnown();
}

} // namespace

// Source and destination must be equal in size. Allocations that throw anywhere in the run, such
// as those of the rings, end in the handler at the bottom and come back as false.
bool bGxRunCPUKernel(CGxCPUShaderContext& context, CGxComplexFrameBuffer* poDestination,
                     const CGxComplexFrameBuffer* poSource, const CGxString* psKernelNames, uint32_t nPasses,
                     const CGxScriptParser* poScriptParser, bool bNoBlend, float fOpacity, const float* pMask,
                     uint32_t nBlendMode, uint32_t nMaskMode, const uint8_t* pKernelOptions, uint32_t nKernelMode) try {
    if (!bHoldsPixels(poSource) || !bHoldsPixels(poDestination) || nPasses < 1 || nPasses > kGxMaxPasses) return false;
    const uint32_t nWidth = poSource->nGetWidth(), nHeight = poSource->nGetHeight();
    if (nWidth != poDestination->nGetWidth() || nHeight != poDestination->nGetHeight()) return false;

    // Declared outside the block because the source pointer refers to it until the run is over.
    std::unique_ptr<CGxComplexFrameBuffer> poDeveloped;
    // A first kernel with "DeBayer" or "RAW" in its name gets the mosaic as it is.
    if (poSource->oColorInfo.bBayer && psKernelNames[0].nFind("DeBayer") < 0 && psKernelNames[0].nFind("RAW") < 0) {
        poDeveloped = poSource->poDeBayer(nullptr, nullptr);
        if (!(poSource = poDeveloped.get())) return false;
    }

    // Set before the passes are made, since the kernel lookup and the passes are given the
    // context. The pointers stay in it after the run.
    context.poScriptParser = poScriptParser;
    context.bNoBlend = bNoBlend;
    context.fOpacity = fOpacity;
    context.pMask = pMask;
    context.nBlendMode = nBlendMode;
    context.nMaskMode = nMaskMode;
    context.pKernelOptions = pKernelOptions;
    context.nKernelMode = nKernelMode;

    CRun run(context, nWidth, nHeight);
    return run.bAddPasses(psKernelNames, nPasses, poSource->GetFormat().nType == GxFormat::kIntensity) &&
           run.bRun(*poDestination, *poSource);
} catch (const std::bad_alloc&) {
    return false;
}

} // namespace Tinctora
