#include "services/GxMontgomeryRepresentation.h"

#include <algorithm>
#include <vector>

namespace {

/// The longest exponents, in bits, for which windows of 1, 2, 3... bits need the fewest products.
constexpr uint32_t kLongestForWindow[] = {17, 24, 70, 197, 539, 1434};

/** Cuts an exponent, from its lowest bit upward, into windows that begin with a set bit. The powers of the base at
 *  which windows of one value begin are multiplied together in that value's bucket. */
struct SWindowSlider {
    SWindowSlider(const CGxHugeInteger& value, const CGxHugeInteger& identity)
        : exponent(value), bits(value.nGetBitCount()) {
        for (const uint32_t longest : kLongestForWindow) windowSize += bits > longest;
        buckets.assign(size_t{1} << (windowSize - 1), identity);
        FindWindow(0);
    }

    void FindWindow(uint32_t from) {
        for (windowBegin = from; !bIsFinished() && !exponent.bGetBit(windowBegin);) ++windowBegin;
    }
    bool bIsFinished() const { return windowBegin >= bits; }
    /// Bucket i is that of the value 2i + 1.
    CGxHugeInteger& GetBucket() { return buckets[exponent.nGetBits(windowBegin, windowSize) / 2]; }

    CGxHugeInteger exponent;
    uint32_t bits;
    uint32_t windowSize = 1;
    uint32_t windowBegin = 0;
    std::vector<CGxHugeInteger> buckets;
};

/// The product of all buckets, each to the power of its value. Running products from the top put bucket i into
/// `weighted` i times; squared, that lacks each bucket once more.
CGxHugeInteger CombineBuckets(CGxModularArithmetic& arithmetic, const std::vector<CGxHugeInteger>& buckets) {
    if (buckets.size() == 1) return buckets[0];
    CGxHugeInteger running = buckets.back(), weighted = running;
    for (size_t i = buckets.size() - 2; i >= 1; --i) {
        running = arithmetic.Multiply(running, buckets[i]);
        weighted = arithmetic.Multiply(weighted, running);
    }
    running = arithmetic.Multiply(running, buckets[0]);
    return arithmetic.Multiply(arithmetic.Square(weighted), running);
}

} // namespace

CGxHugeInteger CGxModularArithmetic::Exponentiate(const CGxHugeInteger& base, const CGxHugeInteger& exponent) {
    CGxHugeInteger power;
    SimultaneousExponentiate(&power, base, &exponent, 1);
    return power;
}

void CGxModularArithmetic::SimultaneousExponentiate(CGxHugeInteger* results, const CGxHugeInteger& base,
                                                    const CGxHugeInteger* exponents, uint32_t nCount) {
    if (!mModulus.bIsOdd()) return SimultaneousExponentiateGeneric(results, base, exponents, nCount);
    CGxMontgomeryRepresentation montgomery(mModulus);
    montgomery.SimultaneousExponentiateGeneric(results, montgomery.ConvertIn(base), exponents, nCount);
    for (uint32_t i = 0; i < nCount; ++i) results[i] = montgomery.ConvertOut(results[i]);
}

void CGxModularArithmetic::SimultaneousExponentiateGeneric(CGxHugeInteger* results, const CGxHugeInteger& base,
                                                           const CGxHugeInteger* exponents, uint32_t nCount) {
    CGxHugeInteger power = base; // to 2^position
    std::vector<SWindowSlider> sliders;
    for (uint32_t i = 0; i < nCount; ++i) sliders.emplace_back(exponents[i], GetMultiplicativeIdentity());

    const auto finished = [](const SWindowSlider& slider) { return slider.bIsFinished(); };
    for (uint32_t position = 0; !std::all_of(sliders.begin(), sliders.end(), finished); ++position) {
        if (position != 0) power = Square(power);
        for (SWindowSlider& slider : sliders) {
            if (slider.bIsFinished() || slider.windowBegin != position) continue;
            CGxHugeInteger& bucket = slider.GetBucket();
            bucket = Multiply(bucket, power);
            slider.FindWindow(position + slider.windowSize);
        }
    }
    for (uint32_t i = 0; i < nCount; ++i) results[i] = CombineBuckets(*this, sliders[i].buckets);
}
