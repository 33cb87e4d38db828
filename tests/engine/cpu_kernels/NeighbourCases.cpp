// The kernels that read a pixel's neighbours.

#include "KernelCases.h"

#include "cpu_context/GxTextureUnit.h"

#include <algorithm>

namespace kernel_cases {
namespace {

// Pairs each kernel that reads neighbouring pixels with a model that works out its result in plain
// arithmetic. A model reaches its taps through at.Input and at.Original and looks these constants
// up by name, so a name changed here must change in the models too. Helpers such as Line,
// Gradient2 and BlurredKey are shared by several models, and kCases at the end gives this one
// table to every row. Single-number settings such as lineWidth carry 9 in the components the
// models leave alone.
const Variables kVariables = {{"center", {4, 3, 5, 2}},
                              {"side", {1, 2, 0.5, -0.3}},
                              {"corner", {0.5, 0.25, 1, 0.1}},
                              {"invSum", {0.14, 0.12, 0.13, 0.2}},
                              {"w1", {0.9, 1.2, 0.7, 0.6}},
                              {"w2", {0.8, 0.9, 0.6, 0.5}},
                              {"w3", {0.7, 0.8, 0.5, 0.4}},
                              {"w4", {0.6, 0.7, 0.4, 0.3}},
                              {"w5", {0.5, 0.4, 0.3, 0.2}},
                              {"w6", {0.4, 0.3, 0.2, 0.1}},
                              {"w7", {0.3, 0.2, 0.1, 0.4}},
                              {"weights", {0.9, 0.6, 0.4, 0.1}},
                              {"threshold", {0.5, 0.6, 0.4, 0.3}},
                              {"negThreshold", {-0.4, -0.5, -0.3, -0.2}},
                              {"intensity", {1.5, 1.2, 0.8, 0.1}},
                              {"blend", {0.7, 0.9, 0.4, 0.2}},
                              {"amplif", {2, 3, 4, 5}},
                              {"bleachBypass", {0.3, 0.5, 0.2, 0.9}},
                              {"colorTone", {0.6, 0.7, 1.1, 0.2}},
                              {"desat", {-0.2, -0.1, -0.3, -0.9}},
                              {"maxDiff3", {0.1, 0.3, 9, 9}},
                              {"maxDiff5", {0.25, 0.5, 9, 9}},
                              {"strength", {0.9, 0.7, 0.8, 0.5}},
                              {"invert", {0.2, 0.9, 0.4, 0.6}},
                              {"offset", {0.1, -0.1, 0.05, 0.3}},
                              {"gamma", {1.2, 0.9, 1.5, 2}},
                              {"gain", {1.1, 0.8, 0.9, 3}},
                              {"outsideA", {0.5, 0.6, 0.7, 0.8}},
                              {"outsideB", {0.1, 0.2, 0.15, 0.3}},
                              {"luminance", {0.25, 0.6, 0.15, 0.3}},
                              {"saturation", {1.3, 1.2, 0.8, 2}},
                              {"postSaturation", {0.7, 0.9, 1.1, 3}},
                              {"desatCoeffs", {0.1, 0.2, 0.05, 9}},
                              {"lineWidth", {2.5, 9, 9, 9}},
                              {"embossLevel", {0.3, 0.5, 0.2, 9}},
                              {"exponent", {2.2, 9, 9, 9}},
                              {"ambient", {0.2, 0.1, 0.3, 0.4}},
                              {"diffuse", {0.8, 0.5, 0.2, 0.1}},
                              {"specular", {0.9, 0.8, 0.6, 0.3}}};

// The weights need not add up to 1: in x they make 4 + 4 * 1 + 4 * 0.5 = 10, and invSum 0.14 turns
// a flat picture into 1.4 times itself. Each tap goes through prepare before it is weighted, which
// lets a caller average in another space.
V Weighted3x3(At& at, const std::function<V(V)>& prepare) {
    const char* const weights[] = {"center", "side", "corner"};
    V sum;
    // The squared distance picks the name: 0 is the centre, 1 a side and 2 a corner.
    for (int dy = -1; dy <= 1; ++dy)
        for (int dx = -1; dx <= 1; ++dx) sum = sum + prepare(at.Input(dx, dy)) * at[weights[dx * dx + dy * dy]];
    return sum * at["invSum"];
}

// Blurs along (dx, dy) with weight 1 in the middle and w1 to w7 outwards, the same on both sides,
// so nReach can be 7 at most. The limit least is applied to each tap before weighting, not to the
// sum, and its default changes nothing. With nComponent at 0 or more, that one component of every
// weight and of invSum serves all channels.
V Line(At& at, int dx, int dy, int nReach, V least = -HUGE_VAL, int nComponent = -1) {
    const auto weight = [&](const std::string& name) {
        return nComponent < 0 ? at[name.c_str()] : at[name.c_str()][nComponent];
    };
    V sum;
    for (int k = -nReach; k <= nReach; ++k)
        sum = sum + Max(at.Input(k * dx, k * dy), least) * (k ? weight("w" + std::to_string(std::abs(k))) : 1);
    return sum * weight("invSum");
}

// Blurs the same row twice, first with the x weights and then with the y weights, and reduces each
// blur to one number. The two land in x and y, the pair that Day2NiteV subtracts.
V Day2NiteH(At& at) {
    V result;
    for (int k = 0; k < 2; ++k) {
        const V b = Line(at, 1, 0, 4, 0, k);
        const double l = Dot3(b, 0.5);
        const V xyz = Times(Mix(b, 1.5 * b * l + 0.5 * l * l, at["bleachBypass"]), {0.5149, 0.3244, 0.1607},
                            {0.2654, 0.6704, 0.0642}, {0.0248, 0.1248, 0.8504});
        // The lower limit on x keeps black from dividing by zero. With x, y and z all 1 the factor
        // is 1.33 * 3 - 1.68 = 2.31.
        result[k] = xyz.y * (1.33 * (1 + (xyz.y + xyz.z) / std::max(xyz.x, 0.001)) - 1.68);
    }
    return result;
}

// Chooses between the two blurs by their difference d. Negative d gives s.y. From 0 to 1 the
// quotient is at least 1 and gives s.x, even at d = 0, where it is infinite and Sat brings it to
// 1. Beyond 1 it falls again: d = 32 gives 0.5, halfway between both.
V Day2NiteV(At& at) {
    const V s = Line(at, 0, 1, 4);
    const double d = s.x - s.y;
    const V night = Mix(s.y, s.x, Sat(std::pow(std::max(d, 0.001), 0.8) / d)) * at["colorTone"];
    // The tap weights below are 0.299, 0.587 and 0.114 divided by 4, so the dot product is the
    // luma of the mean of these four pixels. A mean luma of 0.5 with desat -0.2 lets 0.3 of the
    // original red through.
    const V around = at.Original() + at.Original(-1, 0) + at.Original(0, -1) + at.Original(1, 1);
    return Mix(night, at.Original(), WithAlpha(Sat(Dot3(around, {0.07475, 0.14675, 0.0285}) + at["desat"]), 1));
}

/// Stripes of both directions, with as much noise as makes some of them rough.
V Stripes(int x, int y, V noise) { return noise * 0.13 + 0.01 * (x % 19 + 1) * ((x < 19 ? y : x) % 2); }

// Finds lines one pixel wide: each of three neighbouring rows must be flat along its length, and
// the middle one must differ from both others. With bRows false the tap lambda swaps the axes, so
// the same tests run on columns.
V EdgeMask(At& at, bool bRows) {
    const auto tap = [&](int along, int across) { return bRows ? at.Input(along, across) : at.Input(across, along); };
    const auto sum = [&](int k) { return tap(-1, k) + tap(0, k) + tap(1, k); };
    bool bEdge = true;
    for (int k = -1; k <= 1; ++k) {
        // The &= has no short circuit, so Below is called for this test on every row even after an
        // earlier one has failed.
        bEdge &= at.Below(Dot3(Abs(tap(-1, k) - tap(0, k)) + Abs(tap(-1, k) - tap(1, k)), 1), 0.35);
        bEdge &= k == 0 || !at.Below(Dot3(Abs(sum(0) - sum(k)), 1) / 3, 0.065);
    }
    return bEdge;
}

// The mask is read along (dx, dy) but the blur runs across it, hence the swapped (dy, dx). For (1,
// 0) the mask comes from the left and right pixels and the blur from those above and below. Sat is
// needed because the three mask taps can add up to more than 1.
V Composer(At& at, int dx, int dy) {
    const V blur = (at.Original() + at["w1"] * (at.Original(dy, dx) + at.Original(-dy, -dx))) * at["invSum"];
    return Mix(at.Original(), blur, Sat(at.Input().x + at.Input(-dx, -dy).y + at.Input(dx, dy).z));
}

V DegrainPass1(At& at) { return at.MeanOfFlatLines(1, at["maxDiff3"]); }
V DegrainPass2(At& at) { return Mix(at.Original(), at.MeanOfFlatLines(2, at["maxDiff5"]), at["strength"]); }

// Keeps a pixel when its mask value is less than 0.08 above that of at least one neighbour. The
// difference is signed, so a higher neighbour counts as alike. A pixel that stands out from all
// four, such as 0.9 among 0.5, becomes 5/6 neighbour mean and 1/6 itself, with its own alpha.
V ArtifactRepair(At& at) {
    V mean;
    bool bAlike = false;
    for (const auto& [dx, dy] : {std::pair{-1, 0}, {0, -1}, {0, 1}, {1, 0}}) {
        bAlike |= at.Below(at.Input().x - at.Input(dx, dy).x, 0.08);
        mean = mean + at.Original(dx, dy) / 4;
    }
    return WithAlpha(Mix(mean, at.Original(), bAlike ? 1 : 1 / 6.0), at.Original().w);
}

// Takes the median of each channel by itself, alpha included, so the result can be a colour that
// none of the taps had. The lambda must capture by value because it outlives this call.
std::function<V(At&)> Median(int dx, int dy, int nReach) {
    return [=](At& at) {
        V median;
        for (int c = 0; c < 4; ++c) {
            std::vector<double> taps;
            for (int k = -nReach; k <= nReach; ++k) taps.push_back(at.Input(k * dx, k * dy)[c]);
            std::sort(taps.begin(), taps.end());
            // Of the 2 * nReach + 1 sorted taps, index nReach is the middle one.
            median[c] = taps[nReach];
        }
        return median;
    };
}

// Only alpha is blurred. The four components of weights serve distances 1 to 4, hence the index
// minus 1. They make 1 + 2 * (0.9 + 0.6 + 0.4 + 0.1) = 5, and invSum.w is 0.2, so an even key
// stays as it is.
double BlurredKey(At& at, int dx, int dy) {
    double sum = 0;
    for (int k = -4; k <= 4; ++k) sum += at.Input(k * dx, k * dy).w * (k ? at["weights"][std::abs(k) - 1] : 1);
    return sum * at["invSum"].w;
}

// Completes the key blur that SecondaryPass3 began along the rows: that pass leaves the colour
// alone and puts its blur in alpha. The finished key then leads from the outside colour to the
// graded one, and alpha comes back from the original.
V SecondaryPass4(At& at) {
    const V c = at.Input(),
            graded = SignedPow(Saturate(c, at["luminance"], at["saturation"]) * at["gain"] + at["offset"], at["gamma"]);
    return WithAlpha(Mix(c * at["outsideA"] + at["outsideB"], Saturate(graded, at["luminance"], at["postSaturation"]),
                         BlurredKey(at, 0, 1)),
                     at.Original().w);
}

// Returns the squared length of the gradient for each channel, so callers take the root
// themselves. The factor 2 - dy * dy makes the Sobel weights: 2 beside the centre and 1 at the
// corners.
V Gradient2(At& at) {
    V x, y;
    for (int dy = -1; dy <= 1; ++dy)
        for (int dx = -1; dx <= 1; ++dx) {
            x = x + at.Input(dx, dy) * dx * (2 - dy * dy);
            y = y + at.Input(dx, dy) * dy * (2 - dx * dx);
        }
    return x * x + y * y;
}

V Outline(At& at, V c) {
    const double steps = std::sqrt(std::min(Dot3(Gradient2(at), 1), 1.0)) * at["lineWidth"].x;
    return c * (at.Below(steps, 1) + at.Below(steps, 2) - 1);
}

V Copperplate(At& at, V c) {
    const auto f = [&](int dx, int dy) { return Dot3(at.Input(dx, dy), at["embossLevel"]); };
    // The slope of the brightness serves as a surface normal, with z fixed at 1 before scaling, so
    // a flat area faces straight up.
    V n(f(-1, 0) - f(1, 0), f(0, 1) - f(0, -1), 1);
    n = n / std::sqrt(Dot3(n, n));
    // Reflects (0, 0, 1) about the normal and compares it with a light direction of length 1. A
    // flat area gives 0.8944, which the exponent 2.2 lowers to about 0.78.
    const V gleam = Pow(Sat(Dot3(2 * n.z * n - V(0, 0, 1), {0.35777, 0.2683, 0.8944})), at["exponent"].x);
    return gleam * at["specular"] + at["diffuse"] * f(0, 0) * (1 + at["ambient"]);
}

// Returns the mean of the quadrant whose colours vary least. Each quadrant has the pixel itself at
// a corner, so side 3 reaches 2 pixels and covers 5x5, and side 4 covers 7x7. The quadrants
// overlap on the middle row and column.
V Kuwahara(At& at, int nSide) {
    std::vector<V> quadrants;
    for (int q = 0; q < 4; ++q) {
        V sum, squares;
        for (int i = 0; i < nSide * nSide; ++i) {
            const V tap = at.Input(i % nSide * (q % 2 * 2 - 1), i / nSide * (q / 2 * 2 - 1));
            sum = sum + tap / (nSide * nSide), squares = squares + tap * tap / (nSide * nSide);
        }
        // Alpha carries the variance, summed over three channels, as the sorting key. It is still
        // there on return, so the rows wrap this function in KeepsAlpha.
        quadrants.push_back(WithAlpha(sum, Dot3(squares - sum * sum, 1)));
    }
    std::sort(quadrants.begin(), quadrants.end(), [](V a, V b) { return a.w < b.w; });
    // The result is dropped; the call is there for its effect on at when the two best quadrants
    // nearly tie and either could win.
    at.Below(quadrants[0].w, quadrants[1].w, 1e-5);
    return quadrants[0];
}

// Goes beyond both ends: noise 0 gives -0.2 and noise 1 gives 2.3.
V Bright(int, int, V noise) { return noise * 2.5 - 0.2; }

const Cases kCases = [] {
    std::vector<Case> rows = {
        {"Convolve", [](At& at) { return Weighted3x3(at, [](V tap) { return tap; }); }},
        {.pcName = "Convolve",
         .model = KeepsAlpha([](At& at, V) {
             // The averaging happens on encoded values raised to 2.4. Both steps are undone in
             // reverse order, root first and then Decode.
             return at.Decode(
                 SignedPow(Weighted3x3(at, [&](V tap) { return SignedPow(at.Encode(tap), 2.4); }), 1 / 2.4));
         }),
         .bAware = true,
         .pfnPicture = MostlyInside},
        {"ConvolveH", [](At& at) { return Line(at, 1, 0, 4); }},
        {"ConvolveV", [](At& at) { return Line(at, 0, 1, 4); }},
        {"fxBloomH", [](At& at) { return Line(at, 1, 0, 7, at["threshold"]); }},
        {.pcName = "fxBloomV",
         .model =
             [](At& at) {
                 // The negative threshold is added once, after the blur, whereas fxBloomH limits
                 // every tap.
                 return at.Original() + at["blend"] * at["intensity"] * (Line(at, 0, 1, 7) + at["negThreshold"]);
             },
         .pcBefore = "fxBloomH"},
        {"OverRangeGlowH", [](At& at) { return Line(at, 1, 0, 4, 1); }},
        {.pcName = "OverRangeGlowV",
         .model = [](At& at) { return Max(Line(at, 0, 1, 4) - 1, 0) * at["amplif"] + Min(at.Original(), 1); },
         .pfnPicture = Bright,
         .pcBefore = "OverRangeGlowH"},
        {"fxDay2NiteH", Day2NiteH},
        {.pcName = "fxDay2NiteV", .model = Day2NiteV, .pfnPicture = Bright, .pcBefore = "Gamma"},

        {.pcName = "fxAntiAliasH", .model = [](At& at) { return EdgeMask(at, true); }, .pfnPicture = Stripes},
        {.pcName = "fxAntiAliasV", .model = [](At& at) { return EdgeMask(at, false); }, .pfnPicture = Stripes},
        {.pcName = "fxAntiAliasComposerH",
         .model = [](At& at) { return Composer(at, 1, 0); },
         .pfnPicture = Calm,
         .pcBefore = "Gain"},
        {.pcName = "fxAntiAliasComposerV",
         .model = [](At& at) { return Composer(at, 0, 1); },
         .pfnPicture = Calm,
         .pcBefore = "Gain"},
        {.pcName = "fxDegrainPass1", .model = DegrainPass1, .pfnPicture = Calm},
        {.pcName = "fxDegrainPass2", .model = DegrainPass2, .pfnPicture = Calm, .pcBefore = "Gain"},
        {.pcName = "ArtifactRemoverPass1",
         .model = [](At& at) { return 1 - at.Input().y + ToHls(at.Input()).z; },
         .pfnPicture = MostlyInside},
        {.pcName = "ArtifactRemoverPass2", .model = ArtifactRepair, .pcBefore = "ArtifactRemoverPass1"},
        {"fxMedianFilter(3x3)H", Median(1, 0, 1)},
        {"fxMedianFilter(3x3)V", Median(0, 1, 1)},
        {"fxMedianFilter(5x5)H", Median(1, 0, 2)},
        {"fxMedianFilter(5x5)V", Median(0, 1, 2)},
        {"MedianFilter7H", Median(1, 0, 3)},
        {"MedianFilter7V", Median(0, 1, 3)},

        {.pcName = "SecondaryPass1", .model = DegrainPass1, .pfnPicture = Calm},
        {.pcName = "SecondaryPass2",
         .model =
             [](At& at) {
                 // A partial invert blends the key with its opposite: 0.9 at invert 0.2 becomes
                 // 0.9 * 0.8 + 0.1 * 0.2 = 0.74. The cleaned colour serves only to find the key;
                 // the original colour is what goes out.
                 const double key = at.Key(DegrainPass2(at));
                 return WithAlpha(at.Original(), Mix(key, 1 - key, at["invert"].x).x);
             },
         .tables = {{2, GxTextureTarget::k2D, 4, KeyTexel}},
         .pfnPicture = Calm,
         .pcBefore = "SecondaryPass1"},
        {"SecondaryPass3", [](At& at) { return WithAlpha(at.Input(), BlurredKey(at, 1, 0)); }},
        {.pcName = "SecondaryPass4", .model = SecondaryPass4, .pcBefore = "SecondaryPass3"},

        {"fxSobelOperator", KeepsAlpha([](At& at, V) { return Pow(Gradient2(at), 0.5); })},
        {"fxCrayonDrawing",
         KeepsAlpha([](At& at, V) { return 1 - Sat(std::sqrt(Dot3(Gradient2(at), at["desatCoeffs"]))); })},
        {.pcName = "fxOutline",
         .model = KeepsAlpha(Outline),
         .pfnPicture = [](int x, int, V noise) { return noise * 0.02 * x; }},
        {"fxEmboss", KeepsAlpha([](At& at, V c) {
             // On a flat area the taps cancel, 1.5 * 2 - 3 = 0, and the grey 1/3 remains.
             return Dot3(1.5 * (at.Input(0, 1) + at.Input(-1, 0)) - 3 * c, at["embossLevel"]) + 1 / 3.0;
         })},
        {"fxCopperplate", KeepsAlpha(Copperplate)},
        {"fxKuwaharaFilter(5x5)", KeepsAlpha([](At& at, V) { return Kuwahara(at, 3); })},
        {"fxKuwaharaFilter(7x7)", KeepsAlpha([](At& at, V) { return Kuwahara(at, 4); })},
    };
    // Set here for all rows at once, so a row's own variables would be overwritten.
    for (Case& row : rows) row.variables = kVariables;
    return rows;
}();

} // namespace
} // namespace kernel_cases
