#pragma once

#include "cpu_context/GxCPUShaderContext.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "services/GxScriptParser.h"
#include "support/FfmpegFilter.h"

#include <array>

/// What the figures of grading share: one 1920 x 1080 float picture, its yardsticks, and a way to time kernels on it.
namespace benchmark::grading {

constexpr int kWidth = 1920, kHeight = 1080;

/// Smooth colours with a little noise, as R, G, B, A.
const std::vector<float>& Picture();
std::unique_ptr<Tinctora::CGxComplexFrameBuffer> MakeFrame();

/// A table of 33 points that treats the channels differently: R, G, B, A, red fastest.
constexpr int kCubePoints = 33;
const std::vector<float>& Cube();
void WriteCube(const std::string& path);

/// Milliseconds: for `memcpy` of the picture; for ffmpeg's trilinear `lut3d` with that table; for any filter of it.
double TimeOfCopy();
double TimeOfLut3d();
double TimeOfFilter(const char* chain, test_support::FfmpegFilter::Planes planes);

/** Kernels from one frame into another. */
struct KernelRun {
    void Set(const std::string& name, std::array<double, 4> value);
    /// Binds a smooth table of 1024 texels a row.
    void BindCurves(int nUnit, uint32_t nRows);
    /// Milliseconds. Bit i of `nOptions` is option byte i. Throws when the run fails.
    double Time(const std::vector<CGxString>& names, uint32_t nOptions = 0);

    CGxCPUShaderContext context;
    CGxScriptParser script;
    std::unique_ptr<Tinctora::CGxComplexFrameBuffer> poSource = MakeFrame(), poDestination = MakeFrame();
};

} // namespace benchmark::grading
