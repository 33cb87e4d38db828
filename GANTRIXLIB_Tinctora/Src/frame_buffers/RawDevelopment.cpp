/*
 * Decides how a mosaic of raw samples is developed: which kernels to run and which gains to apply.
 * Both decisions start from one pattern table, so the kernel names and the order of the gains stay
 * in step. No kernel runs here; the callers get names and script variables.
 */
#include "frame_buffers/RawDevelopment.h"

#include "services/GxGlobalSettings.h"
#include "services/GxPropertyList.h"
#include "services/GxResampleSpecification.h"
#include "services/GxValue.h"

#include <cmath>

namespace {

struct SPattern {
    const char* pcKernel;
    const char* apcBestKernels[2];
    /// The gains of a cell's sites, in reading order.
    const char* apcGains[4];
};

/// From code 1 on.
constexpr SPattern kPatterns[] = {
    {"DeBayerGBRG", {"HQDeBayerGC", "HQDeBayerBR"}, {"Green1", "Blue", "Red", "Green2"}},
    {"DeBayerBGGR", {"HQDeBayerCG", "HQDeBayerBR"}, {"Blue", "Green1", "Green2", "Red"}},
    {"DeBayerRGGB", {"HQDeBayerCG", "HQDeBayerRB"}, {"Red", "Green1", "Green2", "Blue"}},
    {"DeBayerGRBG", {"HQDeBayerGC", "HQDeBayerRB"}, {"Green1", "Red", "Blue", "Green2"}},
};

const SPattern* FindPattern(uint32_t nCode) {
    // Code 0 wraps to the largest uint32_t, so this one comparison rejects it along with the codes
    // above 4.
    return nCode - 1 < std::size(kPatterns) ? &kPatterns[nCode - 1] : nullptr;
}

bool IsDeBayeringOn() {
    constexpr int32_t kOff = 0, kDefault = 3;
    const CGxStorage* poSettings = Tinctora::CGxGlobalSettings::poGetInstance()->poGetUserSettings();
    return poSettings->nGetInt("Application.OpenGLBlitter.DeBayerAlgorithm", kDefault) != kOff;
}

} // namespace

SGxDeBayerMethod GxChooseDeBayerMethod(uint32_t nPattern, uint32_t nWidth, uint32_t nHeight,
                                       const CGxResampleSpecification* pTarget) {
    constexpr double kLowBeyond = 2.5, kStandardBeyond = 1.5, kArtifactsVanishBeyond = 1.1;
    uint32_t nSeenWidth = nWidth, nSeenHeight = nHeight;
    if (pTarget) pTarget->Resolve(nWidth, nHeight, nSeenWidth, nSeenHeight);
    // Both sides must shrink by more than the factor. A mosaic of 4000 x 3000 seen at 2000 x 1500
    // passes for 1.5 (3000 < 4000, 2250 < 3000) but not for 2.5 (5000), which gives "SQ".
    const auto shrinksBeyond = [=](double d) { return nSeenWidth * d < nWidth && nSeenHeight * d < nHeight; };

    const bool bBest = !shrinksBeyond(kStandardBeyond);
    SGxDeBayerMethod method = {bBest                       ? "HQ"
                               : shrinksBeyond(kLowBeyond) ? "LQ"
                                                           : "SQ",
                               !shrinksBeyond(kArtifactsVanishBeyond),
                               {}};
    const SPattern* pPattern = FindPattern(nPattern);
    // The quality and the artifact flag keep the values found from the size, even when this branch
    // replaces the kernels.
    if (!pPattern || !IsDeBayeringOn())
        method.kernels = {"DeBayerNONE"};
    else if (bBest)
        method.kernels = {pPattern->apcBestKernels[0], pPattern->apcBestKernels[1]};
    else
        method.kernels = {CGxString(method.pcQuality) + pPattern->pcKernel};
    return method;
}

std::optional<CGxScriptParser> GxGetWhiteBalance(uint32_t nPattern, const CGxPropertyList* poMetadata) {
    constexpr const char* kVariables[] = {"gain4.x", "gain4.y", "gain4.z", "gain4.w"};
    constexpr double kNeutralWithin = 1e-9;
    const SPattern* pPattern = FindPattern(nPattern);
    if (!pPattern || !poMetadata) return std::nullopt;

    const CGxValue* poUseClip = poMetadata->poFind("Internal.UseClipBayerWB");
    const CGxString sPrefix =
        poUseClip && poUseClip->bGetBool(false) ? "Internal.Clip.BayerWB." : "Internal.Format.BayerWB.";
    CGxScriptParser gains;
    bool bNeutral = true;
    for (size_t i = 0; i < std::size(kVariables); ++i) {
        const CGxValue* poGain = poMetadata->poFind(sPrefix + pPattern->apcGains[i]);
        // A gain that the metadata lacks counts as 1, so it does not stop the balance from being
        // neutral.
        const double dGain = poGain ? poGain->dGetDouble(1) : 1;
        gains.bDeclareVariable(kVariables[i], nullptr, dGain);
        // One gain off by more than the tolerance is enough; the variables then go out for all
        // four sites.
        if (std::fabs(dGain - 1) > kNeutralWithin) bNeutral = false;
    }
    return bNeutral ? std::nullopt : std::optional(gains);
}
