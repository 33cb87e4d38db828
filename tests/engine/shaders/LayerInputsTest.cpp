/*
 * Checks what a layer gets before its shader runs: gradings and frames held by name, and option
 * bits that switch parts of a kernel on. The provider tests watch reference counts and a fake
 * cache to see when things are taken, awaited and released. The option test runs small scripts and
 * reads the bits from the resulting variables.
 */
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "grading/GxGradingParamStorage.h"
#include "services/GxScriptParser.h"
#include "shaders/GxFrameCache.h"
#include "shaders/GxLayerOptions.h"
#include "shaders/GxSimpleCompDataProvider.h"

#include <gtest/gtest.h>

namespace LayerInputsTest {
using namespace Tinctora;

namespace {

TEST(CompDataProvider, HoldsAGradingUnderTheFirstNameThatAsks) {
    const auto first = CGxRef<CGxGradingParamStorage>::Adopt(new CGxGradingParamStorage);
    const auto second = CGxRef<CGxGradingParamStorage>::Adopt(new CGxGradingParamStorage);
    {
        CGxSimpleCompDataProvider provider;
        // Null takes a name away, so it fails for a name that is not held. A held name, in
        // whatever case, refuses another grading until null has freed it.
        EXPECT_FALSE(provider.bSetGradingStorage("look", nullptr));
        EXPECT_TRUE(provider.bSetGradingStorage("look", first.poGet()));
        EXPECT_FALSE(provider.bSetGradingStorage("LOOK", second.poGet()));
        EXPECT_EQ(provider.poGetGradingStorage("Look"), first.poGet());
        EXPECT_FALSE(provider.bHasGradingStorage(second.poGet()));
        EXPECT_TRUE(provider.bSetGradingStorage("look", nullptr));
        EXPECT_TRUE(provider.bSetGradingStorage("look", second.poGet()));
        // Clearing the name gave up the provider's reference to first. The test and the provider
        // each hold one to second until the provider ends with the scope.
        EXPECT_EQ(first->nGetRefCount(), 1u);
        EXPECT_EQ(second->nGetRefCount(), 2u);
    }
    EXPECT_EQ(second->nGetRefCount(), 1u);
}

TEST(CompDataProvider, TellsOfAFrameThatLacksItsLogCurve) {
    CGxComplexFrameBuffer video, raw;
    video.oColorInfo.bHasMatrix = raw.oColorInfo.bCameraLog = true;
    CGxSimpleCompDataProvider provider;
    provider.bSetFrameBuffer("video", &video);
    EXPECT_FALSE(provider.bHasMarkedFrameBuffer());
    provider.bSetFrameBuffer("raw", &raw);
    EXPECT_TRUE(provider.bHasMarkedFrameBuffer());
}

/// Has "ready" at once, and any other frame when it is asked for the second time.
struct SlowCache final : IGxFrameCache {
    // The count ignores the name: the first call gives null and later ones the entry, so a
    // provider that asked just once would stay without its frame.
    const CGxFrameCacheEntry* poDeliver(const CGxString&, uint32_t) override { return ++asked < 2 ? nullptr : &entry; }
    const CGxFrameCacheEntry* poRegister(const CGxString& name, const CGxFrameBuffer*,
                                         const CGxPropertyList*) override {
        return name == "ready" ? &entry : nullptr;
    }
    void Release(const CGxFrameCacheEntry*) override { ++released; }

    CGxComplexFrameBuffer frame;
    CGxFrameCacheEntry entry{&frame};
    int asked = 0, released = 0;
};

TEST(CompDataProvider, WaitsForTheFramesOfItsCacheAndGivesThemTheirProperties) {
    SlowCache cache;
    {
        CGxSimpleCompDataProvider provider(&cache);
        auto properties = std::make_unique<CGxPropertyList>();
        properties->AddValue(std::make_unique<CGxValue>("Internal.AspectRatioCorrection", "2:1"));
        provider.bSetFrameBuffer("ready", nullptr);
        // poRegister gives null for this name, so the frame stays pending and its properties wait
        // until ResolvePendingFrames puts them on it.
        provider.bSetFrameBuffer("late", nullptr, std::move(properties));
        EXPECT_EQ(provider.poGetFrameBuffer("ready"), &cache.frame);
        EXPECT_EQ(provider.poGetFrameBuffer("late"), nullptr);

        provider.ResolvePendingFrames();
        EXPECT_EQ(provider.poGetFrameBuffer("late"), &cache.frame);
        EXPECT_EQ(cache.frame.oAspectRatioCorrection.dX, 2);
        EXPECT_TRUE(cache.frame.oProperties.poFind("Internal.AspectRatioCorrection")->bIsWeak());
    }
    // Both names got the same entry, yet it is released once for each of them.
    EXPECT_EQ(cache.released, 2);
}

TEST(LayerOptions, SwitchOnWhatHasLeftItsNeutralValue) {
    using Get = SGxKernelOptions (*)(const CGxScriptParser&);
    const Get basic1 = [](const CGxScriptParser& p) {
        return GxGetBasicCorrectionOptions(p, "VmColor.BasicCorrection");
    };
    const Get basic3 = [](const CGxScriptParser& p) {
        return GxGetBasicCorrectionOptions(p, "VmColor.BasicCorrection3");
    };
    const Get secondary = [](const CGxScriptParser& p) { return SGxSecondarySteps(p).gradeOptions; };
    // Tiny deviations from the neutral value are ignored: 1.0000000005 sets nothing, 1.000000002
    // does. Specular sets a bit here only together with HDR. For primaries it matters whether the
    // ranges agree: gamma 2 in all three gives 0x30, a change of gammaHigh.z alone 0x09.
    const struct {
        Get get;
        const char* script;
        uint32_t bits;
    } kCases[] = {
        {basic1, "Whites = 2;", 0x88},
        {basic3, "Whites = 2;", 0x80},
        {basic3, "Saturation = 1.0000000005; Specular = 2;", 0},
        {basic3, "Saturation = 1.000000002; Specular = 2; HDR = 1;", 0x51},
        {basic3, "tempTint = 1; Power = 2; Contrast = 1; Saturation = 0;", 0x2E},
        {GxGetLookOptions, "Fade = 0 - 1; Vibrance = 0 - 1;", 0x08},
        {GxGetLookOptions, "HighlightTint = 2; Fade = 1; Vibrance = 1; Saturation = 2;", 0x17},
        {GxGetPrimaryOptions, "a = 0;", 0},
        {GxGetPrimaryOptions, "gainLow = 2; gainMid = 2; gainHigh = 2;", 0x10},
        {GxGetPrimaryOptions, "gammaLow = 2; gammaMid = 2; gammaHigh = 2;", 0x30},
        {GxGetPrimaryOptions, "gammaHigh.z = 2;", 0x09},
        {GxGetPrimaryOptions, "postSaturationLMH.x = 1; postSaturationLMH.y = 1; postSaturationLMH.z = 2;", 0x201},
        {GxGetSimplePrimaryOptions, "gamma = 2; postsaturation = 2;", 0x5},
        {GxGetColorMatchOptions, "offsetMid.y = 1;", 1},
        {secondary, "Specular = 2; Contrast = 1;", 0x08},
        {secondary, "Specular = 2; HDR = 1;", 0x03},
    };
    for (const auto& row : kCases) {
        CGxScriptParser parser;
        ASSERT_TRUE(parser.bCompile(row.script) && parser.bRun()) << row.script;
        EXPECT_EQ(row.get(parser).nGetBits(), row.bits) << row.script;
    }

    CGxMetaDataStorage curves;
    // Keys read value@position: luma is the straight line and sets no bit, while blue ends at 0.9
    // and sets 4.
    curves.SetString("ToneCurvesLuma", "spline:0@0;1@1", "");
    curves.SetString("ToneCurvesBlue", "spline:0@0;0.9@1", "");
    EXPECT_EQ(GxGetToneCurveOptions(CGxScriptParser(), curves).nGetBits(), 4u);
}

} // namespace
} // namespace LayerInputsTest
