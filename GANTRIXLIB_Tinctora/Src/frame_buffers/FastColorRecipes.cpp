// The builders of the steps that compute with colour values.

#include "frame_buffers/GxFastFrameBuffer.h"

#include "foundation/GxCPUInfo.h"
#include "frame_buffers/FastRows.h"
#include "pixel_kernels/ColorKernels.h"
#include "pixel_kernels/PrecisionKernels.h"
#include "pixel_kernels/ValueKernels.h"

using COpRecipe = CGxFastFrameBuffer::COpRecipe;
using RecipePtr = CGxFastFrameBuffer::RecipePtr;
using GxChannelOrder::InSlots;
using GxPrecision::k8Bit;
using GxPrecision::kFloat;
using GxPrecision::kHalf;

namespace {

using FourFloats = std::array<float, 4>;

// Builds the recipes that compute with colour values: a kernel chosen for the processor, plus the
// constants it reads. Callers give values by channel, and the builders for interleaved pixels sort
// them into memory order, so kernels need not know the channel order. Null means that there is no
// such step for the precision or arguments, on which callers fail or go through floats. Nothing is
// run here.
constexpr uint32_t kFloatGroup = 8;
constexpr uint32_t kAlphaChannel = 3;

RecipePtr CreateForFloats(GxStepKernel kernel, const FourFloats& slot0 = {}, const FourFloats& slot1 = {}) {
    // The recipe is used without a test, so the kernel must be one for which ptCreate succeeds.
    // Both constants are set, to zeros by default; builders that need others overwrite them
    // afterwards.
    RecipePtr recipe = COpRecipe::ptCreate(kernel, kFloatGroup, kFloatGroup);
    recipe->SetConst16(0, slot0.data());
    recipe->SetConst16(1, slot1.data());
    return recipe;
}

RecipePtr CreatePlanar(GxStepKernel kernel) {
    RecipePtr recipe = CreateForFloats(kernel);
    recipe->bPlanar = true;
    return recipe;
}

/// Below AVX, the tuning hints of the processor have a say.
GxStepKernel ChooseMatrixKernel(bool alphaLast) {
    // The order of the tests is the order of preference. SSE4.1 is taken only with alpha last and
    // without the contrary hint. A processor with SSSE3 but no SSE4.1 gets the SSE2 kernel
    // although it supports SSE3.
    const CGxCPUInfo& cpu = GetEngineCpuInfo();
    if (ApplyMatrix4_AVX.bIsEnabled()) return ApplyMatrix4.pfnChoose();
    if (ApplyMatrix4_SSE41.bIsEnabled() && alphaLast && !cpu.bXopFma4OrRdrandWithoutAvx)
        return ApplyMatrix4_SSE41.pfnGet();
    return (ApplyMatrix4_SSE3.bIsEnabled() && !cpu.bSSSE3WithoutSSE41 ? ApplyMatrix4_SSE3 : ApplyMatrix4_SSE2).pfnGet();
}

} // namespace

RecipePtr CGxFastFrameBuffer::ptMakeChannelRangeRecipe(uint32_t nPrecision, uint32_t nChannelOrder, float fLow0,
                                                       float fHigh0, float fLow1, float fHigh1, float fLow2,
                                                       float fHigh2, float fLow3, float fHigh3) {
    if (!GxPrecision::bIsValid(nPrecision)) return nullptr;
    // Bounds arrive by channel and are stored by slot: if channel 0 lies in slot 2, fLow0 becomes
    // lows[2].
    const FourFloats lows = InSlots<float>(nChannelOrder, {fLow0, fLow1, fLow2, fLow3});
    const FourFloats highs = InSlots<float>(nChannelOrder, {fHigh0, fHigh1, fHigh2, fHigh3});
    if (nPrecision == kFloat) return CreateForFloats(GxClampKernelFloat.pfnChoose(), lows, highs);

    const auto& family = nPrecision == kHalf   ? GxClampKernelHalf
                         : nPrecision == k8Bit ? GxClampKernel8
                                               : GxClampKernel16;
    RecipePtr recipe = COpRecipe::ptCreate(family.pfnChoose());
    // The null lets DirectOrThroughFloats build the same clamp for floats instead.
    if (!recipe) return nullptr;
    // The kernel for halves takes its bounds as floats; the integer kernels take them in the
    // precision of the pixels.
    const uint32_t nOfBounds = nPrecision == kHalf ? kFloat : nPrecision;
    recipe->SetConst16(0, GxUnitOfValues(nOfBounds, lows).data());
    recipe->SetConst16(1, GxUnitOfValues(nOfBounds, highs).data());
    return recipe;
}

RecipePtr CGxFastFrameBuffer::ptMakeChannelRangeRecipeLayout(uint32_t nChannelOrder, float fScale0, float fOffset0,
                                                             float fScale1, float fOffset1, float fScale2,
                                                             float fOffset2, float fScale3, float fOffset3) {
    // Scales go into constant 0 and offsets into constant 1. Both are sorted the same way, or a
    // channel would get the offset of another.
    return CreateForFloats(GxAffineChannelKernel.pfnChoose(),
                           InSlots<float>(nChannelOrder, {fScale0, fScale1, fScale2, fScale3}),
                           InSlots<float>(nChannelOrder, {fOffset0, fOffset1, fOffset2, fOffset3}));
}

RecipePtr CGxFastFrameBuffer::ptMakeChannelScaleRecipe(uint32_t nChannelOrder, float fExponent0, float fExponent1,
                                                       float fExponent2, float fExponent3) {
    // The exponents are constant 0; the second constant stays zero.
    return CreateForFloats(PowRGBAF32.pfnChoose(),
                           InSlots<float>(nChannelOrder, {fExponent0, fExponent1, fExponent2, fExponent3}));
}

RecipePtr CGxFastFrameBuffer::ptMakeBytePatternRecipe(uint32_t nPrecision, const Unit& selection) {
    if (!GxPrecision::bIsValid(nPrecision)) return nullptr;
    // A largest value of 0 stands for a precision without integers.
    const bool bInteger = nGetMaxValue(nPrecision) != 0;
    RecipePtr recipe =
        bInteger ? COpRecipe::ptCreate(GxInvertKernel.pfnChoose()) : CreateForFloats(GxInvertKernelFloat.pfnChoose());
    const Unit largest = GetOpaqueUnit(nPrecision);
    Unit bits = selection;
    // Flipping must be confined to the bits a value can use. With a largest value of 1023 in a
    // 16-bit word, flipping ten bits turns 300 into 723, which is 1023 - 300; flipping sixteen
    // would leave the range.
    for (size_t i = 0; bInteger && i < bits.size(); ++i) bits[i] &= largest[i];
    recipe->SetConst16(0, bits.data());
    return recipe;
}

RecipePtr CGxFastFrameBuffer::ptMakeStepRecipe(const void* pvTable, uint32_t nEntryBytes, bool bColorOnly) {
    RecipePtr recipe;
    if (nEntryBytes == sizeof(float)) {
        // The two sizes keep the proportion of a two-byte index to its entry: 4 to 8 for floats
        // here, 4 to 2 for bytes and 4 to 4 for words below.
        recipe = COpRecipe::ptCreate(GxTableKernel.pfnChoose(), 4, 8);
        // A lane of -1 has its bits set and takes the value from the table; 0 in the last lane
        // excludes it. That is why bApplyLUT insists on alpha being last when bColorOnly is set.
        const int32_t anLanes[] = {-1, -1, -1, bColorOnly ? 0 : -1};
        recipe->SetConst16(1, anLanes);
    } else if (!bColorOnly && (nEntryBytes == 1 || nEntryBytes == 2)) {
        recipe = COpRecipe::ptCreate(nEntryBytes == 1 ? LookupU16ToU8 : LookupU16ToU16, 4, 2 * nEntryBytes);
        recipe->bReadsExternal = true;
    }
    // Other entry sizes, and colour-only tables of bytes or words, leave the recipe null.
    if (recipe) recipe->SetConstPointer(0, pvTable);
    return recipe;
}

RecipePtr CGxFastFrameBuffer::ptMakeMatrixRecipe(const double adCoefficients[12], uint32_t nFromOrder,
                                                 uint32_t nToOrder, bool bPlanar, bool bTwoRows) {
    if (bPlanar) {
        RecipePtr recipe = CreatePlanar((bTwoRows ? ApplyMatrixPlanar2 : ApplyMatrixPlanar3).pfnChoose());
        // With two rows the first is left out, and the rest moves to the front: coefficients 4 to
        // 11 become constants 0 to 7.
        const uint32_t nSkipped = bTwoRows ? 4 : 0;
        for (uint32_t i = nSkipped; i < 12; ++i) recipe->SetConstFloat(i - nSkipped, adCoefficients[i]);
        return recipe;
    }
    // Interleaved pixels have four channels here, so both orders must be valid for a model with
    // alpha.
    if (!bIsValidModelOrder(GxColorModel::kRGBA, nFromOrder) || !bIsValidModelOrder(GxColorModel::kRGBA, nToOrder))
        return nullptr;

    RecipePtr recipe = CreateForFloats(ChooseMatrixKernel(nFromOrder <= GxChannelOrder::kLastWithAlphaLast &&
                                                          nToOrder <= GxChannelOrder::kLastWithAlphaLast));
    const GxChannelOrder::Positions lanes = GxChannelOrder::SlotsOfChannels(nFromOrder);
    for (uint32_t c = 0; c < lanes.size(); ++c) {
        FourFloats column{};
        // Coefficients are stored row by row, four to a row, while the kernel gets columns. Column
        // 2 gathers elements 2, 6 and 10; its alpha entry stays 0.
        for (uint32_t r = 0; r < kAlphaChannel; ++r) column[r] = adCoefficients[4 * r + c];
        // The input order decides which constant a column goes to, the output order how its rows
        // are arranged. If channel 2 is read from lane 0, its column is constant 0. The fourth
        // column takes the lane of alpha.
        recipe->SetConst16(lanes[c], InSlots(nToOrder, column).data());
    }
    // The mask separates colour from alpha in the output order, and the next constant names the
    // input lane of alpha, so the two must follow different orders.
    recipe->SetConst16(4, InSlots<int32_t>(nToOrder, {-1, -1, -1, 0}).data());
    recipe->SetConstU32(5, lanes[kAlphaChannel]);
    return recipe;
}

RecipePtr CGxFastFrameBuffer::ptMakeFloatToIntRecipe(float fScale) {
    // Equal factors in the four lanes make the step independent of channel order and layout.
    return CreateForFloats(GxQuantizeKernel.pfnChoose(), {fScale, fScale, fScale, fScale});
}

RecipePtr CGxFastFrameBuffer::ptMakeIntToFloatRecipe(float fScale) {
    return CreateForFloats(GxVideoLevelKernel.pfnChoose(), {fScale, fScale, fScale, fScale});
}

RecipePtr CGxFastFrameBuffer::ptMakeModeRecipe(uint32_t nMode) {
    // The modes are colour models. HLS and HS work on planes, which is why bTransformInPlace asks
    // for HLS on planar buffers alone.
    if (nMode == GxColorModel::kHLS) return CreatePlanar(ConvertRGBToHLS.pfnChoose());
    if (nMode == GxColorModel::kHS) return CreatePlanar(ConvertRGBToHS.pfnChoose());
    if (nMode == GxColorModel::kRGBA) return COpRecipe::ptCreate(ConvertYCCKToRGBAF32.pfnChoose(), 2, kFloatGroup);
    return nullptr;
}

RecipePtr CGxFastFrameBuffer::ptMakeFlagRecipe(uint32_t nPrecision, bool bInPlace) {
    RecipePtr recipe;
    if (nPrecision == kFloat) {
        // Floats have a kernel for work in place and one for separate rows; words have only the
        // former, and other precisions get null.
        recipe = CreateForFloats((bInPlace ? GxNeighbourFillKernelFloat : GxNeighbourFillKernelRows).pfnChoose());
    } else if (bInPlace && GxPrecision::bIsWord(nPrecision)) {
        recipe = COpRecipe::ptCreate(GxNeighbourFillKernel16.pfnChoose());
    }
    // A step in place must not be given a source, so the flag follows bInPlace.
    if (recipe) recipe->bNoSource = bInPlace;
    return recipe;
}

RecipePtr CGxFastFrameBuffer::ptMakeLayoutRecipe64(uint32_t nPrecision, uint64_t) {
    RecipePtr recipe;
    if (nPrecision == kFloat) recipe = CreateForFloats(AccumulateMinMaxF32.pfnChoose());
    if (nPrecision == kHalf) recipe = COpRecipe::ptCreate(AccumulateMinMaxF16.pfnChoose());
    // Statistics are counted differently from pixels written to a target. Range::Fold depends on
    // this when it asks the recipe for the padded width.
    if (recipe) recipe->nCountMode = COpRecipe::kStatistics;
    return recipe;
}
