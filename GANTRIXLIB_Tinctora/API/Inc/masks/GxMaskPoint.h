#pragma once

#include "masks/GxAnimation.h"
#include "masks/GxShadingMask.h"

namespace Tinctora {

/// A control point of a contour at one time.
struct SGxMaskPointValues {
    /// Tangents are offsets from the position. Their handles are drawn there; the Bézier controls lie twice as far.
    struct SSide {
        CGx2Vector position;
        CGx2Vector previous;
        CGx2Vector next;

        CGx2Vector GetPreviousControl() const { return position + previous * 2; }
        CGx2Vector GetNextControl() const { return position + next * 2; }
    };

    SSide inner;
    SSide outer; ///< equal to `inner` unless the point is detached
    double fFalloffWeight = 0.5;
    double fFalloffExponent = 1;
    bool bDetached = false;
    bool bSpline = false; ///< the segments at the point follow its tangents
    bool bSmooth = false; ///< its two tangents stay on one line

    SSide& GetSide(bool isInner) { return isInner ? inner : outer; }
};

/** A control point over time: its present values, and a curve for each number among them.
 *
 *  The curves are keyed together, and the keys of the inner x stand for those of the point. Files and key reduction may
 *  give the others different keys, so each is searched by time. */
class CGxShadingMask::CPointPair : public SGxMaskPointValues {
public:
    /// Of a vector's two curves, the x.
    enum ECurve : uint32_t {
        kInnerPosition = 0,
        kInnerPrevious = 2,
        kInnerNext = 4,
        kOuterPosition = 6,
        kOuterPrevious = 8,
        kOuterNext = 10,
        kFalloffWeight = 12,
        kFalloffExponent,
        kDetached,
        kSpline,
        kSmooth,
        kCurveCount,
        kInnerCurveCount = kOuterPosition,
        kValueCurveCount = kDetached, ///< all but those of the three flags
    };

    /// A corner, with a held key at `time`.
    CPointPair(CGx2Vector position, double time);

    bool bIsAnySelected() const { return bSelected || bOuterSelected; }
    bool bTakesPart(bool selectedOnly) const { return !selectedOnly || bIsAnySelected(); }

    /// The values from the curves, and the curves from the values. A new key is interpolated, an old one keeps its
    /// flag.
    void Evaluate(double time);
    void SetKeysAtTime(double time);
    void SetKeyFlagsAtTime(double time, uint8_t flag);
    bool bGetKeyFlagAtTime(double time, uint8_t& flag) const;

    /// Whether any of its curves has several keys.
    bool bIsAnimated() const;
    /// Whether it has no key but one at 0.
    bool bIsStatic() const;
    std::span<const CGxAnimation::SKey> GetKeys() const { return curves[kInnerPosition].GetKeys(); }
    /// Without such a key: DBL_MAX and `time - 1`.
    double fGetFirstKeyTime(uint32_t& kind) const;
    double fGetNextKeyTime(double time, uint32_t& kind) const;
    /// These two ask every curve. Without such a key: DBL_MAX and -DBL_MAX.
    double fGetNextTimeOfAnyCurve(double time) const;
    double fGetLastTimeOfAnyCurve() const;

    /// The only key stays.
    void DeleteKeyAt(double time);
    void MoveKey(double from, double to);
    /// Gives this point, at `to`, the key that `source` has at `from`. `flag` is or-ed into it.
    void CopyKey(const CPointPair& source, double from, double to, uint8_t flag);
    void MergeKeys(const CPointPair& other);
    void ClearKeys();
    /// A curve that would lose all its keys keeps its value, in a key at `time`.
    void TruncateAfter(double time);
    void TruncateBefore(double time);
    void ShiftKeyTimes(double offset);
    void RemapKeyTimes(const IGxTimeMapping& mapping, bool forward);

    uint32_t nGetMemoryUsage() const;
    void WriteXML(CGxString& out, uint32_t indent, bool animated) const;
    /// Null for an empty element, and with an error for one without a usable "inner".
    static std::unique_ptr<CPointPair> poReadXML(CGxXMLFile& reader, std::unique_ptr<CGxError>& error);

    std::array<CGxAnimation, kCurveCount> curves;
    bool bSelected = false;
    bool bOuterSelected = false;
    bool bGrabbed = false;     ///< one of its tangents is being dragged
    bool bKeyAtTime = true;    ///< it has a key at the time of its values
    uint32_t nOutlineLink = 0; ///< the first sample of the outline behind its own

private:
    /// In the order of the curves; flags as 0 or 1.
    std::array<double, kCurveCount> GetNumbers() const;
    void Truncate(double time, void (CGxAnimation::*removeKeys)(double));
};

} // namespace Tinctora
