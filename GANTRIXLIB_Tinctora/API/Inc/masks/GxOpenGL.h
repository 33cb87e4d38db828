#pragma once

// Only sources that hold nothing but OpenGL work include this, so that a program that draws nothing links neither
// OpenGL nor EGL. All of it is for the thread that has a current context.

#include <GL/gl.h>
#include <GL/glext.h>

#include <cstdint>
#include <string_view>

/// Whether the driver lists exactly this name. False without a context, until there was one.
bool bGxHasGLExtension(std::string_view name);

/// Forgets the errors that OpenGL has noted so far.
void GxClearGLErrors();

/// What the engine's drawing starts from. It leaves the projection as the matrix in use.
void GxSetDefaultGLState();

/// The format with alpha for one of RGB; any other stays.
uint32_t nGxGetAlphaFormat(uint32_t format);

/** The operations beyond OpenGL 1.1, each fetched by its name.
 *
 *  EGL hands out an address for any name, so it is the extension that tells whether one of them works. */
struct SGxGLEntryPoints {
    using Address = void (*)();
    /// Null when `extension` is given and missing.
    static Address pFetch(const char* name, const char* extension = nullptr);

#define GX_GL_ENTRY(Type, name, ...) const Type name = reinterpret_cast<Type>(pFetch(#name __VA_OPT__(, ) __VA_ARGS__))
    GX_GL_ENTRY(PFNGLGENQUERIESPROC, glGenQueries);
    GX_GL_ENTRY(PFNGLDELETEQUERIESPROC, glDeleteQueries);
    GX_GL_ENTRY(PFNGLGETQUERYOBJECTUIVPROC, glGetQueryObjectuiv);
    GX_GL_ENTRY(PFNGLGETQUERYOBJECTUI64VEXTPROC, glGetQueryObjectui64vEXT);
    GX_GL_ENTRY(PFNGLACTIVETEXTUREARBPROC, glActiveTextureARB);
    GX_GL_ENTRY(PFNGLMULTITEXCOORD2IARBPROC, glMultiTexCoord2iARB);
    GX_GL_ENTRY(PFNGLMULTITEXCOORD2FARBPROC, glMultiTexCoord2fARB);
    GX_GL_ENTRY(PFNGLMULTITEXCOORD2DARBPROC, glMultiTexCoord2dARB);
    GX_GL_ENTRY(PFNGLTEXIMAGE3DEXTPROC, glTexImage3DEXT);
    GX_GL_ENTRY(PFNGLTEXSUBIMAGE3DEXTPROC, glTexSubImage3DEXT);
    GX_GL_ENTRY(PFNGLCOPYTEXSUBIMAGE3DEXTPROC, glCopyTexSubImage3DEXT);
    GX_GL_ENTRY(PFNGLFOGCOORDFEXTPROC, glFogCoordfEXT);
    GX_GL_ENTRY(PFNGLGENBUFFERSARBPROC, glGenBuffersARB);
    GX_GL_ENTRY(PFNGLBINDBUFFERARBPROC, glBindBufferARB);
    GX_GL_ENTRY(PFNGLDELETEBUFFERSARBPROC, glDeleteBuffersARB);
    GX_GL_ENTRY(PFNGLBUFFERDATAARBPROC, glBufferDataARB);
    GX_GL_ENTRY(PFNGLBUFFERSUBDATAARBPROC, glBufferSubDataARB);
    GX_GL_ENTRY(PFNGLMAPBUFFERPROC, glMapBuffer);
    GX_GL_ENTRY(PFNGLUNMAPBUFFERPROC, glUnmapBuffer);
    GX_GL_ENTRY(PFNGLBINDRENDERBUFFEREXTPROC, glBindRenderbufferEXT);
    GX_GL_ENTRY(PFNGLDELETERENDERBUFFERSEXTPROC, glDeleteRenderbuffersEXT);
    GX_GL_ENTRY(PFNGLGENRENDERBUFFERSEXTPROC, glGenRenderbuffersEXT);
    GX_GL_ENTRY(PFNGLRENDERBUFFERSTORAGEEXTPROC, glRenderbufferStorageEXT);
    GX_GL_ENTRY(PFNGLBINDFRAMEBUFFEREXTPROC, glBindFramebufferEXT);
    GX_GL_ENTRY(PFNGLDELETEFRAMEBUFFERSEXTPROC, glDeleteFramebuffersEXT);
    GX_GL_ENTRY(PFNGLGENFRAMEBUFFERSEXTPROC, glGenFramebuffersEXT);
    GX_GL_ENTRY(PFNGLFRAMEBUFFERTEXTURE2DEXTPROC, glFramebufferTexture2DEXT);
    GX_GL_ENTRY(PFNGLFRAMEBUFFERRENDERBUFFEREXTPROC, glFramebufferRenderbufferEXT);
    GX_GL_ENTRY(PFNGLCHECKFRAMEBUFFERSTATUSEXTPROC, glCheckFramebufferStatusEXT);
    GX_GL_ENTRY(PFNGLGENPROGRAMSARBPROC, glGenProgramsARB);
    GX_GL_ENTRY(PFNGLDELETEPROGRAMSARBPROC, glDeleteProgramsARB);
    GX_GL_ENTRY(PFNGLPROGRAMSTRINGARBPROC, glProgramStringARB);
    GX_GL_ENTRY(PFNGLBINDPROGRAMARBPROC, glBindProgramARB);
    GX_GL_ENTRY(PFNGLPROGRAMLOCALPARAMETER4DARBPROC, glProgramLocalParameter4dARB);
    GX_GL_ENTRY(PFNGLPROGRAMLOCALPARAMETER4FARBPROC, glProgramLocalParameter4fARB);
    GX_GL_ENTRY(PFNGLPRESENTFRAMEKEYEDNVPROC, glPresentFrameKeyedNV, "GL_NV_present_video");
    GX_GL_ENTRY(PFNGLPRESENTFRAMEDUALFILLNVPROC, glPresentFrameDualFillNV, "GL_NV_present_video");
    GX_GL_ENTRY(PFNGLGETVIDEOUI64VNVPROC, glGetVideoui64vNV, "GL_NV_present_video");
#undef GX_GL_ENTRY

    /// Those of another window system: there are none here.
    const Address wglSwapIntervalEXT = nullptr;
    const Address wglEnumerateVideoDevicesNV = nullptr;
    const Address wglBindVideoDeviceNV = nullptr;
};

/// The table of the process, filled at the first call.
const SGxGLEntryPoints& GxLoadGLEntryPoints();
