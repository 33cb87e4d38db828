#pragma once

#include <cstddef>
#include <vector>

/** A Gaussian blur as the sum of two recursions, one from each end of a line. */
struct SvGaussianWeights {
    float causal[2] = {};     ///< of the sample and the one before
    float anticausal[2] = {}; ///< of the next two samples
    float feedback[2] = {};   ///< of the last two results of either recursion; to be subtracted
};

/// For a sigma above 0.
SvGaussianWeights SV_GetGaussianWeights(double sigma);

/** What to multiply the blurred samples of a line by, so that it is weighed by its own samples alone. To the recursions
 *  all beyond its ends is 0: they darken toward them. Where the blur does not reach an end, the gain is exactly 1. */
std::vector<float> SV_GetGaussianGains(const SvGaussianWeights& weights, double sigma, size_t length);
