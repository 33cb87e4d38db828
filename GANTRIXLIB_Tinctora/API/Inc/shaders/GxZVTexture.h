#pragma once

#include "shaders/GxCPUTexture.h"
#include "zelcore/Guid.h"

#include <memory>

namespace ZV {
class Device;
}

namespace Tinctora {

/** A LUT that the GPU engine samples. It is made like a `CGxCPUTexture`; then a row that is longer than `device` allows
 *  is resampled to that limit. `device` may be null. */
class CGxZVTexture : public CGxLUTTexture {
public:
    /// Where a table lies on a device. Empty until it has been uploaded.
    struct SDeviceMemory {
        std::shared_ptr<void> pMemory;
        zelcore::utility::Guid oAssetGuid;
        uint64_t nBytes = 0;
        std::shared_ptr<ZV::Device> pDevice;
    };

    CGxZVTexture(CGxIndex<CGxZVTexture, 0>& index, const CGxString& sKey, unsigned nTarget,
                 const std::shared_ptr<ZV::Device>& device);
    CGxZVTexture(const CGx3DLUT& source, const std::shared_ptr<ZV::Device>& device);

private:
    CGxTextureIndexEntry<CGxZVTexture> mEntry;
    SDeviceMemory mTableMemory;
    SDeviceMemory mShaperMemory;
};

} // namespace Tinctora
