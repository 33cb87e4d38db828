#include "shaders/ScriptVectors.h"
#include "shaders/lookups/GraphicsRange.h"
#include "shaders/lookups/LookupFunctions.h"
#include "shaders/lookups/ToneSteps.h"

#include <algorithm>
#include <optional>

namespace {

enum { kLinearMode, kLift, kGamma, kGain, kLiftKnee, kGainKnee, kScaleKnees, kNeeded };

/// How much of the gamma wheel acts on `value`: nearly all in the shadows, none from a little above the gained white.
double fGammaWeight(double value, double gain) {
    constexpr double kReach = 1.2, kBend = 0.19999999999999998;
    const double depth = std::max(0.0, 1 - value / (gain * kReach));
    return depth <= kBend ? 3 * depth : 0.6 + 0.4 * (1 - std::pow(1 - (depth - kBend) / 0.8, 6));
}

/// The three wheels of one channel. Each factor is 1 when its wheel is at rest.
struct SWheels {
    double fLift; ///< scales the distance from white
    double fExponent;
    double fGain;
    double fLiftKnee, fGainKnee;
    bool bScaleKnees;

    double fLifted(double x) const { return 1 - fGxSoftKneeGain(1 - x, fLift, fLiftKnee, bScaleKnees); }
    double fGained(double x) const { return fGxSoftKneeGain(x, fGain, fGainKnee, bScaleKnees); }

    double fWithKnees(double x) const { return fGxGammaStep(fGained(fLifted(x)), fExponent); }

    /// What the lift takes below black is black: a power of it has no value.
    double fWithoutKnees(double x) const {
        return (1 - fGxScreenPower(std::min(fLift * (1 - x), 1.0), fExponent)) * fGain;
    }

    /// For a signal that has graphics white at 1 and goes on up to `peak`. Lift and gamma fade out above white.
    double fUpToPeak(double x, double peak) const {
        // Below black a power has no value. What lies there keeps its distance from what the lift makes of black.
        constexpr double kBlack = 1e-9;
        if (x < kBlack) return fLift < 1 ? fUpToPeak(kBlack, peak) + x : x;
        const bool hasHeadroom = peak > 1;
        const double liftWeight = hasHeadroom ? fGxScreenPower(std::max(0.0, 1 - x), 8) : 1;
        const double value = fGained((fLifted(x) * liftWeight + (1 - liftWeight) * x) / peak) * peak;
        if (!hasHeadroom) return fGxGammaStep(value, fExponent);

        const bool followsTangent = fGain > 1 && value > 0.5;
        const double curved = followsTangent
                                  ? std::pow(0.5, fExponent) + fExponent * std::pow(0.5, fExponent - 1) * (value - 0.5)
                                  : fGxGammaStep(value, fExponent);
        const double weight = fGammaWeight(value, fGain);
        return (1 - weight) * value + weight * curved;
    }
};

} // namespace

void CGxShaderLookupTable::CWheelsFunction::Bake(float* pBuffer, const Tinctora::CGxMetaDataStorage&, const CGxString&,
                                                 Hash* pHash) const {
    if (!bBeginBake(pHash, "CWheelsFunction", kNeeded)) return;

    std::optional<CGxGraphicsRange> range;
    if (bIsSceneReferred()) range.emplace(mParams, mSettings);
    const auto light = [&](const SWheels& wheels, double x) {
        if (bIsLinearModeOfVideo()) return fGxUnclampedGamma24ToLinear(wheels.fWithoutKnees(x));
        if (!range) return fToLinear(wheels.fWithKnees(x));
        return fToLinear(range->fToWorking(wheels.fUpToPeak(range->fFromWorking(x), range->fGetPeak())));
    };

    for (int channel = 0; channel < 3; ++channel) {
        const SWheels wheels{.fLift = 1 - fGet(kLift, channel),
                             .fExponent = 1 - fGet(kGamma, channel),
                             .fGain = 1 + fGet(kGain, channel),
                             .fLiftKnee = fGet(kLiftKnee),
                             .fGainKnee = fGet(kGainKnee),
                             .bScaleKnees = std::abs(fGet(kScaleKnees)) > kTolerance};
        for (uint32_t entry = 0; entry < kWidth; ++entry)
            Store(pBuffer, channel, entry, light(wheels, fGetInput(entry)));
    }
}

void CGxShaderLookupTable::CWheelsFunction::SetScriptVariables(const float* pBuffer, CGxScriptParser& parser) const {
    for (int channel = 0; channel < 3; ++channel) {
        const auto at = [&](uint32_t entry) { return fLoad(pBuffer, channel, entry); };
        const auto slope = [&](uint32_t entry) {
            return (at(entry + 1) - at(entry)) /
                   (fGxGamma24ToLinear(fGetInput(entry + 1)) - fGxGamma24ToLinear(fGetInput(entry)));
        };
        const auto set = [&](const char* name, double value) {
            parser.SetVariable(sGxComponentName(name, channel), value);
        };

        const bool linear = bIsLinearModeOfVideo();
        // Lift and gamma make the curve all but vertical at black. What lies below goes on as the gain alone has it.
        const double gain = nGetVariableCount() > kGain ? fGxUnclampedGamma24ToLinear(1 + fGet(kGain, channel)) : 1;
        set("WheelsMinGain", linear ? std::min(slope(0), gain) : 1);
        set("WheelsMinOffset", at(0) - (linear ? 0 : parser.fGetVariable("zeroInLinearSpace.x", 0)));
        set("WheelsMaxGain", linear ? slope(kLast - 1) : 1);
        set("WheelsMaxOffset", at(kLast) - (linear ? slope(kLast - 1) : parser.fGetVariable("oneInLinearSpace.x", 0)));
    }
}
