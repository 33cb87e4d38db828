#pragma once

#include "Zorvik/AssetCache.h"
#include "Zorvik/DeviceQueue.h"
#include "Zorvik/MemoryManager.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <string>

/** The host's library for graphics processors: devices, their memory and their programs.
 *
 *  Any thread may call any operation. Results are those of zelcore/ResultCodes.h: negative on failure. */
namespace ZV {

enum class DeviceKind : uint32_t { cuda, openCL, metal, other };

/// Devices are opened for OpenCL alone. The codes from 2 to `kLastFramework` bind their textures themselves.
enum DeviceFramework : uint32_t { kFrameworkCUDA, kFrameworkOpenCL, kFirstGenericFramework, kLastFramework = 4 };

enum DeviceVendor : uint32_t {
    kVendorApple,
    kVendorAMD,
    kVendorIntel,
    kVendorNVIDIA,
    kVendorMicrosoft,
    kVendorAdreno,
    kVendorMali,
    kVendorQualcomm,
    kVendorUnknown ///< also every device that is no graphics processor
};

struct DeviceDescription {
    std::string name;
    uint32_t framework = kFrameworkOpenCL;
    uint32_t vendor = kVendorUnknown;
    uint32_t index = 0; ///< among the devices of its framework
    uint64_t maxTextureWidth = 0;
    uint64_t assetCacheBytes = 256 << 20;
    std::set<std::string, std::less<>> extensions = {};
};

/// How a texture is read outside its edges, and between its texels. The numbers are CUDA's.
enum AddressMode : uint32_t { kAddressWrap, kAddressClamp };
enum FilterMode : uint32_t { kFilterPoint, kFilterLinear };
constexpr uint32_t kNormalizedCoordinates = 2;

/// An image that a kernel may read. Whoever holds a copy keeps it alive.
struct Texture {
    std::shared_ptr<TextureImpl> mImage; ///< what a kernel's argument is
    std::shared_ptr<void> mReference;    ///< a module's name for the texture, in frameworks that have such
    uint32_t mUnit = 0;
};

/// Rows of pixels in a device's memory, which are to be bound as a texture.
struct TextureSource {
    void* data;
    uint64_t offset;
    uint32_t pitch; ///< bytes
    uint32_t width, height;
    uint32_t depth; ///< 0 for two dimensions
    zelmediatypes::PixelFormat format;
};

/** A device with its one queue. Each framework has a class of its own; this one has no programs. */
class Device {
public:
    /// A device that is only known by its name, without queue or memory.
    explicit Device(std::string name) : Device({std::move(name)}, nullptr, nullptr) {}
    Device(DeviceDescription description, std::shared_ptr<DeviceQueue> queue, std::shared_ptr<MemoryManager> memory);
    Device(const Device&) = delete;
    virtual ~Device();

    const std::string& GetName() const { return mDescription.name; }
    uint32_t GetDeviceFramework() const { return mDescription.framework; }
    uint32_t GetVendor() const { return mDescription.vendor; }
    uint32_t GetDeviceIndex() const { return mDescription.index; }
    /// No two devices of a process have the same one, even when they live one after the other. Never 0.
    uint64_t GetContextHandle() const { return mContextHandle; }
    /// The most entries that a table of one dimension may have.
    uint64_t GetMaxTextureWidth() const { return mDescription.maxTextureWidth; }
    bool HasExtension(std::string_view name) const { return mDescription.extensions.contains(name); }

    const std::shared_ptr<DeviceQueue>& GetQueue() const { return mQueue; }
    const std::shared_ptr<MemoryManager>& GetMemoryManager() const { return mMemory; }
    AssetCache& GetAssetCache() { return mAssets; }

    /// Until the release, every other thread that asks for it waits. A thread may ask again while it has it.
    void AcquireExclusiveAccess(const char* requester);
    void ReleaseExclusiveAccess();

    /// Null for a module that does not exist or cannot be built.
    virtual void* FindModule(const std::string& module);

    // What the functions of the same names do, below.
    virtual KernelHandle LoadKernel(const char* module, const char* entry);
    virtual Texture LoadTexture(const char* module, const char* reference, AddressMode, FilterMode, uint32_t flags);
    virtual int32_t BindTexture(Texture& texture, const TextureSource& source);

private:
    const DeviceDescription mDescription;
    const uint64_t mContextHandle;
    const std::shared_ptr<DeviceQueue> mQueue;
    const std::shared_ptr<MemoryManager> mMemory;
    AssetCache mAssets;
    std::recursive_mutex mExclusive;
};

using DeviceRef = std::shared_ptr<Device>;

/// Holds a device's exclusive access for as long as it lives.
class ExclusiveAccess {
public:
    ExclusiveAccess(DeviceRef device, const char* requester) : mDevice(std::move(device)) {
        mDevice->AcquireExclusiveAccess(requester);
    }
    ExclusiveAccess(const ExclusiveAccess&) = delete;
    ~ExclusiveAccess() { mDevice->ReleaseExclusiveAccess(); }

private:
    const DeviceRef mDevice;
};

/// Null when there is none such. The handle is good for as long as the device lives. A module is built on first use.
inline KernelHandle LoadKernel(const DeviceRef& device, const char* module, const char* entry) {
    return device->LoadKernel(module, entry);
}

inline AssetCache& GetDeviceAssetCache(const DeviceRef& device) { return device->GetAssetCache(); }

// Textures of the frameworks other than OpenCL, whose textures are plain images. No flag has a meaning for binding.

/// CUDA's texture reference of a module.
inline Texture LoadTexture(const DeviceRef& device, const char* module, const char* reference, AddressMode address,
                           FilterMode filter, uint32_t flags) {
    return device->LoadTexture(module, reference, address, filter, flags);
}
inline int32_t BindTexture(const DeviceRef& device, Texture& texture, void* data, uint64_t offset, uint32_t pitch,
                           uint32_t width, uint32_t height, zelmediatypes::PixelFormat format, uint32_t /*flags*/) {
    return device->BindTexture(texture, {data, offset, pitch, width, height, 0, format});
}
inline int32_t Bind3DTexture(const DeviceRef& device, Texture& texture, void* data, uint64_t offset, uint32_t pitch,
                             uint32_t width, uint32_t height, uint32_t depth, zelmediatypes::PixelFormat format,
                             uint32_t /*flags*/) {
    return device->BindTexture(texture, {data, offset, pitch, width, height, depth, format});
}

namespace Detail {

/** The device that the host renders on. For OpenCL it is opened by the first call, and empty when there is no driver
 *  or no device with images. The other kinds have none unless it was set. */
DeviceRef GetPrimaryDevice(DeviceKind kind);
/// For tests; an empty handle takes the device away.
void SetPrimaryDevice(DeviceKind kind, DeviceRef device);

} // namespace Detail
} // namespace ZV
