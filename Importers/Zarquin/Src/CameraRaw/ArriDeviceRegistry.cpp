/*
 * Matches the host's render devices with those of the ARRI SDK. kDeviceTypes links a device type
 * of the host to a platform of the SDK; Enumerate walks it and keeps a record, with allocators,
 * for each device that can be used. The functions below it translate device types through the same
 * table, and SelectArriDeviceForGpu finds the record that stands for the host's primary device.
 */
#include "CameraRaw/ArriDeviceRegistry.h"

#include "CameraRaw/NonPitchedMemoryAllocator.h"
#include "Quorbit/Quorbit.h"

#include <algorithm>
#include <optional>

namespace Sdk = ArriImageSdk::Platform;
using ArriImageSdk::Types::UUID;
using zelcore::utility::Guid;

namespace {

struct DeviceType {
    std::string_view guid;
    // Empty for software, which has no device of the host behind it.
    std::optional<ZV::DeviceKind> kind;
    const UUID& (*platform)();
    bool isEnumerated;
};

constexpr std::string_view kSoftware = "F33089E2-1EDE-47C1-8A9E-B232BB1CC1A4";
// The software row must stay last, as FindDeviceType falls back on it. Two rows share the CPU
// platform, so a CPU device can get a record under each.
constexpr DeviceType kDeviceTypes[] = {
    {"6ED1497E-17AD-4A5B-846F-52BB81E20104", ZV::DeviceKind::metal, Sdk::Metal::platformId, false},
    {"7EE0AB59-822D-44cc-AC10-16279D041016", ZV::DeviceKind::cuda, Sdk::Cuda::platformId, true},
    {"BE93941A-7488-4117-8A46-7E3596950307", ZV::DeviceKind::openCL, Sdk::OpenCl::platformId, true},
    {"CD99CFC1-BF65-4CB7-AB70-A8F5EA50E8F4", ZV::DeviceKind::other, Sdk::Cpu::platformId, true},
    {kSoftware, std::nullopt, Sdk::Cpu::platformId, true}};

/// Unknown types count as software.
const DeviceType& FindDeviceType(const Guid& guid) {
    // The search leaves out the last row, so finding nothing yields exactly that row.
    return *std::find_if(std::begin(kDeviceTypes), std::end(kDeviceTypes) - 1,
                         [&](const DeviceType& type) { return Guid(type.guid) == guid; });
}

// A device that lacks either allocator gives no record, and Enumerate passes over it.
std::optional<ArriDeviceRecord> MakeRecord(const DeviceType& type, uint32_t index) {
    ArriDeviceRecord record;
    ArriRaw::MemoryAllocatorPtr pitched;
    if (!ArriImageSdk::deviceManager().device(type.platform(), index, record.mDevice) ||
        !record.mDevice->makeAllocator(Sdk::kDeviceMemory, pitched))
        return std::nullopt;
    record.mDeviceAllocator = ArriRaw::Platform::MakeNonPitchedMemoryAllocator(std::move(pitched));
    record.mSampleAllocator = ArriRaw::MakeSampleAllocator(*record.mDevice);
    if (!record.mSampleAllocator) return std::nullopt;
    record.mIndex = index;
    record.mName = record.mDevice->name();
    record.mHostDeviceType = Guid(type.guid);
    record.mPlatform = type.platform();
    return record;
}

} // namespace

ArriDeviceRegistry& ArriDeviceRegistry::GetInstance() {
    static ArriDeviceRegistry registry;
    return registry;
}

void ArriDeviceRegistry::Enumerate() {
    zelcore::threads::ScopedLock lock(mMutex);
    // Fills the list once; if no device was usable, the next call tries again.
    if (!mRecords.empty()) return;
    for (const DeviceType& type : kDeviceTypes) {
        const uint32_t count = type.isEnumerated ? ArriImageSdk::deviceManager().deviceCount(type.platform()) : 0;
        for (uint32_t index = 0; index < count; ++index)
            if (auto record = MakeRecord(type, index)) mRecords.push_back(std::move(*record));
    }
}

namespace ArriRaw {

UUID HostDeviceTypeToArriPlatform(const Guid& deviceType) { return FindDeviceType(deviceType).platform(); }

bool IsSoftwareRenderDeviceType(std::string_view deviceType) {
    const Guid guid(deviceType);
    return guid == Guid() || guid == Guid(kSoftware);
}

// Null when the host has no GPU acceleration.
std::shared_ptr<ZV::Device> GetHostPrimaryDevice(ZV::DeviceKind kind) {
    return QB::IsGPUAccelerationAvailable() ? ZV::Detail::GetPrimaryDevice(kind) : nullptr;
}

std::shared_ptr<ZV::Device> GetHostPrimaryDeviceForType(const Guid& deviceType) {
    const auto kind = FindDeviceType(deviceType).kind;
    return kind ? GetHostPrimaryDevice(*kind) : nullptr;
}

bool IsMetalOrCuda(const UUID& platform) {
    return platform == Sdk::Metal::platformId() || platform == Sdk::Cuda::platformId();
}

MemoryAllocatorPtr MakeSampleAllocator(Sdk::IComputeDevice& device) {
    MemoryAllocatorPtr allocator;
    ComputeDevicePtr cpu;
    // Prefers upload memory that belongs to the device and otherwise takes that of the first CPU
    // device.
    const bool isMade = device.makeHostAllocator(Sdk::kUploadMemory, allocator) ||
                        (ArriImageSdk::deviceManager().device(Sdk::Cpu::platformId(), 0, cpu) &&
                         cpu->makeAllocator(Sdk::kUploadMemory, allocator));
    return isMade ? allocator : nullptr;
}

// Devices are matched by platform and name, so of two cards with the same name the first is taken.
// Without a match, or without a primary device of the host, the last index is the answer, which is
// why the loop stops before it.
int32_t ArriRawAllocator::SelectArriDeviceForGpu(const Guid& deviceType) const {
    const int32_t last = GetLastDeviceIndex();
    const auto hostDevice = GetHostPrimaryDeviceForType(deviceType);
    const UUID platform = HostDeviceTypeToArriPlatform(deviceType);
    for (int32_t index = 0; hostDevice && index < last; ++index)
        if (mRecords[index].mPlatform == platform && mRecords[index].mName == hostDevice->GetName()) return index;
    return last;
}

} // namespace ArriRaw
