#include "Zorvik/Device.h"

#include <map>
#include <mutex>

namespace ZV::Detail {
namespace {

struct PrimaryDevices {
    static PrimaryDevices& Instance() {
        static PrimaryDevices& devices = *new PrimaryDevices; // frames are decoded until the process ends
        return devices;
    }

    std::mutex mutex;
    std::map<DeviceKind, std::shared_ptr<Device>> byKind;
};

} // namespace

std::shared_ptr<Device> GetPrimaryDevice(DeviceKind kind) {
    const std::lock_guard lock(PrimaryDevices::Instance().mutex);
    return PrimaryDevices::Instance().byKind[kind];
}

void SetPrimaryDevice(DeviceKind kind, std::shared_ptr<Device> device) {
    const std::lock_guard lock(PrimaryDevices::Instance().mutex);
    PrimaryDevices::Instance().byKind[kind] = std::move(device);
}

} // namespace ZV::Detail
