/*
 * Makes frames whose pixels are a block of device memory, and lets such blocks be found again
 * through the device's asset cache. `CreateGPUVideoFrame` checks its arguments and passes a
 * FrameDescription to `GPUVideoFrame::Create`. CachedDeviceMemory wraps a found or new block in a
 * frame of one row; its user calls `Allocate`, draws if that gave false, and then calls `Publish`.
 * Blocks are held by shared pointers, so a frame keeps its memory even when the CachedDeviceMemory
 * has let go.
 */
#include "Plexon/GPUVideoFrames.h"

#include "Zorvik/DeviceMemory.h"
#include "zelcore/ResultCodes.h"

namespace PX {
namespace {

// Filled by position in `CreateGPUVideoFrame` and in `Allocate`, so the order of the members
// matters.
struct FrameDescription {
    ZV::DeviceRef device;
    zelmediatypes::PixelFormat format;
    int32_t width, height;
    zelmediatypes::PixelAspectRatio pixelAspectRatio = {};
    QB::FieldType fieldType = QB::FieldType::progressive;
    zelmediatypes::Point origin = {};
    zelmediatypes::color::ColorSpace colorSpace = {};
    bool hardwareResident = false;
};

class GPUVideoFrame final : public QB::IVideoFrame,
                            public IVideoFrame2DPixelMemoryAccess,
                            public IGPUVideoFrame,
                            public IGPUVideoFrameMemoryAccess,
                            public ICompletionEventVideoFrame,
                            public IHardwareResidentBufferAccessVideoFrame {
public:
    GPUVideoFrame(FrameDescription description, std::shared_ptr<void> memory)
        : mDescription(std::move(description)), mMemory(std::move(memory)) {}

    static VideoFrameRef Create(const FrameDescription& d) {
        // Widened before multiplying: 65535 x 65535 pixels are 4,294,836,225, beyond int32_t even
        // at one byte each.
        const uint64_t size = uint64_t(ZV::GetDeviceBytesPerPixel(d.format)) * d.width * d.height;
        std::shared_ptr<void> memory = ZV::AllocateDeviceMemory(d.device, size);
        return memory ? std::make_shared<GPUVideoFrame>(d, std::move(memory)) : nullptr;
    }

    zelmediatypes::Rect GetBounds() const override { return {0, 0, mDescription.width, mDescription.height}; }
    zelmediatypes::PixelAspectRatio GetPixelAspectRatio() const override { return mDescription.pixelAspectRatio; }
    zelmediatypes::PixelFormat GetPixelFormat() const override { return mDescription.format; }
    zelmediatypes::Point GetOrigin() const override { return mDescription.origin; }
    zelmediatypes::color::ColorSpace GetColorSpace() const override { return mDescription.colorSpace; }
    QB::FieldType GetFieldType() const override { return mDescription.fieldType; }
    // The new frame has a block of its own, and the pixels are not copied. Null when there is no
    // memory.
    VideoFrameRef CreateSimilar() const override { return Create(mDescription); }

    void* GetPixels() const override { return nullptr; }
    int32_t GetBytesPerPixel() const override { return ZV::GetDeviceBytesPerPixel(mDescription.format); }
    // Valid although `GetPixels` is null: `CopyFrame` divides it by the bytes per pixel to get the
    // pitch, which is the width here.
    int32_t GetRowBytes() const override { return GetBytesPerPixel() * mDescription.width; }

    void* GetDeviceMemory() const override { return mMemory.get(); }
    ZV::DeviceRef GetDevice() const override { return mDescription.device; }
    bool IsHardwareResident() const override { return mDescription.hardwareResident; }

private:
    const FrameDescription mDescription;
    const std::shared_ptr<void> mMemory;
};

} // namespace

// Defined outside the header, these destructors give the vtables a single home on platforms whose
// ABI ties a vtable to its first non-inline virtual function.
IGPUVideoFrame::~IGPUVideoFrame() = default;
IGPUVideoFrameMemoryAccess::~IGPUVideoFrameMemoryAccess() = default;
ICompletionEventVideoFrame::~ICompletionEventVideoFrame() = default;
IHardwareResidentBufferAccessVideoFrame::~IHardwareResidentBufferAccessVideoFrame() = default;
IHostVideoFrame::~IHostVideoFrame() = default;

int32_t CreateGPUVideoFrame(VideoFrameRef& out, const ZV::DeviceRef& device, zelmediatypes::PixelFormat format,
                            int32_t width, int32_t height, zelmediatypes::PixelAspectRatio pixelAspectRatio,
                            QB::FieldType fieldType, zelmediatypes::Point origin,
                            const zelmediatypes::color::ColorSpace& colorSpace, uint64_t, uint64_t, uint64_t,
                            const std::shared_ptr<void>&, const VideoFrameRef&, bool hardwareResident) {
    // `out` may be the last owner of what the other arguments refer to.
    const FrameDescription description{device,    format, width,      height,          pixelAspectRatio,
                                       fieldType, origin, colorSpace, hardwareResident};
    out = {};
    const auto isSide = [](int32_t pixels) { return pixels >= 1 && pixels <= 65535; };
    // Tests the copy in `description`, since `device` may refer to something that went away with
    // the old `out`.
    if (!description.device || ZV::GetDeviceBytesPerPixel(format) == 0 || !isSide(width) || !isSide(height))
        return host::kOperationFailed;
    out = GPUVideoFrame::Create(description);
    return out ? host::kNoError : host::kNoBuffer;
}

bool CachedDeviceMemory::Allocate(const ZV::DeviceRef& device, const zelcore::utility::Guid& identity, uint64_t size,
                                  zelmediatypes::PixelFormat format) {
    *this = {};
    const uint32_t bytesPerPixel = ZV::GetDeviceBytesPerPixel(format);
    // The frame's width is an int32_t, and this limit on the bytes keeps the number of pixels
    // within it.
    if (bytesPerPixel == 0 || size > INT32_MAX) return false;

    uint64_t cachedSize = 0;
    mMemory = device->GetAssetCache().Find(identity, cachedSize, ZV::kAssetPixels);
    // A block of another size under the same identity counts as not found, and a new one takes its
    // place.
    const bool isPresent = mMemory && cachedSize == size;
    if (!isPresent) mMemory = ZV::AllocateDeviceMemory(device, size);
    // `mFrame` is still empty here, so a later `Publish` does nothing.
    if (!mMemory) return false;

    // 4096 bytes at 16 per pixel become 256 x 1. Made without `Create`, because the memory exists
    // already and the row may be longer than 65535 pixels.
    mFrame =
        std::make_shared<GPUVideoFrame>(FrameDescription{device, format, int32_t(size / bytesPerPixel), 1}, mMemory);
    mIdentity = identity;
    mSize = size;
    return isPresent;
}

void CachedDeviceMemory::Publish() {
    if (!mFrame || mIdentity == zelcore::utility::Guid()) return;
    // The device comes from the frame, as this class keeps none. The cache is given the drawn
    // block itself, with the size that `Allocate` compares later.
    mFrame.Query<ICompletionEventVideoFrame>()->GetDevice()->GetAssetCache().Insert(mIdentity, mMemory, mSize, {});
}

} // namespace PX
