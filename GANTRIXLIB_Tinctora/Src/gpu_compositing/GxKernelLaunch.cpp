/*
 * Chooses block and grid sizes for a kernel launch, finds the kernels and appends typed arguments
 * to a kernel's argument list. The framework decides how an argument travels: some take buffers
 * and textures through calls of their own, the others get the bare handle as bytes. Found kernels
 * stay in one table for the whole process, shared by all threads under a mutex.
 */
#include "gpu_compositing/GxKernelLaunch.h"

#include <map>

namespace Tinctora {
namespace {

struct SVendor {
    // A row's position is the vendor's number, so the order of the rows matters. Empty braces
    // leave the block at the default of `SGxDimensions`.
    const char* sName;
    SGxDimensions block;
};

/// By `ZV::DeviceVendor`.
constexpr SVendor kVendors[] = {{"Apple", {}},        {"AMD", {64, 1}},  {"Intel", {}},
                                {"NVIDIA", {16, 16}}, {"Microsoft", {}}, {"Adreno", {16, 16}},
                                {"Mali", {16, 16}},   {"Qualcomm", {}},  {"Unknown", {}}};

bool bIsGeneric(uint32_t nFramework) {
    return nFramework >= ZV::kFirstGenericFramework && nFramework <= ZV::kLastFramework;
}

// The argument is the handle's own value. So the list gets the address of the parameter and the
// size of a pointer, not the memory the handle points to.
int32_t nAddHandle(ZV::KernelArguments& list, const void* pHandle) {
    return list.AddBytes(&pHandle, sizeof(pHandle), alignof(void*));
}

} // namespace

// The framework outranks the vendor: the first two generic ones are settled before the table is
// asked. A vendor number past the table gets the default block.
SGxDimensions GxKernelBlockSize(const ZV::DeviceRef& device) {
    if (device->GetDeviceFramework() == ZV::kFirstGenericFramework) return {};
    if (device->GetDeviceFramework() == ZV::kFirstGenericFramework + 1) return {16, 16};
    return device->GetVendor() < std::size(kVendors) ? kVendors[device->GetVendor()].block : SGxDimensions();
}

// Rounds up, so a partly filled block still counts: 1920 pixels in blocks of 64 give 30, 1921 give
// 31. Neither side of `block` may be 0.
SGxDimensions GxKernelGridSize(const SGxDimensions& block, uint32_t nWidth, uint32_t nHeight) {
    return {(nWidth + block.x - 1) / block.x, (nHeight + block.y - 1) / block.y};
}

std::string sGxGPUVendorName(unsigned nVendor) { return nVendor < std::size(kVendors) ? kVendors[nVendor].sName : ""; }

ZV::KernelHandle hGxFindKernel(const ZV::DeviceRef& device, const std::string& sModule, const std::string& sEntry) {
    static std::mutex mutex;
    // Never destroyed: another thread may still render while the process ends.
    static auto& kernels = *new std::map<std::tuple<uint64_t, std::string, std::string>, ZV::KernelHandle, std::less<>>;
    const uint64_t nContext = device->GetContextHandle();
    // Held during the load too, so two threads that ask for the same kernel don't both load it.
    const std::lock_guard lock(mutex);
    auto found = kernels.find(std::tie(nContext, sModule, sEntry));
    if (found == kernels.end()) {
        const ZV::KernelHandle hKernel = ZV::LoadKernel(device, sModule.c_str(), sEntry.c_str());
        found = kernels.try_emplace({nContext, sModule, sEntry}, hKernel).first;
    }
    return found->second;
}

ZV::ImageDescriptor GxDescribeImage(void* pPixels, uint32_t nWidth, uint32_t nHeight, uint32_t nRowBytes,
                                    zelmediatypes::PixelFormat format, EGxImageSlot eSlot) {
    // The descriptor counts its pitch in pixels: 7680 bytes at 16 bytes per pixel become 480. A
    // format of unknown size gets pitch 0 instead of a division by zero.
    const uint32_t nPixelBytes = ZV::GetDeviceBytesPerPixel(format);
    return {pPixels, nWidth, nHeight, nPixelBytes ? nRowBytes / nPixelBytes : 0, nGxFormatFlag(format), eSlot};
}

int32_t nGxAddKernelArg(uint32_t nFramework, ZV::KernelArguments& list, const GxArgument::Buffer& buffer) {
    return bIsGeneric(nFramework) ? list.AddBuffer(buffer.pBlock, 0) : nAddHandle(list, buffer.pBlock);
}

int32_t nGxAddKernelArg(uint32_t nFramework, ZV::KernelArguments& list, const GxArgument::Texture& texture) {
    if (nFramework == ZV::kFrameworkCUDA || bIsGeneric(nFramework)) return list.AddTexture(&texture.pImage);
    // Some drivers crash on an image that is null.
    return texture.pImage ? nAddHandle(list, texture.pImage.get()) : host::kOperationFailed;
}

int32_t nGxAddKernelArg(uint32_t, ZV::KernelArguments& list, const GxArgument::Image& image) {
    return list.AddImage(&image);
}

int32_t nGxAddKernelArg(uint32_t nFramework, ZV::KernelArguments& list, const GxArgument::Format& format) {
    // A format without a pixel size is refused before anything is added to the list.
    if (ZV::GetDeviceBytesPerPixel(format.nFormat) == 0) return host::kOperationFailed;
    return nGxAddKernelArg(nFramework, list, nGxFormatFlag(format.nFormat));
}

} // namespace Tinctora
