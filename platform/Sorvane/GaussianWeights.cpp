#include "Sorvane/GaussianWeights.h"

#include <algorithm>
#include <cmath>

/// Deriche's fit of the Gaussian: (a cos(w x / sigma) + b sin(w x / sigma)) exp(-d x / sigma), scaled to a sum of 1.
SvGaussianWeights SV_GetGaussianWeights(double sigma) {
    constexpr float kCosineWeight = 0.9629f, kSineWeight = 1.942f, kFrequency = 0.8448f, kDecay = 1.26f;
    const double cosine = std::cos(kFrequency / sigma), sine = std::sin(kFrequency / sigma);
    const double decay = std::exp(-kDecay / sigma), decayTwice = std::exp(-2 * kDecay / sigma);

    const auto denominator = float(1 - 2 * cosine * decay + decayTwice);
    const double cosineSum = kCosineWeight * (1 - cosine * decay) / denominator;
    const double sineSum = kSineWeight * (sine * decay) / denominator;
    const float gain = 1 / float(2 * (cosineSum + sineSum) - kCosineWeight);

    SvGaussianWeights w;
    w.causal[0] = gain * kCosineWeight;
    w.causal[1] = float((sine * (gain * kSineWeight) - cosine * w.causal[0]) * decay);
    w.feedback[0] = float(-2 * decay * cosine);
    w.feedback[1] = float(decayTwice);
    w.anticausal[0] = w.causal[1] - w.feedback[0] * w.causal[0];
    w.anticausal[1] = -w.feedback[1] * w.causal[0];
    return w;
}

std::vector<float> SV_GetGaussianGains(const SvGaussianWeights& w, double sigma, size_t length) {
    // Both recursions along a line of ones show how much of the bell lies on either side of a sample. In floats, as
    // other lines are blurred, so that it comes back as ones. Farther in than this, nothing changes any more.
    constexpr double kReach = 10;
    const auto reach = size_t(std::min(std::ceil(kReach * sigma), double(length)));
    std::vector<float> before(reach + 1), behind(reach + 1);
    const auto recurse = [&](std::vector<float>& sums, const float(&inputs)[2], size_t first) {
        float last = 0, beforeLast = 0;
        for (size_t i = 0; i <= reach; ++i) {
            const float nearer = i >= first ? inputs[0] : 0, farther = i > first ? inputs[1] : 0;
            sums[i] = nearer + farther - w.feedback[0] * last - w.feedback[1] * beforeLast;
            beforeLast = last, last = sums[i];
        }
    };
    recurse(before, w.causal, 0);
    recurse(behind, w.anticausal, 1);

    // The rounded weights of a wide bell do not quite sum to 1. A line that is long enough keeps throughout what it has
    // in its middle.
    const float whole = length > 2 * reach ? before[reach] + behind[reach] : 1;
    std::vector<float> gains(length);
    for (size_t i = 0; i < length; ++i)
        gains[i] = whole / (before[std::min(i, reach)] + behind[std::min(length - 1 - i, reach)]);
    return gains;
}
