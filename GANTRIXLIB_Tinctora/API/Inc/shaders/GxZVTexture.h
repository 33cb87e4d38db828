#pragma once

#include "Zorvik/Device.h"
#include "shaders/GxCPUTexture.h"

namespace Tinctora {

/** A LUT that the GPU engine samples. It is made like a `CGxCPUTexture`; then a row that is longer than `device` allows
 *  is resampled to that limit. `device` may be null. */
class CGxZVTexture : public CGxLUTTexture {
public:
    CGxZVTexture(CGxIndex<CGxZVTexture, 0>& index, const CGxString& sKey, unsigned nTarget,
                 const std::shared_ptr<ZV::Device>& device);
    CGxZVTexture(const CGx3DLUT& source, const std::shared_ptr<ZV::Device>& device);

    /// The identity of the table on a device: of its shaper with `bSubTable`, of the texture made of it with `bBound`.
    zelcore::utility::Guid& GetAssetGuid(zelcore::utility::Guid& out, bool bSubTable, bool bBound) const;
    /// A block with the entries of the table or of its shaper. Empty when there are none, and on failure.
    std::shared_ptr<void> pvOnDevice(const std::shared_ptr<ZV::Device>& device, bool bShaper);

private:
    /// Keeps what was last uploaded from being freed when the device's cache forgets it.
    struct SDeviceMemory {
        std::shared_ptr<void> pMemory;
        zelcore::utility::Guid oAssetGuid;
        uint64_t nContext = 0;
    };

    void FitTo(const std::shared_ptr<ZV::Device>& device);

    CGxTextureIndexEntry<CGxZVTexture> mEntry;
    SDeviceMemory mTableMemory;
    SDeviceMemory mShaperMemory;
};

/** Makes a texture of the pixels in the block `pData`, for the next kernel. A pitch of 0 means rows without gaps, a
 * depth of 0 two dimensions. Names, modes and `bNormalized` are for CUDA; an OpenCL kernel brings its own sampler.
 *
 *  Where OpenCL can, the texture is the block itself, which must then live and stay as it is while the texture is in
 *  use. With a linear filter (tables outlive their blocks in the cache) and under the debug key
 *  "ZV.disable_cl_khr_image2d_from_buffer" it is always a copy. After a failure the caller drops the texture. */
bool bGxLoadAndBindZVTexture(ZV::Texture* poTexture, const ZV::DeviceRef& device, const char* sModule,
                             const char* sReference, void* pData, uint32_t nPitch, uint32_t nWidth, uint32_t nHeight,
                             uint32_t nDepth, ZV::AddressMode eAddress, ZV::FilterMode eFilter,
                             zelmediatypes::PixelFormat format, bool bNormalized);

} // namespace Tinctora
