/*
 * Checks half-float conversion, matrices, 2D transformations and rectangles against independent
 * references: the processor's own F16C instructions, OpenGL's matrix stack, and results worked out
 * by hand. Matrices act on row vectors, so a translation sits in the last row and the factor
 * written first acts first. The OpenGL tests need a live context before their first gl call and
 * read the current matrix back for the comparison. The rectangle tests walk through tables of
 * cases.
 */
#include "foundation/GxString.h"
#include "services/Gx2DTransformation.h"
#include "services/GxHalf.h"
#include "support/OpenGLContext.h"

#include <GL/gl.h>
#include <gtest/gtest.h>
#include <immintrin.h>

#include <bit>
#include <cfenv>
#include <cmath>
#include <random>

namespace GeometryTest {
void PrintTo(const CGxRect& r, std::ostream* out) {
    *out << r.left << ' ' << r.top << ' ' << r.right << ' ' << r.bottom;
}

namespace {

// The target attribute allows F16C in this function and the next without requiring it for the
// whole file, so both may run only after the test has asked the processor for it.
[[gnu::target("f16c")]] uint16_t ProcessorHalf(float value) { return _cvtss_sh(value, _MM_FROUND_TO_NEAREST_INT); }
[[gnu::target("f16c")]] float ProcessorFloat(uint16_t half) { return _cvtsh_ss(half); }
uint16_t Half(float value) { return GxFloatToHalf(std::bit_cast<uint32_t>(value)); }

TEST(HalfFloat, EqualsTheProcessorsAtEveryHalfAndAroundEveryStepButRoundsTiesAway) {
    if (!__builtin_cpu_supports("f16c")) GTEST_SKIP() << "this processor has no F16C";
    for (const uint16_t sign : {0x0000, 0x8000}) {
        for (uint16_t magnitude = 0; magnitude < 0x7C00; ++magnitude) {
            const uint16_t half = sign | magnitude;
            const float value = ProcessorFloat(half);
            // Beyond the largest finite half, 65504, the processor would return infinity, and no
            // midpoint could be formed. 65536 is the value the next step would have, which makes
            // the last tie 65520.
            const float next = magnitude == 0x7BFF ? std::copysign(65536.f, value) : ProcessorFloat(half + 1);
            const float tie = (value + next) / 2;
            // The probes are the half itself and the floats directly below and above the tie,
            // where both roundings must agree. The processor keeps a negative zero as 0x8000 while
            // the engine returns 0, so that one result is mapped.
            for (const float probe : {value, std::nextafter(tie, value), std::nextafter(tie, next)})
                ASSERT_EQ(Half(probe), ProcessorHalf(probe) == 0x8000 ? 0 : ProcessorHalf(probe)) << probe;
            // The processor rounds ties to even, so it cannot serve as the reference here. Adding
            // 1 to the bits gives the next larger magnitude for either sign, and turns 0x7BFF into
            // infinity, 0x7C00.
            ASSERT_EQ(Half(tie), half + 1) << tie;
        }
    }
}

TEST(HalfFloat, KeepsInfinityAndNaNAndRaisesOverflowOnlyForFiniteNumbers) {
    // The first two inputs are 65520 less one float step, and 65520 itself, the point from which
    // the result is infinite. 0xFF800001 has only its lowest NaN bit set; plain truncation would
    // drop it and leave an infinity, hence the expected 0xFC01.
    constexpr struct {
        uint32_t bits;
        uint16_t half;
        bool overflows;
    } kCases[] = {
        {0x477FEFFF, 0x7BFF, false}, {0x477FF000, 0x7C00, true},  {0xFF7FFFFF, 0xFC00, true},
        {0xFF800000, 0xFC00, false}, {0x7FFFFFFF, 0x7FFF, false}, {0xFF800001, 0xFC01, false},
        {0x80000001, 0x0000, false},
    };
    for (const auto& c : kCases) {
        // The flag is sticky, so one overflowing case would otherwise show up in those after it.
        std::feclearexcept(FE_OVERFLOW);
        EXPECT_EQ(GxFloatToHalf(c.bits), c.half) << std::hex << c.bits;
        EXPECT_EQ(std::fetestexcept(FE_OVERFLOW) != 0, c.overflows) << std::hex << c.bits;
    }
    EXPECT_EQ(GxHalfOverflow(), INFINITY);
}

template <size_t N>
void ExpectNear(const double (&actual)[N][N], const double (&expected)[N][N], double tolerance = 1e-9) {
    for (size_t i = 0; i < N * N; ++i)
        EXPECT_NEAR(actual[i / N][i % N], expected[i / N][i % N], tolerance) << "value " << i;
}

template <class Matrix>
void CheckAlgebra() {
    std::mt19937 random(5);
    const auto any = [&random] {
        Matrix matrix;
        for (auto& row : matrix.m)
            for (double& value : row) value = std::uniform_real_distribution(-3.0, 3.0)(random);
        return matrix;
    };
    for (int round = 0; round < 100; ++round) {
        Matrix a = any(), b = any(), inverse = a, square = a, product = a.Multiply(b);
        ASSERT_TRUE(inverse.bInvert());
        ExpectNear(a.Multiply(inverse).m, Matrix().m);
        // The argument is the very matrix being overwritten, so the operator must not read
        // elements it has already replaced.
        square *= square;
        EXPECT_EQ(square, a.Multiply(a));
        // Transposing a product reverses its factors, so the transposed a times b must equal b
        // transposed times a transposed.
        for (Matrix* matrix : {&a, &b, &product}) matrix->Transpose();
        EXPECT_EQ(product, b.Multiply(a));
    }
}

template <class Matrix>
bool Inverts(double determinant) {
    Matrix matrix;
    // The default matrix is the identity, so this single diagonal element is also the determinant.
    matrix.m[0][0] = determinant;
    const bool inverted = matrix.bInvert();
    // After a refusal the matrix must not hold a half-made inverse: its cofactor at this place
    // would be the tiny determinant instead of 1.
    EXPECT_TRUE(inverted || matrix.m[1][1] == 1);
    return inverted;
}

TEST(Matrix, TimesItsInverseIsTheIdentityUnlessTheDeterminantIsTooSmall) {
    CheckAlgebra<CGx3x3Matrix>();
    CheckAlgebra<CGx4x4Matrix>();
    // The sign does not matter, only the size. NaN needs its own case because every ordering
    // comparison with it is false, so a check for "too small" alone would let it pass.
    EXPECT_TRUE(Inverts<CGx3x3Matrix>(-1e-6));
    EXPECT_FALSE(Inverts<CGx3x3Matrix>(1e-7));
    EXPECT_FALSE(Inverts<CGx3x3Matrix>(NAN));
    EXPECT_TRUE(Inverts<CGx4x4Matrix>(-2e-9));
    EXPECT_FALSE(Inverts<CGx4x4Matrix>(1e-9));
    EXPECT_FALSE(Inverts<CGx4x4Matrix>(NAN));
}

TEST(Matrix, GivesUpItsScaleTranslationAndColumnSums) {
    CGx4x4Matrix matrix;
    matrix.SetBasis({3, 4, 0}, {0, 0, 2});
    // The outer rows are the two arguments brought to length 1, and the middle row is the cross
    // product of the first with the second.
    ExpectNear(matrix.m, {{0.6, 0.8, 0, 0}, {0.8, -0.6, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}});

    matrix = CGx4x4Matrix({3, 2, 0}, {0, 0, 0}, {-3, 0, 4});
    matrix.AddTranslation({1, 1, 1});
    matrix.AddTranslation({-1, 1, 3});
    // Neither this call nor the next touches the translation, which stays at the sum of both
    // additions, 0, 2, 4. The first row goes from 3, 2, 0 to 1.5, 2, 0 and then 3, 4, 0.
    matrix.ScaleColumns({0.5, 1, 0.5});
    matrix.ScaleLinear(2);
    GxVector3 out;
    CGx4x4Matrix balanced = matrix;
    // Column 0 sums to 3 - 3 = 0 and is left undivided. Column 1 sums to 4 + 2 = 6, so its entries
    // become 4/6 and 2/6.
    balanced.GetColumnSums(out, true);
    EXPECT_EQ(out, (GxVector3{0, 6, 8}));
    ExpectNear(balanced.m, {{3, 4 / 6.0, 0, 0}, {0, 0, 0, 0}, {-3, 0, 0.5, 0}, {0, 2 / 6.0, 0.5, 1}});

    // The first pass only reads, so the second must find the same values before it takes them out.
    // The scale is the length of each row, and the row of length 0 must stay zero instead of being
    // divided.
    for (const bool takeAway : {false, true}) {
        matrix.GetColumnSums(out, false);
        matrix.GetScale(out, takeAway);
        EXPECT_EQ(out, (GxVector3{5, 0, 5}));
        matrix.GetTranslation(out, takeAway);
        EXPECT_EQ(out, (GxVector3{0, 2, 4}));
    }
    ExpectNear(matrix.m, {{0.6, 0.8, 0, 0}, {0, 0, 0, 0}, {-0.6, 0, 0.8, 0}, {0, 0, 0, 1}});
    out = {};
    EXPECT_EQ(GxNormalizeVector(out), 0);
    EXPECT_EQ(out, GxVector3());
}

CGx4x4Matrix CurrentGLMatrix() {
    CGx4x4Matrix matrix;
    // OpenGL stores columns one after another. Copied into rows, its matrix arrives transposed,
    // which is just the row-vector form used here.
    glGetDoublev(GL_MODELVIEW_MATRIX, matrix.m[0]);
    return matrix;
}

constexpr double kFloatPrecision = 1e-4;
constexpr double kDegree = M_PI / 180;

TEST(Matrix, MovesTurnsAndScalesAsOpenGLDoes) {
    const test_support::OpenGLContext context;
    // OpenGL applies the last call first.
    glTranslated(5, -7, 2);
    glScaled(1.5, 1.5, 1.5);
    glRotated(50, 0, 0, 1);
    glRotated(-20, 0, 1, 0);
    glRotated(10, 1, 0, 0);
    glScaled(2, 3, 4);
    // The steps run in the reverse order of the gl calls, since each product adds its factor on
    // the right and row vectors meet the left factor first.
    CGx4x4Matrix steps[6], all;
    steps[0].SetScale({2, 3, 4});
    steps[1].SetRotationX(10 * kDegree);
    steps[2].SetRotationY(-20 * kDegree);
    steps[3].SetRotationZ(50 * kDegree);
    steps[4].SetUniformScale(1.5);
    steps[5].SetTranslation({5, -7, 2});
    for (const CGx4x4Matrix& step : steps) all *= step;
    ExpectNear(all.m, CurrentGLMatrix().m, kFloatPrecision);
}

CGx2DTransformation ScaledTurnedAndMoved() {
    CGx2DTransformation transformation;
    // Unequal scales and a quarter turn expose a swapped order: (1, 1) scaled and then turned is
    // (-3, 2), but turned and then scaled is (-2, 3).
    transformation.Scale({2, 3});
    transformation.Rotate(90 * kDegree);
    transformation.Translate({5, 7});
    return transformation;
}

TEST(Transformation, AppliesItsStepsInOrderAndKnowsTheWayBack) {
    CGx2DTransformation first = ScaledTurnedAndMoved(), second, all;
    // Changes this small count as none, so the target must still call itself an identity
    // afterwards.
    second.Translate({1e-10, 0});
    second.Scale({1, 1 + 1e-10});
    second.Rotate(-1e-10);
    EXPECT_FALSE(all.bConcatenate(second));
    EXPECT_TRUE(all.isIdentity);

    first.crop.left.value = 8;
    second.Scale({10, 1});
    second.Rotate(180 * kDegree);
    EXPECT_TRUE(all.bConcatenate(first));
    // The result does not tell whether the step was applied: it is false here, yet the point below
    // has gone through both transformations.
    EXPECT_FALSE(all.bConcatenate(second));
    // (1, 1), scaled (2, 3), turned (-3, 2), moved (2, 9), scaled (20, 9), turned
    const GxVector3 point = all.forward.Transform({1, 1, 1});
    EXPECT_NEAR(point[0], -20, 1e-9);
    EXPECT_NEAR(point[1], -9, 1e-9);
    ExpectNear(all.forward.Multiply(all.inverse).m, CGx3x3Matrix().m);
    // Scales are multiplied per axis and angles added, without regard to the turn between them: 2
    // * 10, 3 * 1 and 90 + 180.
    EXPECT_EQ(all.scale, (GxVector2{20, 3}));
    EXPECT_DOUBLE_EQ(all.rotation, 270 * kDegree);

    all.SetIdentity();
    EXPECT_TRUE(all.isIdentity && all.forward == CGx3x3Matrix() && all.inverse == CGx3x3Matrix());
    // The crop came over from the first transformation and is not part of what SetIdentity resets.
    EXPECT_EQ(all.crop.left.value, 8);
}

TEST(Transformation, ReachesOpenGLsMatrixWithItsTranslationScaled) {
    const test_support::OpenGLContext context;
    const CGx2DTransformation transformation = ScaledTurnedAndMoved();
    // The factors 10 and 100 apply to the translation alone: 5 * 10 and 7 * 100.
    glTranslated(50, 700, 0);
    glRotated(90, 0, 0, 1);
    glScaled(2, 3, 1);
    const CGx4x4Matrix expected = CurrentGLMatrix();
    transformation.LoadGLMatrix({10, 100}, false);
    CGx2DTransformation().MultiplyGLMatrix({10, 100}, false);
    ExpectNear(CurrentGLMatrix().m, expected.m, kFloatPrecision);

    // The flag selects the inverse, so multiplying by the forward matrix afterwards must lead back
    // to the identity.
    transformation.LoadGLMatrix({1, 1}, true);
    transformation.MultiplyGLMatrix({1, 1}, false);
    ExpectNear(CurrentGLMatrix().m, CGx4x4Matrix().m, kFloatPrecision);

    // Spoils the current matrix first, so that loading an identity has to write it and cannot
    // simply be skipped.
    glScaled(2, 2, 2);
    CGx2DTransformation().LoadGLMatrix({10, 100}, true);
    EXPECT_EQ(CurrentGLMatrix(), CGx4x4Matrix());
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
}

TEST(Rect, GrowsMovesAndScales) {
    using enum EGxAlign;
    // The limits show that edges saturate: Include would set the bottom one past its point, and
    // ScaleUp would double it, but both stay at kMax.
    constexpr int32_t kMax = INT32_MAX, kMin = INT32_MIN;
    const struct {
        CGxRect before;
        void (*change)(CGxRect&);
        CGxRect after;
    } kCases[] = {
        {{5, 5, 10, 10}, [](CGxRect& r) { r.Unite({}); }, {0, 0, 10, 10}},
        {{5, 5, 5, 10},
         [](CGxRect& r) {
             // A rectangle without width is replaced by the argument, while the empty argument in
             // the case above still pulls in the corner 0, 0.
             r.Unite({7, 8, 9, 20});
         },
         {7, 8, 9, 20}},
        {{}, [](CGxRect& r) { r.Include(4, 6); }, {4, 6, 5, 7}},
        {{0, 0, 2, 2}, [](CGxRect& r) { r.Include(-3, kMax); }, {-3, 0, 2, kMax}},
        {{0, 0, 5, 5},
         [](CGxRect& r) {
             EXPECT_TRUE(r.bIntersect({4, -1, 9, 3}));
         },
         {4, 0, 5, 3}},
        {{0, 0, 5, 5},
         [](CGxRect& r) {
             // Rectangles that merely share an edge do not intersect, yet the rectangle still
             // becomes the empty overlap.
             EXPECT_FALSE(r.bIntersect({5, 1, 9, 9}));
         },
         {5, 1, 5, 5}},
        {{1, 1, 6, 4},
         [](CGxRect& r) {
             // The size is 5 by 3 and its halves are cut to 2 and 1, which gives 10 - 2 = 8 and 20
             // - 1 = 19.
             r.AlignTo({10, 20}, kCenter, kCenter);
         },
         {8, 19, 13, 22}},
        {{1, 1, 6, 4},
         [](CGxRect& r) {
             r.AlignTo({10, 20}, kRight, kBottom);
         },
         {5, 17, 10, 20}},
        {{1, 1, 6, 4},
         [](CGxRect& r) {
             // An alignment meant for the other axis acts like left or top.
             r.AlignTo({10, 20}, kBottom, kRight);
         },
         {10, 20, 15, 23}},
        {{1, 1, 6, 4},
         [](CGxRect& r) {
             r.AlignTo({10, 20}, kNone, kTop);
         },
         {1, 20, 6, 23}},
        {{-2, 8, 3, 12},
         [](CGxRect& r) {
             r.MoveInside({0, 0, 10, 10});
         },
         {0, 6, 5, 10}},
        {{-2, 3, 20, 13},
         [](CGxRect& r) {
             // A width of 22 cannot fit into 10, so the left edge goes to 0 and the size is kept.
             r.MoveInside({0, 0, 10, 10});
         },
         {0, 3, 22, 13}},
        {{0, 0, 16, 9},
         [](CGxRect& r) {
             // The width sets the factor, 640 / 16 = 40. The height becomes 360, which leaves 60
             // above and below.
             r.FitInto({100, 0, 740, 480});
         },
         {100, 60, 740, 420}},
        {{0, 0, 0, 9},
         [](CGxRect& r) {
             // Without a width there is no ratio to scale by, so the rectangle is only centred at
             // its own size.
             r.FitInto({100, 0, 740, 480});
         },
         {420, 236, 420, 245}},
        {{kMax - 2, 0, kMax, 1},
         [](CGxRect& r) {
             r.FitInto({0, 0, 100, 100});
         },
         {0, 25, 100, 75}},
        {{-3, 1, 7, 9}, [](CGxRect& r) { r.ScaleUp(false); }, {-4, 1, 10, 13}},
        {{kMin, 1, 7, kMax}, [](CGxRect& r) { r.ScaleUp(true); }, {kMin, 2, 14, kMax}},
        {{-3, 1, 7, 9}, [](CGxRect& r) { r.ScaleDown(true); }, {-2, 0, 4, 5}},
        {{-4, 4, 7, 8}, [](CGxRect& r) { r.ScaleDown(false); }, {-2, 2, 5, 5}},
    };
    for (const auto& c : kCases) {
        CGxRect rect = c.before;
        c.change(rect);
        EXPECT_EQ(rect, c.after) << "case " << &c - kCases;
    }
}

TEST(Rect, NamesItsShape) {
    // Small reduced ratios stay whole numbers, as 19:18 shows, while 20:9 is already written as a
    // decimal to 1. Swapped edges still give a positive size, and the last width does not fit into
    // 32 signed bits.
    constexpr std::pair<CGxRect, const char*> kCases[] = {
        {{0, 0, 1920, 1080}, "16:9"}, {{1080, 0, 0, 1920}, "9:16"}, {{0, 0, 2048, 858}, "2.39:1"},
        {{0, 0, 100, 301}, "1:3.01"}, {{0, 0, 19, 18}, "19:18"},    {{0, 0, 20, 9}, "2.22:1"},
        {{0, 0, 0, 5}, "0:1"},        {{0, 0, 5, 0}, "1:0"},        {{INT32_MIN, 0, INT32_MAX, 1}, "4294967295:1"},
    };
    for (const auto& [rect, text] : kCases) EXPECT_EQ(rect.sGetAspectRatio().View(), text);
}

} // namespace
} // namespace GeometryTest
