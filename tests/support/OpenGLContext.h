#pragma once

namespace test_support {

/** An OpenGL context of Mesa's software renderer, current on the calling thread while the object lives.
 *
 *  It has the compatibility profile, and neither a window nor a default frame buffer: a test that draws binds a frame
 *  buffer object. Throws when there is none to be had. */
class OpenGLContext {
public:
    OpenGLContext();
    ~OpenGLContext();
    OpenGLContext(const OpenGLContext&) = delete;
    OpenGLContext& operator=(const OpenGLContext&) = delete;

    /// Makes it the calling thread's context again, after another one was.
    void MakeCurrent() const;

private:
    void* mContext; ///< an EGLContext
};

} // namespace test_support
