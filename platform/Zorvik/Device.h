#pragma once

#include <cstdint>
#include <memory>
#include <string>

/// The host's library for graphics processors.
namespace ZV {

enum class DeviceKind : uint32_t { cuda, openCL, metal, other };

class Device {
public:
    explicit Device(std::string name) : mName(std::move(name)) {}
    const std::string& GetName() const { return mName; }

private:
    const std::string mName;
};

namespace Detail {

// Any thread may call.

/// The device that the host renders on. Empty unless one was set.
std::shared_ptr<Device> GetPrimaryDevice(DeviceKind kind);
/// For tests; an empty handle takes the device away.
void SetPrimaryDevice(DeviceKind kind, std::shared_ptr<Device> device);

} // namespace Detail
} // namespace ZV
