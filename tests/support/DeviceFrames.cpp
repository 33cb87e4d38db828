/*
 * Turns vectors of floats into frames on a device and back. The frame's format decides whether
 * samples travel as half or full floats, and both ways go through a vector in host memory of just
 * that type. Making a frame needs a device, but reading asks the frame for its own. Failed calls
 * end in an exception.
 */
#include "support/DeviceFrames.h"

#include <algorithm>
#include <stdexcept>

namespace test_support {
namespace {

void Check(int32_t result) {
    if (result < 0) throw std::runtime_error("the device refuses a test's frame");
}

void* GetMemory(const PX::VideoFrameRef& frame) {
    return frame.Query<PX::IGPUVideoFrameMemoryAccess>()->GetDeviceMemory();
}

// Four half floats take 8 bytes; any other size is handled as full floats.
bool IsHalf(zelmediatypes::PixelFormat format) { return ZV::GetDeviceBytesPerPixel(format) == 4 * sizeof(_Float16); }

template <class Sample>
void Write(const ZV::DeviceRef& device, const PX::VideoFrameRef& frame, const std::vector<float>& rgba) {
    // Narrowing happens here, so values that a half float cannot hold exactly come back rounded.
    std::vector<Sample> samples(rgba.size());
    std::ranges::transform(rgba, samples.begin(), [](float value) { return static_cast<Sample>(value); });
    Check(device->GetQueue()->Write(samples.data(), GetMemory(frame), 0, samples.size() * sizeof(Sample)));
}

template <class Sample>
std::vector<float> Read(const PX::VideoFrameRef& frame) {
    // Rows follow each other without padding: 16 x 2 pixels are 128 samples. The size_t comes
    // first so that the product is not computed in int.
    std::vector<Sample> samples(size_t(4) * frame->GetBounds().GetWidth() * frame->GetBounds().GetHeight());
    const ZV::DeviceRef device = frame.Query<PX::ICompletionEventVideoFrame>()->GetDevice();
    Check(device->GetQueue()->Read(GetMemory(frame), 0, samples.data(), samples.size() * sizeof(Sample)));
    return {samples.begin(), samples.end()};
}

} // namespace

ZV::DeviceRef GetOpenCLDevice() {
    const ZV::DeviceRef device = ZV::Detail::GetPrimaryDevice(ZV::DeviceKind::openCL);
    if (!device) throw std::runtime_error("no OpenCL device: run scripts/install-packages");
    return device;
}

PX::VideoFrameRef MakeDeviceFrame(const ZV::DeviceRef& device, int width, int height, const std::vector<float>& rgba,
                                  zelmediatypes::PixelFormat format,
                                  const zelmediatypes::color::ColorSpace& colorSpace) {
    PX::VideoFrameRef frame;
    Check(PX::CreateGPUVideoFrame(frame, device, format, width, height, {}, {}, {}, colorSpace));
    (IsHalf(format) ? Write<_Float16> : Write<float>)(device, frame, rgba);
    return frame;
}

std::vector<float> ReadDeviceFrame(const PX::VideoFrameRef& frame) {
    return IsHalf(frame->GetPixelFormat()) ? Read<_Float16>(frame) : Read<float>(frame);
}

} // namespace test_support
