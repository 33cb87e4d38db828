#include "Benchmark.h"
#include "GradingFrames.h"

using namespace benchmark;
using namespace benchmark::grading;

namespace {

const Group kGroup("kernels.runner", [] {
    KernelRun run;
    run.Set("gain", {0.9, 1, 1.1, 1});
    for (const char* pcName : {"center", "side", "corner", "invSum"}) run.Set(pcName, {0.3, 0.3, 0.3, 0.3});
    const double fCopy = TimeOfCopy();
    PrintRow("SourceCopy", run.Time({"SourceCopy"}), fCopy, "memcpy");
    PrintRow("Gain", run.Time({"Gain"}), fCopy, "memcpy");
    const char* const pcKernel = "1 2 1 2 4 2 1 2 1";
    const std::string chain = std::string("convolution=") + pcKernel + ":" + pcKernel + ":" + pcKernel;
    PrintRow("Convolve", run.Time({"Convolve"}), TimeOfFilter(chain.c_str(), test_support::FfmpegFilter::Planes::Words),
             "convolution");
});

} // namespace
