// Contrast, soft knee and fade.

#include "shaders/ScriptVectors.h"
#include "shaders/lookups/LookupFunctions.h"
#include "shaders/lookups/ToneSteps.h"

#include <algorithm>

using Table = CGxShaderLookupTable;
using Tinctora::CGxMetaDataStorage;

// Bends the signal around 0.5 and stores, for each entry, what its light must be multiplied by.
// With 1 stop the factor is 2; in the linear mode of video x = 1 then gives the signal 1.5, whose
// light is about 2.65.
void Table::CContrastFunction::Bake(float* pBuffer, const CGxMetaDataStorage&, const CGxString&, Hash* pHash) const {
    // kLinearMode must stay first, because bIsLinearMode reads the variable at position 0.
    enum { kLinearMode, kStops, kNeeded };
    if (!bBeginBake(pHash, "CContrastFunction", kNeeded)) return;

    const double factor = std::exp2(fGet(kStops));
    for (uint32_t entry = 1; entry < kWidth; ++entry) {
        const double x = fGetInput(entry);
        const double signal = fGxContrastStep(x, factor, bIsLinearModeOfVideo());
        const double light = bIsLinearModeOfVideo() ? fGxUnclampedGamma24ToLinear(signal) : fToLinear(signal);
        Store(pBuffer, 0, entry, std::max(fGetGain(fToLinear(x), light), 0.0));
    }
    // Must follow the loop, since it reads the gain stored in entry 1.
    Store(pBuffer, 0, 0, fBoundedBelowBlack(fLoad(pBuffer, 0, 1)));
}

void Table::CContrastFunction::SetScriptVariables(const float* pBuffer, CGxScriptParser& parser) const {
    GxSetComponents(parser, "contrastMinMax", {fLoad(pBuffer, 0, 0), fLoad(pBuffer, 0, kLast)});
}

void Table::CSoftKneeFunction::Bake(float* pBuffer, const CGxMetaDataStorage&, const CGxString&, Hash* pHash) const {
    enum { kGain, kKnee, kNeeded, kEndSlope = kNeeded };
    if (!bBeginBake(pHash, "CSoftKneeFunction", kNeeded)) return;
    const bool hasEndSlope = nGetVariableCount() > kEndSlope;
    // bBeginBake feeds only the first two variables, so the optional third is fed here; otherwise
    // different end slopes would leave the same hash.
    if (hasEndSlope) FeedNumber(pHash, fGet(kEndSlope));

    const bool isCubic = hasEndSlope && fGet(kEndSlope) > kTolerance;
    // Entry 0 is left out because y / x would divide by 0 there.
    for (uint32_t entry = 1; entry < kWidth; ++entry) {
        const double x = fGetInput(entry);
        const double y = isCubic ? fGxSoftKneeGainHermite(x, fGet(kGain), fGet(kEndSlope), fGet(kKnee))
                                 : fGxSoftKneeGain(x, fGet(kGain), fGet(kKnee), true);
        Store(pBuffer, 0, entry, y / x);
    }
    Store(pBuffer, 0, 0, 0);
}

void Table::CFadeFunction::Bake(float* pBuffer, const CGxMetaDataStorage&, const CGxString&, Hash* pHash) const {
    enum { kLift, kLowering, kShadowKnee, kHighlightKnee, kNeeded };
    enum { kGainChannel, kOffsetChannel };
    if (!bBeginBake(pHash, "CFadeFunction", kNeeded)) return;

    // The identity, bent so that 1 becomes 1 - amount.
    const auto lower = [](double x, double amount, double knee) {
        // An amount of 1 would leave a range of 0 and make 1 / range infinite.
        constexpr double kLeastRange = 1e-6;
        const double range = std::max(1 - amount, kLeastRange);
        return range * fGxSoftKneeGain(x, 1 / range, knee, false);
    };
    for (uint32_t entry = 0; entry < kWidth; ++entry) {
        const double x = fGetInput(entry), light = fToLinear(x);
        const double lowered = lower(x, fGet(kLowering), fGet(kHighlightKnee));
        // The same bend seen from white: with a lift of 0.1, x = 0 gives 1 - 0.9 = 0.1.
        const double lifted = 1 - lower(1 - x, fGet(kLift), fGet(kShadowKnee));
        Store(pBuffer, kGainChannel, entry, fGetGain(light, fToLinear(lowered)));
        // Measured from the unchanged light, as the gain is, so neither curve contains the other's
        // effect.
        Store(pBuffer, kOffsetChannel, entry, fToLinear(lifted) - light);
    }
}
