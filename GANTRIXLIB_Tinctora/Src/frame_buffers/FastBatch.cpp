/*
 * Runs a short list of pixel steps over the rows of frame buffers, with temporary rows between
 * steps where needed. A CBatch collects steps with bAddStep, bComplete folds away those without a
 * kernel, and bProcess hands the rest to a CRun that lives for one call. The run plans for each
 * step how many units its kernel takes and whether it needs a detour around the ends of a row. It
 * then allocates a set of temporary rows for each slice, and the slices may run on several
 * threads. A refused step or buffer clears mValid for good.
 */
#include "frame_buffers/GxFastFrameBuffer.h"

#include "frame_buffers/WholeMultiples.h"
#include "services/GxProfilingManager.h"
#include "zelcore/Threads.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <string>
#include <unistd.h>

using CBatch = CGxFastFrameBuffer::CBatch;
using COpRecipe = CGxFastFrameBuffer::COpRecipe;
using SFormat = CGxFastFrameBuffer::SFormat;

namespace {

/// Behind each temporary row: room for a resampler to read ahead, and rows fall into different sets of the cache.
constexpr size_t kRowSlack = 256;
/// No two slices write the same page.
constexpr size_t kSliceAlignment = 4096;
constexpr size_t kStatisticsBytes = 320;
constexpr uint32_t kColorPlanes = 3;

// Leaves the width out, because a resampling step may change it between source and destination.
bool HaveSameRows(const SFormat& a, const SFormat& b) {
    return a.nHeight == b.nHeight && a.bPlanar == b.bPlanar && a.nGetChannelCount() == b.nGetChannelCount();
}

} // namespace

/** One run of a batch: where the rows of each kind lie, and how much of them each step takes. */
class CBatch::CRun {
public:
    CRun(const CBatch& batch, bool bBottomUp, uint32_t nFirstRow);

    /// False when a step cannot run, or there is no memory for the temporary rows.
    bool bPrepare(uint32_t nSlices);
    void ProcessSlice(uint32_t nSlice, uint32_t nFirstRow, uint32_t nEndRow) const;

private:
    using Addresses = std::array<uint8_t*, kMaxPlanes>;
    /// Two more kinds of rows, for the detours.
    enum : uint32_t { kInputDetour = kTemporaryB + 1, kOutputDetour, kKindCount };

    struct SRows {
        Addresses start{};
        int64_t nOriginRow = 0; ///< the row that lies at `start`
        int64_t nRowStride = 0;
        size_t nSliceStride = 0;
        size_t nRoom = SIZE_MAX; ///< the bytes of a row that may be touched
        size_t nFilled = 0;      ///< while steps are planned: the bytes that hold pixels
        size_t nWidth = 0;       ///< and how many pixels those are
        bool bUsed = false;
    };
    struct SPlannedStep {
        EKind eOutput, eInput;
        COpRecipe recipe;
        size_t nUnits = 0;
        size_t nInputDetourBytes = 0;  ///< 0: the kernel reads the input itself
        size_t nOutputDetourBytes = 0; ///< 0: it writes the output itself
    };

    bool bPlan(const SStep& step);
    bool bPlanOutput(SPlannedStep& step);
    bool bAllocateTemporaries(uint32_t nSlices);
    Addresses Locate(uint32_t nKind, uint32_t nSlice, uint32_t nRow) const;
    /// On the planes from `nFirst` to before `nEnd`.
    void RunStep(const SPlannedStep& step, uint32_t nSlice, uint32_t nRow, uint32_t nFirst, uint32_t nEnd) const;

    const CBatch& mBatch;
    uint32_t mPlaneCount = 1;
    bool mPlanesIndependent = true;
    bool mResampled = false;
    size_t mLongestRow = 0;
    std::array<SRows, kKindCount> mRows;
    std::vector<SPlannedStep> mSteps;
    CGxAlignedPtr<uint8_t[]> mTemporaries;
};

CBatch::CRun::CRun(const CBatch& batch, bool bBottomUp, uint32_t nFirstRow) : mBatch(batch) {
    for (uint32_t nKind = 0; nKind < batch.mBuffers.size(); ++nKind) {
        const CGxFastFrameBuffer* buffer = batch.mBuffers[nKind];
        if (!buffer) continue;
        const SFormat& format = buffer->GetFormat();
        SRows& rows = mRows[nKind];
        rows.start = buffer->GetRows(0);
        rows.nRoom = format.nGetLineStride();
        // The result buffer advances by slice and not by row: each slice gathers its results in a
        // row of its own, so threads do not share one.
        if (nKind == kResult) {
            rows.nSliceStride = rows.nRoom;
        } else {
            rows.nRowStride = rows.nRoom;
            rows.nFilled = format.nGetRowBytes();
            rows.nWidth = format.nWidth;
        }
    }

    SRows& output = mRows[kDestination];
    if (batch.mCallerMemory) {
        output.start = {batch.mCallerMemory};
        // The first row processed lands at the start of the caller's memory, whatever its number
        // in the source.
        output.nOriginRow = nFirstRow;
        output.nRowStride = output.nRoom = batch.mCallerStride;
    } else {
        mPlaneCount = batch.mBuffers[kDestination]->GetFormat().nGetPlaneCount();
    }
    // Mirrors the output by moving its origin to the last row and walking backwards. With 4 rows
    // from row 0, row 0 lies 3 strides in and row 3 at the start.
    if (bBottomUp) {
        output.nOriginRow += batch.mBuffers[kSource]->GetFormat().nHeight - 1;
        output.nRowStride = -output.nRowStride;
    }
}

bool CBatch::CRun::bPrepare(uint32_t nSlices) {
    const CGxFastFrameBuffer* result = mBatch.mBuffers[kResult];
    // Each slice needs its own row in the result buffer.
    if (result && result->GetFormat().nHeight < nSlices) return false;
    for (const SStep& step : mBatch.mSteps)
        if (!bPlan(step)) return false;
    return bAllocateTemporaries(nSlices);
}

// Settles the sizes of one step. Steps must be planned in their order of execution, because each
// one records how many bytes it leaves in a temporary row, and the next one starts from that.
bool CBatch::CRun::bPlan(const SStep& given) {
    SPlannedStep step = {given.eOutput, given.eInput, given.recipe};
    // The length of a row is known here, to the byte.
    if (step.recipe.bTail) step.recipe = *ptMakeCopyOrFillRecipe(true, true, 0);
    const COpRecipe& recipe = step.recipe;
    // A copy, since bPlanOutput may update this very entry when a step writes the temporary row
    // that it reads. The old nFilled is still needed below.
    const SRows input = mRows[step.eInput];
    // nFilled is 0 for a temporary row that no earlier step has written and for a kind without a
    // buffer, so reading either is refused here.
    if (!recipe.pfnKernel || input.nFilled == 0 || (recipe.bPlanar && mPlaneCount < kColorPlanes)) return false;
    // Temporary rows are exempt, as they get their addresses after planning.
    if (step.eOutput < kTemporaryA && !mRows[step.eOutput].start[0]) return false;
    if (step.eOutput == kResult && mPlaneCount > 1) return false;

    if (recipe.nCountMode == COpRecipe::kStatistics) {
        if (step.eOutput != kResult || mRows[kResult].nRoom < kStatisticsBytes) return false;
        step.nUnits = recipe.nUnitsForBytes(input.nFilled);
    } else if (!bPlanOutput(step)) {
        return false;
    }

    // Groups of three or six units take in more than padding: what lies behind the pixels must be there, and be zero.
    const size_t nRead = step.nUnits * kGxUnitBytes;
    // A recipe that turns 3 units into 4, on a row of 10 units with ample room for output, runs 4
    // groups and reads 12 units. The last 2 are not pixels, and as 3 is no power of two the row is
    // copied and padded with zeros. Temporary rows keep nRoom at SIZE_MAX, so for them only the
    // second condition can apply.
    if (recipe.nCountMode != COpRecipe::kResampling && nRead > input.nFilled &&
        (nRead > input.nRoom || !std::has_single_bit(recipe.nInElements)))
        step.nInputDetourBytes = input.nFilled;

    // The maximum over all steps sizes every temporary row, detours included.
    mLongestRow = std::max({mLongestRow, nRead, recipe.nOutputCount(step.nUnits) * kGxUnitBytes});
    // One recipe that takes all planes at once forces the whole run to keep the planes together.
    mPlanesIndependent &= !recipe.bPlanar;
    mRows[step.eOutput].bUsed = true;
    mRows[kInputDetour].bUsed |= step.nInputDetourBytes != 0;
    mRows[kOutputDetour].bUsed |= step.nOutputDetourBytes != 0;
    mSteps.push_back(step);
    return true;
}

// Derives the number of units from the output: what the input would make, cut to the room there
// is, and rounded up to whole groups.
bool CBatch::CRun::bPlanOutput(SPlannedStep& step) {
    const COpRecipe& recipe = step.recipe;
    const SRows input = mRows[step.eInput];
    SRows& output = mRows[step.eOutput];

    const bool bResamples = recipe.nCountMode == COpRecipe::kResampling;
    size_t nWidth = input.nWidth;
    size_t nMade = nGxDivideUp(input.nFilled * recipe.nOutElements, recipe.nInElements);
    if (bResamples) {
        // Only the destination tells the new width, so it cannot tell two.
        if (mBatch.mCallerMemory || std::exchange(mResampled, true)) return false;
        nWidth = mBatch.mBuffers[kDestination]->GetFormat().nWidth;
        // Bytes per pixel stay the same: 800 bytes for 200 pixels become 400 bytes at a width of
        // 100.
        nMade = nWidth * (input.nFilled / input.nWidth);
    }

    const bool bToCaller = step.eOutput == kDestination && mBatch.mCallerMemory;
    size_t nRoom = output.nRoom;
    // Without a row size from the caller, the bytes made are the limit, so that padding of the
    // last group does not spill into the caller's memory.
    if (bToCaller) nRoom = std::min<size_t>(nRoom, mBatch.mCallerRowBytes ? mBatch.mCallerRowBytes : nMade);
    // Later steps read these figures. Those of the frame buffers come from their formats and stay
    // fixed.
    if (step.eOutput >= kTemporaryA) {
        output.nFilled = nMade;
        output.nWidth = nWidth;
    }

    const size_t nGroups = nGxDivideUp(std::min(nMade, nRoom), recipe.nOutElements * kGxUnitBytes);
    step.nUnits = nGroups * recipe.nInElements;
    const size_t nWritten = nGroups * recipe.nOutElements * kGxUnitBytes;
    // Temporary rows have no address yet, so they are compared by kind. Frame buffers are also
    // compared by address, as two of them may start at the same memory.
    const bool bInPlace = step.eInput == step.eOutput || (input.start[0] && input.start[0] == output.start[0]);
    // In place, a kernel that puts out more than it takes in would overwrite input it has still to
    // read. The detour also catches whole groups that run past the row, and only the bytes that
    // fit are copied back.
    if (nWritten > nRoom || (bInPlace && (bResamples || recipe.nOutElements > recipe.nInElements)))
        step.nOutputDetourBytes = std::min(nWritten, nRoom);
    return true;
}

// Lays out one block for each slice, holding one row for each temporary kind in use.
bool CBatch::CRun::bAllocateTemporaries(uint32_t nSlices) {
    const size_t nRowSize = nGxRoundUp(mLongestRow, kGxAlignment) + kRowSlack;
    // Independent planes are processed one after another and can share a row, so their stride is
    // 0. Planes worked on together need a row each.
    const size_t nPlaneStride = mPlanesIndependent ? 0 : nRowSize;
    const size_t nKindSize = nRowSize + nPlaneStride * (mPlaneCount - 1);
    const size_t nKinds =
        std::count_if(mRows.begin() + kTemporaryA, mRows.end(), [](const SRows& rows) { return rows.bUsed; });
    if (nKinds == 0) return true;

    const size_t nSliceSize = nGxRoundUp(nKinds * nKindSize, kSliceAlignment);
    mTemporaries.reset(static_cast<uint8_t*>(GxAlignedAlloc(nSliceSize * nSlices)));
    if (!mTemporaries) return false;
    uint8_t* pNext = mTemporaries.get();
    for (uint32_t nKind = kTemporaryA; nKind < kKindCount; ++nKind) {
        SRows& rows = mRows[nKind];
        if (!rows.bUsed) continue;
        for (uint32_t p = 0; p < mPlaneCount; ++p) rows.start[p] = pNext + p * nPlaneStride;
        rows.nSliceStride = nSliceSize;
        pNext += nKindSize;
    }
    return true;
}

CBatch::CRun::Addresses CBatch::CRun::Locate(uint32_t nKind, uint32_t nSlice, uint32_t nRow) const {
    const SRows& rows = mRows[nKind];
    // Frame buffers other than the result have a slice stride of 0, and temporary rows a row
    // stride of 0, so that each new row reuses the same memory. Bottom-up with 4 rows and a stride
    // of 100, row 0 gives (0 - 3) * -100 = 300.
    const int64_t nOffset = (nRow - rows.nOriginRow) * rows.nRowStride + nSlice * rows.nSliceStride;
    Addresses addresses{};
    for (uint32_t p = 0; p < mPlaneCount; ++p) addresses[p] = rows.start[p] + nOffset;
    return addresses;
}

void CBatch::CRun::RunStep(const SPlannedStep& step, uint32_t nSlice, uint32_t nRow, uint32_t nFirst,
                           uint32_t nEnd) const {
    const auto copy = [=](const Addresses& to, const Addresses& from, size_t nBytes) {
        for (uint32_t p = nFirst; p < nEnd; ++p)
            if (to[p] != from[p]) std::memcpy(to[p], from[p], nBytes);
    };
    const COpRecipe& recipe = step.recipe;
    const size_t nRead = step.nUnits * kGxUnitBytes;
    Addresses input = Locate(step.eInput, nSlice, nRow);
    Addresses output = Locate(step.nOutputDetourBytes ? uint32_t{kOutputDetour} : step.eOutput, nSlice, nRow);

    // The pixels are copied, and the rest up to the end of the last group is cleared.
    if (step.nInputDetourBytes) {
        const Addresses detour = Locate(kInputDetour, nSlice, nRow);
        copy(detour, input, step.nInputDetourBytes);
        for (uint32_t p = nFirst; p < nEnd; ++p)
            std::memset(detour[p] + step.nInputDetourBytes, 0, nRead - step.nInputDetourBytes);
        input = detour;
    }
    // Such a recipe gets its input through the output row, so the pixels must be there before it
    // runs.
    if (recipe.bNoSource) copy(output, input, nRead);

    if (recipe.bPlanar) {
        recipe.Run(output.data(), input.data(), step.nUnits);
    } else {
        for (uint32_t p = nFirst; p < nEnd; ++p) recipe.Run(output[p], input[p], step.nUnits);
    }
    // Locates the true output anew, because `output` points at the detour.
    if (step.nOutputDetourBytes) copy(Locate(step.eOutput, nSlice, nRow), output, step.nOutputDetourBytes);
}

void CBatch::CRun::ProcessSlice(uint32_t nSlice, uint32_t nFirstRow, uint32_t nEndRow) const {
    if (CGxProfilingManager* profiler = mBatch.mProfiled ? CGxProfilingManager::poGetInstance() : nullptr)
        profiler->RegisterThread(std::to_string(gettid()).c_str());

    const uint32_t nTogether = mPlanesIndependent ? 1 : mPlaneCount;
    // Independent planes form the outer loop. Within a plane, each row passes through all steps
    // before the next one starts, which is why one temporary row of a kind is enough.
    for (uint32_t p = 0; p < mPlaneCount; p += nTogether) {
        // The mask has no effect when a step needs the planes together. A mask of 5 selects planes
        // 0 and 2.
        if (mPlanesIndependent && !(mBatch.mPlaneMask >> p & 1)) continue;
        for (uint32_t nRow = nFirstRow; nRow < nEndRow; ++nRow)
            for (const SPlannedStep& step : mSteps) RunStep(step, nSlice, nRow, p, p + nTogether);
    }
}

CBatch::CBatch(CGxFastFrameBuffer& destination, const CGxFastFrameBuffer& source,
               const CGxFastFrameBuffer* poSecondSource, uint32_t nPlaneMask)
    : mBuffers{&destination, &source, poSecondSource},
      mPlaneMask(destination.GetFormat().bPlanar ? nPlaneMask : kAllPlanes) {
    const SFormat& format = source.GetFormat();
    mValid = destination.bHoldsPixels() && source.bHoldsPixels() && HaveSameRows(destination.GetFormat(), format);
    // The second source must match the first in width too, since both are read along the same row.
    if (poSecondSource)
        mValid &= poSecondSource->bHoldsPixels() && HaveSameRows(poSecondSource->GetFormat(), format) &&
                  poSecondSource->GetFormat().nWidth == format.nWidth;
}

// The missing destination buffer is what marks a batch that writes to the caller's memory. Its
// size is not known here, so the caller must provide a stride for each row.
CBatch::CBatch(void* pvMemory, const CGxFastFrameBuffer& source, uint64_t nStride)
    : mValid(pvMemory && source.bHoldsPixels() && nStride != 0),
      mBuffers{nullptr, &source},
      mCallerMemory(static_cast<uint8_t*>(pvMemory)),
      mCallerStride(nStride) {}

void CBatch::SetResultBuffer(CGxFastFrameBuffer& result) {
    mBuffers[kResult] = &result;
    mValid &= result.bHoldsPixels();
}

bool CBatch::bAddStep(EKind eOutput, EKind eInput, const COpRecipe* pRecipe) {
    // kTemporaryB is the last kind a caller may name; the detours of a run lie above it.
    mValid &= mSteps.size() < kMaxSteps && eOutput <= kTemporaryB && eInput <= kTemporaryB;
    // Without a recipe the step is a placeholder that passes pixels on unchanged, until bComplete
    // resolves it.
    if (mValid) mSteps.push_back({eOutput, eInput, pRecipe ? *pRecipe : COpRecipe()});
    return mValid;
}

// Removes steps without a kernel by joining their neighbours. After source to A with a kernel, an
// empty last step from A to the destination makes the first one write to the destination directly.
// An empty step from source to A at the start makes later readers of A read the source.
bool CBatch::bComplete() {
    for (size_t i = 0; i < mSteps.size();) {
        SStep& step = mSteps[i];
        const bool bLast = i + 1 == mSteps.size();
        const bool bJoinsPrevious =
            bLast && i > 0 && step.eInput >= kTemporaryA && mSteps[i - 1].eOutput == step.eInput;
        // Nothing else would bring the pixels to the destination, so this step becomes a real
        // copy.
        if (!step.recipe.pfnKernel && step.eOutput == kDestination && !bJoinsPrevious)
            step.recipe = *ptMakeCopyOrFillRecipe(true, true, 0);
        if (step.recipe.pfnKernel) {
            ++i;
            continue;
        }
        if (bJoinsPrevious) mSteps[i - 1].eOutput = step.eOutput;
        for (size_t later = i + 1; later < mSteps.size(); ++later) {
            // The input is redirected before the output is checked, because the step that
            // overwrites the row may still read its old content.
            if (mSteps[later].eInput == step.eOutput) mSteps[later].eInput = step.eInput;
            if (mSteps[later].eOutput == step.eOutput) break;
        }
        // `i` stays, as the next step has moved into this place.
        mSteps.erase(mSteps.begin() + i);
    }
    return mValid;
}

// Call bComplete first when steps were added without a recipe, as planning refuses a step that has
// no kernel. False means that nothing was processed.
bool CBatch::bProcess(bool bBottomUp, uint32_t nThreads, uint32_t nFirstRow, uint32_t nEndRow) {
    if (!mValid) return false;
    const uint32_t nHeight = mBuffers[kSource]->GetFormat().nHeight;
    if (nEndRow == kAllRows) nEndRow = nHeight;
    if (nFirstRow >= nEndRow || nEndRow > nHeight) return false;

    const uint64_t nRows = nEndRow - nFirstRow;
    // At least one slice, even for 0 threads, and no more than there are rows, so that no slice is
    // empty.
    const uint32_t nSlices = std::clamp<uint32_t>(nThreads, 1, nRows);
    CRun run(*this, bBottomUp, nFirstRow);
    if (!run.bPrepare(nSlices)) return false;

    const auto executor = nSlices > 1
                              ? zelcore::threads::CreateSubExecutor(zelcore::threads::CreateCPUBoundExecutor(), nSlices)
                              : nullptr;
    for (uint32_t i = 0; i < nSlices; ++i) {
        const auto slice = [=, &run] {
            // The bounds of neighbouring slices come from the same formula, so no row is lost or
            // done twice: 10 rows in 4 slices split at 0, 2, 5, 7 and 10.
            run.ProcessSlice(i, nFirstRow + nRows * i / nSlices, nFirstRow + nRows * (i + 1) / nSlices);
        };
        // A slice that the executor does not accept runs on this thread instead.
        if (!executor || !executor->AsyncCall(slice)) slice();
    }
    // The slices refer to `run`, a local object, so all must end before this method returns.
    if (executor) executor->FinishQueuedWork();
    return true;
}
