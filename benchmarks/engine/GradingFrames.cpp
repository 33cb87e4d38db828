/*
 * Supplies the picture, colour table and curves of the grading benchmarks, and times memcpy,
 * ffmpeg filters and CPU kernels on them. Picture and Cube are computed on the first call and
 * handed out by reference afterwards. The same picture fills the frames of a KernelRun and feeds
 * the ffmpeg filters, so kernels and yardsticks work on equal pixels. A KernelRun needs its
 * variables and textures before Time runs kernels that read them.
 */
#include "GradingFrames.h"

#include "Benchmark.h"
#include "cpu_context/GxCPUKernelRunner.h"
#include "support/TemporaryFolder.h"

#include <cmath>
#include <cstring>
#include <fstream>
#include <random>

using test_support::FfmpegFilter;

namespace benchmark::grading {

const std::vector<float>& Picture() {
    static const std::vector<float> picture = [] {
        // Default-constructed, so the seed is fixed and the noise is the same in each process.
        std::minstd_rand random;
        std::vector<float> floats;
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                // The wave stays within 0.03 to 0.93 and the noise adds less than 0.03, so the
                // colours keep inside 0 to 1.
                for (int c = 0; c < 3; ++c)
                    floats.push_back(0.48f + 0.45f * std::sin(x * 0.003f * (c + 1) + y * 0.002f * (3 - c)) +
                                     random() % 1000 * 3e-5f);
                floats.push_back(1);
            }
        return floats;
    }();
    return picture;
}

std::unique_ptr<Tinctora::CGxComplexFrameBuffer> MakeFrame() {
    auto poFrame = Tinctora::CGxComplexFrameBuffer::poCreate(
        kWidth, kHeight, {GxFormat::kRGBA, GxFormat::kFloat, GxFormat::kOrderRGB, false, true});
    for (int y = 0; y < kHeight; ++y) poFrame->WritePixelsFloat(y, 0, kWidth, &Picture()[4 * kWidth * y]);
    return poFrame;
}

const std::vector<float>& Cube() {
    static const std::vector<float> cube = [] {
        std::vector<float> floats;
        for (int i = 0; i < kCubePoints * kCubePoints * kCubePoints; ++i) {
            // Reads i as a number of three digits in base 33, red being the lowest. For i = 1155
            // the digits are 0, 2 and 1, which gives r = 0, g = 2/32 and b = 1/32.
            const auto at = [i](int nStep) { return i / nStep % kCubePoints / (kCubePoints - 1.0f); };
            const float r = at(1), g = at(kCubePoints), b = at(kCubePoints * kCubePoints);
            floats.insert(floats.end(), {r * r, 0.8f * g + 0.2f * r, std::sqrt(b), 1});
        }
        return floats;
    }();
    return cube;
}

double TimeOfCopy() {
    std::vector<float> copy = Picture();
    return Measure([&] {
        std::memcpy(copy.data(), Picture().data(), copy.size() * sizeof(float));
        // Tells the compiler that the copied bytes may be read, so it can't drop the memcpy as
        // unused.
        asm volatile("" : : "r"(copy.data()) : "memory");
    });
}

void WriteCube(const std::string& path) {
    std::ofstream file(path);
    file << "LUT_3D_SIZE " << kCubePoints << '\n';
    // Steps over the fourth float of each entry, since a .cube line holds three numbers.
    for (size_t i = 0; i < Cube().size(); i += 4)
        file << Cube()[i] << ' ' << Cube()[i + 1] << ' ' << Cube()[i + 2] << '\n';
}

double TimeOfLut3d() {
    const test_support::TemporaryFolder folder;
    WriteCube(folder / "table.cube");
    // The / binds more tightly than the +, so the path is joined first. The folder has to live
    // until the filter is done with the file.
    return TimeOfFilter(("lut3d=interp=trilinear:file=" + folder / "table.cube").c_str(), FfmpegFilter::Planes::Float);
}

double TimeOfFilter(const char* chain, FfmpegFilter::Planes planes) {
    // The filter is set up once, outside the timing.
    FfmpegFilter filter(chain, Picture(), kWidth, kHeight, planes);
    return Measure([&] { filter.Run(); });
}

void KernelRun::Set(const std::string& name, std::array<double, 4> value) {
    // Indexing the literal picks one letter, so "gain" declares gain.x, gain.y, gain.z and gain.w.
    for (int c = 0; c < 4; ++c) script.bDeclareVariable(name + "." + "xyzw"[c], nullptr, value[c]);
}

void KernelRun::BindCurves(int nUnit, uint32_t nRows) {
    constexpr uint32_t kTexels = 1024, kMostRows = 8;
    static const std::vector<float> curves = [] {
        std::vector<float> floats(4 * kTexels * kMostRows);
        // The index i / 4 % kTexels is the texel within its row, so all rows and channels hold the
        // same ramp; texel 512 gives 0.5.
        for (size_t i = 0; i < floats.size(); ++i) floats[i] = 0.1f + 0.8f * (i / 4 % kTexels) / kTexels;
        return floats;
    }();
    // The static table has 8 rows, so a larger nRows is cut down to keep the binding inside it.
    context.bBindTexture(nUnit, kTexels, std::min(nRows, kMostRows), 1, GxTextureTarget::k2D, 4, curves.data(), false);
}

double KernelRun::Time(const std::vector<CGxString>& names, uint32_t nOptions) {
    uint8_t anOptions[32];
    for (int i = 0; i < 32; ++i) anOptions[i] = nOptions >> i & 1;
    return Measure([&] {
        if (!Tinctora::bGxRunCPUKernel(context, poDestination.get(), poSource.get(), names.data(), names.size(),
                                       &script, true, 1, nullptr, 0, 0, anOptions))
            throw std::runtime_error(std::string("the kernel did not run: ") + names[0].pcGetText());
    });
}

} // namespace benchmark::grading
