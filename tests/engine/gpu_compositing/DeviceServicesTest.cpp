/*
 * Tests the layer between the compositing code and a GPU: kernel launches, uploads, textures, the
 * CUDA loader, masks drawn on the device and frame buffers. Most launch and upload tests use a
 * RecordingDevice, which logs each call and can be told to fail at a given one, so they can check
 * what was passed, what was cached and that nothing stays allocated. The mask tests draw on the
 * OpenCL device and compare the pixels with the processor's own scan. Settings with a wide reach,
 * such as the log sink, must be put back before a test ends.
 */
#include "../masks/Masks.h"
#include "Zorvik/DeviceMemory.h"
#include "Zorvik/OpenCL/OpenCLDevice.h"
#include "gpu_compositing/CudaDriverApi.h"
#include "gpu_compositing/GxDeviceAssets.h"
#include "gpu_compositing/GxKernelLaunch.h"
#include "gpu_compositing/GxVideoFrameBuffer.h"
#include "grading/GxMetaDataStorage.h"
#include "services/GxScriptParser.h"
#include "shaders/GxShaderLookupTable.h"
#include "shaders/GxZVTexture.h"
#include "support/DebugEntry.h"
#include "support/DeviceFrames.h"
#include "support/RecordingDevice.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <algorithm>
#include <cstring>
#include <dlfcn.h>
#include <fstream>
#include <numeric>

namespace DeviceServicesTest {
using namespace Tinctora;
using namespace test_support;
using namespace test_masks;
using zelcore::logging::LogMessage;
using zelcore::utility::Guid;

namespace {

/// The layout's constant, then a letter for each argument; for bytes, their size.
template <class Layout>
std::string Launched(uint32_t framework) {
    const auto device = RecordingDevice::Create(framework);
    typename Layout::Pack pack;
    // The launch checks the frame's format and refuses some, as TheFirstFailureEndsIt shows, so
    // one that it accepts is set first.
    std::get<GxArgument::Format>(pack) = ZV::kFloatPixels;
    // Gives every texture argument a real block of one pixel and leaves the other arguments at
    // their defaults. The generic lambda sees each element's type, so a layout with any number of
    // textures is filled.
    const auto fill = [&]<class Element>(Element& element) {
        if constexpr (std::is_same_v<Element, GxArgument::Texture>)
            element = ZV::AllocateDeviceMemory2D(device, 1, 1, ZV::kFloatPixels, 0);
    };
    std::apply([&](auto&... each) { (fill(each), ...); }, pack);
    EXPECT_EQ(nGxLaunchKernel<Layout>(device, hGxFindKernel(device, "M", "E"), {}, {}, pack), 0);
    // The textures allocated above belong to the pack, so they must be released before the blocks
    // in use are counted.
    GxReleaseKernelArgs<Layout>(pack);
    EXPECT_EQ(device->GetRecord().blocksInUse, 0u);

    const RecordingDevice::Launch& launch = device->GetRecord().launches.at(0);
    std::string text = std::to_string(launch.layout) + " ";
    // Byte arguments are told apart by alignment: 4, 8 and 16 divided by 8 give the indexes 0, 1
    // and 2, hence '4', '8' and 'V'. The other kinds use their own value as an index into "TBI".
    for (const auto& each : launch.arguments)
        text += each.kind == each.kBytes ? "48V"[each.alignment / 8] : "TBI"[each.kind];
    return text;
}

TEST(KernelLaunch, EachLayoutReachesEachFrameworkInItsWay) {
    using namespace GxLayout;
    const std::pair<std::string (*)(uint32_t), std::string> layouts[] = {{Launched<Image>, "32 BBT4444"},
                                                                         {Launched<Convolve>, "36 BBT44444"},
                                                                         {Launched<ConvolveCS>, "36 BBBT44444"},
                                                                         {Launched<FadeA>, "20 IIB44444"},
                                                                         {Launched<FadeB>, "20 IIBB44444"},
                                                                         {Launched<Linearize>, "20 IIB44444"},
                                                                         {Launched<LinearizeCS>, "16 IIB4444"},
                                                                         {Launched<ColorCurves>, "20 IITTB44444"},
                                                                         {Launched<ColorCurvesCS>, "20 IITTBB44444"},
                                                                         {Launched<ToneCurves>, "52 IIT4444V4"},
                                                                         {Launched<VmColor>, "20 IITB44444"},
                                                                         {Launched<VmColorCS>, "20 IITBB44444"},
                                                                         {Launched<LUT1D3D>, "32 TTBBT4444"},
                                                                         {Launched<SecondaryKey>, "32 TBBT4444"},
                                                                         {Launched<SecondaryKeyCS>, "32 TBBBT4444"},
                                                                         {Launched<TwoImages>, "32 TBBT4444"},
                                                                         {Launched<Primary>, "36 TBBT44444"}};
    for (uint32_t framework = 0; framework <= 5; ++framework)
        for (auto [launched, expected] : layouts) {
            // Some frameworks take buffers, and some textures too, as plain eight-byte values. "32
            // BBT4444" is expected as "32 88T4444" for framework 0 and as "32 8884444" for 1 and
            // 5. The loop copies each pair, so these replacements do not reach the table and the
            // next framework starts from the original text.
            if (framework < 2 || framework == 5) std::ranges::replace(expected, 'B', '8');
            if (framework == 1 || framework == 5) std::ranges::replace(expected, 'T', '8');
            EXPECT_EQ(launched(framework), expected) << framework;
        }
}

TEST(KernelLaunch, TheFirstFailureEndsIt) {
    const auto run = [](const auto& device, zelmediatypes::PixelFormat format) {
        return nGxRunKernel<GxLayout::Image>(device, "M", "E", 100, 20, nullptr, nullptr, ZV::Texture(), 100u, format,
                                             100u, 20u);
    };
    const auto sound = RecordingDevice::Create(4, ZV::kVendorNVIDIA);
    ASSERT_EQ(run(sound, ZV::kHalfPixels), 0);
    const RecordingDevice::Launch launch = sound->GetRecord().launches.at(0);
    // The grid counts blocks of 16 x 16 and is rounded up so that the edges are covered: 100 / 16
    // = 6.25 gives 7, and 20 / 16 = 1.25 gives 2.
    EXPECT_EQ(std::tuple(launch.gridX, launch.gridY, launch.blockX, launch.blockY), std::tuple(7, 2, 16, 16));
    // The fifth argument is the pixel format. For half-float pixels the kernel receives a 32-bit
    // zero instead of the format code.
    EXPECT_EQ(launch.arguments[4].bytes, std::vector<uint8_t>(4, 0));

    // Repeats the run once for each call that the good run made, failing that call. If call 3
    // fails, exactly 4 calls may be on record, which proves that nothing is attempted after an
    // error.
    for (size_t call = 0; call < sound->GetRecord().calls.size(); ++call) {
        const auto device = RecordingDevice::Create(4);
        device->GetRecord().failingCall = call;
        EXPECT_LT(run(device, ZV::kHalfPixels), 0);
        EXPECT_EQ(device->GetRecord().calls.size(), call + 1);
    }
    EXPECT_LT(run(sound, 0x0008012061726762), 0) << "a kernel would write beyond a frame of bytes";
    // Counts over both runs on this device: the refused one must not have loaded the kernel a
    // second time.
    EXPECT_EQ(std::ranges::count(sound->GetRecord().calls, "LoadKernel"), 1);
}

TEST(DeviceAssets, EqualParametersGoUpOnceAndAFailureLeavesNothing) {
    float block[8] = {1, 2, 3, 4, 5, 6, 7, 8};
    const auto sound = RecordingDevice::Create(2);
    // The size is given in groups of four floats, so 2 covers the whole block of 8. The change to
    // block[7] further down therefore has to count as different content.
    const auto first = pvGxUploadParameters(sound, block, 2);
    const size_t calls = sound->GetRecord().calls.size();
    EXPECT_EQ(std::memcmp(first.get(), block, sizeof(block)), 0);
    EXPECT_EQ(pvGxUploadParameters(sound, block, 2), first);
    // An equal block must come from the cache without a single further call to the device, not
    // just with an equal pointer.
    EXPECT_EQ(sound->GetRecord().calls.size(), calls);
    block[7] = 9;
    EXPECT_NE(pvGxUploadParameters(sound, block, 2), first);

    // Each round needs a new device, since a cached block on a used one would hide the failure.
    for (size_t call = 0; call < calls; ++call) {
        const auto device = RecordingDevice::Create(2);
        device->GetRecord().failingCall = call;
        EXPECT_FALSE(pvGxUploadParameters(device, block, 2));
        EXPECT_EQ(device->GetRecord().blocksInUse, 0u);
    }
}

TEST(DeviceAssets, ABakedTableGoesUpAsItIsOrTransposedAndOnlyCUDABindsItAgain) {
    CGxScriptParser parser;
    CGxShaderLookupTable table(2);
    table.AddFunction(CGxShaderLookupTable::kToneCurves, "0r,1g,2b,2a", "");
    table.Update(parser, CGxMetaDataStorage(), "T", nullptr, {});
    for (const uint32_t framework : {0, 3}) {
        const auto device = RecordingDevice::Create(framework);
        const auto plain = pvOnDevice(device, &table, false), transposed = pvOnDevice(device, &table, true);
        // Row 1, entry 700 of a table 1024 wide, green channel: the float at (1024 + 700) * 4 + 1
        // = 6897. Transposed, a row holds 3 entries, and the same value lies at (700 * 3 + 1) * 4
        // + 1 = 8405.
        const float expected = table.pfGetBuffer()[(1024 + 700) * 4 + 1];
        // With an expected zero, memory that was never written could pass the comparisons below.
        ASSERT_NE(expected, 0);
        EXPECT_EQ(static_cast<float*>(plain.get())[(1024 + 700) * 4 + 1], expected);
        EXPECT_EQ(static_cast<float*>(transposed.get())[(700 * 3 + 1) * 4 + 1], expected);

        const Guid identity = Guid::CreateUnique();
        // The same identity is inserted twice. Both rounds must yield an image, but framework 3
        // gets the second one without a new binding, while framework 0 binds again.
        for (int time = 0; time < 2; ++time) {
            ZV::Texture texture;
            EXPECT_TRUE(bGxInsertLookupTableTexture(device, nullptr, "t", "M", plain.get(), identity, 3 * 16384, 0,
                                                    1024, 3, 0, ZV::kFloatPixels, texture));
            EXPECT_TRUE(texture.mImage);
        }
        EXPECT_EQ(device->GetRecord().bindings.size(), framework == 0 ? 2u : 1u);
        // A row has 1024 entries of 16 bytes, which makes 16384.
        EXPECT_EQ(device->GetRecord().bindings[0].pitch, 16384u);
    }
}

TEST(DeviceAssets, AFailedUploadOfColourParametersIsLogged) {
    std::vector<LogMessage> log;
    zelcore::logging::SetLogSink([&](const LogMessage& message) { log.push_back(message); });
    const auto device = RecordingDevice::Create(2, ZV::kVendorMali);
    // Set after the device has been created, so the first call that the upload makes is the one
    // that fails.
    device->GetRecord().failingCall = 0;
    std::shared_ptr<void> block;
    const int32_t result = UploadColorParams("M", device, {}, std::make_shared<ZV::ColorConvertParams>(), block);
    // The sink refers to the local log, so it is removed before the assertions, which may leave
    // the test early.
    zelcore::logging::SetLogSink({});
    EXPECT_LT(result, 0);
    ASSERT_EQ(log.size(), 1u);
    EXPECT_EQ(log[0].message, "Error: CopyColorParams API failed");
    EXPECT_EQ(log[0].attributes, (std::vector<zelcore::logging::LogAttribute>{{"result", result}, {"vendor", "Mali"}}));
}

/// A driver stays loaded, so each is tried in a process of its own.
void ExpectWithDriver(const char* name, bool (*holds)()) {
    // In this style the child process starts the test program afresh instead of continuing from a
    // fork of the parent.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const std::string path = BuildFolder() + "/lib" + name + ".so";
    // The exit code is all that comes back from the child. That is why the checks are chained into
    // one bool, and why a library that does not load also counts as a failure.
    EXPECT_EXIT(std::exit(dlopen(path.c_str(), RTLD_NOW) && holds() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(CudaLoader, NeedsTheRequiredFunctionsAndAGoodStart) {
    ExpectWithDriver("WholeCuda", [] {
        const auto device = RecordingDevice::Create(ZV::kFrameworkCUDA);
        std::string logged;
        zelcore::logging::SetLogSink([&](const LogMessage& message) { logged += message.message; });
        // The order is part of the test. A start that fails with 100 leaves globals unresolved,
        // and a later good start in the same process still works. The final comparison requires
        // exactly one message over the whole chain.
        return LoadCudaDriverApi(100) == 100 && ZV::LoadGlobal(device, "M", "inColorConvertParams") == 0 &&
               LoadCudaDriverApi(0) == 0 && !GetCudaEntryPoint("cuGetErrorName") &&
               ZV::LoadGlobal(device, "M", "inColorConvertParams") == 0x1234 &&
               ZV::LoadGlobal(device, "M", "other") == 0 && logged == "CUDA Error";
    });
    ExpectWithDriver("LackingCuda", [] {
        // One required function is missing, so loading reports 999 even though another entry point
        // was resolved and can still be fetched.
        return LoadCudaDriverApi(0) == 999 && GetCudaEntryPoint("cuCtxSetCurrent") && !GetCudaEntryPoint("cuMemcpy");
    });
}

TEST(ZVTexture, ALongRowIsShortenedInACopyOfItsOwn) {
    CGx3DLUT row, cube;
    row.bSetSize(8192, false);
    // The integer division comes first, so the four channels of an entry share one value and the
    // table climbs evenly from 0 to 1 over its 8192 entries.
    for (int i = 0; i < 4 * 8192; ++i) row.pfGetWritableTable()[i] = i / 4 / 8191.0f;
    cube.bSetSize(2, true);
    std::fill_n(cube.pfGetWritableTable(), 32, 0.5f);
    cube.SetShaper(&row);

    const auto device = RecordingDevice::Create(2);
    CGxZVTexture ofRow(row, device), ofCube(cube, device);
    EXPECT_EQ(row.nGetSize(), 8192u);
    EXPECT_EQ(cube.poGetShaper()->nGetSize(), 8192u);
    // Half a texel of the shortened table: the offset shows that 4096 entries are in use, while
    // the checks above show that the source tables keep their 8192.
    EXPECT_FLOAT_EQ(ofRow.GetTextureOffset()[0], 0.5f / 4096);
    EXPECT_NEAR(static_cast<float*>(ofRow.pvOnDevice(device, false).get())[4 * 4095], 1, 1e-6);
    // With true, pvOnDevice gives the cube's shaper, and entry 1365 of 4096 on an even ramp is
    // 1365 / 4095 = 1/3. The row has no shaper, so the same request returns null for it.
    EXPECT_NEAR(static_cast<float*>(ofCube.pvOnDevice(device, true).get())[4 * 1365], 1 / 3.0, 1e-4);
    EXPECT_EQ(static_cast<float*>(ofCube.pvOnDevice(device, false).get())[0], 0.5f);
    EXPECT_FALSE(ofRow.pvOnDevice(device, true));
}

TEST(ZVTexture, AChangedFileIsNotServedFromTheDevicesCache) {
    const TemporaryFolder folder;
    const auto device = RecordingDevice::Create(2);
    CGxIndex<CGxZVTexture, 0> index;
    for (const float black : {0.25f, 0.5f}) {
        // The temporary stream closes at the end of the statement, so the file is complete before
        // it is read. The path and the device stay the same in both rounds; only the contents
        // differ.
        std::ofstream(folder / "a.cube") << "LUT_1D_SIZE 2\n" << black << " 0 0\n1 1 1\n";
        CGxZVTexture texture(index, (folder / "a.cube").c_str(), 0, device);
        EXPECT_EQ(static_cast<float*>(texture.pvOnDevice(device, false).get())[0], black);
    }
}

/// The machine's driver, which pretends that it can make images of buffers.
struct WrappingDriver {
    // Static, because the replaced entry points are plain C function pointers and their lambdas
    // cannot capture anything.
    static inline int wrapped = 0;
    static inline bool refuses = false;

    static ZV::OpenCLEntryPoints Make() {
        ZV::OpenCLEntryPoints cl = *ZV::GetOpenCLEntryPoints();
        // Answers the extension query with a single extension name and passes the others on, apart
        // from one that it refuses. Callers may ask for the size first with a null value, so each
        // output is written only when its pointer is given.
        cl.clGetDeviceInfo = [](cl_device_id device, cl_device_info what, size_t size, void* value, size_t* sizeOut) {
            static constexpr char kExtension[] = "cl_khr_image2d_from_buffer";
            if (what == 0x104A) return CL_INVALID_VALUE;
            if (what != CL_DEVICE_EXTENSIONS)
                return ZV::GetOpenCLEntryPoints()->clGetDeviceInfo(device, what, size, value, sizeOut);
            if (value) std::memcpy(value, kExtension, sizeof(kExtension));
            if (sizeOut) *sizeOut = sizeof(kExtension);
            return CL_SUCCESS;
        };
        cl.clCreateImage = [](cl_context context, cl_mem_flags flags, const cl_image_format* format,
                              const cl_image_desc* description, void*, cl_int* error) {
            cl_image_desc plain = *description;
            if (plain.buffer && refuses) return *error = CL_INVALID_IMAGE_SIZE, cl_mem();
            // Counts images made on a buffer whose rows are packed without gaps at 16 bytes a
            // pixel.
            wrapped += plain.buffer && plain.image_row_pitch == plain.image_width * 16;
            // The buffer and its pitch are removed so that the real driver creates an ordinary
            // image and needs no support for the extension.
            plain.buffer = nullptr, plain.image_row_pitch = 0;
            return ZV::GetOpenCLEntryPoints()->clCreateImage(context, flags, format, &plain, nullptr, error);
        };
        return cl;
    }
};

TEST(ZVTexture, ABufferIsWrappedOnlyWhereThatIsSafe) {
    // The device receives the address of this table, so the table must outlive it.
    static const ZV::OpenCLEntryPoints cl = WrappingDriver::Make();
    const auto device = ZV::OpenCLDevice::Open({.entryPoints = &cl});
    // Room for the largest request below: 256 x 2 x 2 pixels of 16 bytes.
    const auto block = ZV::AllocateDeviceMemory(device, 256 * 4 * 16);
    // Binding must succeed on either route; the counter alone tells whether the buffer was
    // wrapped. It is reset on each call so that earlier requests do not add to it.
    const auto wraps = [&](uint32_t width, uint32_t depth, ZV::FilterMode filter = ZV::kFilterPoint) {
        ZV::Texture texture;
        WrappingDriver::wrapped = 0;
        EXPECT_TRUE(bGxLoadAndBindZVTexture(&texture, device, "M", "t", block.get(), 0, width, 2, depth,
                                            ZV::kAddressClamp, filter, ZV::kFloatPixels, false));
        return WrappingDriver::wrapped == 1;
    };
    EXPECT_TRUE(wraps(256, 0));
    EXPECT_FALSE(wraps(255, 0));
    EXPECT_FALSE(wraps(256, 2));
    EXPECT_FALSE(wraps(256, 0, ZV::kFilterLinear)) << "a table outlives its block";
    // When the driver refuses the wrapped image, the binding must fall back to another route and
    // still succeed.
    WrappingDriver::refuses = true;
    EXPECT_FALSE(wraps(256, 0));
    WrappingDriver::refuses = false;
    const DebugEntry never("ZV.disable_cl_khr_image2d_from_buffer", "true");
    EXPECT_FALSE(wraps(256, 0));
}

/// How many pixels differ from the processor's scan by more than 0.02.
size_t CountDifferences(Mask& mask, int width, int height, double scale = 1, double offset = 0) {
    const ZV::DeviceRef device = GetOpenCLDevice();
    // What is not written shows, and so does what is written behind the frame.
    const size_t count = size_t(width) * height;
    // Rounds up to whole pixels of four floats with 5 to 8 floats to spare, so drawn[count]
    // exists. For a frame of one pixel, (1 + 8) / 4 * 4 gives 8 floats.
    std::vector<float> drawn((count + 8) / 4 * 4, -1), scanned(count);
    PX::CachedDeviceMemory memory;
    memory.Allocate(device, {}, drawn.size() * 4, ZV::kFloatPixels);
    device->GetQueue()->Write(drawn.data(), memory.GetDeviceMemory(), 0, drawn.size() * 4);
    EXPECT_EQ(mask.nRasterizeOnGPU(device, memory.GetFrame(), width, height, {scale, scale}, {offset, offset},
                                   mask.nGetKind() == Mask::kVignette),
              0);
    drawn = ReadDeviceFrame(memory.GetFrame());
    EXPECT_EQ(drawn[count], -1);

    // The scan works in the mask's own coordinates, so frame positions are mapped back. With scale
    // 1.5 and offset -9, column 0 lies at 9 / 1.5 = 6 and the right edge of a 200-pixel row at 209
    // / 1.5 = 139.3.
    for (int y = 0; y < height; ++y)
        mask.BuildRasterEdges((y - offset) / scale, -offset / scale, (width - offset) / scale, width, y, scanned.data(),
                              false);
    // Runs over the scanned values, so the spare floats are left out. The negated comparison also
    // counts a NaN as a difference.
    return std::inner_product(scanned.begin(), scanned.end(), drawn.begin(), size_t(0), std::plus(),
                              [](float a, float b) { return !(std::abs(a - b) <= 0.02); });
}

TEST(MaskOnDevice, VignettesEqualTheScan) {
    for (const auto& [width, height] : {std::pair{320, 180}, {321, 181}, {180, 321}, {1, 1}})
        for (const double roundness : {-100, -30, 0, 100}) {
            Mask mask(Mask::kVignette);
            mask.GetVignette() = {40, roundness, 60};
            EXPECT_EQ(CountDifferences(mask, width, height), 0u) << width << " " << roundness;
        }
}

TEST(MaskOnDevice, EdgesThatPassNearTheOriginLeaveNoCracks) {
    // One of a square vignette's edges runs through the frame's corner.
    Mask vignette(Mask::kVignette);
    vignette.GetVignette() = {77, -93, 53};
    EXPECT_EQ(CountDifferences(vignette, 320, 180), 0u);

    // The frame lies wholly inside this square, whose diagonals run along y = x and x + y = 77.
    // Both cross the frame, so a gap between triangles that meet there would show as a wrong
    // pixel.
    Mask large;
    AddCorners(First(large), {{-3500, -3500}, {3577, -3500}, {3577, 3577}, {-3500, 3577}});
    EXPECT_EQ(CountDifferences(large, 64, 64), 0u);
}

TEST(MaskOnDevice, AnOutlineThatCrossesItselfEqualsTheScan) {
    // The star's middle, and most of the second outline, is enclosed twice in the same direction.
    // This is where a fill that counts turns differs from one that only tells odd from even.
    const Places star = {{32.5, 2.5}, {50.5, 58.5}, {3.5, 23.5}, {61.5, 23.5}, {14.5, 58.5}};
    const Places twiceRound = {{52.1, 30.3}, {30.2, 50.4}, {10.3, 30.1}, {30.1, 10.3},
                               {50.3, 30.2}, {30.3, 58.1}, {12.1, 30.3}, {30.3, 12.1}};
    for (const Places& corners : {star, twiceRound}) {
        Mask mask;
        AddCorners(First(mask), corners);
        EXPECT_EQ(CountDifferences(mask, 64, 64), 0u) << corners.size();
    }
}

TEST(MaskOnDevice, AFeatherOfUnevenWidthEqualsTheScan) {
    // How far the outer sides of a square's corners are pulled away. The last twists a band.
    const Places square = {{40, 30}, {110, 30}, {110, 80}, {40, 80}};
    for (const Places& pulls : {Places{{-30, -25}, {10, -10}, {9, 9}, {-5, 5}}, Places{{-25, -25}},
                                Places{{-20, -3}, {0, -20}}, Places{{60, -20}, {-60, -15}}}) {
        Mask mask;
        AddCorners(First(mask), square);
        // A list shorter than four leaves the remaining corners of the square without a feather.
        for (size_t i = 0; i < pulls.size(); ++i) {
            First(mask).SelectNearest(square[i], 1, Contour::kReplace, Mask::kOuter);
            First(mask).MoveSelection(pulls[i], true);
        }
        // At 0.25 the square shrinks to a few pixels, and at 2.3 its right side lies at 253,
        // beyond the frame of 160.
        for (const double scale : {0.25, 1.0, 2.3}) EXPECT_EQ(CountDifferences(mask, 160, 110, scale), 0u) << scale;
    }
}

TEST(MaskOnDevice, DrawnContoursEqualTheScan) {
    Places corners = {{20.2, 20.3}, {110.2, 30.3}, {70.2, 60.3}, {101.27, 110.3}, {25.2, 90.3}};
    // The corners are reversed after the first round, so the same shape is drawn in both
    // directions. The direction also decides below whether the second contour is positive.
    for (int direction = 0; direction < 2; ++direction, std::ranges::reverse(corners)) {
        Mask mask;
        AddCorners(First(mask), corners);
        EXPECT_LE(CountDifferences(mask, 128, 128), 2u) << "a hard edge may pass through a pixel's very place";
        First(mask).Adjust(8, false, true);
        First(mask).AdjustFalloff(0.3, 0.8, false, true);
        EXPECT_EQ(CountDifferences(mask, 128, 128), 0u);
        EXPECT_EQ(CountDifferences(mask, 200, 150, 1.5, -9), 0u);

        Contour& second = *mask.GetData().poGetAt(mask.GetData().Add(new Contour));
        AddCorners(second, {{30.5, 30.5}, {30.5, 60.5}, {45.5, 60.5}});
        second.SetPositive(direction);
        EXPECT_EQ(CountDifferences(mask, 200, 150, 1.5, -9), 0u);
    }
}

TEST(MaskOnDevice, AFineContourFillsSeveralPagesAndLeavesNoCracksInALargeFrame) {
    Places corners;
    for (int i = 0; i < 400; ++i)
        corners.push_back({16 + 9 * std::cos(i * M_PI / 200), 15 + 9 * std::sin(i * M_PI / 200)});
    Mask mask;
    AddCorners(First(mask), corners);
    First(mask).Adjust(4, false, true);
    EXPECT_EQ(CountDifferences(mask, 32, 32), 0u);
    // Confirms that the outline really needs more than one page in a tile; without this the
    // comparison above could pass without testing that case.
    EXPECT_GT(First(mask).BuildTriangleBins(32, 32, {1, 1}, {}).nGetPagesPerTile(), 1u);
    // At this scale the radius of 9 becomes about 1182 pixels, and neighbouring corners lie about
    // 19 pixels apart.
    EXPECT_EQ(CountDifferences(mask, 3840, 2160, 131.3, -7), 0u);
}

TEST(VideoFrameBuffer, ShowsAndCopiesAFrameWhereverItLies) {
    std::vector<float> rgba(4 * 5 * 3);
    std::iota(rgba.begin(), rgba.end(), 0.0f);
    const auto onDevice = MakeDeviceFrame(GetOpenCLDevice(), 5, 3, rgba);
    PX::VideoFrameRef onHost;
    PX::CreateVideoFrame(onHost, 0x0008013A61724742, 5, 3, {2, 1});
    ASSERT_EQ(PX::GPUFrameManipulators::CopyFrame(onHost, onDevice, 4, {}), 0);

    for (const auto& frame : {onDevice, onHost}) {
        const CGxVideoFrameBuffer buffer(frame);
        const bool isOnHost = frame == onHost;
        EXPECT_NE(buffer.bIsOnGPU(), isOnHost);
        EXPECT_EQ(buffer.oAspectRatioCorrection.dX, isOnHost ? 2 : 1);
        std::array<float, 4> pixel;
        // Column 99 is beyond the frame and is taken as the last one, 4. The pixel starts at (1 *
        // 5 + 4) * 4 = 36, in RGBA order for both frames.
        ASSERT_TRUE(buffer.bReadPixel(99, 1, pixel.data()));
        EXPECT_EQ(pixel, (std::array<float, 4>{36, 37, 38, 39}));
        const auto copy = buffer.poCreateCPUCopy();
        EXPECT_EQ(copy->nGetChannelOrder(), isOnHost ? GxFormat::kOrderBGR : GxFormat::kOrderRGB);
        // The second pixel of row 2 starts at (2 * 5 + 1) * 4 = 44. The host frame stores blue
        // first, so its copy shows 46 there.
        EXPECT_EQ(reinterpret_cast<const float*>(copy->ppGetRows()[2])[4], isOnHost ? 46 : 44);
    }
    EXPECT_ANY_THROW(CGxVideoFrameBuffer(onDevice).pvGetData());
    PX::CreateVideoFrame(onHost, 0x0008032078726762, 5, 3, {});
    EXPECT_FALSE(CGxVideoFrameBuffer(onHost).poCreateCPUCopy());
}

TEST(VideoFrameBuffer, WhiteIsWhiteInTheCopyOfAFrameOf16Bits) {
    PX::VideoFrameRef frame;
    PX::CreateVideoFrame(frame, 0x0008012461726742, 3, 1, {1, 1});
    // Values on both sides of 32767 and 32768, and the largest one, show where white is reached
    // and what happens above it.
    constexpr uint16_t kPixels[] = {0, 1, 16383, 16384, 20000, 32766, 32767, 32768, 65535, 0, 0, 32767};
    std::memcpy(frame.Query<PX::IVideoFrame2DPixelMemoryAccess>()->GetPixels(), kPixels, sizeof(kPixels));
    const CGxVideoFrameBuffer buffer(frame);
    const auto copy = buffer.poCreateCPUCopy();
    for (int x = 0; x < 3; ++x) {
        float expected[4], copied[4];
        ASSERT_TRUE(buffer.bReadPixel(x, 0, expected));
        copy->GetPixelFloat(x, 0, copied);
        // Readings above 1 are cut off at 1 in the copy. The tolerance is just over half a step of
        // 16 bits, which leaves room for rounding and nothing more.
        for (int c = 0; c < 4; ++c) EXPECT_NEAR(copied[c], std::min(expected[c], 1.f), 0.51 / 65535) << x << c;
    }
}

TEST(VideoFrameBuffer, SegmentsHaveOnlyASize) {
    struct Segments : HL::IVideoSegments {
        zelmediatypes::Rect GetBounds() const override { return {0, 0, 1920, 3}; }
        zelmediatypes::PixelAspectRatio GetPixelAspectRatio() const override { return {}; }
    };
    const CGxVideoFrameBuffer buffer({}, 0, std::make_shared<Segments>(), {2, 0, "", 1, false});
    // The buffer's size is a quarter of the bounds: 1920 / 4 = 480, and 3 / 4 still gives a height
    // of 1, not 0. The render size keeps the full 1920.
    EXPECT_EQ(std::tuple(buffer.nGetWidth(), buffer.nGetHeight(), buffer.oRenderSize.nWidth), std::tuple(480, 1, 1920));
    EXPECT_TRUE(buffer.bIsOnGPU());
    EXPECT_FALSE(buffer.pvGetData() || buffer.poCreateCPUCopy());
}

} // namespace
} // namespace DeviceServicesTest
