// The kernels of the colour panel, and the curves.

#include "KernelCases.h"

#include "cpu_context/GxCPUShaderContext.h"

#include <algorithm>
#include <numbers>
#include <utility>

namespace kernel_cases {
namespace {

using GxTextureTarget::k2D;

// Models the colour panel's kernels, each in a plain form and most also in a colour-aware one.
// Small helpers hide that difference, so one model can serve both: black, white and the signal
// encoding depend on the row's bAware. Option numbers choose the steps of a model, and their
// meaning changes from kernel to kernel. Most steps read a curve table at a signal value and turn
// the sample into a gain, an offset or a new channel value. The rows at the end pair the models
// with option sets and tables, and all share these constants.
const Variables kVariables = {{"tempTint", {1.1, 0.95, 0.8, 9}},
                              {"Saturation", {0.6, 9, 9, 9}},
                              {"lumaCoeff", {0.25, 0.65, 0.1, 9}},
                              {"luminance", {0.2, 0.72, 0.08, 9}},
                              {"ExposureMin", {0.5, 0.02, 0.7, 0.04}},
                              {"ExposureMax", {0.6, 0.3, 0.8, 0.1}},
                              {"prePostScale", {0.9, 1.2, 9, 9}},
                              {"HDRExp", {1.3, 9, 9, 9}},
                              {"Specular", {1.4, 1.2, 0.7, 9}},
                              {"specOffset", {0.9, 1.1, 0.8, 9}},
                              {"Blacks", {0.9, 9, 9, 9}},
                              {"Whites", {1.1, 9, 9, 9}},
                              {"zeroInLinearSpace", {0.01, -0.007, 0.02, 0.03}},
                              {"oneInLinearSpace", {0.9, 1.1, 0.8, 0.7}},
                              {"WheelsMinGain", {0.5, 0.6, 0.7, 9}},
                              {"WheelsMinOffset", {0.1, 0.05, 0.02, 9}},
                              {"WheelsMaxGain", {0.8, 0.7, 0.9, 9}},
                              {"WheelsMaxOffset", {0.15, 0.2, -0.1, 9}},
                              {"contrastMinMax", {0.4, 0.9, 9, 9}},
                              {"invert", {0, 1, 0.2, 0.7}},
                              {"maxDiff5", {0.25, 0.5, 9, 9}},
                              {"strength", {0.9, 0.7, 0.8, 0.5}},
                              {"rangeScaleOffset", {1.2, -0.6, 9, 9}},
                              {"overlayData", {0.9, 0.25, 9, 9}},
                              {"Vibrance", {0.6, 9, 9, 9}}};

bool Aware(At& at) { return at.row.bAware; }
// Black and white differ by channel in an aware row, even in sign, so limits have to be compared
// channel by channel. In other rows they are plain 0 and 1.
V Zero(At& at) { return Aware(at) ? at["zeroInLinearSpace"] : 0; }
V One(At& at) { return Aware(at) ? at["oneInLinearSpace"] : 1; }
// Encoded and Decoded do nothing in a row that is not aware, so the models can call them without
// asking.
V Encoded(At& at, V c) { return Aware(at) ? at.Encode(c) : c; }
V Decoded(At& at, V c) { return Aware(at) ? at.Decode(c) : c; }
double Luma(At& at, V c) { return Dot3(c, at["lumaCoeff"]); }

/// A root is too steep at 0 for floats to follow.
V Root(At& at, V c, double fExponent = 1 / 2.4) {
    // Only the effect on at matters here, as the result is dropped. The margin grows with the
    // largest channel: 0.5 gives 2e-6.
    for (int k = 0; k < 3; ++k) at.Below(c[k], 0, 4e-6 * Largest(Abs(c)));
    return Pow(c, fExponent);
}
// The aware branch calls Root just for its check near 0 and throws the value away; the signal
// itself comes from Encode.
V Signal(At& at, V c) { return Aware(at) ? (Root(at, c), at.Encode(c)) : Root(at, c); }

// Each channel picks its own zone, so one pixel can mix all three. A value equal to white already
// counts as above. The caller works out all three candidates beforehand, and alpha comes from
// inside.
V Zones(At& at, V c, V below, V inside, V above) {
    for (int k = 0; k < 3; ++k)
        inside[k] = at.Below(c[k], Zero(at)[k]) ? below[k] : at.Below(c[k], One(at)[k]) ? inside[k] : above[k];
    return inside;
}

// Gives a graded colour c back the range that clamping took from whole. Between 0 and 1 the result
// is c. Above, c is multiplied: 1.5 with c = 0.8 gives 1.2. Below, it moves away from 1: -0.1 with
// c = 0.2 gives 0.2 - 0.8 * 0.1 = 0.12. The pieces meet at 0 and at 1.
V Recombine(V whole, V c) {
    return Each([](double x, double v) { return x < 0 ? v + (1 - v) * x : v * std::max(x, 1.0); }, whole, c);
}

// Only the smallest and largest curved channels are used. The others keep the relative place they
// had before: in (0.2, 0.4, 1) the middle one lies a quarter of the way up, so with curved ends
// 0.3 and 0.7 it becomes 0.4. For a grey the limit 1e-10 prevents 0 / 0, and the result is the
// smallest curved value.
V KeepingHue(At& at, V c, int nCurve, V excess) {
    const V curved = Each([&](double v) { return at.Curves(2, 0.5, v)[nCurve]; }, Signal(at, c)) + excess;
    at.Below(Largest(c), Smallest(c), 0.003);
    return Mix(Smallest(curved), Largest(curved), (c - Smallest(c)) / std::max(Largest(c) - Smallest(c), 1e-10));
}

// Acts on highlights only: the weight is 0 up to 0.8, 0.5 at 0.9 and 1 from 1 on, judged by the
// colour before contrast. An amount above 1 goes past c: at full weight with c = 1, amount 1.4 and
// scale 1 it gives 0.9 + 0.1 * 1.4 = 1.04.
V Specular(V before, V c, V amount, V kneeScale) {
    const V weight = Sat(before * 5 - 4);
    return Mix(c, Mix((0.8 + 0.1 * weight) * kneeScale, c, amount), weight);
}

/// The boost's option byte comes before that of the reduction. Both are 4 in every kernel.
V Saturation(At& at, V c, int nUnit, double fRow, int nCurve) {
    // Option 4 wins when both are set, and the fixed amount is then ignored. The curve is read at
    // how saturated the colour already is: 0 for a grey and 1 when a channel is 0.
    if (!at.Option(4)) return at.Option(5) ? Saturate(c, at["lumaCoeff"], at["Saturation"].x) : c;
    const double luma = Luma(at, c);
    const double used = (luma - Smallest(c)) / std::max(luma, 1e-10);
    return Saturate(c, at["lumaCoeff"], at.Curves(nUnit, fRow, used)[nCurve]);
}

// The sample holds two pairs of gain and offset, and k = 0 or 2 picks one. The same k picks the
// matching pair in ExposureMin and ExposureMax for channels outside 0 to 1.
V GainByLuma(At& at, V c, int k) {
    const V line = at.Curves(2, 0.25, Root(at, Luma(at, c)).x), low = at["ExposureMin"], high = at["ExposureMax"];
    const V moved = line[k] * c + line[k + 1];
    const double luma = Sat(Luma(at, moved)).x;
    // Pulls the colour towards its luma just far enough to bring a negative channel to 0. With
    // luma 0.4 and smallest channel -0.1 the factor is 0.4 / 0.5 = 0.8. When nothing is negative
    // it is 1.
    const V inside = Mix(luma, moved, (luma - Sat(Smallest(moved)).x) / std::max(luma - Smallest(moved), 1e-10));
    return Zones(at, c, low[k] * c + low[k + 1], inside, high[k] * c + high[k + 1]);
}

std::function<V(At&)> Basic(int nGeneration) {
    return KeepsAlpha([=](At& at, V c) {
        const bool bFirst = nGeneration == 1, bHDR = at.Option(0) && !Aware(at);
        // White / 1.1 maps to 1 whatever Blacks is, and 0 is lifted to 1 - 0.9 = 0.1.
        if (nGeneration == 3 && at.Option(7)) c = at["Blacks"].x * (at["Whites"].x * c - 1) + 1;
        // Scaled and aware rows need only a factor. The later generations bend the range 0 to 1 by
        // a curve and pass on what lies outside: 1.5 adds 0.5 * 0.6 = 0.3.
        if (at.Option(2))
            c = bHDR || Aware(at) ? c * at["HDRExp"].x
                : bFirst          ? GainByLuma(at, c, 0)
                                  : KeepingHue(at, c, 0, Min(c, 0) + Max(c - 1, 0) * at["ExposureMax"].x);
        // The first generation's aware form ends after exposure, so its remaining options have no
        // effect.
        if (bFirst && Aware(at)) return c;
        if (at.Option(3) || at.Option(6)) {
            // The scale before and the one after enclose contrast and highlights together. The
            // colour is kept here because Specular must weigh it as it was before contrast.
            const V before = c = c * (bHDR ? at["prePostScale"].x : 1);
            if (at.Option(3))
                c = bFirst ? GainByLuma(at, c, 2) : KeepingHue(at, c, 1, c - Min(Max(c, Zero(at)), One(at)));
            if (at.Option(6))
                c = Specular(before, c, at["Specular"].x, bFirst ? at["ExposureMax"].z + at["ExposureMax"].w : 1);
            c = c * (bHDR ? at["prePostScale"].y : 1);
        }
        if (at.Option(1)) c = c * at["tempTint"];
        // Saturation works on the encoded signal. The first generation reads its curve from the
        // second of two rows, the later ones from the middle of a single row.
        return Decoded(at, Saturation(at, Encoded(at, c), 2, bFirst ? 0.75 : 0.5, bFirst ? 0 : 2));
    });
}

V Vibrance(At& at, V c) {
    const double v = at["Vibrance"].x, mn = Sat(Smallest(c)).x, mx = Sat(Largest(c)).x,
                 s = (mx - mn) / std::max(mx, 1e-10);
    // a fades the effect out in near-black and reaches 1 when the largest channel is 1/16. b is 0
    // for greys and for full saturation, and 0.4375 at saturation 0.5.
    const double a = 1 - std::pow(1 - Sat(16 * mx).x, 2), b = 1 - std::pow(1 - s * (1 - s), 2);
    if (!at.Option(2))
        return mx * (1 + v * a * b * (1 - mx)) + (1 + v / 4) * (1 + v * (1 - a * s * (s + 1) / 2)) * (c - mx);
    // The remainder puts reds on both sides of 0, so 350 degrees becomes -10 and the band below
    // needs no wrap-around.
    const double degrees = std::remainder(ToHls(c).x * 360, 360);
    // The weight rises from -60 to 0 degrees, stays full up to 30 and is gone at 45. There the
    // boost is weaker: at full weight 0.6 becomes 0.6 * (1 - 0.4) = 0.36.
    const double w = Sat(std::min((degrees + 60) / 60, (45 - degrees) / 15)).x * (1 - s * s),
                 z1 = v * (1 + w * (v - 1));
    return mx * (1 + a * z1 * b * (1 - mx) / 4) +
           (c - mx) / (1 - a * (0.833333333 - 0.404761571 * w) * z1 * (1 - mn) * (1 - s));
}

// Carries two versions along: whole keeps the values outside 0 to 1, while c is the clamped colour
// that the curves can take. The last line joins them again.
V Look(At& at, V source) {
    V whole = Encoded(at, source), c = Decoded(at, Sat(whole));
    if (at.Option(1)) {
        const V line = at.Curves(2, 0.75, Signal(at, Luma(at, c)).x);
        c = line.x * c + line.y;
    }
    if (at.nOptions & 0x3C) {
        // Vibrance and saturation must see the full range, so it is restored first. After them c
        // is clamped afresh from the new whole, which also becomes the reference for the last
        // Recombine.
        whole = Recombine(whole, Encoded(at, c));
        whole = Saturation(at, at.nOptions & 0xC ? Vibrance(at, whole) : whole, 2, 0.75, 2);
        c = Decoded(at, Sat(whole));
    }
    if (at.Option(0))
        c = Aware(at) ? at.Decode(Pow(at.OwnCurves(2, 0.25, at.Encode(c)), 1 / 2.4))
                      : at.OwnCurves(2, 0.25, Root(at, c));
    return Decoded(at, Recombine(whole, Encoded(at, c)));
}

V Wheels(At& at, V c, bool bHDR, int nUnit, double fRow) {
    // Aware rows ignore the scaling, whatever the option says.
    bHDR &= !Aware(at);
    c = c * (bHDR ? at["prePostScale"].x : 1);
    const V graded = Zones(at, c, c * at["WheelsMinGain"] + at["WheelsMinOffset"],
                           at.OwnCurves(nUnit, fRow, Signal(at, c)), c * at["WheelsMaxGain"] + at["WheelsMaxOffset"]);
    return bHDR ? Specular(c, graded, at["Specular"], at["specOffset"]) * at["prePostScale"].y : graded;
}

V Key(At& at) {
    V c = at.Input();
    if (at.Option(0)) c = Mix(c, at.MeanOfFlatLines(2, at["maxDiff5"], Zero(at), One(at)), at["strength"]);
    const V p = Root(at, Abs(c), 0.1593017578125);
    // This is the PQ encoding, worked out on the absolute value with the sign put back afterwards.
    // An input of 1 gives 19.6875 / 19.6875 and so stays 1.
    const V pq = Pow((0.8359375 + 18.8515625 * p) / (1 + 18.6875 * p), 78.84375) * c / Abs(c);
    const double key = at.Key(at.Option(1) && !Aware(at) ? pq : Signal(at, c));
    // invert differs by channel, so one key checks several blends: 0.9 gives 0.9, 0.1, 0.74 and
    // 0.34.
    return Mix(key, 1 - key, at["invert"]);
}

V Layer(At& at, V c) {
    if (at.Option(0)) c = Wheels(at, c, at.Option(1), 3, 0.25);
    if (at.Option(2)) c = c * at["tempTint"];
    if (at.Option(3)) {
        const V scale = at.Option(1) && !Aware(at) ? at["prePostScale"] : 1, limits = at["contrastMinMax"];
        c = c * scale.x;
        // Channels below black are raised to it before the luma is taken. One gain then serves
        // every channel from black upwards, which keeps their ratios; lower ones are multiplied by
        // 0.4.
        const double gain = at.Curves(3, 0.25, Signal(at, Luma(at, Max(c, Zero(at)))).x).w;
        c = c * Zones(at, c, limits.x, gain, gain) * scale.y;
    }
    return Decoded(at, Saturation(at, Encoded(at, c), 3, 0.75, 0));
}

V ToneCurves(At& at, V source) {
    const V scale = at.Option(0) ? at["prePostScale"] : 1;
    V c = Aware(at) ? Min(Max(source, Zero(at)), One(at)) : Sat(source * scale.x);
    // Must be taken before the curves change c. Aware rows add it back at the end, while the
    // others use Recombine.
    const V excess = source - c;
    if (at.Option(1)) c = KeepingHue(at, c, 3, 0);
    if (at.Option(2)) c = at.OwnCurves(2, 0.5, Signal(at, c));
    return Aware(at) ? c + excess : Recombine(source * scale.x, c) * scale.y;
}

V RGBCurves(At& at) {
    const V c = Sat(at.Input());
    const double luma = Dot3(c, at["luminance"]);
    // The divisor is the luma squeezed slightly inwards, 2/4096 at black, so it never reaches 0.
    // The quotient is a common gain for all channels, and the curves for single channels follow.
    return WithAlpha(at.OwnCurves(2, 0.0625, Sat(c * at.Curves(2, 0.0625, luma).w / ((luma * 4095 + 2) / 4096))), c.w);
}

V Row(const float (&row)[3]) { return {row[0], row[1], row[2]}; }

V ColorCurvesOf(At& at, V c) {
    const V weights = at[Aware(at) ? "lumaCoeff" : "luminance"];
    // Hue means little for a near-grey and jumps where 1 meets 0, so such pixels are marked
    // undecided. Colours above 1 are scaled down first.
    const auto hueOf = [&](V color) {
        color = color / std::max(Largest(color), 1.0);
        at.bUndecided |= Smallest(Sat(color)) >= 0.99 * Largest(Sat(color));
        at.Below(ToHls(color).x, 0), at.Below(ToHls(color).x, 1);
        return ToHls(color).x;
    };
    if (at.Option(5)) {
        // The distance runs the short way round the hue circle: 0.1 and 0.9 are 0.2 apart, which
        // gives t = 0.8.
        const double t = std::abs(std::remainder(hueOf(c) - at["overlayData"].x, 1)) / at["overlayData"].y;
        const V pale = Mix((Largest(c) + Smallest(c)) / 2, c, std::cos(std::min(t, 1.0) * std::numbers::pi / 2));
        // Makes up for the brightness lost to greying, within limits. Hues farther away than the
        // width then leave without any curve.
        c = pale * std::clamp(Dot3(Abs(c), weights) / Dot3(Abs(pale), weights), 2 / 3.0, 2.5);
        if (at.Below(1, t)) return c;
    }
    // A sample of 0.5 is neutral, as 1.2 * 0.5 - 0.6 = 0.
    const auto value = [&](int nUnit, double x) {
        return at.Curves(nUnit, 0.0625, x) * at["rangeScaleOffset"].x + at["rangeScaleOffset"].y;
    };
    double hue = at.nOptions & 7 ? hueOf(c) : 0, gain = 1;
    // Each call reads at the current hue and then nudges it for the next, 0.25 to about 0.25043.
    // The order of options 0, 1 and 2 therefore affects the result.
    const auto byHue = [&] { return value(2, std::exchange(hue, (hue * 4095 + 2) / 4096)); };
    const V signal = Root(at, c, 0.416666), chroma = signal - Dot3(signal, weights);
    if (at.Option(0)) gain *= 1 + byHue().x;
    if (at.Option(3)) gain *= 1 + value(2, Dot3(signal, weights)).w;
    if (at.Option(4)) gain *= 1 + value(3, std::min(std::sqrt(Dot3(chroma, chroma)), 1.0)).x;
    // Caps every channel at its own value times the gain, or at 0 if that is negative. Without a
    // boost there is no cap.
    const V lit = gain > 1 ? Max(c * gain, 0) : V(HUGE_VAL);
    c = Min(Saturate(c, weights, gain), lit);
    if (at.Option(1)) {
        const double angle = -std::numbers::pi * byHue().y;
        // The first component is a luma that the rotation leaves alone; only the other two turn. A
        // neutral sample gives angle 0 and the colour returns as it came.
        const V o = Times(Root(at, c, 0.416666), {0.212671, 0.71516, 0.072169}, {-0.197216, -0.280654, 0.47787},
                          {0.437934, -0.389761, -0.0481728});
        const V turned =
            Times(o, {1, 0, 0}, {0, std::cos(angle), -std::sin(angle)}, {0, std::sin(angle), std::cos(angle)});
        c = Pow(Times(turned, {1, 0.03164859, 1.81207827}, {1, -0.2094867, -0.57996217}, {1, 1.98264868, 0.40722817}),
                2.4);
    }
    if (!at.Option(2)) return c;
    const V e = Root(at, c, 0.416666);
    V yuv = Aware(at)
                ? Times(e, Row(kRGBToYUV[0]), Row(kRGBToYUV[1]), Row(kRGBToYUV[2]))
                : Times(e, {0.212671, 0.71516, 0.072169}, {-0.114572, -0.385428, 0.5}, {0.5, -0.454153, -0.045847});
    // Weak colours are spared: a chroma length of 0.05 takes half the effect, a grey none.
    yuv.x *= 1 + byHue().z * std::min(10 * std::hypot(yuv.y, yuv.z), 1.0);
    return Pow(Aware(at) ? Times(yuv, Row(kYUVToRGB[0]), Row(kYUVToRGB[1]), Row(kYUVToRGB[2]))
                         : Times(yuv, {1, 0, 1.5748}, {1, -0.187324, -0.4681243}, {1, 1.8556, 0}),
               2.4);
}

V ColorCurves(At& at, V c) {
    if (!Aware(at)) return ColorCurvesOf(at, c);
    // The curves begin with a root of about 1 / 2.4, so the encoded signal is raised to 2.4 first
    // to cancel it.
    const V signal = SignedPow(ColorCurvesOf(at, SignedPow(at.Encode(c), 2.4)), 1 / 2.4);
    at.bUndecided |= at.nColorMode == GxColorMode::kPQ && Largest(Abs(signal)) > 1.4; // on the way to its pole
    return at.Decode(signal);
}

/// None, each alone, and all.
std::vector<uint32_t> EachOption(int nBytes, std::vector<uint32_t> options = {}) {
    // The caller's extra sets come first. Six bytes add 0, 0x3F and six single bits.
    options.insert(options.end(), {0, (1u << nBytes) - 1});
    for (int i = 0; i < nBytes; ++i) options.push_back(1 << i);
    return options;
}

/// The log signals press 0 to 1 so closely together that hues would be noise: these colours span many stops.
V ManyStops(int x, int y, V noise) { return (x + y) % 8 ? Pow(noise * 0.9 + 0.15, 3) : noise * 1.3 - 0.1; }

const Cases kCases = [] {
    // These sets reach what single options cannot: 0x05, 0x09 and 0x41 join option 0 with a step
    // it alters, 0x48 joins contrast and highlights, and 0xEE leaves out option 4 so that the
    // fixed saturation shows.
    const std::vector<uint32_t> basic = EachOption(8, {0x05, 0x09, 0x41, 0x48, 0xEE});
    std::vector<Case> rows;
    for (const bool bAware : {false, true}) {
        const auto add = [&](const char* pcName, std::function<V(At&)> model, std::vector<uint32_t> options,
                             std::vector<Table> tables) {
            rows.push_back({.pcName = pcName,
                            .model = model,
                            .variables = kVariables,
                            .bAware = bAware,
                            .options = options,
                            .tables = tables,
                            .pfnPicture = ManyStops});
        };
        add("VmColor.BasicCorrection", Basic(1), basic, {{2, k2D, 2}});
        if (!bAware) add("VmColor.BasicCorrection2", Basic(2), basic, {{2, k2D}});
        add("VmColor.BasicCorrection3", Basic(3), basic, {{2, k2D}});
        add("VmColor.LookAdjustments", KeepsAlpha(Look), EachOption(6, {0x2B}), {{2, k2D, 2}});
        add("VmColor.Wheels", KeepsAlpha([](At& at, V c) { return Wheels(at, c, at.Option(0), 2, 0.5); }),
            AllOptions(!bAware), {{2, k2D}});
        add("VmColor.SecondaryKey", Key, {0, 2}, {{2, k2D, 4, KeyTexel}});
        add("VmColor.SecondaryKey", Key, {1}, {{2, k2D, 4, KeyTexel}});
        // Changes only the row just added, so it must stay directly after that call.
        rows.back().pfnPicture = [](int x, int y, V noise) { return Calm(x, y, noise) * V(1, 1, 0.1, 1); };
        add("VmColor.SecondaryLayer", KeepsAlpha(Layer), EachOption(6, {0x03, 0x0A}), {{3, k2D, 2}});
        add("VmColor.ToneCurves", KeepsAlpha(ToneCurves), AllOptions(3), {{2, k2D}});
        add("ColorCurves", KeepsAlpha(ColorCurves), EachOption(6, {0x03, 0x1F}), {{2, k2D}, {3, k2D}});
        if (!bAware) add("PrimaryRGBCurves", RGBCurves, {0}, {{2, k2D}});
    }
    return rows;
}();

} // namespace
} // namespace kernel_cases
