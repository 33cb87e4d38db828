/*
 * Times CGx3DLUT beside ffmpeg's lut3d, first at loading a .cube file and then at applying a table
 * to the picture. Loading has a file of 65 points written for it, while applying uses the 33
 * points of Cube, the same table that TimeOfLut3d uses.
 */
#include "Benchmark.h"
#include "GradingFrames.h"

#include "grading/Gx3DLUT.h"
#include "support/TemporaryFolder.h"

#include <algorithm>
#include <fstream>
#include <stdexcept>

using Tinctora::CGx3DLUT;
using namespace benchmark::grading;

namespace {

void MeasureLoading() {
    constexpr int kPoints = 65;
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "large.cube";
    std::ofstream file(path);
    file << "LUT_3D_SIZE " << kPoints << '\n' << std::fixed;
    // Takes colours from the picture and skips alpha: i = 5 reads float 6, the blue of pixel 1,
    // and ends the line.
    for (int i = 0; i < 3 * kPoints * kPoints * kPoints; ++i) file << Picture()[i / 3 * 4 + i % 3] << "  \n"[i % 3];
    file.close();

    const auto load = [&] {
        if (!CGx3DLUT().bLoadFile(FromSystemPath(path), false)) throw std::runtime_error("the table did not load");
    };
    // A picture of one pixel leaves the yardstick little to do besides loading the table.
    const std::vector<float> pixel(4);
    benchmark::Compare(
        "load a .cube of 65 points", load, [&] { test_support::FfmpegFilter("lut3d=file=" + path, pixel, 1, 1); },
        "lut3d");
}

void MeasureApplying() {
    CGx3DLUT lut;
    lut.bSetSize(kCubePoints, /*is3D=*/true);
    std::copy(Cube().begin(), Cube().end(), lut.pfGetWritableTable());
    const std::vector<float>& picture = Picture();
    std::vector<float> result(picture.size());
    const double ours = benchmark::Measure([&] {
        for (size_t i = 0; i < picture.size(); i += 4 * kWidth) {
            // Apply works in place, so each row is first copied from the untouched picture; the
            // copy counts in the time.
            std::copy_n(&picture[i], 4 * kWidth, &result[i]);
            lut.Apply(&result[i], kWidth);
        }
    });
    benchmark::PrintRow("apply 33 points to 1080p", ours, TimeOfLut3d(), "lut3d");
}

const benchmark::Group kGroup("engine.luts", [] {
    MeasureLoading();
    MeasureApplying();
});

} // namespace
