/*
 * Times single kernels on an OpenCL device against the same kernels on one processor thread. A
 * KernelRun holds the variables and serves both sides: its script is handed to the device, and it
 * times the processor itself. DeviceRun keeps the device's frames, curve texture and engine alive
 * between runs, so that later runs can be told from the first. The Gain kernel is set beside a
 * plain copy on the device.
 */
#include "Benchmark.h"
#include "GradingFrames.h"

#include "gpu_compositing/DeviceFrame.h"
#include "gpu_compositing/GxDeviceAssets.h"
#include "gpu_compositing/GxZVCompositingEngine.h"
#include "support/DeviceFrames.h"

#include <chrono>

using namespace benchmark;
using namespace benchmark::grading;
using namespace Tinctora;

namespace {

/** Kernels from one frame of the device into another, with the variables of a run on the processor. */
struct DeviceRun {
    DeviceRun() {
        std::vector<float> ramp(4 * 1024);
        // 1024 entries of four floats, rising from 0.1 to just under 0.9 (0.1 + 0.8 * 4095 /
        // 4096).
        for (size_t i = 0; i < ramp.size(); ++i) ramp[i] = 0.1f + 0.8f * i / ramp.size();
        // The uploaded buffer is a temporary that lives until the end of this statement, so the
        // texture must be filled from it by then.
        bGxLoadLookupTableTexture(device, nullptr, "", "", pvGxUploadParameters(device, ramp.data(), 1024).get(), 0,
                                  1024, 1, 0, ZV::kFloatPixels, curves);
    }

    void Run(const CGxString& name, const CGxScriptParser& script, uint32_t nFlags) {
        if (!engine.bInvokeKernels(&destination, &source, &name, 1, &script, 1, {}, 0, 0, nFlags, &curves, nullptr))
            throw std::runtime_error("a kernel fails on the device");
        // Kernels are only queued by the call above; without this wait the clock would stop before
        // the device is done.
        device->GetQueue()->Finish();
    }

    void Copy() const {
        device->GetQueue()->Copy(SGxDeviceFrame(source).pPixels, SGxDeviceFrame(destination).pPixels,
                                 Picture().size() * sizeof(float), nullptr, true);
    }

    // The order of these members matters: the frames are made on the device, and the scope refers
    // to the engine and the source, so it comes last and is destroyed first.
    const ZV::DeviceRef device = test_support::GetOpenCLDevice();
    PX::VideoFrameRef source = test_support::MakeDeviceFrame(device, kWidth, kHeight, Picture());
    PX::VideoFrameRef destination = test_support::MakeDeviceFrame(device, kWidth, kHeight, Picture());
    ZV::Texture curves;
    CGxZVCompositingEngine engine;
    const CGxZVCompositingEngine::CFrameScope scope{engine, source};
};

const Group kGroup("engine.programs", [] {
    KernelRun cpu;
    // One script serves every kernel below, so the variables of all of them are set together.
    for (const char* pcName : {"gain", "center", "side", "corner", "invSum", "Gamma", "tempTint", "Saturation",
                               "Vibrance", "ExposureMax", "Blacks", "Whites", "WheelsMinGain", "WheelsMaxGain"})
        cpu.Set(pcName, {1.1, 0.9, 1.05, 1});
    cpu.Set("lumaCoeff", {0.2126, 0.7152, 0.0722, 0});
    cpu.BindCurves(2, 1);

    DeviceRun run;
    const auto gain = [&] { run.Run("Gain", cpu.script, 0); };
    const auto start = std::chrono::steady_clock::now();
    // This has to be the first run of Gain here, as its time is to include whatever is done just
    // once. The copy is measured after it.
    gain();
    const std::chrono::duration<double, std::milli> first = std::chrono::steady_clock::now() - start;
    const double fCopy = Measure([&] { run.Copy(); });
    PrintRow("Gain, first frame", first.count(), fCopy, "device copy");
    PrintRow("Gain, later (goal: 3 copies)", Measure(gain), fCopy, "device copy");

    // The flags go to the device and to the processor alike, so that both run the same variant of
    // a kernel.
    const std::pair<const char*, uint32_t> kKernels[] = {{"Linearize", 0},
                                                         {"VmColor.BasicCorrection3", 0x9E},
                                                         {"VmColor.LookAdjustments", 0x17},
                                                         {"VmColor.ToneCurves", 6},
                                                         {"VmColor.Wheels", 0},
                                                         {"Convolve", 0}};
    for (const auto& [pcName, nFlags] : kKernels)
        PrintRow(pcName, Measure([&] { run.Run(pcName, cpu.script, nFlags); }), cpu.Time({pcName}, nFlags),
                 "one thread");
});

} // namespace
