/*
 * Blurs a plane of floats with a recursive Gaussian, along rows and then along columns, as the
 * flags ask. The columns take the result of the rows as their source, so the destination also
 * carries the picture between the passes. Strides are in bytes. Both passes share one set of
 * weights and one work block, but have their own gains, which depend on the length of a line.
 */
#include "cpu_transform/GxGaussianBlur.h"

#include "Sorvane/Sorvane.h"
#include "cpu_transform/BlurKernels.h"

#include <algorithm>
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
    // Declared last because its initialiser fills mHandle and mTicket; if it came first, their own
    // initialisers would wipe what the host had written.
    float* mFloats;
};

/// In the black parts of a key the recursions die away through the subnormal numbers, which are many times slower.
class FlushToZero {
public:
    FlushToZero() { _MM_SET_FLUSH_ZERO_MODE(_MM_FLUSH_ZERO_ON); }
    FlushToZero(const FlushToZero&) = delete;
    ~FlushToZero() { _MM_SET_FLUSH_ZERO_MODE(mBefore); }

private:
    // Read before the constructor's body changes the mode.
    const unsigned mBefore = _MM_GET_FLUSH_ZERO_MODE();
};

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
    // Written this way to catch NaN as well as zero and negative values.
    if (!(sigma > 0)) return CopyPlane(pass);

    pass.oWeights = SV_GetGaussianWeights(sigma);
    // Sized for the longer side, so it serves both passes: 1920 by 1080 takes (2 * 1920 + 3) * 32
    // = 122976 floats.
    const WorkBlock work(nGxBlurWorkFloats(std::max(width, height)));
    pass.pWork = work.Get();

    const auto gainsOf = [&](size_t length) { return SV_GetGaussianGains(pass.oWeights, sigma, length); };
    std::vector<float> gains;
    const FlushToZero flushing;
    if (flags & kGxBlurRows) {
        gains = gainsOf(width);
        pass.pGains = gains.data();
        GxBlurRows(&pass);
        pass.pSource = destination;
        pass.nSourceStride = destinationStride;
    }
    if (flags & kGxBlurColumns) {
        gains = gainsOf(height);
        // The assignment may have moved the gains, so the pointer is taken again.
        pass.pGains = gains.data();
        GxBlurColumns(&pass);
    }
}

} // namespace Tinctora
