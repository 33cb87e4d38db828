/*
 * Measures what the CPU compositing engine adds to the kernels it runs. A Render owns the frames,
 * a LUT, a list of layers and the engine; the benchmark adds layers and then runs the same grading
 * through the engine and by direct kernel calls. Both ways start from the same source frame but
 * write to frames of their own. Neutral gradings and plain blends, which have no kernels to
 * compare with, are set beside a memory copy.
 */
#include "Benchmark.h"
#include "GradingFrames.h"
#include "cpu_compositing/GxCPUCompositingEngine.h"
#include "cpu_compositing/GxCPUKernelSupport.h"
#include "cpu_context/GxCPUKernelRunner.h"
#include "grading/Gx3DLUT.h"
#include "grading/GxGradingParamStorage.h"
#include "shaders/GxLayerOptions.h"
#include "shaders/GxPreparedLayer.h"
#include "shaders/GxSimpleCompDataProvider.h"

#include <stdexcept>

using namespace benchmark;
using namespace benchmark::grading;
using namespace Tinctora;

namespace {

using Values = std::vector<std::pair<const char*, double>>;

/// One grading, from one frame into another.
struct Render {
    // The engine finds its inputs by these names, so they must match the operator string in
    // ByEngine and the LUT name that a layer asks for. The provider is given addresses of members,
    // so a Render has to stay where it was built.
    Render() {
        lut.bSetSize(kCubePoints, true);
        std::copy(Cube().begin(), Cube().end(), lut.pfGetWritableTable());
        provider.SetLUT("cube", &lut);
        provider.bSetFrameBuffer("frame", source.get());
        provider.bSetGradingStorage("*look", look.poGet());
    }

    // Returns the layer, still owned by look, so that the caller can add parameters that are not
    // numbers.
    CGxShaderParamStorage& Add(const char* shader, const Values& values = {}) {
        CGxShaderParamStorage& layer =
            *look->poGetLayer(look->nAppendLayer(std::make_unique<CGxShaderParamStorage>(shader)));
        for (const auto& [name, value] : values) layer.SetDouble(name, value, "");
        return layer;
    }

    void ByEngine(const char* operators = "frame|*look") {
        const GxPoint size = {kWidth, kHeight};
        if (!engine.bRender(operators, &provider, size, size, nullptr, output.get(), 0, 0, 0, 0, false, 1, 2))
            throw std::runtime_error("the render failed");
    }

    /// The same kernels, with nothing around them.
    std::function<void()> ByKernels() {
        // Layers are prepared and their tables baked here, once and outside the time. The shared
        // pointer keeps them alive in a std::function, whose target must be copyable.
        auto layers = std::make_shared<std::deque<CGxPreparedLayer>>();
        for (uint32_t i = 0; i < look->nGetLayerCount(); ++i)
            layers->emplace_back(*look->poGetLayer(i), 3, SGxLayerEnvironment()).BakeTables(*look->poGetLayer(i), {});
        return [this, layers] {
            for (CGxPreparedLayer& layer : *layers) {
                const bool isLUT = layer.sTemplateName == "LUT";
                // Just the first pass of a layer is run, so the comparison holds for layers of a
                // single pass.
                const CGxString kernel = isLUT ? pcGxGetLUTKernel(lut) : layer.asPasses.front();
                isLUT ? bGxBindLUT(context, 1, lut, layer.oScript)
                      : bGxBindLookupTable(context, layer.poFindLookupTable(2));
                // The first layer reads source and writes direct; the later ones work on direct in
                // place. Three layers go source to direct, then direct to direct twice, and source
                // is intact for the next run.
                if (!bGxRunCPUKernel(context, direct.get(), &layer == &layers->front() ? source.get() : direct.get(),
                                     &kernel, 1, &layer.oScript, true, 1, nullptr, 0, 0,
                                     GxGetBasicCorrectionOptions(layer.oScript, kernel).pGetBytes()))
                    throw std::runtime_error("a kernel failed");
            }
        };
    }

    void CompareWithKernels(const char* what) {
        Compare(
            what, [this] { ByEngine(); }, ByKernels(), "kernels");
    }

    std::unique_ptr<CGxComplexFrameBuffer> source = MakeFrame(), output = MakeFrame(), direct = MakeFrame();
    CGx3DLUT lut;
    CGxRef<CGxGradingParamStorage> look = CGxRef<CGxGradingParamStorage>::Adopt(new CGxGradingParamStorage);
    CGxSimpleCompDataProvider provider;
    CGxCPUCompositingEngine engine;
    CGxCPUShaderContext context;
};

const Group kGroup("engine.compositing", [] {
    const double copy = TimeOfCopy();
    Render neutral;
    PrintRow("a neutral grading", Measure([&] { neutral.ByEngine(); }), copy, "memcpy");
    // These operator strings do not name the look, so any Render would do.
    for (const char* blend : {"frame|frame|*fade 0.5", "frame|frame|*over 0.5"})
        PrintRow(blend, Measure([&] { neutral.ByEngine(blend); }), copy, "memcpy");

    Render table;
    table.Add("LUT").SetString("LUT", "cube", "");
    table.CompareWithKernels("a LUT layer");

    Render basic;
    basic.Add("Linearize", {{"Gamma", 2.4}});
    basic.Add("BasicCorrection3", {{"Exposure", 0.5}, {"Contrast", 20}, {"Temp", 10}, {"Saturation", 120}});
    basic.Add("HighlightRecovery", {{"Gamma", 2.4}});
    basic.CompareWithKernels("a basic correction");
});

} // namespace
