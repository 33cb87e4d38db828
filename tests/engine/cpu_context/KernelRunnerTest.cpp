/*
 * Checks the two entry points that run CPU kernels by name over whole frames, one for complex and
 * one for fast frame buffers. Noise fills a frame with repeatable random pixels, a run changes it,
 * and Read turns the result into four floats per pixel for Near to compare with values worked out
 * here. The fixture holds the context and the script with the kernels' variables, so tests adjust
 * these before a run. A run in place overwrites its source, so expected values are taken from it
 * beforehand.
 */
#include "cpu_context/GxCPUKernelRunner.h"

#include "frame_buffers/GxComplexFrameBuffer.h"
#include "frame_buffers/GxFastFrameBuffer.h"
#include "services/GxScriptParser.h"
#include "support/FfmpegFilter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace KernelRunnerTest {
using namespace Tinctora;
using namespace GxFormat;

namespace {

using Frame = std::unique_ptr<CGxComplexFrameBuffer>;
using Floats = std::vector<float>;
using Names = std::vector<CGxString>;

constexpr SGxFrameBufferFormat kDirect(kRGBA, kFloat, kOrderRGB, false, true);

// The same seed, size and format give the same noise. A destination gets seed 2 where pixels that
// a run leaves unwritten must not look right.
Frame Noise(uint32_t nWidth, uint32_t nHeight, const SGxFrameBufferFormat& format = kDirect, int nSeed = 1) {
    std::mt19937 random(nSeed);
    Frame poFrame = CGxComplexFrameBuffer::poCreate(nWidth, nHeight, format);
    Floats row(4 * nWidth);
    for (uint32_t y = 0; y < nHeight; ++y) {
        // The generator yields 32 bits, so this gives 0 to 1, with 1 possible through rounding.
        for (float& value : row) value = random() / 0x1p32f;
        // A narrow format rounds the values here, which is why expected results start from Read
        // and not from the noise.
        poFrame->WritePixelsFloat(y, 0, nWidth, row.data());
    }
    return poFrame;
}

Floats Read(const CGxComplexFrameBuffer& frame) {
    const uint32_t nWidth = frame.nGetWidth();
    Floats floats(4 * nWidth * frame.nGetHeight());
    for (uint32_t y = 0; y < frame.nGetHeight(); ++y) frame.ReadPixelsFloat(y, 0, nWidth, &floats[4 * nWidth * y]);
    return floats;
}

testing::AssertionResult Near(const Floats& actual, const Floats& expected, float fTolerance = 1e-5f) {
    // Negating <= makes a NaN fail, which a test with > would let through. at() throws if actual
    // is shorter than expected.
    for (size_t i = 0; i < expected.size(); ++i)
        if (!(std::abs(actual.at(i) - expected[i]) <= fTolerance))
            return testing::AssertionFailure() << "float " << i << " is " << actual[i] << ", not " << expected[i];
    return testing::AssertionSuccess();
}

/// What "Convolve" gives with the fixture's weights.
Floats Blurred(const Floats& picture, int nWidth) {
    const int nHeight = picture.size() / 4 / nWidth;
    Floats result(picture.size());
    for (int i = 0; i < static_cast<int>(picture.size()); ++i)
        for (int dy = -1; dy <= 1; ++dy)
            for (int dx = -1; dx <= 1; ++dx) {
                // i / 4 is the pixel and i % 4 the channel. Neighbours beyond the edge are
                // replaced by the nearest pixel inside.
                const int x = std::clamp(i / 4 % nWidth + dx, 0, nWidth - 1);
                const int y = std::clamp(i / 4 / nWidth + dy, 0, nHeight - 1);
                // The shift gives 4, 2 and 1 for centre, side and corner, which add up to 4 + 4 *
                // 2 + 4 * 1 = 16. Alpha is blurred like the colours.
                result[i] += picture[4 * (y * nWidth + x) + i % 4] * (4 >> (dx * dx + dy * dy)) / 16;
            }
    return result;
}

class KernelRunner : public testing::Test {
protected:
    KernelRunner() { Set("center", 4), Set("side", 2), Set("corner", 1), Set("invSum", 1 / 16.0), Set("gain", 0.5); }

    void Set(const std::string& name, double fValue) {
        for (const char* pcComponent : {".x", ".y", ".z", ".w"})
            mScript.bDeclareVariable(name + pcComponent, nullptr, fValue);
    }

    template <class... Rest>
    bool bRun(const Frame& poDestination, const Frame& poSource, const Names& names, Rest... rest) {
        return bGxRunCPUKernel(mContext, poDestination.get(), poSource.get(), names.data(), names.size(), &mScript,
                               rest...);
    }

    CGxCPUShaderContext mContext;
    CGxScriptParser mScript;
};

TEST_F(KernelRunner, EverySizeAndNumberOfPassesIsRightAlsoInPlace) {
    // Three widths in a row cover the heights 1 to 20 between them: width 3 takes 1, 4, 7 and so
    // on, width 1 takes 2, 5, 8.
    for (uint32_t nWidth = 1; nWidth <= 40; ++nWidth)
        for (uint32_t nHeight = 1 + nWidth % 3; nHeight <= 20; nHeight += 3) {
            // The number of passes lies between 1 and kGxMaxPasses. The lower-case name checks
            // that kernels are found regardless of case.
            const Names names(1 + (nWidth + nHeight) % kGxMaxPasses, "convolve");
            const Frame poSource = Noise(nWidth, nHeight), poDestination = Noise(nWidth, nHeight, kDirect, 2);
            Floats expected = Read(*poSource);
            for (size_t i = 0; i < names.size(); ++i) expected = Blurred(expected, nWidth);
            ASSERT_TRUE(bRun(poDestination, poSource, names) && bRun(poSource, poSource, names));
            ASSERT_TRUE(Near(Read(*poDestination), expected)) << nWidth << " x " << nHeight;
            ASSERT_EQ(Read(*poSource), Read(*poDestination)) << nWidth << " x " << nHeight;
        }
}

TEST_F(KernelRunner, EveryFormatIsReadAndWritten) {
    // The tolerance covers the rounding of a result stored in the format; for 8 bits it is just
    // over one step.
    const std::pair<SGxFrameBufferFormat, float> formats[] = {
        {kDirect, 1e-5f},
        {{kRGBA, kFloat, kOrderRGB, false, false}, 1e-5f},
        {{kRGBA, kFloat, kOrderBGR, false, true}, 1e-5f},
        {{kRGBA, kHalf, kOrderRGB, false, false}, 1e-3f},
        {{kRGBA, k16Bit, kOrderBGR, true, true}, 1e-4f},
        {{kRGB, k8Bit, kOrderBGR, false, false}, 1.01f / 255},
        {{kIntensity, kFloat, kOrderRGB, false, false}, 1e-5f},
        {{kIntensity, k16Bit, kOrderRGB, false, true}, 1e-4f},
    };
    for (const auto& [format, fTolerance] : formats) {
        SCOPED_TRACE(testing::Message() << format.nType << " " << format.nPrecision << " " << format.nChannelOrder);
        const Frame poFrame = Noise(19, 9, format), poFloats = Noise(19, 9), poBack = Noise(19, 9, format, 2);
        const Floats expected = Blurred(Read(*poFrame), 19);
        ASSERT_TRUE(bRun(poFloats, poFrame, {"Convolve"}) && bRun(poBack, poFloats, {"SourceCopy"}) &&
                    bRun(poFrame, poFrame, {"Convolve"}));
        EXPECT_TRUE(Near(Read(*poFloats), expected));
        EXPECT_TRUE(Near(Read(*poBack), expected, fTolerance));
        EXPECT_TRUE(Near(Read(*poFrame), expected, fTolerance));
    }
}

TEST_F(KernelRunner, WhoSharesThePixelsSeesOnlyWhatIsMeantForIt) {
    const Frame poWhole = Noise(30, 12);
    const Floats before = Read(*poWhole);
    // A copy of the frame buffer still refers to the same pixels, and cropping makes it a window
    // on them. {3, 2, 22, 10} is 19 wide and 8 high.
    const auto part = [&](CGxRect rect) {
        auto poPart = std::make_unique<CGxComplexFrameBuffer>(*poWhole);
        poPart->bCrop(rect);
        return poPart;
    };
    const Frame poShared = part({3, 2, 22, 10});
    const Floats blurred = Blurred(Read(*poShared), 19);
    // The run must give poShared pixels of its own before writing, or the whole frame would change
    // with it.
    ASSERT_TRUE(bRun(poShared, poShared, {"Convolve"}));
    EXPECT_TRUE(Near(Read(*poShared), blurred));
    EXPECT_EQ(Read(*poWhole), before);

    // Into an overlapping part of the same memory, two rows further down.
    mContext.bNoMakeUnique = true;
    // With the flag set the result lands in the shared memory. Its first row goes to row 4 of the
    // whole, which is also the third row of the source, so writing it too early would spoil the
    // rows still to be blurred.
    ASSERT_TRUE(bRun(part({4, 4, 23, 12}), part({3, 2, 22, 10}), {"Convolve"}));
    Floats expected = before;
    for (int y = 0; y < 8; ++y) std::copy_n(&blurred[4 * 19 * y], 4 * 19, &expected[4 * (30 * (y + 4) + 4)]);
    EXPECT_TRUE(Near(Read(*poWhole), expected));
}

TEST_F(KernelRunner, TheResultIsMixedByOpacityAlphaAndMask) {
    constexpr uint32_t kWidth = 17, kHeight = 3;
    const Floats noise = Read(*Noise(kWidth, kHeight, kDirect, 3)),
                 mask(noise.begin(), noise.begin() + kWidth * kHeight);
    // Mode 0 ignores the value, 1 weights by it and 2 by its complement. Mask mode 3 runs with a
    // null mask, which counts as 1.
    const auto weight = [](uint32_t nMode, float value) { return nMode == 0 ? 1 : nMode == 1 ? value : 1 - value; };
    for (uint32_t nBlendMode = 0; nBlendMode < 3; ++nBlendMode)
        for (uint32_t nMaskMode = 0; nMaskMode < 4; ++nMaskMode) {
            const Frame poFrame = Noise(kWidth, kHeight, {kRGBA, kFloat, kOrderRGB, false, false});
            const float* const pMask = nMaskMode < 3 ? mask.data() : nullptr;
            Floats expected = Read(*poFrame);
            for (size_t i = 0; i < expected.size(); ++i) {
                // i | 3 is the pixel's alpha, still unchanged here because it is the last of the
                // four floats to be scaled.
                const float k =
                    0.8f * weight(nBlendMode, expected[i | 3]) * (pMask ? weight(nMaskMode, mask[i / 4]) : 1);
                // Gain halves, so mixing by k gives c * (1 - k) + 0.5 * c * k = c * (1 - 0.5 * k);
                // with k = 0.8 the factor is 0.6. Alpha takes the halved value whatever the
                // weight.
                expected[i] *= 1 - 0.5f * (i % 4 == 3 ? 1 : k);
            }
            ASSERT_TRUE(bRun(poFrame, poFrame, {"Gain"}, false, 0.8f, pMask, nBlendMode, nMaskMode));
            EXPECT_TRUE(Near(Read(*poFrame), expected)) << nBlendMode << " " << nMaskMode;
        }
}

TEST_F(KernelRunner, ARefusedRunWritesNothing) {
    const Frame poSource = Noise(9, 9), poDestination = Noise(9, 9, kDirect, 2);
    const Floats before = Read(*poDestination);
    // The first name is valid, so this shows that the names are looked up before anything is
    // written.
    EXPECT_FALSE(bRun(poDestination, poSource, {"Gain", "Unknown"}));
    EXPECT_FALSE(bRun(poDestination, poSource, {}));
    EXPECT_FALSE(bRun(poDestination, poSource, Names(kGxMaxPasses + 1, "Gain")));
    EXPECT_FALSE(bRun(poDestination, Noise(9, 8), {"Gain"}));
    EXPECT_FALSE(bRun(poDestination, nullptr, {"Gain"}));
    EXPECT_FALSE(bRun(poDestination, Noise(9, 9, {0x200, k8Bit, kOrderRGB}), {"Gain"})) << "no converter takes it";
    EXPECT_EQ(Read(*poDestination), before);
    EXPECT_FALSE(bRun(Noise(9, 9, {0x200, k8Bit, kOrderRGB}), poSource, {"Gain"})) << "nothing can be written to it";
    const Frame poNoColumns = Noise(0, 9, {kRGBA, kFloat, kOrderRGB, false, true, 16});
    EXPECT_FALSE(bRun(poNoColumns, poNoColumns, {"Convolve"}));
}

TEST_F(KernelRunner, AKernelOnOneChannelReadsAnyFormatAndAnyPassBefore) {
    const Names sharp = {"SQDeBayerRGGB"};
    for (uint32_t nWidth = 1; nWidth <= 40; ++nWidth) {
        SCOPED_TRACE(nWidth);
        const uint32_t kPrecisions[] = {k8Bit, k10Bit, k16Bit, kHalf, kFloat};
        // Five precisions and two values of the last flag have no common factor, so ten successive
        // widths go through all pairs.
        const Frame poGrey = Noise(nWidth, 6, {kIntensity, kPrecisions[nWidth % 5], kOrderRGB, nWidth % 2 == 0});
        const Frame poWide = Noise(nWidth, 6), poDirectly = Noise(nWidth, 6);
        ASSERT_TRUE(bRun(poWide, poGrey, {"SourceCopy"}) && bRun(poWide, poWide, sharp));
        // A run on one channel is not mixed.
        ASSERT_TRUE(bRun(poDirectly, poGrey, sharp, false, 0.5f));
        ASSERT_TRUE(Near(Read(*poDirectly), Read(*poWide)));
    }
}

TEST_F(KernelRunner, AMosaicIsDevelopedUnlessTheKernelIsMadeForIt) {
    const Frame poRaw = Noise(19, 9, {kIntensity, kFloat, kOrderRGB}), poResult = Noise(19, 9);
    poRaw->oColorInfo = {.bBayer = true, .nBayerPattern = GxBayerPattern::kRGGB};
    ASSERT_TRUE(bRun(poResult, poRaw, {"Convolve"}));
    EXPECT_TRUE(Near(Read(*poResult), Blurred(Read(*poRaw->poDeBayer(nullptr, nullptr)), 19)));
    // A gain of 1 leaves the mosaic as it is, so any developing would show in the exact
    // comparison.
    Set("gain4", 1);
    ASSERT_TRUE(bRun(poResult, poRaw, {"RAWGain"}));
    EXPECT_EQ(Read(*poResult), Read(*poRaw));
}

TEST_F(KernelRunner, TheCallerKeepsItsRounding) {
    mContext.bRoundDown = true;
    // 0.1 has no exact binary form, so the products must be rounded; the fixture's 0.5 would give
    // the same result in both modes.
    Set("gain", 0.1);
    const Frame poDown = Noise(9, 9), poNearest = Noise(9, 9);
    ASSERT_TRUE(bRun(poDown, poDown, {"Gain"}));
    mContext.bRoundDown = false;
    ASSERT_TRUE(bRun(poNearest, poNearest, {"Gain"}));
    // Vectors compare lexicographically, so the first float that differs decides, and it must be
    // smaller in the run that rounds down.
    EXPECT_LT(Read(*poDown), Read(*poNearest));
}

TEST_F(KernelRunner, ConvolveEqualsFfmpegsConvolution) {
    constexpr int kSize = 24;
    const Frame poFrame = Noise(kSize, kSize, {kRGB, k16Bit, kOrderRGB}), poResult = Noise(kSize, kSize);
    // One matrix for each colour plane. The filter divides by the sum of the weights, 16, just as
    // invSum does.
    const std::string matrix = "1 2 1 2 4 2 1 2 1";
    const Floats expected =
        test_support::FfmpegFilter("convolution=" + matrix + ":" + matrix + ":" + matrix, Read(*poFrame), kSize, kSize,
                                   test_support::FfmpegFilter::Planes::Words)
            .Result();
    ASSERT_TRUE(bRun(poResult, poFrame, {"Convolve"}));
    const Floats result = Read(*poResult);
    // Leaves out the outermost pixels, so that the treatment of edges plays no part.
    for (int y = 1; y < kSize - 1; ++y)
        for (int i = 4 * (kSize * y + 1); i < 4 * (kSize * (y + 1) - 1); ++i)
            ASSERT_NEAR(result[i], expected[i], 1.0 / 65535);
}

TEST_F(KernelRunner, FastFrameBuffersOfAnyLayoutAreRun) {
    using Format = CGxFastFrameBuffer::SFormat;
    const Format formats[] = {
        {21, 9, false, GxPrecision::kFloat, GxColorModel::kRGBA, GxChannelOrder::kRGBA},
        {21, 9, false, GxPrecision::kFloat, GxColorModel::kRGBA, GxChannelOrder::kARGB, true},
        {21, 9, false, GxPrecision::k16Bit, GxColorModel::kRGBA, GxChannelOrder::kRGBA, true},
        {21, 9, true, GxPrecision::k8Bit, GxColorModel::kRGBA, GxChannelOrder::kRGBA, false, true},
    };
    const CGxString name = "Convolve";
    // Works on a copy, unmirrored and converted to RGBA floats, so that the layouts compare alike
    // and the buffer stays as it was.
    const auto read = [](CGxFastFrameBuffer& frame) {
        const auto poCopy = frame.poClone(frame.kCloneCopy);
        if (frame.GetFormat().bMirrored) poCopy->bMirror(frame.kMirrorNone, frame.kMirrorPixelsAndFlag);
        poCopy->bConvertFormat(GxPrecision::kFloat, GxColorModel::kRGBA, GxChannelOrder::kRGBA, false);
        return Read(*poCopy->poCreateComplexFrameBuffer());
    };
    for (const Format& format : formats) {
        CGxFastFrameBuffer source, destination;
        ASSERT_TRUE(source.bCopyFromFrameBuffer(*Noise(21, 9, {kRGBA, kFloat, kOrderRGB, false, !format.bBottomUp})));
        ASSERT_TRUE(source.bConvertFormat(format.nPrecision, format.nColorModel, format.nChannelOrder, format.bPlanar));
        ASSERT_TRUE(!format.bMirrored || source.bMirror(source.kMirrorNone, source.kMirrorFlag));
        // Read after the conversions, so the rounding of narrow formats is in the expected values
        // too.
        const Floats before = read(source), expected = Blurred(before, 21);
        ASSERT_TRUE(bGxRunCPUKernelOnFastFrameBuffers(mContext, &destination, &source, &name, 1, &mScript));
        EXPECT_TRUE(Near(read(destination), expected));
        EXPECT_EQ(source.GetFormat(), format);
        EXPECT_EQ(read(source), before);
        ASSERT_TRUE(bGxRunCPUKernelOnFastFrameBuffers(mContext, &source, &source, &name, 1, &mScript));
        // The tolerance of 1e-5 is far below an 8-bit step of about 0.004, so the result has to be
        // held more finely than the source was.
        EXPECT_TRUE(Near(read(source), expected));
    }
}

} // namespace
} // namespace KernelRunnerTest
