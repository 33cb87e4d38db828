/*
 * Times CPU kernels on one 1080p float picture, each beside a yardstick. The rows share one
 * KernelRun, so variables, colour table and curves are set up before the first of them. The first
 * five kernels are set beside memcpy and the grading kernels beside ffmpeg's trilinear lut3d. The
 * filters at the end are set beside ffmpeg's convolution and median.
 */
#include "Benchmark.h"
#include "GradingFrames.h"

using namespace benchmark;
using namespace benchmark::grading;
using Planes = test_support::FfmpegFilter::Planes;

namespace {

/// Every variable that the timed kernels read is a little off 1, so that no stage gives denormal numbers or zeros.
void SetVariables(KernelRun& run) {
    // Each name becomes four variables, such as gain.x = 0.9, gain.y = 0.8, gain.z = 0.95 and
    // gain.w = 1. One list serves all the kernels, so a kernel added below needs its variables
    // here too.
    for (const char* pcName : {"gain",
                               "center",
                               "side",
                               "corner",
                               "invSum",
                               "w1",
                               "w2",
                               "w3",
                               "w4",
                               "RCoeffs",
                               "GCoeffs",
                               "BCoeffs",
                               "slope",
                               "power",
                               "saturation",
                               "Gamma",
                               "__scale1",
                               "tempTint",
                               "Saturation",
                               "Vibrance",
                               "ExposureMax",
                               "prePostScale",
                               "HDRExp",
                               "Specular",
                               "specOffset",
                               "Blacks",
                               "Whites",
                               "strength",
                               "maxDiff5",
                               "rangeScaleOffset",
                               "saturationLMH",
                               "postSaturationLMH",
                               "gainLow",
                               "gainMid",
                               "gainHigh",
                               "gammaLow",
                               "gammaMid",
                               "gammaHigh",
                               "overlayData"})
        run.Set(pcName, {0.9, 0.8, 0.95, 1});
    // The three weights add up to 1, so a grey keeps its own value as its luma.
    for (const char* pcName : {"lumaCoeff", "luminance"}) run.Set(pcName, {0.2126, 0.7152, 0.0722, 0});
}

const Group kGroup("kernels.runner", [] {
    KernelRun run;
    SetVariables(run);
    // The table is the one that TimeOfLut3d writes for ffmpeg, so both sides look up the same
    // colours. Cube returns a static vector, so the pointer stays valid through the runs.
    run.context.bBindTexture(1, kCubePoints, kCubePoints, kCubePoints, GxTextureTarget::k3D, 4, Cube().data(), false);
    // Units 2 and 3 get the same curves, the first two of the eight rows.
    run.BindCurves(2, 2);
    run.BindCurves(3, 2);

    // Both yardsticks are timed once and reused for the rows that follow.
    const double fCopy = TimeOfCopy(), fLut3d = TimeOfLut3d();
    for (const char* pcName : {"SourceCopy", "Gain", "ColorSpace", "MedianFilter3H", "MedianFilter3V"})
        PrintRow(pcName, run.Time({pcName}), fCopy, "memcpy");

    // All stages, but not HDR where that takes the place of a curve.
    const std::pair<const char*, uint32_t> graded[] = {{"ASC-Combined", 0},
                                                       {"Linearize", 0},
                                                       {"GANTRIX.LUT.3D", 0},
                                                       {"GANTRIX.Primary", 0x3FF},
                                                       {"VmColor.BasicCorrection", 0xFE},
                                                       {"VmColor.BasicCorrection2", 0xFE},
                                                       {"VmColor.BasicCorrection3", 0xFE},
                                                       {"VmColor.LookAdjustments", 0x3F},
                                                       {"VmColor.ToneCurves", 7},
                                                       {"VmColor.Wheels", 1},
                                                       {"VmColor.SecondaryKey", 3},
                                                       {"VmColor.SecondaryLayer", 0x3F},
                                                       {"ColorCurves", 0x1F}};
    for (const auto& [pcName, nOptions] : graded) PrintRow(pcName, run.Time({pcName}, nOptions), fLut3d, "lut3d");

    // The same 3 x 3 weights for three planes. They add up to 16 and are the product of 1 2 1
    // across and 1 2 1 down, which is why one such filter can also be done in two passes.
    const double fConvolution =
        TimeOfFilter("convolution=1 2 1 2 4 2 1 2 1:1 2 1 2 4 2 1 2 1:1 2 1 2 4 2 1 2 1", Planes::Words);
    PrintRow("Convolve", run.Time({"Convolve"}), fConvolution, "convolution");
    // Both names go into one call, so the figure covers the pair of passes, as the yardstick
    // covers the whole filter.
    PrintRow("ConvolveH and V", run.Time({"ConvolveH", "ConvolveV"}), fConvolution, "convolution");
    // A radius of 1 makes ffmpeg take the median of a 3 x 3 window.
    PrintRow("MedianFilter7H and V", run.Time({"MedianFilter7H", "MedianFilter7V"}),
             TimeOfFilter("median=radius=1", Planes::Bytes), "median");
});

} // namespace
