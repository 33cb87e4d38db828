#include "shaders/GxOpenGLTexture.h"

#include "masks/GxOpenGL.h"
#include "shaders/TextureTargets.h"

namespace Tinctora {

CGxOpenGLTexture::CGxOpenGLTexture(const CGx3DLUT& lut) : mTarget(nGxGetTargetOf(lut)) {
    if (bCreateObject() && !bUpload(lut)) DeleteObject();
}

CGxOpenGLTexture::CGxOpenGLTexture(CGxIndex<CGxOpenGLTexture, 0>& index, const CGxString& sKey, unsigned nTarget)
    : mKey(sKey), mTarget(nTarget) {
    mEntry.Enter(index, this);
    if (bCreateObject() && !bLoadKey()) DeleteObject();
}

CGxOpenGLTexture::~CGxOpenGLTexture() { DeleteObject(); }

bool CGxOpenGLTexture::bCreateObject() {
    glGenTextures(1, &mName);
    if (mName) glBindTexture(mTarget, mName);
    return mName != 0;
}

void CGxOpenGLTexture::DeleteObject() {
    if (mName) glDeleteTextures(1, &mName);
    mName = 0;
}

bool CGxOpenGLTexture::bUpload(const CGx3DLUT& lut) {
    mComponentCount = uint32_t(3 * lut.nGetEntryCount());
    if (!lut.bUploadToGL(mTarget)) return false;

    const CGx3DLUT& firstStage = lut.poGetShaper() ? *lut.poGetShaper() : lut;
    mScale = firstStage.GetTextureScale();
    mOffset = firstStage.GetTextureOffset();
    return true;
}

bool CGxOpenGLTexture::bLoadKey() {
    const bool needsPowerOfTwo = !bGxHasGLExtension("GL_ARB_texture_non_power_of_two");
    CGx3DLUT lut;
    if (!lut.bLoadFile(mKey, needsPowerOfTwo, nGxGetLUTKindFor(mTarget)) || !bUpload(lut)) return false;
    if (!lut.poGetShaper()) return true;

    auto shaper = CGxRef<CGxOpenGLTexture>::Adopt(new CGxOpenGLTexture(*lut.poGetShaper()));
    if (!shaper->nGetTextureName()) return false;
    mShaper = std::move(shaper);
    return true;
}

void SGxGLTextureBinding::Bind(unsigned nUnit) const {
    const SGxGLEntryPoints& gl = GxLoadGLEntryPoints();
    for (const CGxOpenGLTexture* texture : {poTexture->poGetShaper(), poTexture}) {
        if (!texture) continue;
        const GLenum target = texture->nGetTarget();
        gl.glActiveTextureARB(GL_TEXTURE0 + nUnit++);
        glBindTexture(target, texture->nGetTextureName());
        glTexParameteri(target, GL_TEXTURE_MAG_FILTER, GLint(nFilter));
        glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GLint(nFilter));
        glTexParameteri(target, GL_TEXTURE_WRAP_S, GLint(nWrapS));
        if (target != GL_TEXTURE_1D) glTexParameteri(target, GL_TEXTURE_WRAP_T, GLint(nWrapT));
        if (target == GL_TEXTURE_3D) glTexParameteri(target, GL_TEXTURE_WRAP_R, GLint(nWrapR));
    }
    gl.glActiveTextureARB(GL_TEXTURE0);
}

} // namespace Tinctora
