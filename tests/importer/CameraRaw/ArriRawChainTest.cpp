/*
 * Follows a camera frame from its header to developed floating-point pixels. Headers made in
 * memory become metadata, metadata and settings become decoder parameters and a chain of
 * transforms, and samples pushed through that chain are read back as rows of red, green and blue.
 * The helpers at the top build one stage each, and the tests combine them. The device manager and
 * the registry of transform creators are shared by the whole process. The HDE test therefore needs
 * a registry in which no CPU decoder has been registered before it runs.
 */
#include "ArriImageSdk/Development.h"
#include "CameraRaw/ArriDeviceRegistry.h"
#include "CameraRaw/ArriRawDecoderParameters.h"
#include "CameraRaw/ArriRawHdeCodings.h"
#include "CameraRaw/ArriRawInitialize.h"
#include "CameraRaw/ArriRawUtils.h"
#include "CameraRaw/HdeDecoder.h"
#include "CameraRaw/MetaPath.h"
#include "CameraRaw/TransformCreatorRegistry.h"
#include "support/DebugEntry.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>
#include <thread>

namespace ArriRawChainTest {
namespace {

using namespace ArriRaw;
using namespace ArriImageSdk::Metadata::Structural::Properties;
using namespace ArriImageSdk::Transform::ArriRawDecoder::Elements;
using namespace ArriImageSdk::Transform::ArriRawDecoder::Properties;
namespace Sdk = ArriImageSdk;
namespace Structural = Sdk::Metadata::Structural;
using Sdk::Result;
using Sdk::Transform::SamplePtr;
using Sdk::Types::Rational;
using test_support::DebugEntry;
using zelcore::utility::Guid;

const Guid& kCpu = Sdk::Platform::Cpu::platformId();
const Guid& kCuda = Sdk::Platform::Cuda::platformId();
// Filled by position: 800 is the exposure index and 5600 the white balance in kelvin. Tests copy
// this and change single fields, so each result can be traced to one setting.
constexpr Zarquin::ArriRawSourceSettings kSettings{11, 2, 0, 800, 0, 5600, 160, 3200, 0, {}};

// Builds the smallest uncompressed header that can be translated. Fields not set here are zero,
// and tests that need a compressed or malformed header overwrite single fields of the result.
ArriRawMeta::ArriFileHeaderV3 MakeHeader(uint32_t width, uint32_t height, float squeeze = 1) {
    ArriRawMeta::ArriFileHeaderV3 header{};
    std::memcpy(header.signature, "ARRI", 4);
    std::memcpy(header.layout[1], "GRBG", 4);
    // On a little-endian machine this is stored as the bytes 12 34 56 78.
    header.byteOrder = 0x78563412;
    header.version = 3;
    header.dataType = 1;
    // Active and stored size are equal, so the picture has no margins and the aspect ratio follows
    // from the arguments alone.
    header.storedWidth = header.activeWidth = width;
    header.storedHeight = header.activeHeight = height;
    // Differs from the 800 in kSettings, so a test can tell whether a value came from the header
    // or from the settings.
    header.exposureIndex = 400;
    header.squeeze = squeeze;
    return header;
}

// Translates with an empty HDE header and the HDE flag off. The result is null when no aspect
// ratio can be formed, as with a height of zero.
MetaElementPtr MakeClip(uint32_t width, uint32_t height, float squeeze = 1) {
    auto header = MakeHeader(width, height, squeeze);
    return ArriRawUtils::TranslatePictureTrack(header, {}, false);
}

// Asks the manager on each call instead of keeping the pointer, because the registry test replaces
// devices and uninitializes the SDK while later code still needs a CPU.
Sdk::SharedPtr<Sdk::Platform::IComputeDevice> GetCpu() {
    ComputeDevicePtr cpu;
    Sdk::deviceManager().device(kCpu, 0, cpu);
    return cpu;
}

// The block is exactly as long as the bytes, which FakeHdeDecoder relies on when it checks for a
// length of one. The sample carries no metadata and lasts 1/24 second.
SamplePtr MakeSample(const std::vector<uint8_t>& bytes) {
    Sdk::SharedPtr<Sdk::Platform::IMemoryBlock> block;
    MakeSampleAllocator(*GetCpu())->allocate(bytes.size(), block);
    std::ranges::copy(bytes, block->data());
    SamplePtr sample;
    Sdk::Transform::makeSample(0, {1, 24}, nullptr, block, sample);
    return sample;
}

// Runs the transforms in order, each one's output being the next one's input. The same variable
// can be source and destination because push takes its source by value, which keeps the old sample
// alive during the call. Comparing the message with an empty text makes a failure print its
// reason. An empty chain returns the sample unchanged.
SamplePtr Push(const ArriRawInitialize::Chain& chain, SamplePtr sample) {
    for (const auto& transform : chain) EXPECT_EQ(transform->push(sample, {}, {}, {}, sample).msg(), "");
    return sample;
}

/// Row by row: its reds, greens and blues.
std::vector<float> Read(const Sdk::Transform::Sample& sample, uint32_t width, uint32_t height) {
    std::vector<float> picture(3 * width * height);
    // readRows gets a function that makes row functions, not a row function itself. The rows may
    // arrive in any order, since each one's place is computed from y.
    EXPECT_TRUE(readRows(sample, width, height, [&] {
        return [&](uint32_t y, const float* const* channels) {
            // The three channels of a row lie one after another: with a width of 8, the greens of
            // row 2 begin at (3 * 2 + 1) * 8 = 56.
            for (int c = 0; c < 3; ++c) std::copy_n(channels[c], width, &picture[(3 * y + c) * width]);
        };
    }));
    return picture;
}

// Turns the SDK's exception into its text so that tests can compare messages. Exceptions of other
// types pass through and fail the test.
template <class Operation>
std::string ErrorOf(Operation operation) {
    try {
        operation();
    } catch (const Sdk::Error& error) {
        return error.result().msg();
    }
    return "no error";
}

// ---- Pixels

TEST(ArriRawKernels, UnpackThePublishedBytesToThePublishedValues) {
    const Sdk::Transform::RowBalance unchanged{{1, 1}, 1e9};
    const auto& kernels = Sdk::Transform::plainDevelopKernels();
    // Read as little-endian 32-bit words, these are 456123ab, c789012d and ef678345. Most codes
    // lie whole inside a word, but abc is split into the low ab of the first word and the high c
    // of the second, and def into the low d of the second and the high ef of the third.
    const uint8_t packed[] = {0xab, 0x23, 0x61, 0x45, 0x2d, 0x01, 0x89, 0xc7, 0x45, 0x83, 0x67, 0xef};
    // The first eight are the codes packed above. The last eight probe the curve at zero, at the
    // black level, around the end of its linear part and at its top.
    const uint16_t codes[] = {0x123, 0x456, 0x789, 0xabc, 0xdef, 0x012, 0x345, 0x678,
                              0,     256,   1023,  1024,  1536,  2048,  4094,  4095};
    std::array<float, 8> fromPacked, fromWords, linear;
    // The count of 1 means one group of eight codes: 12 bytes when packed, 16 bytes as words.
    kernels.unpack[Sdk::Transform::kPacked12Bit](packed, 1, unchanged, fromPacked.data());
    kernels.unpack[Sdk::Transform::kWords12Bit](reinterpret_cast<const uint8_t*>(codes), 1, unchanged,
                                                fromWords.data());
    kernels.unpack[Sdk::Transform::kWords12Bit](reinterpret_cast<const uint8_t*>(codes + 8), 1, unchanged,
                                                linear.data());
    EXPECT_EQ(fromPacked, fromWords);
    // The kernel delivers values with the black level of 256 already taken off. Adding it back is
    // exact, because floats hold integers of this size without rounding.
    for (float& value : linear) value += 256;
    // Codes up to 1023 stay as they are. Above that each run of 512 codes doubles its step, and
    // the result lies near the middle of the step. For 4094 the run is 4094 / 512 = 7 with 510
    // left over and a step of 64, which gives (512 + 510) * 64 + 31 = 65439.
    EXPECT_EQ(linear, (std::array<float, 8>{0, 256, 1023, 1024, 2049, 4099, 65439, 65503}));
}

// Develops the same noise with the kernels chosen for this processor and with the plain ones, and
// demands equal floats without a tolerance.
TEST(ArriRawKernels, AllProcessorsDevelopNoiseAlikeAtAwkwardSizes) {
    if (!__builtin_cpu_supports("avx2")) GTEST_SKIP() << "not run: AVX2";
    // Covers unscaled, halved, unevenly reduced and enlarged pictures. Widths such as 37 make rows
    // begin in the middle of a packed group, while width times height stays a multiple of eight so
    // that the last group is whole.
    constexpr struct {
        uint32_t width, height, targetWidth, targetHeight, colorSpace;
        int32_t exposureIndex;
    } kCases[] = {{2, 4, 2, 4, 2, 800},     {4, 2, 2, 1, 0, 160},   {37, 40, 37, 40, 2, 3200}, {37, 40, 18, 20, 0, 800},
                  {70, 36, 11, 35, 2, 400}, {70, 36, 9, 7, 0, 800}, {9, 8, 50, 70, 2, 800}};
    // The default seed gives the same noise in every run, so a mismatch can be reproduced.
    std::minstd_rand random;
    for (const auto& c : kCases) {
        std::vector<uint8_t> bytes(c.width * c.height * 3 / 2);
        // std::ref lets the generator move on from case to case. A copy would give every case the
        // same first bytes.
        std::ranges::generate(bytes, std::ref(random));
        auto settings = kSettings;
        settings.mColorSpace = c.colorSpace;
        settings.mExposureIndex = c.exposureIndex;
        const auto chain = ArriRawInitialize().SetupProcessingChain(MakeClip(c.width, c.height), settings,
                                                                    c.targetWidth, c.targetHeight, kCpu);
        // Copied by value so that its development can be replaced below without touching the
        // sample that the chain returned.
        Sdk::Transform::Sample sample = *Push(chain, MakeSample(bytes));
        const std::vector<float> fast = Read(sample, c.targetWidth, c.targetHeight);
        // The sample holds a recipe that is carried out when it is read, so swapping the kernels
        // in a copy of the recipe and reading again develops the same bytes by the other route.
        Sdk::Transform::Development plain = *sample.development;
        plain.kernels = &Sdk::Transform::plainDevelopKernels();
        sample.development = std::make_shared<Sdk::Transform::Development>(plain);
        EXPECT_EQ(Read(sample, c.targetWidth, c.targetHeight), fast) << c.width << " to " << c.targetWidth;
        // A NaN fails both comparisons, so this also catches results that are not numbers.
        EXPECT_TRUE(std::ranges::all_of(fast, [](float code) { return code >= 0 && code < 1.1f; }));
    }
}

TEST(ArriRawColors, WhiteBalanceGoesInEvenStepsOfTheReciprocalTemperature) {
    // A tint of 16 doubles green and one of -16 halves it. Temperatures of 1 and 50000 are
    // extremes that must still give gains of ordinary size.
    constexpr struct {
        uint32_t kelvin;
        double tint, red, green, blue;
    } kCases[] = {
        {3200, 0, 1.13, 1, 2.07}, {1, 16, 0.68, 2, 3.6}, {50000, -16, 1.99, 0.5, 1.02}, {9900, 0, 1.95, 1, 1.05}};
    for (const auto& c : kCases) {
        const auto gains = Sdk::Transform::findWhiteBalance(c.kelvin, c.tint).gains;
        EXPECT_NEAR(gains[0], c.red, 1e-9);
        EXPECT_NEAR(gains[1], c.green, 1e-9);
        EXPECT_NEAR(gains[2], c.blue, 1e-9);
    }
}

// ---- Devices

struct FakeDevice : Sdk::Platform::IComputeDevice {
    // Says which allocator refuses to be made. The registry leaves out a device without device
    // memory but keeps one without host memory, as the test below shows with "broken" and "A".
    enum Fault { none, noDeviceMemory, noHostMemory };
    FakeDevice(std::string name, Fault fault) : mName(std::move(name)), mFault(fault) {}

    std::string name() const override { return mName; }
    // Real CPU memory stands behind the fake, and the flags are passed on, so a test can see which
    // flags the caller asked for.
    Result makeAllocator(uint32_t flags, MemoryAllocatorPtr& out) override {
        return mFault == noDeviceMemory ? Result(Result::kFailed, "") : GetCpu()->makeAllocator(flags, out);
    }
    Result makeHostAllocator(uint32_t flags, MemoryAllocatorPtr& out) override {
        return mFault == noHostMemory ? Result(Result::kFailed, "") : GetCpu()->makeAllocator(flags, out);
    }
    // Always fails, which gives the test below a listed device that cannot decode.
    Result makeCommandQueue(Sdk::SharedPtr<Sdk::Platform::CommandQueue>&) override { return {Result::kFailed, ""}; }

    std::string mName;
    Fault mFault;
};

TEST(ArriDeviceRegistry, FindsTheDeviceThatTheHostRendersOn) {
    const auto device = [](const char* name, FakeDevice::Fault fault = FakeDevice::none) {
        return std::make_shared<FakeDevice>(name, fault);
    };
    auto& manager = Sdk::deviceManager();
    // The null entry and the broken device are skipped but still count in the numbering, so "A" is
    // number 2 of its platform.
    manager.setDevices(kCuda,
                       {nullptr, device("broken", FakeDevice::noDeviceMemory), device("A", FakeDevice::noHostMemory)});
    manager.setDevices(Sdk::Platform::OpenCl::platformId(), {device("B"), device("A")});
    manager.setDevices(Sdk::Platform::Metal::platformId(), {device("A")});
    ArriDeviceRegistry registry;
    const ArriRawAllocator devices(registry);
    // Before Enumerate there is no record, not even the CPU to fall back on, hence -1.
    EXPECT_EQ(devices.SelectArriDeviceForGpu({}), -1);
    // Enumerating twice must leave one list, not two joined together.
    registry.Enumerate();
    registry.Enumerate();
    // The records must stay usable after the SDK has let go of its devices, so all checks of
    // allocators come after this call.
    Sdk::uninitialize();
    ASSERT_EQ(devices.GetLastDeviceIndex(), 4) << "CUDA's A, OpenCL's B and A, and the CPU twice";
    EXPECT_EQ(devices.GetDeviceIndex(0), 2u);
    EXPECT_EQ(devices.GetSampleAllocator(0)->flags(), 0x60000000u);

    // Record 4, the second CPU entry, is the fallback. It is chosen when acceleration is off, when
    // the name differs only in case, when the platform is not listed, as with Metal, and when the
    // type is unknown. Record 3 is chosen only by the CPU's own type.
    constexpr struct {
        const char* type;
        ZV::DeviceKind kind;
        const char *name, *accelerated;
        int32_t record;
    } kCases[] = {{"7EE0AB59-822D-44cc-AC10-16279D041016", ZV::DeviceKind::cuda, "A", "true", 0},
                  {"7EE0AB59-822D-44cc-AC10-16279D041016", ZV::DeviceKind::cuda, "A", "false", 4},
                  {"7EE0AB59-822D-44cc-AC10-16279D041016", ZV::DeviceKind::cuda, "a", "true", 4},
                  {"BE93941A-7488-4117-8A46-7E3596950307", ZV::DeviceKind::openCL, "A", "true", 2},
                  {"6ED1497E-17AD-4A5B-846F-52BB81E20104", ZV::DeviceKind::metal, "A", "true", 4},
                  {"CD99CFC1-BF65-4CB7-AB70-A8F5EA50E8F4", ZV::DeviceKind::other, "CPU", "true", 3},
                  {"11111111-BF65-4CB7-AB70-A8F5EA50E8F4", ZV::DeviceKind::other, "CPU", "true", 4}};
    for (const auto& c : kCases) {
        const DebugEntry acceleration("QB::IsGPUAccelerationAvailable", c.accelerated);
        ZV::Detail::SetPrimaryDevice(c.kind, std::make_shared<ZV::Device>(c.name));
        EXPECT_EQ(devices.SelectArriDeviceForGpu(Guid(c.type)), c.record) << c.type << " " << c.name;
        // Clears the primary device so that it cannot influence the next case. The check above is
        // an EXPECT, so this line is reached even when it fails.
        ZV::Detail::SetPrimaryDevice(c.kind, nullptr);
    }

    size_t pitch = 0;
    Sdk::SharedPtr<Sdk::Platform::IMemoryBlock> block;
    ASSERT_TRUE(devices.GetDeviceAllocator(4)->allocatePitched(1000, 3, pitch, block));
    // The CPU adds no padding to rows: 3 rows of 1000 bytes take 3000.
    EXPECT_EQ(std::pair(pitch, block->size()), std::pair(size_t{1000}, size_t{3000}));

    // A 4 x 2 picture has 8 codes, which take 12 packed bytes. The chain is not empty, so the
    // failure comes from the queue that device 0 refuses to make.
    auto chain = ArriRawInitialize().SetupProcessingChain(MakeClip(4, 2), kSettings, 4, 2, kCpu);
    SamplePtr out;
    EXPECT_EQ(PushFrameForHdeDecoding(chain, MakeSample(std::vector<uint8_t>(12)), out, devices, 0),
              host::kOperationFailed)
        << "the device has no queue";
}

// ---- Parameters

TEST(MetaPath, NamesWhatIsMissing) {
    const MetaPath clip = FindElementConstraint(MakeClip(8, 8));
    // The path can be built although the clip has no such sub element yet. Only reading through it
    // fails, and writing creates what is missing.
    const MetaPath sharpness = FindSubElementConstraint(EnterSubElement(clip, "textureGen1"), "imageSharpness");
    MetaPath indexed = FindSubElementConstraint(FindColorSpaceConstraint(clip), "whitePoint");
    // A step can be a number instead of a tag. Numbers suffice to find something that exists but
    // not to create it, because a new element needs its tag. That is why the write through
    // '[2]colorSpace' is refused.
    indexed.mPath = {size_t{0}};
    EXPECT_EQ(GetStringAt(indexed), "D65");
    EXPECT_EQ(ErrorOf([&] { GetU32At(indexed); }), "Property cannot be casted to 'uint32'.");
    indexed.mPath = AppendPathStep({size_t{2}}, "colorSpace");

    EXPECT_EQ(ErrorOf([] { FindElementConstraint(Sdk::Metadata::makeMetaElement("x")); }),
              "Failed to find a constraint for element 'x'.");
    EXPECT_EQ(ErrorOf([&] { FindSubElementConstraint(clip, "whitePoint"); }),
              "Could not find constraint for sub element 'whitePoint'.");
    EXPECT_EQ(ErrorOf([&] { GetU32At(sharpness); }),
              "Element 'arriRawPictureTrackDescriptor' does not contain sub element 'textureGen1'.");
    EXPECT_EQ(ErrorOf([&] { SetU32At(indexed, 1); }),
              "Cannot create sub element as the sub element tag is missing in the path '[2]colorSpace'.");
    // Creates the missing textureGen1 on the way, so the read that failed above now succeeds.
    SetU32At(sharpness, 7);
    EXPECT_EQ(GetU32At(sharpness), 7u);
}

TEST(ArriRawDecoderParameters, FollowTheSettingsAndTheClip) {
    auto settings = kSettings;
    // The fraction is cut off, not rounded, so 5600.9 becomes 5600.
    settings.mWhiteBalance = 5600.9;
    MetaElementPtr clip = MakeClip(8, 8), parameters;
    clip->set(flip(), uint8_t{1});
    clip->set(flop(), uint8_t{1});
    FillDecoderParameters(parameters, clip, 4, 2, settings);
    EXPECT_EQ(parameters->get<uint32_t>(colorTemperatureOverride()), 5600u);
    // A value that is already set wins: ApplyDeflip takes the flip from the clip but leaves this
    // flop alone.
    parameters->set(applyFlop(), false);
    ApplyDeflip(parameters, clip);
    EXPECT_EQ(parameters->get<bool>(applyFlip()), true);
    EXPECT_EQ(parameters->get<bool>(applyFlop()), false);

    // Without a textureGen1 in the clip there is nothing to override, and no element may be added.
    DisableTextureGen1NoiseReduction(parameters, clip);
    EXPECT_FALSE(parameters->subElement(textureGen1Override()));
    clip->makeSubElement(Structural::Elements::textureGen1());
    DisableTextureGen1NoiseReduction(parameters, clip);
    EXPECT_EQ(parameters->makeSubElement(textureGen1Override()).get<std::string>(noiseReductionModeOverride()), "off");

    // A clip without a color filter array gets no white balance or tint, while the exposure index
    // still applies. The parameters are reset first because old overrides would otherwise remain.
    clip->set(colorFilterArrayLayout(), Structural::ColorFilterArrayLayout::none());
    parameters = nullptr;
    FillDecoderParameters(parameters, clip, 4, 2, settings);
    EXPECT_FALSE(parameters->property(colorTemperatureOverride()) || parameters->property(tintOverride()));
    EXPECT_EQ(parameters->get<uint32_t>(exposureIndexOverride()), 800u);
}

TEST(ArriRawDecoderParameters, SizesKeepTheShapeOfThePixels) {
    const MetaElementPtr squeezed = MakeClip(2880, 2160, 2);
    // Both names share one element at first. FillDecoderParameters must give `cropped` a new one
    // and leave the clip that others hold unchanged.
    MetaElementPtr parameters, cropped = squeezed;
    const auto target = [&] {
        const auto* scaling = parameters->subElement(outputScaling());
        return std::pair(*scaling->get<uint32_t>(targetWidth()), *scaling->get<uint32_t>(targetHeight()));
    };
    // The squeeze of 2 makes the ratio 2880 * 2 / 2160 = 8/3, so the width is kept and the height
    // becomes 2880 * 3/8 = 1080.
    SetTargetSizeFromAspectRatio(parameters, squeezed);
    EXPECT_EQ(target(), std::pair(2880u, 1080u));

    parameters->makeSubElement(inputCrop()).set(displayWidthOverride(), 2164u);
    parameters->makeSubElement(inputCrop()).set(displayHeightOverride(), 1082u);
    // The width now comes from the crop but the ratio is still the clip's: 2164 * 3/8 = 811.5.
    SetTargetSizeFromAspectRatio(parameters, squeezed);
    EXPECT_EQ(target(), std::pair(2164u, 812u)) << "811.5 is rounded up";
    FillDecoderParameters(parameters, cropped, 8, 8, kSettings);
    // Here the ratio follows the crop: 2164 * 2 / 1082 = 4.
    EXPECT_EQ(cropped->get<Rational>(aspectRatio()), Rational(4, 1));
    EXPECT_EQ(squeezed->get<Rational>(aspectRatio()), Rational(8, 3));
}

// ---- The chain

TEST(ArriRawChain, IsRebuiltExactlyWhenSomethingChanges) {
    struct Request {
        Zarquin::ArriRawSourceSettings settings = kSettings;
        uint32_t width = 8, height = 8;
        Guid platform = kCpu;
    };
    // The changes add up, since every step alters the same request. The limit of the exposure
    // index takes no part in development and must not cause a rebuild. Color space 0 needs a
    // second transform, and 8 goes back to one.
    const struct {
        void (*change)(Request&);
        bool rebuilds;
        size_t length;
    } kSteps[] = {{[](Request&) {}, true, 1},
                  {[](Request& r) { r.settings.mExposureIndexMax = 1600; }, false, 1},
                  {[](Request& r) { r.settings.mExposureIndex = 400; }, true, 1},
                  {[](Request& r) { r.settings.mTint = 0.5; }, true, 1},
                  {[](Request& r) { r.settings.mWhiteBalance = 3200; }, true, 1},
                  {[](Request& r) { r.settings.mColorSpace = 0; }, true, 2},
                  {[](Request&) {}, false, 2},
                  {[](Request& r) { r.settings.mColorSpace = 8; }, true, 1},
                  {[](Request& r) { r.width = 4; }, true, 1},
                  {[](Request& r) { r.height = 4; }, true, 1},
                  {[](Request& r) { r.platform = kCuda; }, true, 1}};
    ArriRawInitialize file;
    ArriRawInitialize::Chain before;
    Request request;
    for (const auto& step : kSteps) {
        step.change(request);
        // Each step passes a new but equal clip, so the chain can only be kept if metadata are
        // compared by content and not by address.
        const auto chain = file.SetupProcessingChain(MakeClip(8, 8), request.settings, request.width, request.height,
                                                     request.platform);
        // The chains are compared by the identity of their transforms. `before` keeps the old ones
        // alive, so a new transform cannot get an old one's address and look unchanged.
        EXPECT_EQ(chain != before, step.rebuilds) << &step - kSteps;
        EXPECT_EQ(chain.size(), step.length) << &step - kSteps;
        before = chain;
    }
}

TEST(ArriRawChain, StaysEmptyAfterAFailure) {
    ArriRawInitialize file;
    const auto noTrack = Sdk::Metadata::makeMetaElement(Structural::Elements::arriRawFrameCaptureSet());
    // The second attempt repeats the same input and must not be taken for a request that was
    // already served. A good clip must still work afterwards.
    for (int attempt = 0; attempt < 2; ++attempt)
        EXPECT_TRUE(file.SetupProcessingChain(noTrack, kSettings, 8, 8, kCpu).empty());
    EXPECT_EQ(file.SetupProcessingChain(MakeClip(8, 8), kSettings, 8, 8, kCpu).size(), 1u);
}

// All threads share one object that is asked for four different settings in turn. Each result must
// equal that of a private object, so no thread may receive a chain built for another.
TEST(ArriRawChainThreads, EachRequestGetsTheChainOfItsOwnSettings) {
    ArriRawInitialize file;
    const MetaElementPtr clip = MakeClip(8, 8);
    const SamplePtr frame = MakeSample(std::vector<uint8_t>(96, 0x44));
    // Declared after everything the threads refer to, so it is destroyed first and joins them
    // while those objects still exist.
    std::vector<std::jthread> threads;
    for (const int32_t index : {200, 400, 800, 1600})
        threads.emplace_back([&, index] {
            auto settings = kSettings;
            settings.mExposureIndex = index;
            const auto develop = [&](ArriRawInitialize& chains) {
                return Read(*Push(chains.SetupProcessingChain(clip, settings, 8, 8, kCpu), frame), 8, 8);
            };
            ArriRawInitialize alone;
            for (int round = 0; round < 50; ++round) ASSERT_EQ(develop(file), develop(alone));
        });
}

/// Its "compression" is one byte that stands for all codes, times 16.
struct FakeHdeDecoder : Sdk::Transform::ITransformInstance {
    Result push(SamplePtr sample, const Sdk::SharedPtr<Sdk::Platform::CommandQueue>&, const MemoryAllocatorPtr&,
                const MemoryAllocatorPtr&, SamplePtr& destination) override {
        // Gives tests a way to make decoding fail: two bytes instead of one.
        if (sample->block->size() != 1) return {Result::kFailed, "damaged"};
        std::vector<uint8_t> words;
        const int code = sample->block->data()[0] * 16;
        // Writes 64 codes, enough for 8 x 8 pixels, low byte first. The byte 16 becomes the code
        // 256, stored as 00 01.
        for (int site = 0; site < 64; ++site)
            words.insert(words.end(), {static_cast<uint8_t>(code), static_cast<uint8_t>(code >> 8)});
        destination = MakeSample(words);
        return {};
    }
};

TEST(ArriRawChain, BeginsWithTheRegisteredDecoderForHdeClips) {
    using namespace Transform::HdeDecoder;
    const MetaElementPtr clip = MakeClip(8, 8);
    clip->set(pictureEssenceCoding(), PictureEssenceCoding::arriraw_hde_13bit());
    HdeDecoderFactory factory;
    // A factory without metadata does not validate, so setMetadata has to come first and output
    // last.
    EXPECT_EQ(factory.validate().errorCode(), 8u);
    MetaElementPtr output;
    ASSERT_TRUE(factory.setMetadata(clip) && factory.validate() && factory.output(0, output));
    EXPECT_EQ(output->get<std::string>(pictureEssenceCoding()),
              Structural::PictureEssenceCoding::arriraw_uncompressed_13bit());

    clip->set(pictureEssenceCoding(), PictureEssenceCoding::arriraw_hde_12bit());
    ArriRawInitialize file;
    EXPECT_TRUE(file.SetupProcessingChain(clip, kSettings, 8, 8, kCpu).empty());
    auto& creators = TransformCreatorRegistry::GetInstance();
    // An empty function counts as registered, so the chain is attempted and calling it throws. The
    // exception reaches the caller instead of becoming an empty chain.
    creators.RegisterCreator(kCpu, GetHdeDecoderTransformId(), {});
    EXPECT_THROW(file.SetupProcessingChain(clip, kSettings, 8, 8, kCpu), std::bad_function_call);
    // Replaces the empty creator under the same key, which is why only one platform is counted
    // below.
    creators.RegisterCreator(kCpu, GetHdeDecoderTransformId(),
                             [](MetaElementPtr) { return std::make_shared<FakeHdeDecoder>(); });
    EXPECT_TRUE(HdeDecoderAbstraction(clip).supportsPlatform(kCpu));
    EXPECT_EQ(HdeDecoderAbstraction(clip).platformCount(), 1u);

    EXPECT_TRUE(file.SetupProcessingChain(clip, kSettings, 8, 8, kCuda).empty()) << "CUDA would decode them itself";
    {
        const DebugEntry forced("ArriRaw.HdeDecoder.UseCpuDecoding", "true");
        EXPECT_EQ(file.SetupProcessingChain(clip, kSettings, 8, 8, kCuda).size(), 2u);
    }
    // OpenCL uses the CPU's decoder without being forced to, unlike CUDA above.
    auto chain = file.SetupProcessingChain(clip, kSettings, 8, 8, Sdk::Platform::OpenCl::platformId());
    ASSERT_EQ(chain.size(), 2u);

    ArriDeviceRegistry registry;
    registry.Enumerate();
    const ArriRawAllocator devices(registry);
    SamplePtr plain;
    // PushFrameForHdeDecoding takes the decoder out of the chain it is given when it succeeds. The
    // failing calls get other chains, so `chain` is still whole for the last one.
    ArriRawInitialize::Chain copy = chain, none;
    EXPECT_EQ(PushFrameForHdeDecoding(none, MakeSample({16}), plain, devices, 0), host::kOperationFailed);
    EXPECT_EQ(PushFrameForHdeDecoding(copy, MakeSample({1, 2}), plain, devices, 0), host::kOperationFailed);
    ASSERT_EQ(PushFrameForHdeDecoding(chain, MakeSample({16}), plain, devices, 0), host::kNoError);
    // What remains of the chain develops the decoded words. Code 256 is the black level, which the
    // logarithmic curve puts at about 0.0928.
    for (const float black : Read(*Push(chain, plain), 8, 8)) ASSERT_NEAR(black, 0.0928, 1e-4);
}

// ---- Frame headers

TEST(ArriRawUtils, AspectRatiosUndoTheSqueeze) {
    // 3840 x 2160 is 16/9, so 1.3 gives 104/45. A squeeze of 1.33 is taken as 4/3 and gives 64/27.
    // A squeeze that is not a number gives an empty ratio instead of an error.
    const std::pair<float, Rational> kCases[] = {
        {1.3f, {104, 45}}, {1.33f, {64, 27}}, {1.25f, {20, 9}}, {1.44f, {64, 25}}, {NAN, {}}};
    for (const auto& [squeeze, ratio] : kCases)
        EXPECT_EQ(ArriRawUtils::ComputeAspectRatioFromHeader(MakeHeader(3840, 2160, squeeze)), ratio) << squeeze;
    EXPECT_FALSE(MakeClip(8, 0));
}

TEST(ArriRawUtils, HeadersOfHdeFramesArePatchedAndChecked) {
    // The last byte selects the coding. An unknown byte or a wrong signature gives no track at
    // all.
    const std::pair<ArriRawUtils::HdeFrameHeader, std::string_view> kCases[] = {
        {{{'H', 'X', 'A', 'R'}, {}, 0x01}, "ARRIRAW HDE Compressed Picture Coding 12bit"},
        {{{'H', 'X', 'A', 'R'}, {}, 0x42}, "ARRIRAW HDE Compressed Picture Coding 12bit Reverse"},
        {{{'H', 'X', 'A', 'R'}, {}, 0x44}, "ARRIRAW HDE Compressed Picture Coding 13bit"},
        {{{'H', 'X', 'A', 'R'}, {}, 0x43}, ""},
        {{{'H', 'X', 'A', 'X'}, {}, 0x01}, ""}};
    auto compressed = MakeHeader(8, 8);
    std::memcpy(compressed.signature, "CDXA", 4);
    compressed.dataType = 9;
    for (const auto& [hde, coding] : kCases) {
        // Copied for each case because translation may patch the header it is given.
        auto header = compressed;
        const auto track = ArriRawUtils::TranslatePictureTrack(header, hde, true);
        EXPECT_EQ(track ? *track->get<std::string>(pictureEssenceCoding()) : "", coding);
    }
    // The same header is refused when the caller does not announce an HDE frame.
    EXPECT_FALSE(ArriRawUtils::TranslatePictureTrack(compressed, {}, false));
    const auto capture = ArriRawUtils::TranslateFrameCaptureSet(compressed);
    ASSERT_TRUE(capture);
    EXPECT_EQ(capture->get<uint32_t>(exposureIndex()), 400u);
    // The caller's own header has been changed from 9 to 1.
    EXPECT_EQ(compressed.dataType, 1u);
}

TEST(ArriRawUtils, PixelsAreReorderedUpsideDown) {
    const uint32_t wide[] = {1, 2, 3, 4, 5, 6};
    std::array<uint32_t, 8> out{};
    // The pointer is to the last row and the function works upwards from there, so the first
    // pixel, 1, ends up in the second half. The fourth value of each pixel is set to zero.
    ArriRawUtils::ExpandGrayToRgb0(wide, 1, 2, &out[4]);
    EXPECT_EQ(out, (std::array<uint32_t, 8>{2, 2, 2, 0, 1, 1, 1, 0}));
    ArriRawUtils::ExpandRgbToBgr0(wide, 1, 2, &out[4]);
    EXPECT_EQ(out, (std::array<uint32_t, 8>{6, 5, 4, 0, 3, 2, 1, 0}));
    const uint16_t words[] = {1, 2, 3, 4, 5, 6, 7, 8};
    std::array<uint16_t, 8> swapped{};
    ArriRawUtils::SwapRgba64ToBgra64(words, 1, 2, &swapped[4]);
    // Only red and blue change places. The fourth value of each pixel, 4 and 8, stays where it
    // was.
    EXPECT_EQ(swapped, (std::array<uint16_t, 8>{7, 6, 5, 8, 3, 2, 1, 4}));
}

} // namespace
} // namespace ArriRawChainTest
