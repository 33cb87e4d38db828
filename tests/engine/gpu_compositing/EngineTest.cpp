// The GPU engine's operator lists, and what it keeps, asks of the host and asks of a device.

#include "../masks/Masks.h"
#include "Quorbit/ColorSpaces.h"
#include "Quorbit/Quorbit.h"
#include "TwoEngines.h"
#include "grading/GxEngineSetup.h"
#include "host/HostSuites.h"
#include "host/Sequences.h"
#include "services/GxGuidText.h"
#include "shaders/GxTemplateCache.h"
#include "support/OwnProcess.h"
#include "support/RecordingDevice.h"
#include "support/TemporaryFolder.h"
#include "zelcore/Trace.h"

#include <fstream>
#include <thread>

namespace compositing_test {
namespace EngineTest {
namespace {

using test_support::RecordingDevice;
using GpuEngine = Accelerated;
using GpuEngineThreads = Accelerated;

// Collects trace output for as long as it lives. The sink holds a pointer to this object, so it
// must not be copied or moved, and the destructor clears the sink instead of restoring an earlier
// one, so two of them must not overlap.
struct Traces {
    Traces() {
        zelcore::debug::SetTraceSink([this](const char*, int, std::string_view line) { text += line; });
    }
    ~Traces() { zelcore::debug::SetTraceSink({}); }
    bool Have(std::string_view part) const { return text.find(part) != text.npos; }

    std::string text;
};

// Broadcasts that a grading has changed. The tests call it after editing a layer in place, so that
// engines rebuild what they derived from it.
void Announce(const Grading& grading) { GxGetGradingDistributor().BroadcastChanged(grading.poGet()); }

/// "*look" doubles and "*triple" triples; "dim" is the ramp at a fifth, and the LUT "half" halves.
struct Lists : TwoEngines {
    // Registers everything with the provider by name, since the operator lists refer to gradings,
    // frames and LUTs by text alone. The members below are initialized before this body runs.
    Lists() {
        AddGain(*grading, 2);
        AddGain(*triple, 3);
        provider.bSetGradingStorage("*triple", triple.poGet());
        provider.bSetGradingStorage("*empty", empty.poGet());
        provider.bSetVideoFrame("dim", &dim);
        provider.SetLUT("half", half.get());
    }

    Grading triple = NewGrading(), empty = NewGrading();
    PX::VideoFrameRef dim = test_support::MakeDeviceFrame(device, kWidth, kHeight, Samples(*Paint(RampTimes(0.2f))));
    std::unique_ptr<CGx3DLUT> half = MakeLUT(3, true, [](Color c) { return Times(c, 0.5f); });
};

TEST_F(GpuEngine, EachItemOfAListDoesItsPart) {
    // Marks cases that must return the very frame that went in, not a copy with equal pixels. No
    // real case has a factor of 0.
    constexpr float kSameFrame = 0;
    // The factor is the expected brightness relative to the ramp, worked out on a stack. In
    // "frame|*push|*look|*pop|*triple|*fade 0.5", *look doubles one copy, *pop brings the saved
    // frame back on top, *triple makes that 3, and the fade gives 0.5 * 2 + 0.5 * 3 = 2.5. The
    // number after *fade is the weight of the top operand: 0.25 of dim over the frame gives 0.75 +
    // 0.25 * 0.2 = 0.8.
    const std::pair<const char*, float> kCases[] = {
        {"", kSameFrame},
        {"|||", kSameFrame},
        {"?", kSameFrame},
        {"?|*look|dim", kSameFrame},
        {"frame", kSameFrame},
        {"frame|*empty", kSameFrame},
        {"frame|*push|*pop|*fade 0.5", kSameFrame},
        {"frame|*push|*empty|*pop|*fade 0.5", kSameFrame},
        {"dim|frame", 0.2f},
        {"|frame||*LOOK!|*mask7|*MASK|", 2},
        {"frame|*look|*triple", 6},
        {"frame|*push|*look", 2},
        {"frame|dim|*fade 0.25", 0.8f},
        {"frame|dim|*FADE!  0.25 0.75", 0.8f},
        {"frame|dim|*fade much", 1},
        {"frame|dim|*fade", 1},
        {"frame|*look|*pushanything|*triple|*popeye|*fade 0.75", 3},
        {"frame|*push|*look|*pop|*look|*fade 9", 2},
        {"frame|*push|*look|*pop|*triple|*fade 0.5", 2.5f},
        {"dim|?|*fade 0.5", 0.2f},
        {"?|dim|*fade 0.5", 0.2f},
        {"?|?|*fade 0.5|dim|*fade 0.5", 0.2f},
        {"frame|half|*lut", 0.5f},
        {"dim|*look|half|*LUT|*triple", 0.6f},
        {"frame|*empty|half|*lut", 0.5f},
        {"frame|*push|half|*lut|*pop|*fade 0.5", 0.75f},
    };
    Lists scene;
    for (const auto& [list, factor] : kCases) {
        ASSERT_TRUE(scene.RenderOnDevice(list)) << list;
        EXPECT_TRUE(factor == kSameFrame ? scene.result == scene.input : scene.Gave(RampTimes(factor))) << list;
        // Whatever the list did, the input must still show its own pixels, as a render may not
        // draw into it.
        EXPECT_TRUE(Shows(*scene.frame, PainterOf(scene.input), 0)) << list;
    }

    // With acceleration reported as unavailable, a render still succeeds but hands the input back
    // unchanged.
    const test_support::DebugEntry off("QB::IsGPUAccelerationAvailable", "false");
    EXPECT_TRUE(scene.RenderOnDevice("frame|*look|half|*lut|dim|*fade 1") && scene.result == scene.input);
}

TEST_F(GpuEngine, AFailureIsReportedAndLeavesTheFrame) {
    Lists scene;
    const Grading calibration = NewGrading(), unknown = NewGrading(), marker = NewGrading();
    AddLayer(*calibration, "GANTRIX.ColorSpace", {{"Exposure.x", 2}});
    AddLayer(*unknown, "NoSuchTemplate", {{"x", 2}});
    AddLayer(*marker, "__Marker", {{"x", 2}});
    scene.provider.bSetGradingStorage("*calibration", calibration.poGet());
    scene.provider.bSetGradingStorage("*unknown", unknown.poGet());
    scene.provider.bSetGradingStorage("*marker", marker.poGet());
    PX::VideoFrameRef onHost;
    ASSERT_GE(PX::CreateVideoFrame(onHost, QB::SDKToBEPixelFormat(MakePixelFormatName("BGra")), kWidth, kHeight, {}),
              0);
    scene.provider.bSetVideoFrame("host", &onHost);

    // Each list is paired with the start of the message it must trace. An empty reason accepts any
    // message, but the assertion text in front of it is still required.
    const std::pair<const char*, const char*> kCases[] = {
        {"*push", "nothing to push"},
        {"frame|*pop", "nothing to pop"},
        {"*look", "too few operands"},
        {"frame|*fade 1", "too few operands"},
        {"half|*lut", "too few operands"},
        {"half|frame|*lut", "the top operand is no LUT"},
        {"frame|?|*lut", "the top operand is no LUT"},
        {"half|half|*lut", "an operator failed"},
        {"half|frame|*fade 1", "an operator failed"},
        {"frame|*over", "unknown operator *over"},
        {"frame|dim| *fade", "no frame, LUT or file"},
        {"half", "the result is no frame"},
        {"half|*look", "a grading failed"},
        {"frame|*look|*calibration", "the layer GANTRIX.ColorSpace"},
        {"frame|*marker", "the layer __Marker"},
        {"frame|*unknown", "there is no template NoSuchTemplate"},
        {"host|*look", ""},
    };
    // Taken before the failing renders and compared after them: a frame or buffer left on the
    // engine's stack would still hold the device and raise the count.
    const long holders = scene.device.use_count();
    for (const auto& [list, reason] : kCases) {
        const Traces traces;
        EXPECT_FALSE(scene.RenderOnDevice(list)) << list;
        EXPECT_TRUE(scene.result == scene.input) << list;
        EXPECT_TRUE(traces.Have(std::string("::bRender: assertion \"false\" failed: Error: ") + reason)) << traces.text;
    }
    EXPECT_EQ(scene.device.use_count(), holders);

    const Traces traces;
    // A host frame passed as the render target itself is turned down without a trace, unlike the
    // failures above.
    EXPECT_FALSE(scene.gpu.bRender("frame", &scene.provider, &onHost, scene.sequence, 1, 3));
    EXPECT_EQ(traces.text, "");
    // The same engine must still render normally after all those failures.
    EXPECT_TRUE(scene.RenderOnDevice() && scene.Gave(RampTimes(2)));
}

TEST_F(GpuEngine, ALUTFileIsLoadedOnceAndABadOneIsTriedAgain) {
    const test_support::TemporaryFolder folder;
    // Starts with a separator, so it can be appended to a list more than once to apply the file
    // repeatedly.
    const CGxString apply = "|" + FromSystemPath(folder / "a.cube") + "|*lut";
    TwoEngines scene;
    const Traces traces;
    std::ofstream(folder / "a.cube") << "no table";
    EXPECT_FALSE(scene.RenderOnDevice("frame" + apply));
    EXPECT_TRUE(traces.Have("cannot load the LUT"));

    // The table maps 1 to 0.5, so applying it twice leaves a quarter of the ramp. The failed load
    // just before must not have been remembered, or this file would never be read.
    std::ofstream(folder / "a.cube") << "LUT_1D_SIZE 2\n0 0 0\n0.5 0.5 0.5\n";
    // The file is deleted after the first round, so the second can succeed only with the table
    // already loaded.
    for (int render = 0; render < 2; ++render, std::filesystem::remove(folder / "a.cube"))
        EXPECT_TRUE(scene.RenderOnDevice("frame" + apply + apply) && scene.Gave(RampTimes(0.25f), 1e-3f));
}

TEST_F(GpuEngine, ACubeIsTetrahedralWhenTheSettingsAskForIt) {
    // Between the corners of a cube that is 1 only at white: the product of the channels, or the least of them.
    const auto cube = MakeLUT(2, true, [](Color c) { return Color{c[0] * c[1] * c[2], 0, 0, 1}; });
    zelmediatypes::color::ColorManagementSettings settings;
    for (const auto method : {settings.kTrilinear, settings.kTetrahedral}) {
        settings.SetLUTInterpolationMethod(method);
        // The settings are handed over on construction, so each method needs a scene of its own.
        TwoEngines scene(test_support::GetOpenCLDevice(), settings);
        scene.provider.SetLUT("cube", cube.get());
        AddLayer(*scene.grading, "LUT").SetString("LUT", "cube", "");
        const auto expected = [&](int x, int y) {
            // For a colour of 0.2, 0.5, 0.8 the trilinear result is the product 0.08, and the
            // tetrahedral one is the least channel, 0.2.
            const Color c = Ramp(x, y);
            return Color{method == settings.kTrilinear ? c[0] * c[1] * c[2] : std::min({c[0], c[1], c[2]}), 0, 0, 1};
        };
        // The cube is applied once by the list operator and once by a layer inside a grading; both
        // have to follow the setting.
        for (const char* list : {"frame|cube|*lut", "frame|*look"})
            EXPECT_TRUE(scene.RenderOnDevice(list) && scene.Gave(expected)) << list << method;
    }
}

TEST_F(GpuEngine, AGradingIsBuiltAgainOnlyWhenSomethingThatWentIntoItChanged) {
    TwoEngines scene;
    AddGain(*scene.grading, 2);
    scene.provider.bSetGradingStorage("*grading1", scene.grading.poGet());
    Grading other = NewGrading();
    AddGain(*other, 5);
    const auto edit = [&] { scene.grading->poGetWritableLayer(0)->SetDouble("gain.x", 3, ""); };
    // Clears the name first and then binds it, so the provider sees a removal followed by a new
    // entry.
    const auto rebind = [&](CGxGradingParamStorage* grading) {
        scene.provider.bSetGradingStorage("*look", nullptr);
        scene.provider.bSetGradingStorage("*look", grading);
    };
    // Passes a frame from a different device to the same engine. The list is empty, so the render
    // builds no layer, yet the layers kept for the first device must not survive it.
    const auto onAnotherDevice = [&] {
        TwoEngines elsewhere(RecordingDevice::Create(ZV::kFrameworkCUDA));
        scene.gpu.bRender("", &scene.provider, &elsewhere.input, scene.sequence, scene.scale, scene.version);
    };
    const Traces quiet;
    const struct {
        const char* what;
        std::function<void()> change;
        // How many layers the step may build in all, counting both the renders inside change() and
        // the one that follows it.
        uint32_t layersBuilt;
        float redGain = 3;
    } kSteps[] = {
        {"the first render", [] {}, 1, 2},
        {"another grading", [&] { Announce(other); }, 0, 2},
        {"an announced edit", [&] { edit(), Announce(scene.grading); }, 1},
        {"the pixel size", [&] { scene.scale = 2; }, 1},
        {"the version", [&] { scene.version = 1; }, 1},
        {"awareness", [&] { scene.gpu.SetColorSpaceAware(true); }, 1},
        {"the colour space", [&] { scene.Upload(QB::ColorSpaces::ORACEScct); }, 1},
        {"the device", onAnotherDevice, 1},
        {"a placeholder, and a failure", [&] { scene.RenderOnDevice("?"), scene.RenderOnDevice("*pop"); }, 0},
        {"a render without it", [&] { scene.RenderOnDevice("frame"); }, 1},
        {"the same under a name that stays",
         [&] {
             for (const char* list : {"frame|*look|*grading1", "frame|*look", "frame|*look|*grading1"})
                 scene.RenderOnDevice(list);
         },
         1},
        {"a layer that is gone", [&] { scene.grading->RemoveLayer(0); }, 0, 1},
        {"another grading of that name", [&] { rebind(other.poGet()); }, 1, 5},
    };
    for (const auto& step : kSteps) {
        // Read before the change, because some changes render by themselves.
        const uint32_t before = scene.gpu.GetWorkCounts().nLayersBuilt;
        step.change();
        ASSERT_TRUE(scene.RenderOnDevice()) << step.what;
        EXPECT_EQ(scene.gpu.GetWorkCounts().nLayersBuilt - before, step.layersBuilt) << step.what;
        EXPECT_FLOAT_EQ(PainterOf(scene.result)(0, 0)[0], Ramp(0, 0)[0] * step.redGain) << step.what;
    }
    // With the name unbound and the other grading released, the render has to fail instead of
    // using layers built earlier.
    rebind(nullptr);
    other = nullptr;
    EXPECT_FALSE(scene.RenderOnDevice());
}

TEST_F(GpuEngine, ALayerIsSkippedBelowItsLeastPixelSize) {
    // Puts a template straight into the cache under the name that the layer uses. Its pass list
    // runs the gain twice, so once the pixel size reaches 2 the result is 2 * 2 = 4 times the
    // ramp.
    poGxGetCachedTemplate("Coarse", 3, R"(<shader name="Coarse" MinPixelSize=2 passes="Gain;Gain">
        <extern name="gain" default="2,2,2,1">)");
    TwoEngines scene;
    AddLayer(*scene.grading, "Coarse");
    EXPECT_TRUE(scene.RenderOnDevice() && scene.result == scene.input);
    scene.scale = 2;
    EXPECT_TRUE(scene.RenderOnDevice() && scene.Gave(RampTimes(4)));
}

TEST_F(GpuEngine, TheSequencePlacesTheFrameAndItsMasks) {
    SetHostSuites(host::GetBasicSuite());
    const host::Sequence wide({10, 20, 110, 80}, 3, 2), square({0, 0, 2 * kWidth, 2 * kHeight}, 1, 1);
    TwoEngines scene;
    // Renders a new frame with the given sequence, pixel size and aspect ratio, and returns the
    // geometry that the engine settled on. The frame's own offset is 3, 2.
    const auto place = [&](int32_t sequence, double pixelSize, zelmediatypes::PixelAspectRatio aspect) {
        PX::VideoFrameRef frame;
        PX::CreateGPUVideoFrame(frame, scene.device, ZV::kFloatPixels, kWidth, kHeight, aspect, {}, {3, 2});
        EXPECT_TRUE(scene.gpu.bRender("frame|*look", &scene.provider, &frame, sequence, pixelSize, 3));
        scene.result = frame;
        const auto [width, height, x, y] = scene.gpu.GetRenderGeometry();
        return std::array{width, height, x, y};
    };
    const std::array<double, 4> kFrameAlone = {kWidth, kHeight, 0, 0};
    // The sequence is 100 wide with pixels of 3:2, which makes 150; divided by the pixel size of 2
    // and the frame's 2:1 pixels that leaves 37.5. Its height of 60 is divided by the pixel size
    // alone and gives 30.
    EXPECT_EQ(place(wide.GetId(), 2, {2, 1}), (std::array{37.5, 30., 9.25, 2.}));
    EXPECT_EQ(place(scene.sequence, 2, {2, 1}), kFrameAlone);
    // A sequence that cannot be looked up is no error: the frame then stands for the whole
    // picture, with no offset. The refused suite below must end the same way.
    EXPECT_EQ(place(-1, 2, {2, 1}), kFrameAlone);
    host::SuiteRegistry::SetRefused(host::SequenceInfoSuite::kName, true);
    EXPECT_EQ(place(wide.GetId(), 2, {2, 1}), kFrameAlone);
    // The refusal is held by the registry, not by this test's objects, so it has to be lifted
    // before the rest of the test.
    host::SuiteRegistry::SetRefused(host::SequenceInfoSuite::kName, false);

    // Drawn for the frame's size, in a sequence of twice that: its corner comes to 2 x 4 + 3, 2 x 2 + 2.
    const auto mask = CGxRef<CGxShadingMask>::Adopt(new CGxShadingMask);
    test_masks::AddCorners(test_masks::First(*mask), {{-50, -50}, {4.25, -50}, {4.25, 2.25}, {-50, 2.25}});
    mask->SetFrameRect({0, 0, kWidth, kHeight}, false);
    CGxShaderParamStorage& layer = AddGain(*scene.grading, 2);
    layer.SetShadingMask(mask.poGet());
    layer.SetVectorMaskMode(1);
    Announce(scene.grading);
    place(square.GetId(), 1, {1, 1});
    // The corner at 4.25, 2.25 lands at 11.5, 6.5, so column 11 and row 6 are the last to be
    // doubled. The other sides lie at -50, well outside the frame.
    EXPECT_TRUE(scene.Gave([](int x, int y) { return Times(Ramp(x, y), x <= 11 && y <= 6 ? 2 : 1); }));
}

TEST_F(GpuEngine, ANewMaskSpansTheSequenceFromItsFirstRenderOn) {
    SetHostSuites(host::GetBasicSuite());
    constexpr Color kGrey = {0.2f, 0.2f, 0.2f, 1};
    const auto addCircle = [](Scene& scene) {
        const auto mask = CGxRef<CGxShadingMask>::Adopt(new CGxShadingMask(CGxShadingMask::kCircle));
        CGxShaderParamStorage& layer = AddGain(*scene.grading, 2);
        layer.SetShadingMask(mask.poGet());
        layer.SetVectorMaskMode(1);
    };
    for (const auto& [width, height, pixelWidth] : {std::tuple(62, 38, 1), {62, 14, 1}, {22, 62, 1}, {62, 38, 2}}) {
        // The reference: the whole sequence drawn as a single picture, from which the part under
        // the clip is read later.
        Scene whole;
        addCircle(whole);
        whole.size = {width, height};
        whole.SetFrame(Paint(Flat(kGrey), width, height));
        whole.output = Paint(Flat(Scene::kUntouched), width, height);
        ASSERT_TRUE(whole.Render());

        // A clip in the middle of that
        TwoEngines clip;
        addCircle(clip);
        const host::Sequence sequence({0, 0, width, height}, 1, 1);
        clip.sequence = sequence.GetId();
        clip.Show(Flat(kGrey), kWidth, kHeight);
        // Keeps the uploaded picture alive while clip.input is replaced by a frame with the wanted
        // pixel shape and offset, into which the pixels are then copied.
        const PX::VideoFrameRef picture = clip.input;
        PX::CreateGPUVideoFrame(clip.input, clip.device, ZV::kFloatPixels, kWidth, kHeight, {uint32_t(pixelWidth), 1},
                                {}, {(kWidth - width) / 2, (kHeight - height) / 2});
        PX::GPUFrameManipulators::CopyFrame(clip.input, picture, 4, {});
        // Maps a clip pixel to the whole picture, with the centres aligned. For a width of 62 and
        // pixels of 2, the clip's middle column reads column 31 and the next one column 33.
        const auto expected = [&](int x, int y) {
            return At(*whole.output, width / 2 + pixelWidth * (x - kWidth / 2), height / 2 + y - kHeight / 2);
        };
        // Two renders, because the mask must get its final extent in the first one and not be
        // stretched again in the second.
        for (const char* render : {"first", "second"})
            EXPECT_TRUE(clip.RenderOnDevice() && clip.Gave(expected))
                << render << " in " << width << " x " << height << ", pixels of " << pixelWidth;
    }
}

TEST_F(GpuEngine, ColorSamplesReadThePictureThatComesToTheirLayer) {
    Lists scene;
    AddGain(*scene.grading, 3);
    AddGain(*scene.grading, 5);
    const struct {
        const Grading& source;
        uint32_t firstLayer;
        float factor;
    } kCases[] = {{scene.grading, 0, 2},
                  {scene.grading, 1, 2},
                  {scene.grading, 2, 6},
                  {scene.grading, 9, 30},
                  {scene.empty, 0, 30}};
    Color color;
    CGxString name;
    for (const auto& row : kCases) {
        // Positions are fractions of the frame with y counted upwards, so 1, 0 is the last pixel
        // of the last row. The point at 1.01 lies outside and must yield no sample.
        scene.gpu.AddVecColorID({0.26, 0.75}, "inside");
        scene.gpu.AddVecColorID({1.01, 0.5}, "outside");
        scene.gpu.AddVecColorID({1, 0}, "corner");
        scene.gpu.SetColorIDSource(row.source.poGet(), row.firstLayer);
        // This list does not contain the source grading, so no sample may appear, and the requests
        // must wait for the next render.
        ASSERT_TRUE(scene.RenderOnDevice("frame|*triple"));
        EXPECT_FALSE(scene.gpu.bGetVecColorID(color, name));

        ASSERT_TRUE(scene.RenderOnDevice("frame|*look|*empty"));
        for (const auto& [wanted, x, y] : {std::tuple("inside", 5, 3), {"corner", kWidth - 1, kHeight - 1}}) {
            ASSERT_TRUE(scene.gpu.bGetVecColorID(color, name));
            EXPECT_EQ(name.View(), wanted);
            for (int c = 0; c < 4; ++c) EXPECT_NEAR(color[c], Times(Ramp(x, y), row.factor)[c], 1e-4) << row.firstLayer;
        }
        // Each sample is handed out once, in the order of the requests, after which the queue is
        // empty.
        EXPECT_FALSE(scene.gpu.bGetVecColorID(color, name));
    }
}

/// A grading that takes every road: groups, both kinds of mask, curves, a key, and tables of each kind.
struct Everything : TwoEngines {
    // The members declared below exist before this body runs, so the cube and the circle can be
    // attached here. The awareness is set before the first render, since changing it makes the
    // engine build its layers again.
    Everything(ZV::DeviceRef on, bool aware) : TwoEngines(std::move(on)) {
        gpu.SetColorSpaceAware(aware);
        Upload(QB::ColorSpaces::OR2100PQ);
        cube->SetShaper(MakeLUT(256, false, SwapRedAndBlue).get());
        provider.SetLUT("cube", cube.get());
        AddLayer(*grading, "Linearize", {{"Gamma", 2.4}});
        AddLayer(*grading, kGxGroupBegin);
        SetVignette(AddLayer(*grading, "BasicCorrection3", {{"Exposure", 1}}), 1);
        AddLayer(*grading, kGxGroupEnd).SetOpacity(0.5f);
        CGxShaderParamStorage& curves = AddLayer(*grading, "ColorCurves", {{"HueSatEnabled", 1}});
        curves.SetString("HueSatCurve", "0.3@0;0.3@0.3;0.3@0.6;0.3@1", "");
        curves.SetOpacity(0.5f);
        CGxShaderParamStorage& secondary =
            AddLayer(*grading, "SecondaryLayer", {{"Temp", 20}, {"Sharpness", 20}, {"Blur", 2}, {"ShowKey", 1}});
        secondary.SetShadingMask(circle.poGet());
        secondary.SetVectorMaskMode(2);
        CGxShaderParamStorage& look = AddLayer(*grading, "LUT");
        look.SetString("LUT", "cube", "");
        look.SetString("LookColorSpace", GxGuidToString(std::bit_cast<SGxGUID>(QB::kRec709SDKColorSpaceID)), "");
    }
    // Keeps the graded frame below, sends the untouched one through the cube, and mixes the two in
    // equal parts, so that gradings, LUT operator and fade all run in a single render.
    bool RenderAll() { return RenderOnDevice("frame|*push|*look|*pop|cube|*lut|*fade 0.5"); }

    std::unique_ptr<CGx3DLUT> cube = MakeLUT(3, true, SwapRedAndBlue);
    CGxRef<CGxShadingMask> circle = CGxRef<CGxShadingMask>::Adopt(new CGxShadingMask(CGxShadingMask::kCircle));
};

struct Framework {
    uint32_t code;
    bool aware;

    friend std::ostream& operator<<(std::ostream& out, const Framework& framework) { return out << framework.code; }
};
class GpuDeviceFailures : public Accelerated, public testing::WithParamInterface<Framework> {};

TEST_P(GpuDeviceFailures, AnyOneFailsTheRenderAndLeavesNothingBehind) {
    const auto sound = RecordingDevice::Create(GetParam().code);
    Everything whole(sound, GetParam().aware);
    // Calls made while the scene was set up are left out, because a failure there would not be a
    // failed render.
    const size_t firstCall = sound->GetRecord().calls.size();
    ASSERT_TRUE(whole.RenderAll());
    const std::vector<std::string>& calls = sound->GetRecord().calls;
    // Guards the test itself: with few launches the loop below would cover far less than is
    // intended.
    ASSERT_GT(sound->GetRecord().launches.size(), 15u);

    // Relies on each new device receiving the same calls in the same order as the good run, so
    // that an index names the same call in both. Assertions are used in the loop so that the first
    // broken case stops it.
    for (size_t call = firstCall; call < calls.size(); ++call) {
        // The first has no way to fail, and an argument that fails ends its launch as "Finalize" does.
        if (calls[call] == "LoadTexture" || calls[call].starts_with("Add")) continue;
        SCOPED_TRACE(testing::Message() << calls[call] << ", call " << call);
        const auto device = RecordingDevice::Create(GetParam().code);
        Everything scene(device, GetParam().aware);
        RecordingDevice::Record& record = device->GetRecord();
        // Counted after the scene has been built, so its own uploaded frame is not mistaken for a
        // leak.
        const size_t blocksBefore = record.blocksInUse;
        record.failingCall = call;
        const Traces traces;
        ASSERT_FALSE(scene.RenderAll());
        ASSERT_TRUE(scene.result == scene.input && traces.Have("failed: Error: "));

        // A layer keeps its tables on the device for as long as it is valid.
        Announce(scene.grading);
        // The announcement makes the layers invalid, this empty render lets the engine drop them,
        // and clearing the asset cache removes the shared blocks. Whatever remains beyond the
        // starting count was leaked by the failed render.
        scene.RenderOnDevice("");
        device->GetAssetCache().Clear();
        ASSERT_EQ(record.blocksInUse, blocksBefore);
    }
}

INSTANTIATE_TEST_SUITE_P(On, GpuDeviceFailures,
                         testing::Values(Framework{ZV::kFrameworkCUDA, false},
                                         Framework{ZV::kFirstGenericFramework, true}),
                         [](const auto& info) { return info.param.aware ? "GenericAware" : "CUDAPlain"; });

TEST_F(GpuEngine, GammaStepsFoldIntoTheLayerRightBesideThem) {
    // "d" decodes and "e" encodes; "B" takes gamma steps, "L" is a LUT, "G" a gain, and "o" halves an opacity.
    const struct {
        const char* layers;
        size_t plainLaunches, awareLaunches;
    } kCases[] = {
        {"dBe", 1, 1},  {"dBedBe", 2, 2}, {"dBBe", 2, 2}, {"dLBe", 3, 3}, {"dBLe", 3, 3}, {"dBeG", 4, 4},
        {"dBoe", 4, 4}, {"doBe", 3, 3},   {"Bd", 1, 2},   {"eB", 1, 2},   {"BdB", 2, 2},  {"dBeLd", 3, 3},
    };
    const auto table = MakeLUT(256, false, [](Color c) { return Times(c, 0.5f); });
    for (const auto& row : kCases)
        for (const bool aware : {false, true}) {
            SCOPED_TRACE(testing::Message() << row.layers << (aware ? ", aware" : ""));
            const auto recorder = RecordingDevice::Create(ZV::kFrameworkCUDA);
            // The first scene checks the picture against the other engine; the second runs on the
            // recorder and serves only to count launches.
            TwoEngines real, recorded(recorder);
            for (TwoEngines* scene : {&real, &recorded}) {
                scene->provider.SetLUT("table", table.get());
                scene->gpu.SetColorSpaceAware(aware);
                scene->engine.SetColorSpaceAware(aware);
                scene->Upload(QB::ColorSpaces::OR2100HLG);
                scene->output->SetColorSpaceID(QB::kRec2100HLGSDKColorSpaceID);
                // The layer that an 'o' acts on. L and G do not set it, so an 'o' has to follow a
                // d, an e or a B.
                CGxShaderParamStorage* last = nullptr;
                for (const char c : std::string_view(row.layers)) {
                    CGxGradingParamStorage& grading = *scene->grading;
                    if (c == 'd' || c == 'e')
                        last = &AddLayer(grading, c == 'd' ? "Linearize" : "HighlightRecovery", {{"Gamma", 2.4}});
                    if (c == 'B') last = &AddLayer(grading, "BasicCorrection3", {{"Exposure", -0.5}});
                    if (c == 'L') AddLayer(grading, "LUT").SetString("LUT", "table", "");
                    if (c == 'G') AddGain(grading, 0.9);
                    if (c == 'o') last->SetOpacity(0.5f);
                }
            }
            EXPECT_TRUE(real.RenderAlike());
            ASSERT_TRUE(recorded.RenderOnDevice());
            EXPECT_EQ(recorder->GetRecord().launches.size(), aware ? row.awareLaunches : row.plainLaunches);
        }
}

TEST_F(GpuEngineThreads, TwoEnginesShareADeviceAndAGrading) {
    Everything first(test_support::GetOpenCLDevice(), true);
    // Rendered before the threads start, so both have a finished picture to compare with.
    ASSERT_TRUE(first.RenderAll());
    const std::vector<float> expected = test_support::ReadDeviceFrame(first.result);
    const auto work = [&] {
        // Each thread has an engine of its own; the device, the provider, the input frame and the
        // grading are shared.
        CGxZVCompositingEngine engine;
        engine.SetColorSpaceAware(true);
        for (int i = 0; i < 10; ++i) {
            PX::VideoFrameRef frame = first.input;
            EXPECT_TRUE(engine.bRender("frame|*push|*look|*pop|cube|*lut|*fade 0.5", &first.provider, &frame,
                                       first.sequence, 1, first.version));
            EXPECT_TRUE(test_support::ReadDeviceFrame(frame) == expected);
            // Rounds 0, 3, 6 and 9 announce a change, so one thread discards built layers while
            // the other may be in the middle of a render.
            if (i % 3 == 0) Announce(first.grading);
        }
    };
    // Declared last and therefore destroyed first: both threads are joined before the scene and
    // the expected pixels go away.
    const std::jthread a(work), b(work);
}

TEST_F(GpuEngineThreads, RenderWhileTheProcessEnds) {
    test_support::InProcessOfItsOwn([] {
        // Static, so that the exit handler, which must be a plain function without captures, can
        // call it.
        static constexpr auto render = [] {
            EXPECT_TRUE(Everything(test_support::GetOpenCLDevice(), true).RenderAll());
        };
        // Exit handlers and the destructors of static objects run in reverse order of
        // registration. Registering before the first render puts this handler after the
        // destruction of the statics which that render creates; swapping the two would lose the
        // case under test.
        std::atexit([] { // behind the end of all that the first render makes
            render();
            if (HasFailure()) std::_Exit(1); // the exit status was settled before
        });
        render();
    });
}

} // namespace
} // namespace EngineTest
} // namespace compositing_test
