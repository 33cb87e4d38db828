/*
 * Turns a crop, given as distances, sizes or an aspect ratio, into a pixel rectangle within a
 * frame. Each axis is resolved separately from at most two of its three terms, then clipped, and
 * narrowed if an aspect ratio is wanted. A crop may own a next one, which is applied to the result
 * of the first. The queries tell whether a crop has an effect and which of its terms contradict
 * each other.
 */
#include "services/GxCropSpecification.h"

#include "GxLengthText.h"
#include "foundation/GxSaturate.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double kLeastAspectTerm = 0.00001;

/// The terms of one axis.
struct Axis {
    SGxLength before;
    SGxLength behind;
    SGxLength size;

    bool HasAny() const { return before.bIsSet() || behind.bIsSet() || size.bIsSet(); }
    bool HasAll() const { return before.bIsSet() && behind.bIsSet() && size.bIsSet(); }
};

Axis Horizontal(const CGxCropSpecification& crop) {
    // For an aspect crop, width and height are the terms of a ratio, not lengths, and must not
    // enter the axis.
    return {crop.left, crop.right, crop.isAspect ? SGxLength() : crop.width};
}

Axis Vertical(const CGxCropSpecification& crop) {
    return {crop.top, crop.bottom, crop.isAspect ? SGxLength() : crop.height};
}

bool IsAspectTerm(const SGxLength& term) { return term.bIsSet() && term.value >= kLeastAspectTerm; }

bool CutsNothing(const SGxLength& distance) {
    return !distance.bIsSet() || std::abs(distance.value) < SGxLength::kTolerance;
}

// An aspect crop needs both terms of its ratio. Otherwise at least one term must be set, and no
// axis may have all three, since two already determine it.
bool Counts(const CGxCropSpecification& crop) {
    if (crop.isAspect) return IsAspectTerm(crop.width) && IsAspectTerm(crop.height);
    const Axis x = Horizontal(crop), y = Vertical(crop);
    return (x.HasAny() || y.HasAny()) && !x.HasAll() && !y.HasAll();
}

/// 0 for a length that is not set.
int64_t Pixels(const SGxLength& length, int64_t full) {
    return length.bIsSet() ? nGxRoundToPixels(length.isPercent ? length.value / 100 * full : length.value) : 0;
}

void ResolveAxis(const Axis& axis, int64_t full, int32_t& begin, int32_t& end) {
    const int64_t before = Pixels(axis.before, full), behind = Pixels(axis.behind, full);
    const int64_t size = axis.size.bIsSet() ? Pixels(axis.size, full) : full - before - behind;
    // The start comes from the near edge if that is given, else from the far one, else the size is
    // centered. On an axis of 100, a size of 30 with 10 behind gives 60 to 90, and the size alone
    // gives 35 to 65.
    const int64_t start = axis.before.bIsSet()   ? before
                          : axis.behind.bIsSet() ? full - behind - size
                                                 : (full - size) / 2;
    begin = nGxSaturateToInt(start);
    end = nGxSaturateToInt(start + size);
}

/// Keeps the share `part / whole` of an axis, in its middle.
void Narrow(int32_t& begin, int32_t& end, double part, double whole) {
    const int64_t size = int64_t{end} - begin;
    // The product is infinite for terms near the largest double, as those are that are not set.
    const int64_t kept = std::min<int64_t>(size, nGxRoundToPixels(size * part / whole));
    // begin must move first, since end is counted from it. An odd remainder leaves the extra pixel
    // at the end.
    begin += (size - kept) / 2;
    end = begin + kept;
}

void NarrowToAspect(CGxRect& area, double width, double height) {
    // The axis with the smaller quotient is too long for the ratio. For 4:3 in 1920 x 1080 these
    // are 4 / 1920 and 3 / 1080, so the width shrinks to 1440 and runs from 240 to 1680.
    const double horizontal = width / area.nGetWidth(), vertical = height / area.nGetHeight();
    if (vertical > horizontal)
        Narrow(area.left, area.right, horizontal, vertical);
    else
        Narrow(area.top, area.bottom, vertical, horizontal);
}

} // namespace

bool CGxCropSpecification::operator==(const CGxCropSpecification& other) const {
    return left == other.left && top == other.top && right == other.right && bottom == other.bottom &&
           width == other.width && height == other.height && isAspect == other.isAspect;
}

bool CGxCropSpecification::bIsIdentity() const {
    // An aspect crop never counts as identity, because its effect depends on the frame.
    return !isAspect && CutsNothing(left) && CutsNothing(top) && CutsNothing(right) && CutsNothing(bottom) &&
           width.bIsWhole() && height.bIsWhole() && (!next || next->bIsIdentity());
}

bool CGxCropSpecification::bIsSet() const { return Counts(*this) || (next && next->bIsSet()); }

// Returns true if there is no conflict. The flags for edges and sizes are only ever set to true
// here, so the caller has to clear them beforehand; those for the aspect terms are overwritten
// when an aspect crop fails.
bool CGxCropSpecification::GetConflicts(bool& inLeft, bool& inTop, bool& inRight, bool& inBottom, bool& inWidth,
                                        bool& inHeight, bool& inAspectWidth, bool& inAspectHeight) const {
    if (isAspect) {
        if (Counts(*this)) return true;
        inAspectWidth = !width.bIsSet();
        inAspectHeight = !height.bIsSet();
        return false;
    }
    const bool horizontal = Horizontal(*this).HasAll(), vertical = Vertical(*this).HasAll();
    if (horizontal) inLeft = inRight = inWidth = true;
    if (vertical) inTop = inBottom = inHeight = true;
    return !horizontal && !vertical;
}

void CGxCropSpecification::Resolve(uint32_t frameWidth, uint32_t frameHeight, CGxRect& kept, bool noClip) const {
    const CGxRect frame{0, 0, nGxSaturateToInt(frameWidth), nGxSaturateToInt(frameHeight)};
    ResolveAxis(Horizontal(*this), frame.right, kept.left, kept.right);
    ResolveAxis(Vertical(*this), frame.bottom, kept.top, kept.bottom);
    // Without clipping, the area may reach beyond the frame and start at negative positions.
    if (!noClip) kept.bIntersect(frame);
    // An area without pixels or an unusable ratio yields the whole frame, and the next crop is
    // then skipped too.
    if (kept.bIsEmpty() || (isAspect && std::min(width.value, height.value) < kLeastAspectTerm)) {
        kept = frame;
        return;
    }
    if (isAspect) NarrowToAspect(kept, width.value, height.value);
    // Narrowing can round a side down to 0 pixels.
    if (kept.bIsEmpty()) kept = frame;
    if (!next) return;

    CGxRect inner;
    // The next crop sees the kept area as its frame, so its result counts from that area's corner:
    // an inner left of 20 in an area starting at 100 becomes 120. The sums are made in double, so
    // they cannot overflow before they are saturated.
    next->Resolve(kept.nGetWidth(), kept.nGetHeight(), inner, noClip);
    const double x = kept.left, y = kept.top;
    kept = {nGxSaturateToInt(x + inner.left), nGxSaturateToInt(y + inner.top), nGxSaturateToInt(x + inner.right),
            nGxSaturateToInt(y + inner.bottom)};
}
