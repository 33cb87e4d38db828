#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace ZV {

/// An image in a device's memory. No such class exists: the pointer is the framework's own handle.
struct TextureImpl;
/// A program of a device.
using KernelHandle = void*;
/// Stands for the moment at which a queue has done all that it was given up to then.
using CompletionEvent = std::shared_ptr<void>;

/// Pixels in a buffer, with what a kernel must know to find them.
struct ImageDescriptor {
    void* data;
    uint32_t width, height;
    uint32_t pitch;   ///< pixels
    uint32_t isFloat; ///< 0 for half floats
    uint32_t slot;    ///< 1 for an image that is read, 2 for one that is written
};
static_assert(sizeof(ImageDescriptor) == 32);

/** The arguments of one launch, in the order in which they are added. Values are copied; what a buffer or a texture
 *  stands for must live until the launch has been asked for. For one thread at a time. */
class KernelArguments {
public:
    virtual ~KernelArguments();

    virtual int32_t AddTexture(const std::shared_ptr<TextureImpl>* texture) = 0;
    /// The buffer may be null.
    virtual int32_t AddBuffer(void* buffer, uint64_t offset) = 0;
    /// An OpenCL kernel gets five arguments: the buffer, then width, height, pitch and `isFloat`.
    virtual int32_t AddImage(const ImageDescriptor* image) = 0;
    virtual int32_t AddBytes(const void* bytes, size_t size, size_t alignment) = 0;
    /// After the last one. Fails when the kernel takes another number of arguments.
    virtual int32_t Finalize() = 0;
};

/** Launches and copies run in the order in which they were asked for, by whichever thread. */
class DeviceQueue {
public:
    virtual ~DeviceQueue();

    /// `layout` has no meaning for OpenCL.
    virtual int32_t CreateKernelArguments(KernelHandle kernel, uint32_t layout,
                                          std::shared_ptr<KernelArguments>& arguments) = 0;
    /** The grid counts blocks, a block counts work items. A kernel must expect work items beyond the grid's edges: the
     *  queue may choose a block that suits the device better. */
    virtual int32_t LaunchKernel(KernelHandle kernel, std::shared_ptr<KernelArguments> arguments, uint32_t gridX,
                                 uint32_t gridY, uint32_t blockX, uint32_t blockY, uint64_t sharedBytes) = 0;

    /// Between two blocks of `MemoryManager::Allocate`, mappable or not, from the start of both. `done` may be null.
    virtual int32_t Copy(void* source, void* destination, uint64_t size, CompletionEvent* done, bool blocking) = 0;
    // Between a block and the host's own memory. Both return when the bytes have been moved.
    virtual int32_t Write(const void* source, void* block, uint64_t offset, uint64_t size) = 0;
    virtual int32_t Read(void* block, uint64_t offset, void* destination, uint64_t size) = 0;

    /// Empty on failure.
    virtual CompletionEvent CreateEvent() = 0;
    /// Returns when all is done.
    virtual int32_t Finish() = 0;
};

} // namespace ZV
