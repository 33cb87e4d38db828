/*
 * Builds a plane transformation step by step and keeps its inverse alongside, so that no matrix
 * ever has to be inverted. Each step goes through Append, which updates both matrices and clears
 * isIdentity; the caller then updates the running scale or rotation. Steps that change nothing are
 * skipped, which keeps isIdentity set.
 */
#include "services/Gx2DTransformation.h"

#include <cmath>

namespace {

bool IsNear(double value, double neutral) { return std::abs(value - neutral) < 1e-9; }

void Append(CGx2DTransformation& transformation, const CGx3x3Matrix& step, const CGx3x3Matrix& stepBack) {
    transformation.forward *= step;
    // The factors stand in the opposite order to the forward product, because the inverse has to
    // undo the latest step first.
    transformation.inverse = stepBack.Multiply(transformation.inverse);
    transformation.isIdentity = false;
}

} // namespace

// Leaves the crop as it is.
void CGx2DTransformation::SetIdentity() {
    forward.SetIdentity();
    inverse.SetIdentity();
    scale = {1, 1};
    rotation = 0;
    isIdentity = true;
}

void CGx2DTransformation::Translate(const GxVector2& distance) {
    if (IsNear(distance[0], 0) && IsNear(distance[1], 0)) return;
    CGx3x3Matrix step, stepBack;
    step.SetTranslation(distance);
    stepBack.SetTranslation({-distance[0], -distance[1]});
    Append(*this, step, stepBack);
}

void CGx2DTransformation::Scale(const GxVector2& factor) {
    if (IsNear(factor[0], 1) && IsNear(factor[1], 1)) return;
    CGx3x3Matrix step, stepBack;
    step.SetScale(factor);
    // A factor of 0 gives an infinite entry here, while the forward matrix stays finite.
    stepBack.SetScale({1 / factor[0], 1 / factor[1]});
    Append(*this, step, stepBack);
    scale = {scale[0] * factor[0], scale[1] * factor[1]};
}

void CGx2DTransformation::Rotate(double angle) {
    if (IsNear(angle, 0)) return;
    CGx3x3Matrix step, stepBack;
    step.SetRotation(angle);
    stepBack.SetRotation(-angle);
    Append(*this, step, stepBack);
    // Angles add up without being wrapped to a single turn.
    rotation += angle;
}

bool CGx2DTransformation::bConcatenate(const CGx2DTransformation& other) {
    if (!isIdentity) {
        Append(*this, other.forward, other.inverse);
        scale = {scale[0] * other.scale[0], scale[1] * other.scale[1]};
        rotation += other.rotation;
    } else if (!other.isIdentity) {
        // Copied, not multiplied: the infinite inverse of a scale by 0 would spread as NaN.
        forward = other.forward;
        inverse = other.inverse;
        scale = other.scale;
        rotation = other.rotation;
        isIdentity = false;
    }
    // The crop is replaced, not combined, and the result tells whether that happened, not whether
    // the matrices changed.
    if (!other.crop.bIsSet()) return false;
    crop = other.crop;
    return true;
}
