#pragma once

#include "ArriImageSdk/Platform.h"
#include "Zorvik/Device.h"
#include "zelcore/Threads.h"

#include <vector>

namespace ArriRaw {

// The host names the kind of device that it renders on by a GUID, its "device type".

/// The CPU's for every type that is not CUDA, OpenCL or Metal.
ArriImageSdk::Types::UUID HostDeviceTypeToArriPlatform(const zelcore::utility::Guid& deviceType);
/// Also for the nil GUID.
bool IsSoftwareRenderDeviceType(std::string_view deviceType);
/// Empty without GPU acceleration.
std::shared_ptr<ZV::Device> GetHostPrimaryDevice(ZV::DeviceKind kind);
std::shared_ptr<ZV::Device> GetHostPrimaryDeviceForType(const zelcore::utility::Guid& deviceType);

bool IsMetalOrCuda(const ArriImageSdk::Types::UUID& platform);

using MemoryAllocatorPtr = ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IMemoryAllocator>;
using ComputeDevicePtr = ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IComputeDevice>;

/// For the bytes of frames on their way to `device`: its own allocator, or else the CPU's. Empty when both fail.
MemoryAllocatorPtr MakeSampleAllocator(ArriImageSdk::Platform::IComputeDevice& device);

} // namespace ArriRaw

/// A device of the image library, as it serves one device type of the host.
struct ArriDeviceRecord {
    uint32_t mIndex = 0; ///< within its platform
    std::string mName;
    zelcore::utility::Guid mHostDeviceType;
    ArriRaw::MemoryAllocatorPtr mSampleAllocator, mDeviceAllocator;
    ArriRaw::ComputeDevicePtr mDevice;
    ArriImageSdk::Types::UUID mPlatform;
};

/// The devices that can develop ARRIRAW frames. The last one is the CPU, for rendering in software.
class ArriDeviceRegistry {
public:
    /// The process's own.
    static ArriDeviceRegistry& GetInstance();

    /// Looks for them, unless it has found some before. Any thread may call.
    void Enumerate();
    /// Needs no lock once the caller has called Enumerate.
    const std::vector<ArriDeviceRecord>& GetRecords() const { return mRecords; }

private:
    zelcore::threads::RecursiveMutex mMutex;
    std::vector<ArriDeviceRecord> mRecords;
};

namespace ArriRaw {

/// A file's way to the devices. An index that names no record throws std::out_of_range.
class ArriRawAllocator {
public:
    explicit ArriRawAllocator(const ArriDeviceRegistry& registry = ArriDeviceRegistry::GetInstance())
        : mRecords(registry.GetRecords()) {}

    /// The record of the device that the host renders on, else the last one; -1 when there are none.
    int32_t SelectArriDeviceForGpu(const zelcore::utility::Guid& deviceType) const;
    int32_t GetLastDeviceIndex() const { return static_cast<int32_t>(mRecords.size()) - 1; }

    MemoryAllocatorPtr GetSampleAllocator(int32_t index) const { return mRecords.at(index).mSampleAllocator; }
    MemoryAllocatorPtr GetDeviceAllocator(int32_t index) const { return mRecords.at(index).mDeviceAllocator; }
    ComputeDevicePtr GetComputeDevice(int32_t index) const { return mRecords.at(index).mDevice; }
    uint32_t GetDeviceIndex(int32_t index) const { return mRecords.at(index).mIndex; }

private:
    const std::vector<ArriDeviceRecord>& mRecords;
};

} // namespace ArriRaw
