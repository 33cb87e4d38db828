// A file of its own: it calls upward, and a program that never calls it links no OpenGL.
#include "frame_buffers/GxComplexFrameBuffer.h"

#include "masks/GxOpenGL.h"

bool Tinctora::CGxComplexFrameBuffer::bGetGLTextureFormat(uint32_t* internalFormat, uint32_t* format,
                                                          uint32_t* type) const {
    const SGxGLAbilities abilities{bGxHasGLExtension("GL_ARB_texture_float"),
                                   bGxHasGLExtension("GL_ARB_half_float_pixel")};
    return bGxGetGLTextureFormat(GetFormat(), abilities, internalFormat, format, type);
}
