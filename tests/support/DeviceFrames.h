#pragma once

// Frames of a graphics device from and to plain numbers, by no code of the system but the queue's own copies.

#include "Plexon/GPUVideoFrames.h"

#include <vector>

namespace test_support {

/// The machine's OpenCL device, the same for the whole program. Throws without one.
ZV::DeviceRef GetOpenCLDevice();

/// `rgba` has four values for each pixel, the top row first. Throws when the frame cannot be made.
PX::VideoFrameRef MakeDeviceFrame(const ZV::DeviceRef& device, int width, int height, const std::vector<float>& rgba,
                                  zelmediatypes::PixelFormat format = ZV::kFloatPixels,
                                  const zelmediatypes::color::ColorSpace& colorSpace = {});
std::vector<float> ReadDeviceFrame(const PX::VideoFrameRef& frame);

} // namespace test_support
