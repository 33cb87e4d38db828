// Whole grading documents on a float frame of 1920 x 1080.

#include "Benchmark.h"
#include "GradingFrames.h"
#include "Zorvik/OpenCL/OpenCLDevice.h"
#include "cpu_compositing/GxCPUCompositingEngine.h"
#include "frame_buffers/GxFastFrameBuffer.h"
#include "gpu_compositing/GxZVCompositingEngine.h"
#include "grading/Grading.h"
#include "masks/GxAnimation.h"
#include "support/DebugEntry.h"
#include "support/DeviceFrames.h"
#include "support/TemporaryFolder.h"

#include <chrono>
#include <cmath>
#include <cstdio>
#include <malloc.h>

using namespace benchmark;
using namespace benchmark::grading;
using namespace Tinctora;
using namespace Tinctora::GxParameter;

namespace {

// Throws on failure, so that a render that gave up early is never taken for a quick one.
void Render(CGxCPUCompositingEngine& engine, const CGrading& document, CGxFrameBuffer& frame) {
    if (!document.bRenderCPU(engine, frame, 0)) throw std::runtime_error("the render failed");
}

/// A render writes over its frame, so each gets the picture anew, outside the time.
double TimeOfRender(const CGrading& document) {
    constexpr int kRuns = 7;
    // One engine serves all runs, so whatever it keeps from one render can help the next, and the
    // shortest time is that of a warmed-up render.
    CGxCPUCompositingEngine engine;
    const auto frame = MakeFrame();
    // Larger than any time, so the first run always replaces it.
    double shortest = HUGE_VAL;
    for (int run = 0; run < kRuns; ++run) {
        for (int y = 0; y < kHeight; ++y) frame->WritePixelsFloat(y, 0, kWidth, &Picture()[4 * kWidth * y]);
        const auto start = std::chrono::steady_clock::now();
        Render(engine, document, *frame);
        const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
        shortest = std::min(shortest, time.count());
    }
    return shortest;
}

void SetBasics(CGrading& document) {
    // The first entry fixes the type of the list as a pair of index and double; the plain braces
    // after it are converted to that, so 20 becomes 20.0.
    for (const auto& [index, value] : {std::pair{kExposure, 0.5}, {kContrast, 20}, {kTemp, 15}, {kSaturation, 120}})
        document.SetParameter(index, value);
}

// Turns on something in every part of a grading, for the heaviest document measured. The cube file
// must exist when the document is used, since both the LUT and the preset name it.
void UseEverySection(CGrading& document, const CGxString& cube) {
    SetBasics(document);
    for (const uint32_t index : {kLUT, kPreset}) document.bSetStringParameter(index, cube, true);
    for (const uint32_t index : {kFade, kVibrance, kSharpness, kSecondaryTemp}) document.SetParameter(index, 20);
    for (const uint32_t index : {kLumaCurve, kHueSatCurve}) {
        CGxAnimation curve;
        // The curve is fetched first, so that bParse works on the document's own curve and not on
        // a blank one.
        document.nGetCurveParameter(index, curve);
        // Points are written as value@position, with rising positions. The luma curve lifts the
        // middle from 0.5 to 0.6; the other starts and ends at 0.
        curve.bParse(index == kLumaCurve ? "0@0;0.6@0.5;1@1" : "0@0;0.2@0.3;0.1@0.6;0@1");
        document.SetCurveParameter(index, curve);
    }
    document.SetBoolParameter(kHueSatEnabled, true);
    document.SetVectorParameter(kWheelsMidtones, 0.1, 0, 0);
    document.SetVectorParameter(kKeyRange, 0.2, 0.4, 0.4);
    document.SetParameter(kVignette, -1);
}

// Globals, because the allocation hooks are lambdas without captures and cannot reach locals. They
// are plain integers, so the hooks must run on one thread at a time.
int64_t gBytesHeld = 0, gMostBytesHeld = 0;

// Returns the peak of the memory held during one render, in units of the frame's size. The frame
// itself is made before the hooks are set and is not counted; the engine is built after them and
// is.
double CountFramesHeld(const CGrading& document) {
    const auto frame = MakeFrame();
    gBytesHeld = gMostBytesHeld = 0;
    GxSetAllocationHooks(
        [](size_t size) {
            void* const block = std::malloc(size);
            // Counts the usable size of a block, which may exceed the size asked for, because that
            // is what can be asked again when it is freed. Blocks of 10 and 20 bytes, the first
            // then freed, leave 20 held and a peak of 30.
            gMostBytesHeld = std::max(gMostBytesHeld, gBytesHeld += malloc_usable_size(block));
            return block;
        },
        [](void* block) {
            gBytesHeld -= malloc_usable_size(block);
            std::free(block);
        });
    CGxCPUCompositingEngine engine;
    Render(engine, document, *frame);
    // The hooks come off while the engine still lives, so its destruction is not counted.
    GxSetAllocationHooks(nullptr, nullptr);
    return double(gMostBytesHeld) / frame->nGetImageSize();
}

/// In bytes, on a small frame.
long MeasureGrowthOverEdits(CGrading& document, int edits) {
    const auto frame = CGxComplexFrameBuffer::poCreate(64, 36, MakeFrame()->GetFormat());
    CGxCPUCompositingEngine engine;
    const auto bytesAfter = [&](int count) {
        for (int i = 0; i < count; ++i) {
            for (int y = 0; y < 36; ++y) frame->WritePixelsFloat(y, 0, 64, Picture().data());
            // Each edit changes both values, 101 on even turns and 80 on odd ones, so no render
            // finds the settings of the one before. As just two settings alternate, a cache that
            // keeps results by setting stops growing early.
            for (const uint32_t index : {kMidpoint, kIntensity}) document.SetParameter(index, i % 2 ? 80 : 101);
            Render(engine, document, *frame);
        }
        // glibc counts heap blocks in use and directly mapped blocks apart, and large frames may
        // be mapped, so both are added.
        return long(mallinfo2().uordblks + mallinfo2().hblkhd);
    };
    // Ten edits first, so that caches and one-time allocations are in place and the difference
    // shows lasting growth alone.
    const long warm = bytesAfter(10);
    return bytesAfter(edits) - warm;
}

const Group kGroup("engine.documents", [] {
    const test_support::TemporaryFolder folder;
    WriteCube(folder / "table.cube");
    const CGxString cube = FromSystemPath(folder / "table.cube");
    CGrading neutral, lut, basics, everything;
    neutral.SetParameter(kExposure, 0);
    lut.bSetStringParameter(kLUT, cube, true);
    SetBasics(basics);
    UseEverySection(everything, cube);

    const double lut3d = TimeOfLut3d();
    PrintRow("neutral (goal 1)", TimeOfRender(neutral), TimeOfCopy(), "memcpy");
    PrintRow("a LUT (goal 1.5)", TimeOfRender(lut), lut3d, "lut3d");
    PrintRow("four basic controls (goal 3)", TimeOfRender(basics), lut3d, "lut3d");
    // Timed before the edits further down, which leave their last values in the document: 80 for
    // both, as turn 999 is odd.
    PrintRow("every section (goal 12)", TimeOfRender(everything), lut3d, "lut3d");

    const auto bytes = MakeFrame()->poCreateConvertedCopy({GxFormat::kRGBA, GxFormat::k8Bit, GxFormat::kOrderRGB});
    // Each run starts from a new grading and a new copy of the frame, so no result carries over;
    // the time includes that copy.
    const auto autoTone = [&] {
        CGxFastFrameBuffer frame;
        frame.bCopyFromFrameBuffer(*bytes);
        CGrading().AutoTone(frame);
    };
    PrintRow("automatic tone (goal 3)", Measure(autoTone), lut3d, "lut3d");
    std::printf("  every section holds %.2f frames (goal 4), and %ld bytes more after 1000 edits and renders\n",
                CountFramesHeld(everything), MeasureGrowthOverEdits(everything, 1000));
});

/** An engine on a device of its own, which has built no program yet. */
struct DeviceRender {
    // Takes the first width * height pixels of the picture in a row, so a narrower frame is not a
    // crop: at 512 wide, one picture row of 1920 pixels fills 3.75 rows.
    DeviceRender(int width, int height)
        : input(test_support::MakeDeviceFrame(device, width, height,
                                              {Picture().begin(), Picture().begin() + 4 * width * height})) {}

    void operator()(const CGrading& document) {
        // The render gets the address of a local reference and may put another frame in it; input
        // stays the start of each call.
        PX::VideoFrameRef frame = input;
        if (!document.bRenderGPU(engine, &frame, 0, engine.kNoSequence, 1))
            throw std::runtime_error("the render failed");
        // Waits for the queue, so that the measured time covers the work and not just its
        // submission.
        device->GetQueue()->Finish();
    }

    // Must come before input, whose initializer already needs the device.
    const std::shared_ptr<ZV::OpenCLDevice> device = ZV::OpenCLDevice::Open();
    const PX::VideoFrameRef input;
    CGxZVCompositingEngine engine;
};

void CompareEngines(const std::string& what, const char* goal, const CGrading& document) {
    // A new device for each document, so that the first frame pays for building the programs.
    DeviceRender render(kWidth, kHeight);
    const auto start = std::chrono::steady_clock::now();
    render(document);
    const std::chrono::duration<double, std::milli> first = std::chrono::steady_clock::now() - start;
    // Taken after the first frame, so the differences belong to the later renders alone. They are
    // sums over all runs that Measure makes, not counts for one frame.
    const ZV::DeviceStatistics before = render.device->GetStatistics();
    const double later = Measure([&] { render(document); }), onOneThread = TimeOfRender(document);
    const ZV::DeviceStatistics after = render.device->GetStatistics();
    PrintRow((what + ", first frame").c_str(), first.count(), onOneThread, "CPU engine");
    PrintRow((what + ", later" + goal).c_str(), later, onOneThread, "CPU engine");
    std::printf("  later frames: %lu builds, %lu uploads, %lu downloads, %lu allocations (goal: none)\n",
                after.builds - before.builds, after.uploads - before.uploads, after.downloads - before.downloads,
                after.allocations - before.allocations);
}

/// Each edit brings new tables and a new vignette, so that the device's cache fills and must forget.
void PrintDeviceMemoryOverEdits() {
    constexpr int kEdits = 1000, kReports = 4;
    CGrading document;
    document.SetParameter(kVignette, -1);
    DeviceRender render(512, 288);
    std::printf("  MiB on the device, every %d edits:", kEdits / kReports);
    for (int edit = 1; edit <= kEdits; ++edit) {
        // Both values rise by 0.1 an edit, from 0.1 to 100, so no setting comes twice and nothing
        // made for an earlier one fits again.
        for (const uint32_t index : {kMidpoint, kContrast}) document.SetParameter(index, 100.0 * edit / kEdits);
        render(document);
        // Reports after edits 250, 500, 750 and 1000; the shift turns bytes into whole MiB,
        // rounded down.
        if (edit % (kEdits / kReports) == 0) std::printf(" %lu", render.device->GetStatistics().bytes >> 20);
    }
    std::printf(" (goal: bounded)\n");
}

const Group kGpuGroup("engine.gpu-looks", [] {
    // Held for the whole group, and set before the first engine is built.
    const test_support::DebugEntry acceleration("QB::IsGPUAccelerationAvailable", "true");
    const test_support::TemporaryFolder folder;
    WriteCube(folder / "table.cube");
    CGrading basics, everything;
    SetBasics(basics);
    UseEverySection(everything, FromSystemPath(folder / "table.cube"));
    CompareEngines("basics", "", basics);
    CompareEngines("every section", " (goal 1.5)", everything);
    PrintDeviceMemoryOverEdits();
});

} // namespace
