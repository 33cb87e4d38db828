/*
 * Draws rectangles, lines, outlines and other frame buffers onto a simple frame buffer. The shape
 * methods each build a short-lived Painter, which brings the colour into the form the pixels have
 * and cuts the clip to the canvas; its shapes are then cut to that clip and end in horizontal or
 * vertical runs. DrawFrameBuffer does its own clipping and passes whole rows to BlitRow or
 * BlitRowDoubled. Blending works on colours already multiplied by their alpha, and rows are
 * addressed through the canvas's row table.
 */
#include "frame_buffers/GxSimpleFrameBuffer.h"

#include "frame_buffers/PixelRuns.h"
#include "pixel_kernels/CompositingKernels.h"
#include "pixel_kernels/MemoryKernels.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

namespace {

constexpr uint32_t kOpaque = 255;
constexpr uint32_t kAlphaBits = 0xFF000000;
constexpr int kX = 0, kY = 1;

uint32_t AlphaOf(uint32_t color) { return color >> 24; }

/// All four bytes times `weight` / 256.
uint32_t Scaled(uint32_t color, uint32_t weight) {
    constexpr uint32_t kEvenBytes = 0x00FF00FF;
    // Handles two bytes at a time, each with eight free bits above it for its product, so `weight`
    // may be at most 256. With 128, 0x80FF4020 becomes 0x407F2010.
    return ((color & kEvenBytes) * weight >> 8 & kEvenBytes) | ((color >> 8 & kEvenBytes) * weight & ~kEvenBytes);
}

uint32_t Premultiplied(uint32_t color) {
    // The weight is alpha + 1, so that alpha 255 gives 256 and changes nothing. With alpha 128 a
    // channel of 200 becomes 200 * 129 >> 8 = 100. The alpha itself is put back unscaled.
    return (Scaled(color, AlphaOf(color) + 1) & ~kAlphaBits) | (color & kAlphaBits);
}

void BlendThreeBytes(uint8_t* pixel, uint32_t color) {
    const uint32_t weight = 256 - AlphaOf(color);
    // `color` must be multiplied by its alpha already. With alpha 128, a pixel byte of 200 and a
    // colour byte of 100 give 100 + 100 = 200. The limit matters for pixels of a source picture,
    // whose channels may exceed their alpha and would wrap around.
    for (int i = 0; i < 3; ++i) pixel[i] = uint8_t(std::min((pixel[i] * weight >> 8) + (color >> 8 * i & 0xFF), 255u));
}

CGxRect Bounds(const CGxFrameBuffer& canvas) {
    return {0, 0, int32_t(canvas.nGetWidth()), int32_t(canvas.nGetHeight())};
}

/// Where a drawing may go. It can be empty.
CGxRect DrawableArea(const CGxFrameBuffer& canvas, const CGxRect* clip) {
    CGxRect area = Bounds(canvas);
    return !clip || area.bIntersect(*clip) ? area : CGxRect();
}

// Opaque stores the colour whatever its alpha; Blend lays it over the pixels and stores it
// directly only at alpha 255.
enum class Mode { Opaque, Blend };

/** Puts one colour on a canvas. Shapes are cut to the clip; runs must lie inside it. */
class Painter {
public:
    Painter(CGxSimpleFrameBuffer& canvas, uint32_t color, Mode mode, const CGxRect* clip)
        : mRows(canvas.ppGetWritableRows()),
          mPixelBytes(canvas.nGetBytesPerPixel()),
          mRowStep(canvas.bIsBottomUp() ? ptrdiff_t{canvas.nGetLineStride()} : -ptrdiff_t{canvas.nGetLineStride()}),
          mClip(DrawableArea(canvas, clip)),
          mMode(mode) {
        canvas.ConvertColorToChannelOrder(color);
        // Pixels with alpha hold multiplied colours, and blending expects them. An opaque drawing
        // on three bytes has no place for the alpha, so there the colour goes in at full strength:
        // 200 stays 200 even with alpha 128.
        mColor = mode == Mode::Blend || canvas.bHasAlpha() ? Premultiplied(color) : color;
    }

    void Rectangle(const CGxRect& corners) const;
    void Outline(const CGxRect& rect) const;
    void Line(GxPoint from, GxPoint to) const;
    void SmoothLine(const GxRealPoint& from, const GxRealPoint& to, double width) const;

private:
    uint8_t* At(int32_t x, int32_t y) const { return mRows[y] + size_t(x) * mPixelBytes; }
    bool Replaces(uint32_t color) const { return mMode == Mode::Opaque || AlphaOf(color) == kOpaque; }

    void HorizontalRun(int32_t x, int32_t y, size_t count, uint32_t color) const;
    void VerticalRun(int32_t x, int32_t y, size_t count) const;
    void SlantedLine(GxPoint from, const GxPoint& to) const;

    // Borrowed from the canvas, whose row table must not change while the Painter lives.
    uint8_t* const* const mRows;
    const uint32_t mPixelBytes;
    const ptrdiff_t mRowStep;
    const CGxRect mClip;
    const Mode mMode;
    uint32_t mColor; ///< as pixels store it
};

// Takes the colour as an argument, since SmoothLine passes weakened ones instead of mColor.
void Painter::HorizontalRun(int32_t x, int32_t y, size_t count, uint32_t color) const {
    uint8_t* const first = At(x, y);
    if (mPixelBytes == 4) {
        if (Replaces(color))
            GxFillWords(first, color, count);
        else
            GxOverColor(first, color, count);
    } else if (Replaces(color)) {
        GxFillPixels24(first, color, count);
    } else {
        for (size_t i = 0; i < count; ++i) BlendThreeBytes(first + 3 * i, color);
    }
}

void Painter::VerticalRun(int32_t x, int32_t y, size_t count) const {
    // At alpha 1 a byte would change by one step at most: 200 becomes 199, plus 0 or 1 from the
    // colour.
    constexpr uint32_t kFaintestInThreeBytes = 2;
    if (Replaces(mColor)) {
        for (size_t i = 0; i < count; ++i) std::memcpy(At(x, y + i), &mColor, mPixelBytes);
    } else if (mPixelBytes == 4) {
        GxOverColorStrided(At(x, y), mColor, count, mRowStep);
    } else if (AlphaOf(mColor) >= kFaintestInThreeBytes) {
        for (size_t i = 0; i < count; ++i) BlendThreeBytes(At(x, y + i), mColor);
    }
}

void Painter::Rectangle(const CGxRect& corners) const {
    // The corners may come in any order: {10, 10, 4, 2} becomes {4, 2, 10, 10}. Right and bottom
    // lie just outside, so this fills the columns 4 to 9.
    CGxRect rect{std::min(corners.left, corners.right), std::min(corners.top, corners.bottom),
                 std::max(corners.left, corners.right), std::max(corners.top, corners.bottom)};
    if (!rect.bIntersect(mClip)) return;
    for (int32_t y = rect.top; y < rect.bottom; ++y) HorizontalRun(rect.left, y, rect.nGetWidth(), mColor);
}

void Painter::Outline(const CGxRect& rect) const {
    CGxRect seen = rect;
    if (!seen.bIntersect(mClip)) return;
    // An edge that the clip has cut off must not appear along the clip's border, so an edge is
    // drawn only where the cut rectangle still ends at the original place.
    if (seen.top == rect.top) HorizontalRun(seen.left, seen.top, seen.nGetWidth(), mColor);
    if (seen.bottom == rect.bottom) HorizontalRun(seen.left, seen.bottom - 1, seen.nGetWidth(), mColor);

    const int32_t sideLength = seen.nGetHeight() - 2;
    if (sideLength <= 0) return;
    if (seen.left == rect.left) VerticalRun(seen.left, seen.top + 1, sideLength);
    if (seen.right == rect.right) VerticalRun(seen.right - 1, seen.top + 1, sideLength);
}

void Painter::Line(GxPoint from, GxPoint to) const {
    // bGxClipLine counts its right and bottom edges as inside, hence the - 1. An empty clip has to
    // be turned away first, as its right edge would then lie left of its left one.
    if (mClip.bIsEmpty() || !bGxClipLine(from, to, mClip.left, mClip.top, mClip.right - 1, mClip.bottom - 1)) return;
    // Both ends belong to a straight line, so from 3 to 7 makes 5 pixels. Two equal points come
    // here too and make a run of one pixel.
    if (from[kX] == to[kX])
        VerticalRun(from[kX], std::min(from[kY], to[kY]), std::abs(to[kY] - from[kY]) + 1);
    else if (from[kY] == to[kY])
        HorizontalRun(std::min(from[kX], to[kX]), from[kY], std::abs(to[kX] - from[kX]) + 1, mColor);
    else
        SlantedLine(from, to);
}

// Bresenham's method.
void Painter::SlantedLine(GxPoint from, const GxPoint& to) const {
    const int64_t length[] = {std::abs(to[kX] - from[kX]), std::abs(to[kY] - from[kY])};
    const int32_t step[] = {to[kX] > from[kX] ? 1 : -1, to[kY] > from[kY] ? 1 : -1};
    const int major = length[kX] > length[kY] ? kX : kY, minor = 1 - major;
    // The error starts at half the longer length, which centres the steps. From (0, 0) to (4, 2)
    // it starts at 2, grows by 2 per column and passes 4 after the columns 1 and 3, where the row
    // moves on.
    for (int64_t error = length[major] / 2; from[major] != to[major]; from[major] += step[major]) {
        HorizontalRun(from[kX], from[kY], 1, mColor);
        error += length[minor];
        if (error > length[major]) {
            from[minor] += step[minor];
            error -= length[major];
        }
    }
}

// Lengths and squares up to this count as zero, which keeps them out of the divisions.
constexpr double kNegligible = 1e-9;

double SquaredDistanceToSegment(const GxPoint& point, const GxRealPoint& from, const GxRealPoint& delta) {
    const double squaredLength = delta[kX] * delta[kX] + delta[kY] * delta[kY];
    const double along = (point[kY] - from[kY]) * delta[kY] + (point[kX] - from[kX]) * delta[kX];
    // `t` is the nearest place on the segment, from 0 to 1. Holding it there makes the ends round:
    // for a segment from (0, 0) to (10, 0), the point (13, 4) is measured from the end and gives 9
    // + 16 = 25. A segment without length counts as its first point.
    const double t = squaredLength > kNegligible ? std::clamp(along / squaredLength, 0.0, 1.0) : 0;
    const double x = point[kX] - (from[kX] + t * delta[kX]), y = point[kY] - (from[kY] + t * delta[kY]);
    return x * x + y * y;
}

struct Range {
    int32_t first, end;

    /// The part of it from `low` to `high`, rounded outward. Not-a-number leaves nothing.
    Range Within(double low, double high) const {
        // fmax passes over a not-a-number and yields `first`, so both limits become equal.
        // Limiting before the cast also keeps huge values within int32_t. In a range from 0 to
        // 100, 2.3 to 5.1 gives the pixels 2 to 6.
        const auto limit = [this](double value) { return int32_t(std::fmin(std::fmax(value, first), end)); };
        return {limit(std::floor(low)), limit(std::ceil(high) + 1)};
    }
};

void Painter::SmoothLine(const GxRealPoint& from, const GxRealPoint& to, double width) const {
    // Full colour reaches up to `inner`, and from there it fades out until `outer`. A width of 3
    // gives 1 and 2.
    const double outer = std::max(0.5 * width + 0.5, 0.0), inner = std::max(0.5 * width - 0.5, 0.0);
    // Written as a negation so that a width that is not a number leaves here as well.
    if (!(outer * outer > kNegligible)) return;
    // The line is followed along its longer axis and so slants by 45 degrees at most. Measured
    // along the other axis, its half width then grows by no more than the square root of 2.
    const double reach = outer * std::numbers::sqrt2;
    const GxRealPoint delta{to[kX] - from[kX], to[kY] - from[kY]};
    const int major = std::abs(delta[kY]) > std::abs(delta[kX]) ? kY : kX, minor = 1 - major;
    const Range clip[] = {{mClip.left, mClip.right}, {mClip.top, mClip.bottom}};

    const Range along =
        clip[major].Within(std::min(from[major], to[major]) - reach, std::max(from[major], to[major]) + reach);
    GxPoint point;
    for (point[major] = along.first; point[major] < along.end; ++point[major]) {
        const double part = std::abs(delta[major]) > kNegligible ? (point[major] - from[major]) / delta[major] : 0;
        // The middle is also carried on beyond both ends, where the round caps lie; the distance
        // test decides which of those pixels belong to the line.
        const double middle = from[minor] + part * delta[minor];
        const Range across = clip[minor].Within(middle - reach, middle + reach);
        for (point[minor] = across.first; point[minor] < across.end; ++point[minor]) {
            const double squared = SquaredDistanceToSegment(point, from, delta);
            if (squared <= inner * inner) {
                HorizontalRun(point[kX], point[kY], 1, mColor);
            } else if (squared < outer * outer) {
                // With an outer radius of 2, a distance of 1.5 gives 128, half the colour. Scaling
                // all four bytes keeps the colour multiplied by its alpha.
                const auto coverage = uint32_t(std::clamp((outer - std::sqrt(squared)) * 256, 0.0, 256.0));
                HorizontalRun(point[kX], point[kY], 1, Scaled(mColor, coverage));
            }
        }
    }
}

/// a x b / c, rounded to the nearest, halves away from zero. The product of two distances can pass 64 bits.
int64_t MulDiv(int64_t a, int64_t b, int64_t c) {
    // Doubling first keeps the half that the division would drop: 7 * 1 / 2 gives 7, then 8 / 2 =
    // 4, and -7 gives -4. `c` must not be 0.
    const auto twice = int64_t(2 * __int128_t{a} * b / c);
    return (twice + (twice < 0 ? -1 : 1)) / 2;
}

void BlitRow(uint8_t* to, uint32_t toBytes, const uint8_t* from, uint32_t fromBytes, size_t count, bool blend) {
    // A source without alpha covers everything, so it is copied even when blending is asked for,
    // and gets full alpha where the target has room for it.
    if (!blend || fromBytes == 3) return GxCopyPixelRun(to, toBytes, from, fromBytes, count, kOpaque);
    if (toBytes == 4) return GxOver(to, from, count);
    for (size_t i = 0; i < count; ++i) {
        uint32_t color;
        std::memcpy(&color, from + 4 * i, sizeof color);
        BlendThreeBytes(to + 3 * i, color);
    }
}

/// `count` pixels of the target, of which the first, with `isSecondCopy`, and the last may be half a pair.
void BlitRowDoubled(uint8_t* to, const uint8_t* from, size_t count, bool isSecondCopy, bool blend) {
    // The first target pixel is the second half of a pair whose first half was cut off. With 4
    // pixels to write, this takes one, then follow one whole pair and the first half of the next.
    if (isSecondCopy) {
        BlitRow(to, 4, from, 4, 1, blend);
        to += 4, from += 4, --count;
    }
    const size_t pairs = count / 2;
    if (blend)
        GxOverDoubled(to, from, pairs);
    else
        GxDuplicateWords(to, from, 4 * pairs);
    BlitRow(to + 8 * pairs, 4, from + 4 * pairs, 4, count % 2, blend);
}

} // namespace

// The method of Cohen and Sutherland.
bool bGxClipLine(GxPoint& p0, GxPoint& p1, int32_t left, int32_t top, int32_t right, int32_t bottom) {
    // The order matches the bits below, so a bit's number finds its edge, and half of it the axis.
    // All four edges count as inside.
    const int32_t edges[] = {left, right, top, bottom};
    const auto edgesPassed = [&](const GxPoint& p) {
        return unsigned((p[kX] < left) | (p[kX] > right) << 1 | (p[kY] < top) << 2 | (p[kY] > bottom) << 3);
    };
    for (;;) {
        const unsigned passed0 = edgesPassed(p0), passed1 = edgesPassed(p1);
        // Both ends lie beyond the same edge, so no part of the line can be seen. The points may
        // have been moved by then.
        if (passed0 & passed1) return false;
        if (!passed0 && !passed1) return true;

        const int edge = __builtin_ctz(passed0 ? passed0 : passed1), axis = edge / 2, other = 1 - axis;
        GxPoint crossing;
        crossing[axis] = edges[edge];
        // The other end is not beyond this edge, so the two differ along `axis` and the divisor is
        // not 0. From (-10, 0) to (10, 10) with the left edge at 0, the first end moves to (0, 5).
        crossing[other] = int32_t(p0[other] + MulDiv(int64_t{p1[other]} - p0[other], int64_t{edges[edge]} - p0[axis],
                                                     int64_t{p1[axis]} - p0[axis]));
        (passed0 ? p0 : p1) = crossing;
    }
}

void CGxSimpleFrameBuffer::Fill(uint32_t color) { FillRect(Bounds(*this), color); }

void CGxSimpleFrameBuffer::FillRect(const CGxRect& rect, uint32_t color, const CGxRect* clip) {
    Painter(*this, color, Mode::Opaque, clip).Rectangle(rect);
}

void CGxSimpleFrameBuffer::BlendRect(const CGxRect& rect, uint32_t color, const CGxRect* clip) {
    // A colour with alpha 0 is multiplied down to nothing, so the work can be spared.
    if (AlphaOf(color) != 0) Painter(*this, color, Mode::Blend, clip).Rectangle(rect);
}

void CGxSimpleFrameBuffer::DrawLine(const GxPoint& from, const GxPoint& to, uint32_t color, const CGxRect* clip) {
    Painter(*this, color, Mode::Opaque, clip).Line(from, to);
}

void CGxSimpleFrameBuffer::BlendLine(const GxPoint& from, const GxPoint& to, uint32_t color, const CGxRect* clip) {
    Painter(*this, color, Mode::Blend, clip).Line(from, to);
}

void CGxSimpleFrameBuffer::DrawLineAntialiased(const GxRealPoint& from, const GxRealPoint& to, uint32_t color,
                                               double width, const CGxRect* clip) {
    Painter(*this, color, Mode::Blend, clip).SmoothLine(from, to, width);
}

void CGxSimpleFrameBuffer::DrawRectOutline(const CGxRect& rect, uint32_t color, const CGxRect* clip) {
    Painter(*this, color, Mode::Opaque, clip).Outline(rect);
}

void CGxSimpleFrameBuffer::BlendRectOutline(const CGxRect& rect, uint32_t color, const CGxRect* clip) {
    Painter(*this, color, Mode::Blend, clip).Outline(rect);
}

// Going through a line of one pixel brings the clipping along, so a point outside the canvas is
// ignored.
void CGxSimpleFrameBuffer::SetPixel(const GxPoint& point, uint32_t color) { DrawLine(point, point, color); }

void CGxSimpleFrameBuffer::ScaleByColor(uint32_t color) {
    ConvertColorToChannelOrder(color);
    const size_t pixelBytes = mPixels.bytesPerPixel, rowBytes = mPixels.width * pixelBytes;
    for (uint8_t* row : mPixels.rows)
        for (size_t at = 0; at < rowBytes; at += pixelBytes)
            for (int i = 0; i < 3; ++i) row[at + i] = uint8_t(row[at + i] * ((color >> 8 * i & 0xFF) + 1) >> 8);
}

void CGxSimpleFrameBuffer::FillTestPattern() {
    constexpr uint32_t kTile = 32;
    // Spreads the 256 values over the whole tiles: 256 pixels make 8 tiles and steps of 32. Sizes
    // below one tile count as one, which avoids a division by zero. A cut tile at the end can
    // reach 256 and starts again at 0.
    const auto stepFor = [](uint32_t size) { return 256 / std::max(size / kTile, 1u); };
    const uint32_t width = mPixels.width, height = mPixels.height;
    for (uint32_t y = 0; y < height; y += kTile) {
        for (uint32_t x = 0; x < width; x += kTile) {
            const uint32_t green = x / kTile * stepFor(width) % 256, blue = y / kTile * stepFor(height) % 256;
            FillRect(
                {int32_t(x), int32_t(y), int32_t(std::min(x + kTile, width)), int32_t(std::min(y + kTile, height))},
                kAlphaBits | blue << 16 | green << 8 | (255 - green));
        }
    }
}

void CGxSimpleFrameBuffer::DrawFrameBuffer(const CGxSimpleFrameBuffer* source, const CGxRect& sourceRect,
                                           const GxPoint& position, const CGxRect* clip, bool blend) {
    CGxRect taken = sourceRect;
    if (!source || !taken.bIntersect(Bounds(*source))) return;
    // A source of single resolution is drawn twice as large on a canvas of double resolution. Only
    // four-byte pixels can be doubled; other pairs draw nothing.
    const int64_t scale = bDoubleResolution && !source->bDoubleResolution ? 2 : 1;
    if (scale == 2 && !(bHasAlpha() && source->bHasAlpha())) return;

    const auto farEdge = [&](int axis, int32_t size) {
        // Counted in 64 bits and held at the greatest int32_t, so that a position far out can't
        // wrap to the other side.
        return int32_t(std::min<int64_t>(position[axis] + scale * size, INT32_MAX));
    };
    CGxRect drawn{position[kX], position[kY], farEdge(kX, taken.nGetWidth()), farEdge(kY, taken.nGetHeight())};
    if (!drawn.bIntersect(DrawableArea(*this, clip))) return;

    const uint32_t toBytes = mPixels.bytesPerPixel, fromBytes = source->mPixels.bytesPerPixel;
    // Target pixels cut off at the left. Doubled, with the position at 10 and the clip starting at
    // 13, this is 3: the row starts at source pixel 1, with its second copy.
    const int64_t skipped = int64_t{drawn.left} - position[kX];
    // Forward through memory is fastest. Within one picture the last row goes first, so that a part can move down.
    const bool topRowFirst = mBottomUp && source->mPixels.memory != mPixels.memory;
    for (int64_t i = 0, rows = drawn.nGetHeight(); i < rows; ++i) {
        const int64_t y = topRowFirst ? drawn.top + i : drawn.bottom - 1 - i;
        uint8_t* to = mPixels.rows[y] + size_t(drawn.left) * toBytes;
        const uint8_t* from =
            source->mPixels.rows[taken.top + (y - position[kY]) / scale] + (taken.left + skipped / scale) * fromBytes;
        if (scale == 2)
            BlitRowDoubled(to, from, drawn.nGetWidth(), skipped % 2 != 0, blend);
        else
            BlitRow(to, toBytes, from, fromBytes, drawn.nGetWidth(), blend);
    }
}
