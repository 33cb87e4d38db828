/*
 * Turns a grading into a table of colours by rendering a picture whose pixels are the table's grid
 * points. The grid is written as RGB float triples into the result buffer, the buffer is wrapped
 * as a frame, and the engine renders over it in place. Layers that cannot be expressed as a
 * function of one colour are first taken out of a copy of the grading. A null result means bad
 * arguments, no memory or a failed render; after a failed render a buffer given by the caller
 * already holds grid values.
 */
#include "cpu_compositing/GxBakeGradingLUT.h"

#include "cpu_compositing/GxCompositingEngine.h"
#include "cpu_compositing/WorkingPicture.h"
#include "cpu_kernels/KernelTable.h"
#include "grading/Gx3DLUT.h"
#include "grading/GxGradingParamStorage.h"
#include "shaders/GxPreparedLayer.h"
#include "shaders/GxSimpleCompDataProvider.h"

#include <algorithm>
#include <new>

namespace Tinctora {
namespace {

constexpr size_t kChannels = 3;
constexpr uint32_t kBakingPass = 2;

// Writes size triples for a 1D table and size cubed for a 3D one. The size must be at least 2,
// since the step divides by size - 1.
void FillLattice(float* lattice, uint32_t size, bool is3D, uint32_t axisOrder) {
    std::vector<float> steps(size);
    // The last step is exactly 1. With size 33, entry 16 is 16 / 32 = 0.5.
    for (uint32_t i = 0; i < size; ++i) steps[i] = static_cast<float>(double(i) / (size - 1));
    if (!is3D) {
        for (const float gray : steps) lattice = std::fill_n(lattice, kChannels, gray);
        return;
    }

    // By axis order, the channel of each axis.
    constexpr std::array<int, 3> kAxes[] = {{0, 1, 2}, {2, 1, 0}, {0, 2, 1}};
    // An order outside the table falls back to kRGB. Order 1 gives fast = 2, middle = 1, slow = 0,
    // so blue changes quickest: with size 2 the triples run 0 0 0, 0 0 1, 0 1 0, 0 1 1 and so on.
    const auto [fast, middle, slow] = kAxes[axisOrder < std::size(kAxes) ? axisOrder : GxAxisOrder::kRGB];
    for (const float onSlow : steps)
        for (const float onMiddle : steps)
            for (const float onFast : steps) {
                lattice[fast] = onFast;
                lattice[middle] = onMiddle;
                lattice[slow] = onSlow;
                lattice += kChannels;
            }
}

// Looks up the kernel of each pass the layer would run and asks for its reach. A pass without a
// kernel counts as reading no neighbours.
bool bReadsNeighbors(const CGxShaderParamStorage& layer, uint32_t algorithmVersion) {
    const CGxPreparedLayer prepared(layer, algorithmVersion, {});
    const CGxCPUShaderContext context;
    return std::any_of(prepared.asPasses.begin(), prepared.asPasses.end(), [&](const CGxString& name) {
        const SGxKernel* const kernel = poGxFindKernel(name, context);
        return kernel && (kernel->reach.x > 0 || kernel->reach.y > 0);
    });
}

/// Whether it grades by colour, and only its key is smoothed over neighbours.
bool bHasSmoothedKey(const CGxShaderParamStorage& layer) {
    // The blur is excluded by name because it works on the picture itself, so KeepPointLayers has
    // to judge it by its kernel's reach.
    return layer.bIsShader("SecondaryLayer") || layer.bIsShader("Secondary") || layer.bIsShader("Grading") ||
           (layer.GetData().sShaderName.bEndsWith("(Range)", false) && !layer.bIsShader("GaussianBlur(Range)"));
}

/// Leaves what depends on a pixel's colour alone.
void KeepPointLayers(CGxGradingParamStorage& grading) {
    // Runs from the last layer to the first, so a removal does not shift the indices still to be
    // visited.
    for (uint32_t i = grading.nGetLayerCount(); i-- > 0;) {
        const CGxShaderParamStorage& layer = *grading.poGetLayer(i);
        const auto& settings = layer.GetData();
        if (settings.sShaderName.bStartsWith("__Group", false)) continue;

        // A mask makes the result depend on the place, which a table cannot hold, so the whole
        // layer goes. This comes first and also catches layers whose key could be kept.
        if (settings.nMaskMode != 0 || settings.nVectorMaskMode != 0) {
            grading.RemoveLayer(i);
        } else if (bHasSmoothedKey(layer)) {
            // The first three values are zeroed only where the layer has them, while Smoothing is
            // written even if absent.
            CGxShaderParamStorage& kept = *grading.poGetWritableLayer(i);
            for (const char* name : {"Sharpness", "Blur", "Denoise"})
                if (CGxValue* const value = kept.poGetWritableValue(name, nullptr)) value->SetDouble(0);
            kept.SetDouble("Smoothing", 0, "0");     // which is not 0 by default
        } else if (layer.bIsShader("fxDithering") || // its pattern depends on the place
                   (!layer.bIsBypassed(false) && bReadsNeighbors(layer, grading.nAlgorithmVersion))) {
            // A bypassed layer stays, whatever its kernels reach, unless it is the dithering.
            grading.RemoveLayer(i);
        }
    }
}

bool bRenderLattice(IGxCompositingEngine& engine, const CGxGradingParamStorage& grading, CGxComplexFrameBuffer& lattice,
                    const CGxString& lutName, const CGxList<CGx3DLUT>* luts) {
    // Layers are removed and the texture mark is reset on this copy, so the caller's grading keeps
    // both.
    const auto copy = CGxRef<CGxGradingParamStorage>::Adopt(new CGxGradingParamStorage(grading));
    // Cleared so that a value other than 0 after the render comes from this render.
    copy->nBadTexture = 0;
    KeepPointLayers(*copy);

    CGxSimpleCompDataProvider provider;
    // The lattice is both the input named here and the output of the render, so the graded colours
    // replace the grid.
    provider.bSetFrameBuffer("buffer", &lattice);
    provider.bSetGradingStorage(copy->sGetName(), copy.poGet());
    if (luts)
        for (CGx3DLUT* const lut : *luts) provider.AddLUT(*lut);

    // For a storage named G and a LUT named L this gives "buffer|G|L|*lut"; with an empty LUT name
    // it stops after G.
    CGxString operators = "buffer|" + copy->sGetName();
    if (!lutName.bIsEmpty()) operators += "|" + lutName + "|*lut";
    const GxPoint size = GxGetSize(lattice);
    return engine.bRender(operators, &provider, size, size, nullptr, &lattice, 0, 0, 0, 0, true, 1, kBakingPass) &&
           engine.nGetLastErrorDetail() == 0 && copy->nBadTexture == 0;
}

} // namespace

float* pfGxBakeGradingLUT(IGxCompositingEngine* engine, const CGxGradingParamStorage& grading, bool is3D, uint32_t size,
                          float* output, uint32_t axisOrder, const CGxString& lutName, const CGxList<CGx3DLUT>* luts) {
    if (!engine || size < 2 || size > (is3D ? CGx3DLUT::kMax3DSize : CGx3DLUT::kMax1DSize)) return nullptr;
    // A 3D table is laid out as a picture size wide and size * size high. Size 33 gives 33 by 1089
    // pixels, or 107811 floats.
    const uint32_t rows = is3D ? size * size : 1;
    const size_t count = kChannels * size * rows;
    // Stays empty when the caller brings a buffer. Otherwise it frees the array on a failed
    // render, and on success the caller takes the array over and must release it with delete[].
    std::unique_ptr<float[]> own(output ? nullptr : new (std::nothrow) float[count]);
    float* const values = output ? output : own.get();
    if (!values) return nullptr;
    FillLattice(values, size, is3D, axisOrder);

    constexpr SGxFrameBufferFormat kTriples(GxFormat::kRGB, GxFormat::kFloat, GxFormat::kOrderRGB, false, true);
    CGxComplexFrameBuffer lattice =
        GxLayPictureOver(values, count * sizeof(float), {int32_t(size), int32_t(rows)}, kTriples);
    if (!bRenderLattice(*engine, grading, lattice, lutName, luts)) return nullptr;
    return output ? output : own.release();
}

} // namespace Tinctora
