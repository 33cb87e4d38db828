/*
 * Makes recipes, each a kernel with the units it reads and writes per group and a block of
 * constants, and holds the makers for copying, filling, masking and duplicating. The setters for
 * single values widen the value step by step until SetConst16 stores a whole unit.
 */
#include "frame_buffers/GxFastFrameBuffer.h"

#include "foundation/GxCPUInfo.h"
#include "pixel_kernels/CopyKernels.h"

#include <bit>
#include <cstring>

using COpRecipe = CGxFastFrameBuffer::COpRecipe;
using RecipePtr = CGxFastFrameBuffer::RecipePtr;

// A null kernel gives a null recipe, so callers can pass the outcome of pfnChoose() and test only
// the recipe.
RecipePtr COpRecipe::ptCreate(GxStepKernel pfn, uint32_t nIn, uint32_t nOut) {
    return pfn ? std::make_unique<COpRecipe>(pfn, nIn, nOut) : nullptr;
}

void COpRecipe::SetConst16(uint32_t nSlot, const void* pvBytes) {
    // Slot numbers wrap around at kSlotCount, so one past the end lands in a low slot again.
    std::memcpy(&pParams[nSlot % kSlotCount * kGxUnitBytes], pvBytes, kGxUnitBytes);
}

void COpRecipe::SetConst32(uint32_t nSlot, const void* pvBytes) {
    SetConst16(nSlot, pvBytes);
    SetConst16(nSlot + 1, static_cast<const uint8_t*>(pvBytes) + kGxUnitBytes);
}

// Each setter doubles the value and passes it on: 0x1234 becomes 0x12341234, then 64 bits, then
// the 16 bytes of a slot.
void COpRecipe::SetConstU16(uint32_t nSlot, uint16_t nValue) { SetConstU32(nSlot, uint32_t{nValue} << 16 | nValue); }

void COpRecipe::SetConstU32(uint32_t nSlot, uint32_t nValue) { SetConstU64(nSlot, uint64_t{nValue} << 32 | nValue); }

void COpRecipe::SetConstU64(uint32_t nSlot, uint64_t nValue) {
    const uint64_t twice[] = {nValue, nValue};
    SetConst16(nSlot, twice);
}

void COpRecipe::SetConstFloat(uint32_t nSlot, float fValue) { SetConstU32(nSlot, std::bit_cast<uint32_t>(fValue)); }

size_t COpRecipe::nUnitsForBytes(size_t nBytes) const {
    const size_t nGroupBytes = nInElements * kGxUnitBytes;
    // Rounds up to whole groups. With 3 units per group, 100 bytes need three groups of 48 bytes,
    // which is 9 units.
    return (nBytes + nGroupBytes - 1) / nGroupBytes * nInElements;
}

RecipePtr CGxFastFrameBuffer::ptMakeCopyOrFillRecipe(bool bSourceAligned, bool bDestinationAligned,
                                                     uint32_t nTailBytes) {
    if (bSourceAligned && bDestinationAligned && nTailBytes == 0) return COpRecipe::ptCreate(GxCopyKernel.pfnChoose());

    // With an unaligned destination the SSE2 variant is taken on every processor. An aligned pair
    // comes here as well when a tail is left, whose length goes into slot 0.
    RecipePtr recipe =
        COpRecipe::ptCreate(bDestinationAligned ? GxCopyTailKernel.pfnChoose() : GxCopyTailKernel_SSE2.pfnGet());
    recipe->SetConstU32(0, nTailBytes);
    recipe->bTail = true;
    recipe->bReadsExternal = bDestinationAligned;
    recipe->bWritesCaller = !bDestinationAligned;
    return recipe;
}

RecipePtr CGxFastFrameBuffer::ptMakeFixedRecipe() { return COpRecipe::ptCreate(GxDuplicateKernel.pfnChoose()); }

RecipePtr CGxFastFrameBuffer::ptMakeMaskRecipe(const Unit& value, const Unit* pMask) {
    // The mask is optional: without one the kernel fills with the value and needs no source row.
    RecipePtr recipe = COpRecipe::ptCreate((pMask ? GxMaskKernel : GxFillKernel).pfnChoose());
    recipe->SetConst16(0, value.data());
    if (pMask) recipe->SetConst16(1, pMask->data());
    recipe->bNoSource = !pMask;
    // That processor stores 256 bits more slowly than twice 128.
    if (recipe->pfnKernel == GxFillKernel_AVX.pfnGet() && GetEngineCpuInfo().bAmdPiledriver)
        recipe->pfnKernel = GxFillKernel_SSE2.pfnGet();
    return recipe;
}
