// Whole looks on the GPU engine, held against the CPU engine.

#include "../grading/Zelgrade.h"
#include "Quorbit/ColorSpaces.h"
#include "TwoEngines.h"
#include "Zorvik/OpenCL/OpenCLDevice.h"
#include "gpu_compositing/KernelCases.h"
#include "masks/GxMaskContour.h"
#include "services/GxGuidText.h"
#include "shaders/GxShaderManager.h"
#include "shaders/GxSimpleTemplateParser.h"

#include <random>

namespace compositing_test {
namespace LooksTest {
namespace {

using namespace GxParameter;
using document_testing::Settings;

// Both are odd, so no even block size divides the chart and the engines have to deal with partial
// blocks at the right and the bottom.
constexpr int kChartWidth = 67, kChartHeight = 35;

/// Hues across, light down, with some grain and an alpha that varies.
Color Chart(int x, int y) {
    // The hue goes round about once, as 0.094 * 67 is nearly two pi. The brightest value is below
    // 0.78 * 1.25 + 0.02 = 0.995, so the chart stays under 1. The grain depends on the column
    // alone, since 3y drops out of the remainder by 3.
    const auto wave = [&](float phase) {
        const float level = 0.1f + 0.02f * y;
        return level * (1 + 0.25f * std::cos(0.094f * x + phase)) + 0.01f * ((x * 7 + y * 3) % 3);
    };
    return {wave(0), wave(2.1f), wave(4.2f), 0.2f + 0.01f * x};
}

/// With HDR, ACEScct takes some of the chart far below -1.
Painter RelativeAboveOne(Painter paint) {
    // Beyond 1 the size becomes 1 + ln of itself, with the sign kept: 10 turns into about 3.3 and
    // -1 stays -1. A fixed tolerance thus becomes a relative one for large values, while values
    // within 1 are still compared as they are. There is no jump at 1.
    return [paint](int x, int y) {
        Color color = paint(x, y);
        for (float& c : color)
            if (std::abs(c) > 1) c = std::copysign(1 + std::log(std::abs(c)), c);
        return color;
    };
}

// Both engines with the chart already shown, so that a test only needs to add layers or a
// document.
struct Charts : TwoEngines {
    explicit Charts(ZV::DeviceRef on = test_support::GetOpenCLDevice()) : TwoEngines(std::move(on)) {
        Show(Chart, kChartWidth, kChartHeight);
    }

    // Awareness and colour space have to agree on both sides: the two engines, the CPU's frames,
    // and the device's input, which is uploaded again with the space in its device form. Call it
    // before rendering.
    void WorkIn(const VmSDKGuid& space) {
        engine.SetColorSpaceAware(true);
        gpu.SetColorSpaceAware(true);
        frame->SetColorSpaceID(space);
        output->SetColorSpaceID(space);
        Upload(QB::VmSDKColorSpaceIDtoZELColorSpace(space));
    }

    /// A document that changes nothing fails too.
    testing::AssertionResult DocumentRendersAlike(const CGrading& document, double time = 0) {
        // The CPU renders in place, so it gets a new copy of the frame. The device's result starts
        // as a reference to the input, which the render is expected to replace. Either way the
        // originals remain for the checks below.
        output = std::make_unique<CGxComplexFrameBuffer>(*frame);
        output->SetColorSpaceID(frame->GetColorSpaceID());
        result = input;
        if (!document.bRenderCPU(engine, *output, time) || !document.bRenderGPU(gpu, &result, time, sequence, 1))
            return testing::AssertionFailure() << "a render failed";
        // Two engines that both did nothing would agree perfectly, so a picture still within 0.004
        // of the chart is a failure.
        if (Shows(*output, Chart, 0.004f)) return testing::AssertionFailure() << "the look does nothing";
        // The input must still match the CPU's untouched frame. If the render had written into it,
        // later renders of the same scene would start from the wrong picture.
        if (!Shows(*frame, PainterOf(input), 1e-3f)) return testing::AssertionFailure() << "the input was written";
        const auto ofCPU = [&](int x, int y) { return At(*output, x, y); };
        // Both sides go through the same compression, so 0.002 is absolute up to 1 and about 0.2
        // percent above it.
        return Shows(*Paint(RelativeAboveOne(ofCPU), size[0], size[1]), RelativeAboveOne(PainterOf(result)), 0.002f);
    }
};

class GpuLooks : public Accelerated {
protected:
    // Writes into the test's own folder and returns the full path, ready to be used as a
    // parameter.
    std::string File(const char* name, const std::string& text) {
        return lut_testing::Write(mFolder / name, text).pcGetText();
    }

    /// One for each section of the panel, and last all together.
    std::vector<Settings> Sections() {
        // Each point reads value@position, with rising positions: kWavy has the values 0, 0.2, 0.1
        // and 0 at 0, 0.3, 0.6 and 1.
        constexpr char kBowed[] = "0@0;0.6@0.5;1@1", kWavy[] = "0@0;0.2@0.3;0.1@0.6;0@1";
        // Mixes some red into blue, so the channels do not stay separate and a table read along
        // the wrong axis would show. White gives (0.9, 1, 1).
        const auto mild = [](lut_testing::Color c) { return decltype(c){c[0] * 0.9, c[1], 0.8 * c[2] + 0.2 * c[0]}; };
        const std::string cube = File("mild.cube", lut_testing::CubeFile(mild, 5));
        // The order matters to the callers: the second entry is the one rendered in the older
        // document versions, and the failure messages name a section by its index.
        std::vector<Settings> sections = {
            {{kLUT, cube}},
            {{kExposure, "0.5"},
             {kContrast, "20"},
             {kTemp, "15"},
             {kSaturation, "120"},
             {kShadows, "30"},
             {kWhites, "10"}},
            {{kPreset, cube}, {kIntensity, "80"}},
            {{kFade, "20"}, {kVibrance, "20"}, {kLookSaturation, "90"}, {kShadowTint, "1,1,1.2"}},
            {{kSharpness, "60"}},
            {{kLumaCurve, kBowed}, {kRedCurve, kBowed}},
            {{kHueSatEnabled, "1"}, {kHueSatCurve, kWavy}, {kSatSatEnabled, "1"}, {kSatSatCurve, kWavy}},
            {{kWheelsShadows, "0.05,0,0"}, {kWheelsMidtones, "0,0.1,0"}},
            {{kKeyByHue, "1"},
             {kKeyByLightness, "0"},
             {kKeyBySaturation, "0"},
             {kKeyMiddle, "0.1,0.5,0.5"},
             {kKeyRange, "0.2,0,0"},
             {kKeyTolerance, "0.2,0,0"},
             {kKeyBlur, "2"},
             {kSecondaryTemp, "40"},
             {kSecondarySharpness, "30"}},
            // Mild, because on so few pixels its triangles and the CPU's scan differ by a hundredth.
            {{kVignette, "-0.2"}},
        };
        // Joined in the same order and put last, where Sections().back() finds it.
        Settings all;
        for (const Settings& section : sections) all.insert(all.end(), section.begin(), section.end());
        sections.push_back(all);
        return sections;
    }

    // The tables lie here, so documents that name them can be rendered as long as the fixture
    // lives.
    test_support::TemporaryFolder mFolder;
};

// One device and one colour space for the whole suite. The name becomes part of the test's name,
// so it has to be unique and made of letters, digits or underscores.
struct Setting {
    const char* name;
    VmSDKGuid space = {}; ///< none: not colour-aware
    std::optional<uint32_t> vendor = {};

    // GoogleTest prints a parameter through this; otherwise it would show its raw bytes.
    friend std::ostream& operator<<(std::ostream& out, const Setting& setting) { return out << setting.name; }
};
class GpuSections : public GpuLooks, public testing::WithParamInterface<Setting> {};

// Eleven documents, ten sections and their union, are each rendered without and with HDR by the
// same scene. Anything an engine keeps from one document must therefore not leak into the next.
TEST_P(GpuSections, EachAloneAndAllTogetherRenderAsOnTheCPU) {
    const Setting& setting = GetParam();
    Charts scene(ZV::OpenCLDevice::Open({.vendor = setting.vendor}));
    // An empty GUID means the scene stays as built, with neither engine made colour-aware.
    if (setting.space != VmSDKGuid()) scene.WorkIn(setting.space);
    const std::vector<Settings> sections = Sections();
    for (size_t i = 0; i < sections.size(); ++i)
        for (const bool hdr : {false, true})
            EXPECT_TRUE(scene.DocumentRendersAlike(*document_testing::Document(sections[i], 3, hdr)))
                << "section " << i << ", HDR " << hdr;
    // Versions 1 and 2 are tried with the basic corrections alone, all else above being version 3.
    for (const uint32_t version : {1, 2})
        EXPECT_TRUE(scene.DocumentRendersAlike(*document_testing::Document(sections[1], version))) << version;
}

INSTANTIATE_TEST_SUITE_P(In, GpuSections,
                         testing::Values(Setting{"Plain"}, Setting{"PQ", QB::kRec2100PQSDKColorSpaceID},
                                         Setting{"HLG", QB::kRec2100HLGSDKColorSpaceID},
                                         Setting{"ACEScct", QB::kACEScctSDKColorSpaceID},
                                         Setting{"Intel", {}, ZV::kVendorIntel},
                                         Setting{"IntelHLG", QB::kRec2100HLGSDKColorSpaceID, ZV::kVendorIntel},
                                         Setting{"AMD", {}, ZV::kVendorAMD}, Setting{"NVIDIA", {}, ZV::kVendorNVIDIA}),
                         [](const auto& info) { return info.param.name; });

// One scene serves the whole test on purpose. An engine that kept what it had prepared for
// exposure 1 would give the old picture after the edit to -1.
TEST_F(GpuLooks, AnEditAndAFadeBetweenKeysShowInTheSameEngine) {
    Charts scene;
    const auto document = document_testing::Document({{kExposure, "1"}});
    EXPECT_TRUE(scene.DocumentRendersAlike(*document));
    document->SetParameter(kExposure, -1);
    EXPECT_TRUE(scene.DocumentRendersAlike(*document));

    document_testing::AddKey(*document, 10);
    document_testing::AddCorrection(*document, 0, 0.5);
    document_testing::AddCorrection(*document, 1, 1.5);
    // 0 and 10 are the times of the two keys, and 3 lies between them, where the corrections of
    // 0.5 and 1.5 have to be mixed.
    for (const double time : {0, 3, 10}) EXPECT_TRUE(scene.DocumentRendersAlike(*document, time)) << time;

    // Repeats the fade with an input of half floats. The result has to come back in the format of
    // the input and not in that of earlier renders.
    scene.Upload({}, ZV::kHalfPixels);
    EXPECT_TRUE(scene.DocumentRendersAlike(*document, 3));
    EXPECT_EQ(scene.result->GetPixelFormat(), ZV::kHalfPixels);
}

TEST_F(GpuLooks, ASecondRenderPreparesNothingAndEditsHoldNoMoreMemory) {
    // A device of its own, since the counts compared below would otherwise include the work of
    // other tests.
    const auto device = ZV::OpenCLDevice::Open();
    Charts scene(device);
    const auto document = document_testing::Document(Sections().back());
    // Starts from the input each time, because the render replaces the frame it is given. The
    // statistics are running totals, so two of them can be compared to see what one render added.
    const auto render = [&] {
        PX::VideoFrameRef frame = scene.input;
        EXPECT_TRUE(document->bRenderGPU(scene.gpu, &frame, 0, scene.sequence, 1));
        return device->GetStatistics();
    };
    const ZV::DeviceStatistics first = render(), second = render();
    // Shows that the second render really did work; without this the equal counts below could come
    // from a render that was skipped.
    EXPECT_GT(second.launches, first.launches);
    // Programs, tables and buffers of the first render must be used again. Blocks in use being
    // equal also means that the second render gave back whatever it took.
    EXPECT_EQ(std::tie(second.builds, second.uploads, second.allocations, second.blocksInUse),
              std::tie(first.builds, first.uploads, first.allocations, first.blocksInUse));
    EXPECT_EQ(second.downloads, 0u);
    // The vignette's mask was drawn for the first render and reused for the second.
    EXPECT_EQ(scene.gpu.GetWorkCounts().nMasksRasterized, 1u);

    // All that edits leave behind lies in the device's cache, which has a limit.
    device->GetAssetCache().Clear();
    // Measured with an empty cache, so it is what the engine and the scene themselves hold.
    const uint64_t held = device->GetStatistics().blocksInUse;
    // Twenty edits of two parameters, each rendered, would show even a single block kept per edit.
    for (int edit = 1; edit <= 20; ++edit) {
        for (const uint32_t index : {kContrast, kMidpoint}) document->SetParameter(index, edit);
        render();
    }
    device->GetAssetCache().Clear();
    EXPECT_LE(device->GetStatistics().blocksInUse, held);
}

// Each string is a small program that builds a stack of layers, one letter at a time, in a scene
// of its own. Among them are empty groups, nested ones, a group that is never closed and an end
// without a beginning. The engines have to agree on those too.
TEST_F(GpuLooks, GroupsOpacityBlendModesAndMasksMixAsOnTheCPU) {
    // "[" and "]" are a group's ends, a digit is a gain, "C" HSL curves, "K" a secondary and "N" a LUT layer without a
    // table. For the layer before them, "h" hides, "o" halves the opacity, "a" and "A" blend by alpha, "v" and "V" give
    // it a vignette.
    for (const char* layers :
         {"2h3", "3o",  "[23]h", "[23]o", "[]o2", "[2[3]o]o", "[2[3]h]o", "2]o3",  "[2", "2a", "2Ao", "2v",
          "2Va", "2v3", "Co",    "Cv",    "CA",   "Kv",       "KV2v",     "2vK2v", "Ko", "N",  "N2",  "[N]o"}) {
        Charts scene;
        CGxGradingParamStorage& grading = *scene.grading;
        // The layer that the small letters and "A" or "V" act upon. It is null at first, so a
        // string must not begin with one of them.
        CGxShaderParamStorage* last = nullptr;
        for (const char c : std::string_view(layers)) {
            // After "]" the group's end is the last layer, so "[23]o" halves the opacity of the
            // group as a whole and not that of the 3.
            if (c == '[' || c == ']') last = &AddLayer(grading, c == '[' ? kGxGroupBegin : kGxGroupEnd);
            // The gains stay near 1: "2" is 1.05 and "3" is 1.075.
            if (bGxIsDigit(c)) last = &AddGain(grading, 1 + (c - '0') / 40.0);
            if (c == 'C') last = &AddLayer(grading, "ColorCurves", {{"HueLumEnabled", 1}});
            if (c == 'C') last->SetString("HueLumCurve", "0.1@0;0.1@0.3;0.1@0.6;0.1@1", "");
            if (c == 'K')
                last = &AddLayer(grading, "SecondaryLayer",
                                 {{"Saturation", 50},
                                  {"enableHLS.y", 0},
                                  {"enableHLS.z", 0},
                                  {"rangeHLS.x", 0.3},
                                  {"toleranceHLS.x", 0.1},
                                  {"Blur", 1}});
            // Does not become the last layer, so a letter right after "N" would act on the layer
            // before it. In "[N]o" it is the group's end that fades.
            if (c == 'N') AddLayer(grading, "LUT").SetString("LUT", "*", "");
            if (c == 'h') last->SetVisible(false);
            if (c == 'o') last->SetOpacity(0.5f);
            if (c == 'a' || c == 'A') last->SetMaskMode(c == 'a' ? 1 : 2);
            if (c == 'v' || c == 'V') SetVignette(*last, c == 'v' ? 1 : 2);
        }
        EXPECT_TRUE(scene.RenderAlike()) << layers;
    }
}

// A group's end with an opacity of 0.5 needs the picture from before the group for its mix, so
// each open level keeps one more picture. 32 levels must still render and 33 must be refused, by
// both engines alike.
TEST_F(GpuLooks, GroupsThatWouldKeepCountlessPicturesAreRefused) {
    for (const int depth : {32, 33}) {
        TwoEngines scene;
        for (int i = 0; i < depth; ++i) {
            AddLayer(*scene.grading, kGxGroupBegin);
            // Gives each level something to do, so that no group is empty. 1.01 keeps 32 of them
            // together below 1.4.
            AddGain(*scene.grading, 1.01);
        }
        for (int i = 0; i < depth; ++i) AddLayer(*scene.grading, kGxGroupEnd).SetOpacity(0.5f);
        EXPECT_EQ(scene.Render(), depth == 32);
        EXPECT_EQ(scene.RenderOnDevice(), depth == 32);
    }
}

// Three gains: 2 and 0.5 share the circle and 3 has a mask without contours. Where the circle
// covers a pixel fully the first two cancel, and where it does not reach they do nothing, so
// either way the corner must show three times the ramp.
TEST_F(GpuLooks, AnEmptyMaskIsNoMaskAndASharedOneIsDrawnOnce) {
    TwoEngines scene;
    const auto empty = CGxRef<CGxShadingMask>::Adopt(new CGxShadingMask);
    const auto circle = CGxRef<CGxShadingMask>::Adopt(new CGxShadingMask(CGxShadingMask::kCircle));
    for (const auto& [gain, mask] : {std::pair(2.0, circle), {0.5, circle}, {3.0, empty}}) {
        CGxShaderParamStorage& layer = AddGain(*scene.grading, gain);
        layer.SetShadingMask(mask.poGet());
        layer.SetVectorMaskMode(1);
    }
    ASSERT_TRUE(scene.RenderOnDevice());
    // One for the circle, although two layers use it, and none for the empty mask.
    EXPECT_EQ(scene.gpu.GetWorkCounts().nMasksRasterized, 1u);
    EXPECT_FLOAT_EQ(PainterOf(scene.result)(0, 0)[0], 3 * Ramp(0, 0)[0]);
}

// The contour is a circle until time 50 and a triangle from then on, which makes the time of the
// change visible in the picture.
TEST_F(GpuLooks, ShapesOfAMaskMoveWithTheirClipAlsoThroughADocument) {
    const auto mask = CGxRef<CGxShadingMask>::Adopt(new CGxShadingMask(CGxShadingMask::kCircle));
    // The shape is given the size of the chart, since the corners below are in its pixels.
    mask->UpdateShape(kChartWidth, kChartHeight);
    CGxShadingMask::CContour& contour = *mask->GetData().poGetAt(0);
    // What is set after this belongs to time 50; the circle remains valid before it.
    contour.SetTime(50);
    contour.SetShape(CGxShadingMask::kFree, {});
    for (const CGx2Vector corner : {CGx2Vector{5.3, 5.6}, {60.2, 8.7}, {20.4, 30.1}})
        contour.AddPoint(corner, -1, CGxShadingMask::kInner);
    const auto document = document_testing::Document({});
    document_testing::AddCorrection(*document, 0, 0.5);
    CGxGradingParamStorage& key = document_testing::KeyOf(*document);
    // The correction was added last, so its layer is the last one of the key.
    CGxShaderParamStorage& layer = *key.poGetWritableLayer(key.nGetLayerCount() - 1);
    layer.SetShadingMask(mask.poGet());
    layer.SetVectorMaskMode(1);
    // The layer was changed directly and not through the document, which therefore has to be told.
    document->NotifyChanged();

    Charts scene;
    // Returns a copy of the CPU's picture, because the next render replaces scene.output.
    const auto show = [&](const CGrading& shown, double time) {
        EXPECT_TRUE(scene.DocumentRendersAlike(shown, time)) << time;
        return Paint([&](int x, int y) { return At(*scene.output, x, y); }, kChartWidth, kChartHeight);
    };
    // The last moment of the circle and the first of the triangle, kept as references for the
    // times after the shift.
    const Picture circle = show(*document, 49), triangle = show(*document, 50);
    // Moves the change from 50 to -30, so -31 must show the circle and -30 and 0 the triangle.
    document->GetAnimation().ShiftKeyTimes(-80, /*onlyIfAnimated=*/true, /*notify=*/true);
    const auto loaded = document_testing::Read(document->GetSaveText().View());
    // The document that was shifted and the one read back from its saved text must both give the
    // pictures from before the shift.
    for (const CGrading* shown : {&*document, &*loaded})
        for (const auto& [time, expected] : {std::pair(-31, &circle), {-30, &triangle}, {0, &triangle}})
            EXPECT_TRUE(Shows(*show(*shown, time), [&](int x, int y) { return At(**expected, x, y); })) << time;
}

TEST_F(GpuLooks, ASecondaryShowsItsKeyAsOnTheCPU) {
    // 2.49 and 2.5 lie on either side of the point where rounding goes from 2 to 3, so the engines
    // must agree on which view a fractional number picks. The fifth case shows no key and compares
    // the plain treatment.
    const Values kCases[] = {
        {{"ShowKey", 1}},
        {{"ShowKey", 2.49}},
        {{"ShowKey", 2.5}, {"Saturation", 0}},
        {{"ShowKey", 4}, {"Temp", 50}},
        {{"Sharpness", 80}},
        {{"ShowKey", 3}, {"Denoise", 50}, {"Blur", 3}, {"invert.x", 1}},
    };
    for (Values values : kCases) {
        Charts scene;
        // Leaves hue as the one criterion. The additions go to the end, so values[0] still names
        // the case in the message below.
        values.insert(values.end(),
                      {{"enableHLS.y", 0}, {"enableHLS.z", 0}, {"rangeHLS.x", 0.3}, {"toleranceHLS.x", 0.2}});
        AddLayer(*scene.grading, "SecondaryLayer", values);
        EXPECT_TRUE(scene.RenderAlike()) << values[0].first << " " << values[0].second;
        // The chart itself must not come out, or the two engines would agree on having done
        // nothing.
        EXPECT_FALSE(scene.Gave(Chart, 0.004f));
    }
}

// The whole picture has one colour, and the key takes it in: its hue is about 0.654 and the key
// looks around 0.65. A blurred key must therefore still be full at the edges. If a blur counted
// anything outside the picture as not keyed, some blue would stay at the border, most of all at
// 1000, which is far wider than the picture.
TEST_F(GpuLooks, WhatIsKeyedUpToTheBorderIsTreatedUpToTheBorder) {
    constexpr Color kBlue = {0.05f, 0.1f, 0.7f, 1};
    for (const double blur : {0.0, 1.0, 30.0, 1000.0}) {
        TwoEngines scene;
        scene.Show(Flat(kBlue), kChartWidth, kChartHeight);
        AddLayer(*scene.grading, "SecondaryLayer",
                 {{"middleHLS.x", 0.65},
                  {"rangeHLS.x", 0.1},
                  {"enableHLS.y", 0},
                  {"enableHLS.z", 0},
                  {"Saturation", 0},
                  {"Blur", blur}});
        ASSERT_TRUE(scene.RenderAlike("frame|*look", 1e-5f)) << blur;
        // The centre serves as the reference, and the whole picture has to have the same grey,
        // corners included.
        const float grey = At(*scene.output, kChartWidth / 2, kChartHeight / 2)[0];
        EXPECT_TRUE(Shows(*scene.output, Flat({grey, grey, grey, 1}), 3e-5f)) << blur;
    }
}

// Greys have no hue, though a formula may still give them one, so a key by hue must leave them
// alone. The fifth stripe is green with a hue of 1/3. A key that looks for low saturation has the
// opposite task and takes the greys but not the green.
TEST_F(GpuLooks, NoHueKeyTakesInBlackGreyOrWhite) {
    constexpr Color kStripes[] = {
        {0, 0, 0, 1}, {1e-7f, 1e-7f, 1e-7f, 1}, {0.2f, 0.2f, 0.2f, 1}, {1, 1, 1, 1}, {0.1f, 0.4f, 0.1f, 1}};
    // Five stripes of seven rows fill the 35 rows of the picture.
    const auto stripes = [&](int, int y) { return kStripes[y / 7]; };
    // All look for green, except those that look for little saturation.
    const struct {
        const char* shader;
        Values values;
        // takesGreys turns the expectation round for all five stripes. Rows with isOnDevice false
        // are rendered by the CPU alone.
        bool takesGreys = false, isOnDevice = true;
    } kCases[] = {
        {"SecondaryLayer", {{"middleHLS.x", 1 / 3.0}, {"rangeHLS.x", 0.1}, {"enableHLS.z", 0}}},
        {"SecondaryLayer", {{"middleHLS.x", 1 / 3.0}, {"rangeHLS.x", 0.1}, {"middleHLS.z", 1}, {"rangeHLS.z", 0.9}}},
        {"SecondaryLayer", {{"enableHLS.x", 0}, {"middleHLS.z", 0}, {"rangeHLS.z", 0.1}}, true},
        {"Secondary", {{"MiddleHLS1.x", 120}, {"RangeHLS1.x", 36}, {"EnableHLS1.y", 0}, {"EnableHLS1.z", 0}}},
        {"Offset(Range)", {{"middleHLS.x", 1 / 3.0}, {"RangeHLS.y", 1}, {"RangeHLS.z", 1}}, false, false},
        // Nine tenths of the hues are as good as all.
        {"SecondaryLayer", {{"rangeHLS.x", 0.45}, {"middleHLS.z", 0}, {"rangeHLS.z", 0.1}}, true},
        {"Offset(Range)",
         {{"RangeHLS.x", 0.45}, {"SoftnessHLS.x", 0.03}, {"RangeHLS.y", 1}, {"middleHLS.z", 0}, {"RangeHLS.z", 0.1}},
         true,
         false},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(testing::Message() << "case " << &row - kCases);
        TwoEngines scene;
        scene.Show(stripes, 20, 35);
        CGxShaderParamStorage& layer = AddLayer(*scene.grading, row.shader, row.values);
        // A keyed pixel has to change in red, black included, or the comparison below could not
        // tell that it was taken. One list serves the different shaders.
        for (const auto& [name, value] :
             Values{{"enableHLS.y", 0}, {"Shadows.x", 0.2}, {"Highlights.x", -0.2}, {"offset.x", 0.2}})
            layer.SetDouble(name, value, "");
        ASSERT_TRUE(row.isOnDevice ? scene.RenderAlike() : scene.Render());
        // The middle row of each stripe: 3, 10, 17, 24 and 31. Only 31 lies in the green one.
        for (int y = 3; y < 35; y += 7) {
            // Compared exactly, since a pixel outside the key has to come through without even a
            // rounding error.
            const bool isTaken = At(*scene.output, 10, y)[0] != stripes(10, y)[0], isGreen = y > 28;
            EXPECT_EQ(isTaken, isGreen != row.takesGreys) << y;
        }
    }
}

// An identity table must give back its input to within 1e-6. That is finer than one step of the
// largest row, about 1.5e-5, so reading a neighbouring entry or missing the last one would show.
TEST_F(GpuLooks, WhiteStaysWhiteInIdentityTablesOfEverySize) {
    const auto identity = [](Color c) { return c; };
    for (const bool isCube : {true, false})
        for (const uint32_t size : {2u, 3u, 17u, 33u, 65u, 1000u, 65536u}) {
            // A cube holds size cubed entries: 65 makes about 275 thousand, while 1000 would make
            // a billion.
            if (isCube && size > 65) continue;
            const auto lut = MakeLUT(size, isCube, identity);
            TwoEngines scene;
            // Red stays at 1, the very end of the table, while green rises and blue falls from end
            // to end over the 21 columns.
            scene.Show([](int x, int) { return Color{1, x / 20.0f, 1 - x / 20.0f, 1}; }, 21, 3);
            scene.provider.SetLUT("lut", lut.get());
            ASSERT_TRUE(scene.RenderAlike("frame|lut|*lut", 1e-6f)) << size;
            EXPECT_TRUE(Shows(*scene.output, PainterOf(scene.input), 1e-6f)) << size;
        }
}

// Five sources of a table, each read with three settings for its look space: none, the same HLG
// that the scene works in, and PQ, which needs a conversion. The opacity of 0.75 adds a mix with
// the picture before the layer.
TEST_F(GpuLooks, LUTsOfEveryKindRenderAsOnTheCPU) {
    const auto bent = [](Color c) { return Color{c[0] * c[0], 0.5f * (c[1] + c[2]), 0.9f * c[2], 1}; };
    const auto row = MakeLUT(256, false, bent), cube = MakeLUT(9, true, bent), shaped = MakeLUT(5, true, bent);
    // Puts the row in front of this cube, so one lookup passes through both kinds of table.
    shaped->SetShaper(row.get());
    const std::string file = File("bent.cube", lut_testing::CubeFile(lut_testing::Bent, 5));
    for (const std::string name : {"row", "cube", "shaped", file.c_str(), "missing.cube"})
        for (const VmSDKGuid& look : {VmSDKGuid(), QB::kRec2100HLGSDKColorSpaceID, QB::kRec2100PQSDKColorSpaceID}) {
            SCOPED_TRACE(testing::Message() << name << ", look " << int{look.bytes[2]});
            Charts scene;
            scene.WorkIn(QB::kRec2100HLGSDKColorSpaceID);
            for (const auto& [key, lut] : {std::pair("row", &row), {"cube", &cube}, {"shaped", &shaped}})
                scene.provider.SetLUT(key, lut->get());
            CGxShaderParamStorage& layer = AddLayer(*scene.grading, "LUT");
            layer.SetString("LUT", CGxString(name), "");
            layer.SetString("LookColorSpace", GxGuidToString(std::bit_cast<SGxGUID>(look)), "");
            layer.SetOpacity(0.75f);

            const bool isMissing = name == "missing.cube";
            ASSERT_TRUE(scene.RenderOnDevice());
            // A table that cannot be found is noted in the grading, yet the render itself
            // succeeds, as the line before demands.
            EXPECT_EQ(scene.grading->nBadTexture != 0, isMissing);
            EXPECT_TRUE(scene.result->GetColorSpace() == QB::ColorSpaces::OR2100HLG);
            EXPECT_TRUE(scene.RenderAlike());
            // The operator list names the table directly instead of through a layer. This is
            // checked just for tables that exist.
            if (!isMissing) {
                EXPECT_TRUE(scene.RenderAlike(CGxString("frame|" + name + "|*lut")));
            }
        }
}

// The same path first holds a table that halves and then one that changes nothing. Tables kept
// under the path alone would go on halving.
TEST_F(GpuLooks, AFileThatWasWrittenAnewIsReadByWhoeverNamesItNext) {
    const auto halved = [](lut_testing::Color c) { return decltype(c){c[0] / 2, c[1] / 2, c[2] / 2}; };
    const auto kept = [](lut_testing::Color c) { return c; };
    const CGxString name(File("film.cube", lut_testing::CubeFile(halved, 2)));
    // Two gradings and one direct use, all naming the same file. "*later" is not rendered until
    // the file has been replaced.
    const CGxString operators[] = {"frame|*look", "frame|*later", "frame|" + name + "|*lut"};
    TwoEngines scene;
    const Grading later = NewGrading();
    scene.provider.bSetGradingStorage("*later", later.poGet());
    for (const Grading& grading : {scene.grading, later}) AddLayer(*grading, "LUT").SetString("LUT", name, "");
    // Checks that the engines agree, and that the CPU's picture is the ramp times the gain, which
    // tells which version of the file was read.
    const auto shows = [&](const CGxString& list, float gain) {
        EXPECT_TRUE(scene.RenderAlike(list));
        return Shows(*scene.output, RampTimes(gain), 0.01f);
    };
    EXPECT_TRUE(shows(operators[0], 0.5f) && shows(operators[2], 0.5f));
    lut_testing::Replace(mFolder / "film.cube", lut_testing::CubeFile(kept, 2));
    // The first grading is not asked again; the one not yet rendered and the direct use must both
    // see the new file.
    EXPECT_TRUE(shows(operators[1], 1) && shows(operators[2], 1));
}

/// Hard and soft edges, and fine stripes.
Color Scenery(int x, int y) {
    // The disc has a radius of 30 around (60, 50) and falls off softly: it is 0.5 at the radius
    // and almost 1 at the centre. Below row 60, 6 of every 24 columns are striped, and the wall
    // begins sharply after column 96.
    const float disc = 1 / (1 + std::exp((std::hypot(x - 60.f, y - 50.f) - 30) / 2));
    const float stripes = y > 60 && x % 24 < 6 ? 0.15f : 0, wall = x > 96 ? 0.3f : 0;
    return {0.2f + 0.5f * disc, 0.2f + 0.3f * disc + wall, 0.15f + stripes, 1};
}

/// Each pixel is the mean of `divisor` x `divisor`.
Painter Reduced(Painter paint, int divisor) {
    // Computed anew whenever a pixel is asked for, so with a divisor of 4 one pixel calls the
    // painter 16 times. The painter is copied, but what it refers to must still exist by then.
    return [=](int x, int y) {
        Color mean = {};
        for (int i = 0; i < divisor * divisor; ++i)
            for (int c = 0; c < 4; ++c)
                mean[c] += paint(x * divisor + i % divisor, y * divisor + i / divisor)[c] / (divisor * divisor);
        return mean;
    };
}

// The root of the summed squares over red, green and blue, without alpha. It is not divided by the
// number of pixels, so only distances between pictures of the same size can be compared.
float Distance(const Painter& a, const Painter& b, int width, int height) {
    float sum = 0;
    for (int i = 0; i < width * height; ++i)
        for (int c = 0; c < 3; ++c) sum += std::pow(a(i % width, i / width)[c] - b(i % width, i / width)[c], 2);
    return std::sqrt(sum);
}

// Treating the full picture and then reducing it is the ideal, and treating the reduced picture at
// a matching scale has to come near it. The permitted distance is a share of what the layer
// changes: with 0.1, a tenth of the distance between the reduced pictures with and without the
// layer.
TEST_F(GpuLooks, AProxyShowsTheReducedPictureOnBothEngines) {
    constexpr int kLength = 128;
    // What share of the layer's effect may differ. What 3 x 3 pixels do depends on where the reduction cuts them.
    const struct {
        const char* shader;
        float error;
        Values values;
    } kCases[] = {
        {"GaussianBlur", 0.4f, {{"Radius", 2}}},
        {"GaussianBlur", 0.5f, {{"Radius", 20}}},
        {"Soften", 0.8f, {{"Amount", 1}}},
        {"Sharpness", 0.7f, {{"Sharpness", 80}}},
        {"fxCrayonDrawing", 0.15f, {{"Strength", 0.9}}},
        {"fxEmboss", 0.1f, {{"Depth", 0.9}}},
        {"fxCopperplate", 0.1f, {{"Depth", 0.9}}},
        {"SecondaryLayer",
         0.1f,
         {{"enableHLS.x", 0},
          {"enableHLS.z", 0},
          {"middleHLS.y", 0.7},
          {"rangeHLS.y", 0.2},
          {"Blur", 6},
          {"Temp", 99}}},
        {"Secondary",
         0.1f,
         {{"MiddleHLS1.y", 0.45},
          {"RangeHLS1.x", 180},
          {"RangeHLS1.y", 0.1},
          {"RangeHLS1.z", 1},
          {"Blur", 3},
          {"gain.x", 2}}},
    };
    for (const auto& row : kCases) {
        TwoEngines scene;
        AddLayer(*scene.grading, row.shader, row.values);
        scene.Show(Scenery, kLength, kLength);
        ASSERT_TRUE(scene.Render());
        // Taken out of the scene, as the renders below replace its output and expected still reads
        // from this picture.
        const Picture full = std::move(scene.output);
        const Painter paint = [&](int x, int y) { return At(*full, x, y); };
        for (const int divisor : {2, 4}) {
            SCOPED_TRACE(testing::Message() << row.shader << " at 1 / " << divisor);
            const int length = kLength / divisor;
            const Painter expected = Reduced(paint, divisor), before = Reduced(Scenery, divisor);
            const float most = row.error * Distance(expected, before, length, length);
            scene.Show(before, length, length);
            // The two engines count the other way round: at half size the CPU takes 0.5 and the
            // device 2. So the scale has to be set anew before each of the two renders.
            scene.scale = 1.0 / divisor; // the CPU's unit
            ASSERT_TRUE(scene.Render());
            const auto ofCPU = [&](int x, int y) { return At(*scene.output, x, y); };
            EXPECT_LT(Distance(ofCPU, expected, length, length), most);
            scene.scale = divisor; // the device's
            ASSERT_TRUE(scene.RenderOnDevice());
            EXPECT_LT(Distance(PainterOf(scene.result), expected, length, length), most);
        }
    }
}

/// The library in parts, since a device takes a while over each program that it meets first.
class GpuTemplates : public Accelerated, public testing::WithParamInterface<int> {};
// Also the number of test instances, with the parameters 0 to 5. A part renders each sixth
// template.
constexpr int kTemplateParts = 6;

TEST_P(GpuTemplates, RenderAsOnTheCPUOrAreRefused) {
    // Sorted, so each part counts the templates in the same order, whatever order the directory
    // gives. Otherwise some could be skipped and others rendered twice.
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(test_support::BuildFolder() + "/Tinctora"))
        if (entry.path().extension() == ".gxtp") names.insert(entry.path().stem());
    // A wrong or empty folder would otherwise let the test pass without rendering anything.
    ASSERT_GT(names.size(), 80u);
    // Tells which templates the device must render. The two names at the top are accepted as they
    // are; for the rest, each pass in the list separated by semicolons has to have a kernel.
    const auto hasPrograms = [](CGxString passes) {
        if (passes == "ColorCurves" || passes == "GANTRIX.LUT.Adaptive") return true;
        for (CGxString pass; passes.bExtractToken(";", pass);)
            if (!poGxFindKernelCase(pass)) return false;
        return true;
    };
    // These take a table or curves, so changing their numbers may rightly leave the picture as it
    // was.
    const std::set<std::string> kNotOfNumbers = {"LUT", "ColorCurves", "ToneCurves", "RGBCurves"};

    int index = 0;
    for (const std::string& name : names) {
        // The index has moved on after this line, so the seed below is the template's position
        // plus one.
        if (index++ % kTemplateParts != GetParam()) continue;
        Charts scene;
        CGxShaderParamStorage& layer = AddLayer(*scene.grading, name.c_str());
        CGxSimpleTemplateParser::SCachedTemplate declared;
        // Begins as the template's own name, which stands if parsing does not put a list of passes
        // in its place.
        declared.sPasses = name.c_str();
        CGxSimpleTemplateParser().ProcessTemplate(
            CGxShaderManager::poGetInstance()->poFindTemplate(name.c_str())->psGetText(), &layer, &declared.oTextures,
            &declared.oLookupTables, nullptr, &declared.sPasses, &declared.fMinPixelSize);
        // Every number leaves its default, or the layer would be passed over.
        std::minstd_rand random(index);
        // Adds between 0.02 and 0.083 to each value that reads as a number, and leaves texts
        // alone.
        for (uint32_t i = 0; i < layer.nGetValueCount(); ++i)
            if (double number; layer.poGetValueAt(i)->sGetString().bGetDouble(number))
                layer.SetDouble(CGxString(layer.poGetValueAt(i)->sGetName()), number + 0.02 + random() % 64 / 1000.0,
                                "");

        if (!hasPrograms(declared.sPasses)) {
            // Without programs for its passes, the layer has to make the render fail; a picture
            // that silently lacks the layer would be wrong.
            EXPECT_FALSE(scene.RenderOnDevice()) << name;
        } else {
            EXPECT_TRUE(scene.RenderAlike()) << name;
            // A result that is still the input frame would mean the layer was passed over, and
            // then the agreement above says nothing.
            EXPECT_TRUE(scene.result != scene.input || kNotOfNumbers.contains(name)) << name;
        }
    }
}

// The range has to match the divisor in the test, or templates would go unrendered.
INSTANTIATE_TEST_SUITE_P(Some, GpuTemplates, testing::Range(0, kTemplateParts));

using ZelgradeOnGpu = Zelgrade;

// Runs the command line tool itself, first for a picture on both engines and then for three ways
// to fail.
TEST_F(ZelgradeOnGpu, GivesThePictureOfTheCPUOrOneLineOfWhyNot) {
    Shell("ffmpeg -v error -f lavfi -i testsrc2=s=64x36 -frames:v 1 -pix_fmt rgba in.png");
    const std::string expected = Grade("--set basic.Exposure=1"), got = Grade("--set basic.Exposure=1 --gpu 2>said");
    // The name of the device goes to the error stream, which keeps the picture on standard output
    // free of text.
    EXPECT_EQ(Contents("said"), "rendered on " + test_support::GetOpenCLDevice()->GetName() + "\n");
    // Four bytes for each of 64 x 36 pixels, 9216 in all. Checked first, since the loop indexes
    // both strings alike.
    ASSERT_TRUE(expected.size() == 4 * 64 * 36 && got.size() == expected.size());
    // A char may be signed, in which case 127 and 128 would seem 255 apart; hence the casts. One
    // step of 255 is allowed for rounding.
    for (size_t i = 0; i < got.size(); ++i) ASSERT_NEAR(uint8_t(got[i]), uint8_t(expected[i]), 1) << i;

    File("glow.look", "<look><shaders><shader><name>OverRangeGlow</name><parameters><x>1</x></parameters></shader>"
                      "</shaders></look>");
    // In turn: the OpenCL loader finds no driver in the folder it is pointed to, a layer has no
    // programs on the device, and a table does not exist. The second half of each row must occur
    // in the message.
    const std::pair<const char*, const char*> kFailures[] = {
        {"OCL_ICD_VENDORS=. zelgrade", "needs an OpenCL driver"},
        {"zelgrade --look glow.look", "the layer OverRangeGlow cannot be rendered"},
        {"zelgrade --lut none.cube", "none.cube"},
    };
    for (const auto& [command, part] : kFailures) {
        const std::string line = Shell(command + std::string(" in.png failed.png --gpu"));
        // The first line break has to be the last character, so the message is exactly one line.
        EXPECT_TRUE(mExitCode == 1 && line.find(part) != line.npos && line.find('\n') == line.size() - 1) << line;
        // A failed run must not leave a picture behind, not even a partial one.
        EXPECT_EQ(Contents("failed.png"), "");
    }
}

} // namespace
} // namespace LooksTest
} // namespace compositing_test
