#pragma once

// How the engine starts a device's programs. Any thread may call; results are negative on failure.

#include "Zorvik/Device.h"
#include "zelcore/ResultCodes.h"

#include <array>
#include <tuple>

namespace Tinctora {

/// Of a block in work items, or of a grid in blocks. A launch does not use `z`.
struct SGxDimensions {
    uint32_t x = 1, y = 1, z = 1;

    bool operator==(const SGxDimensions&) const = default;
};

/// The block that suits the device's framework and vendor.
SGxDimensions GxKernelBlockSize(const ZV::DeviceRef& device);
/// As many blocks as cover a picture.
SGxDimensions GxKernelGridSize(const SGxDimensions& block, uint32_t nWidth, uint32_t nHeight);
/// Such a device gets curve tables transposed.
inline bool bGxIsIntelOpenCLDevice(const ZV::DeviceRef& device) {
    return device->GetVendor() == ZV::kVendorIntel && device->GetDeviceFramework() == ZV::kFrameworkOpenCL;
}
/// Empty for a code without a name.
std::string sGxGPUVendorName(unsigned nVendor);

/// Asks a device's context only once for each entry, also when it has none such and the answer is null.
ZV::KernelHandle hGxFindKernel(const ZV::DeviceRef& device, const std::string& sModule, const std::string& sEntry);

/// 0 for half floats, else 1.
constexpr uint32_t nGxFormatFlag(zelmediatypes::PixelFormat format) {
    using namespace zelmediatypes::PixelAttribute;
    return (format >> 32 >> kDepthShift & kDepthMask) != kDepthHalf;
}

enum EGxImageSlot : uint32_t { kGxImageRead = 1, kGxImageWritten = 2 };
ZV::ImageDescriptor GxDescribeImage(void* pPixels, uint32_t nWidth, uint32_t nHeight, uint32_t nRowBytes,
                                    zelmediatypes::PixelFormat format, EGxImageSlot eSlot);

/** What a kernel's arguments can be, beside `uint32_t` and `float`. */
namespace GxArgument {

/// A block of the device, or null. It is not owned.
struct Buffer {
    Buffer(void* p = nullptr) : pBlock(p) {}
    Buffer(const std::shared_ptr<void>& p) : pBlock(p.get()) {}
    void* pBlock;
};
struct Texture {
    Texture(std::shared_ptr<ZV::TextureImpl> p = {}) : pImage(std::move(p)) {}
    Texture(const ZV::Texture& texture) : pImage(texture.mImage) {}
    std::shared_ptr<ZV::TextureImpl> pImage;
};
using Image = ZV::ImageDescriptor;
/// The kernel gets its `nGxFormatFlag`. The launch fails for a format that is not one of a device's four.
struct Format {
    Format(zelmediatypes::PixelFormat format = 0) : nFormat(format) {}
    zelmediatypes::PixelFormat nFormat;
};
using Vector = std::array<float, 4>;

} // namespace GxArgument

template <uint32_t kNumber, class... Elements>
struct SGxKernelLayout {
    static constexpr uint32_t kConstant = kNumber;
    /// The arguments in the kernel's order.
    using Pack = std::tuple<Elements...>;
};

/** The argument lists of all kernels but the masks' rasteriser. Most hold the target's pitch in pixels, format, width
 * and height; "flags" is a word of options, and "colours" the block of `ZV::CopyColorParams`. */
namespace GxLayout {

using GxArgument::Buffer, GxArgument::Texture, GxArgument::Format, GxArgument::Vector;
using Descriptor = GxArgument::Image;

// clang-format off
#define GX_TARGET uint32_t, Format, uint32_t, uint32_t
/// target, parameters, source
using Image          = SGxKernelLayout<32, Buffer, Buffer, Texture, GX_TARGET>;
/// target, parameters, source; flags
using Convolve       = SGxKernelLayout<36, Buffer, Buffer, Texture, GX_TARGET, uint32_t>;
/// colours, target, parameters, source; flags
using ConvolveCS     = SGxKernelLayout<36, Buffer, Buffer, Buffer, Texture, GX_TARGET, uint32_t>;
/// target, processed picture, input; opacity
using FadeA          = SGxKernelLayout<20, Descriptor, Descriptor, Buffer, GX_TARGET, float>;
/// target, processed picture, input, mask; opacity
using FadeB          = SGxKernelLayout<20, Descriptor, Descriptor, Buffer, Buffer, GX_TARGET, float>;
/// source, target, null; gamma
using Linearize      = SGxKernelLayout<20, Descriptor, Descriptor, Buffer, GX_TARGET, float>;
/// target, source, colours
using LinearizeCS    = SGxKernelLayout<16, Descriptor, Descriptor, Buffer, GX_TARGET>;
/// target, source, two tables, parameters; active curves
using ColorCurves    = SGxKernelLayout<20, Descriptor, Descriptor, Texture, Texture, Buffer, GX_TARGET, uint32_t>;
/// target, source, two tables, colours, parameters; active curves
using ColorCurvesCS  = SGxKernelLayout<20, Descriptor, Descriptor, Texture, Texture, Buffer, Buffer, GX_TARGET, uint32_t>;
/// target, source, table; four values, flags
using ToneCurves     = SGxKernelLayout<52, Descriptor, Descriptor, Texture, GX_TARGET, Vector, uint32_t>;
/// target, source, table, parameters; flags
using VmColor        = SGxKernelLayout<20, Descriptor, Descriptor, Texture, Buffer, GX_TARGET, uint32_t>;
/// target, source, table, colours, parameters; flags
using VmColorCS      = SGxKernelLayout<20, Descriptor, Descriptor, Texture, Buffer, Buffer, GX_TARGET, uint32_t>;
/// two tables, target, parameters, source
using LUT1D3D        = SGxKernelLayout<32, Texture, Texture, Buffer, Buffer, Texture, GX_TARGET>;
/// table, key, parameters, source, format, width, height, flags
using SecondaryKey   = SGxKernelLayout<32, Texture, Buffer, Buffer, Texture, Format, uint32_t, uint32_t, uint32_t>;
/// table, key, parameters, colours, source, format, width, height, flags
using SecondaryKeyCS = SGxKernelLayout<32, Texture, Buffer, Buffer, Buffer, Texture, Format, uint32_t, uint32_t, uint32_t>;
/// second image, target, parameters, source
using TwoImages      = SGxKernelLayout<32, Texture, Buffer, Buffer, Texture, GX_TARGET>;
/// table, target, parameters, source; flags
using Primary        = SGxKernelLayout<36, Texture, Buffer, Buffer, Texture, GX_TARGET, uint32_t>;
#undef GX_TARGET
// clang-format on

} // namespace GxLayout

template <class Layout, class... Values>
typename Layout::Pack GxMakeKernelArgs(const Values&... values) {
    return typename Layout::Pack(values...);
}

/// Lets go of its textures before the pack itself goes.
template <class Layout>
void GxReleaseKernelArgs(typename Layout::Pack& pack) {
    pack = {};
}

/// One argument, in the way that the framework wants it.
int32_t nGxAddKernelArg(uint32_t nFramework, ZV::KernelArguments& list, const GxArgument::Buffer& buffer);
int32_t nGxAddKernelArg(uint32_t nFramework, ZV::KernelArguments& list, const GxArgument::Texture& texture);
int32_t nGxAddKernelArg(uint32_t nFramework, ZV::KernelArguments& list, const GxArgument::Image& image);
int32_t nGxAddKernelArg(uint32_t nFramework, ZV::KernelArguments& list, const GxArgument::Format& format);
/// A number, or a vector of them, which is aligned to its size.
template <class Value>
int32_t nGxAddKernelArg(uint32_t, ZV::KernelArguments& list, const Value& value) {
    return list.AddBytes(&value, sizeof(value), sizeof(value));
}

/// Adds the arguments and finalises the list; the first failure ends it.
template <class Pack>
int32_t nGxMarshalKernelArgs(const ZV::DeviceRef& device, ZV::KernelArguments& list, const Pack& pack) {
    const uint32_t nFramework = device->GetDeviceFramework();
    int32_t nResult = 0;
    std::apply([&](const auto&... each) { (void)(((nResult = nGxAddKernelArg(nFramework, list, each)) >= 0) && ...); },
               pack);
    return nResult < 0 ? nResult : list.Finalize();
}

/// A null kernel gives `host::kOperationFailed`. Nothing is logged.
template <class Layout>
int32_t nGxLaunchKernel(const ZV::DeviceRef& device, ZV::KernelHandle hKernel, const SGxDimensions& grid,
                        const SGxDimensions& block, const typename Layout::Pack& pack) {
    if (!hKernel) return host::kOperationFailed;
    std::shared_ptr<ZV::KernelArguments> list;
    const int32_t nCreated = device->GetQueue()->CreateKernelArguments(hKernel, Layout::kConstant, list);
    if (!list) return nCreated < 0 ? nCreated : host::kOperationFailed;
    const int32_t nResult = nGxMarshalKernelArgs(device, *list, pack);
    return nResult < 0 ? nResult : device->GetQueue()->LaunchKernel(hKernel, list, grid.x, grid.y, block.x, block.y, 0);
}

/// Finds a kernel, and launches it over a picture of that size with the device's block.
template <class Layout, class... Values>
int32_t nGxRunKernel(const ZV::DeviceRef& device, const std::string& sModule, const std::string& sEntry,
                     uint32_t nWidth, uint32_t nHeight, const Values&... values) {
    const SGxDimensions block = GxKernelBlockSize(device);
    return nGxLaunchKernel<Layout>(device, hGxFindKernel(device, sModule, sEntry),
                                   GxKernelGridSize(block, nWidth, nHeight), block,
                                   GxMakeKernelArgs<Layout>(values...));
}

} // namespace Tinctora
