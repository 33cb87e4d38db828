/*
 * Checks the CPU handlers of the shader operations against a scalar model, once for each
 * instruction set that the processor can run. InEveryConfiguration builds a context for a set of
 * features and passes it on with a description of how that set rounds, sums and fuses, and Model
 * follows that description so that results can be compared bit by bit. The operations come from
 * the program's own list, and their names tell what they read and write. Further tests cover the
 * operations that need arguments of another kind, the choice of handlers and the refusal of
 * textures.
 */
#include "cpu_context/GxCPUShaderContext.h"

#include "cpu_ops/OpHandlers.h"
#include "engine/support/ProcessorWith.h"

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <cfenv>
#include <cmath>
#include <cstring>
#include <functional>
#include <random>

namespace OperationsTest {
using namespace GxTextureTarget;
using enum GxOp;
using test_support::ProcessorWith;

namespace {

using Four = std::array<float, 4>;
using Block = std::array<Four, 8>;

// The order in which the products of a dot product are added shows in the last bits, as float
// addition is not associative. Model::Of uses the value as an index, so the enumerators must keep
// the order of its lists.
enum class DotOrder { XZFirst, YZFirst, XYFirst };

struct Configuration {
    const char* pcFeatures;
    // Index into abDetected of the feature without which the configuration is skipped.
    int nNeeds;
    DotOrder eDot;
    // Whether floor goes through a 32-bit integer; it is also checked against the context's own
    // flag.
    bool bRoundDown = false;
    // The first is for MAD, LRP and the 1D sampler, the second for the 2D and 3D samplers. A set
    // can fuse the former alone, as "AVX FMA" does.
    bool bFused = false, bAllFused = false;
    // A flag of the processor to switch on before the context is built, or null for none.
    bool CGxCPUInfo::*pbHint = nullptr;
};

// The same features can appear twice with a different hint, since a hint alone changes what is
// expected: plain SSE4.1 adds x and y first, with bXopFma4OrRdrandWithoutAvx it adds y and z
// first.
constexpr Configuration kConfigurations[] = {
    {"", CGxCPUInfo::kSSE2, DotOrder::XZFirst, true},
    {"SSE3", CGxCPUInfo::kSSE3, DotOrder::YZFirst, true},
    {"SSE3 SSSE3", CGxCPUInfo::kSSSE3, DotOrder::XZFirst, true, false, false, &CGxCPUInfo::bSSSE3WithoutSSE41},
    {"SSE3 SSSE3 SSE4.1", CGxCPUInfo::kSSE41, DotOrder::XYFirst},
    {"SSE3 SSSE3 SSE4.1", CGxCPUInfo::kSSE41, DotOrder::YZFirst, false, false, false,
     &CGxCPUInfo::bXopFma4OrRdrandWithoutAvx},
    {"SSE3 SSSE3 SSE4.1 AVX FMA", CGxCPUInfo::kSSE41, DotOrder::XYFirst, false, false, false,
     &CGxCPUInfo::bAmdPiledriver},
    {"AVX", CGxCPUInfo::kAVX, DotOrder::XYFirst},
    {"AVX FMA", CGxCPUInfo::kFMA, DotOrder::XYFirst, false, true},
    {"AVX FMA4", CGxCPUInfo::kFMA4, DotOrder::XYFirst, false, true, true},
    {"AVX FMA AVX2", CGxCPUInfo::kAVX2, DotOrder::XYFirst, false, true, true},
};

void InEveryConfiguration(const std::function<void(CGxCPUShaderContext&, const Configuration&)>& check) {
    for (const Configuration& configuration : kConfigurations) {
        const auto poCpu = ProcessorWith(configuration.pcFeatures);
        // A set that this processor lacks is reported and passed over, not failed, so a pass may
        // cover only some of the rows.
        if (!poCpu->abDetected[configuration.nNeeds]) {
            std::printf("Not run: %s\n", configuration.pcFeatures);
            continue;
        }
        // Has to come before the context is constructed from this processor description.
        if (configuration.pbHint) (*poCpu).*configuration.pbHint = true;
        SCOPED_TRACE(configuration.pcFeatures);
        CGxCPUShaderContext context(*poCpu);
        EXPECT_EQ(context.bRoundDown, configuration.bRoundDown);
        check(context, configuration);
    }
}

// A register is eight pixels of four floats, 32 in all. The copy stays as it was when the register
// is written later.
Block Get(const float* pRegister) {
    Block block;
    std::memcpy(&block, pRegister, sizeof block);
    return block;
}
void Put(float* pRegister, const Block& block) { std::memcpy(pRegister, &block, sizeof block); }

// Comparing bits tells 0 from -0, which == would not. NaNs count as equal whatever their bits.
bool bSame(float a, float b) { return std::bit_cast<uint32_t>(a) == std::bit_cast<uint32_t>(b) || (a != a && b != b); }

/** The operations on one float at a time. */
struct Model {
    // Only a reference, so the configuration must outlive the model.
    const Configuration& is;

    // A comparison with NaN is false, so both functions then return b, as the SSE instructions do.
    // The order of arguments therefore matters: SAT turns NaN into 0.
    static float Max(float a, float b) { return a > b ? a : b; }
    static float Min(float a, float b) { return a < b ? a : b; }
    // Fused, the product is not rounded before the addition, which can change the last bit.
    float Mad(float a, float b, float c) const { return is.bFused ? std::fma(a, b, c) : a * b + c; }
    float Floor(float a) const {
        if (!is.bRoundDown) return std::floor(a);
        // Mirrors a conversion to int32 and back: NaN and values out of range become -2^31, so 3e9
        // gives -2147483648. It also turns -0 into 0.
        return a >= -0x1p31f && a < 0x1p31f ? static_cast<float>(static_cast<int32_t>(std::floor(a))) : -0x1p31f;
    }

    float OfComponents(std::string_view name, float a, float b, float c) const {
        // All results are computed and one is picked by name. The comparisons are written so that
        // NaN falls on the right side: CMP then takes b, SGE gives 1 and SLT 0.
        const std::pair<std::string_view, float> results[] = {{"MOV", a},
                                                              {"SPLAT", a},
                                                              {"SPLATX", a},
                                                              {"ABS", std::fabs(a)},
                                                              {"NEG", -a},
                                                              {"SAT", Min(Max(a, 0), 1)},
                                                              {"ADD", a + b},
                                                              {"SUB", a - b},
                                                              {"MUL", a * b},
                                                              {"MAX", Max(a, b)},
                                                              {"MIN", Min(a, b)},
                                                              {"FLR", Floor(a)},
                                                              {"FRC", a - Floor(a)},
                                                              {"MAD", Mad(a, b, c)},
                                                              {"LRP", Mad(1 - a, c, a * b)},
                                                              {"LRPS", Mad(1 - a, c, a * b)},
                                                              {"CMP", 0 <= a ? c : b},
                                                              {"SGE", a < b ? 0 : 1},
                                                              {"SLT", a < b ? 1 : 0},
                                                              {"RCP", 1 / a},
                                                              {"RSQ", 1 / std::sqrt(a)},
                                                              {"SIN", std::sin(a)},
                                                              {"COS", std::cos(a)}};
        for (const auto& [row, result] : results)
            if (row == name) return result;
        // An operation added to the list without a row here ends up in this exception instead of
        // going untested.
        throw std::logic_error(std::string(name));
    }

    Four Of(std::string_view name, Four a, Four b, Four c) const {
        const float x = a[0] * b[0], y = a[1] * b[1], z = a[2] * b[2], w = a[3] * b[3];
        const auto all = [](float value) { return Four{value, value, value, value}; };
        const auto byOrder = [&](Four sums) { return all(sums[static_cast<int>(is.eDot)]); };
        // The added zeros are not idle. If all products are -0, the first order gives -0 and the
        // other two give 0, and bSame sees the difference.
        if (name == "DP3") return byOrder({(x + z) + y, (0 + x) + (y + z), (x + y) + (z + 0)});
        if (name == "DPH") return byOrder({((x + z) + y) + b[3], ((0 + b[3]) + x) + (y + z), (x + y) + (z + b[3])});
        if (name == "DP4") return all((x + y) + (z + w));
        // The fourth component is x - x and not a plain 0, because it becomes NaN when x is
        // infinite or NaN.
        if (name == "XPD")
            return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0], x - x};
        if (name == "DUPXY") return {a[0], a[1], a[0], a[1]};
        if (name == "DUPZW") return {a[2], a[3], a[2], a[3]};
        // These operations read only the first component and spread it over the pixel. LRPS does
        // the same with its second and third operands.
        if (name == "RCP" || name == "RSQ" || name.starts_with("SPLAT")) a = all(a[0]);
        if (name == "LRPS") b = all(b[0]), c = all(c[0]);
        for (int i = 0; i < 4; ++i) a[i] = OfComponents(name, a[i], b[i], c[i]);
        return a;
    }
};

/// All that is known of a slot here is its name.
struct Slot {
    GxOp eOp;
    std::string_view name;

    // MAD_S has the stem MAD and the form S; a name without an underscore is all stem and has a
    // blank as its form.
    std::string_view Stem() const { return name.substr(0, name.find('_')); }
    char Form() const { return name.size() > Stem().size() ? name.back() : ' '; }
    // A final C marks an operation on a single component, as in DP3C. FRC merely ends in that
    // letter, and SIN and COS are such operations without it.
    bool bOneComponent() const { return (Stem().ends_with('C') && Stem() != "FRC") || name == "SIN" || name == "COS"; }
    std::string_view Operation() const {
        return Stem().substr(0, Stem().size() - (bOneComponent() && Stem().ends_with('C')));
    }
    // Form A takes the accumulator as first operand and leaves the destination alone, S takes it
    // and writes both, and L writes the accumulator only.
    bool bReadsAccumulator() const { return Form() == 'A' || Form() == 'S'; }
    bool bWritesDestination() const { return Form() != 'A' && Form() != 'L'; }
    // Any form with a suffix writes the accumulator, and three operations do so without one.
    bool bWritesAccumulator() const { return Form() != ' ' || eOp == SUB || eOp == MUL || eOp == DUPXY; }
};

// Each entry of the included list expands to one slot, so a new operation joins the tests by
// itself.
constexpr Slot kSlots[] = {
#define GX_OP(slot, name, function, form) {name, #name},
#include "cpu_context/GxOpList.h"
};

Block RandomBlock(std::mt19937& random) {
    constexpr float kAwkward[] = {0.0f, -0.0f, NAN, INFINITY, -INFINITY, 1, -1, 3e9f, -3e9f, -1e-10f, 1e-8f};
    Block block;
    // Three values in four lie between -4 and 4, as a 32-bit number divided by 2^29 is at most 8.
    // The rest are zeros of both signs, NaN, infinities, numbers too large for an int32 and very
    // small ones.
    for (Four& pixel : block)
        for (float& value : pixel)
            value = random() % 4 ? random() / 0x1p29f - 4 : kAwkward[random() % std::size(kAwkward)];
    return block;
}

TEST(Operations, ArithmeticEqualsOneFloatAtATime) {
    InEveryConfiguration([](CGxCPUShaderContext& context, const Configuration& configuration) {
        // Seeded anew for each configuration, so that all of them get the same numbers.
        std::mt19937 random(1);
        float* const* const r = context.apRegisters;
        for (const Slot& slot : kSlots) {
            // Texture operations, swizzles, masks, powers and logarithms take other arguments or
            // are not exact to the bit; the tests below deal with them.
            if (slot.name.starts_with('T') || slot.eOp == SWZ || slot.eOp == MOVWM || slot.eOp == POWC ||
                slot.eOp == LG2C)
                continue;
            for (int nRound = 0; nRound < 16; ++nRound) {
                const Block a = RandomBlock(random), b = RandomBlock(random), c = RandomBlock(random),
                            acc = RandomBlock(random);
                Put(r[0], a), Put(r[1], b), Put(r[2], c), Put(context.afAccumulator, acc);
                // The destination is in turn each of the three sources and then a register apart,
                // so a handler that writes before it has read everything is caught.
                float* const pDst = r[nRound % 4];
                const Block before = Get(pDst);
                context.Execute(slot.eOp, pDst, r[0], r[1], r[2]);
                for (int i = 0; i < 32; ++i) {
                    const int p = i / 4, k = i % 4;
                    const Four first = slot.bReadsAccumulator() ? acc[p] : a[p];
                    const float result = Model{configuration}.Of(slot.Operation(), first, b[p], c[p])[k];
                    const bool bInResult = k == 0 || !slot.bOneComponent();
                    // What the operation does not write must still hold its old value: the other
                    // three components for a one-component operation, and the whole register for
                    // the forms A and L.
                    ASSERT_PRED2(bSame, pDst[i], bInResult && slot.bWritesDestination() ? result : before[p][k])
                        << slot.name;
                    if (bInResult && slot.bWritesAccumulator()) {
                        ASSERT_PRED2(bSame, context.afAccumulator[i], result) << slot.name;
                    }
                }
            }
        }
    });
}

TEST(Operations, ComponentsAreMovedAndMasked) {
    InEveryConfiguration([](CGxCPUShaderContext& context, const Configuration&) {
        float* const* const r = context.apRegisters;
        context.SetRegister4(r[0], 1, 2, 3, 4);
        // A selector is four times the index of a component: 12, 0, 8, 0 picks w, x, z, x and
        // gives 4, 1, 3, 1. The addition then replaces only the last with 2 + 3 = 5.
        context.Execute(SWZ, r[1], r[0], 12, 0, 8, 0);
        context.Execute(ADDC, context.apComponents[1][3], context.apComponents[0][1], context.apComponents[0][2]);
        EXPECT_EQ(Get(r[1])[7], (Four{4, 1, 3, 5}));
        int nSelector = 0;
        // The selector goes up by 16 with each mask, so the order of this list is part of the
        // test: "xy" is the sixth and has selector 80.
        for (const std::string_view mask :
             {"", "x", "y", "z", "w", "xy", "xz", "xw", "yz", "yw", "zw", "xyz", "xyw", "xzw", "yzw", "xyzw"}) {
            // Filled again each time, or components written under the previous mask would look as
            // if this one had let them through.
            context.SetRegister1(r[1], 9);
            context.Execute(MOVWM, r[1], r[0], nSelector);
            for (int k = 0; k < 4; ++k) EXPECT_EQ(r[1][20 + k], mask.find("xyzw"[k]) == mask.npos ? 9 : k + 1) << mask;
            nSelector += 16;
        }
    });
}

TEST(Operations, PowerAndLogarithmAreCloseAndExactWherePromised) {
    InEveryConfiguration([](CGxCPUShaderContext& context, const Configuration&) {
        const auto of = [&](GxOp eOp, float a, float b = 0) {
            context.SetRegister2(context.apRegisters[0], a, b);
            context.Execute(eOp, context.apRegisters[1], context.apComponents[0][0], context.apComponents[0][1]);
            // The first component of the last of the eight pixels.
            return context.apRegisters[1][28];
        };
        // Steps of 2 percent give about 500 values, spread evenly over the magnitudes. Powers are
        // held to a relative error, logarithms to an absolute one.
        for (float a = 1e-4f; a <= 2; a *= 1.02f) {
            for (const float b : {0.16f, 1 / 2.4f, 1.0f, 2.4f, -1.5f})
                ASSERT_NEAR(of(POWC, a, b) / std::pow(double{a}, b), 1, 2e-5) << a << " ^ " << b;
            ASSERT_NEAR(of(LG2C, a), std::log2(a), 1e-5);
        }
        // A base that is zero, negative or NaN gives 0, for the zero even with an exponent of 0.
        // In the last row the true power is too small for a float and becomes 0.
        const float exact[][3] = {{2, 3, 8}, {0.3f, 0, 1}, {0, 0, 0}, {-1, 2, 0}, {NAN, 1, 0}, {1e-30f, 9, 0}};
        for (const auto& [a, b, result] : exact) EXPECT_EQ(of(POWC, a, b), result);
        EXPECT_TRUE(std::isfinite(of(POWC, 1, INFINITY)));
        // Zero and NaN give -126, the exponent of the smallest normal float, and infinity gives
        // 128, so the logarithm stays finite.
        EXPECT_EQ((Four{of(LG2C, 8), of(LG2C, 0), of(LG2C, NAN), of(LG2C, INFINITY)}), (Four{3, -126, -126, 128}));
    });
}

TEST(Operations, SamplersInterpolateAndStayInside) {
    const struct {
        GxOp eOp;
        // The pitch is not passed to bBindTexture. For the 2D picture, 6 wide, the context itself
        // has to arrive at rows of 8 texels.
        uint32_t nTarget, anSize[3], nPitch;
    } cases[] = {{TEX1D, k1D, {7, 1, 1}, 7},
                 {TEX1D, k1D, {1, 1, 1}, 1},
                 {TEX2D, k2D, {6, 3, 1}, 8},
                 {TEX3D, k3D, {5, 4, 3}, 5},
                 {TEX3D, k3D, {1, 2, 1}, 1}};
    InEveryConfiguration([&](CGxCPUShaderContext& context, const Configuration& configuration) {
        std::mt19937 random(2);
        for (const auto& row : cases) {
            const auto& size = row.anSize;
            // The last row needs no padding: 8 * (3 - 1) + 6 = 22 texels for the 2D picture.
            std::vector<Four> texels(row.nPitch * (size[1] * size[2] - 1) + size[0]);
            for (Four& texel : texels)
                for (float& value : texel) value = random() / 0x1p32f;
            ASSERT_TRUE(context.bBindTexture(2, size[0], size[1], size[2], row.nTarget, 4, texels.data(), false));
            Configuration fusing = configuration;
            if (row.eOp != TEX1D) fusing.bFused = configuration.bAllFused;
            const Model model{fusing};

            // Along x first, so along the last axis last.
            const std::function<float(Four, int, int, size_t)> sample = [&](Four at, int k, int nAxis, size_t nTexel) {
                if (nAxis < 0) return texels[nTexel][k];
                const float n = size[nAxis];
                const size_t nStep = nAxis == 0 ? 1 : row.nPitch * (nAxis == 1 ? 1 : size[1]);
                // An axis of one texel has no neighbour to blend with, and n - 2 below would be
                // negative.
                if (n == 1) return sample(at, k, nAxis - 1, nTexel);
                // TEX2D does not interpolate between rows but takes the one that y falls in: with
                // 3 rows, 0.5 * 3 = 1.5 gives row 1.
                if (row.eOp == TEX2D && nAxis == 1)
                    return sample(at, k, 0, static_cast<size_t>(model.Min(model.Max(at[1] * n, 0), n - 1)) * nStep);
                // Texel centres lie at halves, so 0.5 on an axis of 7 gives u = 3, exactly the
                // fourth texel. NaN becomes 0 in Max.
                const float u = model.Min(model.Max(model.Mad(at[nAxis], n, -0.5f), 0), n - 1);
                // Stops at n - 2 so that the texel after it exists. At the far edge u - i is then
                // 1, which gives the last texel.
                const size_t i = std::min<size_t>(u, n - 2);
                const float p = sample(at, k, nAxis - 1, nTexel + i * nStep),
                            q = sample(at, k, nAxis - 1, nTexel + (i + 1) * nStep);
                return model.Mad(q - p, u - i, p);
            };
            for (int nRound = 0; nRound < 20; ++nRound) {
                Block at = RandomBlock(random);
                // Coordinates run from about -0.17 to 1.17, a little past both edges, besides the
                // awkward values.
                for (Four& pixel : at)
                    for (float& value : pixel) value = value / 6 + 0.5f;
                Put(context.apRegisters[0], at);
                // Source and destination are the same register, so the coordinates must be read
                // before they are overwritten.
                context.Execute(row.eOp, context.apRegisters[0], context.apRegisters[0], context.apTextureUnits[2]);
                for (int i = 0; i < 32; ++i) ASSERT_EQ(context.apRegisters[0][i], sample(at[i / 4], i % 4, 2, 0));
            }
        }
    });
}

TEST(Operations, FetchesRepeatTheEdgeOfAFlippedPicture) {
    constexpr int kWidth = 12, kHeight = 5;
    std::vector<float> floats(kWidth * kHeight * 4);
    // Each float holds its own index, so a wrong result tells which texel was read.
    for (size_t i = 0; i < floats.size(); ++i) floats[i] = i;
    const Block positions = {{{2.5, 3.5}, {-3, 1.7}, {12, 0.2}, {NAN, NAN}, {11.9, 99}, {0, 0}, {5, 4}, {1e30, -1}}};
    // Positions are cut to whole texels and held inside 12 by 5: 12 becomes 11, -3 becomes 0, 99
    // becomes 4, and NaN becomes 0.
    const int nearest[8][2] = {{2, 3}, {0, 1}, {11, 0}, {0, 0}, {11, 4}, {0, 0}, {5, 4}, {11, 0}};
    InEveryConfiguration([&](CGxCPUShaderContext& context, const Configuration&) {
        for (const Slot& slot : kSlots) {
            if (!slot.name.starts_with("TX")) continue;
            const int nComponents = slot.bOneComponent() ? 1 : 4;
            ASSERT_TRUE(context.bBindTexture(0, kWidth, kHeight, 1, kRectangle, nComponents, floats.data(), true));
            float* const pRegister = context.apRegisters[0];
            Put(pRegister, positions);
            context.Execute(slot.eOp, pRegister, pRegister, context.apTextureUnits[0]);
            // A span reads eight texels in a row from the position of the first pixel, x = 2 to 9,
            // and ignores the other positions.
            const bool bSpan = slot.name.starts_with("TXSPAN");
            for (int p = 0; p < 8; ++p) {
                const int x = bSpan ? 2 + p : nearest[p][0], y = nearest[bSpan ? 0 : p][1];
                const int nLast = 4 * p + nComponents - 1;
                // Rows count from the other end as the picture is flipped. For x = 2, y = 3 and
                // four components this is (1 * 12 + 2 + 1) * 4 - 1 = 59, the last float of that
                // texel.
                const float expected = ((kHeight - 1 - y) * kWidth + x + 1) * nComponents - 1;
                // The positions fill two components only, so the fourth is still 0 if the
                // destination is not written.
                EXPECT_EQ(pRegister[nLast], slot.bWritesDestination() ? expected : 0) << slot.name;
                EXPECT_TRUE(nComponents == 1 || context.afAccumulator[nLast] == expected) << slot.name;
            }
        }
    });
}

TEST(Operations, TheBaseFloorIsRightWhenTheProcessorRoundsDown) {
    CGxCPUShaderContext context(*ProcessorWith(""));
    context.SetRegister4(context.apRegisters[0], -0.5, 2, -3e9, -1e-10);
    std::fesetround(FE_DOWNWARD);
    context.Execute(FLR, context.apRegisters[1], context.apRegisters[0]);
    context.Execute(FRC, context.apRegisters[2], context.apRegisters[0]);
    // Set back before the checks, so that neither they nor later tests run with the changed
    // rounding.
    std::fesetround(FE_TONEAREST);
    EXPECT_EQ(Get(context.apRegisters[1])[0], (Four{-1, 2, -0x1p31f, -1}));
    // The exact value, 1 - 1e-10, rounds down to the last float below 1; rounding to nearest would
    // have given 1.
    EXPECT_EQ(context.apRegisters[2][3], 0.99999994f);
}

TEST(Context, ChoosesHandlersThatThisProcessorCannotRun) {
    CGxCpuProbe probe;
    // Claims every feature at once, which a real processor need not have. The test therefore only
    // compares handler pointers and executes nothing.
    probe.abFeatures.fill(true);
    const CGxCPUShaderContext context{CGxCPUInfo(probe)};
    const std::pair<GxOp, const SGxOpHandlers*> cases[] = {
        {MAD_S, &kGxOpsFMA4}, {TEX1D, &kGxOpsFMA4}, {POWC, &kGxOpsAVX2FMA}, {DP3C, &kGxOpsSSE2}, {DP3, &kGxOpsAVX}};
    for (const auto& [eOp, poSet] : cases) EXPECT_EQ(context.apfnOps[int(eOp)], poSet->apfnOps[int(eOp)]) << int(eOp);
}

TEST(Context, ARefusedTextureLeavesItsUnitAlone) {
    CGxCPUShaderContext context;
    const float texel[4] = {};
    // One reason for refusal at a time: three components, a unit past the end, a negative unit, a
    // 2D target on unit 0, a height of 0, no data and too many texels.
    EXPECT_FALSE(context.bBindTexture(1, 1, 1, 1, k1D, 3, texel, false));
    EXPECT_FALSE(context.bBindTexture(8, 1, 1, 1, k1D, 4, texel, false));
    EXPECT_FALSE(context.bBindTexture(-1, 1, 1, 1, k1D, 4, texel, false));
    EXPECT_FALSE(context.bBindTexture(0, 1, 1, 1, k2D, 4, texel, false));
    EXPECT_FALSE(context.bBindTexture(1, 1, 0, 1, k2D, 4, texel, false));
    EXPECT_FALSE(context.bBindTexture(1, 1, 1, 1, k1D, 4, nullptr, false));
    EXPECT_FALSE(context.bBindTexture(1, 257, 256, 256, k3D, 4, texel, false));
    // Must stand between the refusals and the binding that succeeds, since both use unit 1.
    EXPECT_EQ(context.apTextureUnits[1]->nTarget, kNone);
    // 256 * 256 * 256 texels are still accepted, one step more in width is not. The array holds a
    // single texel whatever size is claimed, so no sampling may follow.
    EXPECT_TRUE(context.bBindTexture(1, 256, 256, 256, k3D, 4, texel, false));
}

} // namespace
} // namespace OperationsTest
