/*
 * Runs the kernels on a small picture and compares the pixels with those of their models in
 * doubles. A `Scene` holds one row's picture, tables, script and context; `Check` sets the colour
 * mode, lets `Run` call the engine, then asks the model pixel by pixel. The other tests compare
 * the engine with ffmpeg, with single operations and with published values, and check that each
 * kernel has a row and that the formulas compile as OpenCL.
 */
#include "KernelRuns.h"

#include "cpu_context/GxCPUKernelRunner.h"
#include "cpu_kernels/GxCPUColorConversions.h"
#include "cpu_kernels/KernelTable.h"
#include "engine/support/ProcessorWith.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "services/GxScriptParser.h"
#include "support/FfmpegFilter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iomanip>

namespace KernelsTest {
using namespace kernel_cases;
using namespace Tinctora;

namespace {

// Edge blocks on both sides, a part of a block at the end, and rows beyond every reach.
constexpr int kWidth = 37, kHeight = 18;

/** A row of the table, with its picture, tables and variables. */
class Scene {
public:
    Scene(const Case& row, const CGxCPUInfo& cpu) : mRow(row), mContext(cpu) {
        Declare(mScript, row.variables);
        BindTables(mContext, row, mTables);
        TRV::RGBYUVConversionMatrices matrices;
        std::memcpy(matrices.mYUVToRGB, kYUVToRGB, sizeof kYUVToRGB);
        std::memcpy(matrices.mRGBToYUV, kRGBToYUV, sizeof kRGBToYUV);
        mContext.SetConversionMatrices(matrices);
        mContext.SetConversionFlag(row.bAware);
        // The context keeps a pointer to the script, so the two must live together; `mScript` is
        // declared before `mContext` and is destroyed after it.
        mContext.poScriptParser = &mScript;
    }

    CGxCPUShaderContext& Context() { return mContext; }
    const Texels& Picture() const { return mPicture; }
    const SGxKernel* Kernel() const { return poGxFindKernel(mRow.pcName, mContext); }

    void Check(uint32_t nOptions, uint32_t nKernelMode, uint32_t nColorMode) {
        SCOPED_TRACE(testing::Message() << "options 0x" << std::hex << nOptions << ", kernel mode " << nKernelMode
                                        << ", colour mode " << nColorMode
                                        << (mContext.bWideRows ? ", AVX2" : ", SSE2"));
        mContext.SetColorMode(nColorMode);
        std::vector<CGxString> names;
        if (mRow.pcBefore) names.emplace_back(mRow.pcBefore);
        // With a pass before, that pass first runs alone, and its picture is what the model sees
        // as `Input`. The run below then starts again from the original picture with both names.
        const Texels input = mRow.pcBefore ? Run(names, nOptions, nKernelMode) : mPicture;
        names.emplace_back(mRow.pcName);
        const Texels result = Run(names, nOptions, nKernelMode);

        const double fTolerance = mRow.fTolerance * (nColorMode == GxColorMode::kPQ ? 10 : 1);
        int nUndecided = 0;
        for (int i = 0; i < kWidth * kHeight; ++i) {
            At at{mRow, input, mPicture, mTables, nOptions, nKernelMode, nColorMode, i % kWidth, i / kWidth};
            const V expected = mRow.model(at), actual = result(at.x, at.y);
            nUndecided += at.bUndecided;
            for (int c = 0; c < 4 && !at.bUndecided; ++c)
                if (actual[c] != expected[c]) {
                    // Only unequal values come here, because two equal infinities differ by NaN,
                    // which no tolerance covers. Up to 1 the tolerance is absolute; above, with
                    // 1e-4, an expected 5 may be off by 5e-4.
                    ASSERT_NEAR(actual[c], expected[c], fTolerance * std::max(1.0, std::abs(expected[c])))
                        << "component " << c << " at " << at.x << ", " << at.y;
                }
        }
        // Of 666 pixels fewer than 66 may be undecided; without this limit a model that marks them
        // all would pass unchecked.
        EXPECT_LT(nUndecided, kWidth * kHeight / 10);
    }

    Texels Run(const std::vector<CGxString>& names, uint32_t nOptions, uint32_t nKernelMode) {
        // No more bytes than the kernels say they read, for the address sanitizer to see.
        std::vector<uint8_t> options;
        // Adds bytes until the kernel with the most options has enough; all names share them.
        // Options of 5 for three bytes become 1, 0, 1. Each name must have a kernel, since the
        // pointer is used at once.
        for (const CGxString& name : names)
            for (const SGxKernel* poKernel = poGxFindKernel(name, mContext); options.size() < poKernel->nOptionCount;)
                options.push_back(nOptions >> options.size() & 1);
        // The target starts as NaN, so a pixel that the kernel leaves unwritten can't match its
        // model.
        const Texels unwritten{kWidth, kHeight, 1, std::vector<float>(mPicture.floats.size(), NAN)};
        const auto poResult = ToFrame(unwritten, false);
        EXPECT_TRUE(bGxRunCPUKernel(mContext, poResult.get(), ToFrame(mPicture, mRow.bOneChannel).get(), names.data(),
                                    names.size(), &mScript, true, 1, nullptr, 0, 0, options.data(), nKernelMode));
        return ToTexels(*poResult);
    }

private:
    const Case& mRow;
    const Texels mPicture = MakePicture(mRow, kWidth, kHeight);
    const std::map<int, Texels> mTables = MakeTables(mRow);
    CGxScriptParser mScript;
    CGxCPUShaderContext mContext;
};

TEST(Kernels, GiveThePicturesOfTheirModels) {
    using namespace GxColorMode;
    const auto poOldest = test_support::ProcessorWith("");
    // Without AVX2 both turns use the same rows and the test still passes, so the output says what
    // was left out.
    if (!CGxCPUShaderContext().bWideRows) std::puts("Not run: the rows for AVX2");
    for (const Case& row : Cases::All())
        for (const CGxCPUInfo* poCpu : {poOldest.get(), &GetEngineCpuInfo()}) {
            SCOPED_TRACE(std::string(row.pcName) + (row.bAware ? ", aware" : ""));
            Scene scene(row, *poCpu);
            ASSERT_TRUE(scene.Kernel());
            // An aware row with four options and one kernel mode makes 4 * 1 * 5 = 20 checks per
            // processor, all on the same picture and context.
            for (const uint32_t nOptions : row.options)
                for (const uint32_t nKernelMode : row.kernelModes)
                    for (const uint32_t nColorMode : {0u, kPower24, kHLG, kPQ, kACEScct})
                        if (row.bAware || nColorMode == 0) scene.Check(nOptions, nKernelMode, nColorMode);
        }
}

TEST(Kernels, NoneIsWithoutAModel) {
    std::map<const SGxKernel*, uint32_t> optionsTried;
    // Collects the options by OR, so a kernel with three option bytes is covered by 1, 2 and 4 as
    // well as by all eight combinations.
    for (const Case& row : Cases::All())
        for (const uint32_t nOptions : row.options) optionsTried[Scene(row, GetEngineCpuInfo()).Kernel()] |= nOptions;
    for (const SGxKernel* poKernel : GxGetKernels(CGxCPUShaderContext().bWideRows)) {
        EXPECT_TRUE(optionsTried.contains(poKernel)) << poKernel->pcName;
        EXPECT_EQ(optionsTried[poKernel], (1u << poKernel->nOptionCount) - 1) << poKernel->pcName;
    }
}

TEST(Kernels, OneTableOrTheWrongOneIsNotEnough) {
    const Texels picture = MakePicture({}, 4, 4);
    const auto poFrame = ToFrame(picture, false);
    const CGxString name = "GANTRIX.LUT.1D3D";
    CGxCPUShaderContext context;
    const auto runsWith = [&](uint32_t nTarget, uint32_t nComponents) {
        context.bBindTexture(2, 2, 2, 2, nTarget, nComponents, picture.floats.data(), false);
        return bGxRunCPUKernel(context, poFrame.get(), poFrame.get(), &name, 1, nullptr);
    };
    // This has to come before unit 1 is bound, since the context keeps its bindings between calls.
    EXPECT_FALSE(runsWith(GxTextureTarget::k3D, 4));
    context.bBindTexture(1, 1, 1, 1, GxTextureTarget::k1D, 4, picture.floats.data(), false);
    EXPECT_FALSE(runsWith(GxTextureTarget::k2D, 4));
    EXPECT_FALSE(runsWith(GxTextureTarget::k3D, 1));
    EXPECT_TRUE(runsWith(GxTextureTarget::k3D, 4));
}

TEST(Kernels, FifteenTapsInPlaceEqualSeparateFrames) {
    CGxScriptParser script;
    for (const char* pcName : {"w1", "w7", "invSum", "intensity", "blend"})
        script.bDeclareVariable(pcName, nullptr, 0.4);
    for (const std::vector<CGxString>& names :
         {std::vector<CGxString>{"fxBloomV"}, {"fxBloomH", "fxBloomV", "fxBloomV"}})
        for (const int nHeight : {1, 7, 8, 30}) {
            const Texels picture = MakePicture({}, 20, nHeight);
            const auto poFrame = ToFrame(picture, false), poOther = ToFrame(picture, false);
            CGxCPUShaderContext context;
            // The run into a separate frame goes first, as the one in place overwrites the picture
            // that both start from. A row written before a later tap has read it would make the
            // two differ.
            ASSERT_TRUE(bGxRunCPUKernel(context, poOther.get(), poFrame.get(), names.data(), names.size(), &script));
            ASSERT_TRUE(bGxRunCPUKernel(context, poFrame.get(), poFrame.get(), names.data(), names.size(), &script));
            EXPECT_EQ(ToTexels(*poFrame).floats, ToTexels(*poOther).floats);
        }
}

TEST(Kernels, TablesAreReadAsFfmpegReadsThem) {
    constexpr int kPoints = 5;
    const Texels picture = MakePicture({.pfnPicture = [](int, int, V noise) { return noise * 0.99; }}, kWidth, kHeight);
    CGxScriptParser script;
    for (const std::string component : {".x", ".y", ".z"}) {
        // With 5 points the scale is 0.8 and the offset 0.1, so 0 lands on the centre of the first
        // texel, 0.1, and 1 on that of the last, 0.9.
        script.bDeclareVariable("__scale1" + component, nullptr, (kPoints - 1.0) / kPoints);
        script.bDeclareVariable("__offset1" + component, nullptr, 0.5 / kPoints);
    }
    for (const std::string kind : {"1D", "3D"}) {
        // The 3D table is stored as a picture of 5 by 25, in which red runs fastest, as the .cube
        // format wants it.
        const Texels table = MakePicture({}, kPoints, kind == "1D" ? 1 : kPoints * kPoints);
        const test_support::TemporaryFolder folder;
        std::ofstream file(folder / "table.cube");
        file << "LUT_" << kind << "_SIZE " << kPoints << '\n' << std::setprecision(9);
        for (size_t i = 0; i < table.floats.size(); ++i) i % 4 < 3 ? file << table.floats[i] << ' ' : file << '\n';
        // Closing writes out the buffer before ffmpeg opens the file.
        file.close();
        const std::string filter = kind == "1D" ? "lut1d=interp=linear" : "lut3d=interp=trilinear";
        const std::vector<float> expected =
            test_support::FfmpegFilter(filter + ":file=" + folder / "table.cube", picture.floats, kWidth, kHeight)
                .Result();

        CGxCPUShaderContext context;
        context.bBindTexture(1, kPoints, kPoints, kPoints, kind == "1D" ? GxTextureTarget::k1D : GxTextureTarget::k3D,
                             4, table.floats.data(), false);
        const auto poFrame = ToFrame(picture, false);
        const CGxString name("GANTRIX.LUT." + kind);
        ASSERT_TRUE(bGxRunCPUKernel(context, poFrame.get(), poFrame.get(), &name, 1, &script));
        const std::vector<float> result = ToTexels(*poFrame).floats;
        for (size_t i = 0; i < result.size(); ++i)
            ASSERT_NEAR(result[i], i % 4 < 3 ? expected[i] : picture.floats[i], 1e-5);
    }
}

/// The wheels with HDR, written for the operation table.
void ExecuteWheels(CGxCPUShaderContext& context) {
    using enum GxOp;
    // Registers 64 to 67, 69 and 70 are among those read but not set here, so the compiled kernel
    // must have run on this context first.
    const auto& R = context.apRegisters;
    const auto& C = context.apComponents;
    const auto& T = context.apTextureUnits;
    context.SetRegister1(R[32], 0.416666666667);
    // The scale is 4095 / 4096 and the offset below 2 / 4096, the mapping that `At::Curves` uses.
    // The fourth component is multiplied by 0 and becomes 0.5, whatever was in it.
    context.SetRegister4(R[33], 0.999755859375, 0.999755859375, 0.999755859375, 0);
    context.SetRegister4(R[34], 0.00048828125, 0.00048828125, 0.00048828125, 0.5);
    context.SetRegister1(R[35], 0.8), context.SetRegister1(R[36], 5), context.SetRegister1(R[37], 0.1);
    const auto op = [&](GxOp eOp, float* pDst, auto... operands) { context.Execute(eOp, pDst, operands...); };

    // Sets the alpha aside in register 119, because register 0 is overwritten below; the last line
    // puts it back into the output.
    op(TXSPAN, R[0], R[124], T[0]), op(MOVC, C[119][0], C[0][3]);
    op(SPLAT_L, R[5], C[68][0]), op(MUL_S, R[5], R[5], R[0]);
    op(CMP, R[3], R[5], R[107], R[97]), op(SUB, R[4], R[5], R[97]), op(CMP, R[4], R[4], R[107], R[97]);
    for (int c = 0; c < 3; ++c) op(POWC, C[1][c], C[5][c], C[32][0]);
    op(MOVC, C[1][3], C[96][0]), op(MAD, R[1], R[1], R[33], R[34]);
    op(SWZ, R[112], R[1], 0, 12, 0, 12), op(SWZ, R[114], R[1], 4, 12, 4, 12), op(DUPZW, R[116], R[1]);
    for (int c = 0; c < 3; ++c) op(TEX2D, R[113 + 2 * c], R[112 + 2 * c], T[2]), op(MOVC, C[0][c], C[113 + 2 * c][c]);
    op(MAD, R[1], R[5], R[64], R[65]), op(MAD, R[2], R[5], R[66], R[67]);
    op(CMP, R[0], R[3], R[1], R[0]), op(CMP, R[0], R[4], R[0], R[2]);
    op(SUB_L, R[6], R[5], R[35]), op(MUL_A, R[6], R[6], R[36]), op(SAT_S, R[6]);
    op(MAD_L, R[3], R[6], R[37], R[35]), op(MUL_S, R[3], R[3], R[70]);
    op(SUB_L, R[5], R[0], R[3]), op(MAD_S, R[5], R[5], R[69], R[3]), op(LRP, R[0], R[6], R[5], R[0]);
    op(SPLAT_L, R[0], C[68][1]), op(MUL_S, R[0], R[0], R[0]);
    op(MOV, R[120], R[0]), op(MOVC, C[120][3], C[119][0]);
}

TEST(Kernels, ACompiledKernelEqualsItsOperationsRunOneByOne) {
    // The row must exist, as the iterator is used without a test for the end. The `string_view`
    // makes the comparison one of text, not of pointers.
    const Case& row = *std::find_if(Cases::All().begin(), Cases::All().end(), [](const Case& other) {
        return other.pcName == std::string_view("VmColor.Wheels");
    });
    const auto poNarrow = test_support::ProcessorWith("SSE3 SSSE3 SSE4.1");
    for (const CGxCPUInfo* poCpu : {poNarrow.get(), &GetEngineCpuInfo()}) {
        Scene scene(row, *poCpu);
        const Texels compiled = scene.Run({row.pcName}, 1, 0); // leaves the parameters in their registers
        CGxCPUShaderContext& context = scene.Context();
        context.bBindTexture(0, kWidth, kHeight, 1, GxTextureTarget::kRectangle, 4, scene.Picture().floats.data(),
                             false);
        for (int y = 0; y < kHeight; ++y) {
            // Starts at the centre of the first pixel of row y, so one execution covers the first
            // eight pixels.
            context.SetRegister2(context.apRegisters[context.kPosition], 0.5, y + 0.5);
            ExecuteWheels(context);
            // 32 floats are eight pixels of four: i = 9 is component 1 of pixel 2. The two must
            // agree exactly.
            for (int i = 0; i < 32; ++i) ASSERT_EQ(context.apRegisters[context.kOutput][i], compiled(i / 4, y)[i % 4]);
        }
    }
}

TEST(HueIsolation, KeepsTheWantedHueAndTheLumaOfTheOthers) {
    // Red has hue 0. `near`, 0.95, is only 0.05 away from it round the circle and within `width`;
    // `far` is half a turn off.
    const float red[4] = {0.8f, 0.2f, 0.2f, 0.5f}, weights[4] = {0.2f, 0.7f, 0.1f}, width = 0.1f, near = 0.95f,
                far = 0.5f;
    const float beyondWhite[3] = {2, 3, 4}, grey[3] = {0.5f, 0.5f, 0.5f}, blue[3] = {0, 0, 1};
    EXPECT_EQ(GxHueFraction(beyondWhite), 0);
    EXPECT_EQ(GxHueFraction(grey), -1);
    EXPECT_FLOAT_EQ(GxHueFraction(blue), 2 / 3.0f);
    float out[4];
    EXPECT_TRUE(GxIsolateHue(red, weights, &near, &width, out));
    EXPECT_GT(out[0], 2 * out[1]);
    EXPECT_NEAR(GxAbsLuma(out, weights), GxAbsLuma(red, weights), 1e-6);
    EXPECT_FALSE(GxIsolateHue(red, weights, &far, &width, out));
    // The luma of red is 0.16 + 0.14 + 0.02 = 0.32, so this grey of 0.333 is a little brighter
    // than it.
    EXPECT_NEAR(out[0], 0.5 * 2 / 3, 1e-6) << "as dark as it may be made";
    EXPECT_NEAR(out[1], out[0], 1e-6);
    EXPECT_EQ(out[3], red[3]);
}

TEST(Kernels, FormulasAreOpenCLToo) {
    const std::string root = test_support::SourceFolder(), sources = root + "/GANTRIXLIB_Tinctora/Src";
    const test_support::TemporaryFolder folder;
    std::ofstream program(folder / "all.cl");
    program << "#define GX_WITH_CUBE\n#include \"" << root << "/resources/gpu_programs/Site.h\"\n";
    // New headers in the folder are picked up by themselves. Streaming a path writes it in quotes,
    // which the #include needs.
    for (const auto& file : std::filesystem::directory_iterator(sources + "/cpu_kernels/formulas"))
        if (file.path().extension() == ".h") program << "#include " << file.path() << '\n';
    program.close();
    // clang runs only if the join succeeds, and a failure of either makes the status nonzero.
    // Extensions are off and warnings are errors.
    const std::string command = "'" + root + "/scripts/join-gpu-programs' " + folder / "joined/index" + " '" + sources +
                                "' " + folder / "all.cl" +
                                " && clang -x cl -cl-std=CL1.2 -Xclang -cl-ext=-all -fsyntax-only -Werror " +
                                folder / "joined/all.cl";
    EXPECT_EQ(std::system(command.c_str()), 0);
}

TEST(ColorConversions, GiveThePublishedPointsAndBack) {
    // Each row gives a linear value and its signal: for HLG, 1 / 12 becomes the root of 3 / 12,
    // which is 0.5.
    const struct {
        GxCPUConversion *there, *back;
        double fLinear, fSignal;
        uint32_t nMode = 0;
    } cases[] = {
        {GxCPUPQEncode, GxCPUPQDecode, 100, 0.5081},
        {GxCPUHLGEncode, GxCPUHLGDecode, 1 / 12.0, 0.5},
        {GxCPUHLGEncode, GxCPUHLGDecode, -1, -1},
        {GxCPUACEScctEncode, GxCPUACEScctDecode, 0.18, 0.4136},
        {GxCPUSignedRoot24, GxCPUSignedPow24, -0.5, -0.7492},
        {GxCPUDisplayToScene, GxCPUSceneToDisplay, 100, 1 / 59.520834},
        {GxCPULinearToPQ, GxCPUPQToLinear, 1, 1},
        {GxCPUEncodeColor, GxCPUDecodeColor, 1 / 59.520834, 0.5081, GxColorMode::kPQ},
    };
    for (const auto& row : cases) {
        CGxCPUShaderContext context;
        context.SetColorMode(row.nMode);
        float* const pRegister = context.apRegisters[0];
        context.SetRegister1(pRegister, row.fLinear);
        row.there(context, pRegister, pRegister);
        // Index 30 is component 2 of pixel 7, the last of the eight in a register.
        EXPECT_NEAR(pRegister[30], row.fSignal, 1e-4);
        row.back(context, pRegister, pRegister);
        // The way back starts from the computed signal, and the ratio makes the tolerance
        // relative: 0.1 for a value of 100.
        EXPECT_NEAR(pRegister[30] / row.fLinear, 1, 1e-3);
    }
}

} // namespace
} // namespace KernelsTest
