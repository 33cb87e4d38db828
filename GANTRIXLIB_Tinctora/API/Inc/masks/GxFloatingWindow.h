#pragma once

#include "foundation/GxUniqueObject.h"
#include "masks/GxAnimation.h"
#include "masks/GxKeyframeEditorInterface.h"

#include <array>

class CGxXMLFile;

/** Blanks the left and right edge of a stereoscopic picture, for each eye along two borders that may lean.
 *
 *  Eight curves say how far the ends of the borders lie from their edge, in percent of the width. The first curve's
 *  keys stand for those of the window. A snapshot is a whole copy. One thread at a time. */
class CGxFloatingWindow : public CGxUniqueObject, public CGxKeyframeEditorInterface, public CGxUndoData {
public:
    enum EEye : uint32_t { kLeftEye = 0, kRightEye = 1 };
    /// A curve's index is `eye * kCurvesPerEye + corner`.
    enum ECorner : uint32_t { kTopLeft, kBottomLeft, kTopRight, kBottomRight, kCurvesPerEye };
    static constexpr uint32_t kCurveCount = 2 * kCurvesPerEye;

    CGxFloatingWindow();
    CGxFloatingWindow(const CGxFloatingWindow& other);
    CGxFloatingWindow& operator=(const CGxFloatingWindow&) = delete;
    /// All but id and name.
    void CopyFrom(const CGxFloatingWindow& other);

    /// "*fwindow" and the object's id.
    const CGxString& sGetName() const { return mName; }
    const CGxAnimation& GetCurve(uint32_t index) const { return mCurves.at(index); }

    /// Whether it may blank anything at some time.
    bool bIsActive() const;
    /** The borders of one eye at the current time, for a frame of `size` (width, height). `edges` gets the x of the
     *  corners in pixels, less a half; `factors` the width of a pixel across the left and the right border. */
    void GetEdges(const int32_t size[2], double edges[4], double factors[2], uint32_t eye) const;

    double fGetTime() const { return mTime; }
    void SetTime(double time);
    bool bHasKeyAtTime() const { return mCurves[0].pGetKeyAt(mTime); }
    /// Keys that one curve at the current time.
    void SetValue(uint32_t index, double value);
    /// The value of the first curve's last key up to the current time; false unless that value is being held.
    bool bGetKeyValue(double& value) const;

    /// These three call the editor. ToggleKey adds a key, or switches the one that is there between held and smooth.
    void ToggleKey();
    void DeleteKeyAtCurrentTime();
    void RemoveAnimation();
    void ShiftKeyTimes(double offset);

    /// Appends the elements "lefteye" and "righteye".
    void WriteXML(CGxString& out, uint32_t indent) const;
    /** Reads up to the end of the open element. Null when a curve does not parse; the reader's faults pass.
     *  With `straightEdges` the lower ends follow the upper ones. */
    static Tinctora::CGxRef<CGxFloatingWindow> bReadXML(CGxXMLFile& reader, bool straightEdges);

    CGxUndoData* poGetUndoData() override;
    void poSetUndoData(CGxUndoData* data) override;
    uint32_t nGetUndoSize() const override;
    bool bIsAnimated() const override { return mCurves[0].nGetKeyCount() > 1; }
    double fGetFirstKeyTime(uint32_t& kind) const override;
    double fGetNextKeyTime(double time, uint32_t& kind) const override;
    void DeleteKey(double time) override;
    void MoveKey(double from, double to) override;

private:
    bool bReadEye(CGxXMLFile& reader, uint32_t eye);

    CGxString mName;
    double mTime = 0;
    std::array<CGxAnimation, kCurveCount> mCurves;
};
