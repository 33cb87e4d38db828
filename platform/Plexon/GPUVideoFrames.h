#pragma once

// Frames in a device's memory.

#include "Plexon/VideoFrames.h"
#include "Zorvik/Device.h"

namespace PX {

/** Its presence says that the pixels lie in a device's memory. Such a frame also offers
 *  IVideoFrame2DPixelMemoryAccess, whose `GetPixels` is null, and the three interfaces that follow. */
class IGPUVideoFrame {
public:
    static constexpr const char* kInterfaceName = "PX::IGPUVideoFrame";

    virtual ~IGPUVideoFrame();
};

class IGPUVideoFrameMemoryAccess {
public:
    static constexpr const char* kInterfaceName = "PX::IGPUVideoFrameMemoryAccess";

    virtual ~IGPUVideoFrameMemoryAccess();

    /** A block of the device's memory manager, with the top row first. */
    virtual void* GetDeviceMemory() const = 0;
};

class ICompletionEventVideoFrame {
public:
    static constexpr const char* kInterfaceName = "PX::ICompletionEventVideoFrame";

    virtual ~ICompletionEventVideoFrame();

    /** The device on whose queue the frame is written. */
    virtual ZV::DeviceRef GetDevice() const = 0;
};

class IHardwareResidentBufferAccessVideoFrame {
public:
    static constexpr const char* kInterfaceName = "PX::IHardwareResidentBufferAccessVideoFrame";

    virtual ~IHardwareResidentBufferAccessVideoFrame();

    /** Whether a hardware decoder shares the frame. Here the flag is only carried. */
    virtual bool IsHardwareResident() const = 0;
};

/** A device's frame whose newest pixels may still lie with the host. The frames made here never do, and lack it. */
class IHostVideoFrame {
public:
    static constexpr const char* kInterfaceName = "PX::IHostVideoFrame";

    virtual ~IHostVideoFrame();

    /** Negative on failure. */
    virtual int32_t UploadToDevice() = 0;
    virtual bool NeedsUpload() const = 0;
};

/** Makes a frame in the device's memory, its content undefined and its rows without gaps. The format is one of the four
 *  of Zorvik/MemoryManager.h. The arguments without a name change nothing: the device's pool recycles the memory.
 *
 *  Negative, with `out` empty, for another format, a side outside 1 to 65535, and when there is no memory. */
int32_t CreateGPUVideoFrame(VideoFrameRef& out, const ZV::DeviceRef& device, zelmediatypes::PixelFormat format,
                            int32_t width, int32_t height, zelmediatypes::PixelAspectRatio pixelAspectRatio = {1, 1},
                            QB::FieldType fieldType = QB::FieldType::progressive, zelmediatypes::Point origin = {},
                            const zelmediatypes::color::ColorSpace& colorSpace = {}, uint64_t = 0, uint64_t = 0,
                            uint64_t = 0, const std::shared_ptr<void>& = {}, const VideoFrameRef& = {},
                            bool hardwareResident = false);

/** Memory of a device for something that takes long to draw, and is found again by the identity of its content. */
class CachedDeviceMemory {
public:
    /** Lets go of what it held, and gets `size` bytes. True when they hold that content already. Otherwise the caller
     *  draws it and calls `Publish`; without memory `GetFrame` is empty. Under the empty identity nothing is found. */
    bool Allocate(const ZV::DeviceRef& device, const zelcore::utility::Guid& identity, uint64_t size,
                  zelmediatypes::PixelFormat format);
    /** The content is drawn, or its drawing is queued: from now on everyone finds it, and nobody may change it. */
    void Publish();

    /** One row that spans the memory. */
    const VideoFrameRef& GetFrame() const { return mFrame; }
    /** Null while there is none. */
    void* GetDeviceMemory() const { return mMemory.get(); }

private:
    VideoFrameRef mFrame;
    std::shared_ptr<void> mMemory;
    zelcore::utility::Guid mIdentity;
    uint64_t mSize = 0;
};

namespace GPUFrameManipulators {

/** Copies a frame into another of the same size, and converts its format and its colour space as `TRV::ConvertFrame`
 *  does; an empty colour space on either side leaves the colours alone. The work is done on the device.
 *
 *  One of the two may lie in the host's memory, as "BGra", "BGrx", "Bgra", "Bgrx", "bgra" or "bgrx", with its first row
 *  for the top one. There is one quality. Negative for frames that do not go together, and when the device fails. */
int32_t CopyFrame(const VideoFrameRef& destination, const VideoFrameRef& source, int32_t renderQuality,
                  const zelmediatypes::color::ColorManagementSettings& settings);

} // namespace GPUFrameManipulators
} // namespace PX
