/*
 * Checks the Fast operations that move or resample pixels: mirroring, resizing, canvas changes,
 * rectangle copies, reshaping, mosaicking and the draft demosaic. Most tests build a buffer with
 * MakeBuffer, read it into a Picture, run one operation and compare the result through Shows with
 * a model computed in floating point from that first reading. Bilinear and CellMeans are the
 * models for the resize filters, and Tolerance sets how far a result may stray from them. Refused
 * calls are tested too, and several of these tests also require that the buffer still shows its
 * old picture.
 */
#include "../support/FastPictures.h"
#include "../support/KernelTesting.h"
#include "services/GxRect.h"

extern "C" {
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <cmath>
#include <cstring>

namespace FastGeometryTest {
using namespace test_support;
using namespace GxPrecision;
using Pixel = Picture::Pixel;

namespace {

/// Pixels in an order that is not its own inverse, and planes.
void ForEachKindOfBuffer(uint32_t height, const std::function<void(const Fast::SFormat&)>& test) {
    // The callback gets a fresh format for each combination. An ASSERT that fails inside it
    // returns from the callback alone, so the remaining combinations still run.
    for (const uint32_t precision : {k8Bit, k10Bit, kHalf, kFloat})
        for (const bool planar : {false, true})
            for (const uint32_t width : kAwkwardWidths) {
                // The trace names the combination, since a failure in the callback would otherwise
                // point only at a line shared by them all.
                SCOPED_TRACE(testing::Message() << "precision " << precision << ", planar " << planar << ", " << width);
                test({width, height, planar, precision, GxColorModel::kRGBA, 10});
            }
}

/// Between the centres of the four pixels around each position; positions advance by a truncated step.
Picture Bilinear(const Picture& from, uint32_t width, uint32_t height) {
    // Gives the source position for output index i in 1/4096 steps, truncated as whole numbers.
    // From 2 to 4 pixels the step is 2048 and starts at 1024: 0.25 - 0.5 is clamped to 0, then
    // come 0.25, 0.75 and 1.25, which is clamped to 1.
    const auto place = [](uint32_t i, uint32_t fromSide, uint32_t toSide) {
        const uint32_t step = 4096 * fromSide / toSide;
        return std::clamp((step / 2 + i * step) / 4096.0 - 0.5, 0.0, fromSide - 1.0);
    };
    return Picture::Of(width, height, [&](uint32_t x, uint32_t y) {
        const double u = place(x, from.width, width), v = place(y, from.height, height);
        Pixel pixel;
        for (size_t c = 0; c < 4; ++c) {
            // Blends two neighbours within row j. Passing u as an index truncates it, so u and
            // ceil(u) are the left and right neighbours; on a whole number they coincide and the
            // weight is 0, which keeps the last column from reading beyond the edge.
            const auto row = [&](uint32_t j) {
                return std::lerp(from.At(u, j)[c], from.At(std::ceil(u), j)[c], u - int(u));
            };
            pixel[c] = std::lerp(row(v), row(std::ceil(v)), v - int(v));
        }
        return pixel;
    });
}

// Averages cells of across x down pixels. Columns and rows that do not fill a cell are dropped by
// the whole-number division: 9 rows in cells of 2 give 4 rows, and the ninth counts nowhere.
Picture CellMeans(const Picture& from, uint32_t across, uint32_t down) {
    return Picture::Of(from.width / across, from.height / down, [&](uint32_t x, uint32_t y) {
        Pixel mean{};
        // One counter walks the cell row by row: in a cell of 4 x 2, i = 5 is column 1 of row 1.
        for (uint32_t i = 0; i < across * down; ++i)
            for (size_t c = 0; c < 4; ++c)
                mean[c] += from.At(x * across + i % across, y * down + i / across)[c] / (across * down);
        return mean;
    });
}

// The floating-point precisions have fixed limits, whatever the caller passes; codes applies to
// the integer ones, counted in steps of their samples.
double Tolerance(uint32_t precision, double codes) {
    return precision == kFloat ? 6e-4 : precision == kHalf ? 1e-3 : codes;
}

TEST(FastMirror, MovesPixelsOrTogglesFlagsOrBoth) {
    ForEachFeatureLevel([] {
        ForEachKindOfBuffer(3, [](const Fast::SFormat& format) {
            const auto buffer = MakeBuffer(format);
            // In each direction 1 toggles the flag, 2 moves the pixels, 3 does both and 0 does
            // nothing. The pairs run one after another on the same buffer, so later ones start
            // from flags that earlier ones left set; hence the picture and format are read anew
            // each time.
            for (const auto& [vertical, horizontal] : {std::pair{2, 0}, {0, 2}, {3, 3}, {1, 2}, {3, 1}}) {
                const Picture before = ReadPicture(*buffer);
                const Fast::SFormat was = buffer->GetFormat();
                ASSERT_TRUE(buffer->bMirror(vertical, horizontal));
                EXPECT_EQ(buffer->GetFormat().bBottomUp != was.bBottomUp, vertical % 2 == 1);
                EXPECT_EQ(buffer->GetFormat().bMirrored != was.bMirrored, horizontal % 2 == 1);
                // The picture looks flipped after 1 or 2. After 3 the moved pixels and the toggled
                // flag cancel out, so it looks as before, and 3 % 3 is 0.
                const bool flipsX = horizontal % 3, flipsY = vertical % 3;
                ASSERT_TRUE(Shows(*buffer, Picture::Of(format.nWidth, 3, [&](uint32_t x, uint32_t y) {
                    return before.At(flipsX ? format.nWidth - 1 - x : x, flipsY ? 2 - y : y);
                })));
            }
        });
    });
    // This buffer has a format but no pixels. The horizontal 2 would have to move some, so the
    // call fails as a whole, and the vertical flag that could have been toggled must stay as it
    // was. Flags alone can be changed, though not on an empty Fast.
    Fast withoutPixels(4, 4, false, k8Bit, 1, 1);
    EXPECT_FALSE(withoutPixels.bMirror(1, 2));
    EXPECT_FALSE(withoutPixels.GetFormat().bBottomUp);
    EXPECT_TRUE(withoutPixels.bMirror(1, 1));
    EXPECT_FALSE(Fast().bMirror(1, 0));
}

TEST(FastResize, LinearAndPointFiltersEqualTheirModels) {
    ForEachKindOfBuffer(7, [](const Fast::SFormat& format) {
        const auto source = MakeBuffer(format);
        const Picture picture = ReadPicture(*source);
        // The sizes change both sides, the width alone, the height alone, and reduce to a single
        // row. For that row the step is 28672, and its position 3.5 - 0.5 = 3 hits row 3 exactly,
        // so the linear filter takes no mean of the seven rows.
        for (const auto& size : {std::pair{5u, 3u}, {200u, 7u}, {format.nWidth, 20u}, {50u, 1u}}) {
            const uint32_t width = size.first, height = size.second;
            // Both clones share the memory of the source, so a resize has to write its result
            // elsewhere. The check of the source after the loop would catch one that writes in
            // place.
            const auto linear = source->poClone(Fast::kCloneShare), point = source->poClone(Fast::kCloneShare);
            // A planar buffer for whose precision nBits gives 0 can change its height but not its
            // width with this filter. The refused call must leave the picture as it was.
            const bool possible = !format.bPlanar || nBits(format.nPrecision) || width == format.nWidth;
            ASSERT_EQ(linear->bResize(width, height, 4), possible);
            EXPECT_EQ(linear->GetFormat().nPrecision, format.nPrecision);
            EXPECT_TRUE(
                Shows(*linear, possible ? Bilinear(picture, width, height) : picture, Tolerance(format.nPrecision, 2)));

            ASSERT_TRUE(point->bResize(width, height, 3, 3));
            // The point filter uses the same steps but subtracts no half pixel and truncates.
            // Seven rows into three give a step of 9557 and positions 4778, 14335 and 23892, which
            // are rows 1, 3 and 5.
            const uint32_t stepX = 4096 * format.nWidth / width, stepY = 4096 * 7 / height;
            EXPECT_TRUE(Shows(*point, Picture::Of(width, height, [&](uint32_t x, uint32_t y) {
                return picture.At((stepX / 2 + x * stepX) / 4096, (stepY / 2 + y * stepY) / 4096);
            })));
        }
        EXPECT_TRUE(Shows(*source, picture));
    });
}

TEST(FastResize, EnlargesASmoothPictureAsLibswscaleDoes) {
    constexpr int kWidth = 64, kHeight = 30;
    const auto buffer = MakeBuffer(kWidth, kHeight, k8Bit), theirs = MakeBuffer(2 * kWidth, 2 * kHeight, k8Bit);
    // The gradients are gentle and stay within 0 to 255 (the first channel runs from 20 to 209,
    // the last from 250 down to 47), so clipping cannot hide a difference between the two scalers.
    WritePicture(*buffer, Picture::Of(kWidth, kHeight, [](uint32_t x, uint32_t y) {
        return Pixel{20 + 3.0 * x, 30 + 4.0 * y + x, 128 + 60 * std::sin(x / 30.0 + y / 20.0), 250 - 7.0 * y};
    }));
    SwsContext* scaler = sws_getContext(kWidth, kHeight, AV_PIX_FMT_RGBA, 2 * kWidth, 2 * kHeight, AV_PIX_FMT_RGBA,
                                        SWS_BILINEAR | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT | SWS_FULL_CHR_H_INP,
                                        nullptr, nullptr, nullptr);
    // Packed RGBA has one plane, so only the first stride is set and the rest are zero. The
    // strides of 256 and 512 bytes presume rows without padding, which a change of kWidth could
    // break.
    const int fromStrides[4] = {4 * kWidth}, toStrides[4] = {8 * kWidth};
    sws_scale(scaler, buffer->GetRows(0).data(), fromStrides, 0, kHeight, theirs->GetRows(0).data(), toStrides);
    sws_freeContext(scaler);

    ASSERT_TRUE(buffer->bResize(2 * kWidth, 2 * kHeight, 4));
    EXPECT_TRUE(Shows(*buffer, ReadPicture(*theirs), 3));
}

TEST(FastResize, BoxesGiveTheMeansOfCellsAndDoubleBilinearly) {
    ForEachKindOfBuffer(9, [](const Fast::SFormat& format) {
        const auto source = MakeBuffer(format);
        const Picture picture = ReadPicture(*source);
        for (const auto& [across, down] : {std::pair{2u, 2u}, {4u, 1u}, {1u, 2u}, {2u, 8u}}) {
            // A cell wider than the picture would ask for a width of 0.
            if (across > format.nWidth) continue;
            const auto small = source->poClone(Fast::kCloneShare);
            ASSERT_TRUE(small->bResize(format.nWidth / across, 9 / down, 2, 2));
            // Integer samples may be off by half a code for each factor of two in the cell: 2 x 2
            // allows 1 code, 2 x 8 allows 2.
            EXPECT_TRUE(Shows(*small, CellMeans(picture, across, down),
                              Tolerance(format.nPrecision, std::log2(across * down) / 2)));
        }
        // Enlarging four times is modelled as two doublings. A single bilinear step to the final
        // size would give other weights, so the intermediate size of 18 rows matters.
        ASSERT_TRUE(source->bResize(4 * format.nWidth, 36, 2, 2));
        EXPECT_EQ(source->GetFormat().nPrecision, format.nPrecision);
        EXPECT_TRUE(Shows(*source, Bilinear(Bilinear(picture, 2 * format.nWidth, 18), 4 * format.nWidth, 36),
                          Tolerance(format.nPrecision, 2)));
    });
}

TEST(FastResize, StrongReductionsStartWithBoxes) {
    const auto evenly = MakeBuffer(100, 40, kFloat), blended = MakeBuffer(100, 40, kFloat);
    // Serves as the model for both buffers, which relies on MakeBuffer filling equal formats with
    // equal pixels.
    const Picture picture = ReadPicture(*evenly);
    // 25 is odd, and the next height would be too small.
    ASSERT_TRUE(evenly->bResize(11, 12, 2, 4));
    EXPECT_TRUE(Shows(*evenly, Bilinear(CellMeans(picture, 4, 2), 11, 12), 6e-4));

    // The levels are 25 x 20 and 12 x 10: the width lies 5 / 13 of the way, the height 8 / 10.
    ASSERT_TRUE(blended->bResize(20, 12, 5, 4));
    // The sharper level uses cells of 4 x 2 pixels, the softer one cells of 8 x 4, where 100 / 8
    // leaves 12 columns and drops the last four. Each is brought to the final size before they are
    // blended.
    const Picture sharp = Bilinear(CellMeans(picture, 4, 2), 20, 12), soft = Bilinear(CellMeans(picture, 8, 4), 20, 12);
    EXPECT_TRUE(Shows(*blended,
                      Picture::Of(20, 12,
                                  [&](uint32_t x, uint32_t y) {
                                      // The larger of the two shares decides for both directions:
                                      // 0.8 from the height beats 5 / 13 from the width, so the
                                      // softer level makes up four fifths of each sample.
                                      Pixel pixel;
                                      for (size_t c = 0; c < 4; ++c)
                                          pixel[c] = std::lerp(sharp.At(x, y)[c], soft.At(x, y)[c], 0.8);
                                      return pixel;
                                  }),
                      6e-4));

    // One side shrinks while the other grows: 16 columns become 8 by cells of two, then 4 rows
    // become 9 bilinearly. With the last argument set the result stays in kFloat, whereas the
    // other resizes keep the precision of the buffer.
    const auto halves = MakeBuffer(16, 4, kHalf);
    const Picture narrow = CellMeans(ReadPicture(*halves), 2, 1);
    ASSERT_TRUE(halves->bResize(8, 9, 5, 4, true));
    EXPECT_EQ(halves->GetFormat().nPrecision, kFloat);
    EXPECT_TRUE(Shows(*halves, Bilinear(narrow, 8, 9), 6e-4));
}

TEST(FastResize, ChangesNothingWhenItFails) {
    // With filter 2, 30 cannot be reached by halving 100, 200 x 80 doubles one side but quadruples
    // the other, 50 x 40 shrinks one side and enlarges the other, and 200 x 20 doubles only one.
    // The rest mix filters, ask for a zero or huge side, or start from a mirrored buffer.
    constexpr struct {
        uint32_t width, height, shrink, enlarge;
        bool mirrored = false;
    } kCases[] = {{30, 20, 2, 2}, {200, 80, 2, 2},    {50, 40, 2, 2},       {200, 20, 2, 2},     {50, 10, 4, 2},
                  {0, 20, 4, 4},  {9, 0xFFFFF, 4, 4}, {50, 20, 5, 4, true}, {50, 10, 2, 2, true}};
    for (const auto& c : kCases) {
        const auto buffer = MakeBuffer({100, 20, false, kHalf, 1, 1, false, c.mirrored});
        const Picture picture = ReadPicture(*buffer);
        EXPECT_FALSE(buffer->bResize(c.width, c.height, c.shrink, c.enlarge)) << c.width << " x " << c.height;
        EXPECT_TRUE(Shows(*buffer, picture));
    }
    const auto buffer = MakeBuffer(100, 20, kHalf);
    const Picture picture = ReadPicture(*buffer);
    // Each round allows one block more, so the resize fails at a later point each time until it
    // succeeds. The picture must survive each failure. The loop ends only through success, so
    // these arguments have to be ones that bResize accepts.
    for (int blocks = 0;; ++blocks) {
        const ScarceMemory scarce(blocks);
        if (buffer->bResize(30, 30, 5, 4)) break;
        ASSERT_TRUE(Shows(*buffer, picture));
    }
}

TEST(FastResize, AChangeOfWidthIsRecordedAmongOtherSteps) {
    for (const uint32_t precision : {k8Bit, kHalf}) {
        const auto direct = MakeBuffer(129, 5, precision), recorded = MakeBuffer(129, 5, precision);
        recorded->SetDeferred(true);
        // Both buffers take the same three steps, one at once and one into its record. The resize
        // stands between two other steps and keeps the height at 5.
        for (Fast* buffer : {direct.get(), recorded.get()})
            ASSERT_TRUE(buffer->bSetChannelOrder(4) && buffer->bResize(200, 5, 4) && buffer->bConvertPrecision(k16Bit));
        // A recording buffer refuses a new height, the box filter and a mirror that moves rows.
        // The refusals must leave no trace in the record, which is replayed afterwards and has to
        // match the direct result.
        EXPECT_FALSE(recorded->bResize(100, 6, 4));
        EXPECT_FALSE(recorded->bResize(100, 5, 2, 2));
        EXPECT_FALSE(recorded->bMirror(2, 0));
        EXPECT_TRUE(Shows(*recorded->poReplay(), ReadPicture(*direct)));
    }
}

TEST(FastResize, IntoATargetOfAnotherFormat) {
    const auto source = MakeBuffer(17, 5, kHalf, 4);
    // The size, precision and channel order of the result come from the target, which has a format
    // but no pixels yet. An empty target names no size, so it is refused.
    Fast target(40, 3, false, kFloat, GxColorModel::kRGBA, 6), empty;
    ASSERT_TRUE(source->bResizeInto(4, 4, target, false, false));
    EXPECT_EQ(target.GetFormat(), (Fast::SFormat{40, 3, false, kFloat, GxColorModel::kRGBA, 6}));
    EXPECT_TRUE(Shows(target, Bilinear(ReadPicture(*source), 40, 3), 6e-4));
    EXPECT_FALSE(source->bResizeInto(4, 4, empty, false, false));
}

TEST(FastCanvas, CentresThePictureOnOpaqueBlack) {
    ForEachKindOfBuffer(7, [](Fast::SFormat format) {
        // The format is taken by value so that it can be altered here. Bottom-up input comes out
        // top-down, with the picture unchanged to the eye.
        format.bBottomUp = format.nWidth == 17;
        const auto buffer = MakeBuffer(format);
        const Picture picture = ReadPicture(*buffer);
        ASSERT_TRUE(buffer->bResizeCanvas(format.nWidth + 5, 4));
        EXPECT_FALSE(buffer->GetFormat().bBottomUp);
        EXPECT_TRUE(Shows(*buffer, Picture::Of(format.nWidth + 5, 4, [&](uint32_t x, uint32_t y) {
            // Five more columns put 2 on the left and 3 on the right; three fewer rows cut 1 from
            // the top and 2 from the bottom. For x = 0 and 1 the unsigned x - 2 wraps to a huge
            // number, so one comparison covers both borders.
            return x - 2 < format.nWidth ? picture.At(x - 2, y + 1) : Pixel{0, 0, 0, FullScale(format.nPrecision)};
        })));
    });
    EXPECT_FALSE(MakeBuffer({8, 8, false, k8Bit, 1, 1, false, true})->bResizeCanvas(9, 9));
}

TEST(FastCanvas, CopiesRectanglesAsTheyAreSeen) {
    // The corners are given in reverse. Put in order, they span 7 x 5 pixels starting at column 2,
    // row 1.
    constexpr CGxRect kCrossedCorners = {9, 6, 2, 1};
    // At 4, 2 the rectangle just fits the 11 x 7 target. Within the source it moves by one pixel
    // down and right, then up and left, so overlapping copies are tried in both directions. The
    // others hang over an edge or lie wholly outside, where the extreme positions must not
    // overflow; such copies succeed and write only what fits.
    constexpr struct {
        int32_t x, y;
        bool intoItself;
    } kCases[] = {{4, 2, false},  {3, 2, true},  {1, 0, true},
                  {-2, -1, true}, {14, 6, true}, {INT32_MAX, INT32_MIN, true}};
    for (const bool bottomUp : {false, true}) {
        const Fast::SFormat format = {17, 8, bottomUp, k10Bit, 1, 4, bottomUp};
        // Read from a buffer of its own, since some cases overwrite their source. The flag
        // bottomUp also selects planes in this format, so both layouts are covered by the two
        // rounds.
        const Picture picture = ReadPicture(*MakeBuffer(format));
        for (const auto& c : kCases) {
            const auto source = MakeBuffer(format), other = MakeBuffer({11, 7, bottomUp, k10Bit, 1, 4}, 2);
            Fast& target = c.intoItself ? *source : *other;
            const Picture before = ReadPicture(target);
            ASSERT_TRUE(source->bCopyRect(kCrossedCorners, c.intoItself ? nullptr : &target, c.x, c.y));
            EXPECT_TRUE(Shows(target, Picture::Of(before.width, before.height,
                                                  [&](uint32_t x, uint32_t y) {
                                                      // The differences are unsigned, so pixels left of or
                                                      // above the target position wrap and fail the test.
                                                      // At x = -2, column 0 gives 2 and shows source
                                                      // column 4.
                                                      return x - c.x < 7 && y - c.y < 5
                                                                 ? picture.At(x - c.x + 2, y - c.y + 1)
                                                                 : before.At(x, y);
                                                  })))
                << c.x;
        }
        Fast part;
        // An empty target takes the size of the rectangle, and the position 5, 5 has no effect.
        ASSERT_TRUE(MakeBuffer(format)->bCopyRect(kCrossedCorners, &part, 5, 5));
        EXPECT_TRUE(Shows(part, Picture::Of(7, 5, [&](uint32_t x, uint32_t y) { return picture.At(x + 2, y + 1); })));
    }
    const auto source = MakeBuffer(17, 8, k8Bit);
    // The rectangle must lie within the source, here 17 wide. Another buffer as target must hold
    // it whole (5 + 7 exceeds 11) and match in precision and channel order.
    EXPECT_FALSE(source->bCopyRect({0, 0, 18, 2}, nullptr, 0, 0));
    EXPECT_FALSE(source->bCopyRect(kCrossedCorners, MakeBuffer(11, 7, k8Bit).get(), 5, 0));
    EXPECT_FALSE(source->bCopyRect(kCrossedCorners, MakeBuffer(11, 7, k16Bit).get(), 0, 0));
    EXPECT_FALSE(source->bCopyRect(kCrossedCorners, MakeBuffer(11, 7, k8Bit, 6).get(), 0, 0));
}

TEST(FastCanvas, ReshapingKeepsTheRunOfPixels) {
    constexpr struct {
        uint32_t fromWidth, width, height;
        bool keepsPlane;
    } kCases[] = {{32, 16, 16, true}, {17, 17, 7, true}, {17, 17, 2, false}, {32, 31, 8, false}, {17, 32, 4, false}};
    for (const auto& c : kCases) {
        // The clone holds on to the first plane, so comparing pointers later tells whether the
        // reshape kept that plane or made a new one.
        const auto buffer = MakeBuffer(c.fromWidth, 8, k8Bit), holder = buffer->poClone(Fast::kCloneShare);
        Picture picture = ReadPicture(*buffer);
        // One more column needs more pixels than the buffer has: 33 x 8 = 264 against 256.
        EXPECT_FALSE(buffer->bReshape(c.fromWidth + 1, 8));
        ASSERT_TRUE(buffer->bReshape(c.width, c.height));
        // The model keeps its samples and only changes its sides, so pixel i of the run stays
        // pixel i. Fewer pixels than before simply leave the end of the run unused.
        picture.width = c.width;
        picture.height = c.height;
        EXPECT_TRUE(Shows(*buffer, picture));
        EXPECT_EQ(buffer->poGetPlane(0) == holder->poGetPlane(0), c.keepsPlane);
    }
}

/// A flat colour whose chroma lies only where that of the model does.
Fast::Ptr MakeSubsampled(const Fast::SFormat& format, const Pixel& colour) {
    auto buffer = MakeBuffer(format);
    const bool halvesRows = Fast::nGetColorFamily(format.nColorModel) == GxColorModel::kFamily420;
    WritePicture(*buffer, Picture::Of(format.nWidth, format.nHeight, [&](uint32_t x, uint32_t y) {
        // Chroma belongs to even rows as stored, not as seen: in a bottom-up buffer of 8 rows, the
        // row seen last is stored row 0.
        const uint32_t row = format.bBottomUp ? format.nHeight - 1 - y : y;
        // Pixels without chroma of their own get zeros there, so an operation that picks up chroma
        // from the wrong place shows it.
        return x % 2 || (halvesRows && row % 2) ? Pixel{colour[0], 0, 0, colour[3]} : colour;
    }));
    return buffer;
}

TEST(FastGeometry, SubsampledChromaStaysWithItsPixels) {
    using Work = std::function<bool(Fast::Ptr&)>;
    const auto mirror = [](uint32_t vertical, uint32_t horizontal) -> Work {
        return [=](Fast::Ptr& buffer) { return buffer->bMirror(vertical, horizontal); };
    };
    const auto resize = [](uint32_t width, uint32_t height, uint32_t filter) -> Work {
        return [=](Fast::Ptr& buffer) { return buffer->bResize(width, height, filter, filter); };
    };
    // Many of these shift pixels between even and odd places. Reshaping 8 columns to 7 moves pixel
    // 7, which had no chroma of its own, to column 0 of the next row, where chroma is needed. Each
    // work takes the pointer itself, so that one of them can put an empty target in the buffer's
    // place and copy into that.
    const Work works[] = {
        mirror(0, 2),
        mirror(2, 0),
        mirror(3, 3),
        resize(7, 3, 3),
        resize(9, 5, 4),
        resize(20, 17, 4),
        resize(4, 4, 2),
        [](Fast::Ptr& buffer) {
            return buffer->bCopyRect({1, 0, 6, 5}, nullptr, 2, 1);
        },
        [](Fast::Ptr& buffer) {
            return buffer->bCopyRect({0, 0, 5, 5}, nullptr, 0, 1);
        },
        [](Fast::Ptr& buffer) {
            auto part = std::make_unique<Fast>();
            buffer.swap(part);
            return part->bCopyRect({1, 1, 6, 5}, buffer.get(), 0, 0);
        },
        [](Fast::Ptr& buffer) { return buffer->bResizeCanvas(6, 6); },
        [](Fast::Ptr& buffer) { return buffer->bReshape(7, 7); },
        [](Fast::Ptr& buffer) { return buffer->bReshape(4, 15); },
    };
    for (const uint32_t model : {4, 5, 9, 10})
        for (const uint32_t precision : {k8Bit, k10Bit, k16Bit})
            for (const bool planar : {false, true})
                for (const bool bottomUp : {false, true}) {
                    if (!planar && model > 5) continue;
                    // Both chroma values are far from zero and differ from each other, so lost or
                    // swapped chroma cannot pass. For 8 bits the colour is 51, 153, 204, 255.
                    const Pixel colour = {FullScale(precision) / 5, FullScale(precision) * 3 / 5,
                                          FullScale(precision) * 4 / 5, FullScale(precision)};
                    const uint32_t order = model > 5 ? GxChannelOrder::kBGR : GxChannelOrder::kBGRA;
                    for (const Work& work : works) {
                        Fast::Ptr buffer = MakeSubsampled({8, 8, planar, precision, model, order, bottomUp}, colour);
                        ASSERT_TRUE(work(buffer));
                        EXPECT_EQ(buffer->GetFormat().nColorModel, model);
                        // Converting to packed pixels with full chroma spreads the stored chroma
                        // over its neighbours. Only then can each pixel be compared with the flat
                        // colour.
                        ASSERT_TRUE(buffer->bSetPlanar(false) && buffer->bSetColorModel(GxColorModel::kYCbCrA));
                        const Fast::SFormat& format = buffer->GetFormat();
                        EXPECT_TRUE(Shows(
                            *buffer,
                            Picture::Of(format.nWidth, format.nHeight, [&](uint32_t, uint32_t) { return colour; }), 1))
                            << "work " << &work - works << ", model " << model << ", precision " << precision
                            << ", planar " << planar << ", bottom up " << bottomUp;
                    }
                }
}

// Makes three planes without alpha, a layout that bMosaic accepts without its last argument.
Fast::Ptr MakeFlat(uint32_t width, uint32_t height, uint32_t precision, const Pixel& colour) {
    auto buffer = MakeBuffer({width, height, true, precision, GxColorModel::kRGB, GxChannelOrder::kRGB});
    WritePicture(*buffer, Picture::Of(width, height, [&](uint32_t, uint32_t) { return colour; }));
    return buffer;
}

TEST(FastMosaic, TakesEachSampleFromItsSitesPlane) {
    // The letters name the colours of a 2 x 2 cell row by row. Patterns count from 1, so entry 0
    // is only a filler.
    constexpr const char* kSites[] = {"", "GBRG", "BGGR", "RGGB", "GRBG"};
    for (uint32_t pattern = 1; pattern <= 4; ++pattern) {
        ForEachKindOfBuffer(3, [&](const Fast::SFormat& format) {
            const auto buffer = MakeBuffer(format);
            const Picture picture = ReadPicture(*buffer);
            // Four channels are refused unless the last argument is set, and even then only planes
            // are accepted. The middle argument alternates with the pattern and must make no
            // difference to the result.
            EXPECT_FALSE(buffer->bMosaic(pattern, false, false));
            ASSERT_EQ(buffer->bMosaic(pattern, pattern % 2, true), format.bPlanar);
            if (!format.bPlanar) return;
            EXPECT_TRUE(Shows(*buffer, Picture::Of(format.nWidth, 3, [&](uint32_t x, uint32_t y) {
                // The place of the letter in "RGB" is the channel to take: with GBRG, column 1 of
                // row 0 is B, so channel 2. The result has a single channel, and the others read
                // as 0.
                return Pixel{picture.At(x, y)[std::string_view("RGB").find(kSites[pattern][y % 2 * 2 + x % 2])]};
            })));
            // A buffer that is already a mosaic accepts its own pattern again but not another one;
            // pattern % 4 + 1 is the next, with 1 after 4.
            EXPECT_TRUE(buffer->bMosaic(pattern, false, false));
            EXPECT_FALSE(buffer->bMosaic(pattern % 4 + 1, false, false));
        });
    }
}

TEST(FastMosaic, TheDraftGivesAFlatColourBack) {
    constexpr struct {
        uint32_t precision, width, height, vertical, horizontal;
        bool planar, half;
    } kCases[] = {{k8Bit, 130, 6, 0, 0, false, false},
                  {k12Bit, 66, 4, 3, 0, true, false},
                  {k8Bit, 2, 2, 3, 3, false, true},
                  {k16Bit, 18, 4, 0, 3, true, true},
                  {kFloat, 129, 5, 3, 0, false, true}};
    for (uint32_t pattern = 1; pattern <= 4; ++pattern) {
        for (const auto& c : kCases) {
            // Twelve bits stay twelve; the other precisions come out as eight.
            const uint32_t result = c.precision == k12Bit ? k12Bit : k8Bit;
            Pixel colour = {0.75, 0.25, 0.125, 1}, expected;
            for (size_t i = 0; i < 4; ++i) {
                // The colour is first rounded to the precision of the buffer and then converted
                // on, so the expected value carries the same two roundings as the samples.
                colour[i] = ConvertSample(colour[i], kFloat, c.precision);
                expected[i] = ConvertSample(colour[i], c.precision, result);
            }
            const auto buffer = MakeFlat(c.width, c.height, c.precision, colour);
            // Mirroring changes which colour lies at which site, so the draft gives the flat
            // colour back only if it follows the flags and moved pixels.
            ASSERT_TRUE(buffer->bMosaic(pattern, true, false) && buffer->bMirror(c.vertical, c.horizontal));
            ASSERT_TRUE(buffer->bDeBayerDraft(c.planar, c.half));
            EXPECT_EQ(buffer->GetFormat().bPlanar, c.planar);
            // Halving makes one pixel of each 2 x 2 cell and drops an odd rest: 129 x 5 becomes 64
            // x 2.
            EXPECT_TRUE(Shows(*buffer, Picture::Of(c.width >> c.half, c.height >> c.half,
                                                   [&](uint32_t, uint32_t) { return expected; })))
                << "pattern " << pattern << ", width " << c.width;
        }
    }
    // Two of these have a side too short for a 2 x 2 cell, and the third an odd width without
    // halving. The refused call must leave the raw samples as they were.
    for (const auto& [width, height] : {std::pair{1, 4}, {4, 1}, {5, 4}}) {
        const auto buffer = MakeFlat(width, height, k16Bit, {1, 2, 3});
        ASSERT_TRUE(buffer->bMosaic(3, false, false));
        const Picture raw = ReadPicture(*buffer);
        EXPECT_FALSE(buffer->bDeBayerDraft(false, false));
        EXPECT_TRUE(Shows(*buffer, raw));
    }
}

} // namespace
} // namespace FastGeometryTest
