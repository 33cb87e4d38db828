#pragma once

#include "masks/Gx2Vector.h"

#include <cstdint>

class CGxStorage;

/** Handles on the screen with which the user moves, scales, shears, turns and adjusts something.
 *
 *  It makes calls of its virtual operations out of drags and numbers, and keeps what is needed to take them back.
 *  Places are in the coordinates of the edited object, with y running down; angles run against the clock on the screen.
 *  `selectedOnly` and `setKeys` are passed through. A preview moves only the widget. */
class CGxTransformationWidget {
public:
    enum EHandle : uint32_t {
        kNoHandle = 0,
        kMoveHandle = 1,
        kScaleXHandle = 2,
        kScaleYHandle = 3,
        kScaleHandle = 4,
        kRotateHandle = 5,
        kAdjustHandle = 6,
        kShiftXHandle = 7,
        kShiftYHandle = 8,
    };
    enum EAction : uint32_t {
        kMove = 0,
        kScale = 1,
        kShift = 2,
        kRotate = 3, ///< by x degrees
        kAdjust = 4,
        kResetPosition = 5, ///< this and the next two on the axes whose value is not 0
        kResetScale = 6,
        kResetShift = 7,
        kResetRotation = 8,
        kResetAdjust = 9,
    };

    struct SSettings {
        explicit SSettings(const CGxStorage& store);

        double fScale;   ///< pixels for a unit of the handles' shapes
        float fOpacity;  ///< a factor of every alpha
        double fDamping; ///< about how far a drag goes to double something
    };
    /// The user's, read once.
    static const SSettings& GetSettings();

    CGxTransformationWidget(bool rotatesInPreview, bool hasShiftHandles, bool hasAdjustHandle);
    /// The copy has no handle grabbed.
    CGxTransformationWidget(const CGxTransformationWidget& other) : mOptions(other.mOptions), mState(other.mState) {}
    CGxTransformationWidget& operator=(const CGxTransformationWidget&) = delete;

    /// When false, only previews and what sets keys get through.
    virtual bool bIsActive() const { return true; }
    virtual void Translate(CGx2Vector delta, bool selectedOnly, bool setKeys) {}
    virtual void Scale(CGx2Vector factors, bool selectedOnly, bool setKeys) {}
    virtual void Shift(CGx2Vector amounts, bool selectedOnly, bool setKeys) {}
    virtual void Rotate(double angle, bool selectedOnly, bool setKeys) {}
    virtual void Adjust(double amount, bool selectedOnly, bool setKeys) {}
    /// True when the derived class has carried out that reset itself.
    virtual bool bResetHandle(uint32_t action, bool x, bool y, bool selectedOnly, bool setKeys) { return false; }
    virtual ~CGxTransformationWidget() = default;

    CGx2Vector GetCentre() const { return mState.centre; }
    double fGetAngle() const { return mState.angle; }
    /// A new centre is where resets return to; a new angle forgets scale, shift and adjustment.
    void SetPosition(CGx2Vector centre, double angle);
    /// Follows an object that was moved by other means.
    void MoveCentre(CGx2Vector delta) { mState.centre += delta; }
    /// An offset along the object's axes as one along the widget's, and back.
    CGx2Vector ToWidgetAxes(CGx2Vector offset) const { return offset.Turned(mState.cosine, mState.sine); }
    CGx2Vector FromWidgetAxes(CGx2Vector offset) const { return offset.Turned(mState.cosine, -mState.sine); }

    /// At a place in the units of the shapes, y up.
    uint32_t nGetHandle(double u, double v) const;
    /// `pixelScale` is the screen's pixels for a unit of the object.
    bool bHitTest(CGx2Vector position, CGx2Vector pixelScale) const;
    void BeginDrag(CGx2Vector position, CGx2Vector pixelScale);
    void Drag(CGx2Vector position, bool preview, bool selectedOnly, bool setKeys);
    void ApplyAction(uint32_t action, CGx2Vector value, bool preview, bool selectedOnly, bool setKeys);

    /// Into the current OpenGL context, whose coordinates are the screen's pixels.
    void Draw(CGx2Vector pixelScale, CGx2Vector pixelOffset, bool highlight) const;

private:
    struct SEdit {
        bool preview, selectedOnly, setKeys;
    };

    uint32_t nGetHandleAt(CGx2Vector position, CGx2Vector pixelScale) const;
    void SetAngle(double angle);
    void MoveBy(CGx2Vector delta, SEdit edit);
    void ScaleBy(CGx2Vector factors, bool isUniform, SEdit edit);
    void ShiftBy(double amount, bool alongX, SEdit edit);
    void RotateBy(double angle, SEdit edit);
    void AdjustBy(double distance, SEdit edit);
    void ResetAxes(uint32_t action, bool x, bool y, SEdit edit);

    struct {
        bool rotatesInPreview, hasShiftHandles, hasAdjustHandle;
    } mOptions;
    struct {
        CGx2Vector centre;
        double angle = 0, cosine = 1, sine = 0;
        CGx2Vector home;
        CGx2Vector scaleUndo{1, 1};
        CGx2Vector shiftUndo;
        double adjustTotal = 0;
        CGx2Vector lastPosition;
    } mState;
    uint32_t mGrabbedHandle = kNoHandle;
};
