/*
 * Builds the steps that blend, halve, double, resample, mirror, merge and debayer rows. Tables map
 * the size of a component or pixel to a family of kernels, and the family then chooses one of its
 * variants. The recipe functions wrap that kernel together with its input and output groups and
 * store the constants it reads. No pixels are touched here, since a recipe is only made and has to
 * be run by its receiver. Where a table has no kernel for a precision, as with halves in blending,
 * the result is null.
 */
#include "frame_buffers/GxFastFrameBuffer.h"

#include "pixel_kernels/AveragingKernels.h"
#include "pixel_kernels/GatherKernels.h"
#include "pixel_kernels/MirrorKernels.h"

#include <algorithm>
#include <bit>

using COpRecipe = CGxFastFrameBuffer::COpRecipe;
using RecipePtr = CGxFastFrameBuffer::RecipePtr;

namespace {

using Family = GxKernelFamily<GxStepKernel>;

/// The families that do one job. Halves have none.
struct SByComponent {
    const Family* pBytes;
    const Family* pWords;
    const Family* pFloats;

    // Everything that is neither 8-bit, half nor float counts as words, so 10, 12, 14 and 16 bits
    // share one family. A null entry in the table gives a null kernel, just as halves do.
    GxStepKernel pfnChoose(uint32_t nPrecision) const {
        if (nPrecision == GxPrecision::kHalf) return nullptr;
        const Family* pFamily = nPrecision == GxPrecision::k8Bit    ? pBytes
                                : nPrecision == GxPrecision::kFloat ? pFloats
                                                                    : pWords;
        return pFamily ? pFamily->pfnChoose() : nullptr;
    }
};

constexpr SByComponent kBlendHalf = {&BlendRowsHalfU8, &BlendRowsHalfU16, &BlendRowsHalfF32};
// Floats have no family of their own for three quarters, so the general one stands in and
// ptMakeScaleRecipe refines the choice.
constexpr SByComponent kBlendThreeQuarters = {&BlendRowsThreeQuarterU8, &BlendRowsThreeQuarterU16, &BlendRowsF32};
constexpr SByComponent kBlend = {&BlendRowsU8, &BlendRowsU16, &BlendRowsF32};
constexpr SByComponent kDebayer = {&DebayerHalfU8, &DebayerHalfU16, nullptr};

// For pixels, then for a single channel.
constexpr SByComponent kHalve[] = {{&HalveRowRGBA8, &HalveRowRGBA16, &HalveRowRGBAF32},
                                   {&HalveRowPlaneU8, &HalveRowPlaneU16, &HalveRowPlaneF32}};
constexpr SByComponent kDouble[] = {{&DoubleRowRGBA8, &DoubleRowRGBA16, &DoubleRowRGBAF32},
                                    {&DoubleRowPlaneU8, &DoubleRowPlaneU16, &DoubleRowPlaneF32}};
constexpr SByComponent kLinear[] = {{&ResampleLinearRGBA8, &ResampleLinearRGBA16, &ResampleLinearRGBAF32},
                                    {&ResampleLinearPlaneU8, &ResampleLinearPlaneU16, nullptr}};

// For pixels of 1, 2, 4, 8 and 16 bytes.
constexpr const Family* kNearest[] = {&ResampleNearestPlane8, &ResampleNearestPlane16, &ResampleNearestPixel32,
                                      &ResampleNearestPixel64, &ResampleNearestPixel128};
constexpr const Family* kReverse[] = {&GxRepackKernel8, &GxRepackKernel16, &GxRepackKernel32, &GxRepackKernel64,
                                      &GxRepackKernel128};

// The size of a pixel is a power of two, so its trailing zeros are its index: four components of 2
// bytes make 8 bytes, hence index 3, the 64-bit kernel.
uint32_t PixelSizeIndex(uint32_t nPrecision, bool bSingleChannel) {
    return std::countr_zero(CGxFastFrameBuffer::nGetBytesPerComponent(nPrecision) * (bSingleChannel ? 1 : 4));
}

/// The units to which rows of this precision are padded.
uint32_t GroupOf(uint32_t nPrecision) { return nPrecision == GxPrecision::kFloat ? 8 : 4; }

RecipePtr CreateKeepingSize(GxStepKernel pfnKernel, uint32_t nPrecision) {
    return COpRecipe::ptCreate(pfnKernel, GroupOf(nPrecision), GroupOf(nPrecision));
}

} // namespace

// The weight is a fraction of UINT16_MAX. A weight of 16384 reaches the byte kernels as 64, its
// upper eight bits, the word kernels unchanged and the float kernels as about 0.25.
RecipePtr CGxFastFrameBuffer::ptMakeScaleRecipe(uint32_t nPrecision, uint16_t nWeight) {
    const bool bHalf = nWeight == kHalfWeight, bThreeQuarters = nWeight == kThreeQuarterWeight;
    GxStepKernel pfnKernel = (bHalf ? kBlendHalf : bThreeQuarters ? kBlendThreeQuarters : kBlend).pfnChoose(nPrecision);
    // Only the SSE2 variant has a special kernel for three quarters. With another variant the
    // general kernel stays and takes its 0.75 from the constant set below.
    if (bThreeQuarters && pfnKernel == BlendRowsF32_SSE2.pfnGet()) pfnKernel = BlendRowsThreeQuarterF32_SSE2.pfnGet();

    RecipePtr recipe = CreateKeepingSize(pfnKernel, nPrecision);
    if (!recipe) return nullptr;
    if (nPrecision == GxPrecision::kFloat)
        recipe->SetConstFloat(0, bHalf ? 0.5f : bThreeQuarters ? 0.75f : nWeight * (1.0f / UINT16_MAX));
    else if (nPrecision == GxPrecision::k8Bit)
        recipe->SetConstU16(0, nWeight >> 8);
    else
        recipe->SetConstU32(0, nWeight);
    return recipe;
}

RecipePtr CGxFastFrameBuffer::ptMakeExpandRecipe(uint32_t nPrecision, bool bSingleChannel, bool bUp, uint32_t nWidth) {
    const uint32_t nLong = GroupOf(nPrecision), nShort = nLong / 2;
    // Doubling reads half a group and writes a whole one, halving does the reverse: 4 and 8 units
    // for floats, 2 and 4 for the rest.
    RecipePtr recipe = bUp ? COpRecipe::ptCreate(kDouble[bSingleChannel].pfnChoose(nPrecision), nShort, nLong)
                           : COpRecipe::ptCreate(kHalve[bSingleChannel].pfnChoose(nPrecision), nLong, nShort);
    if (!recipe) return nullptr;
    recipe->nCountMode = COpRecipe::kResampling;
    // Doubling needs the index of the last pixel, so nWidth must be at least 1.
    if (bUp) recipe->SetConstU32(0, nWidth - 1);
    return recipe;
}

RecipePtr CGxFastFrameBuffer::ptMakeStrideGatherRecipe(uint32_t nPrecision, bool bSingleChannel, uint32_t nFilter,
                                                       uint32_t nStart, uint32_t nStep, uint32_t nLimit,
                                                       bool bMayOverRead) {
    // The nearest kernels only move whole pixels and go by their size, so they serve halves too.
    // The linear ones calculate, and have none for halves or for single-channel floats.
    GxStepKernel pfnKernel = nFilter == kFilterLinear || nFilter == kFilterBlendedBoxes
                                 ? kLinear[bSingleChannel].pfnChoose(nPrecision)
                                 : kNearest[PixelSizeIndex(nPrecision, bSingleChannel)]->pfnChoose();
    // When the caller forbids reading too far, the AVX2 variant gives way to the next enabled one.
    // This relies on AVX2 being first in the family and on an enabled variant behind it.
    if (!bMayOverRead && pfnKernel == ResampleLinearPlaneU8_AVX2.pfnGet())
        pfnKernel = std::find_if(ResampleLinearPlaneU8.begin() + 1, ResampleLinearPlaneU8.end(),
                                 [](const Family::Variant& variant) { return variant.bIsEnabled(); })
                        ->pfnGet();

    RecipePtr recipe = CreateKeepingSize(pfnKernel, nPrecision);
    if (!recipe) return nullptr;
    // A start beyond the limit is pulled back to it. The three numbers go to the kernel as one
    // constant, so the struct must fill exactly one unit.
    const SGxResamplePositions positions = {std::min(nStart, nLimit), nStep, nLimit};
    static_assert(sizeof positions == kGxUnitBytes);
    recipe->SetConst16(0, &positions);
    recipe->nCountMode = COpRecipe::kResampling;
    return recipe;
}

RecipePtr CGxFastFrameBuffer::ptMakePackRecipe(uint32_t nPrecision, bool bSingleChannel, bool bRowSwap) {
    if (bRowSwap) return COpRecipe::ptCreate(GxSwapRowsKernel.pfnChoose());

    const Family* pFamily = kReverse[PixelSizeIndex(nPrecision, bSingleChannel)];
    // The group follows the size of the pixel, not the precision: only pixels of 16 bytes take 8
    // units, while a single float channel takes 4, unlike in GroupOf.
    const uint32_t nGroup = pFamily == &GxRepackKernel128 ? 8 : 4;
    RecipePtr recipe = COpRecipe::ptCreate(pFamily->pfnChoose(), nGroup, nGroup);
    recipe->bNoSource = recipe->bRowReversal = true;
    return recipe;
}

RecipePtr CGxFastFrameBuffer::ptMakeDepthRecipe2(uint32_t nPrecision) {
    Unit evenComponents;
    // Marks the bytes of components 0, 2, 4 and so on. With 2-byte components, bytes 0 and 1
    // become 0xFF, 2 and 3 become 0, 4 and 5 become 0xFF again.
    for (size_t i = 0; i < evenComponents.size(); ++i)
        evenComponents[i] = i / nGetBytesPerComponent(nPrecision) % 2 ? 0 : 0xFF;
    RecipePtr recipe = CreateKeepingSize(GxMergeKernel.pfnChoose(), nPrecision);
    recipe->SetConst16(0, evenComponents.data());
    return recipe;
}

RecipePtr CGxFastFrameBuffer::ptMakeDeBayerRecipe(uint32_t nPrecision) {
    // Full 16-bit samples are refused although the table has a kernel for words, which therefore
    // serves only the shorter word precisions. Halves and floats find no kernel in the table.
    if (!GxPrecision::bIsValid(nPrecision) || nPrecision == GxPrecision::k16Bit) return nullptr;
    return COpRecipe::ptCreate(kDebayer.pfnChoose(nPrecision), 2, 1);
}
