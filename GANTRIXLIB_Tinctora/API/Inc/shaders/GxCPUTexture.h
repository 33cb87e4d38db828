#pragma once

#include "foundation/GxSharedObject.h"
#include "grading/Gx3DLUT.h"
#include "shaders/GxTextureKey.h"

namespace Tinctora {

/** A LUT that a layer samples, for whichever renderer. It starts with its creator's reference. */
class CGxLUTTexture : public CGx3DLUT, public CGxSharedObject {
public:
    /// The name or path that it was loaded from, as it was spelt; empty for a copy.
    const CGxString& sGetKey() const { return mKey; }
    /// One of `GxTextureTarget`.
    uint32_t nGetTarget() const { return mTarget; }

protected:
    /// Loads a cube for `k3D`, a row for any other target, and for 0 whichever the file holds, which then gives the
    /// target. After a failure the size is 0.
    CGxLUTTexture(const CGxString& sKey, unsigned nTarget);
    /// Shares table and shaper with `source`, which may go first, and takes its name and domain.
    explicit CGxLUTTexture(const CGx3DLUT& source);

private:
    CGxString mKey;
    uint32_t mTarget;
};

/** A LUT that the CPU engine samples. The thread that renders makes and releases it. */
class CGxCPUTexture : public CGxLUTTexture {
public:
    /// Stands in `index`, which must outlive it, under `sGxGetTextureIndexKey`; also when the file did not load.
    CGxCPUTexture(CGxIndex<CGxCPUTexture, 0>& index, const CGxString& sKey, unsigned nTarget);
    /// In no index.
    explicit CGxCPUTexture(const CGx3DLUT& source) : CGxLUTTexture(source) {}

private:
    CGxTextureIndexEntry<CGxCPUTexture> mEntry;
};

} // namespace Tinctora
