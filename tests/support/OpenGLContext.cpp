#include "support/OpenGLContext.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>

#include <cstdlib>
#include <stdexcept>
#include <string>

namespace test_support {
namespace {

void Check(bool succeeded, const char* call) {
    if (!succeeded)
        throw std::runtime_error(std::string(call) + " failed with EGL error " + std::to_string(eglGetError()));
}

/// One for the process, and never terminated: that would unload the driver under the contexts of other tests.
EGLDisplay Display() {
    static const EGLDisplay display = [] {
        setenv("LIBGL_ALWAYS_SOFTWARE", "1", 1); // the same pictures on a machine that has a graphics card
        const EGLDisplay opened = eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
        Check(opened != EGL_NO_DISPLAY, "eglGetPlatformDisplay");
        Check(eglInitialize(opened, nullptr, nullptr), "eglInitialize");
        return opened;
    }();
    return display;
}

} // namespace

OpenGLContext::OpenGLContext() {
    const EGLDisplay display = Display();
    Check(eglBindAPI(EGL_OPENGL_API), "eglBindAPI");
    mContext = eglCreateContext(display, EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, nullptr);
    Check(mContext != EGL_NO_CONTEXT, "eglCreateContext");
    MakeCurrent();
}

OpenGLContext::~OpenGLContext() {
    if (eglGetCurrentContext() == mContext) eglMakeCurrent(Display(), EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    eglDestroyContext(Display(), mContext);
}

void OpenGLContext::MakeCurrent() const {
    Check(eglMakeCurrent(Display(), EGL_NO_SURFACE, EGL_NO_SURFACE, mContext), "eglMakeCurrent");
}

} // namespace test_support
