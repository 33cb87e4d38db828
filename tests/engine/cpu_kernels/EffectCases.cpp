// The kernels that change a colour's encoding, and the effects on single pixels.

#include "KernelCases.h"

#include "cpu_context/GxTextureUnit.h"

namespace kernel_cases {
namespace {

using namespace GxTextureTarget;

// Values that the rows of kCases share. Components that a model leaves unread often hold a number
// such as 9, so a kernel that used one would give a plainly different result.
const Variables kVariables = {{"RCoeffs", {0.9, 0.2, -0.1, 0.05}},
                              {"GCoeffs", {0.1, 0.7, 0.3, -0.1}},
                              {"BCoeffs", {-0.2, 0.1, 1.2, 0.2}},
                              {"matrixR", {0.8, 0.1, 0.1, 0.02}},
                              {"matrixG", {0.2, 0.9, -0.1, 0.03}},
                              {"matrixB", {0.1, -0.2, 1.1, -0.04}},
                              {"desatCoeffs", {0.3, 0.4, 0.2, 0.25}},
                              {"Exposure", {1.1, 0.9, 0.8, 3}},
                              {"BlackLevel", {0.01, -0.02, 0.03, 3}},
                              {"__scale1", {0.9, 0.8, 1.1, 2}},
                              {"__offset1", {0.05, 0.1, -0.05, 2}},
                              {"__scale3", {0.7, 0.9, 0.8, 2}},
                              {"__offset3", {0.1, 0.02, 0.15, 2}},
                              {"__scale6", {1.1, 0.7, 0.9, 2}},
                              {"__offset6", {-0.1, 0.2, 0.04, 2}},
                              {"Gamma", {2.2, 9, 9, 9}},
                              {"gainLow", {1.1, 0.8, 1.3, 9}},
                              {"gainMid", {0.9, 1.2, 0.7, 9}},
                              {"gainHigh", {0.95, 0.6, 1.1, 9}},
                              {"offsetLow", {0.02, 0.01, -0.002, 9}},
                              {"offsetMid", {-0.01, -0.02, 0.004, 9}},
                              {"offsetHigh", {0.03, 0.005, 0.001, 9}},
                              {"numOfColors", {4, 3, 7, 9}},
                              {"invNumOfColors", {0.25, 0.3, 0.14, 9}},
                              {"inverse", {1, 0.8, 0.3, 0.6}},
                              {"color", {0.7, 0.4, 0.2, 0.5}},
                              {"invColor", {0.2, 0.5, 0.9, 0.6}},
                              {"colorTone", {0.6, 0.7, 1.1, 0.2}},
                              {"IQMask", {9, 0.1, -0.02, 9}},
                              {"clampScale", {0.2, 0.1, 0.15, -0.1}},
                              {"windowYW", {9, 11, 22, 9}},
                              {"windowXZ", {9, 3, 30, 9}},
                              {"rcpHeightAA", {1 / 18.0, 0.4, 0.25, 9}},
                              {"scaleToOne", {1.5, 9, 9, 9}},
                              {"remap", {1, 0.001, 0, 0.3}},
                              {"showRange", {0.2, 0.7, 0.4, 0.6}}};

// Each variable is one row of the matrix, with its offset in w. With the Coeffs rows above, a grey
// of 0.5 gets a red of 0.5 * (0.9 + 0.2 - 0.1) + 0.05 = 0.55.
V Affine(At& at, V c, const char* pcRed, const char* pcGreen, const char* pcBlue) {
    return Times(c, at[pcRed], at[pcGreen], at[pcBlue]) + V(at[pcRed].w, at[pcGreen].w, at[pcBlue].w);
}

V Table(At& at, int nUnit, bool bCube, bool bShaper, V c) {
    const V shaped(at.Table1D(nUnit, c.x).x, at.Table1D(nUnit, c.y).y, at.Table1D(nUnit, c.z).z);
    // A shaper sits in unit nUnit and its cube in the next one, whereas a cube alone sits in nUnit
    // itself.
    return !bCube ? shaped : bShaper ? at.Table3D(nUnit + 1, shaped) : at.Table3D(nUnit, c);
}

std::function<V(At&)> Lut(bool bCube, bool bShaper) {
    return KeepsAlpha(
        [=](At& at, V c) { return Table(at, 1, bCube, bShaper, Sat(c * at["__scale1"] + at["__offset1"])); });
}

/// As the makers publish them, where they do.
double InputCurve(At& at, double v) {
    // Reaches 1 at code value 685 of 1023.
    const double cineon = std::pow(10, (v * 1023 - 685) / 300);
    switch (at.nKernelMode) {
    case 0:
        return v;
    case 1:
        return cineon;
    case 2:
        // Both branches give about 0.14066 at the joint of 0.131292, so after the subtraction the
        // curve passes through 0 there without a step.
        return (at.Below(v, 0.131292) ? 0.20196704683 * v + 0.11414264596
                                      : 0.19758246873 * std::pow(10, (v - 0.391007) / 0.24719) + 0.1230769452) -
               0.140659344;
    case 3:
        return at.Below(v, 0.1496582) ? (v - 0.092809) / 5.367655
                                      : (std::pow(10, (v - 0.385537) / 0.24719) - 0.052272) / 5.555556;
    case 4:
        return 0.9 * std::pow(10, 2.69097816644789 * v - 1.6631777765388724) - 0.0338256;
    case 5:
        // Stretches the cineon curve so that code 95, which is 590 below 685, gives 0 while 685
        // stays at 1.
        return 1 + (cineon - 1) / (1 - std::pow(10, -590 / 300.0));
    case 6:
        return 2.2229302449168147 * std::pow(10, (v - 1) * 1023 / 510) - 0.04874942991681485;
    case 7:
        return 1 + 1.0089187265738195 * (std::pow(10, 3.41 * v - 2.2668866666666667) - 1);
    default:
        return Pow(v, 2.2).x;
    }
}

// The order is fixed: input table, curve, exposure, matrix, output table. The curve is not
// optional, but mode 0 leaves the colour alone. Options 5 and 6 choose cube and shaper for the
// input table, 2 and 3 for the output table, so an options value of 0x05 means an output cube
// without a shaper.
V ColorSpaceStep(At& at, V c) {
    if (at.Option(4)) c = Table(at, 6, at.Option(5), at.Option(6), c * at["__scale6"] + at["__offset6"]);
    c = Each([&](double v) { return InputCurve(at, v); }, c);
    if (at.Option(7)) c = c * at["Exposure"] + at["BlackLevel"];
    if (at.Option(1)) c = Affine(at, c, "matrixR", "matrixG", "matrixB");
    return at.Option(0) ? Table(at, 3, at.Option(2), at.Option(3), c * at["__scale3"] + at["__offset3"]) : c;
}

V Rec709ToPQ(At& at, V c) {
    // PQ is scaled to 10000 candelas per square metre, so dividing by 100 puts a white of 1 at
    // 100. The matrix rows add up to about 1, which keeps greys grey.
    const V light = Times(SignedPow(c, 2.4) / 100, {0.822457, 0.177543, 0}, {0.0331932, 0.966807, -2e-07},
                          {0.017085, 0.0724098, 0.910505});
    at.Below(Smallest(Abs(light)), 0, 1e-6);
    // The sign is taken off for the powers and put back at the end by light / Abs(light), which
    // has no value at 0. White comes out at about 0.508.
    const V p = Pow(Abs(light), 2610 / 16384.0);
    return Pow((3424 + 2413 * 32 * p) / (4096 + 2392 * 32 * p), 2523 / 32.0) * light / Abs(light);
}

// The reciprocal lengths of the rows (1, 1, 1), (1, 1, -2) and (1, -1, 0) used below. They make
// the rows orthonormal, so the transposed rows in ColorTransfer undo them.
const V kAxes = Pow({3, 6, 2, 1}, -0.5);

V LAlphaBeta(V c) {
    const V cones = Times(Sat(c), {0.3811, 0.5783, 0.0402}, {0.1967, 0.7244, 0.0782}, {0.0241, 0.1288, 0.8444});
    // Adding 1 before the logarithm takes black to 0 instead of minus infinity.
    return Times(Each([](double v) { return std::log10(v + 1); }, cones), 1, {1, 1, -2}, {1, -1, 0}) * kAxes;
}

V ColorTransfer(At& at, V c, double fLevel) {
    // With option 0 the three settings blend by level: 0.25 takes half low and half mid, 0.5 takes
    // mid alone. Without it low has the full weight.
    const V t = LAlphaBeta(c), low = at.Option(0) ? Sat(1 - 2 * fLevel) : 1,
            high = at.Option(0) ? Sat(2 * fLevel - 1) : 0;
    const V moved = low * (t * at["gainLow"] + at["offsetLow"]) +
                    (1 - low - high) * (t * at["gainMid"] + at["offsetMid"]) +
                    high * (t * at["gainHigh"] + at["offsetHigh"]);
    // Undoes LAlphaBeta from its last step to its first: axes, logarithm with its added 1, then
    // cones.
    return Sat(Times(Pow(10, Times(moved * kAxes, 1, {1, 1, -1}, {1, -2, 0})) - 1, {4.4679, -3.5873, 0.1193},
                     {-1.2186, 2.3809, -0.1624}, {0.0497, -0.2439, 1.2045}));
}

double Floor(At& at, double fValue, double fMargin = 2e-4) {
    // Rounds, then steps back if the value lies below: 2.7 goes to 3 and back to 2, 2.3 goes to 2
    // and stays. The comparison thus happens at the whole number where the result jumps.
    return std::round(fValue) - at.Below(fValue, std::round(fValue), fMargin);
}

// With 4 colours and a threshold of 0.5, 0.7 becomes 3.3, is cut to 3 and gives 0.75. In green and
// blue invNumOfColors is not quite the inverse, so dividing instead would differ.
V Quantized(At& at, V c, V threshold) {
    return Each([&](double v) { return Floor(at, v); }, Sat(c) * at["numOfColors"] + threshold) * at["invNumOfColors"];
}

/// The last mix that is on, for each component.
Case Tinting(V mixes) {
    Case row{"fxTinting", [=](At& at) {
                 const V c = at.Input(), color = at["color"];
                 const V results[] = {color,         c * color,    c + color, 1 - (1 - c) * at["invColor"],
                                      Max(c, color), Min(c, color)};
                 V result;
                 for (int k = 0; k < 4; ++k) result[k] = results[static_cast<int>(mixes[k])][k];
                 return result;
             }};
    // The values up to the chosen mix are 0 or more: mix 2 gives 1, 0, -1, -2, -3. With none of
    // them on, the result is the plain colour.
    for (int i = 0; i < 5; ++i) row.variables["cmp" + std::to_string(i)] = mixes - (i + 1);
    return row;
}

V Night(At& at, V c) {
    // The floor of 0.01 in x keeps the division below defined; black then gives 0, as y is 0.
    const V xyz = Max(Times(Max(c, 0), {0.5149, 0.3244, 0.1607}, {0.2654, 0.6704, 0.0642}, {0.0248, 0.1248, 0.8504}),
                      {0.01, 0, 0});
    return xyz.y * ((1 + (xyz.y + xyz.z) / xyz.x) * 1.33 - 1.68) * at["colorTone"];
}

V ToYiq(V c) { return Times(c, {0.2989, 0.5866, 0.1144}, {0.5959, -0.2741, -0.3218}, {0.2113, -0.5227, 0.3113}); }
V FromYiq(V c) {
    return Times(c, {1.000162113, 0.956268146, 0.620971871}, {1.000035166, -0.271705205, -0.64837378},
                 {1.000270243, -1.105299613, 1.70216405});
}

V Legal(At& at, V c, double k1, double k2, double fHigh, double fLow, double fMost) {
    const double y = c.x, chroma = std::hypot(c.y, c.z);
    if (chroma == 0) return c;
    const double soft =
        Sat(Dot3({k1 * chroma, k2 * (y + chroma), k2 * (1 - y + chroma)}, at["clampScale"]) + at["clampScale"].w).x;
    // Takes the smallest of the softened chroma and the room left, so luma plus or minus chroma
    // stays between fLow and fHigh. With the NTSC limits and a luma of 0.9, at most 0.999 - 0.9 =
    // 0.099 remains.
    const double scale = std::min({chroma * (1 - soft), y - fLow, fHigh - y, fMost}) / chroma;
    return c * V(1, scale, scale);
}

V LegalPal(At& at, V c) {
    const V yuv = Times(Sat(c), kLuma601, {-0.147, -0.289, 0.436}, {0.615, -0.5151, -0.1});
    return Max(Times(Legal(at, yuv, 1.3264874579, 0.5701676863, 1.079, -0.214, 1.079), {1, 3.9457e-05, 1.139827967},
                     {1, -0.39461016, -0.580500316}, {1, 2.031999684, 0.000481376}),
               0);
}

V FloatingWindow(At& at, V c) {
    // The edges lean: y goes from 3 to 11 and z from 30 to 22 as the rows go down. rcpHeightAA
    // sets their softness, so the ramp in y takes 1 / 0.4 = 2.5 pixels. The difference of the two
    // is 1 between the edges and 0 outside.
    const V ramp =
        Sat((at.x + 0.5 - Mix(at["windowXZ"], at["windowYW"], (at.y + 0.5) * at["rcpHeightAA"].x)) * at["rcpHeightAA"]);
    return Sat(ramp.y - ramp.z) * c;
}

Case Keyer(int nScreen) {
    return {"fxKeyer",
            [=](At& at) {
                const V c = at.Input();
                // c[3 - nScreen] is the other one of green and blue. With nScreen 1, (0.2, 0.8,
                // 0.3) gives (0.8 - 0.3) * 1.5 = 0.75.
                const double key = Sat(Sat(c[nScreen] - std::max(c.x, c[3 - nScreen])) * at["scaleToOne"].x).x;
                // Packs the key as whole thousandths above 1000 and the colour as the fraction.
                // The cap at 0.9995 keeps a full channel from carrying into the key.
                const V packed = key > 0 ? 1000 + Floor(at, 1000 * key, 1e-3) + Min(Sat(c), 0.9995) : c;
                const V shown = Mix(WithAlpha(c, 1 - key), WithAlpha(c * (1 - key), c.w), at["showRange"]);
                return Mix(shown, WithAlpha(packed, c.w), at["remap"]);
            },
            {{"screenColor", {nScreen - 1.5, 9, -9, 9}}}};
}

const Cases kCases = [] {
    std::vector<Case> rows = {
        {"ColorSpace", KeepsAlpha([](At& at, V c) { return Affine(at, c, "RCoeffs", "GCoeffs", "BCoeffs"); })},
        {"LumaToAlpha",
         [](At& at) {
             return WithAlpha(at.Input(),
                              Sat(Dot3(at.Input(), at["desatCoeffs"]) + at.Input().w * at["desatCoeffs"].w).x);
         }},
        {.pcName = "GANTRIX.LUT.1D", .model = Lut(false, false), .tables = {{1, k1D}}},
        {.pcName = "GANTRIX.LUT.3D", .model = Lut(true, false), .tables = {{1, k3D}}},
        {.pcName = "GANTRIX.LUT.1D3D", .model = Lut(true, true), .tables = {{1, k1D}, {2, k3D}}},
        {.pcName = "GANTRIX.ColorSpace",
         .model = KeepsAlpha(ColorSpaceStep),
         .kernelModes = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}},
        {.pcName = "GANTRIX.ColorSpace",
         .model = KeepsAlpha(ColorSpaceStep),
         .options = {0x02, 0x80, 0x01, 0x10, 0xFF},
         .kernelModes = {0, 8},
         .tables = {{3, k1D}, {4, k3D}, {6, k1D}, {7, k3D}}},
        {.pcName = "GANTRIX.ColorSpace",
         .model = KeepsAlpha(ColorSpaceStep),
         .options = {0x05, 0x30},
         .tables = {{3, k3D}, {6, k3D}}},
        {"Linearize", KeepsAlpha([](At& at, V c) { return SignedPow(c, at["Gamma"].x); })},
        {.pcName = "Linearize",
         .model = [](At& at) { return at.Decode(at.Input()); },
         .variables = {{"Linearize", 0.5}},
         .bAware = true},
        {.pcName = "Linearize", .model = [](At& at) { return at.Encode(at.Input()); }, .bAware = true},
        {"Rec709toPQ", KeepsAlpha(Rec709ToPQ)},
        {"RGBtoLAlphaBeta", [](At& at) { return WithAlpha(LAlphaBeta(at.Input()), Dot3(at.Input(), kLuma601)); }},
        {.pcName = "GANTRIX.AutoColorMatch",
         .model = KeepsAlpha([](At& at, V c) { return ColorTransfer(at, c, Dot3(c, kLuma601)); }),
         .options = {0, 1}},
        {.pcName = "GANTRIX.StereoColorMatch",
         .model = KeepsAlpha([](At& at, V c) { return ColorTransfer(at, c, LAlphaBeta(c).x); }),
         .options = {0, 1}},

        {"fxPaletteCut", KeepsAlpha([](At& at, V c) { return Quantized(at, c, 0.5); })},
        {"fxDithering", KeepsAlpha([](At& at, V c) {
             // Neighbours swap thresholds in a checkerboard, so with 4 colours a red of 0.6
             // alternates between 0.5 and 0.75.
             return Quantized(at, c, (at.x + at.y) % 2 ? V(0.75, 0.25, 0.75, 0.5) : V(0.25, 0.75, 0.25, 0.5));
         })},
        {"fxInversion", [](At& at) { return Mix(at.Input(), 1 - at.Input(), at["inverse"]); }},
        Tinting({0, 1, 2, 3}),
        Tinting({5, 4, 3, 2}),
        {"fxNight", KeepsAlpha(Night)},
        {"fxSepiaTone", KeepsAlpha([](At& at, V c) {
             return FromYiq({ToYiq(c).x, at["IQMask"].y, at["IQMask"].z});
         })},
        {"fxLegalizeNTSC", KeepsAlpha([](At& at, V c) {
             return Max(FromYiq(Legal(at, ToYiq(Sat(c)), 1.2619, 0.5578953, 0.999, -0.297, 0.538)), 0);
         })},
        {"fxLegalizePAL", KeepsAlpha(LegalPal)},
        {"fxTechnicolor(2strip)", KeepsAlpha([](At&, V c) {
             return Times(c, {1, 0, 0}, {0, 0.8, 0.2}, {0, 0.8, 0.2});
         })},
        {.pcName = "fxTechnicolor(3strip)",
         .model = KeepsAlpha([](At& at, V c) { return at.Table3D(2, (Sat(c) * 24 + 0.5) / 32); }),
         .tables = {{2, k3D}}},
        {"FloatingWindow", KeepsAlpha(FloatingWindow)},
        {"GANTRIX.BadTexture",
         [](At& at) {
             // The first factor is 0 or 1 by tile of 32 pixels. On lit tiles one of the two
             // remainders is 32 or more, so light runs from 33 / 64 to 95 / 64, past 1.
             const double light = (at.x / 32 + at.y / 32) % 2 * (at.x % 64 + at.y % 64 + 1) / 64.0;
             return V(1, light, light, 1);
         }},
        Keyer(1),
        Keyer(2),
    };
    // insert leaves existing keys alone, so values given in a row win over the shared ones.
    for (Case& row : rows) row.variables.insert(kVariables.begin(), kVariables.end());
    return rows;
}();

} // namespace
} // namespace kernel_cases
