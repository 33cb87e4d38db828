// The builders of the steps that unpack the caller's pixels, and pack them for it.

#include "frame_buffers/GxFastFrameBuffer.h"

#include "frame_buffers/FastRows.h"
#include "pixel_kernels/LayoutKernels.h"
#include "pixel_kernels/OrderKernels.h"
#include "pixel_kernels/UnpackKernels.h"

using COpRecipe = CGxFastFrameBuffer::COpRecipe;
using RecipePtr = CGxFastFrameBuffer::RecipePtr;
using Unit = CGxFastFrameBuffer::Unit;
using GxPrecision::k16Bit;
using GxPrecision::k8Bit;
using GxPrecision::kFloat;

namespace {

using Family = GxKernelFamily<GxStepKernel>;

/// A step that serves the layouts from `first` to `last`.
struct Step {
    // Both ends count, so a single layout has the same number twice.
    uint32_t first, last;
    // The kernel is chosen from the family only when a recipe is created, which lets the tables be
    // constants.
    const Family& family;
    // Units of 16 bytes taken and given per group: 3 in and 4 out turn 48 bytes of packed 12-bit
    // samples into 64 bytes, one word for each of the 32 samples.
    uint32_t in, out;
};

// The ranges cover 8 to 38 without overlap. Layout 37 is here and in kArrangingSteps as well: this
// table unpacks it to words, the other expands the companded values, whereas 38 is expanded here.
constexpr Step kUnpackingSteps[] = {
    {8, 8, SubtractOffsetU16, 4, 4},  {9, 9, Unpack12In10BitSlots, 8, 9}, {10, 10, Unpack12LE, 3, 4},
    {11, 11, Unpack12BE, 3, 4},       {12, 12, Unpack14BE, 7, 8},         {13, 13, Unpack10LE, 5, 8},
    {14, 26, Unpack10BE, 5, 8},       {27, 27, Unpack3x10Low0, 4, 6},     {28, 28, Unpack3x10High, 4, 6},
    {29, 31, UnpackRGB10A, 2, 4},     {32, 32, Unpack3x10High, 4, 6},     {33, 34, Unpack3x10Low0, 4, 6},
    {35, 35, Unpack3x10High, 4, 6},   {36, 36, Unpack3x10Low2, 4, 6},     {37, 37, Unpack12BE, 3, 4},
    {38, 38, ExpandCompanded12, 4, 4}};

// Layouts 2 and 19 to 22 are absent, because ptMakeLayoutRecipe32 builds those itself.
constexpr Step kArrangingSteps[] = {{6, 7, WidenU8ToU16, 2, 4},     {15, 16, KeepLowHalves, 4, 2},
                                    {17, 18, KeepHighHalves, 4, 2}, {23, 24, KeepLowHalves, 4, 2},
                                    {25, 25, KeepHighHalves, 4, 2}, {37, 37, ExpandCompanded12, 4, 4}};

template <size_t kCount>
RecipePtr CreateStep(const Step (&steps)[kCount], uint32_t layout) {
    // The first match decides. Null means either that no range holds the layout or that the chosen
    // family has no variant, and callers can't tell the two apart.
    for (const Step& step : steps)
        if (layout >= step.first && layout <= step.last)
            return COpRecipe::ptCreate(step.family.pfnChoose(), step.in, step.out);
    return nullptr;
}

/// With the first of the two families that has a variant, and an opaque fourth component; a half's is 0.
RecipePtr CreateWithFourth(const Family& first, const Family& second, uint32_t in, uint32_t precision) {
    // The second family is the fallback. It has to have a variant wherever the first has none,
    // since the constants are set without a test for null.
    const GxStepKernel kernel = first.pfnChoose();
    RecipePtr recipe = COpRecipe::ptCreate(kernel ? kernel : second.pfnChoose(), in, 4);
    // Slot 0 holds a whole pixel in the given precision, with only its fourth component set.
    recipe->SetConst16(0, GxUnitOfValues(precision, {0, 0, 0, precision == GxPrecision::kHalf ? 0.0f : 1.0f}).data());
    // ExpandRGBToRGBA serves components of one byte and of two, so their size goes along in slot
    // 1.
    recipe->SetConstU32(1, CGxFastFrameBuffer::nGetBytesPerComponent(precision));
    return recipe;
}

/// The general shuffle of bytes where the processor has one.
RecipePtr CreateReorder(const size_t (&words)[8], const Family& plain) {
    RecipePtr recipe = COpRecipe::ptCreate(ShuffleBytes.pfnChoose());
    if (!recipe) return COpRecipe::ptCreate(plain.pfnChoose());
    constexpr uint8_t kZeroByte = 0x80;
    // Each word index becomes two byte indices: word 3 gives bytes 6 and 7. A zero word gives 0x80
    // twice, the mark with which a byte shuffle such as PSHUFB clears a byte.
    Unit places;
    for (size_t i = 0; i < places.size(); ++i)
        places[i] = words[i / 2] == kGxZeroWord ? kZeroByte : 2 * words[i / 2] + i % 2;
    recipe->SetConst16(0, places.data());
    return recipe;
}

} // namespace

RecipePtr CGxFastFrameBuffer::ptMakeLayoutRecipe16(uint32_t nLayout, uint16_t nOption) {
    RecipePtr recipe = CreateStep(kUnpackingSteps, nLayout);
    // Whichever step was chosen, the option fills all eight words of slot 0.
    if (recipe) recipe->SetConstU16(0, nOption);
    return recipe;
}

RecipePtr CGxFastFrameBuffer::ptMakeLayoutRecipe32(uint32_t nLayout, uint32_t nBytesPerComponent) {
    switch (nLayout) {
    case 2:
        if (nBytesPerComponent == 1) return CreateWithFourth(ExpandRGBToRGBA, ExpandRGB8ToRGBA, 3, k8Bit);
        if (nBytesPerComponent == 2) return CreateWithFourth(ExpandRGBToRGBA, ExpandRGB16ToRGBA, 3, k16Bit);
        // There is no separate fallback for floats, so the same family is named twice.
        return nBytesPerComponent == 4 ? CreateWithFourth(ExpandRGBF32ToRGBA, ExpandRGBF32ToRGBA, 3, kFloat) : nullptr;
    case 19:
    case 21:
        return CreateReorder(kGxWordsOfTwoLinks, ReorderWords);
    case 20:
    case 22:
        return CreateWithFourth(ReorderWordsSetFourth, ReorderWords, 4, k16Bit);
    default:
        return CreateStep(kArrangingSteps, nLayout);
    }
}

RecipePtr CGxFastFrameBuffer::ptMakeLayoutRecipeDepth(uint32_t nLayout, uint32_t nPrecision) {
    if (nLayout == 29) return CreateReorder(kGxWordsOf422WithAlpha, ReorderWordsCode29);
    // Layouts 23 to 29 are decided before nPrecision is looked at. These hold two components per
    // pixel and get four, hence 2 units in and 4 out.
    if (nLayout >= 23 && nLayout <= 28) return CreateWithFourth(Expand422, Expand422U16, 2, GxPrecision::k10Bit);
    // Of the remaining layouts only 4 is served. Halves pass this test and take the 16-bit kernel
    // below, with a fourth component of 0.
    if (nLayout != 4 || nPrecision == kFloat || !GxPrecision::bIsValid(nPrecision)) return nullptr;
    return CreateWithFourth(Expand422, nPrecision == k8Bit ? Expand422U8 : Expand422U16, 2, nPrecision);
}

RecipePtr CGxFastFrameBuffer::ptMakeLayoutConvertRecipe(uint32_t nPacking, uint32_t nPrecision) {
    // Packings 3 and 4 ignore nPrecision. Here 8 pixels of four words, 64 bytes, shrink to 4 bytes
    // each; packing 4 puts three words into 4 bytes, so 96 bytes become 64.
    if (nPacking == 3) return COpRecipe::ptCreate(GxPackLayoutKernelPixels10.pfnChoose(), 4, 2);
    if (nPacking == 4) return COpRecipe::ptCreate(GxPackLayoutKernelSamples10.pfnChoose(), 6, 4);
    if (nPacking != 1 || !GxPrecision::bIsValid(nPrecision)) return nullptr;
    // Every valid precision other than 8 bits and floats, halves included, goes through the 16-bit
    // kernel.
    const Family& family = nPrecision == k8Bit    ? GxPackLayoutKernel8
                           : nPrecision == kFloat ? GxPackLayoutKernel32
                                                  : GxPackLayoutKernel16;
    return COpRecipe::ptCreate(family.pfnChoose(), 4, 3);
}
