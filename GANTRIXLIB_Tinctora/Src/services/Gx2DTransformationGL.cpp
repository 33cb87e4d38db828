// A file of its own, so that a program that never calls these two links no OpenGL.
#include "services/Gx2DTransformation.h"

#include <GL/gl.h>

namespace {

CGx4x4Matrix ForOpenGL(const CGx3x3Matrix& plane, const GxVector2& factor) {
    CGx4x4Matrix matrix(plane);
    matrix.m[3][0] *= factor[0];
    matrix.m[3][1] *= factor[1];
    return matrix;
}

} // namespace

void CGx2DTransformation::MultiplyGLMatrix(const GxVector2& factor, bool useInverse) const {
    if (!isIdentity) glMultMatrixd(ForOpenGL(useInverse ? inverse : forward, factor).m[0]);
}

void CGx2DTransformation::LoadGLMatrix(const GxVector2& factor, bool useInverse) const {
    if (isIdentity)
        glLoadIdentity();
    else
        glLoadMatrixd(ForOpenGL(useInverse ? inverse : forward, factor).m[0]);
}
