/*
 * Computes a resampled pixel straight from the definition of its filter, as a slow reference. At
 * visits the source pixels within reach, weighs each by ExactFilter in both directions and divides
 * by the sum of the weights.
 */
#include "SlowResampler.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace test_support {
namespace {

constexpr double kPi = std::numbers::pi;

/// The family of Mitchell and Netravali.
double Cubic(double b, double c, double t) {
    // Expects t from 0 to below 2. Filters with a radius of 1 use only this inner piece.
    if (t < 1) return ((12 - 9 * b - 6 * c) * t * t * t + (-18 + 12 * b + 6 * c) * t * t + 6 - 2 * b) / 6;
    return ((-b - 6 * c) * t * t * t + (6 * b + 30 * c) * t * t + (-12 * b - 48 * c) * t + 8 * b + 24 * c) / 6;
}

double Sinc(double t) { return t == 0 ? 1 : std::sin(kPi * t) / (kPi * t); }

} // namespace

double ExactRadius(uint32_t id) { return id == 0 || id > 9 ? 0.5 : id <= 5 ? 1 : id <= 8 ? 2 : 3; }

double ExactFilter(uint32_t id, double x) {
    const double t = std::abs(x);
    // The radius itself lies outside: id 0 gives 1 at 0.49 but 0 at 0.5.
    if (t >= ExactRadius(id)) return 0;
    switch (id) {
    case 1:
        return 1 - t;
    case 2:
        return std::exp(-2 * t * t) * std::sqrt(2 / kPi);
    case 3:
        return 0.42 + 0.5 * std::cos(kPi * t) + 0.08 * std::cos(2 * kPi * t);
    case 4:
        return Cubic(0, 0, t);
    case 5:
        return 0.08 + 0.92 * Cubic(0, 0, t);
    case 6:
        return Cubic(0, 1, t);
    case 7:
        return Cubic(0, 0.5, t);
    case 8:
        return Cubic(1.0 / 3, 1.0 / 3, t);
    case 9:
        return Sinc(t) * Sinc(t / 3);
    default:
        return 1;
    }
}

ExactPixel SlowResampler::At(double x, double y) const {
    // Shrinking widens the filter: at scale 0.5 a radius of 1 reaches 2 source pixels. Enlarging
    // leaves it alone.
    const double narrowX = std::min(std::abs(scaleX), 1.0), narrowY = std::min(std::abs(scaleY), 1.0);
    const double reachX = ExactRadius(filter) / narrowX, reachY = ExactRadius(filter) / narrowY;
    const auto meets = [](double position, double reach, int size) {
        // Position -3 with reach 2 covers pixels -4 to -1, which misses the picture, so the result
        // is all zeros.
        const double first = std::floor(position - reach) + 1;
        return first + std::ceil(2 * reach) > 0 && first < size;
    };
    if (!meets(x, reachX, width) || !meets(y, reachY, height)) return {};

    ExactPixel sum = {};
    double weights = 0;
    for (int row = int(std::floor(y - reachY)); row <= y + reachY; ++row) {
        const double rowWeight = ExactFilter(filter, (row - y) * narrowY);
        for (int column = int(std::floor(x - reachX)); column <= x + reachX; ++column) {
            const double weight = rowWeight * ExactFilter(filter, (column - x) * narrowX);
            weights += weight;
            const ExactPixel pixel = source(std::clamp(column, 0, width - 1), std::clamp(row, 0, height - 1));
            for (int c = 0; c < 4; ++c) sum[c] += weight * pixel[c];
        }
    }
    for (double& channel : sum) channel /= weights;
    return sum;
}

} // namespace test_support
