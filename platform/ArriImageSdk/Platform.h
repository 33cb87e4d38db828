#pragma once

#include "ArriImageSdk/Types.h"

#include <cstddef>
#include <functional>
#include <span>
#include <string_view>
#include <vector>

namespace ArriImageSdk {

namespace Platform {

namespace Cpu {
const Types::UUID& platformId();
}
namespace Cuda {
const Types::UUID& platformId();
}
namespace OpenCl {
const Types::UUID& platformId();
}
namespace Metal {
const Types::UUID& platformId();
}

/// Memory that goes back when its last handle does.
class IMemoryBlock {
public:
    virtual ~IMemoryBlock();
    virtual uint8_t* data() const = 0;
    virtual size_t size() const = 0;
};

/// Any thread may call. After a failure `out` is empty.
class IMemoryAllocator : public IInterfaceObject {
public:
    /// Those that it was made with.
    virtual uint32_t flags() const = 0;
    virtual Result allocate(size_t size, SharedPtr<IMemoryBlock>& out) = 0;
    /// `alignment` is a power of two.
    virtual Result allocateAligned(size_t size, size_t alignment, SharedPtr<IMemoryBlock>& out) = 0;
    /// Rows that begin `pitch` bytes apart.
    virtual Result allocatePitched(size_t rowBytes, size_t rows, size_t& pitch, SharedPtr<IMemoryBlock>& out) = 0;
    /// Empties the handle.
    virtual Result free(SharedPtr<IMemoryBlock>& block) = 0;
    /// What every block is aligned to at least.
    virtual size_t alignment() const = 0;
};

/// Flags of allocators: memory that the device works in, and memory that the CPU fills for it.
constexpr uint32_t kDeviceMemory = 0xC0000000, kUploadMemory = 0x60000000;

/// The order of the work on a device. The CPU does its work at once.
class CommandQueue {};

/// A processor that transforms run on. Any thread may call.
class IComputeDevice {
public:
    virtual ~IComputeDevice();
    virtual std::string name() const = 0;
    /// For memory of the device itself.
    virtual Result makeAllocator(uint32_t flags, SharedPtr<IMemoryAllocator>& out) = 0;
    /// For memory of the CPU that the device can read.
    virtual Result makeHostAllocator(uint32_t flags, SharedPtr<IMemoryAllocator>& out) = 0;
    virtual Result makeCommandQueue(SharedPtr<CommandQueue>& out) = 0;
};

/// There is one device, the CPU. Any thread may call.
class DeviceManager {
public:
    uint32_t deviceCount(const Types::UUID& platform) const;
    Result device(const Types::UUID& platform, uint32_t index, SharedPtr<IComputeDevice>& out) const;
    /// For tests: the devices of a platform other than the CPU's. An empty handle stands for one that fails to start.
    void setDevices(const Types::UUID& platform, std::vector<SharedPtr<IComputeDevice>> devices);
};

} // namespace Platform

Platform::DeviceManager& deviceManager();

using LogListener = std::function<void(std::string_view)>;

/** Before the first use. `platforms` are those that the caller cannot do without: it fails when one has no device, and
 *  tells `listener` too. Nothing is kept on disk, so `cacheFolder` changes nothing. */
Result initialize(std::span<const Types::UUID> platforms, const LogListener& listener, std::string_view cacheFolder);
/// After the last use. Forgets the devices that were set.
void uninitialize();

} // namespace ArriImageSdk
