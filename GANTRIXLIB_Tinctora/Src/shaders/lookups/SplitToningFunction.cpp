/*
 * Tints shadows and highlights separately and blends the two results by the signal. For each entry
 * oTint applies a set of three gains to the same grey light, once per tint, and the balance curve
 * then decides how much of the highlights' result replaces the shadows'.
 */
#include "shaders/GxGradingCurves.h"
#include "shaders/lookups/LookupFunctions.h"

#include <algorithm>
#include <cmath>

namespace {

using Triple = std::array<double, 3>;

double fLeast(const Triple& values) { return std::min({values[0], values[1], values[2]}); }
double fSpread(const Triple& values) { return std::max({values[0], values[1], values[2]}) - fLeast(values); }

/// The knee would turn the tint's hue, so the channels are spread again in the proportions of their gains.
Triple oTint(double light, const Triple& gains, double knee) {
    Triple tinted;
    for (int c = 0; c < 3; ++c) tinted[c] = fGxSoftKneeGain(light, gains[c], knee, true);
    // Equal gains have no hue to keep, and the division by their spread below would fail.
    if (fSpread(gains) <= 1e-6) return tinted;

    Triple spread;
    // Gains of 1, 1.1 and 1.2 put the middle channel halfway between the least and the greatest
    // tinted value.
    for (int c = 0; c < 3; ++c)
        spread[c] = fLeast(tinted) + (gains[c] - fLeast(gains)) / fSpread(gains) * fSpread(tinted);
    return spread;
}

} // namespace

void CGxShaderLookupTable::CSplitToningFunction::Bake(float* pBuffer, const Tinctora::CGxMetaDataStorage&,
                                                      const CGxString&, Hash* pHash) const {
    enum {
        kBalance,
        kShadowTint,
        kHighlightTint,
        kShadowKnee,
        kHighlightKnee,
        kShadowAmount,
        kHighlightAmount,
        kNeeded
    };
    if (!bBeginBake(pHash, "CSplitToningFunction", kNeeded)) return;

    Triple shadowGains, highlightGains;
    for (int c = 0; c < 3; ++c) {
        // An amount of 0 gives the gain 1; a tint of 1.2 at amount 0.5 gives 1.1.
        shadowGains[c] = (fGet(kShadowTint, c) - 1) * fGet(kShadowAmount) + 1;
        highlightGains[c] = (fGet(kHighlightTint, c) - 1) * fGet(kHighlightAmount) + 1;
    }
    for (uint32_t entry = 0; entry < kWidth; ++entry) {
        const double x = fGetInput(entry), light = fGxGamma24ToLinear(x);
        const Triple shadows = oTint(light, shadowGains, fGet(kShadowKnee));
        const Triple highlights = oTint(light, highlightGains, fGet(kHighlightKnee));
        // A larger exponent favours the shadows: x = 0.5 gives 0.5 at balance 1, but 0.25 at 2.
        const double balance = fGxClampToUnit(std::pow(x, fGet(kBalance)));
        for (int c = 0; c < 3; ++c) Store(pBuffer, c, entry, shadows[c] + (highlights[c] - shadows[c]) * balance);
    }
}
