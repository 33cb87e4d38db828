/*
 * Works out from a script parser's variables which optional steps a grading kernel needs, so that
 * neutral settings cost no step. A missing variable is mostly read as its neutral value and so
 * counts as unchanged. The functions return flags whose positions carry the meaning, and
 * `nGetBits` packs them into one number. A secondary layer gets a fuller plan, with blur,
 * sharpening and the display of its key.
 */
#include "shaders/GxLayerOptions.h"

#include "foundation/GxSaturate.h"
#include "grading/GxMetaDataStorage.h"
#include "services/GxScriptParser.h"

#include <algorithm>
#include <cmath>
#include <string>

namespace Tinctora {
namespace {

constexpr double kTolerance = 1e-9;

// A difference that is not a number compares false here and so counts as no difference.
bool bDiffer(double a, double b) { return std::abs(a - b) > kTolerance; }

double fGetComponent(const CGxScriptParser& parser, std::string_view name, int component, double fallback) {
    // Component 1 of `gainLow` is read as `gainLow.y`; the component must be 0 to 3.
    return parser.fGetVariable(std::string(name) + '.' + "xyzw"[component], fallback);
}

bool bVectorDiffers(const CGxScriptParser& parser, std::string_view name, std::initializer_list<double> neutral) {
    int component = 0;
    for (const double value : neutral)
        if (bDiffer(fGetComponent(parser, name, component++, value), value)) return true;
    return false;
}

// With `bIsBelow` this splits a setting into two exclusive flags. A saturation of exactly 1 sets
// neither, as does one within the tolerance.
bool bIsAbove(const CGxScriptParser& parser, std::string_view name, double neutral) {
    return parser.fGetVariable(name, neutral) > neutral + kTolerance;
}

bool bIsBelow(const CGxScriptParser& parser, std::string_view name, double neutral) {
    return parser.fGetVariable(name, neutral) < neutral - kTolerance;
}

bool bIsHDR(const CGxScriptParser& parser) { return bGxValueDiffers(parser, "HDR", 0); }

bool bIsToneCurveActive(const CGxMetaDataStorage& values, const char* name) {
    const CGxValue* const curve = values.poGetValue(name);
    // The curve is off if its value is absent, empty, or ends in just the points 0@0 and 1@1 after
    // a colon. A further point between those two breaks the match and turns the curve on.
    return curve && !curve->sGetString().bIsEmpty() && !curve->sGetString().bEndsWith(":0@0;1@1", false);
}

} // namespace

bool bGxValueDiffers(const CGxScriptParser& parser, std::string_view name, double neutral) {
    return bDiffer(parser.fGetVariable(name, neutral), neutral);
}

bool bGxVectorDiffers3(const CGxScriptParser& parser, std::string_view name, double neutral) {
    return bVectorDiffers(parser, name, {neutral, neutral, neutral});
}

bool bGxVectorDiffersFrom3(const CGxScriptParser& parser, std::string_view name, double x, double y, double z) {
    return bVectorDiffers(parser, name, {x, y, z});
}

bool bGxVectorDiffersFrom4(const CGxScriptParser& parser, std::string_view name, double x, double y, double z,
                           double w) {
    return bVectorDiffers(parser, name, {x, y, z, w});
}

bool bGxVectorIsTinted(const CGxScriptParser& parser, std::string_view name) {
    const double y = fGetComponent(parser, name, 1, 0);
    // Comparing x with y and y with z covers all three. Equal components are no tint whatever
    // their size: 1.2, 1.2, 1.2 gives false, while 1.2, 1, 1 gives true.
    return bDiffer(fGetComponent(parser, name, 0, 0), y) || bDiffer(y, fGetComponent(parser, name, 2, 0));
}

bool bGxLowMidHighVaries(const CGxScriptParser& parser, std::string_view prefix) {
    for (int component = 0; component < 3; ++component) {
        const auto get = [&](const char* zone) {
            return fGetComponent(parser, std::string(prefix) + zone, component, 0);
        };
        // One channel is enough: `gainMid.x` at 1 and `gainHigh.x` at 1.1 give true. Zones that
        // are all missing read as 0 and so do not vary.
        if (bDiffer(get("Low"), get("Mid")) || bDiffer(get("Mid"), get("High"))) return true;
    }
    return false;
}

uint32_t SGxKernelOptions::nGetBits() const {
    uint32_t bits = 0;
    // The first flag is the lowest bit, so true, false, true gives 1 + 4 = 5. Reordering the flags
    // of a kernel changes its number.
    for (size_t i = 0; i < abSet.size(); ++i) bits |= uint32_t{abSet[i] != 0} << i;
    return bits;
}

SGxKernelOptions GxGetPrimaryOptions(const CGxScriptParser& parser) {
    // The saturation vectors hold one value for each zone, so unequal components there mean the
    // same as unequal Low, Mid and High vectors elsewhere.
    const bool hasZones = bGxVectorIsTinted(parser, "saturationLMH") || bGxLowMidHighVaries(parser, "gain") ||
                          bGxLowMidHighVaries(parser, "offset") || bGxLowMidHighVaries(parser, "gamma") ||
                          bGxVectorIsTinted(parser, "postSaturationLMH");
    const bool gamma = bGxVectorDiffers3(parser, "gammaLow", 1);
    const bool saturation = bGxValueDiffers(parser, "postSaturationLMH.x", 1);
    // The flags have two layouts. With zones, the first is set, places 1 to 3 tell of gamma and 7
    // to 9 of the later saturation, zone by zone. Without zones, places 4 to 6 are used instead,
    // and the values of the low zone stand for all, as the zones have just been found equal.
    if (hasZones)
        return {{true, gamma, bGxVectorDiffers3(parser, "gammaMid", 1), bGxVectorDiffers3(parser, "gammaHigh", 1),
                 false, false, false, saturation, bGxValueDiffers(parser, "postSaturationLMH.y", 1),
                 bGxValueDiffers(parser, "postSaturationLMH.z", 1)}};

    const bool anything = gamma || saturation || bGxVectorDiffers3(parser, "saturationLMH", 1) ||
                          bGxVectorDiffers3(parser, "gainLow", 1) || bGxVectorDiffers3(parser, "offsetLow", 0);
    return {{false, false, false, false, anything, gamma, saturation}};
}

SGxKernelOptions GxGetSimplePrimaryOptions(const CGxScriptParser& parser) {
    return {{bGxVectorDiffers3(parser, "gamma", 1), bGxValueDiffers(parser, "presaturation.x", 1),
             bGxValueDiffers(parser, "postsaturation.x", 1)}};
}

SGxKernelOptions GxGetColorMatchOptions(const CGxScriptParser& parser) {
    return {{bGxLowMidHighVaries(parser, "gain") || bGxLowMidHighVaries(parser, "offset")}};
}

SGxKernelOptions GxGetBasicCorrectionOptions(const CGxScriptParser& parser, std::string_view kernelName) {
    const auto isMoved = [&](const char* name) { return bGxValueDiffers(parser, name, 1); };
    const bool hdr = bIsHDR(parser);
    const bool blacksWhites = isMoved("Blacks") || isMoved("Whites");
    // For a kernel name ending in 3, Blacks and Whites do not turn on the tone step by themselves
    // and show in the last flag alone. For other names they set both.
    const bool tone = bGxValueDiffers(parser, "Contrast", 0) || isMoved("Highlights") || isMoved("Shadows") ||
                      (blacksWhites && !kernelName.ends_with('3'));
    return {{hdr, bGxVectorDiffers3(parser, "tempTint", 1), isMoved("Slope") || isMoved("Power"), tone,
             bIsAbove(parser, "Saturation", 1), bIsBelow(parser, "Saturation", 1), hdr && isMoved("Specular"),
             blacksWhites}};
}

SGxKernelOptions GxGetLookOptions(const CGxScriptParser& parser) {
    return {{bGxVectorDiffers3(parser, "ShadowTint", 1) || bGxVectorDiffers3(parser, "HighlightTint", 1),
             bIsAbove(parser, "Fade", 0), bIsAbove(parser, "Vibrance", 0), bIsBelow(parser, "Vibrance", 0),
             bIsAbove(parser, "Saturation", 1), bIsBelow(parser, "Saturation", 1)}};
}

SGxKernelOptions GxGetToneCurveOptions(const CGxScriptParser& parser, const CGxMetaDataStorage& values) {
    // Red, green and blue share one flag, so a single active channel turns it on for all three.
    return {{bIsHDR(parser), bIsToneCurveActive(values, "ToneCurvesLuma"),
             bIsToneCurveActive(values, "ToneCurvesRed") || bIsToneCurveActive(values, "ToneCurvesGreen") ||
                 bIsToneCurveActive(values, "ToneCurvesBlue")}};
}

SGxKernelOptions GxGetWheelsOptions(const CGxScriptParser& parser) { return {{bIsHDR(parser)}}; }

SGxSecondarySteps::SGxSecondarySteps(const CGxScriptParser& parser) {
    constexpr double kLeastBlur = 0.01;
    constexpr double kGreatestSigma = 1e4; // wider than any picture

    const bool hdr = bIsHDR(parser);
    keyOptions = {{bIsAbove(parser, "Denoise", 0), hdr}};
    // Blur is divided by the pixel size: 2 at a pixel size of 0.5 gives a sigma of 4. A pixel size
    // of zero gives infinity, which the minimum brings down to the greatest sigma.
    if (const double blur = parser.fGetVariable("Blur", 0); blur > kLeastBlur)
        fBlurSigma = std::min(kGreatestSigma, blur / std::abs(parser.fGetVariable("__PixelSize", 1)));

    const auto isMoved = [&](const char* name) { return bGxVectorDiffers3(parser, name, 1); };
    const bool wheels =
        isMoved("Shadows") || isMoved("Midtones") || isMoved("Highlights") || (hdr && isMoved("Specular"));
    const bool whiteBalance = isMoved("tempTint"), contrast = bGxValueDiffers(parser, "Contrast", 0);
    const bool more = bIsAbove(parser, "Saturation", 1), less = bIsBelow(parser, "Saturation", 1);
    gradeOptions = {{wheels, hdr, whiteBalance, contrast, more, less}};
    bSharpness = bGxValueDiffers(parser, "Sharpness", 0);

    // Adding a half before the floor rounds to the nearest whole number, so a stored 0.9999 still
    // counts as 1.
    nShowKey = nGxSaturateToInt(std::floor(parser.fGetVariable("ShowKey", 0) + 0.5));
    // HDR by itself is no reason to grade; it merely selects a variant in `gradeOptions`. From
    // `kAsMatte` upwards both grading and sharpening are off, though `gradeOptions` and
    // `bSharpness` still tell what was set.
    bGrade = nShowKey < kAsMatte && (wheels || whiteBalance || contrast || more || less);
    bSharpen = nShowKey < kAsMatte && bSharpness;
}

CGxScriptParser SGxSecondarySteps::GetFill(double gray) {
    CGxScriptParser color;
    // The three channels share one value and w is 1, all given by declaration without a later set.
    for (const char* name : {"FillColor.x", "FillColor.y", "FillColor.z"}) color.bDeclareVariable(name, nullptr, gray);
    color.bDeclareVariable("FillColor.w", nullptr, 1);
    return color;
}

} // namespace Tinctora
