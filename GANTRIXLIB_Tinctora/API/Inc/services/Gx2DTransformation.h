#pragma once

#include "services/GxCropSpecification.h"
#include "services/GxMatrix.h"

/** How a picture is moved, scaled and turned, and the way back. Each step is applied behind those before it; a step
 *  within 1e-9 of doing nothing is left out. */
struct CGx2DTransformation {
    CGx3x3Matrix forward;
    CGx3x3Matrix inverse;
    GxVector2 scale = {1, 1}; ///< the product of all scales
    double rotation = 0;      ///< the sum of all angles, in radians
    CGxCropSpecification crop;
    bool isIdentity = true; ///< no step has been applied

    /// Leaves the crop as it is.
    void SetIdentity();
    void Translate(const GxVector2& distance);
    /// A factor of 0 makes the inverse infinite.
    void Scale(const GxVector2& factor);
    void Rotate(double angle);
    /// Applies `other` behind this one. True when `other` has a crop set, which then replaces ours.
    bool bConcatenate(const CGx2DTransformation& other);

    /** Multiply or replace the current matrix of the thread's OpenGL context by the forward or the inverse matrix, its
     *  translation scaled by `factor`. Only a program that calls these needs OpenGL. */
    void MultiplyGLMatrix(const GxVector2& factor, bool useInverse) const;
    void LoadGLMatrix(const GxVector2& factor, bool useInverse) const;
};
