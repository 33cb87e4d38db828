/*
 * Runs kernels and moves memory on the one OpenCL queue of a context. A caller gets an argument
 * list from CreateKernelArguments, fills it in the order of the kernel's parameters, checks it
 * with Finalize and passes it to LaunchKernel, which sets the values on the shared kernel object
 * and enqueues it under a lock. Launches return without waiting, while Write and Read block. Queue
 * and events share ownership of the context, whose counters record launches and transfers.
 */
#include "Zorvik/OpenCL/OpenCLContext.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <boost/container/small_vector.hpp>
#include <cstring>

namespace ZV {
namespace {

/// Keeps the values until the launch: a kernel object holds one set of arguments, and threads share it.
class OpenCLArguments final : public KernelArguments {
public:
    explicit OpenCLArguments(const OpenCLKernel& kernel) : mKernel(kernel) {}

    int32_t AddTexture(const std::shared_ptr<TextureImpl>* texture) override { return Add(texture->get()); }
    int32_t AddBuffer(void* buffer, uint64_t offset) override {
        // The argument is the cl_mem handle itself, which cannot carry an offset into the buffer.
        return offset == 0 ? Add(buffer) : host::kOperationFailed;
    }
    int32_t AddImage(const ImageDescriptor* image) override {
        Add(image->data);
        // An image takes five arguments of the kernel: its data and then these four numbers, in
        // this order.
        for (const uint32_t number : {image->width, image->height, image->pitch, image->isFloat}) Add(number);
        return host::kNoError;
    }
    int32_t AddBytes(const void* bytes, size_t size, size_t) override {
        mSizes.push_back(size);
        // Each value starts at a new 8-byte word: one of 4 bytes takes one word, one of 12 bytes
        // takes two.
        mWords.resize(mWords.size() + CountWords(size));
        std::memcpy(mWords.data() + mWords.size() - CountWords(size), bytes, size);
        return host::kNoError;
    }
    int32_t Finalize() override {
        // An image counts as five here, since every AddBytes adds one size.
        return CheckCL(mSizes.size() == mKernel.argumentCount ? CL_SUCCESS : CL_INVALID_KERNEL_ARGS, "Finalize");
    }

    // Call it with the launch lock held, or another thread could replace arguments before the
    // kernel is enqueued.
    int32_t HandToKernel(const OpenCLEntryPoints& cl) const {
        const uint64_t* value = mWords.data();
        // The step reads the size at the old index and then raises it. Sizes 8, 12 and 4 are thus
        // read from words 0, 1 and 3.
        for (cl_uint index = 0; index < mSizes.size(); value += CountWords(mSizes[index++]))
            if (const cl_int error = cl.clSetKernelArg(mKernel.kernel, index, mSizes[index], value))
                return CheckCL(error, "clSetKernelArg");
        return host::kNoError;
    }

private:
    static size_t CountWords(size_t size) { return (size + 7) / 8; }
    template <class Value>
    int32_t Add(Value value) {
        return AddBytes(&value, sizeof(value), alignof(Value));
    }

    // Only a reference, so the kernel has to outlive the list.
    const OpenCLKernel& mKernel;
    boost::container::small_vector<size_t, 24> mSizes;
    boost::container::small_vector<uint64_t, 32> mWords;
};

class OpenCLQueue final : public DeviceQueue {
public:
    // The parameter is empty after the move, so the entry points are taken from the member.
    explicit OpenCLQueue(std::shared_ptr<OpenCLContext> context) : mContext(std::move(context)), cl(mContext->cl) {}

    int32_t CreateKernelArguments(KernelHandle kernel, uint32_t, std::shared_ptr<KernelArguments>& list) override {
        list = kernel ? std::make_shared<OpenCLArguments>(*static_cast<OpenCLKernel*>(kernel)) : nullptr;
        return list ? host::kNoError : host::kOperationFailed;
    }

    int32_t LaunchKernel(KernelHandle handle, std::shared_ptr<KernelArguments> list, uint32_t gridX, uint32_t gridY,
                         uint32_t blockX, uint32_t blockY, uint64_t) override {
        const auto* const kernel = static_cast<const OpenCLKernel*>(handle);
        // Gives null for an empty list as well as for one of another kind.
        const auto* const arguments = dynamic_cast<const OpenCLArguments*>(list.get());
        if (!kernel || !arguments || blockX == 0 || blockY == 0) return host::kOperationFailed;

        // Single work items are up to four times slower, and a block that is left to the driver is compiled anew for
        // each size of picture.
        constexpr size_t kRowBlock = 64;
        // The grid counts blocks, not items. With a grid of 100 by 50 and blocks of 1 by 1, the
        // block becomes 64 by 1 if the kernel allows 64, and the items become 128 by 50. OpenCL
        // 1.2 needs whole blocks, so the kernel has to cope with the 28 items past the end of each
        // row.
        size_t block[2] = {blockX, blockY};
        if (block[0] * block[1] == 1 || block[0] * block[1] > kernel->maxBlockSize)
            block[0] = std::min(kRowBlock, kernel->maxBlockSize), block[1] = 1;
        const auto roundUp = [](size_t items, size_t step) { return (items + step - 1) / step * step; };
        const size_t items[2] = {roundUp(size_t(gridX) * blockX, block[0]), roundUp(size_t(gridY) * blockY, block[1])};

        // Enqueuing captures the arguments, so the kernel is free for other values once the lock
        // is released.
        const std::lock_guard lock(mLaunching);
        if (const int32_t result = arguments->HandToKernel(cl); result < 0) return result;
        ++mContext->launches;
        return CheckCL(
            cl.clEnqueueNDRangeKernel(mContext->queue, kernel->kernel, 2, nullptr, items, block, 0, nullptr, nullptr),
            "clEnqueueNDRangeKernel");
    }

    int32_t Copy(void* source, void* destination, uint64_t size, CompletionEvent* done, bool blocking) override {
        cl_event event = nullptr;
        const int32_t result = CheckCL(cl.clEnqueueCopyBuffer(mContext->queue, cl_mem(source), cl_mem(destination), 0,
                                                              0, size, 0, nullptr, done ? &event : nullptr),
                                       "clEnqueueCopyBuffer");
        if (done) *done = Share(event);
        // Finish waits for everything in the queue, not just for this copy.
        return result >= 0 && blocking ? Finish() : result;
    }

    int32_t Write(const void* source, void* block, uint64_t offset, uint64_t size) override {
        ++mContext->uploads;
        // CL_TRUE returns only when the source has been read, so the caller may reuse it at once.
        return CheckCL(
            cl.clEnqueueWriteBuffer(mContext->queue, cl_mem(block), CL_TRUE, offset, size, source, 0, nullptr, nullptr),
            "clEnqueueWriteBuffer");
    }

    int32_t Read(void* block, uint64_t offset, void* destination, uint64_t size) override {
        ++mContext->downloads;
        return CheckCL(cl.clEnqueueReadBuffer(mContext->queue, cl_mem(block), CL_TRUE, offset, size, destination, 0,
                                              nullptr, nullptr),
                       "clEnqueueReadBuffer");
    }

    CompletionEvent CreateEvent() override {
        cl_event event = nullptr;
        // With an empty wait list the marker completes after all commands enqueued before it.
        CheckCL(cl.clEnqueueMarkerWithWaitList(mContext->queue, 0, nullptr, &event), "clEnqueueMarkerWithWaitList");
        return Share(event);
    }

    int32_t Finish() override { return CheckCL(cl.clFinish(mContext->queue), "clFinish"); }

private:
    CompletionEvent Share(cl_event event) const {
        if (!event) return {};
        // The deleter holds the context, so an event may outlive the queue and still find
        // clReleaseEvent.
        return {event, [context = mContext](cl_event unused) { context->cl.clReleaseEvent(unused); }};
    }

    const std::shared_ptr<OpenCLContext> mContext;
    // Refers into mContext, so it must stay declared after it.
    const OpenCLEntryPoints& cl;
    std::mutex mLaunching;
};

} // namespace

std::shared_ptr<DeviceQueue> CreateOpenCLQueue(std::shared_ptr<OpenCLContext> context) {
    return std::make_shared<OpenCLQueue>(std::move(context));
}

} // namespace ZV
