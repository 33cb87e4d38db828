#include "Sorvane/GaussianWeights.h"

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
