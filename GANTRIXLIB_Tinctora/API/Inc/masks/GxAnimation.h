#pragma once

#include "foundation/GxString.h"

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

class IGxTimeMapping;

/// Times that differ by no more than this are one time; masks and curves compare other numbers with it too.
inline constexpr double kGxKeyTolerance = 1e-9;

/** A number that changes over time: keys in time order, a way to get from one to the next, and one to go on outside.
 *
 *  The unit of time is the caller's. An index must be below the count of keys. One thread at a time: even evaluating
 *  writes, once after each change of a cubic curve. */
class CGxAnimation {
public:
    enum EInterpolation : uint32_t {
        kLinear = 0,
        kStep = 1,
        kCubic = 2,   ///< the natural spline
        kHermite = 3, ///< with the tangents that were set; the kinds below find their own
        kFiniteDiff = 4,
        kNonOvershoot = 5,
        kKeepConst = 6, ///< flat at a key that has the value of a neighbour
        kNonOverConst = 7,
    };
    enum EExtrapolation : uint32_t { kValue = 0, kSlope = 1, kRepeat = 2, kMirror = 3, kOffset = 4 };
    enum EFindMode : int { kAtOrBefore = -1, kNearest = 0, kAtOrAfter = 1 };

    struct SKey {
        double fValue = 0;
        double fTime = 0;
        double fInTangent = 0; ///< in a cubic curve, the second derivative
        double fOutTangent = 0;
        uint8_t nFlag = 1; ///< 0: the value before this key holds up to it
    };

    /// What one key counts for in the estimates of undo sizes.
    static constexpr uint32_t kUndoBytesPerKey = 64;

    explicit CGxAnimation(uint32_t interpolation = kFiniteDiff, uint32_t extrapolation = kValue)
        : mInterpolation(interpolation), mExtrapolation(extrapolation) {}
    CGxAnimation(const CGxAnimation&) = default;
    CGxAnimation(CGxAnimation&&) noexcept = default;
    CGxAnimation& operator=(const CGxAnimation&) = default;
    CGxAnimation& operator=(CGxAnimation&&) noexcept = default;
    virtual ~CGxAnimation() = default;

    /// 0 without keys.
    double fEvaluate(double time) const;

    uint32_t nGetInterpolation() const { return mInterpolation; }
    uint32_t nGetExtrapolation() const { return mExtrapolation; }
    void SetInterpolation(uint32_t interpolation);

    // Finding keys

    uint32_t nGetKeyCount() const { return uint32_t(mKeys.size()); }
    uint32_t nGetKeyCapacity() const { return uint32_t(mKeys.capacity()); }
    /// It holds until the curve changes.
    std::span<const SKey> GetKeys() const { return mKeys; }
    /// Each output may be null.
    void GetKey(uint32_t index, double* value, double* time, double* inTangent, double* outTangent,
                uint8_t* flag) const;
    /// -1 when there is none. Of two keys that are equally near, the earlier counts.
    int nFindKey(double time, int mode) const;
    /// The key within the tolerance of `time`, and the first one behind that; null when there is none.
    const SKey* pGetKeyAt(double time) const;
    const SKey* pGetKeyAfter(double time) const;

    // Changing keys

    /// Changes the key at that time, or adds one. Its index; -1 when memory runs out.
    int nSetKey(double value, double time, uint8_t flag = 1);
    void SetKeyValue(uint32_t index, double value);
    void SetKeyFlag(uint32_t index, uint8_t flag);
    /// A curve that found its own tangents becomes `kHermite`.
    void SetKeyTangents(uint32_t index, double inTangent, double outTangent);
    void DeleteKey(uint32_t index);
    /// Replaces a key that lies at `time`. The new index.
    int nMoveKey(uint32_t index, double time);
    void AddKeys(const CGxAnimation& other);
    void RemoveAllKeys();
    /// These two leave the tangents as they are.
    void RemoveKeysAfter(double time);
    void RemoveKeysBefore(double time);

    /// For curves that are keyed together, but may not have the same keys: without a key at `time` they do nothing.
    void SetKeyFlagAt(double time, uint8_t flag);
    void MoveKeyAt(double time, double to);
    /// The only key of a curve stays.
    void DeleteKeyAt(double time);

    void ShiftTimes(double offset);
    /// By at least 1e-9. Tangents are scaled along; a cubic curve needs a value set afterwards.
    void ScaleTimes(double origin, double factor);
    void RemapTimes(const IGxTimeMapping& mapping, bool forward);
    void ScaleValues(double factor);

    // Text: "linear,value:0@0;1!@10", with "/in|out" behind the values of a Hermite curve. A lone key at time 0 of the
    // default kind is its value alone. Curves that are keyed together share one text, with commas between values.

    /// Replaces `text`.
    void Format(CGxString& text) const;
    static void Format(CGxString& text, std::span<const CGxAnimation> curves);
    /// Replaces the keys by those that parse, and the kinds by those that are named. False only for a second colon.
    bool bParse(std::string_view text);
    static bool bParse(std::string_view text, std::span<CGxAnimation> curves);
    /// All or nothing: false, and no change, when the text would leave one of the curves without keys.
    static bool bParseKeyed(std::string_view text, std::span<CGxAnimation> curves);

    // Reducing keys

    /** Gives each key what it costs to drop it after the cheaper ones, or DBL_MAX when that exceeds `tolerance`. The
     *  first key stays, and with `keepFlagged` every key of flag 0. The keys of several curves correspond by index. */
    void ComputeKeyReductionErrors(std::vector<double>& errors, double tolerance, bool keepFlagged) const;
    static void ComputeKeyReductionErrors(std::span<const CGxAnimation* const> curves, std::vector<double>& errors,
                                          double tolerance, bool keepFlagged);

private:
    bool bHasAutoTangents() const { return mInterpolation >= kFiniteDiff; }
    int nFindKeyAt(double time) const;
    double fGetSlopeBefore(size_t index) const;
    void UpdateAutoTangents(size_t index);
    /// Brings what depends on the keys from `first` up to `end` in line; those that exist.
    void UpdateKeys(int64_t first, int64_t end);
    void PrepareSpline() const;
    double fEvaluateInside(double time) const;
    double fEvaluateOutside(double time) const;
    double fGetKeyRemovalError(uint32_t index);
    static bool bParseText(std::string_view text, std::span<CGxAnimation> curves, bool hasComponents);
    /// Appends to each curve its share of a key.
    static void ReadKey(std::span<CGxAnimation> curves, std::string_view text, bool hasComponents);
    void SortKeys();

    mutable std::vector<SKey> mKeys;
    mutable bool mSplinePrepared = false;
    uint32_t mInterpolation;
    uint32_t mExtrapolation;
};
