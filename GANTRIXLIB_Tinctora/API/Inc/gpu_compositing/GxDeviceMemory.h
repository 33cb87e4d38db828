#pragma once

#include "Quorbit/VideoFrame.h"
#include "Zorvik/Device.h"

namespace Tinctora {

/// The block that holds a device's frame; null for an empty reference. Throws the host's exception for another frame.
void* GetGPUVideoFrameMemoryAccess(const zelcore::classref::InterfaceRef<QB::IVideoFrame>& frame);

/** A block of a device's own memory, for as long as the object lives. Work that was queued may go on after that. */
class CGxDeviceBuffer {
public:
    /// `bHostWrites` is a hint for the allocator.
    CGxDeviceBuffer(const ZV::DeviceRef& device, uint64_t nBytes, bool bHostWrites = false);
    CGxDeviceBuffer(const CGxDeviceBuffer&) = delete;
    ~CGxDeviceBuffer();

    /// Null when there was no memory.
    void* pvGetAllocation() const { return mAllocation; }

protected:
    CGxDeviceBuffer(ZV::DeviceRef device, void* pAllocation) : mDevice(std::move(device)), mAllocation(pAllocation) {}

    const ZV::DeviceRef mDevice;
    ZV::CompletionEvent mLastUse;
    void* const mAllocation;
};

/** A block that the host can map, through which bytes go to a device and come from it. */
class CGxDeviceMemoryBlock : public CGxDeviceBuffer {
public:
    CGxDeviceMemoryBlock(const ZV::DeviceRef& device, uint64_t nBytes, bool bHostWrites);
    ~CGxDeviceMemoryBlock();

    /// Waits for the queue. Null on failure. It holds until `nUnmap`, and a second call gives the same.
    void* Map();
    /// After a failure the block is still mapped.
    int32_t nUnmap();
    /// The block is in use until that event; until the work that is queued now, for an empty one.
    void SetEvent(ZV::CompletionEvent event);

    /// Fills the block with its size of bytes, and copies it into another. Negative on failure.
    int32_t nUpload(const void* pBytes, void* pDestination);

private:
    const uint64_t mBytes;
    bool mIsPending = false;
    void* mMapping = nullptr;
};

} // namespace Tinctora
