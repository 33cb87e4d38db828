/*
 * Stands in for a graphics device with plain host memory: it notes calls made to it, moves bytes
 * with memcpy and never runs a kernel. The device, its queue, its memory and its argument lists
 * share one Record, so their calls land in a single order. Those that can fail ask Admit, which
 * refuses one chosen call. A kernel goes from LoadKernel to LaunchKernel as a pointer to its
 * names, and the launch is noted with a copy of its arguments.
 */
#include "support/RecordingDevice.h"

#include "zelcore/ResultCodes.h"

#include <cstdlib>
#include <cstring>

namespace test_support {
namespace {

using Record = RecordingDevice::Record;
using Argument = RecordingDevice::Argument;
using KernelName = std::pair<std::string, std::string>;

int32_t ToResult(bool succeeded) { return succeeded ? host::kNoError : host::kOperationFailed; }

struct Arguments final : ZV::KernelArguments {
    Arguments(Record& record, uint32_t layout) : record(record), layout(layout) {}

    // Keeps the pointer's value, not a share in the texture, so the record does not keep the
    // texture alive.
    int32_t AddTexture(const std::shared_ptr<ZV::TextureImpl>* texture) override {
        const void* const handle = texture->get();
        return Add("AddTexture", Argument::kTexture, &handle, sizeof(handle));
    }
    int32_t AddBuffer(void* buffer, uint64_t) override {
        return Add("AddBuffer", Argument::kBuffer, &buffer, sizeof(buffer));
    }
    int32_t AddImage(const ZV::ImageDescriptor* image) override {
        return Add("AddImage", Argument::kImage, image, sizeof(*image));
    }
    int32_t AddBytes(const void* bytes, size_t size, size_t alignment) override {
        return Add("AddBytes", Argument::kBytes, bytes, size, alignment);
    }
    int32_t Finalize() override { return ToResult(record.Admit("Finalize")); }

    // Copies the bytes before Admit is asked: an argument whose call is refused is in the list as
    // well. The caller may reuse its memory afterwards.
    int32_t Add(const char* call, Argument::Kind kind, const void* value, size_t size, size_t alignment = 0) {
        const auto* const bytes = static_cast<const uint8_t*>(value);
        list.push_back({kind, {bytes, bytes + size}, alignment});
        return ToResult(record.Admit(call));
    }

    Record& record;
    const uint32_t layout;
    std::vector<Argument> list;
};

class Queue final : public ZV::DeviceQueue {
public:
    explicit Queue(std::shared_ptr<Record> record) : mRecord(std::move(record)) {}

    int32_t CreateKernelArguments(ZV::KernelHandle, uint32_t layout,
                                  std::shared_ptr<ZV::KernelArguments>& list) override {
        list = mRecord->Admit("CreateKernelArguments") ? std::make_shared<Arguments>(*mRecord, layout) : nullptr;
        return ToResult(list != nullptr);
    }
    int32_t LaunchKernel(ZV::KernelHandle kernel, std::shared_ptr<ZV::KernelArguments> list, uint32_t gridX,
                         uint32_t gridY, uint32_t blockX, uint32_t blockY, uint64_t) override {
        if (!mRecord->Admit("LaunchKernel")) return host::kOperationFailed;
        // The handle is the address of a pair in the device's mKernels, so the device must still
        // live.
        const auto& [module, entry] = *static_cast<const KernelName*>(kernel);
        const auto& arguments = dynamic_cast<const Arguments&>(*list);
        mRecord->launches.push_back({module, entry, arguments.layout, arguments.list, gridX, gridY, blockX, blockY});
        return host::kNoError;
    }
    int32_t Copy(void* source, void* destination, uint64_t size, ZV::CompletionEvent* done, bool) override {
        // The caller gets an event even when the copy is refused.
        if (done) *done = CreateEvent();
        return Move("Copy", source, destination, size);
    }
    int32_t Write(const void* source, void* block, uint64_t offset, uint64_t size) override {
        return Move("Write", source, static_cast<char*>(block) + offset, size);
    }
    int32_t Read(void* block, uint64_t offset, void* destination, uint64_t size) override {
        return Move("Read", static_cast<char*>(block) + offset, destination, size);
    }
    // Bytes have moved before a call returns, so an event has nothing to wait for and is just a
    // pointer that is not null.
    ZV::CompletionEvent CreateEvent() override { return std::make_shared<char>(); }
    int32_t Finish() override { return host::kNoError; }

private:
    // A refused call moves nothing. memcpy returns its destination, which counts as success when
    // it is not null.
    int32_t Move(const char* call, const void* from, void* to, uint64_t size) {
        return ToResult(mRecord->Admit(call) && std::memcpy(to, from, size));
    }

    const std::shared_ptr<Record> mRecord;
};

class Memory final : public ZV::MemoryManager {
public:
    explicit Memory(std::shared_ptr<Record> record) : mRecord(std::move(record)) {}

    void* Allocate(uint64_t size, uint32_t) override { return Take("Allocate", size); }
    void* AllocateMappable(uint64_t size, uint32_t) override { return Take("AllocateMappable", size); }
    ZV::TextureImpl* Allocate2D(int, int, zelmediatypes::PixelFormat, uint32_t) override {
        return static_cast<ZV::TextureImpl*>(Take("Allocate2D", 1));
    }
    ZV::TextureImpl* Allocate3D(int, int, int, zelmediatypes::PixelFormat, uint32_t) override {
        return static_cast<ZV::TextureImpl*>(Take("Allocate3D", 1));
    }
    // Leaves no entry among the calls, and null does not change the count.
    ZV::CompletionEvent Free(void* block, ZV::CompletionEvent lastUse) override {
        if (block) --mRecord->blocksInUse;
        std::free(block);
        return lastUse;
    }
    void* Map(void* block, uint64_t) override { return mRecord->Admit("Map") ? block : nullptr; }
    int32_t Unmap(void*, void*) override { return ToResult(mRecord->Admit("Unmap")); }

private:
    // The block is filled with zeros. A refused call leaves the count of blocks as it was.
    void* Take(const char* call, uint64_t size) {
        if (!mRecord->Admit(call)) return nullptr;
        ++mRecord->blocksInUse;
        return std::calloc(size, 1);
    }

    const std::shared_ptr<Record> mRecord;
};

} // namespace

// failingCall is a place in calls, counted from 0: with 2, the third call is noted and then
// refused, and those after it succeed again.
bool Record::Admit(const char* name) {
    calls.push_back(name);
    return failingCall != calls.size() - 1;
}

std::shared_ptr<RecordingDevice> RecordingDevice::Create(uint32_t framework, uint32_t vendor) {
    ZV::DeviceDescription description{"recording device", framework, vendor};
    description.maxTextureWidth = 4096;
    return std::make_shared<RecordingDevice>(description, std::make_shared<Record>());
}

RecordingDevice::RecordingDevice(ZV::DeviceDescription description, const std::shared_ptr<Record>& record)
    : Device(std::move(description), std::make_shared<Queue>(record), std::make_shared<Memory>(record)),
      mRecord(record) {}

void* RecordingDevice::FindModule(const std::string&) { return mRecord->Admit("FindModule") ? this : nullptr; }

ZV::KernelHandle RecordingDevice::LoadKernel(const char* module, const char* entry) {
    if (!mRecord->Admit("LoadKernel")) return nullptr;
    // A pair that is already there is not added again, so the same names give the same handle.
    return const_cast<KernelName*>(&*mKernels.emplace(module, entry).first);
}

ZV::Texture RecordingDevice::LoadTexture(const char*, const char* reference, ZV::AddressMode, ZV::FilterMode,
                                         uint32_t flags) {
    // Cannot be refused, but takes up a place that failingCall counts.
    mRecord->calls.push_back("LoadTexture");
    return {nullptr, std::make_shared<std::string>(reference), flags};
}

int32_t RecordingDevice::BindTexture(ZV::Texture& texture, const ZV::TextureSource& source) {
    if (!mRecord->Admit("BindTexture")) return host::kOperationFailed;
    mRecord->bindings.push_back(source);
    // A bound texture counts as a block until its last owner lets go. The deleter does not free
    // the source's data, and holds the record itself, so it still works after the device is gone.
    ++mRecord->blocksInUse;
    texture.mImage = {static_cast<ZV::TextureImpl*>(source.data), [record = mRecord](void*) { --record->blocksInUse; }};
    return host::kNoError;
}

} // namespace test_support
