/*
 * Times debayer kernels on a float frame of one channel and prints each time beside that of a 3D
 * LUT, which is measured once so that the rows share one yardstick.
 */
#include "Benchmark.h"
#include "GradingFrames.h"

using namespace benchmark;
using namespace benchmark::grading;

namespace {

const Group kGroup("kernels.raw", [] {
    KernelRun run;
    run.poSource = Tinctora::CGxComplexFrameBuffer::poCreate(
        kWidth, kHeight, {GxFormat::kIntensity, GxFormat::kFloat, GxFormat::kOrderNone, false, true});
    // Source rows lie 4 * kWidth floats apart.
    for (size_t y = 0; y < kHeight; ++y) run.poSource->WritePixelsFloat(y, 0, kWidth, &Picture()[4 * kWidth * y]);
    const double fLut3d = TimeOfLut3d();
    PrintRow("LQ debayer", run.Time({"LQDeBayerRGGB"}), fLut3d, "lut3d");
    PrintRow("SQ debayer", run.Time({"SQDeBayerRGGB"}), fLut3d, "lut3d");
    PrintRow("HQ debayer pair", run.Time({"HQDeBayerCG", "HQDeBayerRB"}), fLut3d, "lut3d");
});

} // namespace
