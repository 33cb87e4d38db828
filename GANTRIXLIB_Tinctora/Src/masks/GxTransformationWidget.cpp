/*
 * Turns pointer positions and numeric actions into moves, scalings, shears, rotations and
 * adjustments of an object. BeginDrag picks the handle under the pointer, and each Drag measures
 * the step since the last position along the widget's own axes. Drag and ApplyAction share the
 * methods MoveBy to AdjustBy, which pass the change on and record in mState what would undo it;
 * the reset actions play that record back. SetPosition takes over a place and angle from outside
 * and drops the record if the angle is a new one.
 */
#include "masks/GxTransformationWidget.h"

#include "masks/GxWidgetShapes.h"
#include "services/GxGlobalSettings.h"

#include <algorithm>
#include <numbers>
#include <utility>

namespace {

constexpr double kPi = std::numbers::pi;
constexpr double kTolerance = 1e-9;
constexpr double kSmallestFactor = 1e-5;
/// What a drag as long as the damping adjusts.
constexpr double kAdjustmentOfLongDrag = 10;

/// Of its three edges, exactly one crosses the line to the right of the point.
bool bContains(const std::array<CGx2Vector, 3>& triangle, CGx2Vector point) {
    int crossings = 0;
    for (size_t i = 0; i < triangle.size(); ++i) {
        const CGx2Vector a = triangle[i], b = triangle[(i + 1) % triangle.size()];
        // A level edge compares alike at both ends, so && skips it before b.y - a.y could divide
        // by zero.
        crossings += (point.y > a.y) != (point.y > b.y) && a.x + (b.x - a.x) * (point.y - a.y) / (b.y - a.y) >= point.x;
    }
    return crossings == 1;
}

// NaN fails the comparison and infinity the second test, so neither gets into the undo factors,
// where it would stay.
bool bIsUsableFactor(double factor) { return factor > kSmallestFactor && std::isfinite(factor); }
bool bIsUniform(CGx2Vector factors) { return std::abs(factors.x - factors.y) < kTolerance; }

} // namespace

CGxTransformationWidget::SSettings::SSettings(const CGxStorage& store)
    : fScale(store.dGetDouble("Application.TransformationWidget.Scale", 25)),
      fOpacity(float(store.dGetDouble("Application.TransformationWidget.Opacity", 1.5))) {
    const double sensitivity = store.dGetDouble("Application.TransformationWidget.Sensitivity", 0.5);
    // Sensitivity 0 gives 1000, 0.5 gives 100 and 1 gives 10. The greater the damping, the less
    // the same drag does.
    fDamping = std::pow(10.0, 3 - 2 * std::clamp(sensitivity, 0.0, 1.0));
}

const CGxTransformationWidget::SSettings& CGxTransformationWidget::GetSettings() {
    // Read once, at the first call; later changes in the store have no effect until the program
    // restarts.
    static const SSettings settings(*Tinctora::CGxGlobalSettings::poGetInstance()->poGetUserSettings());
    return settings;
}

CGxTransformationWidget::CGxTransformationWidget(bool rotatesInPreview, bool hasShiftHandles, bool hasAdjustHandle)
    : mOptions{rotatesInPreview, hasShiftHandles, hasAdjustHandle} {}

// Cosine and sine must match the angle, so the angle is changed only through here.
void CGxTransformationWidget::SetAngle(double angle) {
    mState.angle = angle;
    mState.cosine = std::cos(angle);
    mState.sine = std::sin(angle);
}

void CGxTransformationWidget::SetPosition(CGx2Vector centre, double angle) {
    // The undo amounts hold along the old axes, so a new angle makes them useless. RotateBy has
    // already stored its own angle, so getting that one back keeps them.
    if (std::abs(angle - mState.angle) > kTolerance) {
        mState.scaleUndo = {1, 1};
        mState.shiftUndo = {};
        mState.adjustTotal = 0;
    }
    const CGx2Vector way = centre - mState.centre;
    // MoveBy changes the centre but not the home. A caller that reports the same centre back after
    // a drag thus leaves the home where the drag began, and kResetPosition can return there.
    if (std::abs(way.x) > kTolerance || std::abs(way.y) > kTolerance) mState.home = centre;
    mState.centre = centre;
    SetAngle(angle);
}

uint32_t CGxTransformationWidget::nGetHandle(double u, double v) const {
    for (const SGxWidgetShapes::SHandle& handle : GxGetWidgetShapes().handles) {
        if (!SGxWidgetShapes::bIsShown(handle.needs, mOptions.hasShiftHandles, mOptions.hasAdjustHandle)) continue;
        const auto covers = [&](CGx2Vector point) {
            return std::any_of(handle.triangles.begin(), handle.triangles.end(),
                               [&](const auto& triangle) { return bContains(triangle, point); });
        };
        // The point is mirrored instead of the triangles: (1.2, 0) misses the upright arm, but (0,
        // 1.2) is on it, which gives kScaleXHandle.
        if (covers({u, v})) return handle.direct;
        if (covers({v, u})) return handle.mirrored;
    }
    return kNoHandle;
}

uint32_t CGxTransformationWidget::nGetHandleAt(CGx2Vector position, CGx2Vector pixelScale) const {
    // At a scale of 25 and a pixel scale of 1, a point 30 to the right of an unturned widget's
    // centre becomes (1.2, 0). The shapes have y up, hence the minus.
    const CGx2Vector local = ToWidgetAxes((position - mState.centre) * pixelScale * (1 / GetSettings().fScale));
    return nGetHandle(local.x, -local.y);
}

bool CGxTransformationWidget::bHitTest(CGx2Vector position, CGx2Vector pixelScale) const {
    return nGetHandleAt(position, pixelScale) != kNoHandle;
}

void CGxTransformationWidget::BeginDrag(CGx2Vector position, CGx2Vector pixelScale) {
    // Drag does not test again, so the handle stays grabbed even when the pointer leaves its
    // shape.
    mGrabbedHandle = nGetHandleAt(position, pixelScale);
    mState.lastPosition = position;
}

void CGxTransformationWidget::MoveBy(CGx2Vector delta, SEdit edit) {
    if (!edit.preview) Translate(delta, edit.selectedOnly, edit.setKeys);
    mState.centre += delta;
}

// Does not look at edit.preview, so callers must keep previews away. Scaling by 2 halves
// scaleUndo. A uniform factor carries adjustTotal along, while an uneven one makes it start again
// at 0.
void CGxTransformationWidget::ScaleBy(CGx2Vector factors, bool isUniform, SEdit edit) {
    Scale(factors, edit.selectedOnly, edit.setKeys);
    mState.scaleUndo = mState.scaleUndo / factors;
    mState.shiftUndo = mState.shiftUndo * factors;
    mState.adjustTotal = isUniform ? mState.adjustTotal * factors.x : 0;
}

void CGxTransformationWidget::ShiftBy(double amount, bool alongX, SEdit edit) {
    if (edit.preview || !mOptions.hasShiftHandles) return;
    const CGx2Vector axis = alongX ? CGx2Vector{1, 0} : CGx2Vector{0, 1};
    Shift(axis * amount, edit.selectedOnly, edit.setKeys);
    // Shears along different axes do not commute, so multiplying by the axis drops the undo of the
    // other one: {0, -0.2} followed by 0.1 along x becomes {-0.1, 0}.
    mState.shiftUndo = mState.shiftUndo * axis - axis * amount;
    mState.adjustTotal = 0;
}

// An applied rotation turns object and axes together, so the undo amounts keep their meaning. A
// preview turns the widget alone, and only with rotatesInPreview.
void CGxTransformationWidget::RotateBy(double angle, SEdit edit) {
    if (!edit.preview) {
        Rotate(angle, edit.selectedOnly, edit.setKeys);
    } else if (mOptions.rotatesInPreview) {
        // The axes along which these would undo are no longer the object's.
        mState.scaleUndo = {1, 1};
        mState.shiftUndo = {};
    } else {
        return;
    }
    SetAngle(mState.angle + angle);
}

void CGxTransformationWidget::AdjustBy(double distance, SEdit edit) {
    if (edit.preview || !mOptions.hasAdjustHandle) return;
    // With a damping of 100, a distance of 101 adjusts by 10.
    const double amount = distance * kAdjustmentOfLongDrag / (GetSettings().fDamping + 1);
    Adjust(amount, edit.selectedOnly, edit.setKeys);
    mState.adjustTotal += amount;
    mState.shiftUndo = {};
}

void CGxTransformationWidget::Drag(CGx2Vector position, bool preview, bool selectedOnly, bool setKeys) {
    // Stored before the early return, so that movement while inactive is skipped and not applied
    // in one jump later.
    const CGx2Vector last = std::exchange(mState.lastPosition, position);
    if (!preview && !setKeys && !bIsActive()) return;
    const SEdit edit{preview, selectedOnly, setKeys};
    const double damping = GetSettings().fDamping;
    const CGx2Vector from = ToWidgetAxes(last - mState.centre), to = ToWidgetAxes(position - mState.centre);

    // The directions of the handles, with y down.
    constexpr CGx2Vector kRight{1, 0}, kUp{0, -1}, kDiagonal{std::numbers::sqrt2 / 2, -std::numbers::sqrt2 / 2};
    const auto way = [&](CGx2Vector direction) { return fGxDot(to - from, direction); };
    const auto scale = [&](CGx2Vector direction, bool x, bool y) {
        // The damping keeps the divisor away from zero for a grab near the centre. At 100, going
        // from 25 to 50 gives 150 / 125 = 1.2; going from 25 to -100 gives 0, which is refused.
        const double factor = (fGxDot(to, direction) + damping) / (fGxDot(from, direction) + damping);
        if (!preview && bIsUsableFactor(factor)) ScaleBy({x ? factor : 1, y ? factor : 1}, x && y, edit);
    };
    switch (mGrabbedHandle) {
    case kMoveHandle:
        return MoveBy(position - last, edit);
    case kScaleXHandle:
        return scale(kRight, true, false);
    case kScaleYHandle:
        return scale(kUp, false, true);
    case kScaleHandle:
        return scale(kDiagonal, true, true);
    case kRotateHandle:
        // The lengths cancel in atan2, so only the direction of the pointer from the centre
        // counts.
        return RotateBy(std::atan2(fGxCross(to, from), fGxDot(to, from)), edit);
    case kAdjustHandle:
        return AdjustBy(way(kDiagonal), edit);
    case kShiftXHandle:
        return ShiftBy(way(kRight) / (damping + 1), true, edit);
    case kShiftYHandle:
        return ShiftBy(way(kUp) / (damping + 1), false, edit);
    }
}

void CGxTransformationWidget::ResetAxes(uint32_t action, bool x, bool y, SEdit edit) {
    if ((!x && !y) || (action == kResetShift && !mOptions.hasShiftHandles)) return;
    // A preview lets only kResetPosition through. Otherwise bResetHandle is asked first, and if it
    // returns true, mState is left alone here.
    if (edit.preview ? action != kResetPosition : bResetHandle(action, x, y, edit.selectedOnly, edit.setKeys)) return;
    // An axis that was not asked for gets its neutral value: for x alone, (30, -40) with others
    // (0, 0) gives (30, 0).
    const auto onAxes = [&](CGx2Vector chosen, CGx2Vector others) {
        return CGx2Vector{x ? chosen.x : others.x, y ? chosen.y : others.y};
    };

    if (action == kResetPosition) {
        MoveBy(onAxes(mState.home - mState.centre, {}), edit);
    } else if (action == kResetScale) {
        ScaleBy(onAxes(mState.scaleUndo, {1, 1}), x && y && bIsUniform(mState.scaleUndo), edit);
    } else {
        // Not through ShiftBy, which takes one axis at a time and would drop the undo of the
        // other.
        Shift(onAxes(mState.shiftUndo, {}), edit.selectedOnly, edit.setKeys);
        mState.shiftUndo = onAxes({}, mState.shiftUndo);
    }
}

void CGxTransformationWidget::ApplyAction(uint32_t action, CGx2Vector value, bool preview, bool selectedOnly,
                                          bool setKeys) {
    if (!preview && !setKeys && !bIsActive()) return;
    const SEdit edit{preview, selectedOnly, setKeys};
    const double longDrag = GetSettings().fDamping + 1;
    const auto isResetByDerived = [&] { return bResetHandle(action, true, true, selectedOnly, setKeys); };

    switch (action) {
    case kMove:
        return MoveBy(value, edit);
    case kScale: {
        // Powers of two stay positive and make opposite values cancel: at a damping of 100, 101
        // doubles and -101 halves.
        const CGx2Vector factors{std::exp2(value.x / longDrag), std::exp2(value.y / longDrag)};
        if (!preview && bIsUsableFactor(factors.x) && bIsUsableFactor(factors.y))
            ScaleBy(factors, bIsUniform(factors), edit);
        return;
    }
    case kShift: {
        const bool alongX = std::abs(value.x) >= std::abs(value.y);
        return ShiftBy((alongX ? value.x : value.y) / longDrag, alongX, edit);
    }
    case kRotate:
        return RotateBy(value.x * kPi / 180, edit);
    case kAdjust:
        return AdjustBy(value.x, edit);
    case kResetPosition:
    case kResetScale:
    case kResetShift:
        // The value only selects axes here; its size and sign do not matter.
        return ResetAxes(action, std::abs(value.x) > kTolerance, std::abs(value.y) > kTolerance, edit);
    case kResetRotation:
        if (preview || !isResetByDerived()) RotateBy(-mState.angle, edit);
        return;
    case kResetAdjust:
        // The total is already damped, and AdjustBy would damp it again. Clearing it makes a
        // second reset adjust by 0.
        if (!preview && mOptions.hasAdjustHandle && !isResetByDerived())
            Adjust(-std::exchange(mState.adjustTotal, 0), selectedOnly, setKeys);
        return;
    }
}
