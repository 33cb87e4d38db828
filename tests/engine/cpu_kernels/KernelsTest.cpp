#include "KernelCases.h"

#include "cpu_context/GxCPUKernelRunner.h"
#include "cpu_kernels/GxCPUColorConversions.h"
#include "cpu_kernels/KernelTable.h"
#include "engine/support/ProcessorWith.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "services/GxScriptParser.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>

using namespace kernel_cases;
using namespace Tinctora;

namespace {

// Edge blocks on both sides, a part of a block at the end, and rows beyond every reach.
constexpr int kWidth = 37, kHeight = 18;

std::unique_ptr<CGxComplexFrameBuffer> ToFrame(const Texels& picture, bool bOneChannel) {
    const uint32_t nType = bOneChannel ? GxFormat::kIntensity : GxFormat::kRGBA;
    auto poFrame = CGxComplexFrameBuffer::poCreate(picture.nWidth, picture.nHeight,
                                                   {nType, GxFormat::kFloat, GxFormat::kOrderRGB, false, true});
    for (int y = 0; y < picture.nHeight; ++y)
        poFrame->WritePixelsFloat(y, 0, picture.nWidth, &picture.floats[4 * y * picture.nWidth]);
    return poFrame;
}

/** A row of the table, with its picture, tables and variables. */
class Scene {
public:
    Scene(const Case& row, const CGxCPUInfo& cpu) : mRow(row), mContext(cpu) {
        for (const auto& [name, value] : row.variables)
            for (int c = 0; c < 4; ++c) mScript.bDeclareVariable(name + "." + "xyzw"[c], nullptr, value[c]);
        for (const Table& table : row.tables) {
            const Texels& texels = mTables.at(table.nUnit);
            mContext.bBindTexture(table.nUnit, texels.nWidth, texels.nHeight, texels.nDepth, table.nTarget, 4,
                                  texels.floats.data(), false);
        }
        TRV::RGBYUVConversionMatrices matrices;
        std::memcpy(matrices.mYUVToRGB, kYUVToRGB, sizeof kYUVToRGB);
        std::memcpy(matrices.mRGBToYUV, kRGBToYUV, sizeof kRGBToYUV);
        mContext.SetConversionMatrices(matrices);
        mContext.SetConversionFlag(row.bAware);
        mContext.poScriptParser = &mScript;
    }

    const SGxKernel* Kernel() const { return poGxFindKernel(mRow.pcName, mContext); }

    void Check(uint32_t nOptions, uint32_t nKernelMode, uint32_t nColorMode) {
        SCOPED_TRACE(testing::Message() << "options 0x" << std::hex << nOptions << ", kernel mode " << nKernelMode
                                        << ", colour mode " << nColorMode
                                        << (mContext.bWideRows ? ", AVX2" : ", SSE2"));
        mContext.SetColorMode(nColorMode);
        std::vector<CGxString> names;
        if (mRow.pcBefore) names.emplace_back(mRow.pcBefore);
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
                    ASSERT_NEAR(actual[c], expected[c], fTolerance * std::max(1.0, std::abs(expected[c])))
                        << "component " << c << " at " << at.x << ", " << at.y;
                }
        }
        EXPECT_LT(nUndecided, kWidth * kHeight / 10);
    }

private:
    Texels Run(const std::vector<CGxString>& names, uint32_t nOptions, uint32_t nKernelMode) {
        // No more bytes than the kernels say they read, for the address sanitizer to see.
        std::vector<uint8_t> options;
        for (const CGxString& name : names)
            for (const SGxKernel* poKernel = poGxFindKernel(name, mContext); options.size() < poKernel->nOptionCount;)
                options.push_back(nOptions >> options.size() & 1);
        Texels result{kWidth, kHeight, 1, std::vector<float>(mPicture.floats.size(), NAN)};
        const auto poResult = ToFrame(result, false);
        EXPECT_TRUE(bGxRunCPUKernel(mContext, poResult.get(), ToFrame(mPicture, mRow.bOneChannel).get(), names.data(),
                                    names.size(), &mScript, true, 1, nullptr, 0, 0, options.data(), nKernelMode));
        for (int y = 0; y < kHeight; ++y) poResult->ReadPixelsFloat(y, 0, kWidth, &result.floats[4 * y * kWidth]);
        return result;
    }

    const Case& mRow;
    const Texels mPicture = MakePicture(mRow, kWidth, kHeight);
    const std::map<int, Texels> mTables = MakeTables(mRow);
    CGxScriptParser mScript;
    CGxCPUShaderContext mContext;
};

TEST(Kernels, GiveThePicturesOfTheirModels) {
    using namespace GxColorMode;
    const auto poOldest = test_support::ProcessorWith("");
    if (!CGxCPUShaderContext().bWideRows) std::puts("Not run: the rows for AVX2");
    for (const Case& row : Cases::All())
        for (const CGxCPUInfo* poCpu : {poOldest.get(), &GetEngineCpuInfo()}) {
            SCOPED_TRACE(std::string(row.pcName) + (row.bAware ? ", aware" : ""));
            Scene scene(row, *poCpu);
            ASSERT_TRUE(scene.Kernel());
            for (const uint32_t nOptions : row.options)
                for (const uint32_t nKernelMode : row.kernelModes)
                    for (const uint32_t nColorMode : {0u, kPower24, kHLG, kPQ, kACEScct})
                        if (row.bAware || nColorMode == 0) scene.Check(nOptions, nKernelMode, nColorMode);
        }
}

TEST(Kernels, NoneIsWithoutAModel) {
    std::map<const SGxKernel*, uint32_t> optionsTried;
    for (const Case& row : Cases::All())
        for (const uint32_t nOptions : row.options) optionsTried[Scene(row, GetEngineCpuInfo()).Kernel()] |= nOptions;
    for (const SGxKernel* poKernel : GxGetKernels(CGxCPUShaderContext().bWideRows)) {
        EXPECT_TRUE(optionsTried.contains(poKernel)) << poKernel->pcName;
        EXPECT_EQ(optionsTried[poKernel], (1u << poKernel->nOptionCount) - 1) << poKernel->pcName;
    }
}

TEST(Kernels, FormulasAreOpenCLToo) {
    const std::filesystem::path sources = test_support::SourceFolder() + "/GANTRIXLIB_Tinctora/Src";
    const test_support::TemporaryFolder folder;
    std::ofstream program(folder / "all.cl");
    program << "#include \"cpu_kernels/formulas/Prelude.cl\"\n#include \"cpu_ops/Operations.h\"\n";
    for (const auto& file : std::filesystem::directory_iterator(sources / "cpu_kernels/formulas"))
        if (file.path().extension() == ".h") program << "#include " << file.path() << '\n';
    program.close();
    const std::string command = "clang -x cl -cl-std=CL1.2 -Xclang -cl-ext=-all -fsyntax-only -Werror -I '" +
                                sources.string() + "' " + folder / "all.cl";
    EXPECT_EQ(std::system(command.c_str()), 0);
}

TEST(ColorConversions, GiveThePublishedPointsAndBack) {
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
        EXPECT_NEAR(pRegister[30], row.fSignal, 1e-4);
        row.back(context, pRegister, pRegister);
        EXPECT_NEAR(pRegister[30] / row.fLinear, 1, 1e-3);
    }
}

} // namespace
