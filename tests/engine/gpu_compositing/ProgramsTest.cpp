// Every program of the device against its twin on the processor, with the cases of the CPU kernels' own test.

#include "engine/cpu_kernels/KernelRuns.h"

#include "Zorvik/DeviceMemory.h"
#include "Zorvik/OpenCL/OpenCLDevice.h"
#include "cpu_compositing/GxCPUKernelSupport.h"
#include "cpu_compositing/GxHSLCurves.h"
#include "cpu_context/GxCPUKernelRunner.h"
#include "cpu_kernels/KernelTable.h"
#include "gpu_compositing/DeviceFrame.h"
#include "gpu_compositing/GxDeviceAssets.h"
#include "gpu_compositing/GxZVCompositingEngine.h"
#include "gpu_compositing/KernelCases.h"
#include "grading/GxShaderParamStorage.h"
#include "shaders/GxColorSpaceConstants.h"
#include "shaders/GxWorkingColorSpace.h"
#include "support/DebugEntry.h"
#include "support/DeviceFrames.h"
#include "support/FfmpegFilter.h"
#include "support/RecordingDevice.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iomanip>
#include <set>

namespace ProgramsTest {
using namespace kernel_cases;
using namespace Tinctora;
using namespace test_support;
using zelmediatypes::color::ColorSpace;

namespace {

// Runs table-driven cases through the device's programs and through the processor's kernels on the
// same pictures, then compares the floats within a tolerance. TryRow resolves a case to a device
// name and builds a Twins for each colour space and surface; Twins prepares the shared picture,
// tables and variables once, and Compare launches both sides from them. Tetrahedral lookups are
// held against ffmpeg instead, and the HSL curves layer is rendered whole on both sides. With a
// recording device the same helpers launch programs without comparing pixels, which lets one test
// check the launched entries against the OpenCL device's full list. Launches must therefore come
// before any early return that depends on the framework.
constexpr char kNewColorManagement[] = "QB::ColorSpaceUtils::IsNewColorManagementEnabled";
constexpr char kCurves[] = "ColorCurves", kKey[] = "VmColor.SecondaryKey";

struct Surface {
    int width, height;
    bool isHalf = false;
    bool transposesCurves = false;
};
// The odd sizes leave rows and columns that do not divide evenly into vectors or work groups, and
// the single pixel is the smallest picture a launch can have. Half floats and transposed curve
// tables are tried together on the last surface.
constexpr Surface kSmall = {1, 1}, kOdd = {67, 35}, kOddHalf = {67, 35, true, true};

/// No colour space: not aware.
using Awareness = std::optional<ColorSpace>;
const Awareness kAwareSpaces[] = {QB::ColorSpaces::OR709, QB::ColorSpaces::OR2100HLG, QB::ColorSpaces::OR2100PQ,
                                  QB::ColorSpaces::ORACEScct};

// Only the prefix differs between the two name sets: "COMPOP_LUT3D_TetrahedralInterpolation"
// becomes "GANTRIX.LUT.3D_TetrahedralInterpolation", and other names pass unchanged.
std::string TwinOf(const std::string& name) {
    const std::string prefix = "COMPOP_LUT";
    return name.starts_with(prefix) ? "GANTRIX.LUT." + name.substr(prefix.size()) : name;
}

/// The name under which the device knows the kernel of a case; empty when only the processor has it.
std::string FindOnDevice(const char* twin) {
    // Names are matched by the kernel they resolve to, not by their text, so a case may use an
    // alias of the device's name. The curves and the key are added by hand to the names from
    // GxGetKernelCases, and the first match wins.
    const CGxCPUShaderContext plain;
    std::vector<std::string> names = {kCurves, kKey};
    for (const SGxKernelCase& kernel : GxGetKernelCases()) names.push_back(kernel.pcName);
    for (const std::string& name : names)
        if (poGxFindKernel(TwinOf(name), plain) == poGxFindKernel(twin, plain)) return name;
    return {};
}

/// The kernels into which a step before and a step after can be folded: the first's bit, and which they obey.
enum Steps : uint32_t { kNoSteps, kBefore, kAfter, kBoth };
// The device receives the steps as two neighbouring bits starting at firstBit: for 7, kBefore
// gives 0x80 and kAfter gives 0x100. Both bits may be set even where obeyed holds one of them; the
// reference then applies just the obeyed step, so the program has to ignore the other bit.
struct Folding {
    int firstBit;
    uint32_t obeyed = kBoth;
};
const std::map<std::string, Folding> kFoldings = {{"VmColor.BasicCorrection", {7}},
                                                  {"VmColor.BasicCorrection3", {8}},
                                                  {"VmColor.LookAdjustments", {6}},
                                                  {"Convolve", {0}},
                                                  {"ConvolveH", {0, kBefore}},
                                                  {"ConvolveV", {0, kAfter}},
                                                  {kCurves, {5}}};
constexpr double kGammaBefore = 1.3, kGammaAfter = 0.85;

struct Mixing {
    float opacity = 1;
    uint32_t blendMode = 0, maskMode = 0;
};

// Uploads a table as a float texture. The depth is passed as 0 for anything but a cube, which
// tells the loader to make a flat texture.
ZV::Texture Bind(const ZV::DeviceRef& device, const Texels& table, bool isCube, bool transposed) {
    Texels laid = table;
    if (transposed) {
        std::swap(laid.nWidth, laid.nHeight);
        // The laid-out table is nHeight wide, so pixel i / 4 has its new row in the quotient and
        // its new column in the remainder. For a table 3 wide and 2 high, pixel 5 lands in row 2,
        // column 1, and is read from column 2, row 1 of the original.
        for (int i = 0; i < 4 * table.nWidth * table.nHeight; ++i)
            laid.floats[i] = table(i / 4 / table.nHeight, i / 4 % table.nHeight)[i % 4];
    }
    const auto block = pvGxUploadParameters(device, laid.floats.data(), laid.floats.size() / 4);
    ZV::Texture texture;
    EXPECT_TRUE(bGxLoadLookupTableTexture(device, nullptr, "table", "module", block.get(), 0, laid.nWidth, laid.nHeight,
                                          isCube ? laid.nDepth : 0, ZV::kFloatPixels, texture));
    return texture;
}

// The tolerance is absolute up to a magnitude of 1 and relative above it: 1e-4 allows 0.005 at an
// expected 50. The plain inequality comes first so that equal infinities pass, since their
// difference is NaN. The negated comparison makes NaN fail, even against NaN. The actual values
// must be at least as many as the expected ones.
testing::AssertionResult Agree(const std::vector<float>& actual, const std::vector<float>& expected, double tolerance) {
    for (size_t i = 0; i < expected.size(); ++i)
        if (actual[i] != expected[i] &&
            !(std::abs(actual[i] - expected[i]) <= tolerance * std::max(1.0f, std::abs(expected[i]))))
            return testing::AssertionFailure()
                   << actual[i] << " for " << expected[i] << " in component " << i % 4 << " of pixel " << i / 4;
    return testing::AssertionSuccess();
}

/** A case on both kinds of processor. */
class Twins {
public:
    Twins(const ZV::DeviceRef& device, const Case& row, std::string name, Surface surface, Awareness space)
        : mDevice(device), mRow(row), mName(std::move(name)), mSurface(surface), mSpace(space) {
        // The frame is made first and read back into the picture, so that the processor starts
        // from the values the device really holds. With half floats the upload rounds them, and
        // without the read-back that rounding would count as a difference between the kernels.
        mFrame = MakeDeviceFrame(device, surface.width, surface.height, mPicture.floats,
                                 surface.isHalf ? ZV::kHalfPixels : ZV::kFloatPixels, space.value_or(ColorSpace()));
        mPicture.floats = ReadDeviceFrame(mFrame);
        // Textures are stored in the order of the row's tables, not by unit, and GetTexture and
        // the direct launches index them in that order. The processor gets the tables untransposed
        // through BindTables.
        for (const Table& table : row.tables)
            mTextures.push_back(Bind(device, mTables.at(table.nUnit), table.nTarget == GxTextureTarget::k3D,
                                     table.nTarget == GxTextureTarget::k2D && surface.transposesCurves));
        mEngine.SetColorSpaceAware(space.has_value());
        // This fills the colour parameters that both sides share: the next call hands them to the
        // processor's context, and UploadColors later copies them to the device.
        GxGetColorConvertParams(mFrame->GetColorSpace(), space.has_value(), {}, mColors, mColorsId);
        GxSetCPUColorConversion(space.has_value(), mFrame->GetColorSpace(), mColors, mContext);
        BindTables(mContext, row, mTables);
        mContext.poScriptParser = &mScript;

        Declare(mScript, row.variables);
        // The gammas sit in the first component, and the nines behind them would throw the result
        // far off if a program read another component.
        Declare(mScript, {{"GammaPre", {kGammaBefore, 9, 9, 9}}, {"GammaPost", {kGammaAfter, 9, 9, 9}}});
        // The key's zero depends on the colour mode, so it is declared after the context has been
        // given its colour conversion.
        if (mName == kKey) Declare(mScript, {{"zeroInLinearSpace", Decode(mContext.nColorMode, 0).x}});
        // A pass in half floats before it would tip the kernel's decisions.
        if (row.pcBefore && !surface.isHalf) mBefore = FindOnDevice(row.pcBefore).empty() ? "Gain" : row.pcBefore;
        // The mask runs through 0, 0.1 and so on up to 1 and starts again after 11 pixels. At a
        // width of 67 each row begins one step further than the row above, so the mask varies in
        // both directions.
        for (int i = 0; i < surface.width * surface.height; ++i) mMask.push_back(i % 11 / 10.0f);
    }

    // Takes the options in the case's own numbering; OnDevice translates them into flags, while
    // OnProcessor uses them as they are. One Twins serves many calls, which is sound only while
    // the source stays unwritten, hence the check at the end.
    void Compare(uint32_t options, uint32_t steps = kNoSteps, Mixing mixing = {}) {
        // Neighbouring half floats lie up to about a thousandth of their value apart, so that
        // surface gets the widest tolerance whatever the colour mode.
        const double tolerance = mSurface.isHalf ? 2e-3 : mContext.nColorMode == GxColorMode::kPQ ? 1e-3 : 1e-4;
        const std::vector<float> actual = OnDevice(options, steps, mixing);
        // The launch has already happened by now, so a recording device has noted it. There are no
        // computed pixels to compare on such a device.
        if (mDevice->GetDeviceFramework() != ZV::kFrameworkOpenCL) return;
        EXPECT_TRUE(Agree(actual, OnProcessor(options, steps, mixing), tolerance))
            << mName << ", options 0x" << std::hex << options << std::dec << ", steps " << steps << ", colour mode "
            << mContext.nColorMode << ", width " << mSurface.width << (mSurface.isHalf ? ", half" : "") << ", blend "
            << mixing.blendMode << ", mask " << mixing.maskMode;
        EXPECT_TRUE(ReadDeviceFrame(mFrame) == mPicture.floats) << "the source was written";
    }

    std::vector<float> OnDevice(uint32_t options, uint32_t steps = kNoSteps, Mixing mixing = {}) {
        const uint32_t flags = ToFlags(options, steps);
        if (mName == kKey) return LaunchKey(flags);
        // The target starts as NaN, which Agree rejects, so a pixel that the program skips cannot
        // pass by chance.
        const std::vector<float> unwritten(mPicture.floats.size(), NAN);
        auto result = MakeDeviceFrame(mDevice, mSurface.width, mSurface.height, unwritten, mFrame->GetPixelFormat());
        if (mName == kCurves) return LaunchCurves(result, flags);

        // The mask goes along even with full opacity and modes of 0. The key and the curves have
        // returned before this point, so a mixing has no effect on them.
        const auto mask = std::make_shared<PX::CachedDeviceMemory>();
        mask->Allocate(mDevice, {}, mMask.size() * sizeof(float), ZV::kFloatPixels);
        mDevice->GetQueue()->Write(mMask.data(), mask->GetDeviceMemory(), 0, mMask.size() * sizeof(float));
        const std::vector<CGxString> names = GetPasses(mName);
        const CGxZVCompositingEngine::CFrameScope scope(mEngine, mFrame);
        EXPECT_TRUE(mEngine.bInvokeKernels(&result, &mFrame, names.data(), names.size(), &mScript, mixing.opacity, mask,
                                           mixing.blendMode, mixing.maskMode, flags, GetTexture(0), GetTexture(1)))
            << mName;
        return ReadDeviceFrame(result);
    }

    const Texels& GetPicture() const { return mPicture; }
    const Texels& GetTable(int unit) const { return mTables.at(unit); }

private:
    const ZV::Texture* GetTexture(size_t index) const { return index < mTextures.size() ? &mTextures[index] : nullptr; }

    std::vector<CGxString> GetPasses(const std::string& last) const {
        return mBefore ? std::vector<CGxString>{mBefore, last.c_str()} : std::vector<CGxString>{last.c_str()};
    }

    // Translates a case's options into the device's flags. Asking for steps requires an entry in
    // kFoldings, since at() throws without one; TryRow checks for it first.
    uint32_t ToFlags(uint32_t options, uint32_t steps) const {
        // This program takes its direction from the flag, whereas the processor's kernel reads it
        // from the script variable, so the flag is derived from that variable.
        if (mName == "Linearize") return mScript.fGetVariable("Linearize", 0) > 0;
        // The steps occupy bits 5 and 6 here, so the case's bit 5 has to move to kOverlay before
        // they are added. Left in place, it would read as a step before.
        if (mName == kCurves) options = (options & 0x1F) | (options & 0x20 ? GxHSLCurves::kOverlay : 0u);
        if (mName == "VmColor.BasicCorrection") options &= 0x7F; // it has no blacks and whites
        // Bit 10 marks the aware form and lies just above bits 8 and 9, which hold the steps.
        if (mName == "VmColor.BasicCorrection3" && mSpace) options |= 0x400;
        // The shift binds tighter than the bitwise or: kBoth for a first bit of 6 adds 3 << 6,
        // which is 0xC0.
        return steps ? options | steps << kFoldings.at(mName).firstBit : options;
    }

    std::shared_ptr<void> UploadColors() const {
        std::shared_ptr<void> block;
        EXPECT_GE(ZV::CopyColorParams(mDevice, 0, mColors, mColorsId, block), 0);
        return block;
    }

    // The layers launch these two from baked tables, which leave no room for a case's own.

    std::vector<float> LaunchKey(uint32_t flags) {
        const SGxDeviceFrame frame(mFrame);
        ZV::Texture source;
        frame.bBind(source, mDevice, "module", "source");
        std::vector<float> key(frame.nWidth * frame.nHeight);
        const auto plane = ZV::AllocateDeviceMemory(mDevice, key.size() * sizeof(float));
        // The layout type fixes the argument list, and the colors pack is either empty or the one
        // colour block, so a single call serves both forms. The order of the arguments has to
        // follow the layout.
        const auto launch = [&]<class Layout>(Layout, const char* entry, const char* variables, const auto&... colors) {
            return nGxRunKernel<Layout>(mDevice, "VmColorSecondaryKey", entry, frame.nWidth, frame.nHeight,
                                        mTextures[0], plane, pvGxUploadVariables(mDevice, &mScript, variables),
                                        colors..., source, frame.format, frame.nWidth, frame.nHeight, flags);
        };
        // Only the chosen branch is evaluated, so the colours are uploaded just for the aware
        // form. The block lives until the end of the full expression and thus through the launch.
        EXPECT_EQ(0, mSpace ? launch(GxLayout::SecondaryKeyCS(), "ShaderKernel_VmColorSecondaryKey_CSAware",
                                     "invert maxDiff5 strength oneInLinearSpace", UploadColors())
                            : launch(GxLayout::SecondaryKey(), "ShaderKernel_VmColorSecondaryKey",
                                     "invert maxDiff5 strength"));
        mDevice->GetQueue()->Read(plane.get(), 0, key.data(), key.size() * sizeof(float));
        return key;
    }

    // Needs two tables in the row, since both textures are passed unconditionally. The colour
    // block stands before the variables here, while the key takes it after them.
    std::vector<float> LaunchCurves(const PX::VideoFrameRef& result, uint32_t flags) {
        const SGxDeviceFrame source(mFrame), target(result);
        const auto launch = [&]<class Layout>(Layout, const char* entry, const char* variables, const auto&... colors) {
            return nGxRunKernel<Layout>(mDevice, kCurves, entry, source.nWidth, source.nHeight,
                                        target.Describe(kGxImageWritten), source.Describe(kGxImageRead), mTextures[0],
                                        mTextures[1], colors..., pvGxUploadVariables(mDevice, &mScript, variables),
                                        target.nGetPitch(), target.format, target.nWidth, target.nHeight, flags);
        };
        EXPECT_EQ(0, mSpace ? launch(GxLayout::ColorCurvesCS(), "ShaderKernel_ColorCurves_CSAware",
                                     "lumaCoeff rangeScaleOffset overlayData", UploadColors())
                            : launch(GxLayout::ColorCurves(), "ShaderKernel_ColorCurves",
                                     "luminance rangeScaleOffset GammaPre GammaPost overlayData"));
        return ReadDeviceFrame(result);
    }

    // Works in place on one frame and runs the steps as separate "Linearize" passes around the
    // kernel, where the device folds them into the program. This is what shows that the folding
    // changes nothing but the number of passes.
    std::vector<float> OnProcessor(uint32_t options, uint32_t steps, Mixing mixing) {
        const auto frame = ToFrame(mPicture, false);
        const auto step = [&](Steps which, double gamma) {
            // A step that was asked for but is not obeyed is left out: "ConvolveV" with kBoth gets
            // just the one after.
            if (!(steps & which) || !(kFoldings.at(mName).obeyed & which)) return;
            CGxScriptParser script;
            Declare(script, {{"Gamma", gamma}, {"Linearize", which == kBefore}});
            const CGxString name = "Linearize";
            EXPECT_TRUE(bGxRunCPUKernel(mContext, frame.get(), frame.get(), &name, 1, &script));
        };
        uint8_t bytes[32];
        // The processor wants one byte per option bit: options of 0x21 set bytes 0 and 5 and leave
        // the other thirty at 0.
        for (int i = 0; i < 32; ++i) bytes[i] = options >> i & 1;
        const std::vector<CGxString> names = GetPasses(TwinOf(mName));
        step(kBefore, kGammaBefore);
        EXPECT_TRUE(bGxRunCPUKernel(mContext, frame.get(), frame.get(), names.data(), names.size(), &mScript,
                                    bGxIsUnmixed(mixing.opacity, mixing.blendMode, mixing.maskMode, mMask.data()),
                                    mixing.opacity, mMask.data(), mixing.blendMode, mixing.maskMode, bytes));
        step(kAfter, kGammaAfter);

        std::vector<float> floats = ToTexels(*frame).floats;
        if (mName != kKey) return floats;
        // The first component of each pixel is moved forward in place. Reading at 4 * i is never
        // behind writing at i, so no value is overwritten before it is read. The mask's size
        // serves as the number of pixels.
        for (size_t i = 0; i < mMask.size(); ++i) floats[i] = floats[4 * i];
        floats.resize(mMask.size());
        return floats;
    }

    const ZV::DeviceRef mDevice;
    // A reference, so the case must outlive the Twins.
    const Case& mRow;
    const std::string mName;
    const Surface mSurface;
    const Awareness mSpace;
    const char* mBefore = nullptr;
    // Initialised from mRow and mSurface, which therefore have to be declared above it; the
    // constructor's body then replaces its floats with those read back.
    Texels mPicture = MakePicture(mRow, mSurface.width, mSurface.height);
    const std::map<int, Texels> mTables = MakeTables(mRow);
    std::vector<float> mMask;
    CGxScriptParser mScript;
    std::shared_ptr<ZV::ColorConvertParams> mColors;
    zelcore::utility::Guid mColorsId;

    CGxCPUShaderContext mContext;
    CGxZVCompositingEngine mEngine;
    PX::VideoFrameRef mFrame;
    std::vector<ZV::Texture> mTextures;
};

// Cases without a program on the device are passed over silently. A row that is not aware runs
// without a space, an aware one in the four spaces, and the two separate convolutions in all of
// these.
void TryRow(const ZV::DeviceRef& device, const Case& row, std::initializer_list<Surface> surfaces) {
    const std::string name = FindOnDevice(row.pcName);
    if (name.empty()) return;
    std::vector<Awareness> spaces;
    if (!row.bAware) spaces.emplace_back();
    // The processor has no aware form of these two.
    if (row.bAware || name == "ConvolveH" || name == "ConvolveV")
        spaces.insert(spaces.end(), std::begin(kAwareSpaces), std::end(kAwareSpaces));
    for (const Awareness& space : spaces)
        for (const Surface& surface : surfaces) {
            Twins twins(device, row, name, surface, space);
            for (const uint32_t options : row.options) twins.Compare(options);
            if (!kFoldings.contains(name)) continue;
            // The steps are tried with the row's last options alone, which keeps the number of
            // launches down but requires at least one entry in options.
            for (const uint32_t steps : {kBefore, kAfter, kBoth}) twins.Compare(row.options.back(), steps);
        }
}

void TryMixings(const ZV::DeviceRef& device, std::initializer_list<Surface> surfaces) {
    const Case row = {.variables = {{"gain", {0.5, 1.5, -2, 0.7}}}};
    for (const Surface& surface : surfaces) {
        Twins twins(device, row, "Gain", surface, {});
        // Nine rounds cover the pairs of three blend modes and three mask modes: i = 5 gives blend
        // mode 2 and mask mode 1. An opacity of 0.6 keeps the source visible in the mix.
        for (uint32_t i = 0; i < 9; ++i) twins.Compare(0, kNoSteps, {0.6f, i % 3, i / 3});
    }
}

/// ffmpeg spans a table from its first entry to its last; the programs' coordinates span from edge to edge.
V ToCubeCoordinates(V c) { return (c * 4 + 0.5) / 5; }

void TryTetrahedra(const ZV::DeviceRef& device) {
    constexpr int kPoints = 5;
    // The cube is made as a flat picture of 5 by 25 pixels; the same 125 entries are later bound
    // as 5 by 5 by 5.
    const Texels cube = MakePicture({}, kPoints, kPoints * kPoints);
    const Texels shaper = MakePicture({.pfnPicture = [](int, int, V noise) { return noise; }}, kPoints, 1);
    // Between two of ffmpeg's filters nobody clears what lies behind a row, so rows are whole vectors.
    Texels picture =
        MakePicture({.pfnPicture = [](int x, int y, V noise) { return x < y ? V(noise.x) : noise; }}, 64, 35);
    const TemporaryFolder folder;
    // Writes a table as a .cube file and returns the ffmpeg filter that reads it. Nine significant
    // digits carry a float through text without loss, and the fourth component of an entry is
    // replaced by a line break. The stream closes on return, so the file is complete before ffmpeg
    // opens it.
    const auto filter = [&](const std::string& kind, const Texels& table, const std::string& options) {
        std::ofstream file(folder / (kind + ".cube"));
        file << "LUT_" << kind << "D_SIZE " << kPoints << '\n' << std::setprecision(9);
        for (size_t i = 0; i < table.floats.size(); ++i) i % 4 < 3 ? file << table.floats[i] << ' ' : file << '\n';
        return "lut" + kind + "d=" + options + ":file=" + folder / (kind + ".cube");
    };
    const std::string throughCube = filter("3", cube, "interp=tetrahedral");
    // The program uses the shaper's output directly as the cube's coordinates, so the device's
    // copy holds converted values, while the file for ffmpeg keeps the plain ones.
    Texels shaperOfCube = shaper;
    for (float& value : shaperOfCube.floats) value = ToCubeCoordinates(value).x;
    const ZV::Texture textures[] = {Bind(device, shaperOfCube, false, false),
                                    Bind(device, {kPoints, kPoints, kPoints, cube.floats}, true, false)};
    CGxScriptParser script;
    // Scale and offset are ToCubeCoordinates in another form: (4c + 0.5) / 5 equals 0.8c + 0.1.
    Declare(script, {{"__scale1", 0.8}, {"__offset1", 0.1}, {"__textureSize", kPoints}});

    for (const bool shaped : {false, true}) {
        // A cube alone is followed to its last entry. A shaper stops a hundredth before.
        for (float& value : picture.floats) value = shaped ? value * 0.99f : std::min(value * 1.1f, 1.0f);
        auto frame = MakeDeviceFrame(device, picture.nWidth, picture.nHeight, picture.floats);
        const CGxString name =
            shaped ? "COMPOP_LUT1D3D_TetrahedralInterpolation" : "COMPOP_LUT3D_TetrahedralInterpolation";
        CGxZVCompositingEngine engine;
        const CGxZVCompositingEngine::CFrameScope scope(engine, frame);
        // With a shaper the textures are the shaper and then the cube; without one the index
        // !shaped picks the cube as the first and there is no second.
        ASSERT_TRUE(engine.bInvokeKernels(&frame, &frame, &name, 1, &script, 1, {}, 0, 0, 0, &textures[!shaped],
                                          shaped ? &textures[1] : nullptr));
        if (device->GetDeviceFramework() != ZV::kFrameworkOpenCL) continue;
        const std::string chain = shaped ? filter("1", shaper, "interp=linear") + "," + throughCube : throughCube;
        std::vector<float> expected = FfmpegFilter(chain, picture.floats, picture.nWidth, picture.nHeight).Result();
        // The expected alpha is taken from the source, so the comparison demands that the program
        // pass alpha through, whatever ffmpeg returns for it.
        for (size_t i = 3; i < expected.size(); i += 4) expected[i] = picture.floats[i];
        EXPECT_TRUE(Agree(ReadDeviceFrame(frame), expected, 2e-5)) << name.View();
    }
}

// The setting is a member of the fixture, so it is in place before a test's body creates engines
// or contexts.
class Programs : public testing::Test {
    const DebugEntry mColorManagement{kNewColorManagement, "true"};
};

/// A driver takes its time over each program that it has not seen, so the rows are dealt to several tests.
constexpr size_t kHands = 12;
class ProgramsInTurn : public Programs, public testing::WithParamInterface<size_t> {};

TEST_P(ProgramsInTurn, GiveThePicturesOfTheirTwins) {
    // Striding by kHands gives each row to exactly one test: parameter 3 takes rows 3, 15, 27 and
    // so on. The range of the instantiation has to match the stride, or rows would be dropped.
    for (size_t i = GetParam(); i < Cases::All().size(); i += kHands)
        TryRow(GetOpenCLDevice(), Cases::All()[i], {kSmall, kOdd, kOddHalf});
}
INSTANTIATE_TEST_SUITE_P(, ProgramsInTurn, testing::Range<size_t>(0, kHands));

TEST_F(Programs, MixAsTheProcessorDoes) { TryMixings(GetOpenCLDevice(), {kSmall, kOdd, kOddHalf}); }

TEST_F(Programs, TetrahedraAreThoseOfFfmpeg) { TryTetrahedra(GetOpenCLDevice()); }

TEST_F(Programs, NoneIsLeftUntried) {
    // This framework is not OpenCL, so Compare and TryTetrahedra stop after launching, and a
    // single pixel is enough to record an entry.
    const auto recorder = RecordingDevice::Create(ZV::kFirstGenericFramework);
    for (const Case& row : Cases::All()) TryRow(recorder, row, {kSmall});
    TryMixings(recorder, {kSmall});
    TryTetrahedra(recorder);
    // The masks' tests have the first, the platform's the others.
    std::set<std::string> tried = {"RasterizationKernel", "CopyFrame", "BlurLines", "MultiplyPlanes"};
    for (const auto& launch : recorder->GetRecord().launches) tried.insert(launch.entry);

    const std::vector<std::string> all = dynamic_cast<ZV::OpenCLDevice&>(*GetOpenCLDevice()).ListKernels();
    // Equality of the sets works both ways: a listed kernel that no case launches fails, and so
    // does a launched entry that the device does not list.
    EXPECT_EQ(std::set(all.begin(), all.end()), tried);
}

// Sets the colour space and the curves before baking the tables from them. The height rises by
// 0.05 per curve, from 0.25 to 0.45, so two curves swapped by mistake would give a different
// picture.
void DrawCurves(GxHSLCurves& curves, const Awareness& space) {
    zelmediatypes::color::ColorManagementSettings settings;
    settings.SetColorAwareEffectsEnabled(space.has_value());
    curves.SetColorSpace(settings, space.value_or(ColorSpace()));
    double height = 0.2;
    for (const CGxString name : {"HueSat", "HueHue", "HueLum", "LumSat", "SatSat"}) {
        curves.GetStorage().SetString(name + "Enabled", "1", "");
        curves.GetStorage().SetString(name + "Curve",
                                      CGxString("0.1@0;" + std::to_string(height += 0.05) + "@0.3;0.05@0.7;0.1@1"), "");
    }
    curves.UpdateLookupTables();
}

TEST_F(Programs, HSLCurvesRenderAlikeOnBoth) {
    const Texels picture = MakePicture({.pfnPicture = MostlyInside}, 67, 35);
    const auto intel = ZV::OpenCLDevice::Open({.vendor = ZV::kVendorIntel});
    for (const ZV::DeviceRef& device : {GetOpenCLDevice(), ZV::DeviceRef(intel)})
        for (const Awareness& space : {Awareness(), kAwareSpaces[1], kAwareSpaces[3]})
            for (const double overlay : {0.0, 0.3}) {
                GxHSLCurves curves;
                DrawCurves(curves, space);
                curves.SetOverlay(0.2f, 0.8f, 0.1f, overlay);
                const auto expected = ToFrame(picture, false);
                ASSERT_EQ(curves.nRenderCPU(*expected), 0);
                const auto source = MakeDeviceFrame(device, picture.nWidth, picture.nHeight, picture.floats);
                // Both references begin at the same frame. Rendering has to put a new frame into
                // this one, and the last check confirms that the source's pixels stayed as they
                // were.
                auto frame = source;
                ASSERT_EQ(curves.nRenderGPU(frame, device), 0);
                EXPECT_TRUE(Agree(ReadDeviceFrame(frame), ToTexels(*expected).floats, 1e-4)) << space.has_value();
                EXPECT_TRUE(ReadDeviceFrame(source) == picture.floats);
            }
}

TEST_F(Programs, HSLCurvesThatFailLeaveTheFrame) {
    const auto device = RecordingDevice::Create(ZV::kFirstGenericFramework);
    const auto source = MakeDeviceFrame(device, 1, 1, {0, 0, 0, 0});
    PX::VideoFrameRef frame = source, none;
    GxHSLCurves curves;
    EXPECT_EQ(curves.nRenderGPU(none, device), host::kOperationFailed);
    EXPECT_EQ(curves.nRenderGPU(frame, nullptr), GxHSLCurves::kNoDevice);
    EXPECT_EQ(curves.nRenderGPU(frame, device), GxHSLCurves::kAllocationOrKernelFailed) << "nothing is baked yet";
    DrawCurves(curves, kAwareSpaces[2]);
    // The frame belongs to another device than the one passed here, so rendering has to fail
    // although the curves are baked by now.
    EXPECT_EQ(curves.nRenderGPU(frame, RecordingDevice::Create(ZV::kFirstGenericFramework)),
              GxHSLCurves::kAllocationOrKernelFailed);
    EXPECT_TRUE(frame == source);

    // Makes the first device call of a rendering fail, then the second, and so on, until a round
    // gets through without reaching the failing call. If rendering made six calls, rounds 0 to 5
    // would fail and round 6 would end the loop.
    for (size_t failing = 0;; ++failing) {
        const auto fresh = RecordingDevice::Create(ZV::kFirstGenericFramework);
        const auto before = frame = MakeDeviceFrame(fresh, 1, 1, {0, 0, 0, 0});
        RecordingDevice::Record& record = fresh->GetRecord();
        // Calls made while creating the frame are already in the record, so the index is counted
        // from there and the failure falls within the rendering.
        record.failingCall = record.calls.size() + failing;
        const int32_t result = curves.nRenderGPU(frame, fresh);
        // The frame is replaced exactly when rendering succeeds; after a failure the caller still
        // holds the one it passed in.
        EXPECT_EQ(result == 0, frame != before);
        const bool hasFailed = *record.failingCall < record.calls.size();
        // The assertion also guards the loop, since a wrong result leaves the test at once rather
        // than going on to further rounds.
        ASSERT_EQ(result, hasFailed ? GxHSLCurves::kAllocationOrKernelFailed : 0) << failing;
        if (!hasFailed) break;
    }
}

} // namespace
} // namespace ProgramsTest
