// The kernels that correct by formula: in one step, by range of luma, or within a qualified range.

#include "KernelCases.h"

#include "cpu_context/GxTextureUnit.h"

namespace kernel_cases {
namespace {

// A range is an index into this array, and its text becomes part of a variable's name. ByRange
// relies on the order: 0 to 2 are blended by luma, 3 is the qualified range.
const std::string kRanges[] = {"Low", "Mid", "High", "Custom"};

// The initialiser reads kRanges, and kCases further down copies the result, so the three have to
// stay in this order in the file.
const Variables kVariables = [] {
    // The models read only the first component of rcpLowMid, midHigh and rcpOneMinusMidHigh. The 9
    // in the others would throw a result far off if it were used.
    Variables variables = {{"luminance", {0.25, 0.6, 0.15, 0.3}},
                           {"rcpLowMid", {2.2, 9, 9, 9}},
                           {"midHigh", {0.6, 9, 9, 9}},
                           {"rcpOneMinusMidHigh", {2.5, 9, 9, 9}},
                           {"middleHLS", {0.95, 0.5, 0.2, 9}},
                           {"toleranceHLS", {0.4, 0.3, 0.5, 9}},
                           {"oneOverToleranceHLS", {4, 6, 3, 9}},
                           {"center", {4, 3, 5, 2}},
                           {"side", {1, 1.5, 0.5, 1}},
                           {"corner", {0.5, 0.25, 1, 0.1}},
                           {"invSum", {0.1, 0.11, 0.09, 0.2}},
                           {"invSumRange", {0.09, 0.1, 0.08, 1}}};
    // The phase runs on from name to name, which makes the values repeatable but distinct. The
    // first is gain.x = 1 + 0.3 * sin(2.1), about 1.26. A name put in between changes the values
    // of the ones after it.
    double phase = 0;
    const auto around = [&](const std::string& name, double middle, double spread) {
        for (int c = 0; c < 4; ++c) variables[name][c] = middle + spread * std::sin(phase += 2.1);
        phase += 0.4;
    };
    for (const char* pcName : {"gain", "contrast", "saturation", "slope", "inScale", "outScale", "scale", "pregain",
                               "postgain", "presaturation", "postsaturation", "saturationLMH", "postSaturationLMH",
                               "newAlpha", "FillColor", "w1", "w2", "w3", "w4"})
        around(pcName, 1, 0.3);
    for (const char* pcName : {"offset", "negPivotCM1", "black", "refBlack", "preoffset", "postoffset", "shift"})
        around(pcName, 0, 0.2);
    // Exponents stay between 0.7 and 1.7, so they are never zero or negative.
    for (const char* pcName : {"gamma", "exponent", "power"}) around(pcName, 1.2, 0.5);
    for (const char* pcName : {"_H", "_L", "_S"})
        around(std::string("shiftLoMidHi") + pcName, 0, 0.2), around(std::string("shiftLoMidHiCu") + pcName, 0, 0.2);
    // Gives names such as gainLow, offsetMid and negPivotHighCM1, which Of puts together again in
    // the same way.
    for (const std::string& range : kRanges) {
        for (const char* pcName : {"gain", "contrast", "saturation", "gamma", "contrastGain"})
            around(pcName + range, 1, 0.3);
        around("offset" + range, 0, 0.2), around("negPivot" + range + "CM1", 0, 0.2);
        around("offsetGain" + range, 0.5, 0.1), around("offsetGainMPivotCG" + range, 0, 0.1);
    }
    return variables;
}();

// Range 0 of "negPivot" with the suffix "CM1" reads negPivotLowCM1.
V Of(At& at, const char* pcName, int nRange, const char* pcSuffix = "") {
    return at[(pcName + kRanges[nRange] + pcSuffix).c_str()];
}

V Shifted(At& at, V c, V shift) {
    // Grey has no hue for a shift of saturation to show.
    at.Below(Largest(Sat(c)), Smallest(Sat(c)), 0.003);
    // Black, or a colour with no positive component, is marked as undecided too.
    at.bUndecided |= Largest(c) <= 0;
    // Lightness and saturation are clamped after the shift. Hue is handed on as it is, even if the
    // shift took it below 0 or above 1.
    const V hls = ToHls(c) + shift;
    return FromHls({hls.x, Sat(hls).y, Sat(hls).z});
}

V Smoothed(At& at, bool bOriginal) {
    const char* const weights[] = {"center", "side", "corner"};
    V sum;
    // The squared distance is 0 in the centre, 1 at a side and 2 at a corner, which is just the
    // index of the weight's name. In the first component 4 + 4 * 1 + 4 * 0.5 = 10, and invSum
    // brings that back to 1.
    for (int dy = -1; dy <= 1; ++dy)
        for (int dx = -1; dx <= 1; ++dx)
            sum = sum + (bOriginal ? at.Original(dx, dy) : at.Input(dx, dy)) * at[weights[dx * dx + dy * dy]];
    return sum * at[bOriginal ? "invSumRange" : "invSum"];
}

// How far the smoothed colour lies inside the qualified range, from 0 to 1: the product of one
// factor each for hue, lightness and saturation, so one factor of 0 shuts the colour out.
double Qualifier(At& at, bool bOriginal = false) {
    const V smoothed = Smoothed(at, bOriginal);
    at.Below(Largest(smoothed), Smallest(smoothed), 0.005);
    V distance = Abs(ToHls(smoothed) - at["middleHLS"]);
    // Hue is a circle, so the shorter way round counts. From the middle of 0.95 a hue of 0.05 is
    // 0.9 away directly but 0.1 across the end.
    distance.x = std::min(distance.x, 1 - distance.x);
    // For hue, with a tolerance of 0.4 and a factor of 4, this is 1 up to a distance of 0.15 and
    // falls to 0 at 0.4.
    const V m = Sat((at["toleranceHLS"] - distance) * at["oneOverToleranceHLS"]);
    const bool bHasHue = Largest(Sat(smoothed)) > Smallest(Sat(smoothed));
    // A grey has no hue to compare. It passes only if even the farthest hue, half a circle away,
    // would be fully inside; with the tolerance of 0.4 here it does not.
    const bool bIsEveryHueInside = (at["toleranceHLS"].x - 0.5) * at["oneOverToleranceHLS"].x >= 1;
    return (bHasHue ? m.x : bIsEveryHueInside) * m.y * m.z;
}

/// The sum over low, mid and high, and with `fQualified` the fourth range.
V ByRange(At& at, V lumaWeights, const std::function<V(int)>& graded, double fQualified = 0) {
    // The ranges follow the luma of the input and not of the colour being graded, so in a chain of
    // stages the later ones use the same weights as the first. A luma of 0.2 gives low 1 - 0.2 *
    // 2.2 = 0.56, mid 0.44 and high 0.
    const double luma = Dot3(at.Input(), lumaWeights), low = Sat(1 - luma * at["rcpLowMid"].x).x;
    const double high = Sat(luma - at["midHigh"].x).x * at["rcpOneMinusMidHigh"].x;
    const V three = low * graded(0) + Sat(1 - low - high) * graded(1) + high * graded(2);
    // Kernels without a qualifier leave fQualified at 0, and the fourth range is then not computed
    // at all.
    return fQualified > 0 ? Mix(three, graded(3), fQualified) : three;
}

V ShiftStage(At& at, V c, const std::string& name, double fQualified = 0) {
    // The shifts are stored by channel: name_H holds the hue shifts of the four ranges, one in
    // each component, so range k gathers component k of three variables.
    const auto of = [&](const char* pcSuffix, int k) { return at[(name + pcSuffix).c_str()][k]; };
    return ByRange(
        at, kLuma601,
        [&](int k) {
            return Shifted(at, c, {of("_H", k), of("_L", k), of("_S", k)});
        },
        fQualified);
}

V ContrastStage(At& at, V c, double fQualified = 0) {
    return ByRange(
        at, kLuma601, [&](int k) { return (c - 0.5) * Of(at, "contrastGain", k) + Of(at, "offsetGain", k); },
        fQualified);
}

V Primary(At& at, V c) {
    // Within a range the order is saturation, gain and offset, then gamma and a second saturation
    // if their options are on.
    const auto range = [&](int k, int nGammaByte, int nSaturationByte) {
        V v = Saturate(c, at["luminance"], at["saturationLMH"][k]) * Of(at, "gain", k) + Of(at, "offset", k);
        if (at.Option(nGammaByte)) v = SignedPow(v, Of(at, "gamma", k));
        return at.Option(nSaturationByte) ? Saturate(v, at["luminance"], at["postSaturationLMH"][k]) : v;
    };
    // Option 0 selects three ranges and option 4 a single one that uses the low values. With
    // neither, the colour passes unchanged, whatever options 5 and 6 say.
    if (!at.Option(0)) return at.Option(4) ? range(0, 5, 6) : c;
    // The weights of the ranges come from the table in unit 2, looked up by luma, and not from the
    // ramps of ByRange.
    const V w = at.Curves(2, 0.0625, Dot3(c, at["luminance"]));
    return w.x * range(0, 1, 7) + w.y * range(1, 2, 8) + w.z * range(2, 3, 9);
}

V SimplePrimary(At& at, V c) {
    if (at.Option(1)) c = Saturate(c, at["luminance"], at["presaturation"]);
    // Gain and offset apply both before and after the optional gamma, so neither pair can be
    // folded into the other while option 0 is on.
    c = c * at["pregain"] + at["preoffset"];
    c = (at.Option(0) ? SignedPow(c, at["gamma"]) : c) * at["postgain"] + at["postoffset"];
    return at.Option(2) ? Saturate(c, at["luminance"], at["postsaturation"]) : c;
}

// These three change alpha along with the colours; the rows that must keep alpha are wrapped in
// KeepsAlpha or WithAlpha.
V Gain(At& at) { return at.Input() * at["gain"]; }
V Offset(At& at) { return at.Input() + at["offset"]; }
V Contrast(At& at) { return at.Input() * at["contrast"] + at["negPivotCM1"]; }
const auto kHls = KeepsAlpha([](At& at, V c) { return Shifted(at, c, at["shift"]); });
const auto kSaturationGain =
    KeepsAlpha([](At& at, V c) { return Saturate(c, at["luminance"], at["saturation"]) * at["gain"]; });

std::function<V(At&)> InRange(std::function<V(At&)> corrected) {
    // The correction is computed in full and then blended in by the qualifier, so a colour outside
    // the range stays the input.
    return [corrected](At& at) { return Mix(at.Input(), corrected(at), Qualifier(at)); };
}

// The vertical half of the blur: the own tap counts 1, and w1 to w4 weigh the taps at equal
// distance above and below. The qualifier looks at the original picture, since the input has
// already been through the pass named in the case's pcBefore.
V BlurInRange(At& at) {
    V sum = at.Input();
    for (int k = 1; k <= 4; ++k) sum = sum + at[("w" + std::to_string(k)).c_str()] * (at.Input(0, k) + at.Input(0, -k));
    return Mix(at.Original(), sum * at["invSum"], Qualifier(at, true));
}

const Cases kCases = [] {
    using GxTextureTarget::k2D;
    std::vector<Case> rows = {
        {"SolidFill", [](At& at) { return at["FillColor"]; }},
        {"SourceCopy", [](At& at) { return at.Input(); }},
        {"Gain", Gain},
        {"offset", Offset},
        {"Contrast", Contrast},
        {"HLS", kHls},
        {"SaturationGain", kSaturationGain},
        {"GANTRIX.GainOffset", KeepsAlpha([](At& at, V c) { return c * at["gain"] + at["offset"]; })},
        {"HDRLayer", [](At& at) { return WithAlpha(Gain(at), at["newAlpha"].x); }},
        {"Gamma", KeepsAlpha([](At& at, V c) { return SignedPow(c, at["gamma"]); })},
        {"BleachBypass",
         KeepsAlpha([](At& at, V c) { return kSaturationGain(at) * std::max(Dot3(c, at["luminance"]), 0.0); })},
        {"ColorMatch",
         [](At& at) {
             const V curved = SignedPow((at.Input() - at["black"]) * at["inScale"], at["exponent"]);
             // Alpha skips the black, the scale and the power of the line before, but not outScale
             // and refBlack.
             return WithAlpha(curved, at.Input().w) * at["outScale"] + at["refBlack"];
         }},
        {"ColorMatch2",
         [](At& at) {
             // Here the power comes first, and alpha skips only that.
             return (WithAlpha(SignedPow(at.Input(), at["exponent"]), at.Input().w) - at["black"]) * at["scale"] +
                    at["refBlack"];
         }},
        {"ScaledRedToGrey", KeepsAlpha([](At&, V c) { return c.x / 1000 - 1; })},
        {.pcName = "Wheels",
         .model = KeepsAlpha(
             [](At& at, V c) { return at.OwnCurves(2, 0.5, Pow(Sat(Abs(c)), 1 / 2.4)) * Max(Abs(c), 1) * c / Abs(c); }),
         .tables = {{2, k2D}}},

        {.pcName = "GANTRIX.Primary",
         .model = KeepsAlpha(Primary),
         .options = {0, 0x10, 0x30, 0x50, 0x60, 0x001, 0x103, 0x205, 0x089, 0x3FF},
         .tables = {{2, k2D}}},
        {.pcName = "GANTRIX.SimplePrimary", .model = KeepsAlpha(SimplePrimary), .options = AllOptions(3)},
        {"ASC-Combined",
         [](At& at) {
             const V graded = SignedPow(at.Input() * at["slope"] + at["offset"], at["power"]);
             return WithAlpha(Saturate(graded, {0.2126, 0.7152, 0.0722}, at["saturation"]),
                              at.Input().w * at["saturation"].w);
         }},
        {"GainLMH",
         KeepsAlpha([](At& at, V c) { return ByRange(at, kLuma601, [&](int k) { return c * Of(at, "gain", k); }); })},
        {"OffsetLMH",
         KeepsAlpha([](At& at, V c) { return ByRange(at, kLuma601, [&](int k) { return c + Of(at, "offset", k); }); })},
        {"ContrastLMH", KeepsAlpha([](At& at, V c) {
             return ByRange(at, kLuma601,
                            [&](int k) { return c * Of(at, "contrast", k) + Of(at, "negPivot", k, "CM1"); });
         })},
        {"SaturationGainLMH", KeepsAlpha([](At& at, V c) {
             // Both the ranges and the saturation use the luminance variable, where the rows
             // before this one split by kLuma601.
             return ByRange(at, at["luminance"], [&](int k) {
                 return Saturate(c, at["luminance"], Of(at, "saturation", k)) * Of(at, "gain", k);
             });
         })},
        {"HLSLMH", KeepsAlpha([](At& at, V c) { return ShiftStage(at, c, "shiftLoMidHi"); })},
        {"ContrastHLSLMH",
         KeepsAlpha([](At& at, V c) { return ShiftStage(at, ContrastStage(at, c), "shiftLoMidHi"); })},

        {"Gain(Range)", InRange(Gain)},
        {"Offset(Range)", InRange(Offset)},
        {"Contrast(Range)", InRange(Contrast)},
        {"HLS(Range)", InRange(kHls)},
        {"SaturationGain(Range)", InRange(kSaturationGain)},
        {.pcName = "GaussianBlur(Range)", .model = BlurInRange, .pcBefore = "ConvolveH"},
        {"Grading", KeepsAlpha([](At& at, V c) {
             // Contrast comes before the shift here and after it in the next row. Both stages take
             // ranges and qualifier from the input, so only the colour is passed along.
             return ShiftStage(at, ContrastStage(at, c, Qualifier(at)), "shiftLoMidHiCu", Qualifier(at));
         })},
        {"HLSContrastLMHC(Range)", KeepsAlpha([](At& at, V c) {
             return ContrastStage(at, ShiftStage(at, c, "shiftLoMidHiCu", Qualifier(at)), Qualifier(at));
         })},
        {"SaturationContrastLMHC(Range)", KeepsAlpha([](At& at, V c) {
             const auto graded = [&](int k) {
                 // The saturation of range k is component k of one variable, while its gain and
                 // offset are variables of their own for each range.
                 return Saturate(c, at["luminance"], at["saturation"][k]) * Of(at, "contrastGain", k) +
                        Of(at, "offsetGainMPivotCG", k);
             };
             return ByRange(at, at["luminance"], graded, Qualifier(at));
         })},
    };
    // Replaces the variables of each row, so a value given in a row above would be lost; new ones
    // belong in kVariables.
    for (Case& row : rows) row.variables = kVariables;
    return rows;
}();

} // namespace
} // namespace kernel_cases
