/*
 * Builds small resource packs with the project's Python script, opens them and checks the images,
 * fonts and raw data they give, including packs with damaged bytes. The later tests open the pack
 * of the build for the whole process and follow it through the style manager, the markup renderer
 * and text drawing. Tests that open that pack or depend on a first start run in a process of their
 * own, because such state would otherwise carry over from one test to the next.
 */
#include "text/GxResourceFile.h"

#include "Kestrel/Census.h"
#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "services/GxGlobalSettings.h"
#include "support/OwnProcess.h"
#include "support/Python.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "text/GxFont.h"
#include "text/GxStyleManager.h"
#include "text/GxTextElements.h"

#include <gtest/gtest.h>

#include <future>

namespace ResourcesTest {
namespace {

using namespace test_support;

/// Runs Python statements that know the pack script's names, and `write(name, bytes)`.
class Packs {
public:
    // Python reads two lines from its standard input, the script's path and the folder, and takes
    // over the script's names that have no leading underscore. The statements can therefore call
    // pack, image and font directly. ramp colours each pixel by its position, which IsRamp()
    // checks.
    explicit Packs(const std::string& statements) {
        Python("import runpy, sys\n"
               "script, folder = sys.stdin.read().split('\\n')\n"
               "globals().update({k: v for k, v in runpy.run_path(script).items() if k[0] != '_'})\n"
               "def write(name, data): open(folder + '/' + name, 'wb').write(data)\n"
               "def ramp(x, y): return (x, y, 77, 200)\n" +
                   statements,
               SourceFolder() + "/scripts/make-resource-pack\n" + mFolder.Path().string());
    }
    CGxString operator[](const char* name) const { return FromSystemPath(mFolder / name); }

private:
    TemporaryFolder mFolder;
};

CGxString BuiltPack() { return Tinctora::CGxGlobalSettings::poGetInstance()->sGetResourcesFolder() + "interface.gxrf"; }

// alpha is a parameter because ramp's 200 survives only in four-channel images; those packed with
// three channels come back with 255.
bool IsRamp(const CGxSimpleFrameBuffer* image, uint32_t width, uint32_t height, uint8_t alpha) {
    if (!image || image->nGetWidth() != width || image->nGetHeight() != height) return false;
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
            const uint8_t* const pixel = image->ppGetRows()[y] + 4 * x;
            if (pixel[0] != x || pixel[1] != y || pixel[2] != 77 || pixel[3] != alpha) return false;
        }
    return image->nGetChannelOrder() == GxFormat::kOrderRGB;
}

TEST(ResourcePack, GivesImagesAndOtherData) {
    // Names are compared without regard to case, and the first of two equal ones wins: four is 5
    // by 3, not 1 by 1. The first four bytes of a data entry are not part of the content, so
    // skiphello has size 5. Widths 1 to 5 with three channels give row lengths with each remainder
    // modulo 4.
    const Packs packs("write('a', pack([('SBMP', 'Four', image(5, 3, 4, ramp)), ('DATA', 'notes', b'skiphello'),"
                      "  ('DATA', 'NOTES', b'skipsecond'), ('JPEG', 'four@2x', image(10, 6, 4, ramp)),"
                      "  ('SBMP', 'FOUR', image(1, 1, 4, ramp)), ('SBMP', '_notfound', image(2, 2, 3, ramp))]"
                      "  + [('SBMP', f'three{w}', image(w, 3, 3, ramp)) for w in range(1, 6)]"
                      "  + [('what', 'n' * 32, b'skipend')]))");
    CGxResourceFile pack(packs["a"]);

    const CGxSimpleFrameBuffer* const plain = pack.poGetImage("four");
    ASSERT_TRUE(IsRamp(plain, 5, 3, 200));
    EXPECT_FALSE(plain->bDoubleResolution);
    EXPECT_EQ(plain->oProperties.nGetInt("Internal.FromResources"), 1);
    const CGxSimpleFrameBuffer* const twin = pack.poLoadImage("FOUR@2X");
    ASSERT_TRUE(IsRamp(twin, 10, 6, 200));
    EXPECT_TRUE(twin->bDoubleResolution && !twin->poHighDensityCompanion);
    // The image loaded by its own name must be the very object attached to the plain one, so both
    // ways lead to a single copy.
    EXPECT_EQ(plain->poHighDensityCompanion, twin);
    for (unsigned width = 1; width <= 5; ++width)
        EXPECT_TRUE(IsRamp(pack.poLoadImage("three" + CGxString(width)), width, 3, 255)) << width;
    EXPECT_EQ(pack.poLoadImage("notes"), nullptr);
    // poLoadImage() reports a missing image with null, whereas poGetImage() falls back to
    // _notfound, here 2 by 2 with three channels.
    EXPECT_TRUE(IsRamp(pack.poGetImage("notes"), 2, 2, 255));
    EXPECT_EQ(pack.poGetFont("any"), nullptr);

    char text[8] = "";
    EXPECT_EQ(pack.nGetResourceSize("Notes"), 5u);
    EXPECT_FALSE(pack.bReadResource(text, 6, "notes") || pack.bReadResource(text, 1, "four"));
    // Reading less than the entry holds is allowed, but the 6 bytes asked for above exceed its 5.
    // The zeroed buffer ends the four characters for the string comparison.
    EXPECT_TRUE(pack.bReadResource(text, 4, "notes"));
    EXPECT_STREQ(text, "hell");
    EXPECT_EQ(pack.nGetResourceSize(CGxString('n', 32)), 3u);
}

TEST(ResourcePack, RefusesWhatDoesNotLieInTheFile) {
    // patched() overwrites little-endian 32-bit words at a byte offset of the good pack, so the
    // offsets depend on the pack format and on these two entries staying as they are.
    const Packs packs("good = pack([('DATA', 'data', b'skip1234'), ('SBMP', 'image', image(2, 2, 3, ramp))])\n"
                      "def patched(at, *words): return good[:at] + struct.pack(f'<{len(words)}I', *words) + good[at + "
                      "4 * len(words):]\n"
                      "for name, data in dict(good=good, magic=patched(0, 1), version=patched(4, 101), index=good[:70],"
                      "  pixels=good[:-1], huge=patched(100, 1 << 31, 1 << 31), flat=patched(100, 0, 0xFFFFFFFF),"
                      "  backward=patched(88, 0), beyond=patched(88, 0xFFFFFFF0), wraps=patched(48, "
                      "0xFFFFFFFE)).items(): write(name, data)");
    struct Case {
        const char* file;
        uint32_t dataSize;
        bool hasImage;
    };
    // Damage costs no more than it has to: the word at 48 loses the data but not the image, those
    // at 100 the image but not the data, and a missing last byte just the image. Changes at 88
    // lose both.
    const Case cases[] = {{"good", 4, true},      {"missing", 0, false}, {"magic", 0, false}, {"version", 0, false},
                          {"index", 0, false},    {"pixels", 4, false},  {"huge", 4, false},  {"flat", 4, false},
                          {"backward", 0, false}, {"beyond", 0, false},  {"wraps", 0, true}};
    for (const Case& c : cases) {
        CGxResourceFile pack(packs[c.file]);
        EXPECT_EQ(pack.nGetResourceSize("data"), c.dataSize) << c.file;
        EXPECT_EQ(pack.poGetImage("image") != nullptr, c.hasImage) << c.file;
    }
}

TEST(ResourcePack, GivesFontsAndLeavesNothingBehind) {
    const Packs packs(
        "write('a', pack([('FONT', 'cut', font('DejaVuSans')[:5000])] + [('FONT', f, font(f)) for f in FONTS[:2]]))");
    // Creates the shared font object before the census, so that it does not count as something the
    // pack left behind.
    CGxFontura::oGetInstance();
    const kestrel::Census atStart = kestrel::TakeCensus();
    {
        CGxResourceFile pack(packs["a"]);
        EXPECT_EQ(pack.poGetFont("cut"), nullptr);
        CGxFont *const regular = pack.poGetFont("dejavusans"), *const bold = pack.poGetFont("DejaVuSans-Bold");
        ASSERT_TRUE(regular && bold);
        // A name that is not in the pack falls back to the regular font, unlike the cut entry,
        // which exists but cannot be loaded and gives null.
        EXPECT_EQ(pack.poGetFont("missing"), regular);
        EXPECT_GT(bold->ptTextExtent("Weight", 20).nWidth, regular->ptTextExtent("Weight", 20).nWidth);
    }
    EXPECT_EQ(kestrel::TakeCensus().objects, atStart.objects);
    EXPECT_EQ(kestrel::TakeCensus().references, atStart.references);
}

struct Renderer : CGxTextRenderer {
    using CGxTextRenderer::mRoot;
};

TEST(ResourcePack, OfTheBuildServesStylesMarkupAndText) {
    InProcessOfItsOwn([] {
        ASSERT_TRUE(CGxResourceFile::bOpenGlobal(BuiltPack()));
        const CGxStyleManager& style = *CGxStyleManager::poGetInstance();
        // Comparing with the regular font matters, because a missing bold or oblique font would
        // fall back to it and still not be null.
        ASSERT_TRUE(style.poFontRegular && style.poFontBold != style.poFontRegular &&
                    style.poFontOblique != style.poFontRegular);

        Renderer renderer;
        // The missing images still become objects through the pack's fallback image, and both are
        // the same one, as case does not count. A source without the res: prefix gives none, hence
        // two objects.
        renderer.Parse("<b>x</b>y<i>z<IMG src=RES:missing><IMG src=res:MISSING><IMG src=other>");
        const auto& paragraph = *renderer.mRoot->poCurrentParagraph;
        std::vector<CGxFont*> fonts;
        for (const CGxTextStyle& run : paragraph.oRuns) fonts.push_back(run.poFont);
        EXPECT_EQ(fonts, (std::vector{style.poFontBold, style.poFontRegular, style.poFontOblique}));
        ASSERT_EQ(paragraph.oObjects.size(), 2u);
        EXPECT_EQ(paragraph.oObjects[0].poObject, paragraph.oObjects[1].poObject);
        EXPECT_EQ(CGxResourceFile::poGetInstance()->poGetImage("x")->poHighDensityCompanion->nGetWidth(), 32u);

        // A line of DejaVu Sans is 2384 of 2048 units: 12 pixels at size 10, and 24 at twice the scale.
        for (const auto& [scale, gap] : {std::pair{1, 8}, {2, 15}}) {
            // y starts at 0, not at the rectangle's top, yet the result counts from the top at
            // 100.
            int32_t y = 0;
            renderer.mRoot->Layout({0, 100, 50, 150}, y, nullptr, true, scale);
            EXPECT_EQ(y, 100 + gap);
        }

        // What was handed out outlives the pack's turn.
        EXPECT_FALSE(CGxResourceFile::bOpenGlobal("nowhere"));
        EXPECT_EQ(paragraph.oObjects[0].poObject->nGetWidth(), 16u);
        const auto canvas = CGxSimpleFrameBuffer::poCreate(40, 40, 3, false);
        canvas->Fill(0);
        // Samples a pixel inside a full block drawn at size 40, which shows that the font still
        // draws after the failed open. The canvas has three bytes per pixel.
        canvas->DrawText("\u2588", {0, 0}, style.poFontRegular, 40, 0xFFFFFFFF);
        EXPECT_GT(canvas->ppGetRows()[20][3 * 10], 250);
    });
}

TEST(ResourcePack, OfTheProcessIsReadAgainOnlyWhileItIsEmpty) {
    InProcessOfItsOwn([] {
        const Packs packs("write('ready', pack([('SBMP', 'image', image(1, 1, 4, ramp))]))");
        EXPECT_FALSE(CGxResourceFile::bOpenGlobal(packs["late"]));
        EXPECT_FALSE(CGxResourceFile::bOpenGlobal(packs["late"]));
        std::filesystem::rename(ToSystemPath(packs["ready"]), ToSystemPath(packs["late"]));
        ASSERT_TRUE(CGxResourceFile::bOpenGlobal(packs["late"]));
        const CGxSimpleFrameBuffer* const image = CGxResourceFile::poGetInstance()->poGetImage("image");
        // A trailing backslash still names the open pack, and the unchanged image pointer shows
        // that it was not read again.
        EXPECT_TRUE(CGxResourceFile::bOpenGlobal(packs["late"] + "\\"));
        EXPECT_EQ(CGxResourceFile::poGetInstance()->poGetImage("image"), image);
        EXPECT_FALSE(CGxResourceFile::bOpenGlobal(packs["LATE"]));
    });
}

TEST(StyleManager, ReadsItsSettingsAndWithoutAPackStartsNothing) {
    InProcessOfItsOwn([] {
        CGxStorage& settings = *Tinctora::CGxGlobalSettings::poGetInstance()->poGetUserSettings();
        // The settings must be in place before the style manager is first asked for below, as it
        // takes them over when it starts.
        settings.SetBool("Application.ColorWheel.RedPointsUp", false);
        settings.SetDouble("ColorTransforms.PrinterLights.PointsPerFStop.Blue", 12);
        settings.SetDouble("ColorTransforms.PrinterLights.CodeValuesPerFStop.Green", 60);
        CGxTextRenderer().Parse("<b><IMG src=res:x>");
        EXPECT_EQ(kestrel::TakeCensus(), kestrel::Census());

        const CGxStyleManager& style = *CGxStyleManager::poGetInstance();
        EXPECT_FALSE(style.poFontRegular || style.bRedPointsUp);
        // Channel 7 is answered with the blue value, 12. For code values the result is points *
        // 1023 / code values per stop: red uses the defaults 8 and 90, green the 60 set above.
        EXPECT_EQ(style.dGetPrinterLightPoints(7, false), 12);
        EXPECT_EQ(style.dGetPrinterLightPoints(0, true), 8 * 1023 / 90.0);
        EXPECT_EQ(style.dGetPrinterLightPoints(1, true), 8 * 1023 / 60.0);
    });
}

TEST(StyleManager, KeepsBitmapPairsAndTellsItsListeners) {
    struct Listener final : IGxStyleAwareObject {
        void OnStyleChanged(uint32_t code) override { codes.push_back(code); }
        std::vector<uint32_t> codes;
    } listener;
    CGxStyleManager& style = *CGxStyleManager::poGetInstance();
    CGxSimpleFrameBuffer *bitmap = nullptr, *overlay = nullptr;
    const auto ask = [&](const CGxRect& area, uint8_t variant) -> std::string {
        bool isNew = false;
        return !style.bGetColorWheelBitmaps(area, variant, bitmap, overlay, isNew) ? "failed" : isNew ? "new" : "kept";
    };
    const CGxRect area{10, 20, 40, 60};
    EXPECT_EQ(ask(area, 0), "new");
    EXPECT_TRUE(bitmap != overlay && bitmap->nGetWidth() == 30 && overlay->nGetHeight() == 40);
    EXPECT_EQ(ask(area, 1), "new");
    // This area has the same size of 30 by 40 but another place, so the position is part of what
    // identifies a pair.
    EXPECT_EQ(ask({11, 20, 41, 60}, 0), "new");
    EXPECT_EQ(ask({9, 9, 0, 0}, 0), "failed");

    style.AddStyleAwareObject(&listener);
    // Registered twice, the listener must be removed twice: after the first removal it still hears
    // 260, and after the second the last change adds nothing. It has to be gone by the end, as it
    // is a local object and the manager outlives it.
    style.AddStyleAwareObject(&listener);
    style.SetColorWheelRedPointsUp(style.bRedPointsUp);
    EXPECT_EQ(ask(area, 0), "kept");
    style.SetColorWheelRedPointsUp(!style.bRedPointsUp);
    EXPECT_EQ(ask(area, 0), "new");
    style.RemoveStyleAwareObject(&listener);
    style.RefreshLUTList();
    style.RemoveStyleAwareObject(&listener);
    // The second real toggle also puts the setting back to its initial value for later tests in
    // this process.
    style.SetColorWheelRedPointsUp(!style.bRedPointsUp);
    EXPECT_EQ(listener.codes, (std::vector<uint32_t>{258, 258, 260}));
}

TEST(ResourceThreads, GetOneFont) {
    for (int round = 0; round < 10; ++round) {
        // A fresh pack in each round makes the four threads compete for the first load again. The
        // futures are declared after it, so they are destroyed, and their threads finished, before
        // the pack goes.
        CGxResourceFile pack(BuiltPack());
        std::vector<std::future<CGxFont*>> fonts;
        for (int i = 0; i < 4; ++i)
            fonts.push_back(std::async(std::launch::async, [&] { return pack.poGetFont("DejaVuSans"); }));
        for (auto& font : fonts) EXPECT_EQ(font.get(), pack.poGetFont("DejaVuSans"));
    }
}

} // namespace
} // namespace ResourcesTest
