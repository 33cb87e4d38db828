/*
 * Tests blitting, resampling by a 2D transformation and the recursive Gaussian blur against slow
 * models that are easy to verify. Noise and RandomFloats yield the same values for the same size
 * on each call, so a test can make a picture anew to prove that the first one was not altered. The
 * picture tests go through ExpectPicture, which asks a model for the expected pixel at each
 * destination position. The blur tests work on bare float planes instead, with strides in bytes,
 * and compare with a Gaussian, with SlowBlur or between kernel variants.
 */
#include "../support/KernelTesting.h"
#include "../support/SlowResampler.h"
#include "cpu_transform/BlurKernels.h"
#include "cpu_transform/GxFrameTransform.h"
#include "cpu_transform/GxGaussianBlur.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "services/Gx2DTransformation.h"

#include <cmath>
#include <numbers>
#include <numeric>

namespace TransformTest {
using namespace GxFormat;
using namespace test_support;
using namespace Tinctora;

namespace {

using Buffer = CGxComplexFrameBuffer;
using Floats = std::vector<float>;

constexpr SGxFrameBufferFormat kFloats(kRGBA, kFloat, kOrderRGB, false, true), kFloatsUpward(kRGBA, kFloat, kOrderRGB),
    kHalves(kRGBA, kHalf, kOrderBGR);

// Multiples of 1/256 below 1 fit exactly into half and single floats, which is why pictures of
// different precision can be compared with a tolerance of 0.
Floats RandomFloats(size_t count) {
    Floats floats;
    for (const uint8_t byte : RandomBytes(count)) floats.push_back(byte / 256.0f);
    return floats;
}

std::unique_ptr<Buffer> Noise(uint32_t width, uint32_t height, const SGxFrameBufferFormat& format) {
    auto picture = Buffer::poCreate(width, height, format);
    const Floats values = RandomFloats(4 * width * height);
    for (uint32_t y = 0; y < height; ++y) picture->WritePixelsFloat(y, 0, width, &values[4 * width * y]);
    return picture;
}

// Positions outside the picture give transparent black, the padding that blits and transformations
// must produce. The coordinates have 64 bits so that a position plus an offset of INT32_MAX does
// not overflow.
ExactPixel PixelAt(const Buffer& picture, int64_t x, int64_t y) {
    float p[4] = {};
    if (x >= 0 && y >= 0 && x < picture.nGetWidth() && y < picture.nGetHeight()) picture.GetPixelFloat(x, y, p);
    return {p[0], p[1], p[2], p[3]};
}

void ExpectPicture(const Buffer& picture, double tolerance, const std::function<ExactPixel(int64_t, int64_t)>& model) {
    for (uint32_t y = 0; y < picture.nGetHeight(); ++y) {
        for (uint32_t x = 0; x < picture.nGetWidth(); ++x) {
            const ExactPixel actual = PixelAt(picture, x, y), expected = model(x, y);
            for (int c = 0; c < 4; ++c) ASSERT_NEAR(actual[c], expected[c], tolerance) << x << ", " << y;
        }
    }
}

// The offset is the source position that lands on the destination's pixel (0, 0). With {4, -3},
// destination pixel (0, 3) shows source pixel (4, 0), and the three rows before it are
// transparent.
void ExpectShifted(const Buffer& picture, const Buffer& source, GxPoint offset) {
    ExpectPicture(picture, 0, [&](int64_t x, int64_t y) { return PixelAt(source, x + offset[0], y + offset[1]); });
}

TEST(Blit, CropsAndPadsWithTransparentBlack) {
    const auto source = Noise(9, 6, kHalves), untouched = Noise(7, 8, kFloats);
    // For the 9 x 6 source and the 7 x 8 destination, {9, 0}, {-7, 0} and {0, 6} are the first
    // offsets without any overlap. The last one would overflow 32-bit sums of offset and size.
    for (const GxPoint offset : {GxPoint{0, 0}, {4, -3}, {-2, 2}, {9, 0}, {-7, 0}, {0, 6}, {INT32_MIN, INT32_MAX}}) {
        Buffer destination(*untouched), itself(*source);
        ASSERT_TRUE(GxBlitOffset(*source, offset, destination));
        ExpectShifted(destination, *source, offset);
        // Source and destination are the same object here, so pixels must not be overwritten
        // before they have been read.
        ASSERT_TRUE(GxBlitOffset(itself, offset, itself));
        ExpectShifted(itself, *source, offset);
    }
    // The destinations were copies of this frame, and writing to them must not show through.
    ExpectShifted(*untouched, *Noise(7, 8, kFloats), {0, 0});
}

TEST(Blit, CentresTowardZeroAsDoesATransformationThatDoesNothing) {
    // The two turns cancel, perhaps up to rounding. The result still has to be an exact copy,
    // although centring an odd difference in size would otherwise fall on half pixels and blend
    // neighbours.
    CGx2DTransformation thereAndBack;
    thereAndBack.Rotate(0.5);
    thereAndBack.Rotate(-0.5);
    const auto source = Noise(9, 6, kFloatsUpward);
    // Half the difference in size is cut toward zero: (9 - 6) / 2 gives 1 and (6 - 9) / 2 gives
    // -1, where rounding down would give -2.
    const std::pair<GxPoint, GxPoint> sizesAndOffsets[] = {{{6, 9}, {1, -1}}, {{12, 3}, {-1, 1}}, {{9, 6}, {0, 0}}};
    for (const auto& [size, offset] : sizesAndOffsets) {
        const auto blitted = Noise(size[0], size[1], kHalves), transformed = Noise(size[0], size[1], kFloats);
        ASSERT_TRUE(GxBlitCentered(*source, *blitted));
        ASSERT_TRUE(GxTransformCentered(thereAndBack, *source, *transformed));
        ExpectShifted(*blitted, *source, offset);
        ExpectShifted(*transformed, *source, offset);
    }
}

TEST(Transform, EqualsASlowResampler) {
    struct Case {
        GxVector2 scale;
        double angle;
        GxVector2 move;
        GxPoint offset;
        SGxFrameBufferFormat from, to;
    };
    // Covers shifts by fractions, shrinking, growing, mirroring and turning, each with its own
    // formats or offset. The last case squeezes 29 columns into 29 * 0.05 = 1.45 destination
    // pixels.
    const Case cases[] = {
        {{1, 1}, 0, {2.25, -1.5}, {0, 0}, kFloats, kFloats},    {{0.5, 0.3}, 0, {}, {3, 1}, kFloatsUpward, kFloats},
        {{2, 3}, 0.4, {1, 2}, {-2, 4}, kFloats, kFloatsUpward}, {{-1, 1}, 0, {}, {0, 0}, kFloats, kHalves},
        {{0.7, 1.2}, -2, {-3, 0.5}, {5, -1}, kHalves, kFloats}, {{0.05, 1}, 0, {}, {0, 0}, kFloats, kFloats},
    };
    constexpr int kSourceWidth = 29, kSourceHeight = 14, kWidth = 21, kHeight = 17;
    for (const Case& c : cases) {
        CGx2DTransformation transformation;
        transformation.Scale(c.scale);
        transformation.Rotate(c.angle);
        transformation.Translate(c.move);
        const auto source = Noise(kSourceWidth, kSourceHeight, c.from), whole = Noise(kWidth + 2, kHeight, c.to);
        Buffer destination(*whole);
        // Cuts one column off each side, so the destination's rows begin inside the rows of a
        // wider picture.
        destination.bCrop({1, 0, kWidth + 1, kHeight});
        ASSERT_TRUE(GxTransformBlit(transformation, *source, c.offset, destination));

        const SlowResampler slow = {[&](int x, int y) { return PixelAt(*source, x, y); },
                                    kSourceWidth,
                                    kSourceHeight,
                                    6,
                                    c.scale[0],
                                    c.scale[1]};
        /// How much of a pixel that is `length` long lies between 0 and `size`.
        const auto covered = [](double centre, double length, double size) {
            // With centre 0.25 and length 2, the pixel reaches from -0.75 to 1.25; 1.25 of it lies
            // inside, which gives 0.625. The outer maximum turns a pixel that lies wholly outside
            // into 0 instead of a negative share.
            return std::max(std::min(centre + length / 2, size) - std::max(centre - length / 2, 0.0), 0.0) / length;
        };
        ExpectPicture(destination, 6e-3, [&](int64_t i, int64_t j) {
            // The model goes backward from a destination pixel to the source. It undoes the
            // translation, then the rotation, then the scale, the reverse of the order in which
            // they were added, all relative to the destination's middle.
            const double x = i + 0.5 - kWidth / 2.0 - c.move[0], y = j + 0.5 - kHeight / 2.0 - c.move[1];
            double u = (x * std::cos(c.angle) + y * std::sin(c.angle)) / c.scale[0];
            double v = (y * std::cos(c.angle) - x * std::sin(c.angle)) / c.scale[1];
            // The vertical offset counts from the last row. With offset 0 and scale 1, the last
            // destination row has y = 8 and v = 8 + 14 - 8.5 = 13.5, the centre of the last source
            // row.
            u += c.offset[0] + kWidth / 2.0, v += kSourceHeight - c.offset[1] - kHeight / 2.0;
            // Pixel centres lie at halves in u and v but at whole numbers for the resampler.
            ExactPixel pixel = slow.At(u - 0.5, v - 0.5);
            // Edges fade by the share of the destination pixel that the source covers. At scale
            // 0.05 such a pixel is 20 source pixels long. Alpha is scaled along with the colours.
            for (double& channel : pixel)
                channel *= covered(u, 1 / std::abs(c.scale[0]), kSourceWidth) *
                           covered(v, 1 / std::abs(c.scale[1]), kSourceHeight);
            return pixel;
        });
        // The destination began as a copy of this picture, which must have kept its own pixels.
        ExpectShifted(*whole, *Noise(kWidth + 2, kHeight, c.to), {0, 0});
    }
}

TEST(Transform, KeepsTheEdgesOpaqueAndThePixelCentresInPlace) {
    const struct {
        GxPoint from, to;
        int quarterTurns;
        double share = 1; ///< of the destination that is filled, in its middle
    } cases[] = {{{64, 40}, {32, 20}, 0},      {{33, 21}, {100, 64}, 0},      {{101, 57}, {50, 29}, 0},
                 {{640, 3}, {41, 9}, 0},       {{9, 9}, {400, 2}, 0},         {{30, 17}, {51, 90}, 1},
                 {{45, 20}, {45, 20}, 2},      {{31, 16}, {16, 31}, 3},       {{29, 14}, {21, 14}, 2},
                 {{64, 40}, {64, 40}, 0, 0.5}, {{21, 35}, {84, 140}, 0, 0.5}, {{1, 1}, {7, 5}, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << &c - cases);
        const bool isTurned = c.quarterTurns % 2;
        // These are the filled lengths along the source's axes, so an odd number of quarter turns
        // swaps them. For 30 x 17 into 51 x 90 they are 90 and 51, and both scales become 3.
        const double filled[] = {c.to[isTurned] * c.share, c.to[!isTurned] * c.share};
        // The half turns run without scaling, and one of them crops 29 columns to 21. The
        // gradients then do not span the destination, so just blue and alpha are checked.
        const bool keepsSize = c.quarterTurns == 2;
        CGx2DTransformation transformation;
        if (!keepsSize) transformation.Scale({filled[0] / c.from[0], filled[1] / c.from[1]});
        transformation.Rotate(c.quarterTurns * std::numbers::pi / 2);

        // Red and green grow from 0 at one edge to 1 at the other, blue is flat.
        const auto source = Buffer::poCreate(c.from[0], c.from[1], kFloats);
        for (int y = 0; y < c.from[1]; ++y)
            for (int x = 0; x < c.from[0]; ++x) {
                const float pixel[] = {(x + 0.5f) / c.from[0], (y + 0.5f) / c.from[1], 0.75f, 1};
                source->WritePixelsFloat(y, x, 1, pixel);
            }
        // Starts as noise, so pixels outside the filled part pass only if the transformation
        // clears them.
        const auto destination = Noise(c.to[0], c.to[1], kFloats);
        ASSERT_TRUE(GxTransformCentered(transformation, *source, *destination));

        for (int j = 0; j < c.to[1]; ++j) {
            for (int i = 0; i < c.to[0]; ++i) {
                double u = (i + 0.5) / c.to[0] - 0.5, v = (j + 0.5) / c.to[1] - 0.5;
                // Each step takes back a quarter turn about the middle: (0.4, 0.1) becomes (0.1,
                // -0.4).
                for (int turn = 0; turn < c.quarterTurns; ++turn) std::swap(u, v), v = -v;
                // With a share of 0.5, a point 0.3 from the middle becomes 0.3 / 0.5 + 0.5 = 1.1,
                // which is outside.
                u = u / c.share + 0.5, v = v / c.share + 0.5;
                const bool isInside = u > 0 && u < 1 && v > 0 && v < 1;
                const ExactPixel actual = PixelAt(*destination, i, j);
                ASSERT_NEAR(actual[2], isInside * 0.75, 1e-6) << i << ", " << j;
                ASSERT_NEAR(actual[3], isInside, 1e-6) << i << ", " << j;
                if (!isInside || keepsSize) continue;
                // The sharp filter bends a slope a little, and more where it ends.
                const auto expectPlace = [&](double place, double expected, double pixels) {
                    // The tolerance is counted in pixels of the coarser side. For 64 columns
                    // shrunk to 32 it is 0.1 / 32, or 0.6 / 32 within two pixels of an edge.
                    const bool isAtEdge = std::min(expected, 1 - expected) * pixels < 2;
                    ASSERT_NEAR(place, expected, (isAtEdge ? 0.6 : 0.1) / pixels) << i << ", " << j;
                };
                expectPlace(actual[0], u, std::min<double>(c.from[0], filled[0]));
                expectPlace(actual[1], v, std::min<double>(c.from[1], filled[1]));
            }
        }
    }
}

TEST(Transform, WorksInPlace) {
    CGx2DTransformation turn;
    turn.Rotate(1);
    const auto picture = Noise(12, 12, kFloats), expected = Noise(12, 12, kFloats);
    // Must run first, because the next call overwrites the picture that both start from.
    ASSERT_TRUE(GxTransformCentered(turn, *picture, *expected));
    ASSERT_TRUE(GxTransformCentered(turn, *picture, *picture));
    ExpectShifted(*picture, *expected, {0, 0});
}

TEST(Transform, VanishingAndEndlessMappingsAreTransparent) {
    // The scale 0.05 leaves ten columns half a destination pixel wide, and even that has to
    // vanish. Zero, NaN, infinite and huge values must still return success and clear the noise in
    // the destination.
    const std::pair<GxVector2, GxVector2> scalesAndMoves[] = {
        {{0, 1}, {}}, {{1, 1e-12}, {}}, {{0.05, 1}, {}}, {{NAN, 2}, {}}, {{2, 2}, {INFINITY, 0}}, {{2, 2}, {0, 1e20}}};
    for (const auto& [scale, move] : scalesAndMoves) {
        CGx2DTransformation transformation;
        transformation.Scale(scale);
        transformation.Translate(move);
        const auto destination = Noise(10, 5, kFloats);
        ASSERT_TRUE(GxTransformCentered(transformation, *Noise(10, 5, kFloats), *destination));
        // An empty buffer stands for an endless transparent picture, since PixelAt gives
        // transparent black outside of it.
        ExpectShifted(*destination, Buffer(), {0, 0});
    }
}

// Blurs its own copy in place, so the caller's plane stays as it was. The height follows from the
// size, which must be a multiple of the width.
Floats Blurred(Floats plane, int width, double sigma, unsigned flags) {
    GxRecursiveGaussianBlur(plane.data(), 4 * width, plane.data(), 4 * width, width, plane.size() / width, sigma,
                            flags);
    return plane;
}

TEST(Blur, SpreadsAPointLikeAGaussian) {
    // The point lies at least 61 pixels from each edge, about six times the largest sigma, so the
    // handling of edges hardly affects the result.
    constexpr int kWidth = 131, kHeight = 127, kX = 66, kY = 61;
    Floats point(kWidth * kHeight);
    point[kY * kWidth + kX] = 1;
    for (const double sigma : {1.0, 2.5, 10.0}) {
        for (const unsigned flags : {kGxBlurRows, kGxBlurColumns, kGxBlurRows | kGxBlurColumns}) {
            const auto along = [&](unsigned flag, int distance) -> double {
                // An axis that is not blurred keeps the point as it is, with factor 1 at distance
                // 0 and 0 elsewhere.
                if (!(flags & flag)) return distance == 0;
                return std::exp(-distance * distance / (2 * sigma * sigma)) / (sigma * std::sqrt(2 * std::numbers::pi));
            };
            // A fraction of the peak, because the recursion only approximates a Gaussian. For
            // sigma 2.5 along one axis the peak is about 0.16 and the tolerance about 0.0064.
            const double tolerance = along(kGxBlurRows, 0) * along(kGxBlurColumns, 0) * (flags == 3 ? 0.06 : 0.04);
            const Floats plane = Blurred(point, kWidth, sigma, flags);
            for (int i = 0; i < kWidth * kHeight; ++i)
                ASSERT_NEAR(plane[i], along(kGxBlurRows, i % kWidth - kX) * along(kGxBlurColumns, i / kWidth - kY),
                            tolerance)
                    << "sigma " << sigma << ", flags " << flags;
            // Blurring spreads the point's weight but must neither add to it nor lose any.
            EXPECT_NEAR(std::accumulate(plane.begin(), plane.end(), 0.0), 1, 3e-3);
        }
    }
}

/// The mean by the recursion's impulse response, a damped wave.
std::vector<double> SlowBlur(const std::vector<double>& plane, int length, int step, double sigma) {
    const auto response = [=](int distance) {
        const double t = std::abs(distance) / sigma;
        return (0.9629 * std::cos(0.8448 * t) + 1.942 * std::sin(0.8448 * t)) * std::exp(-1.26 * t);
    };
    std::vector<double> blurred(plane.size());
    for (int i = 0; i < int(plane.size()); ++i) {
        double sum = 0;
        // The position along the blurred line. For a width of 37, element 80 is at 80 % 37 = 6 in
        // its row (step 1) and at 80 / 37 = 2 in its column (step 37).
        for (int k = 0, at = i / step % length; k < length; ++k) {
            blurred[i] += plane[i + (k - at) * step] * response(k - at);
            sum += response(k - at);
        }
        // Divides by the weights that fell inside the plane, so edges are a mean of existing
        // pixels and do not darken.
        blurred[i] /= sum;
    }
    return blurred;
}

TEST(Blur, OfAnEvenPlaneChangesNothing) {
    // The sigmas run from far below one pixel to far beyond the largest plane, where a recursion
    // in single precision could drift.
    for (const auto& [width, height] : {GxPoint{1, 1}, {7, 2}, {64, 40}, {333, 50}})
        for (const double sigma : {0.02, 0.7, 3.0, 30.0, 300.0, 5000.0})
            for (const float value : Blurred(Floats(width * height, 1), width, sigma, 3))
                ASSERT_NEAR(value, 1, 3e-5) << width << " x " << height << ", sigma " << sigma;
}

TEST(Blur, EqualsAMeanOnPlanesOfAnyShapeAndStride) {
    for (const auto& [width, height] : {GxPoint{1, 1}, {1, 35}, {70, 3}, {37, 67}}) {
        const Floats plane = RandomFloats(width * height);
        const auto expected = SlowBlur(SlowBlur({plane.begin(), plane.end()}, width, 1, 3), height, width, 3);
        const Floats inPlace = Blurred(plane, width, 3, 3);
        for (size_t i = 0; i < plane.size(); ++i) ASSERT_NEAR(inPlace[i], expected[i], 1e-5);

        // Into rows that go upward and have a gap between them.
        for (const double sigma : {3.0, 0.0, -1.0, double{NAN}}) {
            const int step = width + 1;
            // The last row has no gap after it, so the buffer ends with that row's last pixel. The
            // gaps hold -1 and must still do so afterwards.
            Floats spaced(step * height - 1, -1);
            const GuardedBytes source(BytesOf(plane)), destination(BytesOf(spaced));
            // The destination pointer names the last row in memory and the stride is negative, so
            // the first source row is written there.
            GxRecursiveGaussianBlur(reinterpret_cast<float*>(source.data()), 4 * width,
                                    reinterpret_cast<float*>(destination.data()) + step * (height - 1), -4 * step,
                                    width, height, sigma, 3);
            for (size_t i = 0; i < plane.size(); ++i)
                spaced[(height - 1 - i / width) * step + i % width] = sigma > 0 ? inPlace[i] : plane[i];
            ASSERT_EQ(ValuesOf<float>(destination.Content()), spaced);
        }
        // The flag 4 asks for neither rows nor columns, so nothing may change.
        EXPECT_EQ(Blurred(plane, width, 3, 4), plane);
    }
}

TEST(Blur, EveryVariantGivesTheSameBits) {
    // Neither size is a multiple of 4, 8 or 16, so vector kernels also have to deal with a
    // remainder.
    constexpr size_t kWidth = 37, kHeight = 35;
    const auto run = [](GxBlurKernel kernel) {
        // The work area starts as NaN. A kernel that used it before writing it would yield NaN,
        // which does not even equal itself, and the comparison would fail.
        Floats plane = RandomFloats(kWidth * kHeight), work(nGxBlurWorkFloats(kWidth), NAN);
        const Floats gains = RandomFloats(kWidth);
        const SGxBlurPass pass = {plane.data(),
                                  4 * kWidth,
                                  plane.data(),
                                  4 * kWidth,
                                  kWidth,
                                  kHeight,
                                  {{0.2f, 0.1f}, {0.3f, -0.1f}, {-0.9f, 0.3f}},
                                  gains.data(),
                                  work.data()};
        kernel(&pass);
        return plane;
    };
    // The reference is the kernel that the family picks on this machine; each run starts again
    // from the same noise.
    for (const auto& family : {GxBlurRowsKernel, GxBlurColumnsKernel})
        ForEachVariant(family, [&](auto kernel) { EXPECT_EQ(run(kernel), run(family.pfnChoose())); });
}

} // namespace
} // namespace TransformTest
