/*
 * Supplies the filters for resampling images and the parameters that step a kernel through a row.
 * A filter is picked by id and sampled into a table, and its radius then goes to an Axis, which
 * derives how many source pixels contribute and how a distance maps to a table entry. The row
 * parameters combine two such axes with the memory layout of the image.
 */
#include "pixel_kernels/ResampleKernels.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>

namespace {

constexpr float kPi = std::numbers::pi_v<float>;
constexpr float kLastEntry = kGxResampleTableEntries - 1;

struct Filter {
    GxResampleFilter function;
    double radius;
};

// The position in this list is the id, so reordering it changes which filter a caller gets. Each
// radius must reach to where its function becomes 0, as the table ends there.
constexpr Filter kFiltersById[] = {
    {ResampleFilterBox, 0.5},      {ResampleFilterTriangle, 1},   {ResampleFilterGaussian, 1},
    {ResampleFilterBlackman, 1},   {ResampleFilterHermite, 1},    {ResampleFilterHermiteScaled, 1},
    {ResampleFilterCubicSharp, 2}, {ResampleFilterCatmullRom, 2}, {ResampleFilterMitchell, 2},
    {ResampleFilterLanczos3, 3},
};

struct Cubic {
    float cube, square, linear, constant;

    float operator()(float t) const { return ((cube * t + square) * t + linear) * t + constant; }
};

float PiecewiseCubic(float x, Cubic belowOne, Cubic belowTwo) {
    const float t = std::abs(x);
    return t < 1 ? belowOne(t) : t < 2 ? belowTwo(t) : 0;
}

// At a distance of 1 the curve has come down to 1 - depth: to 0 for depth 1, but only to 0.08 for
// depth 0.92, from where it drops to 0.
float Hermite(float x, float depth) { return x >= -1 && x < 1 ? depth * (2 * std::abs(x) - 3) * x * x + 1 : 0; }

float SineOverAngle(float angle) { return std::sin(angle) / angle; }

} // namespace

float ResampleFilterBox(float x) { return x >= -0.5f && x < 0.5f ? 1 : 0; }

float ResampleFilterTriangle(float x) { return std::abs(x) < 1 ? 1 - std::abs(x) : 0; }

float ResampleFilterGaussian(float x) {
    constexpr float kRootOfTwoOverPi = 0.7978846f;
    return std::abs(x) < 1 ? std::exp(-2 * x * x) * kRootOfTwoOverPi : 0;
}

float ResampleFilterBlackman(float x) {
    return std::abs(x) < 1 ? 0.42f + 0.5f * std::cos(kPi * x) + 0.08f * std::cos(2 * kPi * x) : 0;
}

float ResampleFilterHermite(float x) { return Hermite(x, 1); }

float ResampleFilterHermiteScaled(float x) { return Hermite(x, 0.92f); }

float ResampleFilterCubicSharp(float x) { return PiecewiseCubic(x, {1, -2, 0, 1}, {-1, 5, -8, 4}); }

float ResampleFilterCatmullRom(float x) { return PiecewiseCubic(x, {1.5f, -2.5f, 0, 1}, {-0.5f, 2.5f, -4, 2}); }

// Both pieces give 1/18 at a distance of 1, so the curve has no jump there.
float ResampleFilterMitchell(float x) {
    return PiecewiseCubic(x, {7.0f / 6, -2, 0, 8.0f / 9}, {-7.0f / 18, 2, -10.0f / 3, 16.0f / 9});
}

float ResampleFilterLanczos3(float x) {
    if (std::abs(x) > 3) return 0;
    const float angle = kPi * x;
    // The quotient would be 0 / 0 at the center, where its limit is 1.
    return x == 0 ? 1 : SineOverAngle(angle * (1.0f / 3)) * SineOverAngle(angle);
}

GxResampleFilter GetResampleFilter(uint32_t id, double* radius) {
    // An unknown id falls back to the box filter.
    const Filter& filter = kFiltersById[id < std::size(kFiltersById) ? id : 0];
    *radius = filter.radius;
    return filter.function;
}

double GxFillResampleTable(uint32_t id, float table[kGxResampleTableEntries]) {
    double radius = 0;
    const GxResampleFilter filter = GetResampleFilter(id, &radius);
    // Covers distances from 0 to the radius only, with filter(0) first and filter(radius) last, so
    // a reader looks up the absolute distance.
    for (size_t i = 0; i < kGxResampleTableEntries; ++i) table[i] = filter(float(i * radius) / kLastEntry);
    return radius;
}

SGxResampleRowParams::Axis::Axis(uint32_t size, double radius, double scale) : nSize(size) {
    // Shrinking widens the filter so that it covers all source pixels that merge into one: radius
    // 3 at scale 0.5 gives a support of 6 and 12 taps, while at scale 2 it stays at 3 and 6 taps.
    // The sign of the scale is ignored, but it must not be 0.
    const double support = radius / std::min(std::abs(scale), 1.0);
    nTaps = std::max(uint32_t(std::ceil(2 * support)), 1u);
    fSupport = float(support);
    fTableScale = float(kLastEntry / support);
}

void SGxResampleRowParams::Axis::StartRow(float position, float step) {
    fBlockStep = kBlockPixels * step;
    // The positions start one block early, so adding fBlockStep once reaches the first block.
    for (size_t lane = 0; lane < kBlockPixels; ++lane) aPositions[lane] = position - fBlockStep + lane * step;
}

// For rows stored bottom first, the top row is the last in memory: 3 rows with a stride of 16 give
// an offset of 32 and a pitch of -16.
SGxResampleRowParams::SGxResampleRowParams(const Axis& columns, const Axis& rows, uint32_t stride, bool topRowFirst)
    : x(columns),
      y(rows),
      nRowPitch(topRowFirst ? ptrdiff_t{stride} : -ptrdiff_t{stride}),
      nTopRowOffset(topRowFirst ? 0 : (ptrdiff_t{rows.nSize} - 1) * stride) {}
