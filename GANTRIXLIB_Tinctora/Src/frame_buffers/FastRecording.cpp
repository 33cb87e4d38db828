/*
 * Keeps the recipes that a deferred buffer has recorded, and runs lists of recipes from one buffer
 * into another. While recipes are pending, mFormat describes the picture that they will make, and
 * mRecordedFrom the planes as they are. bRunRecipes chains the steps through two temporary rows
 * into one batch, and poReplay uses it to make the finished picture while this buffer keeps its
 * recipes.
 */
#include "frame_buffers/GxFastFrameBuffer.h"

#include "foundation/GxCPUInfo.h"
#include "services/GxSharedBuffer.h"

#include <algorithm>
#include <cfloat>

using CBatch = CGxFastFrameBuffer::CBatch;
using COpRecipe = CGxFastFrameBuffer::COpRecipe;

namespace {

constexpr uint32_t kMaxThreads = 32;
/// A row of statistics: ten pixels of minima, then ten of maxima.
constexpr uint32_t kStatisticsPixels = 20;
// Ten pixels of four components, so 40 floats of minima and as many of maxima.
constexpr uint32_t kExtremesPerRow = kStatisticsPixels / 2 * 4;

// A statistics step only reads its input, so the next step gets the same input again.
bool MakesPixels(const COpRecipe& recipe) { return recipe.nCountMode != COpRecipe::kStatistics; }

bool StartStatistics(CGxFastFrameBuffer* result, const CGxFastFrameBuffer::SFormat& picture, uint32_t slices) {
    // The result has to come in empty, since its size follows from the number of slices.
    if (!result || result->eGetState() != CGxFastFrameBuffer::EState::kEmpty) return false;
    if (!result->bInit(kStatisticsPixels, slices, false, GxPrecision::kFloat, picture.nColorModel,
                       picture.nChannelOrder) ||
        !result->bAllocate())
        return false;
    for (uint32_t slice = 0; slice < slices; ++slice) {
        float* minima = reinterpret_cast<float*>(result->pGetRow(0, slice));
        // The inner call returns the end of the minima, where the maxima begin. Starting from the
        // opposite extremes lets the first value replace both.
        std::fill_n(std::fill_n(minima, kExtremesPerRow, FLT_MAX), kExtremesPerRow, -FLT_MAX);
    }
    return true;
}

/// A step stays in its temporary row unless it would overwrite what it has yet to read.
CBatch::EKind TemporaryAfter(CBatch::EKind input, const COpRecipe& recipe) {
    if (input != CBatch::kTemporaryA && input != CBatch::kTemporaryB) return CBatch::kTemporaryA;
    // Four units in and three out can stay in their row, but three in and four out would overtake
    // the reading, and goes to the other row.
    if (recipe.nOutElements <= recipe.nInElements && recipe.nCountMode != COpRecipe::kResampling) return input;
    return input == CBatch::kTemporaryA ? CBatch::kTemporaryB : CBatch::kTemporaryA;
}

} // namespace

void CGxFastFrameBuffer::SetDeferred(bool bDeferred, const RecipeList* pRecipes) {
    mDeferred = bDeferred;
    // This must come before the list is replaced, because GetFormatOfPlanes depends on whether
    // recipes are pending.
    mRecordedFrom = GetFormatOfPlanes();
    mRecipes = pRecipes ? *pRecipes : RecipeList();
    // With no recipes left, the format goes back from the one they would have made to that of the
    // planes.
    if (!bHasPendingRecipes() && mState == EState::kAllocated) AdoptFormat(mRecordedFrom);
}

const CGxFastFrameBuffer::SFormat& CGxFastFrameBuffer::GetFormatOfPlanes() const {
    return bHasPendingRecipes() ? mRecordedFrom : mFormat;
}

void CGxFastFrameBuffer::Record(const COpRecipe& recipe) {
    // The first recipe saves mFormat here, and later ones leave the saved format as it is. The
    // caller must therefore record before it changes mFormat.
    mRecordedFrom = GetFormatOfPlanes();
    mRecipes.push_back(recipe);
}

bool CGxFastFrameBuffer::bApplyInPlace(const COpRecipe* pRecipe) {
    if (!pRecipe || !bCanRunOrRecord()) return false;
    if (mDeferred) {
        Record(*pRecipe);
        return true;
    }
    // From its first row on, each plane is processed as one long run. A planar recipe gets all
    // planes at once, another one plane after the other.
    std::array<uint8_t*, kMaxPlanes> planes = GetRows(0);
    if (pRecipe->bPlanar) {
        pRecipe->Run(planes.data(), planes.data(), mFormat.nGetPlaneUnits());
        return true;
    }
    for (uint8_t* plane : planes)
        if (plane) pRecipe->Run(plane, plane, mFormat.nGetPlaneUnits());
    return true;
}

bool CGxFastFrameBuffer::bRunRecipes(CGxFastFrameBuffer& destination, const RecipeList& recipes, uint32_t nThreads,
                                     CGxFastFrameBuffer* poResult) const {
    const SFormat& target = destination.mFormat;
    // The widths may differ, as a step can resample rows, but each source row makes exactly one
    // target row.
    if (!bHoldsPixels() || !destination.bHoldsPixels() || mFormat.nGetPlaneCount() > 1 || target.nGetPlaneCount() > 1 ||
        mFormat.nHeight != target.nHeight || mFormat.bPlanar != target.bPlanar)
        return false;
    if (recipes.empty()) return true;

    // 0 stands for one thread per processor. There are never more threads than rows.
    nThreads = std::min({nThreads ? nThreads : GetEngineCpuInfo().nProcessorCount, target.nHeight, kMaxThreads});
    CBatch batch(destination, *this);
    CBatch::EKind eInput = CBatch::kSource;
    // Counts only the steps that make pixels, so that the last of them writes to the destination
    // even when statistics follow it.
    auto nPixelStepsLeft = std::count_if(recipes.begin(), recipes.end(), MakesPixels);
    for (const COpRecipe& recipe : recipes) {
        if (MakesPixels(recipe)) {
            // With three such steps that keep their size, the path is source, temporary A,
            // temporary A again, destination.
            const CBatch::EKind eOutput = --nPixelStepsLeft ? TemporaryAfter(eInput, recipe) : CBatch::kDestination;
            batch.bAddStep(eOutput, eInput, &recipe);
            eInput = eOutput;
        } else {
            // One row of results per thread, so the result can't be set up before nThreads is
            // final.
            if (!StartStatistics(poResult, target, nThreads)) return false;
            batch.SetResultBuffer(*poResult);
            batch.bAddStep(CBatch::kResult, eInput, &recipe);
        }
    }
    return batch.bProcess(false, nThreads);
}

CGxFastFrameBuffer::Ptr CGxFastFrameBuffer::poReplay() const {
    if (mState != EState::kAllocated) return nullptr;
    RecipeList recipes = mRecipes;
    // There is no result buffer here, and a statistics step would make the whole run fail.
    std::erase_if(recipes, [](const COpRecipe& recipe) { return !MakesPixels(recipe); });

    Ptr picture = poClone(kCloneShare);
    picture->SetDeferred(false);
    // With nothing to run, the picture returned shares its planes with this buffer.
    if (recipes.empty()) return picture;
    // The picture gets new planes in the final format, and `source` keeps the shared ones, which
    // are only read.
    const Ptr source = picture->poReformat(mFormat, true);
    if (!source || !source->bRunRecipes(*picture, recipes, 0)) return nullptr;
    picture->CopyDescriptionFrom(*this);
    return picture;
}
