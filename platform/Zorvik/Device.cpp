/*
 * Implements the parts of a device that all frameworks share, and the process-wide table of
 * primary devices. A framework's class overrides the virtual operations, whose versions here just
 * report failure or nothing.
 */
#include "Zorvik/Device.h"

#include "Zorvik/OpenCL/OpenCLDevice.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/Trace.h"

#include <atomic>
#include <map>

namespace ZV {
namespace {

uint64_t NewContextHandle() {
    static std::atomic<uint64_t> last{0};
    // Incremented before use, so the first handle is 1 and 0 stays free.
    return ++last;
}

struct PrimaryDevices {
    static PrimaryDevices& Instance() {
        static PrimaryDevices& devices = *new PrimaryDevices; // frames are decoded until the process ends
        return devices;
    }

    std::mutex mutex;
    std::map<DeviceKind, DeviceRef> byKind;
};

} // namespace

KernelArguments::~KernelArguments() = default;
DeviceQueue::~DeviceQueue() = default;
MemoryManager::~MemoryManager() = default;

// The description is moved into its member first, and the cache then reads its limit from there;
// this relies on the order in which the class declares them.
Device::Device(DeviceDescription description, std::shared_ptr<DeviceQueue> queue, std::shared_ptr<MemoryManager> memory)
    : mDescription(std::move(description)),
      mContextHandle(NewContextHandle()),
      mQueue(std::move(queue)),
      mMemory(std::move(memory)),
      mAssets(mDescription.assetCacheBytes) {}

Device::~Device() = default;

void Device::AcquireExclusiveAccess(const char* requester) {
    mExclusive.lock();
    // Traced once the lock is held. The mutex is recursive, so the same thread must release as
    // often as it acquired.
    ZEL_TRACE("ZV", 8, requester << " has " << GetName() << " to itself");
}

void Device::ReleaseExclusiveAccess() { mExclusive.unlock(); }

void* Device::FindModule(const std::string&) { return nullptr; }
KernelHandle Device::LoadKernel(const char*, const char*) { return nullptr; }
Texture Device::LoadTexture(const char*, const char*, AddressMode, FilterMode, uint32_t) { return {}; }
int32_t Device::BindTexture(Texture&, const TextureSource&) { return host::kOperationFailed; }

DeviceRef Detail::GetPrimaryDevice(DeviceKind kind) {
    PrimaryDevices& devices = PrimaryDevices::Instance();
    const std::lock_guard lock(devices.mutex);
    // The entry is made even if opening yields nothing, so a failure is remembered and not tried
    // again. A device set earlier, even an empty one, also prevents opening. Other callers wait on
    // the mutex meanwhile.
    const auto [entry, isNew] = devices.byKind.try_emplace(kind);
    if (isNew && kind == DeviceKind::openCL) entry->second = OpenCLDevice::Open();
    return entry->second;
}

void Detail::SetPrimaryDevice(DeviceKind kind, DeviceRef device) {
    const std::lock_guard lock(PrimaryDevices::Instance().mutex);
    PrimaryDevices::Instance().byKind[kind] = std::move(device);
}

} // namespace ZV
