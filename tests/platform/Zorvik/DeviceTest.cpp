/*
 * Exercises the device layer from the bottom up: opening a device and building programs, memory
 * and its reuse, the two caches, the blur, and CopyFrame between device and host frames. The
 * OpenCL tests write known data, launch or copy, then read back and compare with values worked out
 * on the processor. The cache test for device memory uses a RecordingDevice instead, and the last
 * test runs copies from two threads at once.
 */
#include "Truvane/ConvertFrame.h"
#include "Zorvik/DeviceMemory.h"
#include "Zorvik/Launch.h"
#include "Zorvik/OpenCL/OpenCLDevice.h"
#include "Zorvik/SingleChannelBlur.h"
#include "support/DeviceFrames.h"
#include "support/RecordingDevice.h"
#include "support/TemporaryFolder.h"
#include "zelcore/Trace.h"

#include <cmath>
#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <thread>

namespace DeviceTest {
namespace {

using namespace test_support;
using PX::GPUFrameManipulators::CopyFrame;
using zelcore::utility::Guid;
using zelmediatypes::color::ColorSpace;

// Both sizes are odd, so neither divides evenly into blocks of 2, 4 or 8.
constexpr int kWidth = 67, kHeight = 35;

// The count is also the seed: two calls with the same arguments return the same values.
std::vector<float> Noise(size_t count, float low = 0, float high = 1) {
    std::mt19937 random(count);
    std::vector<float> values(count);
    for (float& value : values) value = std::uniform_real_distribution(low, high)(random);
    return values;
}

// Steps by the frame's own row size, which may exceed width times pixel size.
uint8_t* GetRow(const PX::VideoFrameRef& frame, int y) {
    const auto pixels = frame.Query<PX::IVideoFrame2DPixelMemoryAccess>();
    return static_cast<uint8_t*>(pixels->GetPixels()) + y * pixels->GetRowBytes();
}

/// A device whose one module "Own" has this text.
std::shared_ptr<ZV::OpenCLDevice> OpenWithProgram(const TemporaryFolder& folder, const char* source) {
    const std::string path = folder.Path();
    // The index line ties the module name to its source file. Both streams are temporaries, so the
    // files are closed before Open can read them.
    std::ofstream(path + "/index") << "Own own.cl\n";
    std::ofstream(path + "/own.cl") << source;
    return ZV::OpenCLDevice::Open({.programFolder = path});
}

TEST(OpenCLDevice, ThereIsNoneWithoutADriver) {
    ZV::OpenCLEntryPoints noDriver;
    // A negative status is an error in OpenCL, so the search for platforms fails at its first
    // call.
    noDriver.clGetPlatformIDs = [](cl_uint, cl_platform_id*, cl_uint*) { return -1001; };
    EXPECT_FALSE(ZV::OpenCLDevice::Open({.entryPoints = &noDriver}));
}

TEST(OpenCLDevice, AProgramThatDoesNotBuildSaysWhyOnce) {
    const TemporaryFolder folder;
    const auto device = OpenWithProgram(folder, "kernel void Broken() { missing_name; }");
    std::string traced;
    zelcore::debug::SetTraceLevel("ZV", 1);
    // The sink holds a reference to the local string, so it has to be removed before the test
    // ends.
    zelcore::debug::SetTraceSink([&](const char*, int, std::string_view text) { traced += text; });
    EXPECT_FALSE(device->LoadKernel("Own", "Broken"));
    // The second request must fail from memory: the build count below stays at 1.
    EXPECT_FALSE(device->LoadKernel("Own", "Broken"));
    zelcore::debug::SetTraceSink({});
    EXPECT_NE(traced.find("missing_name"), std::string::npos) << traced;
    EXPECT_EQ(device->GetStatistics().builds, 1u);
    EXPECT_FALSE(device->LoadKernel("Unknown", "Broken"));
}

TEST(OpenCLDevice, AnImageGetsRowsThatHaveGapsBetweenThem) {
    const TemporaryFolder folder;
    // The kernel checks x because a work item at x 2 of row 0 would write out[2], the slot of x 0
    // in row 1.
    const ZV::DeviceRef device = OpenWithProgram(folder, R"(
        kernel void Red(read_only image2d_t image, global float* out) {
            const int2 at = (int2)(get_global_id(0), get_global_id(1));
            if (at.x < 2) out[at.y * 2 + at.x] = read_imagef(image, at).x;
        })");
    const std::vector<float> rows = Noise(4 * 3 * 2);
    const auto block = ZV::AllocateDeviceMemory(device, rows.size() * sizeof(float));
    const auto image = ZV::AllocateDeviceMemory2D(device, 2, 2, ZV::kFloatPixels, 0);
    device->GetQueue()->Write(rows.data(), block.get(), 0, rows.size() * sizeof(float));
    // The image starts 16 bytes into the block and its rows are 48 bytes apart, that is 4 and 12
    // floats. Reds are therefore at floats 4 and 8 in the first row and at 16 and 20 in the
    // second.
    ASSERT_EQ(ZV::CopyBufferToImage(device, block.get(), 16, 48, ZV::kFloatPixels, image.get(), 2, 2, false, false), 0);

    EXPECT_LT(ZV::LaunchOverArea(device, "Own", "Red", 2, 2, image.get()), 0) << "an argument is missing";
    // The output goes over the start of the block that fed the image, which is possible because
    // the image has its own copy by now.
    ASSERT_EQ(ZV::LaunchOverArea(device, "Own", "Red", 2, 2, image.get(), block.get()), 0);
    std::vector<float> red(4);
    device->GetQueue()->Read(block.get(), 0, red.data(), 16);
    EXPECT_EQ(red, (std::vector{rows[4], rows[8], rows[16], rows[20]}));
}

TEST(OpenCLDevice, FreedMemoryServesAgainAndMayOutliveTheDevice) {
    auto device = ZV::OpenCLDevice::Open();
    // Each round makes two frames, and both are gone at the end of the statement. Three rounds can
    // thus manage with the two allocations of the first.
    for (int frame = 0; frame < 3; ++frame) MakeDeviceFrame(device, 8, 8, Noise(256))->CreateSimilar();
    EXPECT_EQ(device->GetStatistics().allocations, 2u);
    EXPECT_EQ(device->GetStatistics().blocksInUse, 0u);
    EXPECT_FALSE(ZV::AllocateDeviceMemory(device, uint64_t(1) << 60));

    const auto block = ZV::AllocateDeviceMemory(device, 100);
    const uint64_t context = device->GetContextHandle();
    device.reset();
    // The block is still alive here and must keep the old context alive too. Were that context
    // released, a new one could receive the same handle.
    EXPECT_NE(ZV::OpenCLDevice::Open()->GetContextHandle(), context);
}

TEST(AssetCache, ForgetsWhatWasUnusedLongest) {
    ZV::AssetCache cache(25000);
    const Guid a = Guid::CreateUnique(), b = Guid::CreateUnique(), c = Guid::CreateUnique();
    uint64_t size = 0;
    // Inserting a twice tries a duplicate identity: it must still be found with a size of 10000.
    for (const Guid& identity : {a, a, b}) cache.Insert(identity, std::make_shared<int>(), 10000, {});
    // Finding a also marks it as used, which leaves b as the entry unused longest. When c would
    // bring the total to 30000, over the limit of 25000, b is the one to go.
    EXPECT_TRUE(cache.Find(a, size, ZV::kAssetLookupTable));
    EXPECT_EQ(size, 10000u);
    cache.Insert(c, std::make_shared<int>(), 10000, {});
    EXPECT_FALSE(cache.Find(b, size, ZV::kAssetLookupTable));
    EXPECT_TRUE(cache.Find(a, size, ZV::kAssetLookupTable));
    EXPECT_EQ(cache.GetByteCount(), 20000u);
    cache.Insert(b, std::make_shared<int>(), 30000, {});
    EXPECT_EQ(cache.GetByteCount(), 20000u) << "what can never fit drives nothing out";
}

TEST(CachedDeviceMemory, OnlyPublishedContentIsFoundAgain) {
    const auto device = RecordingDevice::Create(ZV::kFrameworkOpenCL);
    // The second identity is the empty one, under which nothing may be shared, even after Publish.
    for (const Guid& identity : {Guid::CreateUnique(), Guid()}) {
        PX::CachedDeviceMemory first, second;
        EXPECT_FALSE(first.Allocate(device, identity, 1024, ZV::kFloatPixels));
        // Nothing is published yet, so the same identity must not lead to the first object's
        // unfinished content.
        EXPECT_FALSE(second.Allocate(device, identity, 1024, ZV::kFloatPixels));
        first.Publish();
        const bool hasIdentity = identity != Guid();
        EXPECT_EQ(second.Allocate(device, identity, 1024, ZV::kFloatPixels), hasIdentity);
        EXPECT_EQ(second.GetDeviceMemory() == first.GetDeviceMemory(), hasIdentity);
    }
}

TEST(SingleChannelBlur, APointBecomesAGaussianOfEachRadius) {
    constexpr int kPitch = 70, kX = 30, kY = 17;
    const ZV::DeviceRef device = GetOpenCLDevice();
    std::vector<float> plane(kPitch * kHeight);
    // The point lies at least six radii from each side edge and more than eight from top and
    // bottom, so the edges hardly affect the result.
    plane[kY * kPitch + kX] = 1;
    const auto block = ZV::AllocateDeviceMemory(device, plane.size() * 4);
    device->GetQueue()->Write(plane.data(), block.get(), 0, plane.size() * 4);
    ASSERT_EQ(ZV::SingleChannelBlur(device, block.get(), kPitch * 4, 0, kWidth, kHeight, 5, 2, true, nullptr), 0);
    device->GetQueue()->Read(block.get(), 0, plane.data(), plane.size() * 4);

    // This is the height of a Gaussian with radii 5 and 2 and a sum of 1. Dividing by it makes the
    // tolerance a share of the peak, and the divisors 50 and 8 below are twice the squared radii.
    const double peak = 1 / (2 * M_PI * 5 * 2);
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            ASSERT_NEAR(plane[y * kPitch + x] / peak, std::exp(-(x - kX) * (x - kX) / 50.0 - (y - kY) * (y - kY) / 8.0),
                        0.08)
                << x << ", " << y;

    std::vector<float> again(plane.size());
    // Radii of -1 and 0 must succeed and change nothing. The comparison is with the plane as
    // already blurred, padding columns included.
    ASSERT_EQ(ZV::SingleChannelBlur(device, block.get(), kPitch * 4, 0, kWidth, kHeight, -1, 0, true, nullptr), 0);
    device->GetQueue()->Read(block.get(), 0, again.data(), again.size() * 4);
    EXPECT_EQ(again, plane);
}

TEST(CopyFrame, AHostFrameComesBackBitForBitAndItsNeighboursStay) {
    for (const zelmediatypes::PixelFormat format : {TRV::kBGRA8, TRV::kBGRA16, TRV::kBGRAFloat}) {
        const std::vector<float> rgba = Noise(4 * kWidth * kHeight);
        const PX::VideoFrameRef first = MakeDeviceFrame(GetOpenCLDevice(), kWidth, kHeight, rgba);
        const PX::VideoFrameRef second = first->CreateSimilar();
        PX::VideoFrameRef host, wide;
        PX::CreateVideoFrame(host, format, kWidth, kHeight, {});
        PX::CreateVideoFrame(wide, format, kWidth + 1, kHeight, {});
        const int pixelBytes = host.Query<PX::IVideoFrame2DPixelMemoryAccess>()->GetBytesPerPixel();
        // The first byte of each row lies left of the part that is copied to, and must still be 77
        // afterwards.
        for (int y = 0; y < kHeight; ++y) GetRow(wide, y)[0] = 77;

        ASSERT_EQ(CopyFrame(host, first, 4, {}), 0);
        ASSERT_EQ(CopyFrame(second, host, 4, {}), 0);
        // The sub-frame runs from column 1 to kWidth + 1, so it has the size of the source while
        // its rows start one pixel into the wide frame.
        ASSERT_EQ(CopyFrame(PX::CreateVideoSubFrame(wide, {1, 0, kWidth + 1, kHeight}), second, 4, {}), 0);
        if (format == TRV::kBGRA8) {
            // Blue comes first in the host frame but third in rgba, hence index 2.
            EXPECT_EQ(GetRow(host, 0)[0], std::lround(rgba[2] * 255));
        }
        for (int y = 0; y < kHeight; ++y) {
            // The host frame is the reference, not rgba, since the first copy may already have
            // rounded to integers. From there on, the way to the device and back must lose
            // nothing.
            ASSERT_EQ(std::memcmp(GetRow(wide, y) + pixelBytes, GetRow(host, y), kWidth * pixelBytes), 0);
            ASSERT_EQ(GetRow(wide, y)[0], 77);
        }
        EXPECT_LT(CopyFrame(wide, first, 4, {}), 0) << "another size";
    }
}

TEST(CopyFrame, ConvertsColoursAsTheProcessorDoes) {
    const ColorSpace spaces[] = {{1, 1, 1}, {9, 16, 9}, {9, 18, 9}, {1, 8, 1}, {900, 900, 0}};
    const std::vector<float> rgba = Noise(4 * kWidth * kHeight, 0.3f, 0.55f);
    for (const ColorSpace& from : spaces)
        for (const ColorSpace& to : spaces) {
            const auto source = MakeDeviceFrame(GetOpenCLDevice(), kWidth, kHeight, rgba, ZV::kFloatPixels, from);
            const auto target = MakeDeviceFrame(GetOpenCLDevice(), kWidth, kHeight, rgba, ZV::kFloatPixels, to);
            ASSERT_EQ(CopyFrame(target, source, 4, {}), 0);
            const std::vector<float> actual = ReadDeviceFrame(target);

            for (size_t i = 0; i < rgba.size(); i += 4) {
                // ConvertFrame works on BGRA and the device frames are compared as RGBA, so red
                // and blue are swapped before the call and again after it.
                float bgra[4] = {rgba[i + 2], rgba[i + 1], rgba[i], rgba[i + 3]};
                ASSERT_EQ(TRV::ConvertFrame(bgra, bgra, 1, 1, from, TRV::kBGRAFloat, 16, to, TRV::kBGRAFloat, 16, {}),
                          0);
                std::swap(bgra[0], bgra[2]);
                // Around black a root makes much of the last digit.
                for (int c = 0; c < 4; ++c)
                    ASSERT_NEAR(actual[i + c], bgra[c], std::abs(bgra[c]) < 0.1f ? 3e-3 : 1e-4)
                        << from.transfer << " to " << to.transfer;
            }
        }
}

TEST(DeviceThreads, EachLaunchKeepsItsOwnArguments) {
    const auto copy = [](int height) {
        // Each thread has its own height and fill value, so mixed-up arguments would show as a
        // wrong size or colour. The values 3 / 8 and 5 / 8 are exact in half floats, which allows
        // comparing for equality.
        const std::vector<float> rgba(4 * kWidth * height, height / 8.0f);
        const auto source = MakeDeviceFrame(GetOpenCLDevice(), kWidth, height, rgba, ZV::kHalfPixels);
        for (int round = 0; round < 50; ++round) {
            PX::VideoFrameRef target;
            PX::CreateGPUVideoFrame(target, GetOpenCLDevice(), ZV::kFloatPixels, kWidth, height);
            ASSERT_EQ(CopyFrame(target, source, 4, {}), 0);
            ASSERT_EQ(ReadDeviceFrame(target), rgba);
        }
    };
    // The thread joins when this goes out of scope, so the test can't end before both copies are
    // done.
    const std::jthread other(copy, 3);
    copy(5);
}

} // namespace
} // namespace DeviceTest
