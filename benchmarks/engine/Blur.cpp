/*
 * Times the recursive Gaussian blur on one float plane, at a small and a large sigma, beside
 * ffmpeg's gblur filter.
 */
#include "Benchmark.h"
#include "engine/GradingFrames.h"

#include "cpu_transform/GxGaussianBlur.h"

using namespace benchmark;
using namespace benchmark::grading;

namespace {

const Group kGroup("kernels.blur", [] {
    // A key: mostly black, where the recursions die away.
    std::vector<float> key(kWidth * kHeight), blurred(key.size());
    // Only the left third of the upper half keeps picture values, the first of each pixel's four
    // floats; all else is 0.
    for (size_t i = 0; i < key.size(); ++i)
        key[i] = i % kWidth < kWidth / 3 && i < key.size() / 2 ? Picture()[4 * i] : 0;

    for (const int sigma : {2, 30}) {
        const double ours = Measure([&] {
            // Both strides are in bytes: a row of kWidth floats takes 4 * kWidth.
            Tinctora::GxRecursiveGaussianBlur(key.data(), 4 * kWidth, blurred.data(), 4 * kWidth, kWidth, kHeight,
                                              sigma, Tinctora::kGxBlurRows | Tinctora::kGxBlurColumns);
        });
        const std::string number = std::to_string(sigma);
        PrintRow(("blur of a plane, sigma " + number).c_str(), ours,
                 TimeOfFilter(("gblur=sigma=" + number).c_str(), test_support::FfmpegFilter::Planes::GreyFloat),
                 "gblur");
    }
});

} // namespace
