/*
 * Computes in doubles the pixel that a kernel should give, and makes the pictures and tables that
 * kernel and model both read. Static `Cases` objects append their rows to one list, which the
 * tests walk. `MakePicture` and `MakeTables` build a row's inputs, and an `At` gives the model one
 * pixel's view of them. Decisions that floats could take differently go through `At::Below`, which
 * marks the pixel in `bUndecided`.
 */
#include "KernelCases.h"

#include "cpu_context/GxCPUShaderContext.h"

#include <algorithm>
#include <numeric>
#include <random>

namespace kernel_cases {
namespace {

// The list is built on the first call, so a static `Cases` object in another source file can add
// rows before this file's own statics are initialised.
std::vector<Case>& GetCases() {
    static std::vector<Case> cases;
    return cases;
}

// SMPTE ST 2084 and ITU-R BT.2100.
constexpr double kM1 = 2610 / 16384.0, kM2 = 2523 / 32.0, kC1 = 3424 / 4096.0, kC2 = 2413 / 128.0, kC3 = 2392 / 128.0;
constexpr double kA = 0.17883277, kB = 1 - 4 * kA, kC = 0.55991073;
// The camera curve before PQ: the scene light that shows as 100 cd/m², and where its straight part ends.
constexpr double kSceneWhite = 1 / 59.520834, kSceneKnee = 0.00033608, kSceneSlope = 267.84;

// Takes magnitudes of 0 and up, since `Encode` puts the sign back. Any mode but the two tested
// falls through to PQ.
double EncodeMagnitude(uint32_t nMode, double x) {
    if (nMode == GxColorMode::kPower24) return std::pow(x, 1 / 2.4);
    if (nMode == GxColorMode::kHLG) return x < 1 / 12.0 ? std::sqrt(3 * x) : kA * std::log(12 * x - kB) + kC;
    const double video = x < kSceneKnee ? x * kSceneSlope : 1.099 * std::pow(x / kSceneWhite, 0.45) - 0.099;
    const double p = std::pow(std::pow(video, 2.4) / 100, kM1);
    return std::pow((kC1 + kC2 * p) / (1 + kC3 * p), kM2);
}

double DecodeMagnitude(uint32_t nMode, double x) {
    if (nMode == GxColorMode::kPower24) return std::pow(x, 2.4);
    if (nMode == GxColorMode::kHLG) return x < 0.5 ? x * x / 3 : (std::exp((x - kC) / kA) + kB) / 12;
    const double p = std::pow(x, 1 / kM2);
    // Near black p falls below kC1 and the quotient turns negative; without the cut at 0 its
    // fractional power would be NaN.
    const double video = std::pow(100 * std::pow(std::max((p - kC1) / (kC2 - kC3 * p), 0.0), 1 / kM1), 1 / 2.4);
    return video < kSceneKnee * kSceneSlope ? video / kSceneSlope
                                            : std::pow((video + 0.099) / 1.099, 1 / 0.45) * kSceneWhite;
}

Texels Fill(int nWidth, int nHeight, int nDepth, const std::function<V(int, int, int)>& texel) {
    Texels texels{nWidth, nHeight, nDepth};
    for (int z = 0; z < nDepth; ++z)
        for (int y = 0; y < nHeight; ++y)
            for (int x = 0; x < nWidth; ++x) {
                // x runs fastest, the layout that `Texels::operator()` indexes. Each texel is
                // asked for once and in this order, on which the random numbers of `MakePicture`
                // depend.
                const V value = texel(x, y, z);
                for (int c = 0; c < 4; ++c) texels.floats.push_back(static_cast<float>(value[c]));
            }
    return texels;
}

/// Rises with each component's own coordinate, bends, and leans on the others.
V SmoothTexel(int nUnit, uint32_t nTarget, V at) {
    V texel;
    for (int c = 0; c < 4; ++c) {
        const double own = nTarget == GxTextureTarget::k3D ? at[c % 3] : at.x;
        texel[c] = 0.1 + 0.02 * c + 0.7 * own + 0.08 * std::sin(3 * at.x + 5 * at.y + 2 * at.z + 1.7 * c + nUnit);
    }
    return texel;
}

} // namespace

V operator+(V a, V b) { return Each(std::plus(), a, b); }
V operator-(V a, V b) { return Each(std::minus(), a, b); }
V operator*(V a, V b) { return Each(std::multiplies(), a, b); }
V operator/(V a, V b) { return Each(std::divides(), a, b); }
V Max(V a, V b) {
    return Each([](double p, double q) { return p > q ? p : q; }, a, b);
}
V Min(V a, V b) {
    return Each([](double p, double q) { return p < q ? p : q; }, a, b);
}
V Abs(V a) { return Max(a, 0 - a); }
V Sat(V a) { return Min(Max(a, 0), 1); }
V Pow(V a, V b) {
    return Each([](double p, double q) { return p > 0 ? std::pow(p, q) : 0; }, a, b);
}
V SignedPow(V a, V b) { return Pow(a, b) - Pow(0 - a, b); }
V Mix(V a, V b, V t) { return a + (b - a) * t; }
double Dot3(V a, V b) { return a.x * b.x + a.y * b.y + a.z * b.z; }

V Encode(uint32_t nMode, V linear) {
    const auto encode = [nMode](double x) {
        if (nMode != GxColorMode::kACEScct) return (x < 0 ? -1 : 1) * EncodeMagnitude(nMode, std::abs(x));
        return x <= 0.0078125 ? 10.5402377416545 * x + 0.0729055341958355 : (std::log2(x) + 9.72) / 17.52;
    };
    return nMode ? WithAlpha(Each(encode, linear), linear.w) : linear;
}

V Decode(uint32_t nMode, V signal) {
    const auto decode = [nMode](double x) {
        if (nMode != GxColorMode::kACEScct) return (x < 0 ? -1 : 1) * DecodeMagnitude(nMode, std::abs(x));
        // The threshold is the signal of 0.0078125, which is 2 to the -7: (-7 + 9.72) / 17.52 =
        // 0.15525. The straight part also takes the negatives.
        return x <= 0.155251141552511 ? (x - 0.0729055341958355) / 10.5402377416545 : std::exp2(x * 17.52 - 9.72);
    };
    return nMode ? WithAlpha(Each(decode, signal), signal.w) : signal;
}

V ToHls(V c) {
    c = Sat(c);
    const double high = Largest(c), low = Smallest(c), chroma = high - low;
    // Leaving here for greys, black and white among them, keeps both divisions below from dividing
    // by 0.
    if (chroma == 0) return {1 / 3.0, high, 0};
    const V rest = (high - c) / chroma;
    // Red with some blue, (1, 0, 0.5), gives 0.5 - 1 = -0.5 sixths; the + 1 below turns that into
    // a hue of 11 / 12 instead of a negative one.
    const double sixths = c.x == high ? rest.z - rest.y : c.y == high ? 2 + rest.x - rest.z : 4 + rest.y - rest.x;
    return {std::fmod(sixths / 6 + 1, 1), (high + low) / 2, chroma / std::min(high + low, 2 - high - low)};
}

V FromHls(V hls) {
    const auto channel = [&](double twelfths) {
        // For pure red, with hue 0, lightness 0.5 and saturation 1, k is 0, 8 and 4, the clamp
        // gives -1, 1 and 1, and the channels are 1, 0 and 0. The + 24 keeps `fmod` from going
        // negative for hues down to -2.
        const double k = std::fmod(twelfths + hls.x * 12 + 24, 12);
        return hls.y - hls.z * std::min(hls.y, 1 - hls.y) * std::clamp(std::min(k - 3, 9 - k), -1.0, 1.0);
    };
    return Each(channel, V(0, 8, 4));
}

V Texels::operator()(int x, int y, int z) const {
    x = std::clamp(x, 0, nWidth - 1), y = std::clamp(y, 0, nHeight - 1), z = std::clamp(z, 0, nDepth - 1);
    const float* const p = &floats[4 * ((z * nHeight + y) * nWidth + x)];
    return {p[0], p[1], p[2], p[3]};
}

V At::Input(int dx, int dy) const { return input(x + dx, y + dy); }
V At::Original(int dx, int dy) const { return original(x + dx, y + dy); }
V At::operator[](const char* pcName) const { return row.variables.at(pcName); }

V At::Table2D(int nUnit, double u, double v) const {
    const Texels& table = tables.at(nUnit);
    // Moves v to the middle of its row, so rows are never blended while u still is: of 4 rows, 0.6
    // becomes (2 + 0.5) / 4 = 0.625. A v of 1 is cut to the last row in `Table3D`.
    return Table3D(nUnit, {u, (std::floor(v * table.nHeight) + 0.5) / table.nHeight, 0});
}

V At::Table3D(int nUnit, V uvw) const {
    const Texels& table = tables.at(nUnit);
    const V size(table.nWidth, table.nHeight, table.nDepth);
    // Texel centres lie at half steps: u = 0.5 in a table 4 wide gives 1.5, half of texel 1 and
    // half of texel 2. The cut at 0 also makes the integer cast below round down.
    const V position = Min(Max(uvw * size - 0.5, 0), size - 1);
    V sum;
    for (int corner = 0; corner < 8; ++corner) {
        int index[3] = {};
        double weight = 1;
        for (int axis = 0; axis < 3; ++axis) {
            index[axis] = static_cast<int>(position[axis]) + (corner >> axis & 1);
            weight *= 1 - std::abs(position[axis] - index[axis]);
        }
        if (weight > 0) sum = sum + weight * table(index[0], index[1], index[2]);
    }
    return sum;
}

V At::OwnCurves(int nUnit, double fRow, V c) const {
    return {Curves(nUnit, fRow, c.x).x, Curves(nUnit, fRow, c.y).y, Curves(nUnit, fRow, c.z).z, c.w};
}

// Greys return before any call of `Below`, so they stay compared. For the rest the results of
// `Below` are unused, as only its mark on the pixel matters.
double At::Key(V c) {
    const V hls = ToHls(c), shares = OwnCurves(2, 0.125, hls);
    if (Largest(Sat(c)) == Smallest(Sat(c))) return Curves(2, 0.125, 0).w * shares.y * shares.z;
    // The hue wraps at red, and means little near grey.
    Below(hls.x, 0), Below(hls.x, 1), Below(Largest(Sat(c)), Smallest(Sat(c)), 0.01);
    return shares.x * shares.y * shares.z;
}

V At::MeanOfFlatLines(int nReach, V maxDiff, V zero, V one) {
    const int directions[4][2] = {{1, 0}, {1, -1}, {0, 1}, {1, 1}};
    V total = Input();
    int nCount = 1;
    for (int line = 0; line < 4; ++line) {
        std::vector<double> brightness;
        V sum;
        for (int k = -nReach; k <= nReach; ++k) {
            const V tap = Input(k * directions[line][0], k * directions[line][1]);
            brightness.push_back(Dot3(tap, {0.9, 1, 0.8}));
            sum = sum + tap;
        }
        const double luma = std::clamp(Dot3(sum, kLuma601) / (2 * nReach + 1), zero[line], one[line]);
        const auto [low, high] = std::minmax_element(brightness.begin(), brightness.end());
        if (!Below(*high - *low, Mix(maxDiff.x, maxDiff.y, Sat((luma - zero[line]) / (one.x - zero.x))).x)) continue;
        // The pixel itself is in `total` from the start, so one copy is taken out of each line.
        // With a reach of 2 and all four lines flat, 1 + 4 * 4 = 17 taps are averaged.
        total = total + sum - Input();
        nCount += 2 * nReach;
    }
    return total / nCount;
}

bool At::Below(double a, double b, double fMargin) {
    bUndecided |= a != b && std::abs(a - b) < fMargin;
    return a < b;
}

std::function<V(At&)> KeepsAlpha(std::function<V(At&, V input)> color) {
    return [color](At& at) { return WithAlpha(color(at, at.Input()), at.Input().w); };
}

std::vector<uint32_t> AllOptions(int nBytes) {
    std::vector<uint32_t> options(1 << nBytes);
    std::iota(options.begin(), options.end(), 0);
    return options;
}

V MostlyInside(int x, int y, V noise) { return (x + y) % 4 ? noise * 0.9 + 0.05 : noise * 1.3 - 0.1; }
// Rises along x only, so vertical lines vary by the noise alone, while `MeanOfFlatLines` sees
// 0.053 more brightness per column.
V Calm(int x, int y, V noise) { return V(0.03, 0.01, 0.02, 0.01) * x + V(-0.05, 0.3, 0.05, 0.5) + noise * 0.15; }

Cases::Cases(const std::vector<Case>& rows) { GetCases().insert(GetCases().end(), rows.begin(), rows.end()); }
const std::vector<Case>& Cases::All() { return GetCases(); }

V KeyTexel(V uvw) { return WithAlpha(SmoothTexel(2, GxTextureTarget::k2D, uvw), 0.4); }

Texels MakePicture(const Case& row, int nWidth, int nHeight) {
    std::mt19937 random(7);
    const auto next = [&] { return random() / 4294967296.0; };
    return Fill(nWidth, nHeight, 1, [&](int x, int y, int) {
        // Braces evaluate the four calls from left to right; parentheses would leave the order to
        // the compiler, and with it the picture.
        const V noise{next(), next(), next(), next()};
        const V pixel = row.pfnPicture ? row.pfnPicture(x, y, noise) : noise * 1.7 - 0.3;
        return row.bOneChannel ? WithAlpha(pixel.x, 1) : pixel;
    });
}

std::map<int, Texels> MakeTables(const Case& row) {
    std::map<int, Texels> tables;
    for (const Table& table : row.tables) {
        const V size = table.nTarget == GxTextureTarget::k3D   ? V(9, 7, 5)
                       : table.nTarget == GxTextureTarget::k2D ? V(1024, table.nRows, 1)
                                                               : V(50, 1, 1);
        tables[table.nUnit] = Fill(size.x, size.y, size.z, [&](int x, int y, int z) {
            // An axis of one texel divides 0 by 1, not 0 by 0, and the last texel of a longer axis
            // lies at exactly 1.
            const V at = V(x, y, z) / Max(size - 1, 1);
            return table.pfnTexel ? table.pfnTexel(at) : SmoothTexel(table.nUnit, table.nTarget, at);
        });
    }
    return tables;
}

} // namespace kernel_cases
