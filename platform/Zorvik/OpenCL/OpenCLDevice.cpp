/*
 * Opens an OpenCL device and copies buffers into images on it. Opening searches the platforms for
 * a device, creates a context with a command queue, describes the device and then builds the
 * object, whose queue, memory and programs share that one context. The accessors and kernel
 * lookups pass straight on to the context or the programs. The image copy uses the same command
 * queue as all other work, so it keeps its place in the order.
 */
#include "Zorvik/OpenCL/OpenCLDevice.h"

#include "Zorvik/DeviceMemory.h"
#include "Zorvik/OpenCL/OpenCLPrograms.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <sstream>

namespace ZV {
namespace {

struct KnownVendor {
    cl_uint id; ///< its number on the PCI bus
    DeviceVendor vendor;
};

constexpr KnownVendor kVendors[] = {{0x106B, kVendorApple},  {0x1002, kVendorAMD},       {0x8086, kVendorIntel},
                                    {0x10DE, kVendorNVIDIA}, {0x1414, kVendorMicrosoft}, {0x5143, kVendorAdreno},
                                    {0x13B5, kVendorMali},   {0x17CB, kVendorQualcomm}};

bool IsGPU(const OpenCLEntryPoints& cl, cl_device_id device) {
    // The type is a set of bits, and a GPU may carry others such as CL_DEVICE_TYPE_DEFAULT, so the
    // bit is tested and not the whole value.
    return QueryDevice<cl_device_type>(cl, device, CL_DEVICE_TYPE) & CL_DEVICE_TYPE_GPU;
}

/// A driver that runs on the processor names the processor's maker, whose rules for graphics do not hold for it.
uint32_t GetVendorCode(const OpenCLEntryPoints& cl, cl_device_id device) {
    const auto* known =
        std::ranges::find(kVendors, QueryDevice<cl_uint>(cl, device, CL_DEVICE_VENDOR_ID), &KnownVendor::id);
    // For example, 0x8086 gives kVendorIntel on a graphics device but kVendorUnknown on a
    // processor. An id outside the table is unknown too.
    return IsGPU(cl, device) && known != std::end(kVendors) ? known->vendor : kVendorUnknown;
}

cl_device_id ChooseDevice(const OpenCLEntryPoints& cl) {
    constexpr cl_uint kMost = 16;
    cl_platform_id platforms[kMost];
    cl_uint platformCount = 0;
    if (cl.clGetPlatformIDs(kMost, platforms, &platformCount) != CL_SUCCESS) return nullptr;

    cl_device_id other = nullptr;
    // The count tells how many platforms exist, not how many were written, so it can exceed the
    // array: of 20 platforms only the first 16 are looked at. The same holds for the devices
    // below.
    for (cl_uint p = 0; p < std::min(platformCount, kMost); ++p) {
        cl_device_id devices[kMost];
        cl_uint count = 0;
        // A platform without devices answers with an error, which must not end the search on the
        // others.
        if (cl.clGetDeviceIDs(platforms[p], CL_DEVICE_TYPE_ALL, kMost, devices, &count) != CL_SUCCESS) continue;
        for (cl_uint d = 0; d < std::min(count, kMost); ++d) {
            if (!QueryDevice<cl_bool>(cl, devices[d], CL_DEVICE_IMAGE_SUPPORT)) continue;
            if (IsGPU(cl, devices[d])) return devices[d];
            // Only the first such device is kept, and the search goes on, since a later platform
            // may still have a GPU.
            if (!other) other = devices[d];
        }
    }
    return other;
}

DeviceDescription Describe(const OpenCLEntryPoints& cl, cl_device_id device) {
    const auto getText = [&](cl_device_info what) {
        return QueryText([&](size_t size, void* text, size_t* sizeOut) {
            return cl.clGetDeviceInfo(device, what, size, text, sizeOut);
        });
    };
    DeviceDescription description{getText(CL_DEVICE_NAME), kFrameworkOpenCL, GetVendorCode(cl, device)};
    description.maxTextureWidth = QueryDevice<size_t>(cl, device, CL_DEVICE_IMAGE2D_MAX_WIDTH);
    std::istringstream extensions(getText(CL_DEVICE_EXTENSIONS));
    // The extensions come as one text with blanks between the names.
    for (std::string name; extensions >> name;) description.extensions.insert(name);
    return description;
}

} // namespace

std::shared_ptr<OpenCLDevice> OpenCLDevice::Open(const Options& options) {
    // Some drivers cannot be asked for their devices by two threads at once.
    static std::mutex opening;
    const std::lock_guard lock(opening);
    const OpenCLEntryPoints* const cl = options.entryPoints ? options.entryPoints : GetOpenCLEntryPoints();
    const cl_device_id device = cl ? ChooseDevice(*cl) : nullptr;
    if (!device) return {};
    auto context = std::make_shared<OpenCLContext>(*cl, device);
    // A null queue covers a refused context too, because the queue is made after it. What was
    // created is released with `context`.
    if (!context->queue) return {};
    DeviceDescription description = Describe(*cl, device);
    // An override of 0 counts as well; only an absent one leaves the detected vendor.
    description.vendor = options.vendor.value_or(description.vendor);
    return std::make_shared<OpenCLDevice>(std::move(description), std::move(context), options.programFolder);
}

// The context is copied and not moved, because later initialisers still need it. The programs get
// only a reference to it; mContext is declared before mPrograms and so outlives them.
OpenCLDevice::OpenCLDevice(DeviceDescription description, std::shared_ptr<OpenCLContext> context, std::string folder)
    : Device(std::move(description), CreateOpenCLQueue(context), CreateOpenCLMemory(context)),
      mContext(context),
      mPrograms(std::make_unique<OpenCLPrograms>(*context, std::move(folder))) {}

// Defined here, where OpenCLPrograms is a complete type that the unique_ptr can delete.
OpenCLDevice::~OpenCLDevice() = default;

const OpenCLEntryPoints& OpenCLDevice::GetEntryPoints() const { return mContext->cl; }
cl_device_id OpenCLDevice::GetDeviceID() const { return mContext->device; }
cl_context OpenCLDevice::GetContext() const { return mContext->context; }
cl_command_queue OpenCLDevice::GetCommandQueue() const { return mContext->queue; }

void* OpenCLDevice::FindModule(const std::string& module) { return mPrograms->FindModule(module); }

KernelHandle OpenCLDevice::LoadKernel(const char* module, const char* entry) {
    return mPrograms->LoadKernel(module, entry);
}

std::vector<std::string> OpenCLDevice::ListKernels() { return mPrograms->ListKernels(); }

DeviceStatistics OpenCLDevice::GetStatistics() const {
    const OpenCLContext& c = *mContext;
    // The counters are read one after another, so on a busy device they need not belong to the
    // same moment.
    return {c.builds, c.launches, c.uploads, c.downloads, c.allocations, c.blocksInUse, c.bytes};
}

cl_image_format GetCLImageFormat(zelmediatypes::PixelFormat format, uint32_t) {
    const uint32_t bytes = GetDeviceBytesPerPixel(format);
    if (bytes == 0) return {};
    // 16 bytes per pixel are four floats, 8 are four half floats.
    return {CL_RGBA, cl_channel_type(bytes == 4 * sizeof(float) ? CL_FLOAT : CL_HALF_FLOAT)};
}

int32_t CopyBufferToImage(const DeviceRef& device, void* buffer, uint64_t offset, uint32_t pitch,
                          zelmediatypes::PixelFormat format, TextureImpl* image, uint32_t width, uint32_t height, bool,
                          bool) {
    const auto* const openCL = dynamic_cast<const OpenCLDevice*>(device.get());
    const size_t rowBytes = size_t(width) * GetDeviceBytesPerPixel(format);
    // An unknown format has 0 bytes per pixel, so it is refused here together with a width of 0. A
    // smaller pitch would make rows overlap.
    if (!openCL || rowBytes == 0 || pitch < rowBytes) return host::kOperationFailed;
    const OpenCLEntryPoints& cl = openCL->GetEntryPoints();
    const size_t origin[3] = {};

    // OpenCL fills an image only from rows without gaps.
    std::shared_ptr<void> packed;
    // At 16 bytes per pixel, 1920 pixels make rows of 30720 bytes: a pitch of 30720 is copied
    // directly, one of 30976 goes through the packed block first.
    if (pitch != rowBytes) {
        packed = AllocateDeviceMemory(device, rowBytes * height);
        if (!packed) return host::kNoBuffer;
        // The first coordinate counts bytes, the others rows and slices, so `offset` needs no
        // division by the pitch.
        const size_t start[3] = {offset, 0, 0}, rows[3] = {rowBytes, height, 1};
        if (const cl_int error =
                cl.clEnqueueCopyBufferRect(openCL->GetCommandQueue(), cl_mem(buffer), cl_mem(packed.get()), start,
                                           origin, rows, pitch, 0, rowBytes, 0, 0, nullptr, nullptr))
            return CheckCL(error, "clEnqueueCopyBufferRect");
        buffer = packed.get(), offset = 0;
    }
    const size_t region[3] = {width, height, 1};
    // The copy does not block, and `packed` may return to the pool before it has run. The queue's
    // order keeps later users of that block behind it.
    return CheckCL(cl.clEnqueueCopyBufferToImage(openCL->GetCommandQueue(), cl_mem(buffer), cl_mem(image), offset,
                                                 origin, region, 0, nullptr, nullptr),
                   "clEnqueueCopyBufferToImage");
}

} // namespace ZV
