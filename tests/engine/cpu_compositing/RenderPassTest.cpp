/*
 * Checks what a program of operators separated by bars makes of its pictures, first in single
 * renders by the engine and then in whole compositions. A test usually builds a scene, sets its
 * frame, size or bank, renders, and compares the output pixel by pixel with a painter, a formula
 * for the colour expected at x and y. Numbers of errors, counts of passes and outputs that must
 * stay untouched are checked alongside. The later tests paint pixels that encode their own place,
 * so that crops, fits and proxies can be compared at any size.
 */
#include "Scene.h"
#include "cpu_compositing/GxRenderComposition.h"
#include "cpu_compositing/Operand.h"
#include "foundation/GxThread.h"
#include "frame_buffers/FrameBufferCodes.h"
#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "grading/GxFraming.h"
#include "masks/GxFloatingWindow.h"
#include "support/TemporaryFolder.h"

#include <fstream>

namespace compositing_test {
namespace RenderPassTest {
namespace {

using Engine = IGxCompositingEngine;

constexpr Color kGlass = {0.8f, 0.4f, 0.2f, 0.5f};
Color Wide(int x, int y) { return {0.01f * x, 0.02f * y, 0.5f, 1}; }

// Mixes the ramp, as the picture below, with the glass, as the one above. The channel is passed
// along because alpha can follow another rule than the colours, as it does for *over.
Painter EachChannel(const std::function<float(float below, float above, int channel)>& mix) {
    return [mix](int x, int y) {
        Color color = Ramp(x, y);
        for (int c = 0; c < 4; ++c) color[c] = mix(color[c], kGlass[c], c);
        return color;
    };
}

/// With "glass" of the render size, "small" and "wide" of others, the LUT "swap", and gradings that halve and triple.
struct FullScene : Scene {
    FullScene() {
        provider.bSetFrameBuffer("glass", glass.get());
        provider.bSetFrameBuffer("small", small.get());
        provider.bSetFrameBuffer("wide", wide.get());
        provider.bSetFrameBuffer("empty", &empty);
        provider.SetLUT("swap", swap.get());
        // Only here does *look get a layer. In a plain Scene its grading is empty, so a test that
        // expects *look to halve the ramp needs a FullScene.
        AddGain(*grading, 0.5);
        // The three gradings hold the same values and differ in the name of their shader alone.
        // *triple renders, while *unknown and *marker serve the test of failures, where they give
        // 13 and 12.
        for (const auto& [name, shader] : {std::pair("*triple", "Gain"), {"*unknown", "None"}, {"*marker", "__Odd"}}) {
            const Grading more = NewGrading();
            AddLayer(*more, shader, {{"gain.x", 3}, {"gain.y", 3}, {"gain.z", 3}});
            provider.bSetGradingStorage(name, more.poGet());
        }
    }

    Picture glass = Paint(Flat(kGlass)), small = Paint(Flat(kGlass), 4, 2), wide = Paint(Wide, kWidth + 6, kHeight + 4);
    CGxComplexFrameBuffer empty;
    std::unique_ptr<CGx3DLUT> swap = MakeLUT(5, true, SwapRedAndBlue);
};

// The operators work on a stack, and the operand at its bottom is the one shown: frame|glass shows
// the frame, and ?|frame leaves the output as it was because its bottom is missing. Empty tokens
// and the case of letters make no difference.
TEST(RenderPass, EveryTokenGivesItsPicture) {
    // A picture of another size is centred, not scaled: the 4 by 2 picture starts at (20 - 4) / 2
    // = 8 and (12 - 2) / 2 = 5.
    const auto inMiddle = [](Painter outside) {
        return [=](int x, int y) { return x >= 8 && x < 12 && y >= 5 && y < 7 ? kGlass : outside(x, y); };
    };
    const Painter mirrored = [](int x, int y) { return Ramp(kWidth - 1 - x, y); };
    // The wide picture has 6 columns and 4 rows too many, so its first 3 columns and 2 rows fall
    // outside the output.
    const Painter wideMiddle = [](int x, int y) { return Wide(x + 3, y + 2); };
    const struct {
        const char* operators;
        // For *over 0.6 the glass weighs its alpha times the amount, 0.5 * 0.6 = 0.3. *overp 0.6
        // weakens the frame by the same 0.3 but adds the glass in full, so alpha becomes 0.7 + 0.5
        // = 1.2 and is not clamped. *fade 0.25 does not weigh by alpha and moves each channel a
        // quarter of the way.
        Painter expected;
        // A grading, a LUT and a blend of two pictures cost one pass each. Placing, flipping and
        // filling with a colour cost none, and neither does a blend that lacks an input.
        uint32_t passes;
        float tolerance = 1e-5f;
    } kCases[] = {
        {"||FRAME||*mask7|*opxform|*noop|*readout|", Ramp, 0},
        {"frame|glass", Ramp, 0},
        {"?|frame", Flat(Scene::kUntouched), 0},
        {"*mask", Flat(Scene::kUntouched), 0},
        {"small", inMiddle(Flat({})), 0},
        {"wide", wideMiddle, 0},
        {"*rgb1,0,0.5,1", Flat({1, 0, 0.5f, 1}), 0},
        {"*RGB0.25,x,2", Flat({0.25f, 0.25f, 2, 2}), 0},
        {"frame|*look|*triple", RampTimes(1.5f), 2},
        {"frame|*flip", mirrored, 0},
        {"frame|*FlipV", [](int x, int y) { return Ramp(x, kHeight - 1 - y); }, 0},
        {"?|*flip|*look|frame|*over 0.5", Ramp, 0},
        {"frame|?|*over 0.5", Ramp, 0},
        {"frame|glass|*over", Ramp, 1},
        {"frame|glass|*over 0.6", EachChannel([](float b, float a, int c) { return c == 3 ? 1 : b + (a - b) * 0.3f; }),
         1},
        {"*rgb0,0,0,0.5|glass|*over 1", Flat({0.4f, 0.2f, 0.1f, 0.75f}), 1},
        {"frame|glass|*overp 0.6", EachChannel([](float b, float a, int) { return 0.7f * b + a; }), 1},
        {"frame|glass|*fade 0.25", EachChannel([](float b, float a, int) { return b + (a - b) / 4; }), 1},
        {"frame|small|*fade 1", inMiddle(Ramp), 1},
        {"small|frame|*fade 0", inMiddle(Flat({})), 1},
        {"frame|wide|*fade 1", wideMiddle, 1},
        {"wide|frame|*fade 0", wideMiddle, 1},
        {"frame|frame|*look|*fade 0.5", RampTimes(0.75f), 2},
        {"frame|*push|*look|*pop|*triple|*fade 0.2", RampTimes(1), 3},
        {"frame|*look|*push|*triple|*pop|*fade 0.5", RampTimes(1), 3},
        // Inputs that are the same are rendered once, and one that only waits is passed over unless forced.
        {"frame|*push|*look|*pop|*look|*fade 0.5", RampTimes(0.5f), 1},
        {"frame|*push|*look|*pop|*noop|*fade 1", RampTimes(0.5f), 1},
        {"frame|*push|*noop|*pop|*look|*fade 0", RampTimes(0.5f), 1},
        {"frame|*push|*look|*pop|*noop|*fade! 0.5", RampTimes(0.75f), 2},
        {"frame|*push|*noop|*pop|*overp! 1", Ramp, 0},
        {"frame|*push|*flip|*pop|*fade 1", Ramp, 1},
        {"frame|*look|*push|*flip|*pop|*fade 1", RampTimes(0.5f), 2},
        {"frame|*look|*push|*pop|*flip|*fade 0", RampTimes(0.5f), 2},
        {"frame|SWAP|*lut", [](int x, int y) { return SwapRedAndBlue(Ramp(x, y)); }, 1, 2e-3f},
        {"frame|*look|swap|*lut", [](int x, int y) { return SwapRedAndBlue(Times(Ramp(x, y), 0.5f)); }, 2, 2e-3f},
    };
    // *pop puts what *push has kept on top of the stack. In frame|*push|*look|*pop|*triple|*fade
    // 0.2 the halved ramp lies below the tripled one, which gives 0.5 + 0.2 * (3 - 0.5) = 1. With
    // *noop in place of *triple the upper input has had nothing done to it, so even *fade 1 shows
    // the halved ramp; *fade! 0.5 counts both and gives 0.5 + 0.5 * (1 - 0.5) = 0.75.
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.operators);
        // Each row needs a new scene, since some rows pass only if the output still holds the
        // colour it was painted with.
        FullScene scene;
        EXPECT_TRUE(scene.Render(row.operators)) << scene.engine.eGetLastError();
        EXPECT_TRUE(Shows(*scene.output, row.expected, row.tolerance));
        EXPECT_EQ(scene.engine.nGetKernelPassCount(), row.passes);
        // The tolerance is 0 because a render must not write to its source, not even where it
        // flips or grades it.
        EXPECT_TRUE(Shows(*scene.frame, Ramp, 0));
    }
}

TEST(RenderPass, AFailureHasItsNumberAndLeavesTheOutputAlone) {
    const test_support::TemporaryFolder folder;
    // A 3D table of size 2 needs 2 * 2 * 2 = 8 rows of three numbers. This one stops after two
    // numbers, so it is found but cannot be read.
    std::ofstream(folder / "bad.cube") << "LUT_3D_SIZE 2\n0 0\n";
    // The number depends on who asks, not just on what is wrong. The LUT "swap" in the place of a
    // picture gives 21 as the result, 12 under a grading, 11 as an input of *over and 17 under a
    // stretch.
    const std::pair<CGxString, uint32_t> kCases[] = {
        {"", 1},
        {"frame|*stretchleft", 2},
        {"frame|*stretchleft 1.5", 2},
        {"frame|*stretchmiddle 0.5", 2},
        {"*push", 3},
        {"frame|*push|*pop|*pop", 4},
        {"swap|*lut", 5},
        {"*fwindow1", 5},
        {"frame|*nothing", 6},
        {"frame|*fwindow1", 8},
        {"*look", 9},
        {"frame|*over", 10},
        {"?|*stretchtop 0.5", 10},
        {"frame|swap|*over 1", 11},
        {"swap|*look", 12},
        {"frame|*marker", 12},
        {"frame|*unknown", 13},
        {"frame|glass|*lut", 14},
        {"frame|?|*lut", 14},
        {"frame|" + FromSystemPath(folder / "bad.cube") + "|*lut", 15},
        {"nothing", 17},
        {"swap|*stretchleft 0.5", 17},
        {"swap", 21},
        {"empty", 21},
    };
    // All rows share one scene, so anything that a failed render left behind would disturb the
    // rows after it.
    FullScene scene;
    for (const auto& [operators, error] : kCases) {
        SCOPED_TRACE(operators.View());
        EXPECT_FALSE(scene.Render(operators));
        EXPECT_EQ(scene.engine.eGetLastError(), error);
        EXPECT_TRUE(Shows(*scene.output, Flat(Scene::kUntouched), 0));
    }
    // A missing target gives the same number as an empty program.
    EXPECT_FALSE(scene.RenderInto("frame", nullptr));
    EXPECT_EQ(scene.engine.eGetLastError(), 1u);
    // A render that succeeds sets the last error back to 0, and the engine still works after all
    // these failures.
    EXPECT_TRUE(scene.Render());
    EXPECT_EQ(scene.engine.eGetLastError(), 0u);
}

TEST(RenderPass, ALUTFileIsLoadedOnce) {
    const test_support::TemporaryFolder folder;
    // The two rows are the ends of a line from 0 to 0.5, so values between them come out halved.
    std::ofstream(folder / "half.cube") << "LUT_1D_SIZE 2\n0 0 0\n0.5 0.5 0.5\n";
    const CGxString operators = "frame|" + FromSystemPath(folder / "half.cube") + "|*lut";
    Scene scene;
    // The file is gone after the first turn, so the second render can succeed only with the table
    // that the engine has kept. Removing it again in the second turn does nothing.
    for (int render = 0; render < 2; ++render) {
        ASSERT_TRUE(scene.Render(operators));
        EXPECT_TRUE(Shows(*scene.output, RampTimes(0.5f), 2e-3f));
        std::filesystem::remove(folder / "half.cube");
    }
}

TEST(RenderPass, TheOutputKeepsItsFormatAndTheCallersMemory) {
    FullScene scene;
    std::vector<float> memory(4 * kWidth * kHeight);
    CGxComplexFrameBuffer blueFirst = GxLayPictureOver(memory.data(), memory.size() * sizeof(float), scene.size,
                                                       {GxFormat::kRGBA, GxFormat::kFloat, GxFormat::kOrderBGR});
    ASSERT_TRUE(scene.RenderInto("frame|*look", &blueFirst));
    // The caller's memory starts with the bottom row and with blue: Ramp(0, 11) has a blue of 0.9
    // - 0.11 = 0.79, which *look halves to 0.395.
    EXPECT_FLOAT_EQ(memory[0], Ramp(0, kHeight - 1)[2] / 2);

    const auto canvas = CGxSimpleFrameBuffer::poCreate(kWidth, kHeight, 4, false);
    ASSERT_TRUE(scene.RenderInto("frame", canvas.get()));
    scene.provider.bSetFrameBuffer("canvas", canvas.get());
    // The canvas is source and target at once. It must end up halved once, with no pixel read
    // after it has been overwritten.
    ASSERT_TRUE(scene.RenderInto("canvas|*look", canvas.get()));
    ASSERT_TRUE(scene.Render("canvas"));
    // The canvas is rounded to steps of 1 / 255 twice, once for each render into it, hence a
    // tolerance wider than one rounding.
    EXPECT_TRUE(Shows(*scene.output, RampTimes(0.5f), 1.5f / 255));

    ASSERT_TRUE(scene.RenderInto("frame|*look", scene.frame.get()));
    EXPECT_TRUE(Shows(*scene.frame, RampTimes(0.5f)));
}

TEST(RenderPass, ProxiesAndNarrowPixelsAreFittedToTheRenderSize) {
    Scene scene;
    // The ramp is linear, so the mean of two pixels on a diagonal is the mean of all four. At x =
    // 3 red is (0.28 + 0.31) / 2 = 0.295. Alpha is 1 everywhere and is left out.
    const auto half = [](int x, int y) { // whose pixels lie amid four of the ramp's
        Color color = Ramp(2 * x, 2 * y);
        for (int c = 0; c < 3; ++c) color[c] = (color[c] + Ramp(2 * x + 1, 2 * y + 1)[c]) / 2;
        return color;
    };
    scene.SetFrame(Paint(half, kWidth / 2, kHeight / 2));
    // The small frame is declared to stand for one of the full size, so it is enlarged where an
    // ordinary small picture would just be centred.
    scene.frame->oRenderSize = {{}, kWidth, kHeight};
    ASSERT_TRUE(scene.Render("frame"));
    // The margin leaves out the edges, where enlarging has no neighbours on one side to blend
    // with.
    EXPECT_TRUE(Shows(*scene.output, Ramp, 0.01f, 4));

    scene.SetFrame(Paint(half, kWidth / 2, kHeight / 2));
    // Here no render size is given. A pixel that counts as 2 by 2 must lead to the same
    // enlargement.
    scene.frame->oAspectRatioCorrection = {2, 2, true};
    ASSERT_TRUE(scene.Render("frame"));
    EXPECT_TRUE(Shows(*scene.output, Ramp, 0.01f, 4));
}

TEST(RenderPass, TheCropOfAGeometryKeepsAPartOfTheRenderArea) {
    const Picture frame = Paint(Ramp);
    CGxCPUCompositingEngine::COperand operand(*frame);
    CGxString crop = "l8 t2 w10 h4", error;
    uint32_t position;
    ASSERT_TRUE(operand.oGeometry.crop.bParse(crop, position, error));
    ASSERT_TRUE(operand.Resolve({kWidth, kHeight}));
    // The crop tells where in the render area the picture appears, and the frame is centred in
    // that part. The part of 10 by 4 starts at pixel (20 - 10) / 2 = 5 and (12 - 4) / 2 = 4 of the
    // frame, so output (8, 2) shows frame (5, 4).
    const auto middleOfFrame = [](int x, int y) {
        return x >= 8 && x < 18 && y >= 2 && y < 6 ? Ramp(x - 8 + 5, y - 2 + 4) : Color{};
    };
    EXPECT_TRUE(Shows(*operand.poGetPicture(), middleOfFrame));
}

TEST(RenderPass, AMosaicIsDevelopedBeforeAnythingElseIsDoneToIt) {
    FullScene scene;
    // Cells are 0.2 where x and y are even, 0.4 where one is odd and 0.6 where both are. Read as
    // RGGB that is a flat red of 0.2, green of 0.4 and blue of 0.6. Mirroring the 20 columns first
    // would bring a cell of 0.4 to the place of a red one and change the colour.
    const auto cells = [](int x, int y) { return Color{0.2f + 0.2f * (x % 2 + y % 2)}; };
    scene.SetFrame(Paint(cells, kWidth, kHeight, {GxFormat::kIntensity, GxFormat::kFloat, GxFormat::kOrderRGB}));
    scene.frame->oColorInfo = {.bBayer = true, .nBayerPattern = GxBayerPattern::kRGGB};
    const Color developed = At(*scene.frame->poDeBayer(nullptr, nullptr), 10, 6);
    // Were the developed colour grey, swapping red and blue would not show, and a mosaic treated
    // as a plain grey picture might pass.
    ASSERT_GT(developed[2], 2 * developed[0]);
    const std::pair<const char*, Color> kCases[] = {
        {"frame", developed},
        {"frame|*flip", developed},
        {"frame|*stretchleftH 0.5", developed},
        {"frame|*look", Times(developed, 0.5f)},
        {"glass|frame|*fade 1", developed},
        {"frame|swap|*lut", SwapRedAndBlue(developed)},
    };
    for (const auto& [operators, color] : kCases) {
        ASSERT_TRUE(scene.Render(operators)) << operators;
        EXPECT_TRUE(Shows(*scene.output, Flat(color), 2e-3f, 4)) << operators;
        EXPECT_FALSE(scene.output->oColorInfo.bBayer) << operators;
    }
}

TEST(RenderPass, AStretchPutsOneSideOfACutIntoAHalfOfThePicture) {
    // Red is x / 80 and green y / 80. `at` is looked at, and shows the frame's pixel `from`.
    constexpr int kSide = 80;
    // A cut at 0.25 leaves columns 0 to 20 on the left. *stretchleft puts them into the middle
    // half, columns 20 to 60, so the centre of pixel 30 looks at (30.5 - 20) / 2 = 5.25, which is
    // pixel 4.75. The H form spreads them over all 80 columns: 30.5 / 4 = 7.625, pixel 7.125. On
    // the right 60 columns share the middle half: 20 + 10.5 * 1.5 = 35.75, pixel 35.25.
    const struct {
        const char* token;
        GxPoint at;
        GxVector2 from;
    } kCases[] = {
        {"*stretchleft 0.25", {30, 20}, {4.75, 20}},   {"*stretchLeftH 0.25", {30, 20}, {7.125, 20}},
        {"*stretchright 0.25", {30, 20}, {35.25, 20}}, {"*stretchtop 0.5", {20, 70}, {20, 50}},
        {"*stretchbottom 0.5", {20, 10}, {20, 30}},
    };
    for (const auto& row : kCases) {
        Scene scene;
        scene.size = {kSide, kSide};
        scene.SetFrame(Paint([](int x, int y) { return Color{1.f * x / kSide, 1.f * y / kSide, 0, 1}; }, kSide, kSide));
        scene.output = Paint(Flat({}), kSide, kSide);
        ASSERT_TRUE(scene.Render(CGxString("frame|") + row.token));
        const Color shown = At(*scene.output, row.at[0], row.at[1]);
        // Red times the side gives back the column that was sampled, so the tolerance is a fifth
        // of a pixel.
        EXPECT_NEAR(shown[0] * kSide, row.from[0], 0.2) << row.token;
        EXPECT_NEAR(shown[1] * kSide, row.from[1], 0.2) << row.token;
    }
}

TEST(RenderPass, AFloatingWindowBlanksTheEdgesOfItsEye) {
    Scene scene;
    const auto window = CGxRef<CGxFloatingWindow>::Adopt(new CGxFloatingWindow);
    for (const uint32_t corner : {CGxFloatingWindow::kTopLeft, CGxFloatingWindow::kBottomLeft})
        window->SetValue(corner, 25);
    scene.provider.bSetFloatingWindow(window->sGetName(), window.poGet());
    ASSERT_TRUE(scene.Render("frame|" + window->sGetName()));
    EXPECT_EQ(At(*scene.output, 3, 5)[0], 0);
    EXPECT_FLOAT_EQ(At(*scene.output, 7, 5)[0], Ramp(7, 5)[0]);

    // Its edges are those of what is delivered.
    scene.SetFrame(Paint(Ramp, kWidth + 8, kHeight + 2));
    // The larger frame is cut by 4 columns and 1 row at its start, so output (7, 5) shows frame
    // (11, 6). The blank edge must still be at column 3 of the output, not of the frame.
    ASSERT_TRUE(scene.Render("frame|" + window->sGetName()));
    EXPECT_EQ(At(*scene.output, 3, 5)[0], 0);
    EXPECT_FLOAT_EQ(At(*scene.output, 7, 5)[0], Ramp(11, 6)[0]);
}

class Reader : public CGxThread {
public:
    explicit Reader(std::function<void(Reader&)> body) : mBody(std::move(body)) {}
    // The wait has to be here and not in the base class: by the time a base destructor runs, mBody
    // is destroyed, and the thread may still be using it.
    ~Reader() override { bWait(); }

private:
    void Run() override { mBody(*this); }
    const std::function<void(Reader&)> mBody;
};

TEST(RenderPassThreads, AReadoutGetsThePictureAtItsPlaceInTheProgram) {
    FullScene scene;
    std::vector<float> seen;
    // The body runs on the reader's thread, once for each readout. What it captures is declared
    // before the reader and so outlives it.
    Reader reader([&](Reader& self) { seen.push_back(At(*scene.engine.poGetReadoutBuffer(&self, 3), 0, 0)[0]); });
    scene.engine.SetReadoutThread(&reader, 3, 1);
    // The buffer is handed out only for the number that the thread was registered with, here 3.
    EXPECT_EQ(scene.engine.poGetReadoutBuffer(&reader, 2), nullptr);

    const char* const operators = "frame|*readout|*look|*READOUT|*triple";
    // The reader is registered for bank 1. The first render has another bank and the second has
    // readouts turned off, so both values seen come from the third. The output is the same in all
    // three.
    for (const auto& [bank, useReadout] : {std::pair(0, true), {1, false}, {1, true}}) {
        scene.bank = bank;
        scene.useReadout = useReadout;
        ASSERT_TRUE(scene.Render(operators));
        EXPECT_TRUE(Shows(*scene.output, RampTimes(1.5f)));
    }
    // The last readout may still be running when the render returns, so the values are safe to
    // compare only after this wait.
    reader.bWait();
    EXPECT_EQ(seen, (std::vector<float>{Ramp(0, 0)[0], Ramp(0, 0)[0] / 2}));
}

TEST(RenderPassThreads, AnotherThreadCancelsARender) {
    FullScene scene;
    // The cancel comes from the readout's own thread while the render is under way, so no timing
    // is needed to hit it.
    Reader canceller([&](Reader&) { scene.engine.Cancel(); });
    scene.engine.SetReadoutThread(&canceller, 0, 0);
    // The second readout waits for the thread that the first has started.
    EXPECT_FALSE(scene.Render("frame|*readout|*readout|*look"));
    EXPECT_EQ(scene.engine.eGetLastError(), Engine::kCancelled);
    EXPECT_TRUE(Shows(*scene.output, Flat(Scene::kUntouched), 0));
    canceller.bWait();
    // A cancel ends the render it meets and does not carry over to the next.
    EXPECT_TRUE(scene.Render());
}

// A whole composition

CGxResampleSpecification SizeOf(CGxString text) {
    uint32_t position;
    CGxString error;
    return *CGxResampleSpecification::poParse(text, position, error);
}

// Uses only the engine and the provider of the scene; its size, scale, bank and output play no
// part. Without a size the composition chooses its own, and a failed one gives null.
Picture Compose(Scene& scene, CGxString operators, const char* size = nullptr) {
    const CGxResampleSpecification resample = size ? SizeOf(size) : CGxResampleSpecification();
    auto result = poGxRenderComposition(&scene.engine, operators, &scene.provider, true, 1, nullptr,
                                        size ? &resample : nullptr, false, false);
    return Picture(poGxCast<CGxComplexFrameBuffer>(result.release()));
}

GxPoint Size(const Picture& picture) {
    return picture ? GxPoint{int(picture->nGetWidth()), int(picture->nGetHeight())} : GxPoint{};
}

TEST(Composition, TakesItsOperatorsFromTheProviderAndItsSizeFromTheFirstFrame) {
    FullScene scene;
    scene.frame->oProperties.AddValue(std::make_unique<CGxValue>("Reel", "A001"));
    // An empty program makes the composition use this list. Its two parts are joined, and *over
    // with nothing below gives the frame, which *look then halves.
    scene.provider.SetOperatorList("?|frame|*over", "|*look", 0);
    Picture result = Compose(scene, "");
    ASSERT_EQ(Size(result), scene.size);
    EXPECT_TRUE(Shows(*result, RampTimes(0.5f)));
    EXPECT_EQ(result->oProperties.sGetString("Reel"), "A001");
    EXPECT_EQ(Compose(scene, "frame|*nothing"), nullptr);

    // With no frame to take a size from, the picture is 1920 by 1080. A missing frame gives an
    // empty picture here, whereas the engine alone fails with 17; an unknown operator fails in
    // both.
    for (const auto& [operators, color] : {std::pair("nothing", Color{}), {"*rgb1,0,0,1|*look", {0.5f, 0, 0, 1}}}) {
        result = Compose(scene, operators);
        ASSERT_EQ(Size(result), (GxPoint{1920, 1080}));
        EXPECT_EQ(At(*result, 1919, 1079), color);
    }

    scene.frame->oProperties.AddValue(std::make_unique<CGxValue>("Internal.RenderSize", "HalfW"));
    EXPECT_EQ(Size(Compose(scene, "frame")), (GxPoint{kWidth / 2, kHeight}));
}

TEST(Composition, AFrameThatFillsTheAreaKeepsItsPixelsWhateverTheirShape) {
    for (const SGxAspectRatioCorrection aspect : {SGxAspectRatioCorrection{4.0 / 3, 1, true}, {0.9, 1.1, true}})
        for (const double scale : {1.0, 0.5})
            for (const uint32_t nominal : {0, 1, 2}) {
                Scene scene;
                scene.scale = scale;
                // A nominal factor of 0 leaves the render size unset, 1 states the frame's own
                // size and 2 makes the frame a proxy at half size.
                scene.frame->oRenderSize = {{}, nominal * kWidth, nominal * kHeight};
                scene.frame->oAspectRatioCorrection = aspect;
                const Picture small = Paint(Flat({1, 1, 1, 1}), 4, 4);
                small->oAspectRatioCorrection = aspect;
                scene.provider.bSetFrameBuffer("small", small.get());
                ASSERT_TRUE(scene.Render("frame"));
                EXPECT_TRUE(Shows(*scene.output, Ramp, 0));
                // A frame with a nominal factor of 2 would be composed at 40 by 24, so its pixels
                // could not be compared one to one.
                if (nominal <= 1) {
                    EXPECT_TRUE(Shows(*Compose(scene, "frame"), Ramp, 0));
                }
                // What lies on it has pixels of the same shape.
                ASSERT_TRUE(scene.Render("frame|small|*fade 1"));
                if (scale == 1) {
                    EXPECT_TRUE(Shows(*scene.output, [](int x, int y) {
                        return x >= 8 && x < 12 && y >= 4 && y < 8 ? Color{1, 1, 1, 1} : Ramp(x, y);
                    }));
                }
            }
}

TEST(Composition, AProxyIsRenderedAtItsOwnSizeWhenThatIsEnough) {
    Scene scene;
    scene.frame->oRenderSize = {{}, 4 * kWidth, 4 * kHeight};
    // A quarter of 80 by 48 is 20 by 12, the proxy's own size, so its pixels must arrive unchanged
    // and the tolerance is 0.
    const Picture quarter = Compose(scene, "frame", "W25% H25%");
    ASSERT_EQ(Size(quarter), scene.size);
    EXPECT_TRUE(Shows(*quarter, Ramp, 0));

    for (const auto& [size, expected] : {std::pair<const char*, GxPoint>(nullptr, {80, 48}), {"30 18", {30, 18}}}) {
        const Picture result = Compose(scene, "frame", size);
        ASSERT_EQ(Size(result), expected);
        // Red depends on x alone, so row 0 will do. Pixel 40 of 80 lies at 40.5 / 4 - 0.5 = 9.625
        // in the proxy, a red of 0.389 against 0.4 at column 10, which is why 0.02 is allowed.
        EXPECT_NEAR(At(*result, expected[0] / 2, expected[1] / 2)[0], Ramp(kWidth / 2, 0)[0], 0.02);
    }
}

TEST(Composition, AFramingCropsAndFitsThePictureIntoTheTarget) {
    Scene scene;
    const auto framing = CGxRef<CGxFraming>::Adopt(new CGxFraming);
    framing->isEnabled = true;
    CGxString crop = "l8 t2 w8 h4", error;
    uint32_t position;
    ASSERT_TRUE(framing->crop.bParse(crop, position, error));
    scene.provider.SetFraming(framing.poGet());
    const Picture cropped = Compose(scene, "frame");
    ASSERT_EQ(Size(cropped), (GxPoint{8, 4}));
    EXPECT_TRUE(Shows(
        *cropped, [](int x, int y) { return Ramp(x + 8, y + 2); }, 1e-3f));
    CGxString operators = "frame";
    const auto codes = poGxRenderComposition(&scene.engine, operators, &scene.provider, false, 0,
                                             std::make_unique<CGxSimpleFrameBuffer>(), nullptr, false, false);
    // One rounding to 255 steps is off by half a step at most; the rest is room for float error.
    constexpr float kRounding = 0.501f / 255;
    EXPECT_TRUE(Shows(
        CGxComplexFrameBuffer(*poGxCast<CGxSimpleFrameBuffer>(codes.get())),
        [](int x, int y) { return Ramp(x + 8, y + 2); }, kRounding));

    framing->outputSize = SizeOf("16 16");
    // The crop of 8 by 4 grows to 16 by 8 and is centred in 16 rows. It fills rows 4 to 11, and
    // row 3 is opaque black.
    framing->outputFit = CGxFraming::kFitInside;
    auto canvas = std::make_unique<CGxSimpleFrameBuffer>();
    const CGxFrameBuffer* const target = canvas.get();
    const auto fitted = poGxRenderComposition(&scene.engine, operators, &scene.provider, true, 0, std::move(canvas),
                                              nullptr, false, false);
    // The buffer that was passed in must come back as the result, not a copy of it.
    ASSERT_EQ(fitted.get(), target);
    const CGxComplexFrameBuffer picture(*poGxCast<CGxSimpleFrameBuffer>(fitted.get()));
    ASSERT_EQ(picture.nGetHeight(), 16u);
    EXPECT_EQ(At(picture, 8, 3), (Color{0, 0, 0, 1}));
    EXPECT_NEAR(At(picture, 8, 4)[1], Ramp(0, 2)[1], 0.02);
    EXPECT_NEAR(At(picture, 8, 11)[1], Ramp(0, 5)[1], 0.02);
}

/// Red and green tell of a place in the full picture; each pixel of a proxy is the mean of those that it stands for.
Picture PaintPlaces(int divisor, GxPoint full) {
    // The centre of a pixel as a fraction of the full length. With divisor 4, pixel 0 lies at 0.5
    // * 4 = 2, the mean of the centres 0.5, 1.5, 2.5 and 3.5.
    const auto place = [=](int pixel, int length) { return (pixel + 0.5f) * divisor / length; };
    return Paint(
        [&](int x, int y) {
            return Color{place(x, full[0]), place(y, full[1]), 0.5f, 1};
        },
        full[0] / divisor, full[1] / divisor);
}

TEST(Composition, AFramingCountsPixelsOfTheCorrectedPicture) {
    constexpr int kCorrected = 320, kLines = 192;
    // Each width times its aspect is 320, so the same crop must show the same places. Half of 81
    // lines is 40.5, which rounds up to 41.
    for (const auto& [width, aspect] : {std::pair(320, 1.0), {240, 4.0 / 3}, {400, 0.8}})
        for (const auto& [resample, size] :
             {std::pair<const char*, GxPoint>("", {162, 81}), {"W50% H50%", {81, 41}}, {"W486 H243", {486, 243}}}) {
            Scene scene;
            scene.SetFrame(PaintPlaces(1, {width, kLines}));
            scene.frame->oAspectRatioCorrection = {aspect, 1, true};
            const auto framing = CGxRef<CGxFraming>::Adopt(new CGxFraming);
            framing->isEnabled = true;
            CGxString crop = "l41 t20 w162 h81", error;
            uint32_t position;
            ASSERT_TRUE(framing->crop.bParse(crop, position, error));
            if (*resample) framing->resample = SizeOf(resample);
            scene.provider.SetFraming(framing.poGet());
            const Picture result = Compose(scene, "frame");
            ASSERT_EQ(Size(result), size);
            // The shape of the pixels has been worked into the result, and correcting it again
            // would distort it.
            EXPECT_FALSE(result->oAspectRatioCorrection.bActive);
            EXPECT_TRUE(Shows(
                *result,
                [&](int x, int y) {
                    // Maps the centre of a result pixel into the crop. With 81 columns, pixel 0
                    // lies at 41 + 0.5 * 162 / 81 = 42, so red is 42 / 320.
                    const auto place = [](int start, int length, int pixel, int pixels) {
                        return start + (pixel + 0.5f) * length / pixels;
                    };
                    return Color{place(41, 162, x, Size(result)[0]) / kCorrected,
                                 place(20, 81, y, Size(result)[1]) / kLines, 0.5f, 1};
                },
                0.005f));
        }
}

TEST(Composition, AProxyShowsTheReducedFullPictureInEveryFraming) {
    constexpr GxPoint kFull = {320, 192};
    const struct {
        const char* crop;
        const char* resample = "";
        const char* outputSize = "";
        uint32_t fit = CGxFraming::kFitNone;
        const char* operators = "frame";
        GxVector2 aspect = {1, 1};
    } kCases[] = {
        {"l40 t20 w160 h80"},
        {"l8 t100 w48 h64"},
        {"l41 t21 w157 h83"},
        {"l10% r30%"},
        {"16:9"},
        {"w384"},
        {"t24 b48", "W50% H50%"},
        {"l64 w128", "W200% H100%"},
        {"l0 w400"},
        {"l40 w240", "W480 H288"},
        {"l40 w240", "", "256 256", CGxFraming::kFitInside},
        {"l40 w160", "", "64 64", CGxFraming::kFitNone},
        {"l40 w160", "", "128 128", CGxFraming::kFitFill},
        {"l40 w160", "", "W50% H100%", CGxFraming::kFitStretch},
        {"", "", "", CGxFraming::kFitNone, "frame|clip|*fade 1"},
        {"l40 w160", "", "", CGxFraming::kFitNone, "frame|clip|*fade 1"},
        {"", "", "", CGxFraming::kFitNone, "frame|*stretchleft 0.25"},
        {"", "", "", CGxFraming::kFitNone, "frame|*stretchrightH 0.3"},
        {"l40 t20 w160 h80", "", "", CGxFraming::kFitNone, "frame|*stretchtop 0.75"},
        {"l40 t20 w160 h80", "", "", CGxFraming::kFitNone, "frame|*flip|*flipv"},
        {"l64 w128", "", "", CGxFraming::kFitNone, "frame|*fwindow"},
        {"l40 t20 w160 h80", "", "", CGxFraming::kFitNone, "frame", {4.0 / 3, 1}},
        {"", "W200 H96", "", CGxFraming::kFitNone, "frame", {0.9, 1}},
    };
    const auto window = CGxRef<CGxFloatingWindow>::Adopt(new CGxFloatingWindow);
    for (const uint32_t corner : {CGxFloatingWindow::kTopLeft, CGxFloatingWindow::kBottomLeft})
        window->SetValue(corner, 25);
    const Picture clip = PaintPlaces(1, kFull);
    for (const auto& row : kCases) {
        const auto framing = CGxRef<CGxFraming>::Adopt(new CGxFraming);
        // The rows with neither a crop nor a resample also cover a framing that is present but
        // turned off.
        framing->isEnabled = *row.crop || *row.resample;
        CGxString crop = row.crop, error;
        uint32_t position;
        if (!crop.bIsEmpty()) {
            ASSERT_TRUE(framing->crop.bParse(crop, position, error));
        }
        if (*row.resample) framing->resample = SizeOf(row.resample);
        if (*row.outputSize) framing->outputSize = SizeOf(row.outputSize);
        framing->outputFit = row.fit;
        for (const char* const size : {"W100% H100%", "W50% H50%", "W25% H25%"}) {
            // Everything but the number of pixels in the frame stays the same between two calls.
            // The clip keeps its full size even over a proxy, so the two must be brought to the
            // same places.
            const auto render = [&](int divisor) {
                Scene scene;
                scene.SetFrame(PaintPlaces(divisor, kFull));
                scene.frame->oRenderSize = {{}, uint32_t(kFull[0]), uint32_t(kFull[1])};
                scene.frame->oAspectRatioCorrection = {row.aspect[0], row.aspect[1], row.aspect[0] != 1};
                scene.provider.SetFraming(framing.poGet());
                scene.provider.bSetFloatingWindow("*fwindow", window.poGet());
                scene.provider.bSetFrameBuffer("clip", clip.get());
                return Compose(scene, row.operators, size);
            };
            const Picture full = render(1);
            for (const int divisor : {2, 4}) {
                SCOPED_TRACE(testing::Message() << row.crop << " | " << row.operators << " | " << row.outputSize << " "
                                                << size << " of 1 / " << divisor);
                const Picture proxy = render(divisor);
                ASSERT_TRUE(full && proxy);
                ASSERT_EQ(Size(proxy), Size(full));
                // Beside the edges of the picture, the places of a proxy are less even.
                const auto isInside = [](const Color& c) {
                    return std::min(c[0], c[1]) > 0.06f && std::max(c[0], c[1]) < 0.94f;
                };
                // Pixels that are not inside are compared with themselves below and pass. This
                // makes sure that at least the middle is truly compared.
                EXPECT_TRUE(isInside(At(*full, Size(full)[0] / 2, Size(full)[1] / 2)));
                const auto expected = [&](int x, int y) {
                    return isInside(At(*full, x, y)) ? At(*full, x, y) : At(*proxy, x, y);
                };
                // An error of 0.012 is 0.012 * 320 = 3.84 full columns, just under one pixel of
                // the proxy with divisor 4.
                EXPECT_TRUE(Shows(*proxy, expected, 0.012f, 4));
            }
        }
    }
}

} // namespace
} // namespace RenderPassTest
} // namespace compositing_test
