/*
 * Offers the CPU as the built-in compute device, with allocators that hand out aligned blocks as
 * shared handles. A registry that lasts as long as the process maps platform ids to device lists;
 * DeviceManager has no state of its own and works on that registry under its mutex. initialize
 * just checks that the wanted platforms have devices, so their lists must be set before it, and
 * uninitialize drops the lists of platforms other than the CPU.
 */
#include "ArriImageSdk/Platform.h"

#include "zelcore/Memory.h"

#include <bit>
#include <map>
#include <mutex>

namespace ArriImageSdk {
namespace Platform {

const Types::UUID& Cpu::platformId() {
    static const Types::UUID id("3c1f6a52-8d0e-4b77-9a41-5e2c7b90d001");
    return id;
}
const Types::UUID& Cuda::platformId() {
    static const Types::UUID id("3c1f6a52-8d0e-4b77-9a41-5e2c7b90d002");
    return id;
}
const Types::UUID& OpenCl::platformId() {
    static const Types::UUID id("3c1f6a52-8d0e-4b77-9a41-5e2c7b90d003");
    return id;
}
const Types::UUID& Metal::platformId() {
    static const Types::UUID id("3c1f6a52-8d0e-4b77-9a41-5e2c7b90d004");
    return id;
}

IMemoryBlock::~IMemoryBlock() = default;
IComputeDevice::~IComputeDevice() = default;

namespace {

constexpr size_t kCacheLine = 64;
/// Far above every frame, and far below where sums of sizes overflow.
constexpr size_t kLargestBlock = size_t{1} << 32;

// Gives 128 for 100 and 64, and leaves 64 as it is. Near the top of size_t the sum wraps and the
// result is smaller than value, which allocatePitched tests for.
size_t roundUp(size_t value, size_t powerOfTwo) { return (value + powerOfTwo - 1) & ~(powerOfTwo - 1); }

class CpuBlock final : public IMemoryBlock {
public:
    CpuBlock(size_t size, size_t alignment) : mSize(size) {
        // Up to an alignment of 64 nothing is added, so this counts on the memory itself starting
        // on a 64-byte boundary. Above that, the padding covers the shift: with an alignment of
        // 4096, a start at 4160 moves up 4032 bytes to 8192.
        mMemory.Allocate(size + (alignment > kCacheLine ? alignment : 0));
        mData = reinterpret_cast<uint8_t*>(roundUp(reinterpret_cast<uintptr_t>(mMemory.GetData()), alignment));
    }
    uint8_t* data() const override { return mData; }
    size_t size() const override { return mSize; }

private:
    zelcore::allocator::RecycledMemory mMemory;
    uint8_t* mData;
    size_t mSize;
};

class CpuAllocator final : public IMemoryAllocator {
public:
    explicit CpuAllocator(uint32_t flags) : mFlags(flags) {}

    uint32_t flags() const override { return mFlags; }
    size_t alignment() const override { return kCacheLine; }

    Result allocate(size_t size, SharedPtr<IMemoryBlock>& out) override {
        return allocateAligned(size, kCacheLine, out);
    }
    Result allocateAligned(size_t size, size_t alignment, SharedPtr<IMemoryBlock>& out) override {
        out = nullptr;
        // has_single_bit also turns down 0. The limits keep the padded size in CpuBlock from
        // overflowing; a size of 0 passes.
        if (size > kLargestBlock || alignment > kLargestBlock || !std::has_single_bit(alignment))
            return {Result::kInvalidArgument, "No block has this size and alignment"};
        try {
            out = std::make_shared<CpuBlock>(size, alignment);
        } catch (const std::bad_alloc&) {
            return {Result::kFailed, "Out of memory"};
        }
        return {};
    }
    Result allocatePitched(size_t rowBytes, size_t rows, size_t& pitch, SharedPtr<IMemoryBlock>& out) override {
        pitch = roundUp(rowBytes, kCacheLine);
        size_t size = 0;
        // An overflow is passed on as SIZE_MAX, which allocateAligned turns down as too large.
        // Otherwise 3 rows of 100 bytes get a pitch of 128 and a block of 384 bytes.
        return allocate(pitch < rowBytes || __builtin_mul_overflow(pitch, rows, &size) ? SIZE_MAX : size, out);
    }
    Result free(SharedPtr<IMemoryBlock>& block) override {
        block = nullptr;
        return {};
    }

private:
    const uint32_t mFlags;
};

class CpuDevice final : public IComputeDevice {
public:
    std::string name() const override { return "CPU"; }
    Result makeAllocator(uint32_t flags, SharedPtr<IMemoryAllocator>& out) override {
        out = std::make_shared<CpuAllocator>(flags);
        return {};
    }
    Result makeHostAllocator(uint32_t flags, SharedPtr<IMemoryAllocator>& out) override {
        // The CPU reads its own memory, so both kinds of allocator are the same.
        return makeAllocator(flags, out);
    }
    Result makeCommandQueue(SharedPtr<CommandQueue>& out) override {
        out = std::make_shared<CommandQueue>();
        return {};
    }
};

struct Devices {
    static Devices& instance() {
        static Devices& devices = *new Devices; // plug-ins stop the library while they are unloaded
        return devices;
    }

    std::mutex mutex;
    std::map<Types::UUID, std::vector<SharedPtr<IComputeDevice>>> byPlatform{
        {Cpu::platformId(), {std::make_shared<CpuDevice>()}}};
};

} // namespace

uint32_t DeviceManager::deviceCount(const Types::UUID& platform) const {
    const std::lock_guard lock(Devices::instance().mutex);
    // operator[] adds an empty list for an unknown platform, so even this query may write to the
    // map and needs the lock.
    return static_cast<uint32_t>(Devices::instance().byPlatform[platform].size());
}

Result DeviceManager::device(const Types::UUID& platform, uint32_t index, SharedPtr<IComputeDevice>& out) const {
    const std::lock_guard lock(Devices::instance().mutex);
    const auto& devices = Devices::instance().byPlatform[platform];
    // A null entry in the list fails here like an index past the end, although deviceCount counts
    // it.
    out = index < devices.size() ? devices[index] : nullptr;
    return out ? Result() : Result(Result::kInvalidArgument, "There is no such device");
}

void DeviceManager::setDevices(const Types::UUID& platform, std::vector<SharedPtr<IComputeDevice>> devices) {
    const std::lock_guard lock(Devices::instance().mutex);
    Devices::instance().byPlatform[platform] = std::move(devices);
}

} // namespace Platform

Platform::DeviceManager& deviceManager() {
    static Platform::DeviceManager manager;
    return manager;
}

Result initialize(std::span<const Types::UUID> platforms, const LogListener& listener, std::string_view) {
    for (const Types::UUID& platform : platforms) {
        // deviceCount takes and releases the lock by itself, so the listener below runs without it
        // and may call the manager.
        if (deviceManager().deviceCount(platform) > 0) continue;
        const Result failure(Result::kUnsupported, "The platform " + platform.AsUTF8String() + " has no device");
        if (listener) listener(failure.msg());
        return failure;
    }
    return {};
}

void uninitialize() {
    auto& devices = Platform::Devices::instance();
    const std::lock_guard lock(devices.mutex);
    // The CPU's entry stays, so the library can be initialised again. Handles given out earlier
    // keep their devices alive.
    std::erase_if(devices.byPlatform, [](const auto& entry) { return entry.first != Platform::Cpu::platformId(); });
}

} // namespace ArriImageSdk
