// Automatic tone: the curve that would spread a picture's detail evenly, and the five parameters that come nearest.

#include "grading/Grading.h"

#include "frame_buffers/GxComplexFrameBuffer.h"
#include "frame_buffers/GxFastFrameBuffer.h"
#include "grading/GxGradingRules.h"
#include "shaders/GxGradingCurves.h"

#include <algorithm>
#include <numeric>

namespace Tinctora {

using namespace GxParameter;

namespace {

constexpr int kLevels = 256;
constexpr double kTopLevel = kLevels - 1;
using Curve = std::array<float, kLevels>;

const std::array<double, kLevels>& GetLinearLevels() {
    // The table is built at the first call and then shared. Level 255 stands for 1.
    static const auto levels = [] {
        std::array<double, kLevels> linear;
        for (int i = 0; i < kLevels; ++i) linear[i] = fGxGamma24ToLinear(i / kTopLevel);
        return linear;
    }();
    return levels;
}

// The tone curve

bool bIsActive(double factor) { return !bGxIsNear(factor, 1); }
double fRollOff(double x, double gain) { return fGxSoftKneeGain(x, gain, 0, /*bScaleKnee=*/false); }

/// Moves the upper part of the greys, but not white.
double fMoveHighlights(double y, double gain) {
    constexpr double kReach = 8;
    // The change is weighted with y, so black stays where it is, and with a roll-off of 1 - y,
    // which weakens it towards white.
    return y + (fRollOff(y, gain) - y) * y * fRollOff(1 - y, kReach);
}

double fMoveWhitesOfOldVersions(double y, double gain) {
    // A gain of 0.75 or less has no knee, and from 0.975 on it stays at 0.9. Whites at -100 give a
    // gain of 1 / 1.2 = 0.833 and so a knee of 0.33.
    const double knee = std::clamp(4 * gain - 3, 0.0, 0.9); // as in the templates
    return y + (fGxSoftKneeGain(y, gain, knee, /*bScaleKnee=*/true) - y) * y;
}

/// What the templates of the basic corrections derive from the same parameters.
struct SFactors {
    // For each factor, 1 means no change, and fToneOf then leaves out its step.
    double slope, power, highlights, shadows, whites, blacks;
};

SFactors MakeFactors(double exposure, double highlights, double shadows, double whites, double blacks, bool isOld) {
    const double w = whites / 100, b = blacks / 100;
    // At most one of the two is above 0. In old versions, exposure 5 gives a slope of 2^1.55 =
    // 2.93 and a power of 2^-1.5 = 0.35, while -5 gives 2^-4.05 = 0.06 and 2^1.4 = 2.64.
    const double up = std::max(exposure / 5, 0.0), down = std::max(-exposure / 5, 0.0);
    // Newer versions take the exposure in stops, so 1 doubles the light. Shadows and blacks have
    // their sign turned, because they are applied to the mirrored tone: shadows at 100 give 0.5,
    // which darkens the mirror image and so brightens the picture.
    return {.slope = std::exp2(isOld ? 1.55 * std::sqrt(up) - 4.05 * down * down : exposure),
            .power = isOld ? std::exp2(1.4 * std::sqrt(down) - 1.5 * std::pow(up, 1.2)) : 1,
            .highlights = std::exp2(highlights / 100),
            .shadows = std::exp2(-shadows / 100),
            .whites = std::pow(isOld ? 1.3 + 0.1 * w : 2, w),
            .blacks = std::pow(isOld ? 1.3 - 0.1 * b : 1.02, -b)};
}

// The steps build on each other, so their order is part of the result. With all factors at 1, the
// level comes back as level / 255 without a trip through linear light.
double fToneOf(int level, const SFactors& f, bool isOld) {
    const double linear = GetLinearLevels()[level];
    double y = level / kTopLevel;
    if (bIsActive(f.slope) || bIsActive(f.power))
        y = fGxLinearToGamma24(fRollOff(isOld ? std::pow(linear, f.power) : linear, f.slope));
    if (bIsActive(f.highlights)) y = fMoveHighlights(y, f.highlights);
    // Shadows are the highlights of the inverted tone, so the same function serves for both.
    if (bIsActive(f.shadows)) y = 1 - fMoveHighlights(1 - y, f.shadows);
    if (bIsActive(f.whites))
        y = isOld ? fMoveWhitesOfOldVersions(y, f.whites) : fGxLinearToGamma24(fGxGamma24ToLinear(y) * f.whites);
    // In newer versions white is the fixed point: blacks at 100 give a factor of 1 / 1.02, which
    // lifts linear 0 to about 0.02 and leaves 1 alone.
    if (bIsActive(f.blacks))
        y = isOld ? 1 - fMoveWhitesOfOldVersions(1 - y, f.blacks)
                  : fGxLinearToGamma24((fGxGamma24ToLinear(y) - 1) * f.blacks + 1);
    return y;
}

// The picture

struct SPlane {
    // The values start at 0, and GetGradient relies on that for the edges it does not write. The
    // product is taken in size_t, so that it cannot overflow an int.
    SPlane(int w, int h) : width(w), height(h), values(size_t(w) * h) {}
    float& At(int x, int y) { return values[size_t(y) * width + x]; }
    float At(int x, int y) const { return values[size_t(y) * width + x]; }

    int width, height;
    std::vector<float> values;
};

/// Of 8-bit RGBA or BGRA, with a longer side from 256 to 512 and both sides multiples of 8.
std::unique_ptr<CGxComplexFrameBuffer> poMakeWorkingPicture(CGxFastFrameBuffer& frame) {
    // The caller's frame itself is converted and resized. A picture of 6000 x 4000 becomes 512 x
    // 344: 4000 * 512 / 6000 is 341, rounded up to a multiple of 8. One of 100 x 50 grows to 256 x
    // 128.
    constexpr uint64_t kShortest = 256, kLongest = 512, kMultiple = 8;
    if (!frame.bHoldsPixels()) return nullptr;
    const CGxFastFrameBuffer::SFormat format = frame.GetFormat();
    const uint64_t longer = std::max(format.nWidth, format.nHeight);
    const auto scaled = [&](uint32_t side) {
        return uint32_t((side * std::clamp(longer, kShortest, kLongest) / longer + kMultiple - 1) / kMultiple *
                        kMultiple);
    };
    // BGRA is left as it is, and any other order becomes RGBA. GetLuminance can read both.
    const uint32_t order = format.nChannelOrder == GxChannelOrder::kBGRA ? format.nChannelOrder : GxChannelOrder::kRGBA;
    if (!frame.bConvertFormat(GxPrecision::k8Bit, GxColorModel::kRGBA, order, /*bPlanar=*/false) ||
        !frame.bResize(scaled(format.nWidth), scaled(format.nHeight), CGxFastFrameBuffer::kFilterBlendedBoxes))
        return nullptr;
    return frame.poCreateComplexFrameBuffer(/*bConvert=*/true);
}

SPlane GetLuminance(const CGxComplexFrameBuffer& picture) {
    const auto& linear = GetLinearLevels();
    // Green is at 1 in both orders, and red and blue change places between 0 and 2.
    const int red = picture.nGetChannelOrder() == GxFormat::kOrderRGB ? 0 : 2, blue = 2 - red;
    SPlane luminance(int(picture.nGetWidth()), int(picture.nGetHeight()));
    for (int y = 0; y < luminance.height; ++y) {
        const uint8_t* pixel = picture.ppGetRows()[y];
        for (int x = 0; x < luminance.width; ++x, pixel += 4)
            luminance.At(x, y) =
                float(0.2126 * linear[pixel[red]] + 0.7152 * linear[pixel[1]] + 0.0722 * linear[pixel[blue]]);
    }
    return luminance;
}

SPlane GetGradient(const SPlane& luminance) {
    constexpr float kDiagonal = 0.7071f;
    SPlane gradient(luminance.width, luminance.height);
    // The last row and column have no neighbour to compare with and stay 0.
    for (int y = 0; y + 1 < gradient.height; ++y)
        for (int x = 0; x + 1 < gradient.width; ++x) {
            const float here = luminance.At(x, y), right = luminance.At(x + 1, y), below = luminance.At(x, y + 1);
            // The diagonals count less because those pixels lie further apart. An upright edge
            // from 0 to 1 gives 1 + 0 + 0.7071 * 2 = 2.41.
            gradient.At(x, y) = std::abs(here - right) + std::abs(here - below) +
                                kDiagonal * (std::abs(here - luminance.At(x + 1, y + 1)) + std::abs(right - below));
        }
    return gradient;
}

/// A Gaussian mean along the rows, written as columns: twice gives the mean over a window.
SPlane BlurRowsIntoColumns(const SPlane& source) {
    constexpr int kBefore = 5, kBehind = 4, kUnusedAtTheEnd = 2;
    static const auto weights = [] {
        std::array<float, kBefore + 1 + kBehind> gaussian;
        // The divisor is twice the square of a deviation of 2.75 pixels. The factor in front does
        // not matter in the end, since GetDistribution divides by the largest value.
        for (int d = -kBefore; d <= kBehind; ++d) gaussian[kBefore + d] = 0.7978846f * std::exp(-d * d / 15.125f);
        return gaussian;
    }();
    SPlane result(source.height, source.width);
    for (int y = 0; y < source.height; ++y)
        for (int x = 0; x < source.width; ++x) {
            // The window shrinks at the borders: the first pixel takes 5 values and the last takes
            // 4. The source must be wider than 2, or the window would be empty and the division
            // below would be by 0.
            const int first = std::max(x - kBefore, 0), end = std::min(x + kBehind + 1, source.width - kUnusedAtTheEnd);
            float sum = 0;
            for (int i = first; i < end; ++i) sum += source.At(i, y) * weights[kBefore + i - x];
            result.At(y, x) = sum / float(end - first);
        }
    return result;
}

/// The share of the picture's detail that lies at or below each level. Nothing for a picture without any.
std::optional<Curve> GetDistribution(const SPlane& luminance) {
    constexpr float kLeastTotal = 0.001f;
    // The second pass turns the plane back, so the same index means the same pixel in `detail` and
    // `luminance`.
    const SPlane detail = BlurRowsIntoColumns(BlurRowsIntoColumns(GetGradient(luminance)));
    const float most = *std::max_element(detail.values.begin(), detail.values.end());
    if (most <= 0) return std::nullopt;

    Curve bins{};
    for (size_t i = 0; i < detail.values.size(); ++i) {
        // White would give 256, hence the upper limit.
        const int level = std::min(int(fGxLinearToGamma24(luminance.values[i]) * kLevels), kLevels - 1);
        // The root raises weak detail: a quarter of the strongest counts as a half.
        bins[level] += std::sqrt(detail.values[i] / most);
    }
    // The running sum never falls, and after the division its last entry is 1, as in a tone curve.
    std::partial_sum(bins.begin(), bins.end(), bins.begin());
    const float total = bins.back();
    if (total < kLeastTotal) return std::nullopt;
    for (float& bin : bins) bin /= total;
    return bins;
}

// The search

struct SAxis {
    uint32_t parameter;
    double bound, stepShare;
};
// The order is that of the arguments of BuildToneCurve, to which fErrorOf passes the values by
// position. A step of 10 moves the exposure by 0.5 and the others by 10.
constexpr SAxis kAxes[] = {
    {kExposure, 5, 0.05}, {kHighlights, 100, 1}, {kShadows, 100, 1}, {kWhites, 100, 1}, {kBlacks, 100, 1}};

struct STrial {
    std::array<double, std::size(kAxes)> values{};
    double error = 0;
};

/// Infinite for a curve so steep that it would tear smooth areas apart.
double fErrorOf(const STrial& trial, const Curve& wanted, uint32_t version) {
    constexpr double kSteepest = 8, kBlack = 1e-6;
    Curve curve;
    const auto& v = trial.values;
    BuildToneCurve(v[0], v[1], v[2], v[3], v[4], curve.data(), version);
    double error = 0;
    for (int i = 1; i < kLevels; ++i) {
        // An even ramp rises by about 1 / 256 per level, so this refuses a rise of more than 8 /
        // 256 between neighbours.
        if ((curve[i] - curve[i - 1]) * kLevels > kSteepest) return HUGE_VAL;
        const double difference = wanted[i] - curve[i];
        // Dividing by the curve makes the same difference weigh more in the dark. Levels at or
        // near 0 are left out, as the quotient would explode.
        if (curve[i] > kBlack) error += difference * difference / curve[i];
    }
    return error;
}

/// Makes the best single step. False when none is better than staying.
bool bImprove(STrial& best, double step, const Curve& wanted, uint32_t version) {
    // All ten trials start from here and not from the best so far, so a step changes a single
    // parameter.
    const STrial start = best;
    for (size_t i = 0; i < std::size(kAxes); ++i)
        for (const double direction : {-1, 1}) {
            const SAxis& axis = kAxes[i];
            STrial trial = start;
            trial.values[i] = std::clamp(start.values[i] + direction * step * axis.stepShare, -axis.bound, axis.bound);
            trial.error = fErrorOf(trial, wanted, version);
            // Only a smaller error counts. A trial held back by its bound equals the start and
            // loses, and since the error falls with every step, the search cannot go round in
            // circles.
            if (trial.error < best.error) best = trial;
        }
    return best.error < start.error;
}

} // namespace

void BuildToneCurve(double exposure, double highlights, double shadows, double whites, double blacks, float curve[256],
                    uint32_t version) {
    const bool isOld = version < 3;
    const SFactors factors = MakeFactors(exposure, highlights, shadows, whites, blacks, isOld);
    // Level 0 stays black whatever the parameters say, although raised blacks would lift it.
    curve[0] = 0;
    for (int level = 1; level < kLevels; ++level) curve[level] = float(fToneOf(level, factors, isOld));
}

void CGrading::AutoTone(CGxFastFrameBuffer& frame) {
    const std::unique_ptr<CGxComplexFrameBuffer> picture = poMakeWorkingPicture(frame);
    // The input LUT is applied before measuring, as the basic corrections are to be fitted to what
    // it yields.
    if (!picture || !bRenderInputLUT(*picture)) return;
    const std::optional<Curve> wanted = GetDistribution(GetLuminance(*picture));
    if (!wanted) return;

    STrial best;
    best.error = fErrorOf(best, *wanted, mVersion);
    bool moved = false;
    // Large steps come near quickly, and steps of 1 refine what they found.
    for (const double step : {10, 1})
        while (bImprove(best, step, *wanted, mVersion)) moved = true;
    // If the neutral curve is already the best, the user's parameters stay untouched.
    if (!moved) return;
    for (size_t i = 0; i < std::size(kAxes); ++i) SetParameter(kAxes[i].parameter, best.values[i]);
    // The contrast has no part in the fitted curve and would bend it if it stayed.
    SetParameter(kContrast, 0);
}

} // namespace Tinctora
