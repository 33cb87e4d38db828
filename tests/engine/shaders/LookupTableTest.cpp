/*
 * Bakes grading functions into lookup tables and compares the entries with formulas written out
 * here. Baked declares a function's arguments as script variables, assigns its outputs to the
 * channels of one line and calls Update; ExpectCurve then walks the 1024 entries, entry i standing
 * for the position i / 1023. Further tests cover published end values, GUIDs, copies, swizzle
 * texts and colour space constants. The last one runs transfer curves both as C++ and as the text
 * of their shader programs.
 */
#include "cpu_context/GxCPUShaderContext.h"
#include "cpu_kernels/GxCPUColorConversions.h"
#include "grading/GxMetaDataStorage.h"
#include "services/GxScriptParser.h"
#include "shaders/GxColorCurveManager.h"
#include "shaders/GxColorSpaceConstants.h"
#include "shaders/GxGradingCurves.h"
#include "shaders/GxShaderLookupTable.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <sstream>

namespace LookupTableTest {
namespace {

using namespace QB::ColorSpaces;
using std::pow;
using Table = CGxShaderLookupTable;
using zelcore::utility::Guid;
using zelmediatypes::color::ColorSpace;
using Params = std::shared_ptr<ZV::ColorConvertParams>;

/// An empty space gives none.
Params ParamsFor(const ColorSpace& space) {
    Params params;
    Guid identity;
    GxGetColorConvertParams(space, !space.empty(), {}, params, identity);
    return params;
}

struct Value {
    // Not explicit, so {0, 2, 1.5} makes three arguments with equal components, while an inner
    // {0.25, 0, -1} is one argument with a value for each channel.
    Value(double all) : xyz{all, all, all} {}
    Value(double x, double y, double z) : xyz{x, y, z} {}
    double xyz[3];
};
using Values = std::vector<Value>;
using Texts = std::vector<std::pair<const char*, const char*>>;

/// One function, baked into line 0 of the table "T".
struct Baked {
    // Argument i becomes the variables vi.x, vi.y and vi.z, and the function gets a list of names
    // such as v0,v1,. Variables and texts must be in place before Update, which bakes from them.
    Baked(std::string_view function, const Values& values, const ColorSpace& space = {}, const Texts& texts = {}) {
        std::string names;
        for (size_t i = 0; i < values.size(); ++i) {
            const std::string name = "v" + std::to_string(i);
            for (int c = 0; c < 3; ++c) parser.bDeclareVariable(name + '.' + "xyz"[c], nullptr, values[i].xyz[c]);
            names += name + ',';
        }
        // Functions publish the ends of their curves here. No result expected below is -7, so an
        // end that was not written shows up.
        for (const char* name : {"ExposureMin", "ExposureMax", "contrastMinMax", "WheelsMinGain", "WheelsMaxGain",
                                 "WheelsMinOffset", "WheelsMaxOffset"})
            parser.bDeclareVariable(name, nullptr, -7);
        for (const auto& [name, text] : texts) storage.SetString(name, text, "");
        EXPECT_TRUE(table.AddFunction(Table::nFindKind(function), "0r,0g,0b,0a", names.c_str()));
        GxSetColorSpaceShaderConstants(true, "", parser, space, ParamsFor(space));
        table.Update(parser, storage, "T", ParamsFor(space), {});
    }
    double At(int channel, int entry) const { return table.pfGetBuffer()[4 * entry + channel]; }
    Guid GetGuid() const {
        Guid guid;
        table.GetBoundTextureGuid(guid);
        return guid;
    }

    CGxScriptParser parser;
    Tinctora::CGxMetaDataStorage storage;
    Table table{2};
};

using Formula = double (*)(double x);

// Starts at entry 1 by default, since many formulas divide by x or Light(x), which are 0 at entry
// 0. The tolerance is absolute up to a value of 1 and relative above it.
void ExpectCurve(const Baked& baked, int channel, const std::function<double(double)>& expected, int first = 1) {
    for (int entry = first; entry < 1024; ++entry) {
        const double value = expected(entry / 1023.0);
        ASSERT_NEAR(baked.At(channel, entry), value, 2e-5 * std::max(1.0, std::abs(value))) << "entry " << entry;
    }
}

double Unit(double x) { return std::clamp(x, 0.0, 1.0); }
double Light(double x) { return pow(Unit(x), 2.4); }
double Screen(double x, double n) { return 1 - pow(1 - x, n); }
double Ess(double x) { return x < 0.5 ? 2 * x * x : 1 - 2 * (1 - x) * (1 - x); }
/// Gain 2 with the knee 0.5.
double Knee(double x) { return x < 0.25 ? 2 * x : 1 - 0.5 * pow((1 - x) / 0.75, 3); }
/// Strength 2 and width 3; strength 0.5 and width 4; gain 2 with the knee 0.5; gain 0.5 without a knee.
double Highlights(double s) { return s + s * s * (1 - s) * (1 - s * s * s); }
// The factors 1 - s and Screen(s, 4) are each 0 at one end, so black and white stay in place. For
// s = 0.25 the result is 0.25 + 0.25 * 0.75 * 0.684 = 0.378.
double Shadows(double s) { return s + (std::sqrt(s) - s) * (1 - s) * Screen(s, 4); }
double Whites(double s) { return s + (Knee(s) - s) * s; }
double Blacks(double s) { return s + (std::sqrt(s) - s) * (1 - s); }
// The stages do not commute, so their order is part of the expectation: contrast, highlights,
// shadows, whites, blacks, and only then the step to light.
double AllTones(double x) { return Light(Blacks(Whites(Shadows(Highlights(Ess(x)))))); }

// The HLG curve, scaled so that signal 1 is light 1; the branches meet at signal 0.5 with 1 / 12.
double HLGLight(double x) { return x < 0.5 ? x * x / 3 : (std::exp((x - 0.55991073) / 0.17883277) + 0.28466892) / 12; }

const Values kExposure1 = {0, 2, 1.5, 0.25, 1, 0.5, 2, 4, 3, 0.2, 0.7, 0.5, 2, 0, 0.5, 0, 1};
const Values kExposure2 = {0, 2, 1.5, 1, 0.5, 2, 4, 3, 0.5, 2, 0, 0.5};
const Values kWheels = {0, {0.25, 0, -1}, {0, 0.5, 0}, {-0.2, 1, 0}, 0, 0.5, 0};
const Values kLinearWheels = {1, {0.25, 0, -1}, {0, 0.5, 0.5}, {1, 0, 0}, 0, 0, 0};
const Values kToning = {2, {2, 1, 1.5}, {0, 0, 0}, 0.5, 0, 1, 0.5};

TEST(LookupTable, CurvesEqualTheirClosedFormulas) {
    // Where a formula divides by Light(x) or x, the table holds the factor between input and
    // result, not the curve itself. Contrast at x = 0.25 has Ess(x) = 0.125, half the signal, so
    // the entry is 0.5 to the power 2.4, about 0.189.
    const struct {
        const char* function;
        Values values;
        int channel;
        Formula expected;
        ColorSpace space{};
    } cases[] = {
        {"contrast", {0, 1}, 0, [](double x) { return Light(Ess(x)) / Light(x); }},
        {"Contrast", {1, 1}, 0, [](double x) { return pow((x < 0.5 ? Ess(x) : 2 * x - 0.5) / x, 2.4); }},
        {"Contrast", {0, 1}, 0, [](double x) { return HLGLight(Ess(x)) / HLGLight(x); }, OR2100HLG},
        {"SoftKnee", {2, 0.5}, 0, [](double x) { return Knee(x) / x; }},
        {"SoftKnee", {2, 0.5, 0}, 0, [](double x) { return Knee(x) / x; }},
        {"SoftKnee", {0, 0.5}, 0, [](double) { return 0.0; }},
        {"SoftKnee", {0.5, 0}, 0, [](double x) { return Screen(x, 0.5) / x; }},
        {"SoftKnee", {2, 0, 0.5}, 0, [](double x) { return 2 - 1.5 * x + 0.5 * x * x; }},
        {"Fade", {0.75, 0.5, 0, 0.5}, 0, [](double x) { return Light(Knee(x) / 2) / Light(x); }},
        {"Fade", {0.75, 0.5, 0, 0.5}, 1, [](double x) { return Light(0.75 + 0.25 * pow(x, 4)) - Light(x); }},
        {"Fade", {1, 1, 0.5, 0.5}, 1, [](double x) { return 1 - Light(x); }},
        {"LowMidHigh", {0.25, 0.5}, 0, [](double x) { return Unit(1 - 4 * x); }},
        {"LowMidHigh", {0.25, 0.5}, 1, [](double x) { return Unit(std::min(4 * x, 2 - 2 * x)); }},
        {"LowMidHigh", {0.25, 0.5}, 2, [](double x) { return Unit(2 * x - 1); }},
        {"LowMidHigh", {0, 1}, 1, [](double) { return 1.0; }},
        {"Exposure", kExposure1, 0, [](double x) { return 0.25 * Screen(pow(x, 3.6), 2) / Light(x); }},
        {"Exposure", kExposure1, 1, [](double x) { return 0.75 * Screen(pow(x, 3.6), 2); }},
        {"Exposure2", kExposure2, 0, [](double x) { return Screen(pow(x, 3.6), 2); }},
        {"Exposure2", kExposure2, 1, AllTones},
        {"Exposure2", {1, 2, 1.5, 0, 1, 1, 8, 8, 1, 1, 0, 0}, 0, [](double x) { return 2 * pow(x, 3.6); }},
        {"Exposure3", {0, 2, 0.5, 1, 0.5, 2, 4, 3}, 0, [](double x) { return Knee(Light(x)); }},
        {"Exposure3", {0, 2, 0.5, 1, 0.5, 2, 4, 3}, 1, [](double x) { return Light(Shadows(Highlights(Ess(x)))); }},
        {"Exposure3",
         {0, 1, 0, 0, 0.5, 1, 4, 3},
         1,
         [](double x) {
             // Signal 0.75 is light 0.265, taken as white. Shadows work on the root of light
             // relative to it, and the square undoes the root. Above white the decoded light is
             // kept; both parts meet because Shadows(1) is 1.
             const double white = HLGLight(0.75);
             return x < 0.75 ? white * pow(Shadows(std::sqrt(HLGLight(x) / white)), 2) : HLGLight(x);
         },
         OR2100HLG},
        {"Wheels", kWheels, 0, [](double x) { return Light(0.8 * (0.25 + 0.75 * x)); }},
        {"Wheels", kWheels, 1, [](double x) { return Light(std::sqrt(Knee(x))); }},
        {"Wheels", kWheels, 2, [](double x) { return Light(x * x); }},
        {"Wheels", {0, 0.5, 0, 0, 0, 0, 1}, 0, [](double x) { return Light(std::sqrt(x)); }},
        {"Wheels", kLinearWheels, 0, [](double x) { return pow(0.5 + 1.5 * x, 2.4); }},
        {"Wheels", kLinearWheels, 1, [](double x) { return pow(x, 1.2); }},
        {"Wheels", {1, -1, -1, 0, 0, 0, 0}, 2, [](double x) { return pow(Unit(2 * x - 1), 4.8); }},
        {"Wheels", {0, 0, 0, -0.5, 0, 0, 0}, 0, [](double x) { return HLGLight(x) / 4; }, OR2100HLG},
        {"SplitToning", kToning, 0, [](double x) { return std::lerp(Knee(Light(x)), Screen(Light(x), 0.5), x * x); }},
        {"SplitToning", kToning, 2,
         [](double x) { return std::lerp((Knee(Light(x)) + Light(x)) / 2, Screen(Light(x), 0.5), x * x); }},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << row.function << ", row " << &row - cases);
        ExpectCurve(Baked(row.function, row.values, row.space), row.channel, row.expected);
    }
}

TEST(LookupTable, TheToneStageOfVersion1SplitsIntoGainAndOffset) {
    const Baked all("Exposure", kExposure1);
    // Only the sum is fixed: light times the factor in channel 2 plus the offset in channel 3 has
    // to equal the toned light. lround turns x back into its entry.
    ExpectCurve(all, 3, [&](double x) { return AllTones(x) - Light(x) * all.At(2, std::lround(1023 * x)); });

    const Baked shadows("Exposure", {0, 1, 1, 0.5, 0, 0.5, 1, 4, 3, 0.25, 1, 1, 1, 0, 0, 1, 1});
    ExpectCurve(
        shadows, 0, [](double) { return 1; }, 0);
    ExpectCurve(
        shadows, 3, [](double x) { return 0.75 * (Light(Shadows(x)) - Light(x)); }, 0);
}

TEST(LookupTable, HDRWheelsFadeOutAboveGraphicsWhite) {
    const double white = HLGLight(0.75), peak = std::sqrt(1 / white);
    const Baked baked("Wheels", {0, {0.2, 0, 0}, {0, 0.5, 0.5}, {0, 0, 1}, 0, 0.5, 0}, OR2100HLG);
    const auto expect = [&](int channel, const std::function<double(double)>& onSignal) {
        // The formulas below work on the root of light relative to white, where 1 is white and the
        // peak about 1.94; squaring leads back to light.
        ExpectCurve(baked, channel, [&](double x) { return white * pow(onSignal(std::sqrt(HLGLight(x) / white)), 2); });
    };
    // Rises with slope 3 to 0.6 at r = 0.2 and levels off at 1; both pieces agree in value and
    // slope there. From r = 0 downwards it is 0, which switches an effect off.
    const auto weight = [](double r) { return r < 0.2 ? 3 * Unit(r) : 1 - 0.4 * pow((1 - r) / 0.8, 6); };
    // The clamp makes the last factor 0 from white upwards, so the lift of 0.2 is gone there.
    expect(0, [](double z) { return z + 0.2 * (1 - z) * (1 - pow(Unit(z), 8)); });
    // Above white the root goes on as its tangent at 1, with slope 0.5, and the weight reaches 0
    // at z = 1.2.
    expect(1, [&](double z) { return std::lerp(z, z < 1 ? std::sqrt(z) : (z + 1) / 2, weight(1 - z / 1.2)); });
    expect(2, [&](double z) {
        // The knee works on the range up to the peak. The root then bends into its tangent at 0.5
        // already, and the fade would end at 2.4, beyond the peak.
        const double v = peak * Knee(Unit(z / peak));
        return std::lerp(v, v < 0.5 ? std::sqrt(v) : (v + 0.5) * std::sqrt(0.5), weight(1 - v / 2.4));
    });
}

TEST(LookupTable, NeutralValuesBakeTheCurveThatTheKernelsDecodeWith) {
    const std::pair<ColorSpace, uint32_t> spaces[] = {{OR709, GxColorMode::kPower24},
                                                      {OR2100PQ, GxColorMode::kPQ},
                                                      {OR2100HLG, GxColorMode::kHLG},
                                                      {ORACEScct, GxColorMode::kACEScct}};
    for (const auto& [space, mode] : spaces) {
        CGxCPUShaderContext context;
        context.SetColorMode(mode);
        // These arguments change nothing, so the tables hold the plain decoding curve of the
        // space. In the exposure, 1 + 1e-8 is near enough to 1 to stay within the tolerance.
        const Baked wheels("Wheels", {0, 0, 0, 0, 0.5, 0.5, 1}, space), tones("ToneCurves", {}, space);
        const Baked exposure("Exposure3", {0, 1, 0, 0, 1 + 1e-8, 1, 8, 8}, space);
        for (int entry = 0; entry < 1024; ++entry) {
            float* const value = context.apRegisters[0];
            context.SetRegister1(value, entry / 1023.0);
            GxCPUDecodeColor(context, value, value);
            for (const Baked* baked : {&wheels, &tones, &exposure})
                ASSERT_NEAR(baked->At(1, entry), *value, 1e-3 * std::abs(*value) + 1e-7) << mode << ' ' << entry;
            ASSERT_NEAR(fGxLinearToSignal(ParamsFor(space), tones.At(1, entry)), entry / 1023.0, 1e-6);
        }
        EXPECT_NEAR(wheels.parser.fGetVariable("WheelsMinOffset.y", 1), 0, 1e-7);
        // Divided by the last entry, because light at signal 1 may be far above 1, as with 222.861
        // for ACEScct.
        EXPECT_NEAR(wheels.parser.fGetVariable("WheelsMaxOffset.y", 1) / wheels.At(1, 1023), 0, 1e-5);
    }
}

TEST(LookupTable, ARangeIsFullInsideFallsOverItsSoftnessAndWrapsAroundTheHues) {
    // Each triple has one value for each of the three ranges: first whether the range is on, then
    // its centre, its half width and its softness. The third range is off and therefore 1
    // throughout.
    const Baked baked("HLSRange", {{1, 1, 0}, {5, 0.5, 0.5}, {10, 0.25, 0}, {20, 0, 0}});
    // Ranges are evaluated at the middle of a texel, (entry + 0.5) / 1024, and not at entry /
    // 1023.
    const auto cell = [](double x) { return (1023 * x + 0.5) / 1024; };
    // Full up to 10 degrees from the centre at 5, then down to 0 at 30. remainder takes the short
    // way round: hue 350 is 15 degrees away and gets 0.75.
    ExpectCurve(
        baked, 0, [&](double x) { return Unit((30 - std::abs(std::remainder(360 * cell(x) - 5, 360))) / 20); }, 0);
    ExpectCurve(
        baked, 1, [&](double x) { return std::abs(cell(x) - 0.5) < 0.25; }, 0);
    ExpectCurve(
        baked, 2, [](double) { return 1; }, 0);
}

TEST(LookupTable, GreysBelongToARangeOfNearlyAllHues) {
    // Channel 3 holds one share for colours without a hue. Width plus softness does not decide it
    // alone: 40 and 140 give 0, but 150 and 6 give 0.5. With the hue switched off, greys belong
    // fully.
    const struct {
        Values values;
        float share;
    } cases[] = {{{{1, 0, 0}, {0, 0, 0}, {90, 0, 0}, {20, 0, 0}}, 0},
                 {{{1, 0, 0}, {0, 0, 0}, {40, 0, 0}, {140, 0, 0}}, 0},
                 {{{1, 0, 0}, {0, 0, 0}, {150, 0, 0}, {6, 0, 0}}, 0.5},
                 {{{1, 0, 0}, {300, 0, 0}, {162, 0, 0}, {10, 0, 0}}, 1},
                 {{{0, 1, 1}, {0, 0, 0}, {0, 0, 0}, {0, 0, 0}}, 1}};
    for (const auto& row : cases) {
        const Baked baked("HLSRange", row.values);
        for (const uint32_t entry : {0u, 500u, 1023u}) EXPECT_NEAR(baked.At(3, entry), row.share, 1e-6) << &row - cases;
    }

    // A curve of another function has its place.
    Table table(2);
    CGxScriptParser parser;
    parser.bDeclareVariable("two", nullptr, 2);
    // Channel 3 is taken by a soft knee with gain 2 here, and the share of greys must not
    // overwrite it. The factor near 0.1 is above 1, which a share is not.
    table.AddFunction(Table::kSoftKnee, "0a", "two,two");
    table.AddFunction(Table::kHLSRange, "0r,0g,0b", "none,none,none,none");
    table.Update(parser, {}, "T", nullptr, {});
    float texel[4];
    table.SampleLine(0, 0.1f, texel);
    EXPECT_GT(texel[3], 1);
}

TEST(LookupTable, DrawnCurvesComeFromTheStorage) {
    // Keys read value@position and may lie outside 0 to 1. Values are stored relative to a range,
    // 0 to 2 by default: HueSatCurve goes from 1 to 2, hence (1 + x) / 2. HueLumCurveMin = 2
    // leaves a range without width.
    const Texts hsl = {{"HueSatCurve", "0@-1;1@0;2@1;3@2"},
                       {"HueHueCurve", "1@0;1@1"},
                       {"HueHueCurveMin", "-1"},
                       {"HueHueCurveMax", "1"},
                       {"HueLumCurveMin", "2"},
                       {"LumSatCurve", "0.5"},
                       {"SatSatCurve", "0@0;1@0.5;1@1"},
                       {"SatSatCurveMax", "1"}};
    // TRed is a spline through 0, 1 and 0 whose right half mirrors the left. A single key, as in
    // TGreen, or no text, as for blue, gives the straight line. Values beyond 0 and 1 are kept,
    // but ToneCurves passes them through Light, which clamps.
    const Texts rgb = {
        {"TRed", "0@0;1@0.5;0@1"}, {"TGreen", "0.3@0.5"}, {"TLuminance", "2@0;-1@1"}, {"TLuma", "2@0;-1@1"}};
    const struct {
        const char* function;
        const Texts& texts;
        int channel;
        Formula expected;
        int first = 0;
    } cases[] = {
        {"ColorCurves1", hsl, 0, [](double x) { return (1 + x) / 2; }},
        {"ColorCurves1", hsl, 1, [](double) { return 0.5; }}, // too few keys: the value 0
        {"ColorCurves1", hsl, 2, [](double) { return 0.0; }}, // no range
        {"ColorCurves1", hsl, 3, [](double) { return 0.25; }},
        {"ColorCurves2", hsl, 0, [](double) { return 1.0; }, 512}, // no overshoot
        {"PrimaryRGBCurves", rgb, 0, [](double x) { return x = std::min(x, 1 - x), 3 * x - 4 * x * x * x; }},
        {"PrimaryRGBCurves", rgb, 1, [](double x) { return x; }},
        {"PrimaryRGBCurves", rgb, 2, [](double x) { return x; }},
        {"PrimaryRGBCurves", rgb, 3, [](double x) { return 2 - 3 * x; }},
        {"ToneCurves", rgb, 3, [](double x) { return Light(2 - 3 * x); }},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        ExpectCurve(Baked(row.function, {}, {}, row.texts), row.channel, row.expected, row.first);
    }
}

TEST(LookupTable, FunctionsPublishTheEndsOfTheirCurves) {
    const Values darker = {0, 0.5, 1, 0.25, 1, 1, 1, 8, 8, 1, 1, 1, 1, 0, 0, 1, 1};
    Values linear = darker;
    linear[0] = 1;
    // The ends follow from the curve at black and white. Red in kWheels takes black to signal 0.8
    // * 0.25 = 0.2 and white to 0.8, so the offsets are Light(0.2) and Light(0.8) - 1. A gain of
    // 0.5 halves white, hence -0.5 in ExposureMax.y.
    const struct {
        const char* function;
        Values values;
        const char* variable;
        double expected;
    } cases[] = {
        {"Contrast", {1, -1}, "contrastMinMax.x", 1},
        {"Contrast", {1, 0.1}, "contrastMinMax.x", pow(2 / 1023.0, 2.4 * (pow(2, 0.1) - 1))},
        {"Contrast", {1, 1}, "contrastMinMax.y", pow(1.5, 2.4)},
        {"Exposure", darker, "ExposureMax.y", -0.5},
        {"Exposure", darker, "ExposureMin.z", 1},
        {"Exposure", linear, "ExposureMax.z", pow(1.5, 2.4)},
        {"Exposure2", {0, 0.5, 1, 0, 1, 1, 8, 8, 1, 1, 0, 0}, "ExposureMax.x", 0.5},
        {"Exposure3", {0, 0.5, 0, 0, 1, 1, 8, 8}, "ExposureMax.x", 0.5},
        {"Exposure3", {1, 0.5, 0, 0, 1, 1, 8, 8}, "ExposureMax.x", 1},
        {"Wheels", kWheels, "WheelsMinOffset.x", Light(0.2)},
        {"Wheels", kWheels, "WheelsMaxOffset.x", Light(0.8) - 1},
        {"Wheels", kWheels, "WheelsMaxGain.z", 1},
        {"Wheels", {1, 0, 0, 1, 0, 0, 0}, "WheelsMinGain.y", pow(2, 2.4)},
        {"Wheels", kLinearWheels, "WheelsMinGain.x", pow(2, 2.4)},
        {"Wheels", kLinearWheels, "WheelsMinGain.y", 1},
        {"Wheels", kLinearWheels, "WheelsMinOffset.x", pow(0.5, 2.4)},
        {"Wheels", kLinearWheels, "WheelsMaxGain.y", 0.5},
        {"Wheels", kLinearWheels, "WheelsMaxOffset.y", 0.5},
    };
    for (const auto& row : cases)
        EXPECT_NEAR(Baked(row.function, row.values).parser.fGetVariable(row.variable, -9), row.expected,
                    1e-3 * std::abs(row.expected))
            << row.function << ' ' << row.variable;
}

TEST(LookupTable, NoValueGivesAnEntryThatIsNotFinite) {
    const double values[] = {0, 1, -1, 0.5, 2, 1e300, -1e300, INFINITY, NAN};
    // The fixed start draws the same arguments on each run. An odd factor keeps the state odd and
    // so never 0; the shift skips the low bits, which vary least.
    uint32_t random = 1;
    for (const char* function : {"HLSRange", "LowMidHigh", "Wheels", "Exposure", "Exposure2", "Exposure3",
                                 "SplitToning", "Fade", "Contrast", "SoftKnee"})
        for (size_t count = 0; count < 30; ++count) {
            Values drawn;
            while (drawn.size() < count) drawn.push_back(values[((random *= 747796405) >> 16) % std::size(values)]);
            const Baked baked(function, drawn, count % 2 ? ORACEScct : ColorSpace());
            const float* texels = baked.table.pfGetBuffer();
            ASSERT_TRUE(
                std::all_of(texels, texels + 4096, [=](float t) { return count < 2 ? t == 0 : std::isfinite(t); }))
                << function << ' ' << count;
        }
}

TEST(LookupTable, SwizzlesNameLinesAndChannels) {
    // A code is line * 4096 + channel: 12w is 49152 + 3 and 1 Y is 4096 + 1. Letters are rgba or
    // xyzw in either case, leading empty names are skipped, and a number alone means the first
    // channel. A3 gives 0.
    const struct {
        const char* text;
        std::array<uint32_t, 4> codes;
        uint32_t highest;
    } cases[] = {
        {"0r,0g", {0, 1, 0, 0}, 0}, {"A3,b", {0, 2, 0, 0}, 0}, {",,12w, 1 Y\t,2,1Z,9r", {49155, 4097, 8192, 4098}, 12}};
    for (const auto& row : cases) {
        std::array<uint32_t, 4> codes{9, 9, 9, 9};
        uint32_t highest = 99;
        Table::ParseSwizzle(row.text, 4, codes.data(), highest);
        EXPECT_EQ(codes, row.codes) << row.text;
        EXPECT_EQ(highest, row.highest) << row.text;
    }
}

TEST(LookupTable, ACopyGrowsAndBakesOnItsOwn) {
    Baked baked("LowMidHigh", {1, 0.5});
    Table copy(baked.table);
    // A copy takes over unit and functions but no entries; those appear with its own Update.
    EXPECT_EQ(copy.pfGetBuffer(), nullptr);
    EXPECT_FALSE(copy.AddFunction(Table::nFindKind("Gamma"), "0r", "v0"));
    for (const char* beyond : {"1024r", "1048576r", "-1r"})
        EXPECT_FALSE(copy.AddFunction(Table::kSoftKnee, beyond, ""));
    EXPECT_TRUE(copy.AddFunction(Table::kFade, "2a,2g", "v1,none,none,none"));
    copy.Update(baked.parser, baked.storage, "T", nullptr, {});
    EXPECT_EQ(std::tuple(copy.nGetUnit(), copy.nGetLineCount(), copy.nGetAllocatedLines()), std::tuple(2, 3, 4));
    EXPECT_EQ(baked.table.nGetAllocatedLines(), 1u);

    const struct {
        uint32_t line;
        float position;
        float texel[4];
    } samples[] = {{0, 0.6f, {0.4f, 0.4f, 0.2f, 0}}, {0, NAN, {1, 0, 0, 0}},        {0, 7, {0, 0, 1, 0}},
                   {1, 0.5f, {0, 0, 0, 0}},          {2, -1, {0, 0.189465f, 0, 1}}, {4, 0.5f, {9, 9, 9, 9}}};
    for (const auto& row : samples) {
        float texel[4] = {9, 9, 9, 9};
        copy.SampleLine(row.line, row.position, texel);
        for (int c = 0; c < 4; ++c) EXPECT_NEAR(texel[c], row.texel[c], 1e-6) << &row - samples;
    }
}

TEST(LookupTable, TheGuidFollowsEveryChangeOfTheEntries) {
    Baked edited("Wheels", kWheels);
    std::set<Guid> guids{edited.GetGuid(), Baked("Wheels", kWheels).GetGuid()};
    EXPECT_EQ(guids.size(), 1u);

    edited.parser.SetVariable("v3.z", 0.1);
    edited.table.Update(edited.parser, edited.storage, "T", nullptr, {});
    guids.insert(edited.GetGuid());
    for (const ColorSpace& space : {OR2100PQ, OR2100HLG}) guids.insert(Baked("Wheels", kWheels, space).GetGuid());
    for (const char* maximum : {"1", "3"})
        guids.insert(Baked("ColorCurves2", {}, {}, {{"SatSatCurve", "1"}, {"SatSatCurveMax", maximum}}).GetGuid());
    // One for the first table and its twin, one for the changed argument, two for the spaces and
    // two for the curve ranges.
    EXPECT_EQ(guids.size(), 6u);
}

TEST(GradingCurves, AContrastKneeIsStraightInTheMiddleAndKeepsTheEnds) {
    for (double d = 0; d <= 1; d += 0.125) {
        // Distances from the middle are doubled and run into the knee: d = 0.25 takes 0.375 to
        // 0.25. The second check halves them, except that the end stays at 1.
        EXPECT_NEAR(fGxSoftKneeContrast(0.5 - d / 2, 2, 0.5), 0.5 - Knee(d) / 2, 1e-12);
        EXPECT_NEAR(fGxSoftKneeContrast(0.5 + d / 2, 0.5, 1 - 1e-9), d < 1 ? 0.5 + d / 4 : 1, 1e-12);
    }
}

TEST(ColorSpaceConstants, FollowTheShaderAndTheWorkingSpace) {
    // fGetVariable returns this for an undeclared name; as an expected value it means that the
    // shader gets no such constant.
    constexpr double kAbsent = -9;
    // Shader names match in any case. For some shaders tempTint is divided by its luminance: with
    // HLG that is 2 * 0.2627 + 1 - 0.2627 = 1.2627. The vignette keeps its 2. Linearize.x follows
    // Gamma, 1 for 2.4 and 0 for 1 / 2.4.
    const struct {
        const char* shader;
        ColorSpace space;
        const char* variable;
        double expected;
        double gamma = 2.4;
    } cases[] = {
        {"Vignette", {}, "lumaCoeff.x", kAbsent},
        {"Vignette", {}, "oneInLinearSpace.w", 1},
        {"Linearize", {}, "Linearize.x", kAbsent},
        {"vignette", OR2100PQ, "lumaCoeff.z", 0.0593},
        {"vignette", OR2100PQ, "tempTint.x", 2},
        {"Exposure", OR2100PQ, "lumaCoeff.x", kAbsent},
        {"Exposure", ORACEScct, "oneInLinearSpace.z", 222.861},
        {"Exposure", ORACEScct, "zeroInLinearSpace.w", -0.0069169},
        {"BasicCorrection3", OR2100HLG, "tempTint.x", 2 / 1.2627},
        {"SecondaryLayer", OR709, "tempTint.z", 1 / 1.2126},
        {"Linearize", OR709, "Linearize.x", 1},
        {"Linearize", OR709, "Linearize.x", 0, 1 / 2.4},
        {"HighlightRecovery", OR709, "Linearize.x", 0},
    };
    for (const auto& row : cases) {
        CGxScriptParser parser;
        const std::pair<const char*, double> variables[] = {
            {"tempTint.x", 2}, {"tempTint.y", 1}, {"tempTint.z", 1}, {"Gamma", row.gamma}};
        for (const auto& [name, value] : variables) parser.bDeclareVariable(name, nullptr, value);
        GxSetColorSpaceShaderConstants(true, row.shader, parser, row.space, ParamsFor(row.space));
        EXPECT_NEAR(parser.fGetVariable(row.variable, kAbsent), row.expected, 1e-5 * std::abs(row.expected))
            << row.shader << ' ' << row.variable;
    }
}

TEST(ColorSpaceConstants, ParametersNameTheSpaceInWhichEffectsRender) {
    std::set<Guid> identities;
    // The last space works in OR709 and shares its identity, hence four identities for five
    // spaces.
    for (const ColorSpace& space : {OR709, OR2100PQ, OR2100HLG, ORACEScct, ColorSpace{5, 6, 5}}) {
        Params params;
        Guid identity;
        GxGetColorConvertParams(space, true, {}, params, identity);
        identities.insert(identity);
        ColorSpace working;
        GxGetWorkingColorSpace(working, params);
        EXPECT_EQ(working, space.primaries == 5 ? OR709 : space);
        EXPECT_EQ(bGxIsDisplayReferred(params), working == OR709);
        EXPECT_EQ(fGxGetWhiteLevel(working, {}), working.primaries == 9 ? 203 : 1);

        params->mConversionMode = ZV::ColorConvertParams::kInvalid;
        GxGetWorkingColorSpace(working, params);
        EXPECT_EQ(working, OR709);
    }
    EXPECT_EQ(identities.size(), 4u);
}

/// Runs the statements of a curve's program on one grey.
double RunProgram(std::string text, double value) {
    std::replace(text.begin(), text.end(), ',', ' ');
    std::array<double, 4> r{value};
    std::istringstream program(text);
    for (std::string line; std::getline(program, line, ';');) {
        std::istringstream words(line);
        std::string operation, target;
        // One channel is enough for a grey, so statements that write y or z are passed over, as is
        // an empty rest behind the last semicolon.
        if (!(words >> operation >> target) || target.ends_with(".y") || target.ends_with(".z")) continue;
        std::vector<double> a;
        for (std::string word; words >> word;)
            a.push_back(word[0] == 'r' ? r[word[1] - '0'] : std::stod(word.substr(word[0] == '{')));
        // Missing operands become 0, because the results of all operations are computed before one
        // is picked.
        a.resize(3);
        const std::map<std::string, double> results = {{"MAD", a[0] * a[1] + a[2]}, {"POW", pow(a[0], a[1])},
                                                       {"ADD", a[0] + a[1]},        {"SUB", a[0] - a[1]},
                                                       {"MUL", a[0] * a[1]},        {"CMP", a[0] < 0 ? a[1] : a[2]}};
        r[target[1] - '0'] = results.at(operation);
    }
    return r[0];
}

TEST(ColorCurves, MeetTheirPublishedPointsAndTheirPrograms) {
    // code is an encoded value and light what it decodes to. The S-Log point is given in video
    // range: 0.37651 becomes (16 + 219 * 0.37651) / 255 = 0.386. The index ~0u gets the 2.2 power.
    const struct {
        uint32_t index;
        const char* name;
        float code, light;
        bool hasInverse = true;
    } cases[] = {
        {0, "Linear", 0.3f, 0.3f},
        {1, "Arriscan Log", 385 / 1023.f, 0.1f},
        {2, "Alexa LogC V2", 400 / 1023.f, 0.18f, false},
        {3, "Alexa LogC V3", 400 / 1023.f, 0.18f, false},
        {4, "S-Log A", (16 + 219 * 0.37651f) / 255, 0.18f},
        {5, "Cineon Log / REDlogfilm", 95 / 1023.f, 0},
        {6, "REDlog", 1, 2.17418f},
        {7, "SMPTE-274 SMPTE-292 Panalog", 64 / 1023.f, 0},
        {~0u, "JPEG Gamma (2.2)", 0.5f, 0.21764f},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const auto& curve = *CGxColorCurveManager::poGetInstance()->poGetCurve(row.index);
        EXPECT_STREQ(curve.pcGetDisplayName(), row.name);
        const std::array<float, 4> codes{row.code, 0.05f, 0.9f, 0.6f};
        std::array<float, 4> pixel = codes;
        curve.ToLinear(pixel.data());
        EXPECT_NEAR(pixel[0], row.light, 1e-4);
        for (int c = 0; c < 3; ++c) EXPECT_NEAR(pixel[c], RunProgram(curve.pcGetToLinearProgram(), codes[c]), 1e-4);

        const std::array<float, 4> light = pixel;
        curve.FromLinear(pixel.data());
        for (int c = 0; c < 4; ++c) EXPECT_NEAR(pixel[c], (row.hasInverse ? codes : light)[c], 1e-5);
        // For the indices 0 to 7 the program from light to code returns its input unchanged, even
        // where FromLinear inverts the curve; the 2.2 power has a program that does invert.
        EXPECT_NEAR(RunProgram(curve.pcGetFromLinearProgram(), light[2]), row.index > 7 ? codes[2] : light[2], 1e-6);
    }
}

} // namespace
} // namespace LookupTableTest
