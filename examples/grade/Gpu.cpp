/*
 * Takes a picture from host memory to the OpenCL device, lets the document render it there, and
 * copies the result back into the caller's frame. Each step that fails throws with the device's
 * name in the message. The caller's frame is written only by the last step, so an earlier failure
 * leaves it as it was.
 */
#include "Gpu.h"

#include "Failure.h"
#include "Plexon/GPUVideoFrames.h"
#include "Quorbit/Quorbit.h"
#include "gpu_compositing/GxVideoFrameBuffer.h"
#include "gpu_compositing/GxZVCompositingEngine.h"
#include "zelcore/Debug.h"

#include <cstdio>

using namespace Tinctora;

namespace {

/** The engine tells why a render failed in an assertion of the host's. While this lives, that is kept, not printed. */
class FailureReason {
public:
    // The sink holds this object's address, so it must be removed before the object dies; the
    // destructor does that. A later assertion replaces the text of an earlier one.
    FailureReason() {
        zelcore::debug::SetTraceSink([this](std::string_view category, int, std::string_view text) {
            constexpr std::string_view kStart = "Error: ";
            // For a text of nothing but line ends, find_last_not_of gives npos, and npos + 1 is 0,
            // so the text becomes empty.
            text = text.substr(0, text.find_last_not_of("\r\n") + 1);
            if (const size_t start = text.find(kStart); category == "zelcore.Assert" && start != text.npos)
                mText = text.substr(start + kStart.size());
            else
                std::fprintf(stderr, "%.*s\n", int(text.size()), text.data());
        });
    }
    ~FailureReason() { zelcore::debug::SetTraceSink({}); }

    const std::string& Get() const { return mText; }

private:
    // Stays when the render fails without such an assertion.
    std::string mText = "the render failed";
};

PX::VideoFrameRef Upload(const ZV::DeviceRef& device, const CGxComplexFrameBuffer& frame) {
    const uint32_t width = frame.nGetWidth(), height = frame.nGetHeight();
    const zelmediatypes::PixelFormat blueFirstFloats = QB::SDKToBEPixelFormat(MakePixelFormatName("BGra"));
    PX::VideoFrameRef onHost, onDevice;
    Require(PX::CreateVideoFrame(onHost, blueFirstFloats, width, height, {1, 1}) >= 0 &&
                PX::CreateGPUVideoFrame(onDevice, device, ZV::kFloatPixels, width, height) >= 0,
            "the picture is too large for " + device->GetName());

    const auto access = onHost.Query<PX::IVideoFrame2DPixelMemoryAccess>();
    for (uint32_t y = 0; y < height; ++y) {
        // Rows are found by the frame's own row length, which may differ from 16 * width bytes.
        auto* const row =
            reinterpret_cast<float*>(static_cast<char*>(access->GetPixels()) + ptrdiff_t{y} * access->GetRowBytes());
        frame.ReadPixelsFloat(y, 0, width, row);
        // The device format has blue first: floats 0 and 2 of each pixel change places, while
        // green and alpha stay.
        for (uint32_t x = 0; x < width; ++x) std::swap(row[4 * x], row[4 * x + 2]);
    }
    Require(PX::GPUFrameManipulators::CopyFrame(onDevice, onHost, 0, {}) >= 0,
            "cannot bring the picture to " + device->GetName());
    return onDevice;
}

} // namespace

std::string RenderOnGpu(const CGrading& document, CGxComplexFrameBuffer& frame, double time) {
    const ZV::DeviceRef device = ZV::Detail::GetPrimaryDevice(ZV::DeviceKind::openCL);
    Require(device != nullptr, "--gpu needs an OpenCL driver with a device that has images, and found none");
    // Without this the engine would hand the picture back as it is.
    zelcore::debug::DebugDatabase::Instance().SetEntry("QB::IsGPUAccelerationAvailable", "true");

    PX::VideoFrameRef picture = Upload(device, frame);
    CGxZVCompositingEngine engine;
    const FailureReason reason;
    // The picture is passed by address, and what it holds after the call is the result that is
    // fetched below.
    const bool rendered = document.bRenderGPU(engine, &picture, time, engine.kNoSequence, /*pixelSize=*/1);
    Require(rendered, reason.Get() + " on " + device->GetName());

    const auto result = CGxVideoFrameBuffer(picture).poCreateCPUCopy();
    Require(result && result->bCopyTo(&frame), "cannot fetch the picture from " + device->GetName());
    return device->GetName();
}
