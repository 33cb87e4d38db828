#include "cpu_transform/GxGaussianBlur.h"

#include "Sorvane/Sorvane.h"
#include "cpu_transform/BlurKernels.h"

#include <algorithm>
#include <cmath>
#include <vector>
#include <xmmintrin.h>

namespace Tinctora {
namespace {

/// Floats from the host's transient memory, or from the heap when it has none.
class WorkBlock {
public:
    explicit WorkBlock(size_t floats)
        : mFloats(static_cast<float*>(SV_AllocateTransientMemoryBlock(floats * sizeof(float), &mHandle, &mTicket))) {
        if (mFloats) return;
        mOwn.resize(floats);
        mFloats = mOwn.data();
    }
    WorkBlock(const WorkBlock&) = delete;
    ~WorkBlock() {
        if (mHandle.block) SV_FreeTransientMemoryBlock(mHandle.block, mTicket);
    }

    float* Get() const { return mFloats; }

private:
    SvTransientBlock mHandle = {};
    uint64_t mTicket = 0;
    std::vector<float> mOwn;
    float* mFloats;
};

/// In the black parts of a key the recursions die away through the subnormal numbers, which are many times slower.
class FlushToZero {
public:
    FlushToZero() { _MM_SET_FLUSH_ZERO_MODE(_MM_FLUSH_ZERO_ON); }
    FlushToZero(const FlushToZero&) = delete;
    ~FlushToZero() { _MM_SET_FLUSH_ZERO_MODE(mBefore); }

private:
    const unsigned mBefore = _MM_GET_FLUSH_ZERO_MODE();
};

/// Deriche's fit of the Gaussian: (a cos(w x / sigma) + b sin(w x / sigma)) exp(-d x / sigma), scaled to a sum of 1.
void SetWeights(SGxBlurPass& pass, double sigma) {
    constexpr float kCosineWeight = 0.9629f, kSineWeight = 1.942f, kFrequency = 0.8448f, kDecay = 1.26f;
    const double cosine = std::cos(kFrequency / sigma), sine = std::sin(kFrequency / sigma);
    const double decay = std::exp(-kDecay / sigma), decayTwice = std::exp(-2 * kDecay / sigma);

    const auto denominator = float(1 - 2 * cosine * decay + decayTwice);
    const double cosineSum = kCosineWeight * (1 - cosine * decay) / denominator;
    const double sineSum = kSineWeight * (sine * decay) / denominator;
    const float gain = 1 / float(2 * (cosineSum + sineSum) - kCosineWeight);

    pass.aCausal[0] = gain * kCosineWeight;
    pass.aCausal[1] = float((sine * (gain * kSineWeight) - cosine * pass.aCausal[0]) * decay);
    pass.aFeedback[0] = float(-2 * decay * cosine);
    pass.aFeedback[1] = float(decayTwice);
    pass.aAnticausal[0] = pass.aCausal[1] - pass.aFeedback[0] * pass.aCausal[0];
    pass.aAnticausal[1] = -pass.aFeedback[1] * pass.aCausal[0];
}

void CopyPlane(const SGxBlurPass& pass) {
    const auto* const from = static_cast<const char*>(pass.pSource);
    auto* const to = static_cast<char*>(pass.pDestination);
    const ptrdiff_t rowBytes = pass.nWidth * sizeof(float);
    if (from == to && pass.nSourceStride == pass.nDestinationStride) return;
    if (pass.nSourceStride == rowBytes && pass.nDestinationStride == rowBytes)
        return SV_CopyMemory(to, from, rowBytes * pass.nHeight);
    for (ptrdiff_t row = 0; row < ptrdiff_t(pass.nHeight); ++row)
        SV_CopyMemory(to + row * pass.nDestinationStride, from + row * pass.nSourceStride, rowBytes);
}

} // namespace

void GxRecursiveGaussianBlur(const float* source, int sourceStride, float* destination, int destinationStride,
                             int width, int height, double sigma, unsigned flags) {
    if (width <= 0 || height <= 0) return;
    SGxBlurPass pass = {source, sourceStride, destination, destinationStride, size_t(width), size_t(height)};
    if (!(sigma > 0)) return CopyPlane(pass);

    SetWeights(pass, sigma);
    const WorkBlock work(nGxBlurWorkFloats(std::max(width, height)));
    pass.pWork = work.Get();

    const FlushToZero flushing;
    if (flags & kGxBlurRows) {
        GxBlurRows(&pass);
        pass.pSource = destination;
        pass.nSourceStride = destinationStride;
    }
    if (flags & kGxBlurColumns) GxBlurColumns(&pass);
}

} // namespace Tinctora
