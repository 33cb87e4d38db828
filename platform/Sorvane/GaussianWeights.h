#pragma once

/** A Gaussian blur as the sum of two recursions, one from each end of a line. */
struct SvGaussianWeights {
    float causal[2] = {};     ///< of the sample and the one before
    float anticausal[2] = {}; ///< of the next two samples
    float feedback[2] = {};   ///< of the last two results of either recursion; to be subtracted
};

/// For a sigma above 0.
SvGaussianWeights SV_GetGaussianWeights(double sigma);
