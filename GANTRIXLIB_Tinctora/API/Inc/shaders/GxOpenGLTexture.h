#pragma once

#include "foundation/GxSharedObject.h"
#include "grading/Gx3DLUT.h"
#include "shaders/GxTextureKey.h"

namespace Tinctora {

/** A LUT as a texture object of OpenGL. It is made, bound and released with the same context current, and starts with
 *  its creator's reference. After any failure its name is 0. */
class CGxOpenGLTexture : public CGxSharedObject {
public:
    /// Uploads the table, but not its shaper.
    explicit CGxOpenGLTexture(const CGx3DLUT& lut);
    /// Loads a cube for `GxTextureTarget::k3D`, else a row, and uploads a shaper as a second texture. It stands in
    /// `index`, which must outlive it, under `sGxGetTextureIndexKey`; also after a failure.
    CGxOpenGLTexture(CGxIndex<CGxOpenGLTexture, 0>& index, const CGxString& sKey, unsigned nTarget);
    /// Deletes the texture object.
    ~CGxOpenGLTexture() override;

    const CGxString& sGetKey() const { return mKey; }
    uint32_t nGetTextureName() const { return mName; }
    uint32_t nGetTarget() const { return mTarget; }
    /// Three for each entry.
    uint32_t nGetComponentCount() const { return mComponentCount; }
    /// Input times scale plus offset is the coordinate of the first look-up: the shaper's, when the table has one.
    const CGx3DLUT::Float4& GetScale() const { return mScale; }
    const CGx3DLUT::Float4& GetOffset() const { return mOffset; }
    /// Null when there is none.
    const CGxOpenGLTexture* poGetShaper() const { return mShaper.poGet(); }

private:
    bool bCreateObject();
    void DeleteObject();
    bool bUpload(const CGx3DLUT& lut);
    bool bLoadKey();

    CGxString mKey;
    uint32_t mName = 0;
    uint32_t mComponentCount = 0;
    uint32_t mTarget;
    CGxTextureIndexEntry<CGxOpenGLTexture> mEntry;
    CGx3DLUT::Float4 mScale{1, 1, 1, 1};
    CGx3DLUT::Float4 mOffset{};
    CGxRef<CGxOpenGLTexture> mShaper;
};

/** A texture, which it does not own, with the modes in which it is sampled. */
struct SGxGLTextureBinding {
    SGxGLTextureBinding(const CGxOpenGLTexture* texture, uint32_t wrapS, uint32_t wrapT, uint32_t wrapR,
                        uint32_t filter)
        : poTexture(texture), nWrapS(wrapS), nWrapT(wrapT), nWrapR(wrapR), nFilter(filter) {}

    /// A shaper takes `nUnit`, and the table then the next one. Unit 0 is active afterwards.
    void Bind(unsigned nUnit) const;

    const CGxOpenGLTexture* poTexture;
    uint32_t nWrapS;
    uint32_t nWrapT;
    uint32_t nWrapR;
    uint32_t nFilter;
};

} // namespace Tinctora
