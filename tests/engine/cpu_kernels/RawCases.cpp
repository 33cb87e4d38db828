/*
 * Models what kernels for single-channel mosaic pictures, and for a logarithmic encoding, should
 * give at one position, from the taps around it and the named variables. The mosaic models find
 * the colour of a site through ColourAt and a four-letter pattern, so one model serves several
 * layouts. The two-step demosaic has a contract between its halves: GreenPass gives the raw
 * sample, the green and two signs, and ColourPass reads a picture that AfterGreenPass makes up in
 * that same layout. The table at the end ties the models to kernel names, and the rest of the test
 * program takes them from there.
 */
#include "KernelCases.h"

#include <string_view>

namespace kernel_cases {
namespace {

/// Which of R, G and B the mosaic has at a tap, were it to go on beyond the picture.
int ColourAt(At& at, std::string_view pattern, int dx = 0, int dy = 0) {
    // The pattern spells the 2x2 cell row by row, so with "RGGB" the tap at x 1, y 0 has index 1,
    // a G, and gives 1. The mask keeps the index in range for a tap at -1, where a remainder would
    // be negative.
    return std::string_view("RGB").find(pattern[((at.y + dy) & 1) * 2 + ((at.x + dx) & 1)]);
}

/// The mean of `value(dx, dy)` over the nearest sites of a colour.
double MeanOfNearest(At& at, std::string_view pattern, int colour, const std::function<double(int, int)>& value) {
    // A sample of the wanted colour is used alone. Without this, a green site would be averaged
    // with its four green diagonal neighbours.
    if (ColourAt(at, pattern) == colour) return value(0, 0);
    double sum = 0, count = 0;
    // A 3x3 window holds each colour of the cell at least once, so the count is not zero. Around a
    // red site it finds four greens and four blues, around a green one two reds and two blues.
    for (int dy = -1; dy <= 1; ++dy)
        for (int dx = -1; dx <= 1; ++dx)
            if (ColourAt(at, pattern, dx, dy) == colour) sum += value(dx, dy), ++count;
    return sum / count;
}

V Bilinear(At& at, std::string_view pattern) {
    V colour = 1;
    for (int c = 0; c < 3; ++c)
        colour[c] = MeanOfNearest(at, pattern, c, [&](int dx, int dy) { return at.Input(dx, dy).x; });
    return colour;
}

/// With the filters of the paper of Malvar, He and Cutler: a quarter of each, in eighths.
V Corrected(At& at, std::string_view pattern) {
    using Filter = double[3][3];
    // The tables are indexed by the distances |dy| and |dx|. A weight off both axes therefore
    // counts four times, one on an axis twice and the centre once. Each filter adds up to 8, for
    // kGreen 4 + 4 - 2 + 4 - 2, so a flat picture comes out unchanged.
    constexpr Filter kGreen = {{4, 2, -1}, {2, 0, 0}, {-1, 0, 0}}, kOpposite = {{6, 0, -1.5}, {0, 2, 0}, {-1.5, 0, 0}},
                     kOfRow = {{5, 4, -1}, {0, -1, 0}, {0.5, 0, 0}}, kOfColumn = {{5, 0, 0.5}, {4, -1, 0}, {-1, 0, 0}},
                     kOwn = {{8}};
    V colour = {0, 0, 0, 1};
    for (int c = 0; c < 3; ++c) {
        // The order of the tests matters. At a red or blue site the neighbours to the right and
        // below are green, so green has to be settled before the row and column are asked. What is
        // left is red at a blue site or blue at a red one.
        const Filter& filter = c == ColourAt(at, pattern)         ? kOwn
                               : c == 1                           ? kGreen
                               : c == ColourAt(at, pattern, 1, 0) ? kOfRow
                               : c == ColourAt(at, pattern, 0, 1) ? kOfColumn
                                                                  : kOpposite;
        for (int dy = -2; dy <= 2; ++dy)
            for (int dx = -2; dx <= 2; ++dx) colour[c] += filter[std::abs(dy)][std::abs(dx)] / 8 * at.Input(dx, dy).x;
    }
    return colour;
}

V GreenPass(At& at, std::string_view pattern) {
    const double c = at.Input().x;
    // The third component is negative in columns whose top site is green, the fourth positive in
    // odd rows. Together they tell the next pass where in the cell it is.
    V result = {c, c, ColourAt(at, pattern, 0, -at.y) == 1 ? -0.25 : 0.25, at.y % 2 ? 0.25 : -0.25};
    if (ColourAt(at, pattern) == 1) return result;

    // Index 0 is along the row and 1 along the column. Each estimate is the mean of the two greens
    // beside the site plus a quarter of the bend in the site's own colour: greens 0.4 and 0.6,
    // centre 0.5 and outer taps 0.4 give 0.5 + 0.2 / 4 = 0.55.
    double green[2], change[2], sum = 0;
    for (const int down : {0, 1}) {
        const auto tap = [&](int i) { return at.Input(down ? 0 : i, down ? i : 0).x; };
        green[down] = (tap(-1) + tap(1)) / 2 + (2 * c - tap(-2) - tap(2)) / 4;
        change[down] = std::fabs(tap(1) - tap(-1)) + std::fabs(2 * c - tap(-2) - tap(2));
        sum += tap(-2) + tap(-1) + tap(1) + tap(2);
    }
    // Changes that differ by less than 0.0125 of the sum of the eight neighbours count as equal,
    // and both estimates are averaged. Otherwise the comparison itself is the index, and picks the
    // direction with the smaller change.
    result.y = at.Below(std::fabs(change[1] - change[0]), 0.0125 * sum) ? (green[0] + green[1]) / 2
                                                                        : green[at.Below(change[1], change[0])];
    return result;
}

/// The picture's signs say that its cells start with a colour.
V AfterGreenPass(int x, int y, V noise) {
    // Noise from 0 to 1 becomes -0.3 to 1.4, so that the clamp in ColourPass has something to do.
    return {1.7 * noise.x - 0.3, 1.7 * noise.y - 0.3, x % 2 ? -0.25 : 0.25, y % 2 ? 0.25 : -0.25};
}

V ColourPass(At& at, std::string_view pattern) {
    // Colour minus green is averaged instead of the colour, and the green of the site itself is
    // added back afterwards. Only this sum is clamped; a colour that the site has and the green
    // pass through as they are.
    const auto difference = [&](int dx, int dy) { return at.Input(dx, dy).x - at.Input(dx, dy).y; };
    V colour = {0, at.Input().y, 0, 1};
    for (const int c : {0, 2})
        colour[c] =
            c == ColourAt(at, pattern) ? at.Input().x : Sat(colour.y + MeanOfNearest(at, pattern, c, difference)).x;
    return colour;
}

V LogC(At& at, V signal) {
    const V exposure = (signal + 0.0039063096 - at["blackSignalParam"]) * at["graySignalRcp"] + at["blackOffset"];
    V code;
    for (int c = 0; c < 4; ++c) {
        const double e = exposure[c];
        // Above the cut point the curve is logarithmic, up to it a straight line, so the logarithm
        // is not taken of small or negative exposures as long as the cut point is positive.
        const double l =
            at.Below(at["cutPointParam"][c], e) ? std::log10(e) : e * at["linSlope"][c] + at["linOffset"][c];
        const double v = std::max(l * at["encodingGain"][c] + at["encodingOffset"][c], 0.0);
        const double t = (v - 0.8) * at["maxValueM08Rcp"][c];
        // A cubic that leaves 0.8 at t = 0 and reaches 1 at t = 1. With a maxValueM08Rcp of 4 that
        // end is at v = 0.8 + 0.25 = 1.05. Components whose flag is below 0.5 keep v.
        code[c] = at.Below(0.8, v) && at["maxValueGT1"][c] >= 0.5
                      ? 0.8 * (1 + 2 * t) * (1 - t) * (1 - t) + at["maxValueM08"][c] * t * (1 - t) * (1 - t) +
                            t * t * (3 - 2 * t) + at["negMaxValueM08"][c] * at["dSqr"][c] * t * t * (1 - t)
                      : v;
    }
    return code;
}

V LogCWithMatrix(At& at) {
    const V c = at.Input(), wide = {Dot3(c, at["wgMatrixR0"]), Dot3(c, at["wgMatrixR1"]), Dot3(c, at["wgMatrixR2"])};
    // Alpha goes round both matrix and curve here, while the RGBA case sends all four components
    // through the curve.
    return WithAlpha(LogC(at, wide * at["invPrescale"]), c.w);
}

// The flags in maxValueGT1 cover on, off and exactly the threshold of 0.5.
const std::map<std::string, V> kLogC = {
    {"cutPointParam", {0.11, 0.3, 0.2, 0.5}},   {"blackSignalParam", {0.004, 0.02, 0.01, 0.03}},
    {"blackOffset", {0.05, 0.06, 0.04, 0.07}},  {"linSlope", {3.9, 1.5, 2.2, 0.9}},
    {"linOffset", {-1.4, -1, -1.1, -0.7}},      {"encodingGain", {0.25, 0.3, 0.28, 0.35}},
    {"encodingOffset", {0.6, 0.55, 0.65, 0.5}}, {"graySignalRcp", {20, 15, 25, 30}},
    {"maxValueM08", {0.25, 0.3, 0.35, 0.4}},    {"negMaxValueM08", {-0.27, -0.32, -0.37, -0.42}},
    {"maxValueM08Rcp", {4, 3.3, 2.9, 2.5}},     {"maxValueGT1", {1, 0, 0.5, 1}},
    {"dSqr", {0.64, 0.44, 0.33, 0.25}},         {"wgMatrixR0", {1.1, -0.05, -0.1, 9}},
    {"wgMatrixR1", {0.05, 1.2, -0.2, 9}},       {"wgMatrixR2", {0.1, -0.3, 1.15, 9}},
    {"invPrescale", {0.9, 0.8, 0.7, 0.6}}};

// The lambda keeps the pointer and not the text, so the pattern must outlive the case, as a string
// literal does.
Case OnMosaic(const char* pcName, V (*pfnModel)(At&, std::string_view), const char* pcPattern) {
    return {.pcName = pcName, .model = [=](At& at) { return pfnModel(at, pcPattern); }, .bOneChannel = true};
}

// GreenPass asks only whether a site is green, and RGGB and BGGR have their greens in the same
// places, so two patterns cover the four layouts.
const Cases kCases = {
    {.pcName = "RAWGain",
     .model = [](At& at) { return WithAlpha(at.Input().x * at["gain4"][at.y % 2 * 2 + at.x % 2], 1); },
     .variables = {{"gain4", {2, 0.9, 1.1, 1.5}}},
     .bOneChannel = true},
    {.pcName = "DeBayerNONE", .model = [](At& at) { return V(at.Input().x); }, .bOneChannel = true},
    OnMosaic("LQDeBayerRGGB", Bilinear, "RGGB"),
    OnMosaic("LQDeBayerGRBG", Bilinear, "GRBG"),
    OnMosaic("LQDeBayerGBRG", Bilinear, "GBRG"),
    OnMosaic("LQDeBayerBGGR", Bilinear, "BGGR"),
    OnMosaic("SQDeBayerRGGB", Corrected, "RGGB"),
    OnMosaic("SQDeBayerGRBG", Corrected, "GRBG"),
    OnMosaic("SQDeBayerGBRG", Corrected, "GBRG"),
    OnMosaic("SQDeBayerBGGR", Corrected, "BGGR"),
    OnMosaic("HQDeBayerCG", GreenPass, "RGGB"),
    OnMosaic("HQDeBayerGC", GreenPass, "GRBG"),
    {.pcName = "HQDeBayerRB", .model = [](At& at) { return ColourPass(at, "RGGB"); }, .pfnPicture = AfterGreenPass},
    {.pcName = "HQDeBayerBR", .model = [](At& at) { return ColourPass(at, "BGGR"); }, .pfnPicture = AfterGreenPass},
    {"BayerMosaicGRBG", [](At& at) { return WithAlpha(at.Input()[ColourAt(at, "GRBG")], at.Input().w); }},
    {"AlexaLogC.RGB", LogCWithMatrix, kLogC},
    {"AlexaLogC.RGBA", [](At& at) { return LogC(at, at.Input()); }, kLogC},
};

} // namespace
} // namespace kernel_cases
