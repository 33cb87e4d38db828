#pragma once

#include "Plexon/VideoFrames.h"

#include <functional>

namespace PX {

/** A frame that makes its own pixels, from what a decoder of raw pictures needs. */
class IHardwareResidentVideoFrame {
public:
    static constexpr const char* kInterfaceName = "PX::IHardwareResidentVideoFrame";

    virtual ~IHardwareResidentVideoFrame();

    /** `parameters` are the record that the frame's maker names. Negative when there is no picture afterwards. */
    virtual int32_t AcquireHardwareMemory(const std::shared_ptr<void>& parameters) = 0;
};

using FillPicture = std::function<int32_t(const std::shared_ptr<void>& parameters, const host::Picture& picture)>;

/** Like CreateVideoFrame, for a frame that has that interface too. Here its pixels lie in the host's memory, and
 *  `fill` makes them at once. */
int32_t CreateHardwareResidentVideoFrame(VideoFrameRef& out, zelmediatypes::PixelFormat format, int32_t width,
                                         int32_t height, zelmediatypes::PixelAspectRatio pixelAspectRatio,
                                         const zelmediatypes::color::ColorSpace& colorSpace, FillPicture fill);

} // namespace PX
