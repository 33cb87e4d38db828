// Which layers and gradings leave a picture as it is.

#include "grading/GxGradingParamStorage.h"
#include "grading/GxGradingRules.h"

#include <algorithm>
#include <optional>

namespace Tinctora {

using Layer = CGxShaderParamStorage;

namespace {

// Only for these, and for names that begin with BasicCorrection, do stored defaults prove that a
// layer does nothing. The XML writer marks defaults for the same set.
constexpr std::string_view kKnownShaders[] = {
    "ASC-Combined", "GaussianBlur",  "GaussianBlur(Range)", "Linearize", "LogPrimary", "LookAdjustments",
    "Primary",      "PrinterLights", "Secondary",           "Sharpen",   "Sharpness",  "Soften",
    "Vignette",     "Wheels",        "SecondaryLayer"};
// Checked ahead of the general rule in bIsNeutral, because these layers hold values that do not
// count there.
constexpr std::string_view kQualifiedShaders[] = {"Primary", "Secondary", "SecondaryLayer"};
// Compared with the whole name after a component such as .X has been cut off.
constexpr std::string_view kOverallValues[] = {"gamma",   "Pivot",   "Contrast", "offset",     "Temperature",
                                               "Magenta", "Overall", "gain",     "saturation", "PostSat"};

/// By the hashes of their names, of which not all are known.
constexpr uint32_t kNeighborhoodShaders[] = {nGxHashName("Secondary"),
                                             nGxHashName("GaussianBlur"),
                                             nGxHashName("GaussianBlur(Range)"),
                                             nGxHashName("Sharpen"),
                                             nGxHashName("Soften"),
                                             0x48A17433,
                                             0xC3D228DE,
                                             0x973C8F46,
                                             0x522EA2EE,
                                             nGxHashName("fxCopperplate"),
                                             nGxHashName("fxCrayonDrawing"),
                                             0x2571B70D,
                                             nGxHashName("fxEmboss"),
                                             0xC42BE267,
                                             0x5C14486E,
                                             0x5E1634AF,
                                             0x2D27CCF5,
                                             0xB51866FC,
                                             nGxHashName("fxOutline"),
                                             nGxHashName("fxSobelOperator")};

/// How the texts of curves end that do nothing.
constexpr std::string_view kDiagonal = ":0@0;1@1", kAllZero = ":0@0;0@1", kAllOne = ":1@0;1@1";

struct SCurve {
    std::string_view shader;
    const char* value;
    std::string_view neutral;
    std::string_view alsoNeutral = {};
};
constexpr SCurve kCurves[] = {
    {"ColorCurves", "HueSatCurve", kAllZero, kAllOne}, {"ColorCurves", "HueHueCurve", kAllZero, kAllOne},
    {"ColorCurves", "HueLumCurve", kAllZero, kAllOne}, {"ColorCurves", "LumSatCurve", kAllZero},
    {"ColorCurves", "SatSatCurve", kAllZero},          {"RGBCurves", "PrimaryRGBCurvesLuminance", kDiagonal},
    {"RGBCurves", "PrimaryRGBCurvesRed", kDiagonal},   {"RGBCurves", "PrimaryRGBCurvesGreen", kDiagonal},
    {"RGBCurves", "PrimaryRGBCurvesBlue", kDiagonal},  {"ToneCurves", "ToneCurvesLuma", kDiagonal},
    {"ToneCurves", "ToneCurvesRed", kDiagonal},        {"ToneCurves", "ToneCurvesGreen", kDiagonal},
    {"ToneCurves", "ToneCurvesBlue", kDiagonal},
};

template <size_t kCount>
bool bIsOneOf(std::string_view name, const std::string_view (&names)[kCount]) {
    return std::any_of(names, names + kCount, [&](std::string_view other) { return bGxEqualNoCase(name, other); });
}

bool bBegins(const CGxString& text, std::string_view start) {
    return text.bStartsWith(start, /*bCaseSensitive=*/false);
}
bool bEnds(const CGxString& text, std::string_view end) { return text.bEndsWith(end, /*bCaseSensitive=*/false); }

const CGxString& sTextOf(const Layer& layer, const char* name) {
    // A missing value reads as empty text. The reference belongs to the layer's value and must not
    // be kept across a change.
    const CGxValue* const value = layer.poGetValue(name);
    return value ? value->sGetString() : CGxString::sEmpty();
}

template <class Predicate>
bool bAllValues(const Layer& layer, Predicate holds) {
    // Also true for a layer without any values.
    return std::all_of(layer.GetData().begin(), layer.GetData().end(),
                       [&](const Layer::CData::SEntry& entry) { return holds(*entry.poElement); });
}

/// Nothing for a layer that is not made of curves.
std::optional<bool> HasNeutralCurves(const Layer& layer) {
    // Stays empty if no row of the table has the layer's shader. Otherwise the rows of that shader
    // are checked in turn, and the first curve that is not neutral settles it. A missing or empty
    // curve is neutral.
    std::optional<bool> isNeutral;
    for (const SCurve& curve : kCurves) {
        if (!layer.bIsShader(curve.shader)) continue;
        const CGxString& text = sTextOf(layer, curve.value);
        isNeutral = text.bIsEmpty() || bEnds(text, curve.neutral) || bEnds(text, curve.alsoNeutral);
        if (!*isNeutral) break;
    }
    return isNeutral;
}

bool bIsOn(const Layer& layer) { return layer.GetData().bVisible && layer.GetData().bActive; }
bool bChangesEncoding(const Layer& layer) {
    return layer.bIsShader("Linearize") || layer.bIsShader("HighlightRecovery");
}

bool bLiesInHiddenGroup(const CGxGradingParamStorage& grading, uint32_t index) {
    int depth = 0;
    while (const Layer* layer = grading.poGetLayer(++index)) {
        // A group that opens further on raises the depth and its end lowers it again, so it
        // cancels out. Only the end of a group around the starting layer takes the depth below 0,
        // and that marker tells whether the group is on. With an inner group at 3 and 4 and the
        // outer end at 5, a start at 2 sees 1, 0 and -1.
        depth += nGxGroupStep(*layer);
        if (depth >= 0) continue;
        if (!bIsOn(*layer)) return true;
        depth = 0; // on to the end of the next group out
    }
    return false;
}

} // namespace

bool Layer::bIsKnownShader(const CGxString& shaderName) {
    return bBegins(shaderName, "BasicCorrection") || bIsOneOf(shaderName, kKnownShaders);
}

bool Layer::bIsAtDefault(const CGxValue& value) {
    // Without a default nothing is known, so the value counts as changed.
    if (value.sGetDefault().bIsEmpty()) return false;
    // Matches whatever the value is: 7 with the default N0.0 is still at its default.
    if (value.sGetDefault().bStartsWith("N")) return true;
    // Numbers are compared as numbers, with some tolerance, so 1 matches a default of 1.0.
    // Everything else is compared as text without regard to case.
    if (value.bIsDouble() && value.bIsDefaultDouble()) return bGxIsNear(value.dGetDouble(0), value.dGetDefault());
    return bGxEqualNoCase(value.sGetString(), value.sGetDefault());
}

bool Layer::bIsNeutral(bool ignoreGrayOut) const {
    if (bIsShader(kGxColorSpaceShader))
        return bAllValues(*this, [](const CGxValue& value) {
            // A value whose name ends in LUT is judged by its text and not by its default: empty
            // or a star means that there is none.
            if (!bEnds(value.sGetName(), "LUT")) return bIsAtDefault(value);
            return value.sGetString().bIsEmpty() || value.sGetString() == "*";
        });
    if (bIsOneOf(GetData().sShaderName, kQualifiedShaders))
        return bAllValues(*this, [&](const CGxValue& value) {
            const CGxString& name = value.sGetName();
            const bool graysOut = bBegins(name, kGxGrayOut) || bGxEqualNoCase(name, "NeutralGray");
            // Values that begin with Tab do not count at all, and those that gray out are excused
            // only on request.
            return bBegins(name, "Tab") || (ignoreGrayOut && graysOut) || bIsAtDefault(value);
        });
    if (bIsShader("LUT")) return sTextOf(*this, "LUT").bIsEmpty();
    if (const std::optional<bool> isNeutral = HasNeutralCurves(*this)) return *isNeutral;
    // An unknown shader is never neutral by this rule, even with all values at their defaults,
    // since nothing here tells what it does. Names with a leading underscore are not counted.
    return bIsKnownShader(GetData().sShaderName) && bAllValues(*this, [](const CGxValue& value) {
               return bBegins(value.sGetName(), "_") || bIsAtDefault(value);
           });
}

// Bypassed means without effect for any reason: switched off, nameless, a no-op or neutral. The
// search for a cancelling neighbor comes last and only on request, as it walks through other
// layers.
bool Layer::bIsBypassed(bool ignoreGrayOut, bool cancels) const {
    return !bIsOn(*this) || bIsShader("") || bIsShader("noop") || bIsNeutral(ignoreGrayOut) ||
           (cancels && bCancelsWithNeighbor());
}

int Layer::nGetConversion() const {
    if (!bChangesEncoding(*this)) return 0;
    const CGxValue* const gamma = poGetValue("Gamma");
    // Linearize gives 1 with a Gamma of 2.2 or with none, and -1 with 0.45. HighlightRecovery
    // gives -1 whatever its Gamma is. The sign is also the direction in which bCancelsWithNeighbor
    // searches.
    return bIsShader("Linearize") && !(gamma && gamma->dGetDouble(0) < 1) ? 1 : -1;
}

bool Layer::bCancelsWithNeighbor() const {
    const int step = nGetConversion();
    // A layer that converts nothing, has no Gamma value of its own or belongs to no grading cannot
    // cancel.
    const CGxGradingParamStorage* const owner = step != 0 && poGetValue("Gamma") ? poGetOwner() : nullptr;
    if (!owner) return false;

    // From a Linearize at index 3 with Gamma 2.2 the search goes up: a neutral Primary at 4 is
    // passed over, and a HighlightRecovery at 5 that is on gives true. Running out of layers gives
    // false.
    for (int index = owner->GetLayers().nFind(this) + step; const Layer* met = owner->poGetLayer(index);
         index += step) {
        const bool isPartner = bChangesEncoding(*met);
        // No endless recursion can start here, because a layer that is no partner has the
        // conversion 0 and so does not search for neighbors itself.
        if (!isPartner && (bBegins(met->GetData().sShaderName, "__Group") || met->bIsBypassed(false))) continue;
        // The first layer that is on and outside hidden groups decides: a partner cancels,
        // anything else stands between the two. Layers that are off or hidden are passed over,
        // partners included.
        if (bIsOn(*met) && !bLiesInHiddenGroup(*owner, index)) return isPartner;
    }
    return false;
}

void Layer::GetPrimaryUsage(bool& overall, bool& low, bool& mid, bool& high) const {
    overall = low = mid = high = false;
    if (!bIsShader("Primary")) return;
    for (const CData::SEntry& entry : GetData()) {
        CGxString name = entry.poElement->sGetName();
        // Values at their default do not count as usage, nor do those that only gray out.
        if (bIsAtDefault(*entry.poElement) || bBegins(name, kGxGrayOut)) continue;
        const unsigned length = name.nGetLength();
        // The last letter counts as a component only behind a dot, and is then cut off so that the
        // endings below can match.
        const char component = length >= 2 && name[length - 2] == '.' ? name[length - 1] : '\0';
        if (component) name.CutRight(2);

        // In a name with LMH the component picks the range: GainLMH.Y sets mid. In a name that
        // ends in Low, Mid or High the range is in the name, and the component does not matter:
        // GainLow.Y sets low.
        const bool hasAllRanges = bEnds(name, "LMH");
        low |= hasAllRanges ? component == 'X' : bEnds(name, "Low");
        mid |= hasAllRanges ? component == 'Y' : bEnds(name, "Mid");
        high |= hasAllRanges ? component == 'Z' : bEnds(name, "High");
        overall |= bIsOneOf(name, kOverallValues);
    }
}

bool Layer::bIsPointShader() const {
    // Every name whose hash is not in the table passes, unknown shaders included. A new shader
    // that reads neighboring pixels has to be added there.
    return std::count(std::begin(kNeighborhoodShaders), std::end(kNeighborhoodShaders),
                      nGxHashName(GetData().sShaderName)) == 0;
}

bool CGxGradingParamStorage::bIsNeutral(bool ignoreGrayOut) const {
    // Stands for no hidden group and must differ from every depth that can occur.
    constexpr int kNoneHidden = INT_MIN;
    int depth = 0, hiddenDepth = kNoneHidden;
    // Runs from the last layer to the first, because the end of a group has the higher index and
    // carries its visibility. Going down, it is met before the layers it hides.
    for (uint32_t index = nGetLayerCount(); index-- > 0;) {
        const Layer& layer = *poGetLayer(index);
        if (layer.bIsShader(kGxGroupEnd)) {
            ++depth;
            // Only the outermost hidden group is remembered; one inside it changes nothing.
            if (hiddenDepth == kNoneHidden && !layer.GetData().bVisible) hiddenDepth = depth;
        } else if (layer.bIsShader(kGxGroupBegin)) {
            // The comparison uses the depth before it is lowered. With a hidden group at depth 1
            // around another at 2, the inner beginning compares 1 with 2 and keeps the mark, and
            // the outer one compares 1 with 1 and clears it.
            if (hiddenDepth == depth--) hiddenDepth = kNoneHidden;
        } else if (hiddenDepth == kNoneHidden && !layer.GetData().sShaderName.bStartsWith("__") &&
                   !bChangesEncoding(layer) && !layer.bIsBypassed(ignoreGrayOut)) {
            // One visible layer with an effect is enough. Names with two leading underscores and
            // the layers that change the encoding are not judged, so a grading made only of those
            // is neutral, as is an empty one.
            return false;
        }
    }
    return true;
}

} // namespace Tinctora
