// The basic correction in its three versions: an exposure stage in linear light, and a tone stage on the signal.

#include "shaders/ScriptVectors.h"
#include "shaders/lookups/GraphicsRange.h"
#include "shaders/lookups/LookupFunctions.h"
#include "shaders/lookups/ToneSteps.h"

#include <optional>

using Table = CGxShaderLookupTable;
using Tinctora::CGxMetaDataStorage;

namespace {

// The tolerance lets a strength that went through arithmetic still count as neutral.
bool bDiffers(double value, double neutral) { return std::abs(value - neutral) > 1e-9; }

double fRollOffGain(double x, double gain) { return fGxSoftKneeGain(x, gain, 0, false); }

// Blends towards the screened signal. The factor s in the weight keeps black in place, and the
// roll-off of 1 - s shapes the change towards white.
double fHighlights(double s, double strength, double width) {
    return s + (fGxScreenPower(s, strength) - s) * s * fRollOffGain(1 - s, width);
}

// The signal itself is the weight. If the gain alone took 0.5 to 0.7, the result is 0.5 + 0.2 *
// 0.5 = 0.6.
double fWhites(double s, double gain, double knee) { return s + (fGxSoftKneeGain(s, gain, knee, true) - s) * s; }

// The dark end is the bright end of the negative.
double fShadows(double s, double strength, double width) { return 1 - fHighlights(1 - s, strength, width); }
double fBlacks(double s, double gain, double knee) { return 1 - fWhites(1 - s, gain, knee); }

// One tone control, applied to the signal. A strength of 1 is neutral, and such a step returns its
// input untouched instead of running the function.
struct SToneStep {
    double (*pfnApply)(double signal, double strength, double shape);
    double fStrength;
    double fShape;
    double fGainShare = 1; ///< how much of the change is carried by a gain, and not by an offset

    bool bIsActive() const { return bDiffers(fStrength, 1); }
    double operator()(double signal) const { return bIsActive() ? pfnApply(signal, fStrength, fShape) : signal; }
};

// The strength comes in stops: 0 switches the step off, and 1 makes a factor of 2.
struct SContrast {
    SContrast(double stops, bool linearMode)
        : bActive(bDiffers(stops, 0)), bLinearMode(linearMode), fFactor(std::exp2(stops)) {}

    double operator()(double signal) const { return bActive ? fGxContrastStep(signal, fFactor, bLinearMode) : signal; }

    bool bActive, bLinearMode;
    double fFactor;
};

// The power is applied before the gain. In linear mode the gain is a plain multiplication,
// otherwise it rolls off.
struct SExposure {
    double fGain, fPower;
    bool bLinearMode;

    bool bIsActive() const { return bDiffers(fGain, 1) || bDiffers(fPower, 1); }
    double operator()(double light) const {
        if (!bIsActive()) return light;
        const double curved = std::pow(light, fPower);
        return bLinearMode ? curved * fGain : fRollOffGain(curved, fGain);
    }
};

/// A chain of changes of light, as the one gain and offset that have the same result.
struct SGainAndOffset {
    double fLight;
    double fGain = 1, fOffset = 0;

    // Keeps the rule that the starting light times fGain plus fOffset equals fLight. From 0.2 to
    // 0.5 with a share of 0.5, the offset is 0.3 * 0.5 = 0.15 and the gain (0.5 - 0.15) / 0.2 =
    // 1.75, and 0.2 * 1.75 + 0.15 is 0.5 again. From black the whole change is an offset.
    void MoveTo(double light, double gainShare) {
        // No gain gets away from black.
        const double offset = fLight != 0 ? (light - fLight) * (1 - gainShare) : light;
        const double gain = fLight != 0 ? (light - offset) / fLight : 1;
        // The earlier offset goes through the new gain too, so it is scaled before the new one is
        // added.
        fOffset = gain * fOffset + offset;
        fGain *= gain;
        fLight = light;
    }
};

// Runs the signal through contrast and the four steps, and records the light after each active
// one. That way each step can split its own change between gain and offset.
SGainAndOffset oSplitToneStage(double x, const SContrast& contrast, const SToneStep (&steps)[4]) {
    SGainAndOffset stage{fGxGamma24ToLinear(x)};
    double signal = contrast(x);
    // Contrast may push the signal above 1, so the conversion must not clamp. Its change is
    // carried by gain alone.
    if (contrast.bActive) stage.MoveTo(fGxUnclampedGamma24ToLinear(signal), 1);
    // The tone steps are left out for a signal above 1; the contrast recorded so far is the
    // result.
    if (signal > 1) return stage;

    for (const SToneStep& step : steps) {
        if (!step.bIsActive()) continue;
        signal = step(signal);
        stage.MoveTo(fGxGamma24ToLinear(signal), step.fGainShare);
    }
    return stage;
}

/// What lies above graphics white stays.
double fApplyBelowWhite(const SToneStep& step, double signal, const CGxGraphicsRange& range) {
    if (!step.bIsActive()) return signal;
    // The step sees the signal relative to graphics white. A value outside 0 to 1 skips the step
    // and is just converted back.
    const double relative = range.fFromWorking(signal);
    return range.fToWorking(relative >= 0 && relative <= 1 ? step(relative) : relative);
}

// Channel numbers shared by the bakers and the functions that read their buffers back, so both
// must change together.
enum { kExposureGainChannel, kExposureOffsetChannel, kToneGainChannel, kToneOffsetChannel };
enum { kExposureChannel, kToneChannel };

} // namespace

// Stores two stages, each as a gain and an offset for the light. The enumerators are positions in
// the function's list of variables, so their order must match the template's, and kNeeded at the
// end comes out as the required count, 17.
void Table::CExposureFunction::Bake(float* pBuffer, const CGxMetaDataStorage&, const CGxString&, Hash* pHash) const {
    // clang-format off
    enum { kLinearMode, kGain, kPower, kShare, kContrast,
           kShadows, kHighlights, kShadowWidth, kHighlightWidth, kShadowShare, kHighlightShare,
           kBlacks, kWhites, kBlackKnee, kWhiteKnee, kBlackShare, kWhiteShare, kNeeded };
    // clang-format on
    if (!bBeginBake(pHash, "CExposureFunction", kNeeded)) return;

    const SExposure exposure{fGet(kGain), fGet(kPower), bIsLinearMode()};
    // A neutral exposure ignores the share, which makes its gain 1 and its offset 0.
    const double share = exposure.bIsActive() ? fGet(kShare) : 1;
    const SContrast contrast(fGet(kContrast), bIsLinearMode());
    // The array's order is the order of application.
    const SToneStep steps[] = {
        {fHighlights, fGet(kHighlights), fGet(kHighlightWidth), fGet(kHighlightShare)},
        {fShadows, fGet(kShadows), fGet(kShadowWidth), fGet(kShadowShare)},
        {fWhites, fGet(kWhites), fGet(kWhiteKnee), fGet(kWhiteShare)},
        {fBlacks, fGet(kBlacks), fGet(kBlackKnee), fGet(kBlackShare)},
    };
    // Starts at 1 because black has no light to divide by. Entry 0 is filled in after the loop.
    for (uint32_t entry = 1; entry < kWidth; ++entry) {
        const double x = fGetInput(entry), light = fGxGamma24ToLinear(x), exposed = exposure(light);
        // The share splits the result so that gain and offset together restore it. With a light of
        // 0.2, an exposed light of 0.4 and a share of 0.75, the gain is 1.5 and the offset 0.1,
        // and 0.2 * 1.5 + 0.1 is 0.4.
        Store(pBuffer, kExposureGainChannel, entry, exposed / light * share);
        Store(pBuffer, kExposureOffsetChannel, entry, (1 - share) * exposed);

        const SGainAndOffset tone = oSplitToneStage(x, contrast, steps);
        Store(pBuffer, kToneGainChannel, entry, tone.fGain);
        // Traces of rounding become a true 0.
        Store(pBuffer, kToneOffsetChannel, entry, std::abs(tone.fOffset) < 1e-6 ? 0 : tone.fOffset);
    }
    // Black borrows the gain of its neighbor and gets no offset. This must follow the loop, which
    // writes entry 1.
    for (const int gain : {kExposureGainChannel, kToneGainChannel}) Store(pBuffer, gain, 0, fLoad(pBuffer, gain, 1));
    for (const int offset : {kExposureOffsetChannel, kToneOffsetChannel}) Store(pBuffer, offset, 0, 0);
}

// Describes both ends of the table to the script: x and y are the gain and offset of the exposure,
// z and w those of the tone. Linear mode hands over the gains and offsets themselves; otherwise
// the gains are 1.
void Table::CExposureFunction::SetScriptVariables(const float* pBuffer, CGxScriptParser& parser) const {
    const auto first = [&](int channel) { return fLoad(pBuffer, channel, 0); };
    const auto last = [&](int channel) { return fLoad(pBuffer, channel, kLast); };
    if (bIsLinearMode()) {
        GxSetComponents(parser, "ExposureMin",
                        {1, 0, fBoundedBelowBlack(first(kToneGainChannel)), first(kToneOffsetChannel)});
        GxSetComponents(parser, "ExposureMax", {1, 0, last(kToneGainChannel), last(kToneOffsetChannel)});
        return;
    }
    // How far the last entry moves a light of 1. A gain of 1.2 and an offset of 0.1 make 1.3, so
    // the step is 0.3.
    const float exposureStep = last(kExposureOffsetChannel) + last(kExposureGainChannel) - 1;
    const float toneStep = last(kToneOffsetChannel) + last(kToneGainChannel) - 1;
    GxSetComponents(parser, "ExposureMin", {1, 0, 1, 0});
    GxSetComponents(parser, "ExposureMax", {1, exposureStep, 1, toneStep});
}

// Stores the resulting light itself, one channel for each stage. With no gain to divide out, the
// tone steps need no shares.
void Table::CExposure2Function::Bake(float* pBuffer, const CGxMetaDataStorage&, const CGxString&, Hash* pHash) const {
    // clang-format off
    enum { kLinearMode, kGain, kPower, kContrast, kShadows, kHighlights, kShadowWidth, kHighlightWidth,
           kBlacks, kWhites, kBlackKnee, kWhiteKnee, kNeeded };
    // clang-format on
    if (!bBeginBake(pHash, "CExposure2Function", kNeeded)) return;

    const SExposure exposure{fGet(kGain), fGet(kPower), bIsLinearMode()};
    const SContrast contrast(fGet(kContrast), bIsLinearMode());
    const SToneStep highlights{fHighlights, fGet(kHighlights), fGet(kHighlightWidth)};
    const SToneStep shadows{fShadows, fGet(kShadows), fGet(kShadowWidth)};
    const SToneStep whites{fWhites, fGet(kWhites), fGet(kWhiteKnee)};
    const SToneStep blacks{fBlacks, fGet(kBlacks), fGet(kBlackKnee)};
    for (uint32_t entry = 1; entry < kWidth; ++entry) {
        const double x = fGetInput(entry);
        double signal = contrast(x);
        // Applied from the inside out: highlights, shadows, whites, blacks. A signal that contrast
        // has lifted above 1 skips them all.
        if (signal <= 1) signal = blacks(whites(shadows(highlights(signal))));
        Store(pBuffer, kExposureChannel, entry, exposure(fGxGamma24ToLinear(x)));
        Store(pBuffer, kToneChannel, entry, fGxGamma24ToLinear(signal));
    }
    for (const int channel : {kExposureChannel, kToneChannel}) Store(pBuffer, channel, 0, 0);
}

void Table::CExposure2Function::SetScriptVariables(const float* pBuffer, CGxScriptParser& parser) const {
    // Linear mode reports a neutral 1 instead of the table's last exposure.
    parser.SetVariable("ExposureMax.x", bIsLinearMode() ? 1 : fLoad(pBuffer, kExposureChannel, kLast));
}

// Has a knee where the second version has a power, and no steps for whites or blacks.
void Table::CExposure3Function::Bake(float* pBuffer, const CGxMetaDataStorage&, const CGxString&, Hash* pHash) const {
    enum { kLinearMode, kGain, kKnee, kContrast, kShadows, kHighlights, kShadowWidth, kHighlightWidth, kNeeded };
    if (!bBeginBake(pHash, "CExposure3Function", kNeeded)) return;

    const SContrast contrast(fGet(kContrast), bIsLinearMode());
    const SToneStep highlights{fHighlights, fGet(kHighlights), fGet(kHighlightWidth)};
    const SToneStep shadows{fShadows, fGet(kShadows), fGet(kShadowWidth)};
    std::optional<CGxGraphicsRange> range;
    // The range exists just for scene-referred work, and its presence selects the path for the
    // shadows below.
    if (bIsSceneReferred()) range.emplace(mParams, mSettings);

    for (uint32_t entry = 1; entry < kWidth; ++entry) {
        const double x = fGetInput(entry);
        double signal = contrast(x);
        if (signal <= 1) {
            signal = highlights(signal);
            // The shadows alone are held below graphics white; the highlights work on the plain
            // signal.
            signal = range ? fApplyBelowWhite(shadows, signal, *range) : shadows(signal);
        }
        Store(pBuffer, kExposureChannel, entry,
              fGxSoftKneeGain(fGxGamma24ToLinear(x), fGet(kGain), fGet(kKnee), false));
        // The tone goes through the working space's own conversion, while the exposure above keeps
        // the 2.4 gamma.
        Store(pBuffer, kToneChannel, entry, fToLinear(signal));
    }
    // Black is taken from the conversion and not set to 0, since a signal of 0 need not mean a
    // light of 0.
    for (const int channel : {kExposureChannel, kToneChannel}) Store(pBuffer, channel, 0, fToLinear(0));
}

void Table::CExposure3Function::SetScriptVariables(const float* pBuffer, CGxScriptParser& parser) const {
    parser.SetVariable("ExposureMax.x", bIsLinearMode() ? 1 : fLoad(pBuffer, kExposureChannel, kLast));
}
