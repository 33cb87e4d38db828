// What a grading document does to pictures, through the panel's templates and the CPU engine.

#include "DocumentTesting.h"

#include "Quorbit/ColorSpaces.h"
#include "cpu_compositing/GxCPUCompositingEngine.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "frame_buffers/GxFastFrameBuffer.h"
#include "support/DebugEntry.h"
#include "support/FfmpegFilter.h"
#include "support/OwnProcess.h"

#include <algorithm>
#include <thread>

namespace DocumentRenderingTest {
namespace {

using namespace document_testing;
using Engine = CGxCPUCompositingEngine;

// A picture as rows of four floats per pixel, with alpha last. Colours go in and out as three
// doubles, and pictures made by Of or Mapped have an alpha of 1.
struct Picture {
    static Picture Of(int width, int height, const std::function<Color(int x, int y)>& colorAt) {
        Picture picture = {width, height, {}};
        // Walks row by row: with a width of 4, i = 6 is x = 2, y = 1, which is the order that At
        // and ToFrame expect.
        for (int i = 0; i < width * height; ++i) {
            const Color color = colorAt(i % width, i / width);
            picture.rgba.insert(picture.rgba.end(), {float(color[0]), float(color[1]), float(color[2]), 1});
        }
        return picture;
    }
    Color At(int x, int y) const {
        const float* const pixel = &rgba[4 * (y * width + x)];
        return {pixel[0], pixel[1], pixel[2]};
    }
    // The formula sees colour only; whatever alpha this picture has, the new one has 1.
    Picture Mapped(const lut_testing::Formula& formula) const {
        return Of(width, height, [&](int x, int y) { return formula(At(x, y)); });
    }
    // The precision is that of the frame, not of this picture: with k8Bit the float samples are
    // converted as they are written.
    std::unique_ptr<CGxComplexFrameBuffer> ToFrame(uint32_t precision = GxFormat::kFloat) const {
        auto frame = CGxComplexFrameBuffer::poCreate(width, height, {GxFormat::kRGBA, precision, GxFormat::kOrderRGB});
        for (int y = 0; y < height; ++y) frame->WritePixelsFloat(y, 0, width, &rgba[4 * y * width]);
        return frame;
    }

    int width, height;
    std::vector<float> rgba;
};

// Takes the picture by value and writes the graded samples back into that copy, so the caller
// still has the original to compare with. The engine comes from the caller, so that one engine can
// serve a row of renders. A failed render is reported but does not stop the test.
Picture Render(Engine& engine, const CGrading& document, Picture picture, double time = 0, VmSDKGuid space = {}) {
    const auto frame = picture.ToFrame();
    // The frame has to know its colour space before the render, since an engine that is aware of
    // colour spaces works by it.
    frame->SetColorSpaceID(space);
    EXPECT_TRUE(document.bRenderCPU(engine, *frame, time)) << engine.eGetLastError();
    for (int y = 0; y < picture.height; ++y)
        frame->ReadPixelsFloat(y, 0, picture.width, &picture.rgba[4 * y * picture.width]);
    return picture;
}

// A new engine for each call, so nothing that an earlier render built can have a part in the
// result.
Picture Render(const CGrading& document, const Picture& picture, double time = 0) {
    Engine engine;
    return Render(engine, document, picture, time);
}

/// Not-a-number when either holds one.
double Distance(const Picture& a, const Picture& b) {
    double largest = 0;
    // Once largest is not a number, no later d compares greater, so it stays that way and any
    // EXPECT_LE on the result fails. Alpha is compared too. The loop runs over the samples of a,
    // so b must not be smaller.
    for (size_t i = 0; i < a.rgba.size(); ++i)
        if (const double d = std::abs(a.rgba[i] - b.rgba[i]); std::isnan(d) || d > largest) largest = d;
    return largest;
}

Color Grey(double level) { return {level, level, level}; }
Color Clipped(Color c) { return {std::clamp(c[0], 0.0, 1.0), std::clamp(c[1], 0.0, 1.0), std::clamp(c[2], 0.0, 1.0)}; }
// Signal to linear light. A negative signal gives not-a-number, as the exponent is no integer, so
// this is for levels from zero up.
double Linear(double signal) { return std::pow(signal, 2.4); }
// The weights are those of Rec. 709 and add up to 1, so the luma of Grey(x) is Linear(x). They are
// applied to linear light, not to the signal.
double Luma(Color c) { return 0.2126 * Linear(c[0]) + 0.7152 * Linear(c[1]) + 0.0722 * Linear(c[2]); }
// Zero for a grey, and in general the spread between the highest and the lowest channel: {.5, .5,
// .6} gives 0.1.
double Chroma(Color c) { return std::max({c[0], c[1], c[2]}) - std::min({c[0], c[1], c[2]}); }

// The 8-bit levels 1/255 to 255/255, without black. The pixel at x is level x + 1, and the last
// one is exactly white, which some tests look at by itself.
Picture Greys() {
    return Picture::Of(255, 1, [](int x, int) { return Grey((x + 1) / 255.0); });
}
// 2048 colours laid out as 64 by 32. Alpha is set to 1 afterwards, since the test colours may hold
// something else in every fourth float.
Picture AnyColors() {
    return {64, 32, [] {
                std::vector<float> rgba = lut_testing::Colors(64 * 32);
                for (size_t i = 3; i < rgba.size(); i += 4) rgba[i] = 1;
                return rgba;
            }()};
}

// The chart: upright stripes. The lower half of the grainy one straddles the edge of the key below.
enum Stripe { Black, Dark, Low, Pale, Blue, Middle, Red, Green, Grainy, High, Bright, White, Glint, StripeCount };
constexpr int kStripeWidth = 8, kChartHeight = 64;
// Thirteen stripes of 8 columns make a chart of 104 by 64. The order of kStripes has to follow the
// enum, because a stripe's colour is looked up by x / kStripeWidth. Glint is at 1.5, above white,
// for the parameters that act on HDR highlights.
Picture Chart() {
    static constexpr Color kStripes[] = {{0, 0, 0},       {.15, .15, .15}, {.3, .3, .3},   {.5, .5, .6}, {.15, .15, .8},
                                         {.5, .5, .5},    {.7, .3, .3},    {.3, .6, .3},   {.6, .3, .3}, {.7, .7, .7},
                                         {.85, .85, .85}, {.97, .97, .97}, {1.5, 1.5, 1.5}};
    return Picture::Of(kStripeWidth * StripeCount, kChartHeight, [](int x, int y) {
        Color color = kStripes[x / kStripeWidth];
        // A checkerboard in green, 0.30 and 0.38 in turn. With red at 0.6 and blue at 0.3 the hue
        // alternates between 0 and 0.08 / 0.3 / 6, about 0.044 of a turn, while lightness stays
        // the same.
        if (x / kStripeWidth == Grainy) color[1] += (x + y) % 2 * 0.08;
        return color;
    });
}
// Here x and y count within the stripe. By default this is its middle: for Red, the seventh
// stripe, column 6 * 8 + 4 = 52 in row 32, as far as possible from what sharpening or blur does at
// the borders.
Color On(const Picture& chart, Stripe stripe, int x = kStripeWidth / 2, int y = kChartHeight / 2) {
    return chart.At(stripe * kStripeWidth + x, y);
}

/// A figure of the graded chart.
using Figure = std::function<double(const Picture&)>;
// The figure keeps copies of its arguments, because it is called long after this function has
// returned.
Figure Channel(Stripe stripe, int c) {
    return [=](const Picture& p) { return On(p, stripe)[c]; };
}
// Green stands for the level of a stripe. For a grey stripe that is any channel; for Red it is one
// of the two low ones, so colouring Red or reducing its chroma shows here as well.
Figure Level(Stripe stripe) { return Channel(stripe, 1); }
Figure ChromaOf(Stripe stripe) {
    return [=](const Picture& p) { return Chroma(On(p, stripe)); };
}
Figure At(int x, int y) {
    return [=](const Picture& p) { return p.At(x, y)[1]; };
}
// Compares two movements: Level(High) - Level(Dark) rises only if High gains more than Dark, which
// tells a change of the highlights from one of the whole picture.
Figure operator-(const Figure& a, const Figure& b) {
    return [=](const Picture& p) { return a(p) - b(p); };
}
/// Green in the last column of a stripe, less that in its middle.
Figure Overshoot(Stripe stripe) { return At((stripe + 1) * kStripeWidth - 1, kChartHeight / 2) - Level(stripe); }

// Appends, so the settings of b come after those of a even where both name the same parameter.
// Some rows of Moves build on that: kShownKey switches kKeyByHue on, and what is added to it
// switches it off again.
Settings operator+(Settings a, const Settings& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

/// Picks reds by hue alone, softly.
const Settings kRedKey = {{kKeyByLightness, "0"},      {kKeyMiddle, "0,0.5,0.5"}, {kKeyRange, "0.01,0.02,0.1"},
                          {kKeyTolerance, "0.04,0,0"}, {kKeyBySaturation, "0"},   {kKeyByHue, "1"}};
// With the key shown, a stripe that the key picks turns bright and one that it leaves out turns
// dark, so Level tells how far a stripe is picked. It copies kRedKey when the program starts and
// therefore has to stand below it.
const Settings kShownKey = kRedKey + Settings{{kShowKey, "3"}};

// One row of the table: the parameter goes from one value to the other, and the figures under rise
// must grow, those under fall must shrink and those under stay must hold. Companions are set
// beforehand and stay set, for parameters that do nothing alone. Rows with needsHDR are passed
// over when HDR is off.
struct Move {
    uint32_t parameter;
    const char *from, *to;
    std::vector<Figure> rise, fall = {}, stay = {};
    Settings companions = {};
    bool needsHDR = false;
};

// The path in preset is used by the row for kIntensity, which needs a look to fade in. Most rows
// check both that something moves and that something else does not. The upward row of kVibrance
// compares relative gains: Pale starts with a chroma of 0.1 and Blue with 0.65, so the figure
// starts at 1 - 1 = 0 and rises if the pale colour gains more in proportion.
std::vector<Move> Moves(const std::string& preset) {
    // A curve point is written as value@position: kFlat changes nothing, and kRaised holds 0.3 at
    // every point.
    static constexpr char kFlat[] = "0@0;0@0.3;0@0.6;0@1", kRaised[] = "0.3@0;0.3@0.3;0.3@0.6;0.3@1";
    // For tone curves the diagonal is the neutral one, and kBowed lifts an input of 0.5 to 0.6
    // while it keeps both ends.
    static constexpr char kDiagonal[] = "0@0;1@1", kBowed[] = "0@0;0.6@0.5;1@1", kZero[] = "0,0,0", kOne[] = "1,1,1";
    const Figure luma = [](const Picture& p) { return Luma(On(p, Middle)); };
    // Two neighbouring columns in the middle of Grainy. Red is 0.6 in both, so with the key shown
    // a difference between them comes from the key, and denoising should shrink it.
    const Figure grain = [](const Picture& p) { return std::abs(On(p, Grainy, 3)[0] - On(p, Grainy, 4)[0]); };
    // Points for the vignette, on a chart of 104 by 64: corner is at (87, 0) and side at (89, 32),
    // so they share nearly the same column and differ in height.
    const Figure corner = At(Bright * kStripeWidth + 7, 0), side = At(White * kStripeWidth + 1, kChartHeight / 2);
    // The exact middle is (52, 32), where a vignette should change nothing; top is straight above
    // it at (52, 0).
    const Figure centre = At(StripeCount * kStripeWidth / 2, kChartHeight / 2), top = At(52, 0);
    // Midpoint, roundness and feather only shape a vignette, so their rows need one that is
    // switched on.
    const Settings vignette = {{kVignette, "-2"}};
    // clang-format off
    return {
        {kTemp, "0", "50", {Channel(Middle, 0)}, {Channel(Middle, 2)}, {luma}},
        {kTint, "0", "50", {Channel(Middle, 0), Channel(Middle, 2)}, {Level(Middle)}, {luma}},
        {kExposure, "0", "1", {Level(Dark), Level(High)}, {}, {Level(Black)}},
        {kExposure, "0", "-1", {}, {Level(Dark), Level(White)}},
        {kContrast, "0", "50", {Level(High)}, {Level(Low)}, {Level(Middle)}},
        {kHighlights, "0", "80", {Level(High), Level(High) - Level(Dark)}},
        {kShadows, "0", "80", {Level(Low), Level(Low) - Level(Bright)}},
        {kWhites, "0", "50", {Level(Bright), Level(Bright) - Level(Dark)}},
        {kBlacks, "0", "50", {Level(Dark), Level(Dark) - Level(Bright)}},
        {kSaturation, "100", "150", {ChromaOf(Pale), ChromaOf(Red)}, {}, {Level(Middle)}},
        {kSaturation, "100", "50", {}, {ChromaOf(Pale), ChromaOf(Red)}, {Level(Middle)}},
        {kSpecular, "0", "50", {Level(Glint)}, {}, {Level(High)}, {}, true},
        {kDiffWhite, "100", "400", {Level(Glint)}, {}, {}, {{kHighlights, "80"}}, true},
        {kIntensity, "0", "100", {Level(Dark)}, {Level(Bright)}, {}, {{kPreset, preset}}},
        {kFade, "0", "50", {Level(Black)}, {Level(White)}},
        {kVibrance, "0", "60", {[](auto& p) { return ChromaOf(Pale)(p) / 0.1 - ChromaOf(Blue)(p) / 0.65; }}, {}, {Level(Middle)}},
        {kVibrance, "0", "-60", {}, {ChromaOf(Pale)}},
        {kLookSaturation, "100", "150", {ChromaOf(Pale)}, {}, {Level(Middle)}},
        {kHighlightTint, kOne, "1.3,1,1", {Channel(High, 0), Channel(High, 0) - Channel(Dark, 0)}, {}, {Level(High)}},
        {kShadowTint, kOne, "1,1,1.5", {Channel(Low, 2), Channel(Low, 2) - Channel(White, 2)}, {}, {Level(Low)}},
        {kLoHiSplit, "0", "100", {Channel(Low, 0)}, {}, {}, {{kHighlightTint, "1.5,1,1"}}},
        {kSharpness, "0", "50", {}, {Overshoot(High)}, {Level(High)}},
        {kSharpness, "0", "-100", {Overshoot(High)}, {}, {Level(High)}},
        {kLumaCurve, kDiagonal, kBowed, {Channel(Middle, 0), Level(Middle), Channel(Middle, 2)}},
        {kRedCurve, kDiagonal, kBowed, {Channel(Middle, 0)}, {}, {Level(Middle), Channel(Middle, 2)}},
        {kGreenCurve, kDiagonal, kBowed, {Level(Middle)}, {}, {Channel(Middle, 0), Channel(Middle, 2)}},
        {kBlueCurve, kDiagonal, kBowed, {Channel(Middle, 2)}, {}, {Channel(Middle, 0), Level(Middle)}},
        {kRange, "100", "1000", {Level(Glint) - Level(Dark)}, {}, {}, {{kRedCurve, kBowed}, {kGreenCurve, kBowed}}, true},
        {kHueSatCurve, kFlat, kRaised, {ChromaOf(Green)}, {}, {Level(Middle)}, {{kHueSatEnabled, "1"}}},
        {kHueHueCurve, kFlat, "1@0;1@0.3;1@0.6;1@1", {Level(Red)}, {Channel(Red, 0)}, {Level(Middle)}, {{kHueHueEnabled, "1"}}},
        {kHueLumCurve, kFlat, kRaised, {Level(Green)}, {}, {Level(Middle)}, {{kHueLumEnabled, "1"}}},
        {kLumSatCurve, kFlat, kRaised, {ChromaOf(Green)}, {}, {Level(Middle)}, {{kLumSatEnabled, "1"}}},
        {kSatSatCurve, kFlat, kRaised, {ChromaOf(Green)}, {}, {Level(Middle)}, {{kSatSatEnabled, "1"}}},
        {kHueSatEnabled, "0", "1", {ChromaOf(Green)}, {}, {}, {{kHueSatCurve, kRaised}}},
        {kHueHueEnabled, "0", "1", {}, {Channel(Red, 0)}, {}, {{kHueHueCurve, kRaised}}},
        {kHueLumEnabled, "0", "1", {Level(Green)}, {}, {}, {{kHueLumCurve, kRaised}}},
        {kLumSatEnabled, "0", "1", {ChromaOf(Green)}, {}, {}, {{kLumSatCurve, kRaised}}},
        {kSatSatEnabled, "0", "1", {ChromaOf(Green)}, {}, {}, {{kSatSatCurve, kRaised}}},
        {kWheelsShadows, kZero, "0.1,0,0", {Channel(Black, 0), Channel(Dark, 0) - Channel(Bright, 0)}, {}, {Level(Dark)}},
        {kWheelsShadows, kZero, "-0.1,-0.1,0", {}, {Channel(Dark, 0), Level(Dark)}, {Channel(Dark, 2)}},
        {kWheelsMidtones, kZero, "0,0.2,0", {Level(Middle), Level(Middle) - Level(White)}, {}, {Channel(Middle, 0), Level(Black)}},
        {kWheelsHighlights, kZero, "0,0,0.1", {Channel(High, 2), Channel(High, 2) - Channel(Dark, 2)}, {}, {Level(High)}},
        {kWheelsSpecular, kZero, "0.5,0,0", {Channel(Glint, 0)}, {}, {Level(Glint), Channel(High, 0)}, {}, true},
        {kWheelsDiffWhite, "100", "400", {Level(Glint)}, {}, {}, {{kWheelsMidtones, "0.3,0.3,0.3"}, {kWheelsShadows, "0.2,0.2,0.2"}}, true},
        {kKeyByHue, "0", "1", {}, {Level(Green)}, {Level(Red)}, kShownKey},
        {kKeyByLightness, "0", "1", {}, {Level(Glint)}, {Level(Middle)}, kShownKey + Settings{{kKeyByHue, "0"}, {kKeyRange, "0,0.25,0"}, {kKeyMiddle, "0,0.7,0"}}},
        {kKeyBySaturation, "0", "1", {}, {Level(Middle)}, {}, kShownKey + Settings{{kKeyByHue, "0"}}},
        {kKeyInvert, "0", "1", {Level(Green)}, {Level(Red)}, {}, kShownKey},
        {kKeyMiddle, "0,0.5,0.5", "0.333,0.5,0.5", {Level(Green)}, {Level(Red)}, {Level(Blue)}, kShownKey},
        {kKeyRange, "0.01,0,0", "0.4,0,0", {Level(Green)}, {}, {Level(Red)}, kShownKey},
        {kKeyTolerance, kZero, "0.5,0,0", {Level(Green)}, {}, {Level(Red)}, kShownKey},
        {kKeyDenoise, "0", "100", {}, {grain}, {Level(Red)}, kShownKey},
        {kKeyBlur, "0", "3", {At(Green * kStripeWidth, 30)}, {Overshoot(Red)}, {}, kShownKey},
        {kShowKey, "0", "3", {Level(Red)}, {Level(Green), Level(Blue)}, {}, kRedKey},
        {kSecondaryShadows, kZero, "0,0.1,0", {Level(Red)}, {}, {Level(Green)}, kRedKey},
        {kSecondaryMidtones, kZero, "0,0,0.2", {Channel(Red, 2)}, {}, {Channel(Blue, 2)}, kRedKey},
        {kSecondaryHighlights, kZero, "0.1,0,0", {Channel(Red, 0)}, {}, {Channel(Green, 0)}, kRedKey},
        {kSecondarySpecular, kZero, "0,0.5,0", {Level(Glint)}, {}, {Level(High)}, kRedKey + Settings{{kKeyByHue, "0"}}, true},
        {kSecondaryDiffWhite, "100", "400", {Level(Red)}, {}, {Level(Green)}, kRedKey + Settings{{kSecondaryShadows, "0,0.1,0"}}, true},
        {kSecondaryTemp, "0", "50", {Channel(Red, 0)}, {Channel(Red, 2)}, {Channel(Blue, 2)}, kRedKey},
        {kSecondaryTint, "0", "80", {}, {Level(Red)}, {Level(Green)}, kRedKey},
        {kSecondaryContrast, "0", "80", {}, {Channel(Red, 0)}, {Level(Green)}, kRedKey},
        {kSecondarySharpness, "0", "50", {}, {Overshoot(Red)}, {Overshoot(Green), Level(Red)}, kRedKey},
        {kSecondarySaturation, "100", "150", {ChromaOf(Red)}, {}, {ChromaOf(Green)}, kRedKey},
        {kSecondarySaturation, "100", "50", {}, {ChromaOf(Red)}, {ChromaOf(Green)}, kRedKey},
        {kVignette, "0", "-2", {}, {corner}, {centre}},
        {kMidpoint, "30", "80", {corner, side}, {}, {centre}, vignette},
        {kRoundness, "0", "100", {top}, {side}, {centre}, vignette},
        {kFeather, "0", "100", {corner}, {}, {centre}, vignette + Settings{{kMidpoint, "30"}}},
        {kDesaturation, "0", "1", {}, {}, {ChromaOf(Red), Level(Glint)}, {{kExposure, "1"}}},
    };
    // clang-format on
}

/// The parameter of the test is the version, and whether HDR is on.
class ThePanel : public Files, public testing::WithParamInterface<std::tuple<uint32_t, bool>> {
protected:
    // Every document of these tests is made through this, so that it has the version and the HDR
    // setting under test.
    std::unique_ptr<CGrading> Make(const Settings& settings) { return Document(settings, mVersion, mHDR); }

    const uint32_t mVersion = std::get<0>(GetParam());
    const bool mHDR = std::get<1>(GetParam());
    // One engine for all renders of a test: whatever it keeps from one document is still there
    // when the next is rendered, and would show as a wrong picture.
    Engine mEngine;
};
// Three versions, each with HDR off and on, make six runs of every test below.
INSTANTIATE_TEST_SUITE_P(, ThePanel, testing::Combine(testing::Values(1u, 2u, 3u), testing::Bool()));

TEST_P(ThePanel, EachParameterMovesThePictureAsAColouristExpectsAndBack) {
    // A move must exceed 0.005 to count as seen, and what stays may drift by up to 0.002, so no
    // single change can satisfy both.
    constexpr double kVisible = 0.005, kUnmoved = 0.002;
    const Picture chart = Chart();
    for (const Move& move : Moves(File("a.look", kLook))) {
        if (move.needsHDR && !mHDR) continue;
        SCOPED_TRACE(testing::Message() << "parameter " << move.parameter << " to " << move.to);
        const auto document = Make(move.companions);
        // Without companions nothing has been set yet, and such a document must give the chart
        // back bit for bit.
        if (move.parameter != kExposure && move.companions.empty()) {
            EXPECT_EQ(Render(mEngine, *document, chart).rgba, chart.rgba);
        }
        // Sets the value on the same document each time, so the steps follow each other as they
        // would under a user's hand.
        const auto at = [&](const char* value) {
            Set(*document, {{move.parameter, value}});
            return Render(mEngine, *document, chart);
        };
        // The first declarator is finished before the second starts, so the document is rendered
        // at the old value and then moved.
        const Picture before = at(move.from), after = at(move.to);
        for (const Figure& figure : move.rise) EXPECT_GT(figure(after) - figure(before), kVisible);
        for (const Figure& figure : move.fall) EXPECT_LT(figure(after) - figure(before), -kVisible);
        for (const Figure& figure : move.stay) EXPECT_NEAR(figure(after), figure(before), kUnmoved);
        // Going back must leave no trace in the document or the engine, hence equality and not a
        // tolerance.
        EXPECT_EQ(at(move.from).rgba, before.rgba);
        if (move.companions.empty()) {
            // In rows without companions the starting value is the neutral one. Setting it
            // explicitly may cost a little rounding, but must not show.
            EXPECT_LE(Distance(before, chart), kUnmoved);
        }
    }
}

TEST_P(ThePanel, AtItsLimitsNoNumberSpoilsAlphaOrTintsGrey) {
    const Picture chart = Chart();
    // The setting under test has to be the last of the list, as the trace names that one; this is
    // why companions are put in front.
    const auto check = [&](const Settings& settings, bool keepsGrey) {
        SCOPED_TRACE(testing::Message() << "parameter " << settings.back().first << " at " << settings.back().second);
        const Picture graded = Render(mEngine, *Make(settings), chart);
        // Every fourth float is alpha and must be exactly 1; the others only have to be finite. An
        // assertion that fails here leaves the lambda and not the test, so the remaining
        // parameters are still tried.
        for (size_t i = 0; i < graded.rgba.size(); ++i)
            ASSERT_TRUE(i % 4 == 3 ? graded.rgba[i] == 1 : std::isfinite(graded.rgba[i]))
                << i << ": " << graded.rgba[i];
        for (const Stripe grey : {Black, Dark, Middle, White})
            EXPECT_TRUE(!keepsGrey || Chroma(On(graded, grey)) < 0.002);
    };
    for (uint32_t index = 0; index < kCount; ++index) {
        // A key of everything, and something for the ranges and shapes to act on.
        Settings companions;
        // Depends on the order of the parameters: those between the two switches belong to the
        // secondary, which does nothing until a key picks something and a wheel moves it.
        if (index > kSecondaryVisible && index < kVignetteVisible)
            companions = {{kKeyRange, "1,1,1"}, {kSecondaryMidtones, "0.1,0.1,0.1"}};
        if (index > kVignette && index <= kFeather) companions = {{kVignette, "-1"}};
        if (index == kDiffWhite || index == kRange || index == kWheelsDiffWhite)
            companions = {{kContrast, "30"}, {kLumaCurve, "0@0;0.6@0.5;1@1"}, {kWheelsMidtones, "0.1,0.1,0.1"}};
        double least, most;
        CGrading::GetParameterLimits(index, &least, nullptr, nullptr, nullptr, &most);
        // Parameters that match these names colour greys on purpose. For them only alpha and
        // finite samples are checked.
        const bool tints = CGrading::sGetParameterName(index).bMatchWildcards("Temp;Tint");
        // Where the least is not below the most there is no range to go to the ends of, and the
        // parameter is left out here.
        for (const double limit : {least, most})
            if (least < most) check(companions + Settings{{index, std::to_string(limit)}}, !tints);
        // These kinds take three numbers, one per channel. Pulling them apart as far as -2 and 2
        // tints greys, so the check for grey is off.
        if (const EKind kind = CGrading::nGetParameterKind(index); kind == kWheel || kind == kTintGains)
            check(companions + Settings{{index, "-2,0,2"}}, false);
    }
}

// The curve shifts several hues by different amounts, and the key sits on hue 0.33 and is wide in
// its other two dimensions, with midtones that push red and blue 0.2 apart. A grey that were given
// any hue by rounding, or hue 0 by default, could be shifted or picked and would come out tinted.
TEST_P(ThePanel, NoGreyHasAHueForCurvesAndKeys) {
    const Picture graded = Render(mEngine,
                                  *Make({{kHueHueEnabled, "1"},
                                         {kHueHueCurve, "0@0;0.03@0.1;-0.05@0.33;0@0.45;0.03@0.6"},
                                         {kKeyMiddle, "0.33,0.5,0.5"},
                                         {kKeyRange, "0.3,1,1"},
                                         {kSecondaryMidtones, "0.1,0,-0.1"}}),
                                  Greys());
    for (int x = 0; x < graded.width; ++x) EXPECT_LT(Chroma(graded.At(x, 0)), 0.002) << x;
}

TEST_P(ThePanel, ASectionThatIsOffIsAsIfItWereEmpty) {
    // Each switch with settings from its section. The list for kCustomOn is empty because its
    // content is no parameter but a correction, which is added further down.
    const std::pair<uint32_t, Settings> sections[] = {
        {kBasicVisible, {{kLUT, Cube("a.cube")}, {kExposure, "1"}}},
        {kLookVisible, {{kPreset, Cube("b.cube")}, {kFade, "50"}, {kSharpness, "40"}}},
        {kCurvesVisible, {{kHueLumEnabled, "1"}, {kHueLumCurve, "0@0;0.3@0.3;0.3@0.6;0@1"}, {kRedCurve, "0@0;0.5@1"}}},
        {kToneCurvesVisible, {{kRedCurve, "0@0;0.5@1"}}},
        {kWheelsVisible, {{kWheelsMidtones, "0.2,0,0"}}},
        {kSecondaryVisible, kRedKey + Settings{{kSecondaryTemp, "80"}}},
        {kVignetteVisible, {{kVignette, "-1"}}},
        {kCustomOn, {}}};
    const Picture chart = Chart();
    // Each section is tried alone and beside one setting from elsewhere. That setting must not
    // belong to the section being switched off, so kBasicVisible gets kVibrance where the others
    // get kTemp.
    for (const auto& [toggle, contents] : sections)
        for (const Settings& others : {Settings(), Settings{{toggle == kBasicVisible ? kVibrance : kTemp, "40"}}}) {
            const auto document = Make(others + contents);
            if (toggle == kCustomOn) AddCorrection(*document, 0, 0.5);
            const Picture on = Render(mEngine, *document, chart), without = Render(mEngine, *Make(others), chart);
            // The section has to be visible at first, or the comparisons after this would hold for
            // contents that do nothing.
            EXPECT_GT(Distance(on, without), 0.01) << toggle;
            document->SetBoolParameter(toggle, false);
            // Off must equal absent exactly, so an invisible section may not even add a rounding
            // step.
            EXPECT_EQ(Distance(Render(mEngine, *document, chart), without), 0) << toggle;
            const auto loaded = Read(document->GetSaveText());
            // The switch has to survive saving: the loaded document still leaves the section out.
            EXPECT_EQ(Distance(Render(mEngine, *loaded, chart), without), 0) << toggle;
            // A preset has none of these switches.
            const auto preset = Make({{kPreset, File("off.look", document->sGetLookText(0).pcGetText())}});
            // The look is written while the section is off, so it must have been left out of the
            // look's text. The tolerance allows for the numbers having passed through text.
            EXPECT_LE(Distance(Render(mEngine, *preset, chart), without), 1e-4) << toggle;
            EXPECT_LE(Distance(Render(mEngine, *Read(preset->GetSaveText()), chart), without), 1e-4) << toggle;
            // Switching a section off must not drop its contents, not even across a save: back on,
            // the picture is the first one again.
            loaded->SetBoolParameter(toggle, true);
            EXPECT_LE(Distance(Render(mEngine, *loaded, chart), on), 1e-4) << toggle;
        }
}

TEST_P(ThePanel, ASlightMoveIsSlightInEveryWorkingSpace) {
    const test_support::DebugEntry on("QB::ColorSpaceUtils::IsNewColorManagementEnabled", "true");
    // Every value is a tiny step from neutral. A conversion that a working space brings in only
    // once something is set would show as a jump far larger than the step.
    const Settings kMoves = {{kExposure, "0.0001"},
                             {kContrast, "0.01"},
                             {kShadows, "0.01"},
                             {kShadowTint, "1,1,1.001"},
                             {kLumaCurve, "0@0;0.5001@0.5;1@1"},
                             {kWheelsMidtones, "0.0001,0,0"},
                             {kSecondaryMidtones, "0.0001,0,0"},
                             {kSecondaryContrast, "0.01"}};
    // Greys from 0.15 to 0.54 in steps of 0.01.
    const Picture greys = Picture::Of(40, 1, [](int x, int) { return Grey(0.15 + x / 100.0); });
    mEngine.SetColorSpaceAware(true);
    for (const Setting& move : kMoves) {
        // The key takes in everything, so that the two secondary moves reach the greys; it has no
        // effect on the others.
        const auto document = Make({{kKeyRange, "1,1,1"}, move});
        for (const VmSDKGuid& space : {QB::kRec709SDKColorSpaceID, QB::kRec2100PQSDKColorSpaceID,
                                       QB::kRec2100HLGSDKColorSpaceID, QB::kACEScctSDKColorSpaceID})
            EXPECT_LE(Distance(Render(mEngine, *document, greys, 0, space), greys), 0.002)
                << "parameter " << move.first << ", space " << int{space.bytes[2]};
    }
}

// The signal that stands for black in each space. ACEScct puts it near 0.073 and has room below,
// so tests around black must be shifted by it.
const std::pair<VmSDKGuid, double> kSpacesWithBlack[] = {{QB::kRec709SDKColorSpaceID, 0},
                                                         {QB::kRec2100PQSDKColorSpaceID, 0},
                                                         {QB::kRec2100HLGSDKColorSpaceID, 0},
                                                         {QB::kACEScctSDKColorSpaceID, 0.073}};

TEST_P(ThePanel, NeighboursAtBlackAndWhiteStayNeighboursInEveryWorkingSpace) {
    const test_support::DebugEntry on("QB::ColorSpaceUtils::IsNewColorManagementEnabled", "true");
    mEngine.SetColorSpaceAware(true);
    for (const auto& [space, black] : kSpacesWithBlack) {
        // Seeded by default and created anew for each space, so every space gets the same noise,
        // and so does every run.
        std::minstd_rand random;
        // The random part runs from -500 / 5e4 to 500 / 5e4, that is 0.01 to either side of the
        // level.
        const auto noise = [&, black = black](double level) { return black + level + (random() % 1001 - 500.0) / 5e4; };
        const Picture grain = Picture::Of(64, 16, [&](int, int y) {
            // From -0.008 in the first row to 0.007 in the last, so with the noise the picture
            // lies on both sides of black. Each channel has its own noise, which gives the pixels
            // faint random hues.
            const double level = (y - 8) / 1000.0;
            return Color{noise(level), noise(level), noise(level)};
        });
        for (const char* contrast : {"-30", "30"}) {
            const auto document = Make({{kKeyRange, "1,1,1"}, {kSecondaryContrast, contrast}});
            // Grain of 0.01 may grow somewhat, but a ratio or hue taken from channels next to zero
            // would throw single pixels much further than 0.05.
            EXPECT_LE(Distance(Render(mEngine, *document, grain, 0, space), grain), 0.05)
                << contrast << ", space " << int{space.bytes[2]};
        }
        // What lies beyond black and white goes along with them, and a clipped channel with its colour.
        const std::pair<Settings, Color> kSteps[] = {
            {{{kWheelsShadows, "0.1,0.1,0.1"}}, Grey(black)},
            {{{kLumaCurve, "0.2@0;0.8@1"}}, Grey(black)},
            {{{kLumaCurve, "0.2@0;0.8@1"}}, Grey(1)},
            {{{kKeyRange, "1,1,1"}, {kSecondaryContrast, "50"}}, {0.2, 0.2, 1}},
            {{{kHueLumEnabled, "1"}, {kHueLumCurve, "0@0;0@0.4;-0.5@0.6;0@0.8"}}, {1, 1.1, 1.3}},
        };
        for (const auto& [settings, middle] : kSteps) {
            // Nine pixels, 0.001 apart in every channel, from 0.004 below the middle to 0.004
            // above it. With a middle of 1 they run from 0.996 to 1.004 and cross white at x = 4.
            const Picture steps = Picture::Of(9, 1, [&, middle = middle](int x, int) {
                const double step = (x - 4) / 1e3;
                return Color{middle[0] + step, middle[1] + step, middle[2] + step};
            });
            const Picture graded = Render(mEngine, *Make(settings), steps, 0, space);
            // Compares blue, the channel that sits at or beyond white in the coloured cases. A
            // clip or a branch exactly at black or white would make two neighbours differ by more
            // than 0.03.
            for (int x = 1; x < steps.width; ++x)
                EXPECT_NEAR(graded.At(x, 0)[2], graded.At(x - 1, 0)[2], 0.03)
                    << settings.back().first << " at " << middle[2] << ", " << x << ", space " << int{space.bytes[2]};
        }
    }
}

TEST_P(ThePanel, ChannelsBelowBlackStayDarkInEveryWorkingSpace) {
    const test_support::DebugEntry on("QB::ColorSpaceUtils::IsNewColorManagementEnabled", "true");
    mEngine.SetColorSpaceAware(true);
    const Settings kMoves = {{kSecondaryContrast, "100"}, {kHueSatCurve, "0.5@0;0.5@0.3;0.5@0.6"}};
    for (const auto& [space, black] : kSpacesWithBlack) {
        // Red climbs from 0.05 below black to 0.34 above it, while green and blue stay 0.05 below.
        const Picture reds = Picture::Of(40, 1, [black = black](int x, int) {
            return Color{black + (x - 5) / 100.0, black - 0.05, black - 0.05};
        });
        for (const Setting& move : kMoves) {
            // One document serves both moves: the key of everything is for the contrast and the
            // enabled curve for the saturation.
            const auto document = Make({{kKeyRange, "1,1,1"}, {kHueSatEnabled, "1"}, move});
            const Picture graded = Render(mEngine, *document, reds, 0, space);
            // Up to x = 5 red is not above black either, so k starts at 0 and all three channels
            // must stay dark. From x = 6 on k starts at 1, and red is free to rise.
            for (int x = 0; x < reds.width; ++x)
                for (int k = x > 5; k < 3; ++k)
                    EXPECT_LE(graded.At(x, 0)[k], black + 0.01)
                        << move.first << " at " << x << ", space " << int{space.bytes[2]};
        }
    }
}

TEST_P(ThePanel, NeighbouringGreysStayNeighboursAndWhiteStaysWhite) {
    const Picture greys = Greys();
    for (const Setting& setting : Settings{{kHighlightTint, "1.1,1,0.85"},
                                           {kHighlightTint, "1.2,1,0.7"},
                                           {kShadowTint, "1.1,1,0.7"},
                                           {kWhites, "-60"},
                                           {kWhites, "-150"},
                                           {kBlacks, "60"},
                                           {kBlacks, "150"}}) {
        SCOPED_TRACE(testing::Message() << "parameter " << setting.first << " at " << setting.second);
        const Picture graded = Render(mEngine, *Make({setting}), greys);
        // Inputs are 1/255 apart, so the bound allows a slope of about 4. A steeper place would be
        // seen as a band in a smooth gradient.
        for (int x = 1; x < greys.width; ++x)
            for (int k = 0; k < 3; ++k) ASSERT_NEAR(graded.At(x, 0)[k], graded.At(x - 1, 0)[k], 4.2 / 255) << x;
        // In version 3 the whites parameter may move white itself; in every other case the last
        // pixel, which is white, has to stay white in all channels, even with a tint that lowers
        // blue.
        const bool movesWhite = setting.first == kWhites && mVersion == 3;
        for (const double channel : graded.At(greys.width - 1, 0)) EXPECT_TRUE(movesWhite || channel > 0.999);
    }
}

TEST_P(ThePanel, LessContrastOfASecondaryLeavesTheGlowOfDarkLampsSmooth) {
    // Red rises from 0.1 by 1/320 a pixel while green and blue lie below black, as in the light
    // around a dark coloured lamp. Neighbours may end up 0.03 apart, about ten times the step of
    // the input.
    const Picture glow = Picture::Of(64, 1, [](int x, int) { return Color{0.1 + x / 320.0, -0.1, -0.1}; });
    const Picture graded = Render(mEngine, *Make({{kKeyRange, "1,1,1"}, {kSecondaryContrast, "-40"}}), glow);
    for (int x = 1; x < glow.width; ++x) EXPECT_NEAR(graded.At(x, 0)[0], graded.At(x - 1, 0)[0], 0.03) << x;
}

TEST_P(ThePanel, MoreSaturationTreatsClippedColoursLikeTheirNeighbours) {
    constexpr int kCodes = 8;
    // Red and green fall from exactly 1 by 1/255 a pixel and blue stays at 0.45. Only the first
    // pixel touches the clipping level, so a special treatment of clipped channels would set it
    // apart from the second.
    const Picture yellows = Picture::Of(kCodes, 1, [](int x, int) {
        const double light = 1 - x / 255.0;
        return Color{light, light, 0.45};
    });
    // The key matters to the secondary saturation alone; with the other two it picks everything
    // and changes nothing.
    for (const uint32_t saturation : {kSaturation, kLookSaturation, kSecondarySaturation}) {
        const Picture graded = Render(mEngine, *Make({{kKeyRange, "1,1,1"}, {saturation, "150"}}), yellows);
        for (int x = 1; x < kCodes; ++x) EXPECT_NEAR(graded.At(x, 0)[2], graded.At(x - 1, 0)[2], 0.06) << saturation;
        // Guards against passing by doing nothing: more saturation must take blue from 0.45 to
        // below 0.4.
        EXPECT_LT(graded.At(kCodes - 1, 0)[2], 0.4);
    }
}

TEST_P(ThePanel, TheMostSaturationLeavesBrightColoursBrightInEveryWorkingSpace) {
    const test_support::DebugEntry on("QB::ColorSpaceUtils::IsNewColorManagementEnabled", "true");
    mEngine.SetColorSpaceAware(true);
    // Blue from 0.3 to 1.0 over dark red and green. Raising saturation at constant luma, or
    // clipping to the space afterwards, could cost such colours their blue.
    const Picture blues = Picture::Of(8, 1, [](int x, int) { return Color{0.1, 0.1, 0.3 + x / 10.0}; });
    for (const VmSDKGuid& space : {QB::kRec709SDKColorSpaceID, QB::kRec2100PQSDKColorSpaceID,
                                   QB::kRec2100HLGSDKColorSpaceID, QB::kACEScctSDKColorSpaceID}) {
        // Both saturations at once, so the second one acts on colours that the first has already
        // pushed outwards.
        const Picture graded =
            Render(mEngine, *Make({{kSaturation, "200"}, {kLookSaturation, "200"}}), blues, 0, space);
        for (int x = 0; x < blues.width; ++x)
            EXPECT_GE(graded.At(x, 0)[2], blues.At(x, 0)[2]) << x << ", space " << int{space.bytes[2]};
    }
}

TEST_P(ThePanel, SwitchingHDRAloneChangesNoBit) {
    auto document = Make({});
    for (int i = 0; i < 3; ++i) {
        // Starts from the setting under test, so the three rounds have it flipped, restored and
        // flipped again. From the second round on this acts on a document that was loaded from
        // text.
        document->SetHDR(!document->bIsHDR());
        EXPECT_EQ(Distance(Render(mEngine, *document, Chart()), Chart()), 0) << i;
        document = Read(document->GetSaveText());
        // Only in the middle round, i = 1, is the setting back at mHDR. With mHDR true the rounds
        // give false, true, false.
        EXPECT_EQ(document->bIsHDR(), mHDR == (i == 1));
    }
}

TEST_P(ThePanel, ToneFollowsItsFormulas) {
    const Picture greys = Greys();
    // Both pictures are clipped to 0 to 1 before they are compared, so a formula need not say what
    // happens above white. One channel is enough as input because the pictures are grey.
    const auto expect = [&](const Settings& settings, const std::function<double(double)>& formula) {
        const Picture wanted = greys.Mapped([&](Color in) { return Clipped(Grey(formula(in[0]))); });
        EXPECT_LE(Distance(Render(mEngine, *Make(settings), greys).Mapped(Clipped), wanted), 0.002)
            << settings[0].first << " at " << settings[0].second;
    };
    // Wraps a change of light so that it takes and returns signals: to the power 2.4, the change,
    // and back.
    const auto inLinearLight = [](double (*change)(double)) {
        return [=](double x) { return std::pow(change(Linear(x)), 1 / 2.4); };
    };
    if (mHDR || mVersion == 3) {
        // One stop down halves the light.
        expect({{kExposure, "-1"}}, inLinearLight([](double l) { return l / 2; }));
        // With HDR one stop up doubles the light. Without it the curve l * (2 - l) bends towards
        // white: 0.25 becomes 0.4375 and 1 stays 1. The plus signs turn both lambdas into plain
        // function pointers, without which the conditional would have no common type.
        expect({{kExposure, "1"}},
               inLinearLight(mHDR ? +[](double l) { return 2 * l; } : +[](double l) { return l * (2 - l); }));
    }
    // What follows compares with the tone table, which covers signals from 0 to 1 and describes
    // the picture without HDR.
    if (mHDR) return;
    const std::pair<uint32_t, double> tones[] = {{kExposure, 2.5}, {kExposure, -2}, {kHighlights, 70}, {kShadows, -70},
                                                 {kWhites, 60},    {kWhites, -60},  {kBlacks, 60},     {kBlacks, -60}};
    for (const auto& [index, value] : tones) {
        // The value for the parameter under test and 0, the neutral value, for the other four.
        const auto of = [&](uint32_t parameter) { return parameter == index ? value : 0; };
        float curve[256];
        BuildToneCurve(of(kExposure), of(kHighlights), of(kShadows), of(kWhites), of(kBlacks), curve, mVersion);
        // Greys holds whole multiples of 1/255, so each input falls on an entry of the table:
        // level 128/255 reads curve[128], and no interpolation comes into it.
        expect({{index, std::to_string(value)}}, [&](double x) { return curve[std::lround(x * 255)]; });
    }
}

using Rendering = Files;

TEST_F(Rendering, FilesAndStrengthsFollowTheirFormulas) {
    // What kCDL should do: slope, offset and power for each channel, then a saturation of 0.8
    // around the luma of the result. That luma is weighted from the signal, unlike Luma, which
    // goes through linear light.
    const auto cdl = [](Color in) {
        const Color c = {std::pow(1.2 * in[0] + 0.02, 1.1), 0.9 * in[1], std::pow(0.8 * in[2] + 0.1, 0.7)};
        const double luma = 0.2126 * c[0] + 0.7152 * c[1] + 0.0722 * c[2];
        return Color{std::lerp(luma, c[0], 0.8), std::lerp(luma, c[1], 0.8), std::lerp(luma, c[2], 0.8)};
    };
    // Moves a colour towards 0.5 and keeps the given share of its distance: with 0.5 kept, 0.9
    // becomes 0.7.
    const auto towardsGrey = [](double kept) {
        return [=](Color c) {
            return Color{std::lerp(.5, c[0], kept), std::lerp(.5, c[1], kept), std::lerp(.5, c[2], kept)};
        };
    };
    const std::string correction = File("a.cdl", kCDL), look = File("b.look", kLook);
    // At full strength the look keeps half of the distance to grey. Up to 100 the intensity mixes:
    // 80 keeps 1 - 0.8 * 0.5 = 0.6. Beyond 100 the look is applied again to its own result: 200
    // keeps 0.5 * 0.5 = 0.25, and 150 lies halfway between 0.5 and 0.25, at 0.375. In one case the
    // intensity is set before the preset, which must not reset it.
    const std::pair<Settings, lut_testing::Formula> cases[] = {
        {{{kLUT, correction}}, cdl},
        {{{kPreset, correction}}, cdl},
        {{{kPreset, look}, {kIntensity, "200"}}, towardsGrey(0.25)},
        {{{kPreset, look}, {kIntensity, "0"}}, towardsGrey(1)},
        {{{kPreset, look}, {kIntensity, "80"}}, towardsGrey(0.6)},
        {{{kIntensity, "150"}, {kPreset, look}}, towardsGrey(0.375)},
        {{{kSaturation, "0"}}, [](Color c) { return Grey(std::pow(Luma(c), 1 / 2.4)); }},
    };
    const Picture colors = AnyColors();
    for (const auto& [settings, formula] : cases)
        EXPECT_LE(Distance(Render(*Document(settings), colors), colors.Mapped(formula)), 1e-4)
            << settings.back().second;

    const Picture grey = Picture::Of(64, 36, [](int, int) { return Grey(0.5); });
    // A vignette of -2 means two stops at the corner, so a quarter of the light is left there. The
    // comparison is in linear light for that reason.
    EXPECT_NEAR(Luma(Render(*Document({{kVignette, "-2"}, {kMidpoint, "0"}}), grey).At(0, 0)), Linear(0.5) / 4, 1e-3);
}

TEST_F(Rendering, AMissingLUTIsFlaggedUntilItIsMendedAndBakesNothing) {
    const auto document = Document({{kLUT, "\\missing.cube"}});
    AddKey(*document, 10);
    Engine engine;
    // The flag is raised by rendering, so a render has to come before it is looked at. Time 5 lies
    // before the added key at 10.
    Render(engine, *document, Greys(), 5);
    EXPECT_TRUE(KeyOf(*document).nBadTexture);
    // A missing table gives an empty text and not a cube without it, which would pass for the
    // finished grading.
    EXPECT_TRUE(document->sExportCube(3, 0).bIsEmpty());
    Set(*document, {{kLUT, Cube("a.cube")}});
    // The same engine renders again, so a failure it may remember from the first render must give
    // way too.
    Render(engine, *document, Greys(), 5);
    EXPECT_FALSE(KeyOf(*document).nBadTexture);
}

lut_testing::Formula Times(double gain) {
    return [gain](Color c) { return Color{gain * c[0], gain * c[1], gain * c[2]}; };
}

/// What becomes of a middle grey.
double GainOf(Engine& engine, const CGrading& document) {
    // A single pixel of 0.5 goes in, and its green is divided by 0.5: an output of 0.25 is a gain
    // of 0.5. This measures gradings that only scale.
    return Render(engine, document, Picture::Of(1, 1, [](int, int) { return Grey(0.5); })).At(0, 0)[1] / 0.5;
}

TEST_F(Rendering, WhoeverNamesAFileGetsItAsItIsNow) {
    using Maker = std::string (*)(double);
    // The makers write different formats with one and the same effect, a plain gain, so that
    // GainOf can tell which contents of a file are in use.
    const Maker cube = [](double gain) { return lut_testing::CubeFile(Times(gain), 5); };
    const Maker decision = [](double gain) {
        const std::string g = std::to_string(gain);
        return "<ColorCorrection><SOPNode><Slope>" + g + " " + g + " " + g + "</Slope></SOPNode></ColorCorrection>";
    };
    const Maker saved = [](double gain) {
        const auto document = Document({{kLUT, "noembed:none"}});
        AddCorrection(*document, 0, gain);
        return std::string(document->GetSaveText().pcGetText());
    };
    const struct {
        uint32_t parameter;
        const char* name;
        Maker make;
    } cases[] = {{kLUT, "a.cube", cube},
                 {kLUT, "a.cdl", decision},
                 {kPreset, "b.cube", cube},
                 {kPreset, "b.cc", decision},
                 {kPreset, "b.look", saved}};
    for (const auto& [parameter, name, make] : cases) {
        SCOPED_TRACE(name);
        // Shared by all documents of a case, which name the same path. If anything were remembered
        // by path alone, the old gain would come back.
        Engine engine;
        const std::string path = File(name, make(0.5)), file = ToSystemPath(path);
        const auto document = Document({{parameter, path}});
        EXPECT_NEAR(GainOf(engine, *document), 0.5, 0.002);
        const auto loaded = Read(document->GetSaveText());

        double gain = 0.5;
        // The gain goes from 0.5 to 0.625 and then to 0.75, first with the file replaced by a new
        // one and then without, since the two may differ in what tells that a file has changed.
        for (const bool asNewFile : {true, false}) {
            lut_testing::Replace(file, make(gain += 0.125), asNewFile);
            const auto other = Document({{parameter, path}});
            // One document that named the file before the change, one that was loaded from a save,
            // and one made just now.
            for (CGrading* each : {document.get(), loaded.get(), other.get()}) {
                // Naming the path again is the request for its present contents, even though the
                // parameter's text stays the same.
                Set(*each, {{parameter, path}});
                EXPECT_NEAR(GainOf(engine, *each), gain, 0.002);
                EXPECT_NEAR(GainOf(engine, *Read(each->GetSaveText())), gain, 0.002);
            }
        }
        lut_testing::Replace(file, "what is this?");
        // A file that is there but cannot be read as a table is refused.
        EXPECT_FALSE(loaded->bSetStringParameter(parameter, CGxString(path), true));
        std::filesystem::remove(file);
        // A file that is gone is no error when the document still has its contents: the path is
        // accepted and the last gain read, 0.75, stays.
        EXPECT_TRUE(loaded->bSetStringParameter(parameter, CGxString(path), true));
        EXPECT_NEAR(GainOf(engine, *loaded), gain, 0.002);
    }
}

TEST_F(Rendering, ASavedGradingIsALookWithItsOwnTables) {
    const std::string path = Cube("film.cube", Times(0.5));
    const auto warm = Document({{kLUT, path}, {kTemp, "40"}, {kExposure, "-1"}, {kVignette, "-1"}});
    const std::string look = File("warm.look", warm->GetSaveText().pcGetText());
    // The saved look was made with a gain of 0.5 in this file. Now the same path holds 0.75, so
    // the path alone no longer tells the two tables apart.
    lut_testing::Replace(ToSystemPath(path), lut_testing::CubeFile(Times(0.75), 5));

    const auto document = Document({{kLUT, path}, {kPreset, look}});
    // The input LUT must take the new 0.75 and the look its own 0.5, 0.375 together. If the look
    // read the file again the product would be 0.5625, and with the old table for both it would be
    // 0.25.
    const Picture expected = Render(*warm, AnyColors().Mapped(Times(0.75)));
    EXPECT_LE(Distance(Render(*document, AnyColors()), expected), 0.002);
    RemoveFiles();
    // Without any files left, both tables of the same name have to come out of the saved text.
    EXPECT_LE(Distance(Render(*Read(document->GetSaveText()), AnyColors()), expected), 0.002);
    // Well-formed texts that hold no grading; the last even has a root element and a version, but
    // nothing else.
    for (const char* other : {"<a><b>1</b></a>", "<look><b>1</b></look>", "<Tinctora><version>3</version></Tinctora>"})
        EXPECT_FALSE(document->bSetStringParameter(kPreset, CGxString(File("other.look", other)), true)) << other;
}

TEST_F(Rendering, ALookHoldsAMovingMaskAsItIsAtItsTime) {
    const auto document = Document({});
    AddCorrection(*document, 0, 0.5);
    Layer& layer = *KeyOf(*document).poGetWritableLayer(0);
    layer.SetShadingMask(MovingMask().poGet());
    layer.SetVectorMaskMode(1);
    // The layer was changed directly and not through a setter of the document, so the document has
    // to be told.
    document->NotifyChanged();
    for (const double time : {2, 6}) {
        // The look is rendered at time 0 and the document at the given time. They agree only if
        // the look has the mask frozen where it was at that time.
        const auto look = CGrading::poCreateFromLookText(document->sGetLookText(time), "a.look");
        EXPECT_LE(Distance(Render(*look, Chart()), Render(*document, Chart(), time)), 0.002) << time;
    }
}

/// Edits, undo and saves in any order, beside what a user would expect of them.
TEST_F(Rendering, UndoAndSavingLoseNothingInAnyOrder) {
    // What a user would expect at any moment. Both LUTs are plain gains, so their product
    // describes the whole picture.
    struct State {
        double inputGain = 1, presetGain = 1;
        bool isHDR = false;
    };
    // The default seed makes every run take the same steps, and a failure prints the kinds of step
    // that led to it.
    std::minstd_rand random;
    const auto anyOf = [&](int count) { return int(random() % count); };
    for (int walk = 0; walk < 8; ++walk) {
        Engine engine;
        auto document = Document({{kTint, "0"}});
        Store stores[2];
        State now;
        // Each snapshot is kept with the expectation that held when it was taken, so that undoing
        // can set both back together.
        std::vector<std::pair<State, Snapshot>> undo;
        std::string steps;
        for (int step = 0; step < 40; ++step) {
            const int kind = anyOf(8);
            steps += std::to_string(kind) + " ";
            if (kind < 3) {
                // Taken before the edit, as undoing must lead to the state in front of it.
                undo.emplace_back(now, SnapshotOf(document->GetAnimation()));
                const uint32_t parameter = anyOf(2) ? kLUT : kPreset;
                double& gain = parameter == kLUT ? now.inputGain : now.presetGain;
                // One of 0.5, 0.625, 0.75, 0.875 and 1. A gain of 1 is set by clearing the name,
                // so taking a LUT away is tried as well.
                gain = (4 + anyOf(5)) / 8.0;
                // There are only two file names for both parameters, so files are overwritten
                // while the document, its snapshots and earlier saves still count on the former
                // contents.
                Set(*document, {{parameter, gain == 1 ? "" : Cube("film" + std::to_string(anyOf(2)), Times(gain))}});
            } else if (kind == 3) {
                undo.emplace_back(now, SnapshotOf(document->GetAnimation()));
                document->SetHDR(now.isHDR = !now.isHDR);
            } else if (kind == 4 && !undo.empty()) {
                // Any snapshot may be chosen, and none is removed afterwards, so this jumps back
                // and forth in the history as undo and redo do.
                const auto& [state, snapshot] = undo[anyOf(int(undo.size()))];
                document->GetAnimation().poSetUndoData(snapshot.poGet());
                document->NotifyChanged();
                now = state;
            } else if (kind == 5) {
                // From here on the document has to live on the tables it holds.
                RemoveFiles();
            } else {
                // The two stores last for the whole walk, so they gather tables from many saves.
                // Kind 7 saves without a store, and so does kind 4 when there is nothing to undo,
                // since it falls through to this branch.
                Store* const store = kind == 6 ? &stores[anyOf(2)] : nullptr;
                const CGxString text = anyOf(2) ? document->GetSaveText(store) : document->GetDocumentText(store);
                auto loaded = Read(text, store);
                ASSERT_NEAR(GainOf(engine, *loaded), now.inputGain * now.presetGain, 0.004) << steps;
                if (anyOf(4) == 0) {
                    // Now and then the walk goes on with the loaded document, so that later edits
                    // and saves build on it. The snapshots belong to the former document and are
                    // dropped with it.
                    document = std::move(loaded);
                    undo.clear();
                }
            }
            // Checked after every step and not just at the end, so the printed steps stop at the
            // one that broke something.
            ASSERT_NEAR(GainOf(engine, *document), now.inputGain * now.presetGain, 0.004) << steps;
            ASSERT_EQ(document->bIsHDR(), now.isHDR) << steps;
        }
    }
}

TEST_F(Rendering, ADocumentThatWasSavedAndLoadedRendersTheSameWithoutItsFiles) {
    // The first line places the three grid points at 0, 100 and 1023, not evenly, so saving must
    // keep the spacing or resample the table closely enough.
    const std::string unevenGrid =
        "0 100 1023\n" + lut_testing::Lines(lut_testing::Mixed, 3, lut_testing::Order::BlueFastest, 1023);
    const Picture colors = AnyColors();
    for (const bool withStore : {false, true})
        for (const char* strength : {"80", "150"}) {
            // The uneven table is used in one of the four rounds, with a store and a strength of
            // 80; the test looks at the first character of the strength. The 150 is there for a
            // look that is applied beyond its full strength.
            const auto document = Document(
                kRedKey + Settings{{kLUT, withStore && *strength == '8' ? File("a.3dl", unevenGrid) : Cube("a.cube")},
                                   {kPreset, Cube("b.cube", lut_testing::Mixed)},
                                   {kIntensity, strength},
                                   {kExposure, "0.33333"},
                                   {kLumaCurve, "0@0;0.3@0.3333333;1@1"},
                                   {kHueSatEnabled, "1"},
                                   {kHueSatCurve, "0@0;0.3@0.3;-0.2@0.6;0@1"},
                                   {kSecondaryTemp, "40"},
                                   {kVignette, "-1"},
                                   {kRoundness, "40"},
                                   {kFeather, "20"}},
                2, /*hdr=*/true);
            AddKey(*document, 10);
            AddCorrection(*document, 1, 0.7);
            // Rendered while the files still exist; these are the pictures that the loaded
            // document must match.
            const Picture first = Render(*document, colors, 0), last = Render(*document, colors, 10);
            Store store;
            const CGxString text = document->GetSaveText(withStore ? &store : nullptr);
            // Removed before loading, so the tables can only come from the text or the store.
            RemoveFiles();

            // The store is passed in both rounds; where the text was saved without it, it is empty
            // and cannot help.
            const auto loaded = Read(text, &store);
            ASSERT_TRUE(loaded && loaded->bIsHDR() && loaded->nGetVersion() == 2);
            EXPECT_LE(Distance(Render(*loaded, colors, 0), first), 1e-4);
            EXPECT_LE(Distance(Render(*loaded, colors, 10), last), 1e-4);
            Picture mean = first;
            // Halfway between the keys at 0 and 10 the render should be the plain average of both
            // pictures, which shows that the loaded document still blends its keys.
            for (size_t i = 0; i < mean.rgba.size(); ++i) mean.rgba[i] = (first.rgba[i] + last.rgba[i]) / 2;
            EXPECT_LE(Distance(Render(*loaded, colors, 5), mean), 1e-4);
        }
}

TEST_F(Rendering, OneEmbeddedLUTServesTwoSpellingsOfItsPath) {
    const std::string path = Cube("a.cube");
    // Two spellings of one file, in two parameters. Compared as text they would count as two
    // tables.
    const auto document = Document({{kPreset, path}, {kLUT, ToSystemPath(path)}});
    const Picture before = Render(*document, Greys());
    const CGxString text = document->GetSaveText();
    RemoveFiles();
    // Counted after the save, which is what puts the table into the document.
    EXPECT_EQ(document->GetLUTs().nGetCount(), 1u);
    EXPECT_LE(Distance(Render(*Read(text), Greys()), before), 1e-4);
}

TEST_F(Rendering, NothingIsBuiltAgainUntilSomethingChangesAlsoBetweenKeys) {
    const auto document = Document({{kExposure, "1"}, {kVignette, "-1"}, {kPreset, Cube("a.cube")}});
    AddKey(*document, 10);
    AddCorrection(*document, 1, 0.5);
    Engine engine;
    // Time 0 is on a key. Time 5 lies between two, where the picture is blended and it would be
    // easy to build something anew for each render.
    for (const double time : {0, 5}) {
        const Picture first = Render(engine, *document, Chart(), time);
        // Taken after the first render, which may build whatever it needs; the second one must not
        // raise the counts.
        const Engine::SWorkCounts before = engine.GetWorkCounts();
        EXPECT_EQ(Render(engine, *document, Chart(), time).rgba, first.rgba);
        EXPECT_EQ(engine.GetWorkCounts().nLayersBuilt, before.nLayersBuilt);
        EXPECT_EQ(engine.GetWorkCounts().nMasksRasterized, before.nMasksRasterized);
        // Sets the midpoint to 0 and then to 5, a real change to the vignette.
        document->SetParameter(kMidpoint, time);
        // The edit must reach the engine that has kept its work. A copy of the document in a new
        // engine has nothing old to fall back on, and so gives the expected picture.
        EXPECT_EQ(Render(engine, *document, Chart(), time).rgba, Render(CGrading(*document), Chart(), time).rgba);
    }
}

// Trilinear interpolation is asked for by name, as the filter has other methods that give
// different values between the nodes. The path goes into the filter chain as it is, so it must not
// hold characters that have a meaning there.
Picture ThroughFfmpeg(const std::string& cube, const Picture& picture) {
    const std::string chain = "lut3d=interp=trilinear:file=" + ToSystemPath(cube);
    return {picture.width, picture.height,
            test_support::FfmpegFilter(chain, picture.rgba, picture.width, picture.height).Result()};
}

TEST_F(Rendering, FfmpegAgreesAboutCubesInBothDirections) {
    const Picture colors = AnyColors();
    const std::string given = Cube("a.cube", lut_testing::Bent, 17);
    EXPECT_LE(Distance(Render(*Document({{kLUT, given}}), colors), ThroughFfmpeg(given, colors)), 0.002);

    Store store;
    // Saved through a store, loaded again, and then left without files, so the export below works
    // from stored tables.
    const auto document = Read(Document({{kPreset, given}, {kTemp, "-60"}})->GetSaveText(&store), &store);
    RemoveFiles();
    // Exactly the 729 nodes of a cube with 9 points a side: red is x % 9, green x / 9 and blue y,
    // all in eighths. At x = 20, y = 3 that is (2/8, 2/8, 3/8). No interpolation takes part, so
    // the bound can be as tight as 1e-4.
    const Picture lattice = Picture::Of(81, 9, [](int x, int y) { return Color{x % 9 / 8.0, x / 9 / 8.0, y / 8.0}; });
    const Picture rendered = Render(*document, lattice);
    EXPECT_LE(Distance(ThroughFfmpeg(File("b.cube", document->sExportCube(9, 0).pcGetText()), lattice), rendered),
              1e-4);

    lut_testing::CGx3DLUT ofLook;
    // The text of a look must also load as an ordinary table, for programs that read nothing else
    // from it.
    ASSERT_TRUE(lut_testing::Load(ofLook, document->sGetLookText(0).pcGetText()));
    // The eight corners, with the bits of x as red, green and blue: x = 5 is (1, 0, 1). Corners
    // are nodes in a table of any size, so this does not depend on how fine the look's table is.
    const Picture corners = Picture::Of(8, 1, [](int x, int) {
        return Color{x % 2 * 1.0, x / 2 % 2 * 1.0, x / 4 * 1.0};
    });
    EXPECT_LE(Distance(corners.Mapped(lut_testing::Through(ofLook)), Render(*document, corners)), 1e-4);

    // The neutral cube of 2 points: the second entry starts with 1, so red runs fastest, and lines
    // end in a carriage return and a line feed.
    EXPECT_TRUE(
        CGrading().sExportCube(2, 0).bStartsWith("LUT_3D_SIZE 2\r\n0.000000 0.000000 0.000000\r\n1.000000 0.0"));
    const auto brighter = Document({{kExposure, "1"}});
    // These colours fall between the 65 nodes, so the bent exposure curve is approximated by
    // straight pieces, and the bound is one 8-bit step.
    EXPECT_LE(Distance(ThroughFfmpeg(File("c.cube", brighter->sExportCube(65, 0).pcGetText()), colors),
                       Render(*brighter, colors)),
              1 / 255.0);
}

TEST_F(Rendering, EightBitGreysStayWhenOnlyColorsChange) {
    const auto document = Document({{kSaturation, "120"}});
    // The bits of the type above the lowest eight are used as its number of channels, here three
    // and four.
    for (const uint32_t type : {GxFormat::kRGB, GxFormat::kRGBA})
        for (const uint32_t width : {253, 254, 255, 256}) {
            const auto frame = CGxComplexFrameBuffer::poCreate(256, 1, {type, GxFormat::k8Bit, GxFormat::kOrderRGB});
            // Crops from the left, so a width of 253 starts at pixel 3. The row then begins at
            // different offsets in memory and its length is not always a multiple of four, which
            // tries the ends of loops that take several pixels at once.
            ASSERT_TRUE(frame->bCrop({256 - static_cast<int>(width), 0, 256, 1}));
            uint8_t* const samples = frame->ppGetWritableRows()[0];
            // All channels of pixel n hold n, alpha included, so the row is a ramp of greys from 0
            // to width - 1.
            for (uint32_t i = 0; i < width * (type >> 8); ++i) samples[i] = uint8_t(i / (type >> 8));
            const std::vector<uint8_t> before(samples, samples + width * (type >> 8));
            Engine engine;
            ASSERT_TRUE(document->bRenderCPU(engine, *frame, 0));
            // Byte for byte: a change of saturation that took greys through a conversion and back
            // could shift some of them by one.
            EXPECT_TRUE(std::ranges::equal(before, std::span(frame->ppGetRows()[0], before.size())))
                << width << " pixels of " << (type >> 8) << " channels";
        }
}

TEST_F(Rendering, AutoToneSpreadsThePictureThatLeavesTheInputLUT) {
    std::minstd_rand random;
    // A ramp across the width plus random steps of up to 0.099, so the levels spread over about 0
    // to 1.
    const Picture even = Picture::Of(300, 100, [&](int x, int) { return Grey(x / 330.0 + random() % 100 / 1000.0); });
    const auto dim = [](Color c) { return Color{0.6 * c[0], 0.6 * c[1], 0.6 * c[2]}; };
    // Returns the size that the frame has afterwards, since AutoTone changes the frame it is
    // given.
    const auto tone = [](CGrading& document, const Picture& picture) {
        CGxFastFrameBuffer frame;
        EXPECT_TRUE(frame.bCopyFromFrameBuffer(*picture.ToFrame(GxFormat::k8Bit)));
        document.AutoTone(frame);
        return std::pair(frame.GetFormat().nWidth, frame.GetFormat().nHeight);
    };
    for (const uint32_t version : {1, 3}) {
        const auto document = Document({{kContrast, "40"}}, version);
        // Each side comes out as the next multiple of 8: 300 becomes 304 and 100 becomes 104.
        EXPECT_EQ(tone(*document, even.Mapped(dim)), std::pair(304u, 104u));
        // The contrast of 40 set above is replaced by a measured setting and not added to it.
        EXPECT_EQ(document->dGetParameter(kContrast), 0);
        EXPECT_GT(Render(*document, even.Mapped(dim)).At(200, 50)[1], even.Mapped(dim).At(200, 50)[1] + 0.1);

        // This document dims by its LUT what the other received already dimmed. The results agree
        // only if the tone is measured behind the LUT; measured on the raw picture, it would find
        // nothing to spread.
        const auto withLUT = Read(Document({{kLUT, Cube("a.cube", dim)}}, version)->GetSaveText());
        RemoveFiles();
        tone(*withLUT, even);
        EXPECT_LE(Distance(Render(*withLUT, even), Render(*document, even.Mapped(dim))), 0.05);
    }
    CGrading untouched;
    // A small picture is enlarged to 256 on its long side, and a large one reduced to 512; both
    // keep their proportions.
    EXPECT_EQ(tone(untouched, Picture::Of(100, 50, [](int, int) { return Grey(0.2); })), std::pair(256u, 128u));
    EXPECT_EQ(tone(untouched, Picture::Of(1000, 750, [](int, int) { return Grey(0.2); })), std::pair(512u, 384u));
    // Setting the tone must not leave layers behind in a document that had none.
    EXPECT_EQ(KeyOf(untouched).nGetLayerCount(), 0u);
}

TEST(DocumentThreads, EnginesRenderOneDocumentAtDifferentTimes) {
    const auto document = Document({{kExposure, "1"}, {kVignette, "-1"}}, 2);
    AddKey(*document, 10);
    AddCorrection(*document, 1, 0.5);
    const Picture chart = Chart();
    // The expected pictures come from a copy, so the shared document itself has not been rendered
    // when the threads start, and whatever it prepares on first use is prepared by them at the
    // same time.
    const CGrading twin(*document);
    // Declared after the document and the chart and therefore destroyed before them; a jthread
    // joins on destruction, so both outlive the threads.
    std::vector<std::jthread> threads;
    // Time 0 appears twice, so two engines also ask for the very same picture. The expected one is
    // rendered in this thread, while the capture is made.
    for (const double time : {0, 0, 3, 7})
        threads.emplace_back([&, time, expected = Render(twin, chart, time)] {
            // An engine belongs to one thread; only the document is shared.
            Engine engine;
            for (int i = 0; i < 5; ++i) EXPECT_EQ(Render(engine, *document, chart, time).rgba, expected.rgba);
            EXPECT_FALSE(document->bIsNeutral(time));
        });
}

TEST(DocumentThreads, RenderWhileTheProcessEnds) {
    // Needs a process of its own, because what it tests happens while the process exits and is
    // reported by its exit status.
    test_support::InProcessOfItsOwn([] {
        // Static, so that the exit handler can use it without a capture; std::atexit takes a plain
        // function pointer.
        static constexpr auto render = [] {
            for (const char* exposure : {"1", "2"}) {
                const Picture chart = Chart();
                const auto document = Document({{kExposure, exposure}});
                // The two exposures make two different documents, so at exit too something new has
                // to be built, not just found again.
                EXPECT_NE(Render(*document, chart).rgba, chart.rgba);
                Engine engine;
                EXPECT_TRUE(document->bRenderCPU(engine, *chart.ToFrame(GxFormat::k8Bit), 0));
            }
        };
        std::atexit([] { // behind the end of all that the first render makes
            render();
            if (testing::Test::HasFailure()) std::_Exit(1); // the exit status was settled before
        });
        // Must come after the registration. Exit handlers and the destructors of static objects
        // run in reverse order, so the statics that this render creates are gone when the handler
        // renders again. The other way round the handler would run while they are still alive and
        // test nothing.
        render();
    });
}

} // namespace
} // namespace DocumentRenderingTest
