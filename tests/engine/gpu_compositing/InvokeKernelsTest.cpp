// What a list of kernels asks of a device, as a recording device sees it.

#include "gpu_compositing/GxZVCompositingEngine.h"

#include "Quorbit/Quorbit.h"
#include "gpu_compositing/DeviceFrame.h"
#include "gpu_compositing/KernelCases.h"
#include "services/GxScriptParser.h"
#include "support/DebugEntry.h"
#include "support/DeviceFrames.h"
#include "support/RecordingDevice.h"
#include "zelcore/Logging.h"
#include "zelcore/Trace.h"

#include <gtest/gtest.h>

#include <cstring>

namespace InvokeKernelsTest {
using namespace Tinctora;
using namespace test_support;

namespace {

using Launch = RecordingDevice::Launch;

// Copies the argument's recorded bytes into a Value, which needs no alignment. The caller must ask
// for the type the kernel was given, since the size of Value decides how much is read. An index
// past the last argument throws through at().
template <class Value>
Value Get(const Launch& launch, size_t index) {
    Value value;
    std::memcpy(&value, launch.arguments.at(index).bytes.data(), sizeof(value));
    return value;
}

// The arguments of one bInvokeKernels call, with defaults that a test changes before Run. Members
// are built in the order they stand in, and the initialisers rely on it. A Call must not be
// copied, for the copy's table would point into the first one.
struct Call {
    explicit Call(bool aware = false) { engine.SetColorSpaceAware(aware); }

    // A frame three pixels high in which each of the four floats of a pixel equals the width, so
    // by default 240 floats of 20.
    PX::VideoFrameRef MakeFrame(int width = 20, zelmediatypes::PixelFormat format = ZV::kFloatPixels) const {
        return MakeDeviceFrame(device, width, 3, std::vector<float>(4 * 3 * width, width), format,
                               QB::ColorSpaces::OR2100PQ);
    }

    // The scope has to be open while the kernels run and closes on return, so a Call can be run
    // repeatedly. The destination goes in by address because the call may put another frame in its
    // place. One table serves as both of the last arguments.
    bool Run(const std::vector<CGxString>& names) {
        const CGxZVCompositingEngine::CFrameScope scope(engine, source);
        return engine.bInvokeKernels(&destination, &source, names.data(), names.size(), &script, opacity, mask,
                                     blendMode, maskMode, flags, table, table);
    }

    // One float for each pixel of a default frame, 20 * 3 * 4 = 240 bytes. A frame of another
    // width would not match it.
    void MakeMask() {
        mask = std::make_shared<PX::CachedDeviceMemory>();
        mask->Allocate(device, {}, 20 * 3 * sizeof(float), ZV::kFloatPixels);
    }

    // First among the members, so the setting is in place before the device, the frames and the
    // engine are built, and goes after them.
    const DebugEntry colorManagement{"QB::ColorSpaceUtils::IsNewColorManagementEnabled", "true"};
    // The vendor chosen here turns up in the traced failures, which end in "for vendor Mali".
    const std::shared_ptr<RecordingDevice> device =
        RecordingDevice::Create(ZV::kFirstGenericFramework + 1, ZV::kVendorMali);
    RecordingDevice::Record& record = device->GetRecord();
    // MakeFrame uses the device, which must therefore be declared above.
    PX::VideoFrameRef source = MakeFrame(), destination = MakeFrame();
    CGxZVCompositingEngine engine;
    CGxScriptParser script;
    float opacity = 1;
    CGxZVCompositingEngine::MaskRef mask;
    uint32_t blendMode = 0, maskMode = 0, flags = 0;
    const ZV::Texture anyTexture;
    const ZV::Texture* table = &anyTexture;
};

// With an opacity below about one, a fade follows the passes as one more launch. The targets take
// turns so that no launch writes what it reads: of three launches the first and third write the
// destination, while two end in another frame, which then replaces the destination. 0.9995 still
// counts as opaque, 0.998 does not.
TEST(InvokeKernels, EachPassReadsTheOneBeforeAndTheLastIsTheResult) {
    const struct {
        size_t passes;
        float opacity;
        bool inPlace;
        size_t launches;
        bool endsInDestination;
    } kCases[] = {{1, 1, false, 1, true},  {1, 0.9995f, false, 1, true}, {1, 0.998f, false, 2, false},
                  {2, 1, false, 2, false}, {3, 1, false, 3, true},       {2, 0.5f, false, 3, true},
                  {1, 1, true, 1, false},  {2, 0.5f, true, 3, false}};
    for (const auto& row : kCases) {
        SCOPED_TRACE(&row - kCases);
        Call call;
        call.opacity = row.opacity;
        if (row.inPlace) call.destination = call.source;
        // A second reference to the frame passed in, as the call may replace call.destination.
        const PX::VideoFrameRef given = call.destination;
        ASSERT_TRUE(call.Run(std::vector<CGxString>(row.passes, "gAIN")));
        ASSERT_EQ(call.record.launches.size(), row.launches);
        EXPECT_EQ(call.destination == given, row.endsInDestination);

        void *const source = SGxDeviceFrame(call.source).pPixels, *last = source;
        for (size_t i = 0; i < row.launches; ++i) {
            const Launch& launch = call.record.launches[i];
            // The fade comes right after the named passes, so its index equals their number.
            // Without a fade the loop ends before reaching it.
            const bool isFade = i == row.passes;
            EXPECT_EQ(launch.entry, isFade ? "ShaderKernel_COMPOP_FADE" : "ShaderKernel_Gain");
            // 20 pixels in blocks of 16 take 2 blocks across, and the 3 rows fit in one. The odd
            // case of "gAIN" also shows that names are matched without regard to case.
            EXPECT_EQ(std::tie(launch.gridX, launch.gridY, launch.blockX), std::tuple(2u, 1u, 16u));
            // Bindings pile up over the launches, one for each gain. The fade's second binding is
            // the picture so far, hence the extra one: after two gains it is binding 3.
            EXPECT_EQ(call.record.bindings.at(i + isFade).data, last);
            // The target is argument 0 of a gain and argument 1 of the fade.
            void* const target = Get<void*>(launch, isFade);
            // The source must survive even when it was also given as the destination.
            EXPECT_TRUE(target != last && target != source);
            last = target;
        }
        EXPECT_EQ(SGxDeviceFrame(call.destination).pPixels, last);
    }
}

// Opacity stays 1 here, so the modes alone bring on the final step: mask mode 2 asks for a fade
// even without blending. A mask counts only if it has memory and the mask mode is not 0, as the
// third row shows, and blend mode 5 falls back to Normal.
TEST(InvokeKernels, TheFinalStepFollowsFromTheModesAndTheMask) {
    const struct {
        bool hasMask;
        uint32_t blendMode, maskMode;
        const char* entry;
    } kCases[] = {{false, 0, 2, "ShaderKernel_COMPOP_FADE"},
                  {false, 2, 1, "Blend_Inverted"},
                  {true, 1, 0, "Blend_Normal"},
                  {true, 5, 1, "Mask_Blend_Normal"},
                  {true, 2, 7, "Mask_Blend_Inverted_AInverted"}};
    for (const auto& row : kCases) {
        Call call;
        // The mask without memory is an object and not null, which has to act like no mask.
        call.mask = std::make_shared<PX::CachedDeviceMemory>();
        if (row.hasMask) call.MakeMask();
        call.blendMode = row.blendMode, call.maskMode = row.maskMode;
        ASSERT_TRUE(call.Run({"Gain"}));
        EXPECT_EQ(call.record.launches.back().entry, row.entry);
    }
}

TEST(InvokeKernels, AreRefusedWhatTheyCannotDo) {
    Call call;
    for (const char* name : {"fxMedianFilter3x3H", "ColorCurves", "GANTRIX.ColorSpace", ""})
        EXPECT_FALSE(call.Run({name})) << name;
    // From here on, kernels that read a table must be refused, and the others must still run.
    call.table = nullptr;
    size_t withTable = 0;
    for (const SGxKernelCase& kernel : GxGetKernelCases()) {
        using enum SGxKernelCase::EInputs;
        // Kernels with one of these four kinds of input do without a table; any other kind is
        // taken to need one.
        const bool needsTable =
            std::ranges::count(std::array{kNothingMore, kFlags, kOriginal, kLinearize}, kernel.eInputs) == 0;
        EXPECT_EQ(call.Run({kernel.pcName}), !needsTable) << kernel.pcName;
        withTable += needsTable;
    }
    // Each kernel that ran made one launch. The refused ones, including the four names above, must
    // have been turned down before reaching the device.
    EXPECT_EQ(call.record.launches.size(), GxGetKernelCases().size() - withTable);
    // One pixel wider than the source, 21 against 20.
    call.destination = call.MakeFrame(21);
    EXPECT_FALSE(call.Run({"Linearize"})) << "it would read beyond the source";
}

TEST(InvokeKernels, WithoutAnyTheDestinationGetsTheInput) {
    const ZV::DeviceRef device = GetOpenCLDevice();
    const std::vector<float> pixel = {1, 2, 3, 4};
    PX::VideoFrameRef source = MakeDeviceFrame(device, 1, 1, pixel),
                      destination = MakeDeviceFrame(device, 1, 1, {0, 0, 0, 0});
    CGxZVCompositingEngine engine;
    const CGxZVCompositingEngine::CFrameScope scope(engine, source);
    // An opacity of 0.5 and mask mode 1 are given on purpose: with no kernels there is nothing to
    // mix, and the pixel must arrive unchanged.
    ASSERT_TRUE(engine.bInvokeKernels(&destination, &source, nullptr, 0, nullptr, 0.5f, {}, 0, 1, 0, nullptr, nullptr));
    EXPECT_EQ(ReadDeviceFrame(destination), pixel);
    // The pixels were copied; the destination did not merely become another reference to the
    // source.
    EXPECT_TRUE(destination != source);
}

// Gamma 2 applied twice gives the fourth power, and blend mode 1 then mixes it with the source by
// alpha. For the first pixel 2 becomes 16 and (2 + 16) / 2 = 9; for the second 4 becomes 256 and 4
// + 0.25 * 252 = 67. The results fit half floats exactly, so they can be compared with ==.
TEST(InvokeKernels, EachFrameIsReadInItsOwnFormat) {
    const ZV::DeviceRef device = GetOpenCLDevice();
    const std::vector<float> pixels = {1, 2, 3, 0.5f, 4, 5, 6, 0.25f};
    CGxScriptParser script;
    script.bDeclareVariable("Gamma", nullptr, 2);
    const CGxString names[] = {"Linearize", "Linearize"};
    PX::VideoFrameRef source = MakeDeviceFrame(device, 2, 1, pixels);
    PX::VideoFrameRef destination = MakeDeviceFrame(device, 2, 1, pixels, ZV::kHalfPixels);
    CGxZVCompositingEngine engine;
    const CGxZVCompositingEngine::CFrameScope scope(engine, source);
    ASSERT_TRUE(engine.bInvokeKernels(&destination, &source, names, 2, &script, 1, {}, 1, 0, 0, nullptr, nullptr));
    EXPECT_EQ(ReadDeviceFrame(destination), std::vector<float>({1, 9, 42, 0.5f, 67, 160, 328.5f, 0.25f}));
}

TEST(InvokeKernels, AwareFormsNeedTheColoursOfTheFrame) {
    std::string text;
    zelcore::debug::SetTraceSink([&](const char*, int, std::string_view line) { text += line; });
    zelcore::debug::SetTraceLevel("GANTRIX", 8);
    Call call(true);
    EXPECT_TRUE(call.Run({"VmColor.ToneCurves", "Gain", "Linearize"}));
    EXPECT_EQ(std::exchange(text, {}), "Tone Curves kernel invoked\r\nDelinearize kernel invoked\r\n");

    // The scope is opened while the engine is not colour-aware and awareness comes back only
    // afterwards, so the calls below are aware but find no colours in their scope.
    call.engine.SetColorSpaceAware(false);
    const CGxZVCompositingEngine::CFrameScope withoutColors(call.engine, call.source);
    call.engine.SetColorSpaceAware(true);
    // Whatever a call traces lands in text before its own "ran" does. That word stands once in the
    // expected text, at its end, so only the last name succeeds.
    for (const CGxString name : {"VmColor.Wheels", "ConvolveV", "Linearize", "VmColor.BasicCorrection2"})
        text += call.engine.bInvokeKernels(&call.destination, &call.source, &name, 1, nullptr, 1, {}, 0, 0, 0,
                                           call.table, nullptr)
                    ? "ran"
                    : "";
    zelcore::debug::SetTraceLevel("GANTRIX", 0);
    // The sink refers to the local text and must be gone before the test returns.
    zelcore::debug::SetTraceSink({});
    const std::string invalid = "Invalid color converter parameters\r\n";
    EXPECT_EQ(text, invalid + "ConvolveV kernel invoked\r\n" + invalid + invalid + "ran");
}

// Lets the first device call of a run fail, then the second and so on, with a new Call each time,
// until a run gets through without reaching the failing one.
TEST(InvokeKernels, AnyFailureOfTheDeviceEndsTheCallAndLeavesNothingBehind) {
    std::string text;
    zelcore::logging::SetLogSink([&](const auto& record) { text += "logged: " + record.message + "\n"; });
    zelcore::debug::SetTraceSink([&](const char*, int, std::string_view line) { text += line; });
    zelcore::debug::SetTraceLevel("GANTRIX", 7);
    std::set<std::string> texts;
    for (const bool aware : {false, true})
        for (size_t failing = 0;; ++failing) {
            Call call(aware);
            call.opacity = 0.5f, call.maskMode = aware;
            call.MakeMask();
            const PX::VideoFrameRef given = call.destination;
            // Counted after the set-up, so that the calls which made the frames and the mask are
            // not the ones to fail.
            const size_t blocks = call.record.blocksInUse, index = call.record.calls.size() + failing;
            call.record.failingCall = index;
            const bool succeeded = call.Run({"VmColor.Wheels", "Linearize", "ConvolveH", "SecondaryPass2"});
            // The run made fewer calls than the failing index, so nothing failed and each earlier
            // point has been tried.
            if (index >= call.record.calls.size()) {
                EXPECT_TRUE(succeeded);
                break;
            }
            EXPECT_TRUE(!succeeded && call.destination == given) << call.record.calls[index];
            // The cache may rightly keep what it loaded. Emptied, it leaves in the count just what
            // the failed call itself still holds.
            call.device->GetAssetCache().Clear();
            EXPECT_EQ(call.record.blocksInUse, blocks) << call.record.calls[index];
            // Without their digits, texts that differ in the result code fall together in the set.
            std::erase_if(text, [](char c) { return std::isdigit(c); }); // of the result
            texts.insert(std::exchange(text, {}));
        }
    zelcore::debug::SetTraceLevel("GANTRIX", 0);
    zelcore::debug::SetTraceSink({});
    zelcore::logging::SetLogSink({});

    const std::string result = " failed with result - for vendor Mali\r\n";
    const std::string launch =
        "logged: Error: known gpu memory leaking, Tinctora Color HASH_LINEARIZE launch kernel failed\n";
    const std::string colors = "logged: Error: CopyColorParams API failed\nCopyColorParams API in VmColorWheels";
    // The empty text stands for failures that are reported by the return value alone.
    EXPECT_EQ(texts, (std::set<std::string>{"", launch, colors + result,
                                            launch + "GPU memory leaking, Tinctora Color HASH_LINEARIZE launch kernel" +
                                                result}));
}

} // namespace
} // namespace InvokeKernelsTest
