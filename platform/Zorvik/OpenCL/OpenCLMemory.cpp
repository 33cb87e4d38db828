/*
 * Hands out OpenCL buffers and images, and keeps freed ones for reuse. A request becomes a shape;
 * a pooled block of an equal shape serves it, else the driver makes a new one. Blocks in use are
 * recorded with their shapes, and freeing moves such a record to the pool, which is then trimmed
 * to its limits. The counters in the shared context follow each step.
 */
#include "Zorvik/OpenCL/OpenCLContext.h"
#include "Zorvik/OpenCL/OpenCLDevice.h"

#include <algorithm>
#include <deque>
#include <unordered_map>

namespace ZV {
namespace {

/// Blocks of one shape can stand in for each other.
struct Shape {
    // The kind takes part in the comparison, so a mappable buffer does not stand in for a plain
    // one of the same size.
    enum Kind { kBuffer, kForReading, kForWriting, kImage } kind;
    uint64_t bytes;
    // All 0 for buffers. A depth of 0 marks an image of two dimensions, which keeps it apart from
    // a 3D image with a depth of 1 and as many bytes.
    size_t width = 0, height = 0, depth = 0;
    zelmediatypes::PixelFormat format = 0;

    bool operator==(const Shape&) const = default;
};

/** A render asks for the same blocks frame after frame, and a driver is slow to make them: what is freed waits in a
 *  pool, which gives its oldest back when it grows too large. */
class OpenCLMemory final : public MemoryManager {
public:
    // The pool may hold a quarter of the device's memory, up to 1 GiB: 512 MiB on a device with 2
    // GiB, 1 GiB on one with 8 GiB.
    explicit OpenCLMemory(std::shared_ptr<OpenCLContext> context)
        : mContext(std::move(context)),
          cl(mContext->cl),
          mPoolLimit(
              std::min(kMaxPoolBytes, QueryDevice<cl_ulong>(cl, mContext->device, CL_DEVICE_GLOBAL_MEM_SIZE) / 4)) {}
    ~OpenCLMemory() override { ShrinkPool(0, 0); }

    void* Allocate(uint64_t size, uint32_t) override { return Take({Shape::kBuffer, size}); }
    void* AllocateMappable(uint64_t size, uint32_t flags) override {
        return Take({flags & kHostWrites ? Shape::kForWriting : Shape::kForReading, size});
    }
    TextureImpl* Allocate2D(int width, int height, zelmediatypes::PixelFormat format, uint32_t) override {
        return TakeImage(width, height, 0, format);
    }
    TextureImpl* Allocate3D(int width, int height, int depth, zelmediatypes::PixelFormat format, uint32_t) override {
        // A depth of 0 would otherwise pass for an image of two dimensions.
        return depth > 0 ? TakeImage(width, height, depth, format) : nullptr;
    }

    CompletionEvent Free(void* block, CompletionEvent lastUse) override {
        const std::lock_guard lock(mMutex);
        const auto used = mInUse.extract(cl_mem(block));
        // Null, an unknown block or one that is already in the pool has no record, so nothing
        // enters the pool twice.
        if (!used) return lastUse;
        --mContext->blocksInUse;
        mPool.push_back({used.key(), used.mapped()});
        mPoolBytes += used.mapped().bytes;
        // The block just freed is the last to go. One that is larger than the whole limit still
        // empties the pool, itself included.
        ShrinkPool(mPoolLimit, kMaxPoolBlocks);
        return lastUse;
    }

    void* Map(void* block, uint64_t size) override {
        // Counted before the driver is asked, so a mapping that fails is counted too.
        ++(IsForWriting(cl_mem(block)) ? mContext->uploads : mContext->downloads);
        cl_int error = CL_SUCCESS;
        // CL_TRUE makes the call wait, and as the queue runs in order, earlier work on the block
        // is done by then.
        void* const mapping = cl.clEnqueueMapBuffer(mContext->queue, cl_mem(block), CL_TRUE, CL_MAP_READ | CL_MAP_WRITE,
                                                    0, size, 0, nullptr, nullptr, &error);
        return CheckCL(error, "clEnqueueMapBuffer") < 0 ? nullptr : mapping;
    }

    int32_t Unmap(void* block, void* mapping) override {
        return CheckCL(cl.clEnqueueUnmapMemObject(mContext->queue, cl_mem(block), mapping, 0, nullptr, nullptr),
                       "clEnqueueUnmapMemObject");
    }

private:
    static constexpr uint64_t kMaxPoolBytes = 1 << 30;
    static constexpr size_t kMaxPoolBlocks = 256;

    struct PooledBlock {
        cl_mem block;
        Shape shape;
    };

    bool IsForWriting(cl_mem block) {
        const std::lock_guard lock(mMutex);
        const auto used = mInUse.find(block);
        return used != mInUse.end() && used->second.kind == Shape::kForWriting;
    }

    TextureImpl* TakeImage(int width, int height, int depth, zelmediatypes::PixelFormat format) {
        if (width <= 0 || height <= 0) return nullptr;
        // Widened before the multiplication: 32768 x 32768 pixels of 16 bytes make 17179869184
        // bytes, too many for 32 bits. An unknown format gives 0, which Take refuses.
        const uint64_t bytes = uint64_t(GetDeviceBytesPerPixel(format)) * width * height * std::max(depth, 1);
        return reinterpret_cast<TextureImpl*>(
            Take({Shape::kImage, bytes, size_t(width), size_t(height), size_t(depth), format}));
    }

    cl_mem Take(const Shape& shape) {
        if (shape.bytes == 0) return nullptr;
        const std::lock_guard lock(mMutex);
        cl_mem block = TakeFromPool(shape);
        if (!block) block = Create(shape);
        // Pooled blocks of other shapes may hold the memory that the driver lacks, so all are
        // given back before a second attempt. With an empty pool that attempt would gain nothing.
        if (!block && !mPool.empty()) {
            ShrinkPool(0, 0);
            block = Create(shape);
        }
        if (!block) return nullptr;
        mInUse.emplace(block, shape);
        ++mContext->blocksInUse;
        return block;
    }

    /// The one that was freed last, whose pages are the most likely to be in a cache.
    cl_mem TakeFromPool(const Shape& shape) {
        const auto found = std::find_if(mPool.rbegin(), mPool.rend(), [&](auto& each) { return each.shape == shape; });
        if (found == mPool.rend()) return nullptr;
        const cl_mem block = found->block;
        // The base of a reverse iterator lies one element further on, so the next one's base is
        // the found block itself.
        mPool.erase(std::next(found).base());
        mPoolBytes -= shape.bytes;
        return block;
    }

    cl_mem Create(const Shape& shape) {
        cl_int error = CL_SUCCESS;
        cl_mem block = nullptr;
        if (shape.kind == Shape::kImage) {
            const cl_image_format format = GetCLImageFormat(shape.format, 0);
            cl_image_desc image = {};
            image.image_type = shape.depth ? CL_MEM_OBJECT_IMAGE3D : CL_MEM_OBJECT_IMAGE2D;
            image.image_width = shape.width, image.image_height = shape.height, image.image_depth = shape.depth;
            block = cl.clCreateImage(mContext->context, CL_MEM_READ_WRITE, &format, &image, nullptr, &error);
        } else {
            // Mappable blocks ask for memory that the host can reach, which makes mapping cheaper.
            const cl_mem_flags place = shape.kind == Shape::kBuffer ? 0 : CL_MEM_ALLOC_HOST_PTR;
            block = cl.clCreateBuffer(mContext->context, CL_MEM_READ_WRITE | place, shape.bytes, nullptr, &error);
        }
        if (CheckCL(error, "an allocation") < 0) return nullptr;
        ++mContext->allocations;
        // Pooled blocks stay in this sum; it falls only when ShrinkPool gives a block back to the
        // driver.
        mContext->bytes += shape.bytes;
        return block;
    }

    // Gives back the oldest blocks until both limits hold. An empty pool has 0 bytes, which ends
    // the loop before front() could be called on it. Take and Free call this with the mutex held.
    void ShrinkPool(uint64_t bytes, size_t blocks) {
        for (; mPoolBytes > bytes || mPool.size() > blocks; mPool.pop_front()) {
            cl.clReleaseMemObject(mPool.front().block);
            mPoolBytes -= mPool.front().shape.bytes;
            mContext->bytes -= mPool.front().shape.bytes;
        }
    }

    // Must stay before `cl` and `mPoolLimit`, whose initialisers read it: members are initialised
    // in the order of declaration.
    const std::shared_ptr<OpenCLContext> mContext;
    const OpenCLEntryPoints& cl;
    const uint64_t mPoolLimit;
    std::mutex mMutex;
    std::unordered_map<cl_mem, Shape> mInUse;
    std::deque<PooledBlock> mPool; ///< the oldest first
    uint64_t mPoolBytes = 0;
};

} // namespace

std::shared_ptr<MemoryManager> CreateOpenCLMemory(std::shared_ptr<OpenCLContext> context) {
    return std::make_shared<OpenCLMemory>(std::move(context));
}

} // namespace ZV
