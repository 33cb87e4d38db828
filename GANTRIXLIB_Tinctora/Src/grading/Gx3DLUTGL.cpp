/*
 * Sends the table to the OpenGL texture that is bound to a target, as a cube or as a row one texel
 * high. bUploadToGL creates the image and picks its format, and UpdateGLTexture replaces the
 * texels of an image that already exists. Both first pass through bPrepareUpload, which checks
 * target and size and resets the unpack state.
 */
#include "grading/Gx3DLUT.h"

#include "masks/GxOpenGL.h"
#include "services/GxGlobalSettings.h"

namespace Tinctora {

namespace {

/// False when the table cannot be the image of such a texture. Without a context the limit stays 0.
bool bPrepareUpload(const CGx3DLUT& lut, GLenum target) {
    const bool suitsRow = target == GL_TEXTURE_1D || target == GL_TEXTURE_2D || target == GL_TEXTURE_RECTANGLE;
    if (lut.nGetSize() == 0 || !(lut.bIs3D() ? target == GL_TEXTURE_3D : suitsRow)) return false;
    GLint limit = 0;
    glGetIntegerv(lut.bIs3D() ? GL_MAX_3D_TEXTURE_SIZE : GL_MAX_TEXTURE_SIZE, &limit);
    if (GLint(lut.nGetSize()) > limit) return false;

    // Settings left over from other uploads would make OpenGL skip or stride through the table,
    // which is tightly packed.
    for (const GLenum setting : {GL_UNPACK_ROW_LENGTH, GL_UNPACK_SKIP_ROWS, GL_UNPACK_SKIP_PIXELS})
        glPixelStorei(setting, 0);
    if (lut.bIs3D())
        for (const GLenum setting : {GL_UNPACK_IMAGE_HEIGHT, GL_UNPACK_SKIP_IMAGES}) glPixelStorei(setting, 0);
    return true;
}

// Without float textures the table goes into 8 bits per channel, which clips values outside 0 to
// 1.
bool bUsesFloatTextures() {
    return bGxHasGLExtension("GL_ARB_texture_float") &&
           CGxGlobalSettings::poGetInstance()->poGetUserSettings()->bGetOrAddBool("ColorTransforms.EnableFloatLUTs",
                                                                                  true);
}

} // namespace

bool CGx3DLUT::bUploadToGL(uint32_t target) const {
    if (!bPrepareUpload(*this, target)) return false;
    const GLint format = bUsesFloatTextures() ? GL_RGBA16F_ARB : GL_RGBA8;
    const GLsizei size = GLsizei(mSize);
    if (mIs3D)
        GxLoadGLEntryPoints().glTexImage3DEXT(target, 0, format, size, size, size, 0, GL_RGBA, GL_FLOAT, mTable.get());
    else if (target == GL_TEXTURE_1D)
        glTexImage1D(target, 0, format, size, 0, GL_RGBA, GL_FLOAT, mTable.get());
    else
        glTexImage2D(target, 0, format, size, 1, 0, GL_RGBA, GL_FLOAT, mTable.get());
    return true;
}

// The texture must already have an image at least this large. A table that does not suit the
// target leaves it unchanged, without a report.
void CGx3DLUT::UpdateGLTexture(uint32_t target) const {
    if (!bPrepareUpload(*this, target)) return;
    const GLsizei size = GLsizei(mSize);
    if (mIs3D)
        GxLoadGLEntryPoints().glTexSubImage3DEXT(target, 0, 0, 0, 0, size, size, size, GL_RGBA, GL_FLOAT, mTable.get());
    else if (target == GL_TEXTURE_1D)
        glTexSubImage1D(target, 0, 0, size, GL_RGBA, GL_FLOAT, mTable.get());
    else
        glTexSubImage2D(target, 0, 0, 0, size, 1, GL_RGBA, GL_FLOAT, mTable.get());
}

} // namespace Tinctora
