/*
 * Makes lookup tables and device buffers available to kernels as textures. A `CGxZVTexture` first
 * shortens one-dimensional tables that exceed the device's texture width, then loads its table or
 * shaper on request and reuses that memory while content and context stay the same.
 * `bGxLoadAndBindZVTexture` turns a device buffer into a texture. On OpenCL it wraps the buffer as
 * an image where the device allows it and copies it otherwise; the other frameworks bind through
 * ZV.
 */
#include "shaders/GxZVTexture.h"

#include "Zorvik/DeviceMemory.h"
#include "Zorvik/OpenCL/OpenCLDevice.h"
#include "pixel_kernels/PixelFunctions.h"
#include "zelcore/DebugDatabase.h"

#include <cstring>

namespace Tinctora {
namespace {

using zelcore::utility::Guid;

/// False for a table that fits as it is. Resampling gives the table a storage of its own.
bool bShorten(CGx3DLUT& table, uint64_t nLimit) {
    // A cube is left alone whatever its size. A failed resampling gives false as well.
    if (table.bIs3D() || table.nGetSize() <= nLimit || !table.bResample(uint32_t(nLimit))) return false;
    table.SetDomain(CGx3DLUT::Float4(table.GetDomainMin()), CGx3DLUT::Float4(table.GetDomainMax()));
    return true;
}

// Wrapping needs a two-dimensional source, the extension, a debug flag that isn't set and a pitch
// that suits the device.
bool bCanWrap(const ZV::OpenCLDevice& device, const ZV::TextureSource& source) {
    if (source.depth != 0 || !device.HasExtension("cl_khr_image2d_from_buffer") ||
        zelcore::debug::DebugDatabase::Instance().GetFlag("ZV.disable_cl_khr_image2d_from_buffer"))
        return false;
    // Later versions of OpenCL name this question without "KHR"; the headers of 1.2 don't name it.
    constexpr cl_device_info kImagePitchAlignment = 0x104A;
    cl_uint nPixels = 0;
    // A device that doesn't answer is taken to want 256 pixels.
    if (device.GetEntryPoints().clGetDeviceInfo(device.GetDeviceID(), kImagePitchAlignment, sizeof(nPixels), &nPixels,
                                                nullptr) != CL_SUCCESS)
        nPixels = 256;
    // The device counts in pixels, the pitch in bytes. With 256 pixels of 16 bytes the step is
    // 4096: a pitch of 32768 fits, one of 30720 doesn't. An alignment of 0 rules wrapping out and
    // would otherwise be a division by zero.
    const uint32_t nAlignment = nPixels * ZV::GetDeviceBytesPerPixel(source.format);
    return nAlignment != 0 && source.pitch % nAlignment == 0;
}

std::shared_ptr<ZV::TextureImpl> poWrap(const ZV::OpenCLDevice& device, const ZV::TextureSource& source) {
    const cl_image_format format = ZV::GetCLImageFormat(source.format, 0);
    cl_image_desc description = {};
    description.image_type = CL_MEM_OBJECT_IMAGE2D;
    description.image_width = source.width;
    description.image_height = source.height;
    description.image_row_pitch = source.pitch;
    // The image uses the buffer's own storage, so no pixels are copied and the pitch must be the
    // buffer's.
    description.buffer = cl_mem(source.data);
    cl_int nError = CL_SUCCESS;
    const ZV::OpenCLEntryPoints& cl = device.GetEntryPoints();
    const cl_mem image =
        cl.clCreateImage(device.GetContext(), CL_MEM_READ_WRITE, &format, &description, nullptr, &nError);
    // An empty result sends the caller on to the copy.
    if (nError != CL_SUCCESS) return {};
    return {reinterpret_cast<ZV::TextureImpl*>(image),
            [release = cl.clReleaseMemObject](void* pUnused) { release(cl_mem(pUnused)); }};
}

bool bBindOnOpenCL(ZV::Texture& texture, const ZV::DeviceRef& device, const ZV::TextureSource& source, bool bCopy) {
    const auto* const openCL = dynamic_cast<const ZV::OpenCLDevice*>(device.get());
    if (!openCL) return false;
    // A failed wrap isn't an error, since the copy below still gives the same pixels.
    if (!bCopy && bCanWrap(*openCL, source) && (texture.mImage = poWrap(*openCL, source))) return true;

    if (source.depth == 0) {
        texture.mImage = ZV::AllocateDeviceMemory2D(device, source.width, source.height, source.format, 0);
        return texture.mImage &&
               ZV::CopyBufferToImage(device, source.data, 0, source.pitch, source.format, texture.mImage.get(),
                                     source.width, source.height, false, false) >= 0;
    }
    texture.mImage = ZV::AllocateDeviceMemory3D(device, source.width, source.height, source.depth, source.format, 0);
    // This OpenCL call takes no pitch and reads the buffer as packed, so a source with depth must
    // have no padding between rows or slices.
    const size_t origin[3] = {}, region[3] = {source.width, source.height, source.depth};
    return texture.mImage && openCL->GetEntryPoints().clEnqueueCopyBufferToImage(
                                 openCL->GetCommandQueue(), cl_mem(source.data), cl_mem(texture.mImage.get()), 0,
                                 origin, region, 0, nullptr, nullptr) == CL_SUCCESS;
}

} // namespace

CGxZVTexture::CGxZVTexture(CGxIndex<CGxZVTexture, 0>& index, const CGxString& sKey, unsigned nTarget,
                           const ZV::DeviceRef& device)
    : CGxLUTTexture(sKey, nTarget) {
    mEntry.Enter(index, this);
    FitTo(device);
}

CGxZVTexture::CGxZVTexture(const CGx3DLUT& source, const ZV::DeviceRef& device) : CGxLUTTexture(source) {
    FitTo(device);
}

// Without a device there is no limit to fit to, and the tables stay as they are.
void CGxZVTexture::FitTo(const ZV::DeviceRef& device) {
    if (!device) return;
    bShorten(*this, device->GetMaxTextureWidth());
    if (!poGetShaper()) return;
    // The shaper is shortened in a copy, which replaces the original just when the shortening took
    // place.
    CGx3DLUT shaper;
    shaper.CopyFrom(*poGetShaper());
    if (bShorten(shaper, device->GetMaxTextureWidth())) SetShaper(&shaper);
}

// Mixes key, content digest and the two flags into one identifier. `pvOnDevice` relies on it to
// notice changed content and to tell the shaper from the table.
Guid& CGxZVTexture::GetAssetGuid(Guid& out, bool bSubTable, bool bBound) const {
    zelcore::utility::HashValueMixerState hash;
    const auto feed = [&](std::string_view sBytes) { UpdateHashState(hash, sBytes.data(), sBytes.size()); };
    feed("TinctoraTexture");
    feed(sGetKey());
    // A key alone would name a file's old table too, and both its row and its cube.
    if (const uint8_t* pDigest = pGetHash()) UpdateHashState(hash, pDigest, kHashSize);
    // `sizeof` counts the closing zero, so 7 bytes are hashed here. Another length would give
    // another identifier.
    if (bSubTable) feed({"SubLUT", sizeof("SubLUT")});
    if (bBound) feed({"Bound", sizeof("Bound")});
    return out = GetHashResult(hash);
}

// Empty when the table or shaper asked for doesn't exist or holds no entries. Otherwise the memory
// is reused if both the identifier and the context still match.
std::shared_ptr<void> CGxZVTexture::pvOnDevice(const ZV::DeviceRef& device, bool bShaper) {
    const CGx3DLUT* const poTable = bShaper ? poGetShaper() : this;
    if (!poTable || !poTable->pfGetTable()) return {};
    Guid identity;
    GetAssetGuid(identity, bShaper, false);
    SDeviceMemory& held = bShaper ? mShaperMemory : mTableMemory;
    if (held.pMemory && held.oAssetGuid == identity && held.nContext == device->GetContextHandle()) return held.pMemory;

    // Replaced before the load, so old memory isn't left under the new identifier. If the load
    // leaves the pointer null, the next call tries again.
    held = {nullptr, identity, device->GetContextHandle()};
    const auto fill = [&](void* pMemory, uint64_t nBytes) { std::memcpy(pMemory, poTable->pfGetTable(), nBytes); };
    ZV::LoadDeviceMemory(device, fill, held.pMemory, poTable->nGetEntryCount() * kEntryBytes, ZV::kAssetLookupTable,
                         identity);
    return held.pMemory;
}

bool bGxLoadAndBindZVTexture(ZV::Texture* poTexture, const ZV::DeviceRef& device, const char* sModule,
                             const char* sReference, void* pData, uint32_t nPitch, uint32_t nWidth, uint32_t nHeight,
                             uint32_t nDepth, ZV::AddressMode eAddress, ZV::FilterMode eFilter,
                             zelmediatypes::PixelFormat format, bool bNormalized) {
    // Cleared before the checks, so a failure doesn't leave an earlier image in the caller's
    // texture.
    ZV::Texture& texture = *poTexture = {};
    const uint32_t nFramework = device->GetDeviceFramework();
    if (!pData || nFramework > ZV::kLastFramework) return false;
    // A pitch of 0 means packed rows: 1024 pixels of 16 bytes make 16384.
    if (nPitch == 0) nPitch = nWidth * nGxBytesPerPixel(format);
    // A row may come with height 0, but an image needs at least one line. Depth keeps its 0, which
    // marks a two-dimensional source.
    nHeight = std::max(nHeight, 1u);

    // Linear filtering asks for the copy and so rules out wrapping the buffer.
    if (nFramework == ZV::kFrameworkOpenCL)
        return bBindOnOpenCL(texture, device, {pData, 0, nPitch, nWidth, nHeight, nDepth, format},
                             eFilter == ZV::kFilterLinear);
    // CUDA binds to a texture reference that the module declares, so it is looked up by name
    // before the binding.
    if (nFramework == ZV::kFrameworkCUDA)
        texture = ZV::LoadTexture(device, sModule, sReference, eAddress, eFilter,
                                  bNormalized ? ZV::kNormalizedCoordinates : 0);
    if (nDepth > 0)
        return ZV::Bind3DTexture(device, texture, pData, 0, nPitch, nWidth, nHeight, nDepth, format, 0) >= 0;
    return ZV::BindTexture(device, texture, pData, 0, nPitch, nWidth, nHeight, format, 0) >= 0;
}

} // namespace Tinctora
