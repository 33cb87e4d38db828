#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <vector>

namespace test_support {

using ExactPixel = std::array<double, 4>;

/// The reconstruction filter of an id, from its textbook form, and its radius.
double ExactFilter(uint32_t id, double x);
double ExactRadius(uint32_t id);

/** Resamples in doubles, without a table of weights. The picture's edges are repeated within the filter's window. */
struct SlowResampler {
    std::function<ExactPixel(int x, int y)> source;
    int width, height;
    uint32_t filter;
    double scaleX, scaleY;

    ExactPixel At(double x, double y) const;
};

} // namespace test_support
