// The panel's parameters: their table, and reading and writing them.

#include "grading/GradingRules.h"

#include "grading/GxGradingRules.h"
#include "masks/GxAnimation.h"
#include "masks/GxShadingMask.h"
#include "services/GxGuidText.h"

#include <algorithm>

namespace Tinctora {

using namespace GxParameter;

namespace {

// The order is used by the initialisers below: the soft limits lie within the hard ones. A row
// without a range reports 0 for all five.
struct SRange {
    double hardMinimum = 0, softMinimum = 0, defaultValue = 0, softMaximum = 0, hardMaximum = 0;
};
constexpr SRange kBalance = {-300, -100, 0, 100, 300};
constexpr SRange kAmount = {-150, -100, 0, 100, 150};
constexpr SRange kSigned = {-100, -100, 0, 100, 100};
constexpr SRange kHalfway = {0, 0, 50, 100, 100};
constexpr SRange kChroma = {0, 0, 100, 200, 300};
constexpr SRange kNits = {100, 100, 100, 1000, 1000};

struct SParameter {
    // Names repeat, as with "Shadows" or "Temp". The row, by way of its layer, decides which value
    // is meant.
    const char* name;
    EKind kind;
    SRange range = {};
    /// What a value gets when it is first set. It tells whether a layer is neutral; "N" never counts as a change.
    const char* defaultText = "0";
};
// bIsVisibility compares the address and not the text, so rows for a layer's visibility have to
// use this very array.
constexpr char kVisible[] = "__Visible";

// The rows stand in the order of the parameter numbers, which serve as index without any search. A
// new row therefore needs its number at the same place.
constexpr SParameter kParameters[] = {
    {kVisible, kSwitch},
    {kGxLUT, kText},
    {"Temp", kNumber, kBalance},
    {"Tint", kNumber, kBalance},
    {"Exposure", kNumber, {-7, -5, 0, 5, 7}},
    {"DiffWhite", kNumber, kNits, "N100"},
    {"Contrast", kNumber, kAmount},
    {"Highlights", kNumber, kAmount},
    {"Shadows", kNumber, kAmount},
    {"Whites", kNumber, kAmount},
    {"Blacks", kNumber, kAmount},
    {"Specular", kNumber, kAmount},
    {"Saturation", kNumber, kChroma, "100"},

    {kVisible, kSwitch},
    {"__Preset", kText},
    {"__Intensity", kNumber, {0, 0, 100, 200, 200}, "100"},
    {"Fade", kNumber, {0, 0, 0, 100, 150}},
    {"Vibrance", kNumber, kSigned},
    {"Saturation", kNumber, kChroma, "100"},
    {"HighlightTint", kTintGains, {}, "1"},
    {"ShadowTint", kTintGains, {}, "1"},
    {"LoHiSplit", kNumber, kAmount},
    {"Sharpness", kNumber, kSigned},

    {kVisible, kSwitch},
    {kVisible, kSwitch},
    {"Range", kNumber, {100, 100, 100, 10000, 10000}},
    {"ToneCurvesLuma", kToneCurve},
    {"ToneCurvesRed", kToneCurve},
    {"ToneCurvesGreen", kToneCurve},
    {"ToneCurvesBlue", kToneCurve},

    {"HueSatEnabled", kSwitch},
    {"HueSatCurve", kHueSat},
    {"HueHueEnabled", kSwitch},
    {"HueHueCurve", kHueHue},
    {"HueLumEnabled", kSwitch},
    {"HueLumCurve", kHueLum},
    {"LumSatEnabled", kSwitch},
    {"LumSatCurve", kLumSat},
    {"SatSatEnabled", kSwitch},
    {"SatSatCurve", kSatSat},

    {kVisible, kSwitch},
    {"DiffWhite", kNumber, kNits, "N100"},
    {"Shadows", kWheel},
    {"Midtones", kWheel},
    {"Highlights", kWheel},
    {"Specular", kWheel},

    {kVisible, kSwitch},
    {"enableHLS.x", kSwitch, {}, "N1"},
    {"enableHLS.y", kSwitch, {}, "N1"},
    {"enableHLS.z", kSwitch, {}, "N1"},
    {"invert.x", kSwitch},
    {"middleHLS", kHLS, {}, "N0.5"},
    {"rangeHLS", kHLS, {}, "N0"},
    {"toleranceHLS", kHLS, {}, "N0"},
    {"Denoise", kNumber, {0, 0, 0, 100, 100}},
    {"Blur", kNumber, {0, 0, 0, 30, 1000}},
    {"ShowKey", kNumber, {0, 0, 0, 3, 3}},
    {"DiffWhite", kNumber, kNits},
    {"Shadows", kWheel},
    {"Midtones", kWheel},
    {"Highlights", kWheel},
    {"Specular", kWheel},
    {"Temp", kNumber, kBalance},
    {"Tint", kNumber, kBalance},
    {"Contrast", kNumber, kAmount},
    {"Sharpness", kNumber, kSigned},
    {"Saturation", kNumber, kChroma, "100"},

    {kVisible, kSwitch},
    {"Vignette", kNumber, {-5, -3, 0, 3, 5}},
    {"__Midpoint", kNumber, kHalfway},
    {"__Roundness", kNumber, kSigned},
    {"__Feather", kNumber, kHalfway},

    {"Desaturation", kNumber},
    {kGxCustomOn, kSwitch},
    {"", kSwitch},
};
// This catches a missing or surplus row, but not two rows in the wrong order.
static_assert(std::size(kParameters) == kCount);

// Parameters of three numbers are stored as three values: "middleHLS" becomes "middleHLS.x",
// "middleHLS.y" and "middleHLS.z".
constexpr const char* kComponents[] = {".x", ".y", ".z"};
constexpr const char* kShadersWithHDR[] = {"HighlightRecovery", "ToneCurves", "Vignette", "Wheels", "SecondaryLayer"};

bool bIsVisibility(uint32_t index) { return index < kCount && kParameters[index].name == kVisible; }
bool bIsCurveIndex(uint32_t index) { return index >= kLumaCurve && index <= kSatSatCurve; }
// The last row has no stored value, since Analyse works it out, so the setters refuse it. The same
// test keeps numbers beyond the table from being used as an index.
bool bHasValue(uint32_t index) { return index < kHasExtraLayers; }

/// The number that the vignette's mask holds for this parameter; null for any other.
double CGxShadingMask::SVignette::*pGetShapeMember(uint32_t index) {
    using Shape = CGxShadingMask::SVignette;
    // The order has to match the parameters from kMidpoint to kFeather, which must follow one
    // another without a gap.
    constexpr double Shape::*kMembers[] = {&Shape::fMidpoint, &Shape::fRoundness, &Shape::fFeather};
    return index >= kMidpoint && index <= kFeather ? kMembers[index - kMidpoint] : nullptr;
}

// Basic corrections are known by the beginning of their name, as in pFindHome, and the others by
// their whole name.
bool bTakesHDR(const CGxShaderParamStorage& layer) {
    return layer.GetData().sShaderName.bStartsWith("BasicCorrection", /*bCaseSensitive=*/false) ||
           std::any_of(std::begin(kShadersWithHDR), std::end(kShadersWithHDR),
                       [&](const char* shader) { return layer.bIsShader(shader); });
}

} // namespace

const CGxString& CGrading::sGetParameterName(uint32_t index) {
    // The strings are made once and live on, so the reference that is returned stays valid.
    static const auto names = [] {
        std::array<CGxString, kCount> texts;
        for (uint32_t i = 0; i < kCount; ++i) texts[i] = kParameters[i].name;
        return texts;
    }();
    return index < kCount ? names[index] : CGxString::sEmpty();
}

EKind CGrading::nGetParameterKind(uint32_t index) { return index < kCount ? kParameters[index].kind : kNumber; }

void CGrading::GetParameterLimits(uint32_t index, double* hardMinimum, double* softMinimum, double* defaultValue,
                                  double* softMaximum, double* hardMaximum) {
    // A number beyond the table gets an empty range, and so 0 everywhere. The caller may pass null
    // for whatever it does not need.
    const SRange range = index < kCount ? kParameters[index].range : SRange();
    if (hardMinimum) *hardMinimum = range.hardMinimum;
    if (softMinimum) *softMinimum = range.softMinimum;
    if (defaultValue) *defaultValue = range.defaultValue;
    if (softMaximum) *softMaximum = range.softMaximum;
    if (hardMaximum) *hardMaximum = range.hardMaximum;
}

bool CGrading::bGetBoolParameter(uint32_t index) const {
    if (index == kHasExtraLayers) return Analyse().bHasExtraLayers;
    // Visibility is a property of the layer and not one of its values. Where the parameter has no
    // layer, the look-up below finds nothing either, and the answer is false.
    if (const Layer* layer = poFindLayer(index); layer && bIsVisibility(index)) return layer->GetData().bVisible;
    const CGxValue* const value = poFindValue(index, sGetParameterName(index));
    return value && value->bGetBool(false);
}

double CGrading::dGetParameter(uint32_t index) const {
    // For the vignette's shape the mask is what counts, not the copy among the layer's values. A
    // layer without a mask reports the defaults of SVignette.
    if (const auto member = pGetShapeMember(index); member && poFindLayer(index)) {
        const CGxShadingMask* const mask = poFindLayer(index)->poFindShadingMask();
        return (mask ? mask->GetVignette() : CGxShadingMask::SVignette()).*member;
    }
    const CGxValue* const value = poFindValue(index, sGetParameterName(index));
    return value ? value->dGetDouble(0) : 0;
}

void CGrading::GetVectorParameter(uint32_t index, double* x, double* y, double* z) const {
    // Gains multiply, so a missing one reads as 1, which changes nothing. Other vectors read as 0.
    const double absent = nGetParameterKind(index) == kTintGains ? 1 : 0;
    double* const outputs[] = {x, y, z};
    for (size_t i = 0; i < std::size(outputs); ++i) {
        const CGxValue* const value = poFindValue(index, sGetParameterName(index) + kComponents[i]);
        if (outputs[i]) *outputs[i] = value ? value->dGetDouble(absent) : absent;
    }
}

uint32_t CGrading::nGetCurveParameter(uint32_t index, CGxAnimation& curve) const {
    // The caller's curve is emptied even if the parameter turns out not to be a curve.
    curve.RemoveAllKeys();
    if (!bIsCurveIndex(index)) return 0;
    // This relies on the order of EKind, where the kinds for curves over hue, luminance or
    // saturation come after kToneCurve.
    const bool isHSL = nGetParameterKind(index) > kToneCurve;
    curve.SetInterpolation(isHSL ? CGxAnimation::kNonOvershoot : CGxAnimation::kCubic);
    if (const CGxValue* value = poFindValue(index, sGetParameterName(index))) curve.bParse(value->sGetString());

    constexpr double kTimesOutsideTheAxis[] = {-2, -1, 2, 3}, kEndsOfTheDiagonal[] = {0, 1};
    const auto defaultTimes = isHSL ? std::span<const double>(kTimesOutsideTheAxis) : kEndsOfTheDiagonal;
    // Too few keys make no usable curve, so a missing or broken one is replaced by the neutral
    // curve. A tone curve gets the diagonal through (0, 0) and (1, 1), and the others get four
    // keys with the value 1.
    if (curve.nGetKeyCount() < defaultTimes.size()) {
        curve.RemoveAllKeys();
        for (const double time : defaultTimes) curve.nSetKey(isHSL ? 1 : time, time);
    }
    return curve.nGetKeyCount();
}

CGxString CGrading::sGetStringParameter(uint32_t index) const {
    const CGxValue* const value =
        nGetParameterKind(index) == kText ? poFindValue(index, sGetParameterName(index)) : nullptr;
    // The marker for "no preset" is for storage only, and callers see an empty string instead.
    return !value || (index == kPreset && value->sGetString() == kGxNoPreset) ? CGxString() : value->sGetString();
}

bool CGrading::bGetLookColorSpace(SGxGUID& colorSpace) const {
    // The search runs from the beginning of the preset up to its end. Without a map both indices
    // are kUnmapped, so the loop below does not run and the answer is false.
    const Key& first = *mAnimation->GetData().poGetKey(0);
    const CGxValue* value = nullptr;
    // The group's beginning may hold it; SetLookColorSpace writes the LUT inside.
    for (uint32_t i = nGetLayerIndex(kPreset); !value && i < nGetLayerIndex(kIntensity) && first.poGetLayer(i); ++i)
        value = first.poGetLayer(i)->poGetValue(kGxLookColorSpace);
    CGxGUID guid;
    if (!value || !guid.bParse(value->sGetString())) return false;
    // The output is written only once a GUID has been read. One that equals a default SGxGUID is
    // passed on as well, but reported as no colour space.
    colorSpace = guid.GetValue();
    return colorSpace != SGxGUID();
}

void CGrading::SetBoolParameter(uint32_t index, bool value) {
    if (!bHasValue(index)) return;
    if (index == kCustomOn)
        EditKeys([&](Key& key) {
            // The switch acts on the layers behind the colour group, which belong to the user. The
            // function then goes on and stores the switch itself through the last EditLayers.
            for (uint32_t i = key.nGetColorGroupEnd(); i < key.nGetLayerCount(); ++i) {
                Layer& layer = *key.poGetWritableLayer(i);
                layer.MakeDataUnique(); // else undo would bring back the switch, but not what it does
                layer.SetActive(value);
            }
        });
    const auto show = [&](Layer& layer) { layer.SetVisible(value); };
    // The input LUT lies in a layer of its own, but is shown and hidden together with the basic
    // corrections.
    if (index == kBasicVisible) EditLayers(kLUT, show);
    if (bIsVisibility(index)) return EditLayers(index, show);
    // Only switches have a default that suits a bool. For other kinds the table's text might be
    // "100" or "1", so "0" is taken.
    const char* const defaultText = kParameters[index].kind == kSwitch ? kParameters[index].defaultText : "0";
    EditLayers(index, [&](Layer& layer) { GxStoreNumber(layer, sGetParameterName(index), value, defaultText); });
}

void CGrading::SetParameter(uint32_t index, double value) {
    if (!bHasValue(index)) return;
    // This goes first, because another strength may change the number of layers, and the value
    // must then be stored in the layer that holds it afterwards.
    if (index == kIntensity) SetPresetStrength(value);
    const auto shapeMember = pGetShapeMember(index);
    EditLayers(index, [&](Layer& layer) {
        GxStoreNumber(layer, sGetParameterName(index), value, kParameters[index].defaultText);
        // Storing has parted the layer, with its mask, from every snapshot.
        if (CGxShadingMask* mask = shapeMember ? layer.poGetShadingMask() : nullptr) {
            // The number goes into the mask as well as into the layer, since dGetParameter reads
            // the mask. The mask has to be told, as a plain write to the member gives no sign of a
            // change.
            mask->GetVignette().*shapeMember = value;
            mask->NotifyChanged();
        }
    });
}

void CGrading::SetVectorParameter(uint32_t index, double x, double y, double z) {
    if (!bHasValue(index)) return;
    const double values[] = {x, y, z};
    // All three components are stored in one edit, with the default text of the parameter for
    // each.
    EditLayers(index, [&](Layer& layer) {
        for (size_t i = 0; i < std::size(values); ++i)
            GxStoreNumber(layer, sGetParameterName(index) + kComponents[i], values[i], kParameters[index].defaultText);
    });
}

void CGrading::SetCurveParameter(uint32_t index, const CGxAnimation& curve) {
    if (!bIsCurveIndex(index)) return;
    // The text is made once, before the edit, so each layer that is edited gets the same one.
    CGxString text;
    curve.Format(text);
    EditLayers(index, [&](Layer& layer) { GxStoreText(layer, sGetParameterName(index), text); });
}

void CGrading::SetHDR(bool hdr) {
    // Without a change there is no edit, and the layers are left as they are.
    if (hdr == mHDR) return;
    mHDR = hdr;
    EditKeys([&](Key& key) {
        // The default follows the value, or the switch alone would have every layer rendered.
        for (uint32_t i = key.nGetColorGroupEnd(); i-- > 0;)
            if (bTakesHDR(*key.poGetLayer(i))) key.poGetWritableLayer(i)->SetDouble(kGxHDR, hdr, hdr ? "1" : "0");
    });
}

void CGrading::SetLookColorSpace(const SGxGUID& colorSpace) {
    // Above 100 %, the layers hold the preset twice: the second copy is made anew of the one that is changed.
    constexpr double kOnce = 100;
    // The strength is read before it is lowered. At 150 it goes down to 100, the colour space is
    // written into the one copy, and going back to 150 builds the second copy from it.
    const double strength = dGetParameter(kIntensity);
    if (strength > kOnce) SetPresetStrength(kOnce);
    // The return inside ends the work on one key only, so in each key just the first layer that
    // holds the value is written.
    EditKeys([&](Key& key) {
        for (uint32_t i = 0, end = key.nGetColorGroupEnd(); i < end; ++i)
            if (key.poGetLayer(i)->poGetValue(kGxLookColorSpace))
                return GxStoreText(*key.poGetWritableLayer(i), kGxLookColorSpace, GxGuidToString(colorSpace));
    });
    if (strength > kOnce) SetPresetStrength(strength);
}

} // namespace Tinctora
