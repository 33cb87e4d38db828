/*
 * Draws small synthetic pictures, sends them through gradings and compares the pixels, or the
 * engine's counts of its own work, with values worked out by hand. A Scene ties together an
 * engine, a provider that finds gradings by names such as "*look", a grading, a source frame and
 * an output. A test adds layers to the grading, renders a chain of operators and checks the output
 * against a Painter, a function from a pixel's place to its colour. The cache tests change one
 * thing at a time and look at what was built again, so the order of their steps matters. The last
 * groups turn a grading into a table with Bake and run GxHSLCurves without an engine.
 */
#include "Quorbit/ColorSpaces.h"
#include "Scene.h"
#include "cpu_compositing/GxBakeGradingLUT.h"
#include "cpu_compositing/GxHSLCurves.h"
#include "cpu_transform/GxColorSpaceConversion.h"
#include "masks/GxShadingMask.h"
#include "services/GxGuidText.h"
#include "shaders/GxTemplateCache.h"
#include "support/DebugEntry.h"
#include "support/TemporaryFolder.h"

#include <cmath>
#include <fstream>
#include <thread>

namespace compositing_test {
namespace GradingsTest {
namespace {

constexpr char kNewColorManagement[] = "QB::ColorSpaceUtils::IsNewColorManagementEnabled";

// Setting a value on a layer does not go through here, so a test that edits a grading after a
// render must call this itself when the engine is to hear of the edit.
void Announce(const Grading& grading) { GxGetGradingDistributor().BroadcastChanged(grading.poGet()); }

// The local reference ends with this function, so the mask that is returned lives on through the
// layer's hold on it. Use the result no longer than the layer. In these tests mode 1 grades inside
// the mask and mode 2 outside it.
CGxShadingMask& AddVignette(CGxShaderParamStorage& layer, uint32_t mode) {
    const auto mask = CGxRef<CGxShadingMask>::Adopt(new CGxShadingMask(CGxShadingMask::kVignette));
    layer.SetShadingMask(mask.poGet());
    layer.SetVectorMaskMode(mode);
    return *mask;
}

// The painter keeps a reference and not a copy, so the picture must outlive it. To keep pixels
// that a later render may overwrite, pass the painter to Paint, which makes a new picture of them.
Painter Of(const CGxComplexFrameBuffer& picture) {
    return [&picture](int x, int y) { return At(picture, x, y); };
}

TEST(Gradings, GroupsAndOpacityMixWhatTheirLayersMake) {
    // "[" and "]" are a group's ends, a digit is a gain. "h" hides the layer before it, "o" halves its opacity, and "t"
    // takes 0.0005 off.
    const struct {
        // A faded group mixes its result with the picture that entered it. In "[2[3]o]o" the inner
        // group gives 2 * (1 + 3) / 2 = 4 and the outer one (1 + 4) / 2 = 2.5. Opacity and
        // visibility of a group are those of its end layer, which is why "o" and "h" follow the
        // "]". An end without a beginning and a beginning without an end have no effect on the
        // gains around them.
        const char* layers;
        float factor;
        // Passes that the gains cost. Hidden layers and groups cost none, and neither does the
        // fading: "[23]o" still takes two. The flips in the second chain are not counted either.
        uint32_t passes;
    } kCases[] = {
        {"", 1, 0},      {"23", 6, 2},          {"2h3", 3, 1},         {"3o", 2, 1},
        {"[23]h", 1, 0}, {"[3]t", 3, 1},        {"[23]o", 3.5f, 2},    {"2[3]o", 4, 2},
        {"[]o2", 2, 1},  {"[2[3]o]o", 2.5f, 2}, {"[2[3]h]o", 1.5f, 1}, {"[[3]]o", 2, 1},
        {"2]o3", 6, 2},  {"[2", 2, 1},
    };
    for (const auto& row : kCases) {
        Scene scene;
        CGxShaderParamStorage* last = nullptr;
        // "h", "o" and "t" act on the layer added last, so a case must not begin with one of them,
        // when there is none yet.
        for (const char c : std::string_view(row.layers)) {
            if (c == '[' || c == ']') last = &AddLayer(*scene.grading, c == '[' ? kGxGroupBegin : kGxGroupEnd);
            if (bGxIsDigit(c)) last = &AddGain(*scene.grading, c - '0');
            if (c == 'h') last->SetVisible(false);
            // 0.9995 is near enough to 1 to count as full opacity: "[3]t" must give exactly the
            // gain of 3 in one pass.
            if (c == 'o' || c == 't') last->SetOpacity(c == 'o' ? 0.5f : 0.9995f);
        }
        // From a borrowed frame, and in place on the engine's own.
        for (const char* operators : {"frame|*look", "frame|*flip|*flip|*look"}) {
            // The second chain flips twice, which restores the picture, so both chains have the
            // same expected result.
            ASSERT_TRUE(scene.Render(operators)) << row.layers;
            EXPECT_TRUE(Shows(*scene.output, RampTimes(row.factor))) << row.layers;
            EXPECT_EQ(scene.engine.nGetKernelPassCount(), row.passes) << row.layers;
        }
        // Zero tolerance: the borrowed frame belongs to the caller and must not change by a single
        // bit.
        EXPECT_TRUE(Shows(*scene.frame, Ramp, 0));
    }
}

TEST(Gradings, AFadedGroupMixesLightWithLightAndSignalsWithSignals) {
    // A digit is a gain, "L" goes to linear light, and "l" and "H" come back.
    const auto toLight = [](float gain) { return std::pow(gain, 2.4f); };
    const auto toSignal = [](float gain) { return std::pow(gain, 1 / 2.4f); };
    // "L[l2L]H" mixes signals: its only gain works on the signal, so half opacity gives (1 + 2) /
    // 2 = 1.5. As soon as a gain works in light, inside the group or before it, light is mixed:
    // "L[l2L3]H" gives (1 + 3 * 5.28) / 2 = 8.42 in light, which is 2.43 in signal. The pass
    // counts show which conversions may cancel: at full opacity the "L" and "l" on either side of
    // the bracket drop out, leaving four of six passes, but a real mix needs them.
    const struct {
        const char* layers;
        float opacity, factor;
        uint32_t passes;
    } kCases[] = {
        {"L[l2L]H", 0.5f, 1.5f, 1},
        {"L[l2L3]H", 0.5f, toSignal((1 + 3 * toLight(2)) / 2), 6},
        {"L[l2L3]H", 0, 1, 2},
        {"L[l2L3]H", 1, toSignal(3) * 2, 4},
        {"L3[l2L]H", 0.5f, toSignal((3 + 3 * toLight(2)) / 2), 6},
        {"L3[l2L]H", 0, toSignal(3), 3},
        {"L3[l2L]H", 1, toSignal(3) * 2, 4},
        {"L3l2L[H]", 0.5f, toSignal(3) * 2, 4},
    };
    for (const auto& row : kCases) {
        Scene scene;
        for (const char c : std::string_view(row.layers)) {
            if (c == '[') AddLayer(*scene.grading, kGxGroupBegin);
            if (c == ']') AddLayer(*scene.grading, kGxGroupEnd).SetOpacity(row.opacity);
            // The exponents are reciprocal, so "l" undoes "L" exactly. "H" also returns to the
            // signal but is another kind of layer, and it takes the same 2.4 as "L".
            if (c == 'L' || c == 'l') AddLayer(*scene.grading, "Linearize", {{"Gamma", c == 'L' ? 2.4 : 1 / 2.4}});
            if (c == 'H') AddLayer(*scene.grading, "HighlightRecovery", {{"Gamma", 2.4}});
            if (bGxIsDigit(c)) AddGain(*scene.grading, c - '0');
        }
        ASSERT_TRUE(scene.Render()) << row.layers;
        EXPECT_TRUE(Shows(*scene.output, RampTimes(row.factor), 1e-4f)) << row.layers << " at " << row.opacity;
        EXPECT_EQ(scene.engine.nGetKernelPassCount(), row.passes) << row.layers << " at " << row.opacity;
    }
}

TEST(Gradings, ATemplateChoosesItsPassesAndTheLeastScaleAtWhichItRuns) {
    // The template goes into the cache under "Choosy" and is looked up below as "choosy", so the
    // case of the name must not matter. Its gain defaults to 2, so the factor in the picture tells
    // how often the gain was applied.
    poGxGetCachedTemplate("Choosy", 3, R"(<shader name="Choosy" MinPixelSize=0.5
        passes="many ? Gain, Gain;; Gain ;Gain,Gain,Gain : Gain">
        <extern name="many" default=0> <extern name="gain" default="2,2,2,1">)");
    // With "many" at 0 the part after the colon runs, a single gain of 2. A scale of 0.5 equals
    // MinPixelSize and still runs. At 0.25 the layer is passed over and the picture comes through
    // unchanged, hence the factor of 1.
    for (const auto& [many, scale, factor] : {std::tuple(0, 1., 2.f), {1, 0.5, 32.f}, {1, 0.25, 1.f}}) {
        Scene scene;
        AddLayer(*scene.grading, "choosy", {{"many", many}});
        scene.scale = scale;
        ASSERT_TRUE(scene.Render());
        EXPECT_TRUE(Shows(*scene.output, RampTimes(factor)));
    }
}

TEST(Gradings, TheCalibrationLayerAppliesTableCurveLevelsMatrixAndTable) {
    Scene scene;
    // A cube behind a shaper that is too long to be taken for a cube. Its entries are places in the cube's texture.
    const auto first = MakeLUT(3, true, SwapRedAndBlue);
    // The entries of a cube of three have their centres at 0.5 / 3, 1.5 / 3 and 2.5 / 3 of the
    // texture. An input of 1 is sent to 1.5 / 3, the middle entry, which stands for 0.5. The
    // shaper thus halves the colour before the cube swaps red and blue.
    const auto halfOfCube = [](Color c) { return Color{(0.5f + c[0]) / 3, (0.5f + c[1]) / 3, (0.5f + c[2]) / 3, 1}; };
    first->SetShaper(MakeLUT(1024, false, halfOfCube).get());
    const auto base = MakeLUT(256, false, [](Color c) { return Color{1 - c[0], c[1], c[2], 1}; });
    scene.provider.SetLUT("first", first.get());
    scene.provider.SetLUT("base", base.get());
    // Each value touches a different channel or step, so that a step left out or done in another
    // order shows in the result. The -1 picks the last input curve.
    const Values values = {
        {"InputCurve", -1}, {"Exposure.x", 2}, {"BlackLevel.x", 0.1}, {"matrixG.x", 0.5}, {"matrixB.w", 0.25}};
    CGxShaderParamStorage& layer = AddLayer(*scene.grading, "gantrix.colorspace", values);
    layer.SetString("MatrixLUT", "first", "");
    layer.SetString("BaseLUT", "base", "");

    ASSERT_TRUE(scene.Render());
    // Follows the layer's order: shaper and cube, curve, black level and exposure on red, matrix,
    // base table. The matrix adds half of the new red to green and 0.25 to blue, and the base
    // table then inverts red alone. Green must take red from before that inversion.
    const auto expected = [](int x, int y) {
        Color c = SwapRedAndBlue(Times(Ramp(x, y), 0.5f));
        for (int i = 0; i < 3; ++i) c[i] = std::pow(c[i], 2.2f); // the last curve
        const float red = 2 * (c[0] + 0.1f);
        return Color{1 - red, c[1] + red / 2, c[2] + 0.25f, 1};
    };
    EXPECT_TRUE(Shows(*scene.output, expected, 3e-3f));
}

TEST(Gradings, ALUTLayerFindsItsTableByExactPathOrPaintsAPattern) {
    const test_support::TemporaryFolder folder;
    // The three names differ only in case, and each table scales by its own amount. A lookup that
    // ignored case would use one table twice and miss the product of 0.5 * 0.8 * 0.25 = 0.1.
    // "A.CUBE" is never written to disk and can be found only through the provider.
    std::ofstream(folder / "a.cube") << "LUT_1D_SIZE 2\n0 0 0\n0.5 0.5 0.5\n";
    std::ofstream(folder / "A.cube") << "LUT_1D_SIZE 2\n0 0 0\n0.8 0.8 0.8\n";
    Scene scene;
    auto given = MakeLUT(256, false, [](Color c) { return Times(c, 0.25f); });
    given->SetFilePath(FromSystemPath(folder / "A.CUBE"));
    scene.provider.AddLUT(*given);
    for (const char* name : {"a.cube", "A.cube", "A.CUBE"})
        AddLayer(*scene.grading, "LUT").SetString("LUT", FromSystemPath(folder / name), "");
    // This name stands for no table: the layer leaves the picture as it is and does not count as a
    // bad texture.
    AddLayer(*scene.grading, "LUT").SetString("LUT", "*", "");

    // The test's own hold on the given table is dropped after the first round, and the second must
    // still render the same.
    for (int render = 0; render < 2; ++render, given.reset()) {
        ASSERT_TRUE(scene.Render());
        EXPECT_TRUE(Shows(*scene.output, RampTimes(0.5f * 0.8f * 0.25f), 1e-3f));
    }
    EXPECT_EQ(scene.grading->nBadTexture, 0u);

    Scene missing;
    AddLayer(*missing.grading, "LUT").SetString("LUT", "missing.cube", "");
    ASSERT_TRUE(missing.Render());
    // A missing table must be plain to see in the picture, not pass for an untouched one, and it
    // is counted as well.
    EXPECT_FALSE(Shows(*missing.output, Ramp, 0.1f));
    EXPECT_EQ(missing.grading->nBadTexture, 1u);
}

TEST(Gradings, ALUTOfAnotherColourSpaceIsAppliedInThatSpace) {
    const test_support::DebugEntry on(kNewColorManagement, "true");
    const VmSDKGuid pq = QB::kRec2100PQSDKColorSpaceID, hlg = QB::kRec2100HLGSDKColorSpaceID;
    const auto dimmed = [](Color c) { return Color{c[0] * 0.8f, c[1] * 0.9f, c[2], 1}; };
    Scene scene;
    scene.SetFrame(Paint(RampTimes(0.6f)));
    scene.frame->SetColorSpaceID(pq);
    const auto lut = MakeLUT(1024, false, dimmed);
    scene.provider.SetLUT("dim", lut.get());
    AddGain(*scene.grading, 1); // so that the LUT meets a picture of the engine's
    CGxShaderParamStorage& layer = AddLayer(*scene.grading, "LUT");
    layer.SetString("LUT", "dim", "");
    // The layer stores the colour space as text. It has no effect in the first render below, where
    // the engine is not yet aware of colour spaces and the table is applied to the PQ signal as it
    // stands.
    layer.SetString("LookColorSpace", GxGuidToString(std::bit_cast<SGxGUID>(hlg)), "");

    ASSERT_TRUE(scene.Render());
    EXPECT_TRUE(Shows(
        *scene.output, [&](int x, int y) { return dimmed(At(*scene.frame, x, y)); }, 1e-3f));

    constexpr SGxFrameBufferFormat kBlueFirst(GxFormat::kRGBA, GxFormat::kFloat, GxFormat::kOrderBGR);
    // The expected picture is made by hand along the same path: convert the frame from PQ to HLG,
    // apply the table to each pixel, convert back. The conversion works in place, so it gets a
    // picture of its own.
    const Picture there = Paint(RampTimes(0.6f), kWidth, kHeight, kBlueFirst);
    ASSERT_GE(GxConvertFrameColorSpace(*there, pq, hlg, {}), 0);
    const auto throughLUT = [&](int x, int y) {
        Color color = At(*there, x, y);
        lut->Apply(color.data());
        return color;
    };
    const Picture back = Paint(throughLUT, kWidth, kHeight, kBlueFirst);
    ASSERT_GE(GxConvertFrameColorSpace(*back, hlg, pq, {}), 0);
    // The same scene is rendered again, so the switch alone must make the engine give up the
    // result of the first render.
    scene.engine.SetColorSpaceAware(true);
    ASSERT_TRUE(scene.Render());
    EXPECT_TRUE(Shows(*scene.output, Of(*back), 2e-3f));
    EXPECT_TRUE(Shows(*scene.frame, RampTimes(0.6f), 0));
}

TEST(Gradings, AStopOfExposureDoublesTheLightInEveryWorkingSpace) {
    const test_support::DebugEntry on(kNewColorManagement, "true");
    // From signal to scene light, by ITU-R BT.1886, BT.2100 and S-2016-001.
    const auto fromPQ = [](double signal) {
        const double root = std::pow(signal, 1 / 78.84375);
        const double nits = 10000 * std::pow((root - 0.8359375) / (18.8515625 - 18.6875 * root), 1 / 0.1593017578125);
        return std::pow((std::pow(nits / 100, 1 / 2.4) + 0.099) / 1.099, 1 / 0.45);
    };
    // The two branches meet at a signal of 0.5, where both give 1 / 12. The ramp crosses that
    // point, so both are put to use.
    const auto fromHLG = [](double s) {
        return s <= 0.5 ? s * s / 3 : (std::exp((s - 0.55991073) / 0.17883277) + 0.28466892) / 12;
    };
    const std::pair<VmSDKGuid, std::function<double(double)>> kSpaces[] = {
        {QB::kRec709SDKColorSpaceID, [](double signal) { return std::pow(signal, 2.4); }},
        {QB::kRec2100PQSDKColorSpaceID, fromPQ},
        {QB::kRec2100HLGSDKColorSpaceID, fromHLG},
        {QB::kACEScctSDKColorSpaceID, [](double signal) { return std::exp2(signal * 17.52 - 9.72); }},
    };
    Scene scene;
    scene.engine.SetColorSpaceAware(true);
    scene.SetFrame(Paint([](int x, int) { return Color{0.2f + 0.02f * x, 0.2f + 0.02f * x, 0.2f + 0.02f * x, 1}; }));
    AddLayer(*scene.grading, "Linearize", {{"Gamma", 2.4}});
    AddLayer(*scene.grading, "BasicCorrection3", {{"Exposure", 1}, {"HDR", 1}});
    AddLayer(*scene.grading, "HighlightRecovery", {{"Gamma", 2.4}});
    for (const auto& [space, toLight] : kSpaces) {
        // The output's colour space decides how the engine reads the numbers. The frame's pixels
        // stay the same in each round and are taken as signals of whichever space is being tested.
        scene.output->SetColorSpaceID(space);
        ASSERT_TRUE(scene.Render());
        for (int x = 0; x < kWidth; ++x)
            for (int c = 0; c < 3; ++c)
                EXPECT_NEAR(toLight(At(*scene.output, x, 0)[c]) / toLight(At(*scene.frame, x, 0)[c]), 2, 0.01)
                    << "space " << int{space.bytes[2]} << ", column " << x;
    }
}

// The secondary

constexpr Color kRed = {0.7f, 0.2f, 0.2f, 1}, kCyan = {0.2f, 0.6f, 0.6f, 1};
Painter Patches(Color left, Color right) {
    return [=](int x, int) { return x < kWidth / 2 ? left : right; };
}

// Keys on hue alone, with saturation and lightness switched off. No centre is given, so the
// layer's own default must be the one that picks cyan. The key's values are appended behind the
// caller's in a copy, which leaves the caller's list as it was.
CGxShaderParamStorage& AddCyanKey(CGxGradingParamStorage& grading, Values values) {
    values.insert(values.end(), {{"enableHLS.x", 1}, {"enableHLS.y", 0}, {"enableHLS.z", 0}, {"rangeHLS.x", 0.2}});
    return AddLayer(grading, "SecondaryLayer", values);
}

TEST(Secondary, GradesAndShowsOnlyThePatchThatItsKeyPicks) {
    // Green and blue are equal in this cyan, so their weights 0.7152 and 0.0722 are added up to
    // 0.7874. The luma is 0.2126 * 0.2 + 0.7874 * 0.6 = 0.515.
    const float luma = 0.2126f * kCyan[0] + 0.7874f * kCyan[1];
    const Color gray = {luma, luma, luma, 1}, black = {0, 0, 0, 1};
    const Color halfGray = {(luma + kCyan[0]) / 2, (luma + kCyan[1]) / 2, (luma + kCyan[2]) / 2, 1};
    // With ShowKey at 1 the unpicked part turns to a flat gray and the picked part stays. At 2 the
    // unpicked part is black and the picked part graded. At 3 the key itself is shown, white where
    // it picks, whatever the grade. Half opacity mixes the graded patch with its own source.
    const struct {
        Values values;
        Color outside, inside;
        float opacity = 1;
    } kCases[] = {
        {{}, kRed, kCyan},
        {{{"Saturation", 0}}, kRed, gray},
        {{{"Saturation", 0}}, kRed, halfGray, 0.5f},
        {{{"ShowKey", 1}}, {0.456f, 0.456f, 0.456f, 1}, kCyan},
        {{{"ShowKey", 2}, {"Saturation", 0}}, black, gray},
        {{{"ShowKey", 3}, {"Saturation", 0}}, black, {1, 1, 1, 1}},
        {{{"ShowKey", 3}, {"invert.x", 1}}, {1, 1, 1, 1}, black},
    };
    for (const auto& row : kCases) {
        Scene scene;
        scene.SetFrame(Paint(Patches(kRed, kCyan)));
        AddCyanKey(*scene.grading, row.values).SetOpacity(row.opacity);
        // The patches do not vary from top to bottom, so one vertical flip leaves the expected
        // picture as it is, while the grading receives a picture of the engine's instead of the
        // borrowed frame.
        for (const char* operators : {"frame|*look", "frame|*flipv|*look"}) {
            SCOPED_TRACE(testing::Message() << operators << ", case " << &row - kCases);
            ASSERT_TRUE(scene.Render(operators));
            EXPECT_TRUE(Shows(*scene.output, Patches(row.outside, row.inside), 2e-3f));
        }
        EXPECT_TRUE(Shows(*scene.frame, Patches(kRed, kCyan), 0));
    }
}

TEST(Secondary, SharpensWhatItGradedAndBlursAndMasksItsKey) {
    const auto render = [](const Values& values, uint32_t maskMode = 0) {
        Scene scene;
        scene.SetFrame(Paint(Patches(kRed, kCyan)));
        CGxShaderParamStorage& layer = AddCyanKey(*scene.grading, values);
        if (maskMode) AddVignette(layer, maskMode);
        EXPECT_TRUE(scene.Render());
        // The output is moved out, since the scene ends with the lambda.
        return std::move(scene.output);
    };
    const Picture graded = render({{"Saturation", 0}}), sharpened = render({{"Saturation", 0}, {"Sharpness", 100}});
    // Column 10 is the first one inside the key. It is gray at 0.515 next to a red of 0.7, so
    // sharpening pushes its red down, away from its neighbour. Column 15 has equal neighbours and
    // must not move, and column 9 is outside the key and must stay exactly as it was.
    EXPECT_LT(At(*sharpened, 10, 6)[0], At(*graded, 10, 6)[0] - 0.02f);
    EXPECT_NEAR(At(*sharpened, 15, 6)[0], At(*graded, 15, 6)[0], 1e-5f);
    EXPECT_EQ(At(*sharpened, 9, 6), kRed);

    const Picture blurred = render({{"ShowKey", 3}, {"Blur", 1.5}});
    // The centre of column 9 lies half a pixel outside the edge of the key, and the blur has a
    // deviation of 1.5 pixels.
    EXPECT_NEAR(At(*blurred, 9, 6)[0], 0.37, 0.03); // the normal distribution at -0.5 / 1.5

    const Picture inside = render({{"ShowKey", 3}}, 1), outside = render({{"ShowKey", 3}}, 2);
    EXPECT_NEAR(At(*inside, 11, 6)[0], 1, 2e-3);
    EXPECT_LT(At(*inside, kWidth - 1, 0)[0], 0.5);
    // The two mask modes must add up to the whole key. On the left the key itself is 0, so both
    // are 0 there and the complement does not apply.
    const auto complement = [&](int x, int y) {
        const float key = x < kWidth / 2 ? 0 : 1 - At(*inside, x, y)[0];
        return Color{key, key, key, 1};
    };
    EXPECT_TRUE(Shows(*outside, complement, 2e-3f));
}

// What the engine keeps

TEST(EngineCaches, AGradingIsBuiltAgainOnlyWhenSomethingThatWentIntoItChanged) {
    const test_support::DebugEntry on(kNewColorManagement, "true");
    Scene scene;
    AddGain(*scene.grading, 2);
    zelmediatypes::color::ColorManagementSettings settings;
    const Grading other = NewGrading();
    AddGain(*other, 5);
    // Changes the layer without announcing it. The step that uses it announces the grading
    // afterwards.
    const auto edit = [&] { scene.grading->poGetWritableLayer(0)->SetDouble("gain.x", 3, ""); };
    // Each step starts from what the earlier ones left behind and names the one thing that it
    // changes, so steps cannot be moved or left out freely. The settings handed over first equal
    // the engine's defaults and must build nothing. A layer can also vanish unannounced: nothing
    // is built then, but its gain must be gone from the picture.
    const struct {
        const char* what;
        std::function<void()> change;
        uint32_t layersBuilt;
        float redGain;
    } kSteps[] = {
        {"the first render", [] {}, 1, 2},
        {"nothing", [] {}, 0, 2},
        {"another grading", [&] { Announce(other), NewGrading(); }, 0, 2},
        {"an announced edit", [&] { edit(), Announce(scene.grading); }, 1, 3},
        {"the scale", [&] { scene.scale = 0.5; }, 1, 3},
        {"the version", [&] { scene.grading->nAlgorithmVersion = 2; }, 1, 3},
        {"awareness", [&] { scene.engine.SetColorSpaceAware(true); }, 1, 3},
        {"the colour space", [&] { scene.output->SetColorSpaceID(QB::kACEScctSDKColorSpaceID); }, 1, 3},
        {"the same settings", [&] { scene.engine.SetColorManagementSettings(settings); }, 0, 3},
        {"other settings",
         [&] { settings.SetGraphicsWhiteLuminance(100), scene.engine.SetColorManagementSettings(settings); }, 1, 3},
        {"a shader that it does not use", [&] { scene.engine.InvalidateShader("LUT"); }, 0, 3},
        {"its shader", [&] { scene.engine.InvalidateShader("Gain"); }, 1, 3},
        {"a layer that is gone", [&] { scene.grading->RemoveLayer(0); }, 0, 1},
        {"another grading of that name",
         [&] {
             // The name is freed and then given to another grading whose layer has a gain of 5. A
             // cache that went by the name alone would still show the old one.
             scene.provider.bSetGradingStorage("*look", nullptr);
             scene.provider.bSetGradingStorage("*look", other.poGet());
         },
         1, 5},
    };
    for (const auto& step : kSteps) {
        step.change();
        // The counts run on over the engine's whole life, so the difference is what tells about
        // this render.
        const uint32_t before = scene.engine.GetWorkCounts().nLayersBuilt;
        ASSERT_TRUE(scene.Render()) << step.what;
        EXPECT_EQ(scene.engine.GetWorkCounts().nLayersBuilt - before, step.layersBuilt) << step.what;
        EXPECT_FLOAT_EQ(At(*scene.output, 0, 0)[0], Ramp(0, 0)[0] * step.redGain) << step.what;
    }
}

TEST(EngineCaches, RendersTakeTurnsWithTwoFramesOfMemoryButNeverWithOneThatTheCallerKept) {
    Scene scene;
    AddGain(*scene.grading, 2);
    const void* const first = scene.output->pvGetData();
    // The first render puts its result into other memory and the second one returns to the first
    // block. A single render would not show that the two blocks alternate.
    ASSERT_TRUE(scene.Render() && scene.Render());
    EXPECT_EQ(scene.output->pvGetData(), first);

    // This copy shares the pixels with the output. While it lives the engine must find other
    // memory: if it wrote into this block, the copy would show a gain of 4 after the renders below
    // instead of 2.
    const CGxComplexFrameBuffer kept(*scene.output);
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(scene.Render("frame|*look|*look"));
    EXPECT_TRUE(Shows(kept, RampTimes(2)));
    EXPECT_TRUE(Shows(*scene.output, RampTimes(4)));
}

TEST(EngineCaches, AGradingThatIsGoneIsUnknown) {
    Scene scene;
    AddGain(*scene.grading, 2);
    ASSERT_TRUE(scene.Render());
    scene.provider.bSetGradingStorage("*look", nullptr);
    // Both the provider and the scene must let go, so that nothing in the test keeps the grading
    // alive.
    scene.grading = nullptr;
    EXPECT_FALSE(scene.Render());
    EXPECT_EQ(scene.engine.eGetLastError(), IGxCompositingEngine::kUnknownOperator);
}

TEST(EngineCaches, AMaskIsRasterizedAgainOnlyWhenItWouldComeOutDifferently) {
    Scene scene;
    // A gain of 0 outside the vignette blackens the corners and leaves the middle alone. The
    // linked layer adds a second use of a mask but with a gain of 1, so it cannot change the
    // picture; the first render must still rasterize just once.
    CGxShadingMask& mask = AddVignette(AddGain(*scene.grading, 0), 2);
    AddGain(*scene.grading, 1).SetLinked(true);
    scene.grading->poGetLayer(1)->SetVectorMaskMode(1);
    const auto setInputSize = [&] {
        scene.output->oProperties.AddValue(std::make_unique<CGxValue>("inData.width", kWidth / 2));
        scene.output->oProperties.AddValue(std::make_unique<CGxValue>("inData.height", kHeight / 2));
    };
    // Two ways of noticing a change are tested. A notified mask is rasterized again even though
    // nothing in it differs, while the midpoint is set directly, without notice, and must be found
    // by its value. A render that does not use the mask makes the engine forget it.
    const struct {
        const char* what;
        std::function<void()> change;
        uint32_t rasterized;
        bool looksTheSame;
    } kSteps[] = {
        {"the first render", [] {}, 1, false},
        {"nothing", [] {}, 0, true},
        {"an edit of the grading", [&] { Announce(scene.grading); }, 0, true},
        {"an announced edit of the mask", [&] { mask.NotifyChanged(); }, 1, true},
        {"a render without it", [&] { scene.Render("frame"); }, 1, true},
        {"the midpoint", [&] { mask.GetVignette().fMidpoint = 20; }, 1, false},
        {"the input size", setInputSize, 1, false},
        // Every pixel needs a weight, also outside the render area.
        {"a larger frame", [&] { scene.SetFrame(Paint(Ramp, 2 * kWidth, 2 * kHeight)); }, 1, false},
    };
    for (const auto& step : kSteps) {
        // The pixels are copied before the change, since the change may itself render. The count
        // is read after it for the same reason: the render inside a step is not to be counted.
        const Picture before = Paint(Of(*scene.output));
        step.change();
        const uint32_t count = scene.engine.GetWorkCounts().nMasksRasterized;
        ASSERT_TRUE(scene.Render()) << step.what;
        EXPECT_EQ(scene.engine.GetWorkCounts().nMasksRasterized - count, step.rasterized) << step.what;
        EXPECT_EQ(bool(Shows(*scene.output, Of(*before))), step.looksTheSame) << step.what;

        // Whatever the cause of a new mask, it must keep its shape: the middle is untouched and
        // the corner loses more than half of its blue. This catches a stale or misplaced mask that
        // the counts would let through.
        const auto middle = [](const Picture& p) { return At(*p, p->nGetWidth() / 2, p->nGetHeight() / 2)[0]; };
        EXPECT_NEAR(middle(scene.output), middle(scene.frame), 0.02) << step.what;
        EXPECT_LT(At(*scene.output, 0, 0)[2], Ramp(0, 0)[2] / 2) << step.what;
    }
}

TEST(EngineCaches, ContoursKeepTheirPlaceAtAnotherRenderSize) {
    Scene scene;
    const auto square = CGxRef<CGxShadingMask>::Adopt(new CGxShadingMask(CGxShadingMask::kSquare));
    CGxShaderParamStorage& layer = AddGain(*scene.grading, 0);
    layer.SetShadingMask(square.poGet());
    layer.SetVectorMaskMode(1);
    // The frame is both source and target here, so the result is copied out before the next call
    // replaces the frame.
    const auto render = [&](int width, int height) {
        scene.size = {width, height};
        scene.SetFrame(Paint(Flat({1, 1, 1, 1}), width, height));
        EXPECT_TRUE(scene.RenderInto("frame|*look", scene.frame.get()));
        return Paint(Of(*scene.frame), width, height);
    };
    const Picture full = render(80, 48), half = render(40, 24);
    EXPECT_EQ(At(*full, 40, 24)[0], 0);
    EXPECT_EQ(At(*full, 0, 0)[0], 1);
    // A pixel of the half-size picture must equal the one at twice its coordinates in the full
    // one, which holds if the contour scales with the render size.
    EXPECT_TRUE(Shows(
        *half, [&](int x, int y) { return At(*full, 2 * x, 2 * y); }, 1e-3f));

    // Only the grading is announced, and its mask is empty now.
    square->Reset();
    // The size is the same as in the last render, so it cannot be the reason for a new mask.
    // Without an inside the gain of 0 touches nothing, and the frame stays white.
    Announce(scene.grading);
    EXPECT_TRUE(Shows(*render(40, 24), Flat({1, 1, 1, 1})));
}

TEST(Gradings, AnEmptyOrAbsentMaskHasNoInside) {
    // With no inside, mode 1 grades nothing, which gives a gain of 1, and mode 2 grades the whole
    // picture with the gain of 2. A missing mask and an empty one must agree.
    for (const bool hasMask : {false, true})
        for (const auto& [maskMode, gain] : {std::pair(1u, 1.f), {2u, 2.f}}) {
            Scene scene;
            scene.SetFrame(Paint(Flat({0.25f, 0.25f, 0.25f, 1})));
            CGxShaderParamStorage& layer = AddGain(*scene.grading, 2);
            layer.SetVectorMaskMode(maskMode);
            if (hasMask) layer.poGetShadingMask();
            ASSERT_TRUE(scene.Render());
            EXPECT_TRUE(Shows(*scene.output, Flat({gain / 4, gain / 4, gain / 4, 1}))) << hasMask << ", " << maskMode;
        }
}

TEST(Probes, ReadThePictureBehindTheirLayer) {
    // A probe reads after the layer with its index: with three gains of 2, layer 1 gives 2 * 2 =
    // 4. An index past the end, such as 9, reads after the last layer, which gives 8. With no
    // layers it reads the source.
    for (const auto& [layerCount, probeLayer, factor] : {std::tuple(0, 0, 1.f), {3, 1, 4.f}, {3, 9, 8.f}}) {
        Scene scene;
        for (int i = 0; i < layerCount; ++i) AddGain(*scene.grading, 2);
        scene.engine.SetProbeLayer(probeLayer);
        scene.engine.AddColorProbe(0.25, 0.5, "inside");
        // A place beyond the picture yields no result at all, while exactly 1 still belongs to the
        // last pixel. That is why two results are expected from three probes.
        scene.engine.AddColorProbe(1.01, 0.5, "outside");
        scene.engine.AddColorProbe(1, 1, "corner");
        Color color;
        CGxString id;
        ASSERT_TRUE(scene.Render());
        // Without a grading to probe, a render gives no results, but it does not use up the probes
        // either: they are answered after the next render, in the order in which they were added.
        EXPECT_FALSE(scene.engine.bPopColorProbeResult(color.data(), id));

        scene.engine.SetProbeGrading(scene.grading.poGet());
        ASSERT_TRUE(scene.Render());
        for (const auto& [name, x, y] : {std::tuple("inside", 5, 6), {"corner", kWidth - 1, kHeight - 1}}) {
            ASSERT_TRUE(scene.engine.bPopColorProbeResult(color.data(), id));
            EXPECT_EQ(id, name);
            EXPECT_EQ(color, Times(Ramp(x, y), factor));
        }
        EXPECT_FALSE(scene.engine.bPopColorProbeResult(color.data(), id));
    }
}

TEST(EngineThreads, EnginesShareAGradingAndItsMaskWhileOthersComeAndGo) {
    Scene first, second;
    AddVignette(AddGain(*first.grading, 2), 1);
    second.provider.bSetGradingStorage("*shared", first.grading.poGet());
    ASSERT_TRUE(first.Render());
    // A copy with pixels of its own, as the loop below renders into the output again and again.
    const Picture expected = Paint(Of(*first.output));

    // The thread works on second and first by reference, so it must be joined before they end. It
    // alternates between using the shared grading and not using it, announces it while the other
    // engine may be rendering, and makes and destroys a whole engine in each round.
    std::thread other([&] {
        for (int i = 0; i < 100; ++i) {
            Scene passing;
            AddGain(*passing.grading, 3);
            EXPECT_TRUE(passing.Render());
            EXPECT_TRUE(second.Render(i % 2 ? "frame" : "frame|*shared"));
            Announce(first.grading);
        }
    });
    for (int i = 0; i < 200; ++i) {
        EXPECT_TRUE(first.Render());
        EXPECT_TRUE(Shows(*first.output, Of(*expected), 0));
        // A render without the grading, so that the next round has to take up the grading and its
        // mask afresh instead of repeating the last render.
        first.Render("frame");
    }
    other.join();
}

// Baking

std::vector<float> Bake(const CGxGradingParamStorage& grading, bool is3D, uint32_t size, uint32_t axisOrder = 0,
                        const char* lutName = "", const CGxList<CGx3DLUT>* luts = nullptr) {
    // Each call has a new engine, so nothing kept from an earlier bake can help. A bake that fails
    // returns null, which becomes an empty vector here. A cube has size * size * size entries of
    // three floats, and a one-dimensional table has size entries of three.
    CGxCPUCompositingEngine engine;
    const std::unique_ptr<float[]> baked(
        pfGxBakeGradingLUT(&engine, grading, is3D, size, nullptr, axisOrder, lutName, luts));
    return baked ? std::vector(&baked[0], &baked[0] + 3 * size * (is3D ? size * size : 1)) : std::vector<float>();
}

TEST(Bake, TheLatticeRunsInTheAskedOrder) {
    const Grading grading = NewGrading();
    // The gains differ, so each number tells its channel: 2 is red, 3 green and 4 blue.
    AddLayer(*grading, "Gain", {{"gain.x", 2}, {"gain.y", 3}, {"gain.z", 4}});
    using Floats = std::vector<float>;
    // Order 0 runs red fastest, then green, then blue. Order 1 starts with blue, then green, and
    // order 2 has red, then blue, then green. An order that is not known, such as 7, is treated
    // like 0. Five entries suffice, as the fifth is the first step along the slowest axis.
    const std::pair<uint32_t, Floats> kFirstFive[] = {
        {0, {0, 0, 0, 2, 0, 0, 0, 3, 0, 2, 3, 0, 0, 0, 4}},
        {1, {0, 0, 0, 0, 0, 4, 0, 3, 0, 0, 3, 4, 2, 0, 0}},
        {2, {0, 0, 0, 2, 0, 0, 0, 0, 4, 2, 0, 4, 0, 3, 0}},
        {7, {0, 0, 0, 2, 0, 0, 0, 3, 0, 2, 3, 0, 0, 0, 4}},
    };
    for (const auto& [order, expected] : kFirstFive) {
        Floats baked = Bake(*grading, true, 2, order);
        baked.resize(expected.size());
        EXPECT_EQ(baked, expected) << order;
    }
    // The three entries stand for inputs of 0, 0.5 and 1. Results above 1 are kept and not cut
    // off.
    EXPECT_EQ(Bake(*grading, false, 3), (Floats{0, 0, 0, 1, 1.5f, 2, 2, 3, 4}));
    EXPECT_EQ(Bake(*grading, false, 65536).back(), 4);
    // A cube needs at least two entries on a side, and 257 is already too many, though a
    // one-dimensional table may have 65536.
    for (const uint32_t size : {0, 1, 257}) EXPECT_TRUE(Bake(*grading, true, size).empty());
}

TEST(Bake, LeavesOutWhatDependsOnPlaceOrNeighbours) {
    const Grading plain = NewGrading(), spatial = NewGrading();
    AddCyanKey(*plain, {{"Saturation", 0}});
    // The key's grade is the same as in the plain grading, so what is left after the sharpening,
    // blur and denoising are dropped must match it. The masked gains are left out whole: applied
    // without their masks they would double the table.
    AddCyanKey(*spatial, {{"Saturation", 0}, {"Sharpness", 100}, {"Blur", 3}, {"Denoise", 100}});
    AddVignette(AddGain(*spatial, 2), 1);
    AddGain(*spatial, 2).SetMaskMode(1);
    AddLayer(*spatial, "Sharpness", {{"Sharpness", 100}});
    AddLayer(*spatial, "fxEmboss");
    AddLayer(*spatial, "fxDithering");
    const std::vector<float> expected = Bake(*plain, true, 9);
    // Guards against a hollow success: the key must change the table at all before the comparison
    // below means anything.
    EXPECT_NE(expected, Bake(*NewGrading(), true, 9));
    EXPECT_EQ(Bake(*spatial, true, 9), expected);
    // The bake leaves layers out of its own work, not out of the caller's grading.
    EXPECT_EQ(spatial->nGetLayerCount(), 6u);
}

TEST(Bake, KeepsGradesOfWhichOnlyTheKeyReadsNeighbours) {
    const std::pair<const char*, Values> kCases[] = {
        {"Secondary",
         {{"gain.x", 0.5},
          {"EnableHLS1.x", 1},
          {"MiddleHLS1.x", 0},
          {"RangeHLS1.x", 60},
          {"RangeHLS1.y", 1},
          {"RangeHLS1.z", 1}}},
        {"Gain(Range)", {{"gain.x", 0.5}, {"RangeHLS.x", 0.2}, {"RangeHLS.y", 1}, {"RangeHLS.z", 1}}},
    };
    constexpr Color kRed = {0.5, 0, 0, 1};
    // Entry 1 of three on the red axis is an input of 1 / 2 = 0.5, just the colour of the frame.
    // The table and the render are therefore compared without interpolation between entries.
    constexpr uint32_t kSize = 3, kPlace = 1;
    for (const auto& [name, values] : kCases) {
        Scene scene;
        // The frame has one colour, so a key that looks at neighbours finds the same as at the
        // pixel itself, and the render is a fair measure for the table.
        scene.SetFrame(Paint([&](int, int) { return kRed; }));
        AddLayer(*scene.grading, name, values);
        ASSERT_TRUE(scene.Render());
        const Color graded = At(*scene.output, 2, 2);
        // The layer must visibly grade this colour, or an untouched table would pass too.
        EXPECT_GT(std::abs(graded[0] - kRed[0]), 0.1) << name;
        const std::vector<float> baked = Bake(*scene.grading, true, kSize);
        for (int channel = 0; channel < 3; ++channel)
            EXPECT_NEAR(baked[3 * kPlace + channel], graded[channel], 0.001) << name << " " << channel;
    }
}

TEST(Bake, UsesTheGivenLUTsAndFailsWithoutThem) {
    const Grading grading = NewGrading();
    AddLayer(*grading, "LUT").SetString("LUT", "\\gone\\swap.cube", "");
    const auto swap = MakeLUT(2, true, SwapRedAndBlue), half = MakeLUT(64, false, [](Color c) { return Times(c, .5); });
    swap->SetFilePath("\\gone\\swap.cube");
    half->SetName("Half");
    CGxList<CGx3DLUT> luts;
    luts.AddTail(swap.get());
    // The path leads nowhere, so the table can come only from the list. The bake fails as a whole
    // if the layer's table or the one asked for by name is missing, instead of returning a table
    // that lacks a step.
    EXPECT_TRUE(Bake(*grading, true, 2).empty());
    EXPECT_TRUE(Bake(*grading, true, 2, 0, "half", &luts).empty());

    luts.AddTail(half.get());
    // The name "half" finds the table called "Half". Entry 1 is pure red, floats 3 to 5: the
    // layer's cube turns it to blue, and the named table then halves it to 0.5.
    const std::vector<float> baked = Bake(*grading, true, 2, 0, "half", &luts);
    ASSERT_FALSE(baked.empty());
    EXPECT_NEAR(baked[3], 0, 0.01);
    EXPECT_NEAR(baked[5], 0.5, 0.01);
}

// The HSL curves on their own

TEST(HSLCurves, RenderLikeTheLayerBetweenItsTwoGammaSteps) {
    const test_support::DebugEntry on(kNewColorManagement, "true");
    for (const bool aware : {false, true}) {
        Scene scene;
        scene.frame->SetColorSpaceID(QB::kRec2100HLGSDKColorSpaceID);
        scene.engine.SetColorSpaceAware(aware);
        AddLayer(*scene.grading, "Linearize", {{"Gamma", 2.4}});
        CGxShaderParamStorage& layer = AddLayer(*scene.grading, "ColorCurves");
        AddLayer(*scene.grading, "HighlightRecovery", {{"Gamma", 2.4}});
        GxHSLCurves curves;
        // Both sides get the same curves, of values at places from 0 to 1. They begin and end at
        // 0.1, so the hue curves have no jump where the circle closes.
        for (CGxShaderParamStorage* values : {&layer, &curves.GetStorage()})
            for (const CGxString name : {"HueSat", "HueHue", "HueLum", "LumSat", "SatSat"}) {
                values->SetString(name + "Enabled", "1", "");
                values->SetString(name + "Curve", "0.1@0;0.3@0.3;0.05@0.7;0.1@1", "");
            }

        zelmediatypes::color::ColorManagementSettings settings;
        // The curves have no engine to ask, so awareness and colour space must be told to them to
        // match the scene.
        settings.SetColorAwareEffectsEnabled(aware);
        curves.SetColorSpace(settings, QB::ColorSpaces::OR2100HLG);
        const Picture picture = Paint(Ramp);
        // Until the lookup tables are made, rendering reports failure and must leave the picture
        // alone. Setting the curves does not make the tables by itself.
        EXPECT_LT(curves.nRenderCPU(*picture), 0);
        EXPECT_TRUE(Shows(*picture, Ramp, 0));
        curves.UpdateLookupTables();
        ASSERT_EQ(curves.nRenderCPU(*picture), 0);
        // Makes sure that the curves do something, as two untouched pictures would also agree
        // below.
        EXPECT_FALSE(Shows(*picture, Ramp, 0.05f));
        ASSERT_TRUE(scene.RenderInto("frame|*look", scene.frame.get()));
        EXPECT_TRUE(Shows(*picture, Of(*scene.frame), 1e-4f)) << aware;
    }
}

TEST(HSLCurves, ACurveCountsWhenItIsSwitchedOnAndNotFlat) {
    // Each curve has its own bit. What counts as flat depends on the curve: HueSat lying at 1 is
    // not counted, whereas LumSat and SatSat at 1 are, and SatSat drops out at 0. The switch must
    // be the text "1", so "true" leaves a curve off, and a curve without keys is not counted.
    const struct {
        const char *curve, *enabled, *keys;
        uint32_t active;
    } kCases[] = {
        {"HueSat", "1", "x:0@0;1@1", 1}, {"HueHue", "1", "x:0@0;1@1", 2},    {"HueLum", "1", "x:0@0;1@1", 4},
        {"LumSat", "1", "x:1@0;1@1", 8}, {"SatSat", "1", "x:1@0;1@1", 16},   {"HueSat", "1", "x:1@0;1@1", 0},
        {"SatSat", "1", "x:0@0;0@1", 0}, {"HueSat", "true", "x:0@0;1@1", 0}, {"HueSat", "1", "", 0},
    };
    for (const auto& row : kCases) {
        GxHSLCurves curves;
        curves.GetStorage().SetString(CGxString(row.curve) + "Enabled", row.enabled, "");
        curves.GetStorage().SetString(CGxString(row.curve) + "Curve", row.keys, "");
        EXPECT_EQ(GxHSLCurves::nGetActiveCurves(curves.GetStorage(), nullptr), row.active) << &row - kCases;
        // Giving the parameters adds the bits 32 and 64, whichever curves are active.
        EXPECT_EQ(GxHSLCurves::nGetActiveCurves(curves.GetStorage(), &curves.GetParameters()), row.active + 96);
    }
}

TEST(HSLCurves, TheOverlayHasTheHueOfItsColour) {
    GxHSLCurves curves;
    // Pure green has a hue of 1 / 3. Black has none and gives -1. With an amount of 0 the hue is 0
    // even though the colour is green.
    for (const auto& [green, amount, hue] : {std::tuple(1.f, 0.5, 1. / 3), {0.f, 1., -1.}, {1.f, 0., 0.}}) {
        curves.SetOverlay(0, green, 0, amount);
        EXPECT_NEAR(curves.GetParameters().fGetVariable("overlayData.x", 9), hue, 1e-6);
        // The five curves add up to 31 at most, and the further 96 bring that to 127, so 128 or
        // more means that the overlay's bit is set. It depends on the amount and not on the
        // colour: black has it too.
        EXPECT_EQ(GxHSLCurves::nGetActiveCurves(curves.GetStorage(), &curves.GetParameters()) >= 128, amount != 0);
    }
}

} // namespace
} // namespace GradingsTest
} // namespace compositing_test
