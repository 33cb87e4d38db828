/*
 * Checks the drawing, copying and conversion methods of CGxSimpleFrameBuffer against a plain
 * per-pixel model. A Canvas holds both sides: a buffer cropped out of a larger one, and a second
 * copy of its bytes, border included. In the randomised drawing tests a lambda given to
 * OnManyCanvases draws with the buffer, then applies the same rule pixel by pixel to the copy, and
 * the two are compared byte for byte. A stray write outside the crop or clip therefore fails just
 * as a wrong colour does. Allocation, sharing and line clipping are checked with fixed cases
 * instead.
 */
#include "frame_buffers/GxSimpleFrameBuffer.h"

#include "frame_buffers/GxComplexFrameBuffer.h"
#include "services/GxValue.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>

namespace GxSimpleFrameBufferTest {
using namespace GxFormat;

namespace {

using Bytes = std::vector<uint8_t>;
using Pixel = std::array<int, 4>;

/// The pixels without padding, from the top.
Bytes PixelBytes(const CGxFrameBuffer& picture) {
    Bytes bytes;
    // Going through the row pointers gives the top row first, whichever way the rows lie in
    // memory.
    for (uint32_t y = 0; y < picture.nGetHeight(); ++y)
        bytes.insert(bytes.end(), picture.ppGetRows()[y],
                     picture.ppGetRows()[y] + picture.nGetWidth() * picture.nGetBytesPerPixel());
    return bytes;
}

/** A canvas of random bytes, cropped out of a larger one, and what all of that memory should hold. */
struct Canvas {
    // Three pixels on each side: a canvas of 1 by 1 lies in an allocation of 7 by 7, so a write
    // just beside the crop lands in memory that is compared.
    static constexpr int kBorder = 3;

    // The order of steps matters. The memory pointer and the expected bytes are taken before
    // bCrop, so they span the whole allocation with its border and row padding, while ppGetRows()
    // afterwards leads to the inner pixels only.
    Canvas(int width, int height, int pixelBytes, bool bottomUp, uint32_t order, std::mt19937& random)
        : width(width), height(height), pixelBytes(pixelBytes) {
        buffer.bAllocate(width + 2 * kBorder, height + 2 * kBorder, pixelBytes, bottomUp);
        memory = static_cast<uint8_t*>(buffer.pvGetWritableData());
        expected.resize(buffer.nGetBufferSize());
        for (size_t i = 0; i < expected.size(); ++i) memory[i] = expected[i] = random();
        buffer.bCrop({kBorder, kBorder, kBorder + width, kBorder + height});
        buffer.SetChannelOrder(order);
    }

    // Compares the border and padding as well as the picture. The memory has to be alive still,
    // even if the buffer has moved on to another allocation.
    bool IsAsExpected() const { return std::equal(expected.begin(), expected.end(), memory); }
    // Finds a pixel's place in the copy from the offset of its row in the real memory, so it works
    // for both row orders. The rows must still point into that memory: after a method that
    // replaces the allocation the offset means nothing.
    uint8_t* Expected(int x, int y) { return &expected[buffer.ppGetRows()[y] - memory + x * pixelBytes]; }

    /// Calls `visit(x, y)` for the pixels inside a clip.
    template <class Visit>
    void ForEach(const CGxRect* clip, Visit visit) {
        // The clip takes in its left and top and leaves out its right and bottom. A clip with
        // swapped corners holds no pixel, and a null clip lets the whole canvas through.
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                if (!clip || (x >= clip->left && x < clip->right && y >= clip->top && y < clip->bottom)) visit(x, y);
    }

    // Splits a colour, which has red in its lowest byte and alpha in its highest, into bytes in
    // the order of the canvas. Premultiplying scales by alpha + 1: for 0x800000FF red becomes 255
    // * 129 / 256 = 128. Alpha 255 leaves a channel as it was and alpha 0 turns it into 0.
    Pixel InOrder(uint32_t color, bool premultiply) const {
        Pixel p = {int(color & 255), int(color >> 8 & 255), int(color >> 16 & 255), int(color >> 24)};
        if (buffer.nGetChannelOrder() != kOrderRGB) std::swap(p[0], p[2]);
        for (int i = 0; premultiply && i < 3; ++i) p[i] = p[i] * (p[3] + 1) / 256;
        return p;
    }
    // Expects p to be premultiplied already. When blending, the old byte keeps (256 - alpha) / 256
    // of itself, so alpha 0 leaves it unchanged and alpha 255 removes it, as 255 * 1 / 256 is 0.
    // The sum stops at 255, and the alpha byte follows the same rule as the colours.
    void ExpectPixel(int x, int y, const Pixel& p, bool blend) {
        uint8_t* bytes = Expected(x, y);
        for (int i = 0; i < pixelBytes; ++i)
            bytes[i] = std::min(255, p[i] + (blend ? bytes[i] * (256 - p[3]) / 256 : 0));
    }
    // Pixels of four bytes store premultiplied colour even when nothing is blended. An unblended
    // write to three bytes takes the colour as given and ignores its alpha.
    void ExpectColor(int x, int y, uint32_t color, bool blend) {
        ExpectPixel(x, y, InOrder(color, blend || pixelBytes == 4), blend);
    }

    const int width, height, pixelBytes;
    CGxSimpleFrameBuffer buffer;
    // Points into the buffer's allocation and does not own it.
    uint8_t* memory;
    Bytes expected;
};

// Draws the random shapes, colours and canvases for the tests and runs the comparison. Both ends
// of Between are included. GoogleTest builds a new fixture for each test, so each one starts again
// from the same seed, but an added or removed random call shifts the cases that come after it in
// that test.
class SimpleFrameBuffer : public testing::Test {
protected:
    int Between(int low, int high) { return std::uniform_int_distribution<int>(low, high)(mRandom); }
    /// Mostly on or near a canvas, but also as far away as can be.
    int Coordinate(int size) {
        // One coordinate in twelve is wild. Sums and differences of these values do not fit in 32
        // bits, so they show arithmetic that overflows before it clips.
        const int wild[] = {INT32_MIN, INT32_MAX, -1000000000, 2000000000};
        return Between(0, 11) == 0 ? wild[Between(0, 3)] : Between(-4, size + 4);
    }
    GxPoint Point(const Canvas& c) { return {Coordinate(c.width), Coordinate(c.height)}; }
    /// Mostly with its corners in order.
    CGxRect Rect(const Canvas& c) {
        const GxPoint a = Point(c), b = Point(c);
        // One rectangle in five keeps its corners as they were drawn, so left may exceed right and
        // top may exceed bottom.
        if (Between(0, 4) == 0) return {a[0], a[1], b[0], b[1]};
        return {std::min(a[0], b[0]), std::min(a[1], b[1]), std::max(a[0], b[0]), std::max(a[1], b[1])};
    }
    uint32_t Color() {
        // The fixed alphas lie at both ends of the range, where the rounding of alpha + 1 and 256
        // - alpha shows most.
        const uint32_t alphas[] = {0, 1, 2, 254, 255, uint32_t(Between(0, 255)), uint32_t(Between(0, 255))};
        return alphas[Between(0, 6)] << 24 | (mRandom() & 0xFFFFFF);
    }
    Canvas AnyCanvas(int pixelBytes) {
        const int widths[] = {1, 17, 75};
        return Canvas(widths[Between(0, 2)], Between(1, 13), pixelBytes, Between(0, 1), Between(0, 1), mRandom);
    }

    /// `draw(canvas, clip)` draws, and says what it expects.
    void OnManyCanvases(const std::function<void(Canvas&, const CGxRect*)>& draw) {
        // Counts the rounds in which the model changed at least one byte. Without this count a
        // test would also pass if its shapes kept missing the canvas and nothing was ever drawn.
        int changed = 0;
        for (int round = 0; round < 1500; ++round) {
            // Rounds alternate between three and four bytes per pixel.
            Canvas canvas = AnyCanvas(3 + round % 2);
            const Bytes before = canvas.expected;
            const CGxRect clip = Rect(canvas);
            draw(canvas, Between(0, 1) ? &clip : nullptr);
            // The assertion leaves the loop at the first mismatch, and the round number tells
            // which canvas it was.
            ASSERT_TRUE(canvas.IsAsExpected()) << "round " << round;
            changed += canvas.expected != before;
        }
        EXPECT_GT(changed, 150);
    }

    std::mt19937 mRandom{3};
};

TEST_F(SimpleFrameBuffer, AllocatesPaddedRowsAndKeepsMemoryThatIsLargeEnough) {
    CGxSimpleFrameBuffer buffer;
    EXPECT_TRUE(buffer.bIsA<CGxSimpleFrameBuffer>() && !buffer.bIsA<Tinctora::CGxComplexFrameBuffer>());
    EXPECT_TRUE(buffer.poClone());
    // A row takes 5 * 4 = 20 bytes, so the picture needs 40, but the requested 100 are kept. With
    // false as the fourth argument the top row comes last in memory, at data + 20.
    ASSERT_TRUE(buffer.bAllocate(5, 2, 4, false, 100));
    const auto* data = static_cast<const uint8_t*>(buffer.pvGetData());
    EXPECT_EQ(buffer.nGetBufferSize(), 100u);
    EXPECT_EQ(buffer.ppGetRows()[0], data + 20);

    // The two offsets add up: the bottom row, first in memory, moves to 8 + 4 = 12.
    buffer.poGetSharedBuffer()->SetDataOffset(8);
    buffer.SetDataOffset(4);
    EXPECT_EQ(buffer.ppGetRows()[1], data + 12);
    // Rows of 5 * 3 = 15 bytes are padded to 16, and three of them fit in the 100 bytes at hand,
    // so the data stays where it was. The earlier offsets no longer apply. After the flip the top
    // row is at data and the third at 2 * 16 = 32.
    ASSERT_TRUE(buffer.bAllocate(5, 3, 3, false));
    buffer.FlipVertically();
    EXPECT_EQ(buffer.ppGetRows()[0], data);
    EXPECT_EQ(buffer.ppGetRows()[2], data + 32);

    // A width of 0x40000001 times 4 would wrap to 4 in 32 bits, so the size has to be refused
    // rather than cut short. One byte per pixel is refused too. Afterwards Fill must cope with the
    // empty buffer.
    for (const auto& [width, pixelBytes] : {std::pair(0x40000001u, 4u), {5u, 1u}}) {
        EXPECT_FALSE(buffer.bAllocate(width, 1, pixelBytes, false));
        buffer.Fill(0);
        // Starting at 1 shows that the failing bGetPixel itself writes the zero.
        uint8_t r = 1, g, b, a;
        EXPECT_FALSE(buffer.bGetPixel(0, 0, &r, &g, &b, &a));
        EXPECT_EQ(r, 0);
    }
}

TEST_F(SimpleFrameBuffer, DrawsIntoSharedMemoryButNeverTakesItFromOthers) {
    const auto holder = Tinctora::CGxComplexFrameBuffer::poCreate(1, 1, {kRGBA, k8Bit, kOrderRGB});
    CGxSimpleFrameBuffer buffer(holder->poGetSharedBuffer(), 1, 1, 4, true);
    EXPECT_TRUE(buffer.bIsA<CGxSimpleFrameBuffer>());
    buffer.Fill(0x800000FF);
    // The single shared pixel is too small for 64 by 64, so the buffer must go on with other
    // memory. Filling that with 0 leaves the holder's pixel at the half-transparent red drawn
    // before, 128, 0, 0, 128.
    ASSERT_TRUE(buffer.bAllocate(64, 64, 4, true));
    buffer.Fill(0);
    EXPECT_EQ(PixelBytes(*holder), (Bytes{128, 0, 0, 128}));
    // Two pixels of four bytes do not fit in memory made for one, so the picture comes out empty.
    EXPECT_EQ(CGxSimpleFrameBuffer(holder->poGetSharedBuffer(), 2, 1, 4, true).nGetWidth(), 0u);
}

TEST_F(SimpleFrameBuffer, CopiesOfACroppedPictureHoldItsPixels) {
    for (int round = 0; round < 40; ++round) {
        Canvas canvas = AnyCanvas(3 + round % 2);
        CGxSimpleFrameBuffer& source = canvas.buffer;
        source.bDoubleResolution = true;
        source.oProperties.AddValue(std::make_unique<CGxValue>("Key", "value"));
        // The bytes that copies without and with alpha should hold, in the source's channel order.
        // Where the source has no alpha, the 77 passed to CopyWithAlpha fills it.
        Bytes three, four;
        canvas.ForEach(nullptr, [&](int x, int y) {
            const uint8_t* p = canvas.Expected(x, y);
            three.insert(three.end(), p, p + 3);
            four.insert(four.end(), {p[0], p[1], p[2], canvas.pixelBytes == 4 ? p[3] : uint8_t(77)});
        });

        Tinctora::CGxComplexFrameBuffer complex;
        source.CopyWithAlpha(&complex, 77);
        EXPECT_EQ(PixelBytes(complex), four);
        CGxSimpleFrameBuffer simple;
        source.CopyWithoutAlpha(&simple);
        EXPECT_EQ(PixelBytes(simple), three);

        const auto clone = source.poClone();
        // The swap has to carry over the pixels, the channel order, the resolution flag and the
        // properties of the clone together.
        simple.Swap(*poGxCast<CGxSimpleFrameBuffer>(clone.get()));
        EXPECT_EQ(PixelBytes(simple), PixelBytes(source));
        EXPECT_EQ(simple.nGetChannelOrder(), source.nGetChannelOrder());
        EXPECT_TRUE(simple.bDoubleResolution && simple.oProperties.nGetCount() == 1);

        // Keeps a second reference to the pixels while StripAlpha runs. The canvas reads its old
        // memory afterwards, and since that is shared, StripAlpha must put its result elsewhere
        // and leave these bytes untouched.
        const auto holder = Tinctora::CGxRef<Tinctora::CGxSharedBuffer>::Share(source.poGetSharedBuffer());
        source.StripAlpha();
        EXPECT_EQ(PixelBytes(source), three);
        EXPECT_TRUE(canvas.IsAsExpected());
    }
}

TEST_F(SimpleFrameBuffer, TurnsTheSameWayInBothRowOrders) {
    for (const bool bottomUp : {false, true}) {
        // Direction 0 turns counter-clockwise and 1 clockwise, where the top left corner goes to
        // column 69 of the top row. Direction 2 has to leave the picture as it is.
        for (const uint32_t direction : {0, 1, 2}) {
            Canvas canvas(3, 70, 4, bottomUp, kOrderRGB, mRandom);
            const Bytes before = PixelBytes(canvas.buffer);
            Bytes expected = before;
            // Counter-clockwise, the top right corner comes to the top left.
            for (int y = 0; y < 70 && direction < 2; ++y)
                for (int x = 0; x < 3; ++x)
                    std::memcpy(&expected[4 * (direction == 0 ? (2 - x) * 70 + y : x * 70 + 69 - y)],
                                &before[4 * (3 * y + x)], 4);
            canvas.buffer.Rotate90(direction);
            EXPECT_EQ(canvas.buffer.nGetWidth(), direction < 2 ? 70u : 3u);
            EXPECT_EQ(PixelBytes(canvas.buffer), expected);
        }
    }
}

TEST_F(SimpleFrameBuffer, ChangesEveryPixelAndNothingAroundThem) {
    // Takes one of three operations per round. Scaling multiplies the colour bytes by channel + 1,
    // so 200 scaled by 127 gives 200 * 128 / 256 = 100, and leaves alpha alone. SetAlpha changes
    // nothing in pixels of three bytes.
    OnManyCanvases([&](Canvas& canvas, const CGxRect*) {
        const uint32_t color = Color();
        const int operation = Between(0, 2);
        if (operation == 0) canvas.buffer.Fill(color);
        if (operation == 1) canvas.buffer.ScaleByColor(color);
        if (operation == 2) canvas.buffer.SetAlpha(77);
        canvas.ForEach(nullptr, [&](int x, int y) {
            uint8_t* p = canvas.Expected(x, y);
            if (operation == 0) canvas.ExpectColor(x, y, color, false);
            for (int i = 0; operation == 1 && i < 3; ++i) p[i] = p[i] * (canvas.InOrder(color, false)[i] + 1) / 256;
            if (operation == 2 && canvas.pixelBytes == 4) p[3] = 77;
        });
    });
}

TEST_F(SimpleFrameBuffer, ConvertsTheChannelOrderOnce) {
    OnManyCanvases([&](Canvas& canvas, const CGxRect*) {
        // The swap is modelled once, before two calls: a second conversion that swapped again
        // would bring the old order back and fail.
        if (canvas.buffer.nGetChannelOrder() != kOrderRGB)
            canvas.ForEach(nullptr,
                           [&](int x, int y) { std::swap(canvas.Expected(x, y)[0], canvas.Expected(x, y)[2]); });
        canvas.buffer.ConvertToRGBOrder();
        canvas.buffer.ConvertToRGBOrder();
        EXPECT_EQ(canvas.buffer.nGetChannelOrder(), kOrderRGB);
    });
}

TEST_F(SimpleFrameBuffer, TakesColourOutOfIllegalPixelsOnly) {
    // Grey is legal, so the first call returns true and changes nothing. Full blue is not: the
    // call returns false and pulls the pixel towards grey, from 0, 0, 255 to 2, 2, 237, while its
    // neighbour keeps 128.
    const auto buffer = CGxSimpleFrameBuffer::poCreate(2, 1, 4, true);
    buffer->Fill(0xFF808080);
    EXPECT_TRUE(buffer->bLimitToLegalGamut());
    buffer->SetPixel({1, 0}, 0xFFFF0000);
    EXPECT_FALSE(buffer->bLimitToLegalGamut());
    EXPECT_EQ(PixelBytes(*buffer), (Bytes{128, 128, 128, 255, 2, 2, 237, 255}));
}

TEST_F(SimpleFrameBuffer, SetsAndGetsPixels) {
    OnManyCanvases([&](Canvas& canvas, const CGxRect*) {
        const auto [x, y] = Point(canvas);
        const uint32_t color = Color();
        canvas.buffer.SetPixel({x, y}, color);
        // For a point outside, the model stays unchanged, so the comparison after the round proves
        // that nothing was written.
        if (x < 0 || y < 0 || x >= canvas.width || y >= canvas.height) return;
        canvas.ExpectColor(x, y, color, false);

        uint8_t r, g, b, a;
        EXPECT_TRUE(canvas.buffer.bGetPixel(x, y, &r, &g, &b, &a));
        const bool hasAlpha = canvas.pixelBytes == 4;
        // What comes back is the stored, premultiplied colour and not the one passed in:
        // 0x800000FF returns red 128 with alpha 128. Pixels of three bytes report alpha 0. Both
        // sides go through InOrder, so red is compared with red in either channel order.
        EXPECT_EQ(canvas.InOrder(r | g << 8 | b << 16 | uint32_t(a) << 24, false),
                  canvas.InOrder(hasAlpha ? color : color & 0xFFFFFF, hasAlpha));
    });
}

TEST_F(SimpleFrameBuffer, FillsAndBlendsRectangles) {
    OnManyCanvases([&](Canvas& canvas, const CGxRect* clip) {
        const CGxRect r = Rect(canvas);
        const uint32_t color = Color();
        const bool blend = Between(0, 1);
        blend ? canvas.buffer.BlendRect(r, color, clip) : canvas.buffer.FillRect(r, color, clip);
        canvas.ForEach(clip, [&](int x, int y) {
            // The unequal comparisons accept corners in either order: left 5 and right 2 cover
            // columns 2 to 4, and equal edges cover none.
            if ((x >= r.left) != (x >= r.right) && (y >= r.top) != (y >= r.bottom))
                canvas.ExpectColor(x, y, color, blend);
        });
    });
}

/// Blended columns of three-byte pixels leave out the faintest colour.
bool ShowsInColumn(const Canvas& canvas, uint32_t color, bool blend) {
    // Alpha 0 would change nothing anyway, but alpha 1 would lower a byte of 200 to 200 * 255 /
    // 256 = 199, so the model has to leave this case out explicitly.
    return !blend || canvas.pixelBytes == 4 || color >> 24 > 1;
}

TEST_F(SimpleFrameBuffer, DrawsOutlines) {
    OnManyCanvases([&](Canvas& canvas, const CGxRect* clip) {
        const CGxRect r = Rect(canvas);
        const uint32_t color = Color();
        const bool blend = Between(0, 1);
        blend ? canvas.buffer.BlendRectOutline(r, color, clip) : canvas.buffer.DrawRectOutline(r, color, clip);
        // The part of the rectangle's height that is visible, which decides how far the side
        // columns reach.
        const int top = std::max({r.top, 0, clip ? clip->top : 0});
        const int bottom = std::min({r.bottom, canvas.height, clip ? clip->bottom : canvas.height});
        canvas.ForEach(clip, [&](int x, int y) {
            if (x < r.left || x >= r.right || y < r.top || y >= r.bottom) return;
            // Counts how often a pixel is painted, which matters when blending. A rectangle one
            // row high gets its top and bottom edge on the same row and is blended twice there.
            // Unlike FillRect, swapped corners draw nothing.
            int edges = (y == r.top) + (y + 1 == r.bottom);
            // The sides leave out the first and last visible row, even where the clip has cut the
            // real edge away. From -3 to 20 on a canvas of height 10 they cover rows 1 to 8.
            if (y > top && y + 1 < bottom && ShowsInColumn(canvas, color, blend))
                edges += (x == r.left) + (x + 1 == r.right);
            while (edges--) canvas.ExpectColor(x, y, color, blend);
        });
    });
}

TEST_F(SimpleFrameBuffer, ClipsLines) {
    // Lines are cut to columns and rows 0 to 9, both ends included. In the fourth case the line
    // moves 3 columns over 30 rows: at row 9 it is at 5 - 1.1, rounded to 4, and at row 0 at 5 - 2
    // = 3. The absence of a result means that no part of the line is inside.
    const struct {
        std::array<GxPoint, 2> given;
        std::optional<std::array<GxPoint, 2>> left;
    } kCases[] = {
        {{{{1, 2}, {9, 9}}}, {{{{1, 2}, {9, 9}}}}},
        {{{{-1, 0}, {1, 1}}}, {{{{0, 1}, {1, 1}}}}}, // halves go away from the first point
        {{{{-1, 1}, {1, 0}}}, {{{{0, 0}, {1, 0}}}}},
        {{{{5, 20}, {2, -10}}}, {{{{4, 9}, {3, 0}}}}},
        {{{{INT32_MIN, INT32_MIN}, {INT32_MAX, INT32_MAX}}}, {{{{0, 0}, {9, 9}}}}},
        {{{{-5, 3}, {-1, 7}}}, {}},
        {{{{-5, 3}, {3, -5}}}, {}}, // passes a corner
    };
    for (const auto& c : kCases) {
        auto ends = c.given;
        ASSERT_EQ(bGxClipLine(ends[0], ends[1], 0, 0, 9, 9), c.left.has_value()) << &c - kCases;
        // For a rejected line this compares the ends with themselves, so their values after a
        // refusal are left open.
        EXPECT_EQ(ends, c.left.value_or(ends));
    }
}

TEST_F(SimpleFrameBuffer, DrawsLines) {
    OnManyCanvases([&](Canvas& canvas, const CGxRect* clip) {
        GxPoint from = Point(canvas), to = Point(canvas);
        // Half of the lines become straight: 0 makes the columns equal and 1 the rows.
        if (const int straight = Between(0, 3); straight < 2) to[straight] = from[straight];
        const uint32_t color = Color();
        const bool blend = Between(0, 1);
        blend ? canvas.buffer.BlendLine(from, to, color, clip) : canvas.buffer.DrawLine(from, to, color, clip);

        CGxRect area{0, 0, canvas.width, canvas.height};
        if (clip && !area.bIntersect(*clip)) return;
        // The area leaves out its right and bottom, while bGxClipLine includes its limits, hence
        // the - 1. From here on the model steps between the clipped ends and not the original
        // ones, which also keeps the differences small.
        if (!bGxClipLine(from, to, area.left, area.top, area.right - 1, area.bottom - 1)) return;
        const int dx = to[0] - from[0], dy = to[1] - from[1], length = std::max(std::abs(dx), std::abs(dy));
        if (dx == 0 && !ShowsInColumn(canvas, color, blend)) return;
        // The longer axis moves one pixel per step, the other by a rounded share in which exact
        // halves stay behind. With length 4 and delta 2 the distances are 0, 0, 1, 1. A single
        // point has length 0 and takes the first branch, which avoids dividing by zero.
        const auto moved = [&](int step, int delta) {
            const int distance =
                std::abs(delta) == length ? step : std::max(0, length / 2 + step * std::abs(delta) - 1) / length;
            return delta < 0 ? -distance : distance;
        };
        // Straight lines and single points include their last pixel; sloping lines stop just
        // before it.
        for (int step = 0; step < length + (dx == 0 || dy == 0); ++step)
            canvas.ExpectColor(from[0] + moved(step, dx), from[1] + moved(step, dy), color, blend);
    });
}

TEST_F(SimpleFrameBuffer, SmoothLinesFadeWithTheDistance) {
    OnManyCanvases([&](Canvas& canvas, const CGxRect* clip) {
        const auto real = [&](int size) { return Between(-400, 100 * size + 400) / 100.0; };
        const GxRealPoint from{real(canvas.width), real(canvas.height)};
        // One line in ten has no length and should appear as a dot.
        const GxRealPoint to = Between(0, 9) ? GxRealPoint{real(canvas.width), real(canvas.height)} : from;
        const double width = Between(-6, 20) / 4.0;
        const uint32_t color = Color();
        canvas.buffer.DrawLineAntialiased(from, to, color, width, clip);

        const double dx = to[0] - from[0], dy = to[1] - from[1];
        canvas.ForEach(clip, [&](int x, int y) {
            // Projects the pixel on the line. Clamping the result to 0 and 1 measures from the
            // nearest end beyond the ends, which makes them round. Equal ends are caught first, as
            // they would give 0 / 0.
            const double along = to == from ? 0 : ((y - from[1]) * dy + (x - from[0]) * dx) / (dx * dx + dy * dy);
            const double t = std::clamp(along, 0.0, 1.0), ex = x - (from[0] + t * dx), ey = y - (from[1] + t * dy);
            const double distance = std::sqrt(ex * ex + ey * ey);
            // Coverage is full up to half the width less 0.5 and fades to nothing one pixel
            // further out. At width 2 it is 256 up to a distance of 0.5, 128 at 1 and 0 at 1.5. A
            // pixel exactly on the line stays full for thinner lines too, down to but not
            // including width -1.
            const bool isInside = width > -1 && distance <= std::max(width / 2 - 0.5, 0.0);
            const int coverage = isInside ? 256 : int(std::clamp((width / 2 + 0.5 - distance) * 256, 0.0, 256.0));
            // Premultiplying comes first and coverage then scales all four bytes. Both steps cut
            // off fractions, so another order could miss by one.
            Pixel p = canvas.InOrder(color, true);
            for (int& byte : p) byte = byte * coverage / 256;
            canvas.ExpectPixel(x, y, p, true);
        });
    });
}

TEST_F(SimpleFrameBuffer, SmoothLinesOfWildNumbersStayOnTheCanvas) {
    const double kWild[] = {NAN, INFINITY, -INFINITY, 1e300, -1e18, 3};
    for (int round = 0; round < 500; ++round) {
        Canvas canvas = AnyCanvas(4);
        const auto any = [&] { return kWild[Between(0, 5)]; };
        canvas.buffer.DrawLineAntialiased({any(), any()}, {any(), any()}, Color(), any());
        // What is drawn inside is left open: the model takes over the canvas pixels, and the
        // comparison checks only that the border and padding are untouched.
        canvas.ForEach(nullptr, [&](int x, int y) {
            std::memcpy(canvas.Expected(x, y), canvas.buffer.ppGetRows()[y] + 4 * x, 4);
        });
        ASSERT_TRUE(canvas.IsAsExpected());
    }
}

TEST_F(SimpleFrameBuffer, DrawsOtherCanvases) {
    for (const bool isDoubleResolution : {false, true}) {
        OnManyCanvases([&](Canvas& canvas, const CGxRect* clip) {
            Canvas source = AnyCanvas(Between(0, 3) ? 4 : 3);
            canvas.buffer.bDoubleResolution = isDoubleResolution;
            source.buffer.bDoubleResolution = Between(0, 3) == 0;
            const CGxRect rect = Between(0, 1) ? Rect(source) : CGxRect{0, 0, source.width, source.height};
            const GxPoint position = Between(0, 1) ? Point(canvas) : GxPoint{Between(-5, 2), Between(-3, 1)};
            const bool blend = Between(0, 1);
            canvas.buffer.DrawFrameBuffer(&source.buffer, rect, position, clip, blend);

            // Only a source without double resolution on a canvas with it is enlarged, so that one
            // of its pixels covers 2 by 2.
            const int scale = isDoubleResolution && !source.buffer.bDoubleResolution ? 2 : 1;
            // Enlarging is expected only when both sides have four bytes per pixel. In the other
            // cases the model stays as it was, so the call must draw nothing.
            if (scale == 2 && canvas.pixelBytes + source.pixelBytes != 8) return;
            // Subtracting a position of INT32_MIN would overflow in 32 bits, hence the wider type.
            canvas.ForEach(clip, [&](int64_t x, int64_t y) {
                // A rectangle that starts outside the source is cut first, and what remains still
                // starts at the position: with left -3 the source's column 0 lands there.
                const int64_t fromX = std::max(rect.left, 0) + (x - position[0]) / scale;
                const int64_t fromY = std::max(rect.top, 0) + (y - position[1]) / scale;
                // The test against the position is needed besides the range test, because division
                // rounds towards zero: one pixel too far left gives -1 / 2 = 0.
                if (x < position[0] || fromX >= std::min(rect.right, source.width)) return;
                if (y < position[1] || fromY >= std::min(rect.bottom, source.height)) return;
                const uint8_t* p = source.Expected(fromX, fromY);
                // The bytes go over as they lie, whatever the two channel orders are, and count as
                // premultiplied. A source without alpha is opaque.
                canvas.ExpectPixel(x, y, {p[0], p[1], p[2], source.pixelBytes == 4 ? p[3] : 255}, blend);
            });
        });
    }
}

TEST_F(SimpleFrameBuffer, TheTestPatternRunsFromRedToGreenAndDownToBlue) {
    // The large size reaches the last steps: column 128 wraps green from 192 back to 0, and row 96
    // brings blue to 3 * 85 = 255. The small one stays within the first tile, which is plain red.
    for (const auto& [width, height] : {std::pair(130, 97), {31, 5}}) {
        Canvas canvas(width, height, 3, false, kOrderBGR, mRandom);
        canvas.buffer.FillTestPattern();
        canvas.ForEach(nullptr, [&](int x, int y) {
            const uint32_t green = x / 32 * 64 % 256, blue = y / 32 * 85;
            canvas.ExpectColor(x, y, blue << 16 | green << 8 | (255 - green), false);
        });
        EXPECT_TRUE(canvas.IsAsExpected());
    }
}

} // namespace
} // namespace GxSimpleFrameBufferTest
