#include "services/GxRect.h"

#include "foundation/GxSaturate.h"
#include "foundation/GxString.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>

namespace {

/// One axis of a rectangle, wide enough for every sum and product of its edges.
struct Span {
    int64_t begin;
    int64_t end;

    int64_t Size() const { return end - begin; }
    Span At(int64_t newBegin) const { return {newBegin, newBegin + Size()}; }
    Span CenteredOn(int64_t point) const { return At(point - Size() / 2); }
};

Span Columns(const CGxRect& rect) { return {rect.left, rect.right}; }
Span Rows(const CGxRect& rect) { return {rect.top, rect.bottom}; }

CGxRect ToRect(Span columns, Span rows) {
    return {nGxSaturateToInt(columns.begin), nGxSaturateToInt(rows.begin), nGxSaturateToInt(columns.end),
            nGxSaturateToInt(rows.end)};
}

/// `atEnd` is the mode that names the second edge of this axis.
Span Aligned(Span span, int32_t point, EGxAlign mode, EGxAlign atEnd) {
    if (mode == EGxAlign::kNone) return span;
    if (mode == EGxAlign::kCenter) return span.CenteredOn(point);
    return span.At(mode == atEnd ? point - span.Size() : point);
}

Span MovedInside(Span span, Span frame) {
    if (span.Size() < frame.Size() && span.end > frame.end) return span.At(frame.end - span.Size());
    return span.At(std::max(span.begin, frame.begin));
}

Span Fitted(Span span, double factor, Span frame) {
    // Far from the origin, the scaled edges leave 32 bits although the centred ones don't.
    const auto scaled = [factor](int64_t edge) {
        return static_cast<int64_t>(std::clamp(edge * factor, -0x1p61, 0x1p61));
    };
    return Span{scaled(span.begin), scaled(span.end)}.CenteredOn((frame.begin + frame.end) / 2);
}

Span ScaledUp(Span span, bool byTwo) {
    return byTwo ? Span{span.begin * 2, span.end * 2} : Span{span.begin * 15 / 10, span.end * 15 / 10};
}

Span ScaledDown(Span span, bool byTwo) {
    return byTwo ? Span{span.begin >> 1, (span.end + 1) >> 1} : Span{span.begin * 10 / 15, (span.end * 10 + 5) / 15};
}

CGxString Quotient(double longer, double shorter) { return CGxString(longer / shorter, 2, false, true); }

} // namespace

int32_t CGxRect::nGetWidth() const { return nGxSaturateToInt(Columns(*this).Size()); }

int32_t CGxRect::nGetHeight() const { return nGxSaturateToInt(Rows(*this).Size()); }

void CGxRect::Unite(const CGxRect& other) {
    *this = bIsEmpty() ? other
                       : CGxRect{std::min(left, other.left), std::min(top, other.top), std::max(right, other.right),
                                 std::max(bottom, other.bottom)};
}

void CGxRect::Include(int32_t x, int32_t y) {
    constexpr Span kPixel{0, 1};
    Unite(ToRect(kPixel.At(x), kPixel.At(y)));
}

bool CGxRect::bIntersect(const CGxRect& other) {
    *this = {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
             std::min(bottom, other.bottom)};
    return !bIsEmpty();
}

void CGxRect::AlignTo(const GxPoint& point, EGxAlign horizontal, EGxAlign vertical) {
    *this = ToRect(Aligned(Columns(*this), point[0], horizontal, EGxAlign::kRight),
                   Aligned(Rows(*this), point[1], vertical, EGxAlign::kBottom));
}

void CGxRect::MoveInside(const CGxRect& other) {
    *this = ToRect(MovedInside(Columns(*this), Columns(other)), MovedInside(Rows(*this), Rows(other)));
}

void CGxRect::FitInto(const CGxRect& other) {
    const auto ratio = [](Span frame, Span span) { return static_cast<double>(frame.Size()) / span.Size(); };
    const double factor =
        bIsEmpty() ? 1 : std::min(ratio(Columns(other), Columns(*this)), ratio(Rows(other), Rows(*this)));
    *this = ToRect(Fitted(Columns(*this), factor, Columns(other)), Fitted(Rows(*this), factor, Rows(other)));
}

void CGxRect::ScaleUp(bool byTwo) { *this = ToRect(ScaledUp(Columns(*this), byTwo), ScaledUp(Rows(*this), byTwo)); }

void CGxRect::ScaleDown(bool byTwo) {
    *this = ToRect(ScaledDown(Columns(*this), byTwo), ScaledDown(Rows(*this), byTwo));
}

CGxString CGxRect::sGetAspectRatio() const {
    constexpr uint32_t kFirstUnusualTerm = 20;
    const auto width = static_cast<uint32_t>(std::abs(Columns(*this).Size()));
    const auto height = static_cast<uint32_t>(std::abs(Rows(*this).Size()));
    if (height == 0) return "1:0";
    const uint32_t divisor = GxGreatestCommonDivisor(width, height);
    if (std::max(width, height) / divisor < kFirstUnusualTerm)
        return CGxString(width / divisor) + ":" + CGxString(height / divisor);
    return width < height ? "1:" + Quotient(height, width) : Quotient(width, height) + ":1";
}

uint32_t GxGreatestCommonDivisor(uint32_t a, uint32_t b) { return std::gcd(a, b); }
