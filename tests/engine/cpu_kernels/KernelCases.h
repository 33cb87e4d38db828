#pragma once

/** One table drives all kernels against models in doubles. Each family's test file adds its rows:
 *
 *      const Cases kCases = {{.pcName = "Gain", .model = [](At& at) { return at.Input() * at["gain"]; },
 *                             .variables = {{"gain", {0.5, 1.5, -2, 0.7}}}}};
 *
 *  `KernelsTest.cpp` runs every row with both sets of row functions, and fails for a kernel, an option byte or a
 *  colour-aware form without a row. */

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

namespace kernel_cases {

/// A pixel or a parameter. A number stands for itself in all four.
struct V {
    V(double all = 0) : V(all, all, all, all) {}
    V(double a, double b, double c, double d = 0) : x(a), y(b), z(c), w(d) {}
    double& operator[](int i) { return i == 0 ? x : i == 1 ? y : i == 2 ? z : w; }
    double operator[](int i) const { return const_cast<V&>(*this)[i]; }

    double x, y, z, w;
};

template <class Function, class... Vs>
V Each(Function function, const Vs&... values) {
    return {function(values.x...), function(values.y...), function(values.z...), function(values.w...)};
}
V operator+(V a, V b);
V operator-(V a, V b);
V operator*(V a, V b);
V operator/(V a, V b);
V Max(V a, V b);
V Min(V a, V b);
V Abs(V a);
V Sat(V a);
/// 0 for a base that is not positive.
V Pow(V a, V b);
V SignedPow(V a, V b);
/// `b` where `t` is 1, `a` where it is 0.
V Mix(V a, V b, V t);
double Dot3(V a, V b);
inline V WithAlpha(V c, double alpha) { return {c.x, c.y, c.z, alpha}; }
inline V Saturate(V c, V weights, V saturation) { return Mix(Dot3(c, weights), c, saturation); }
inline V Times(V c, V x, V y, V z) { return {Dot3(c, x), Dot3(c, y), Dot3(c, z), c.w}; }
inline double Largest(V c) { return std::max({c.x, c.y, c.z}); }
inline double Smallest(V c) { return std::min({c.x, c.y, c.z}); }
inline const V kLuma601(0.299, 0.587, 0.114);
/// Hue, lightness and saturation of the colour cut to the unit cube, as Python's colorsys has them, and back.
/// Grey has the hue of green.
V ToHls(V c);
V FromHls(V hls);

/// The signal of a colour mode, and back, by the published formulas. Alpha stays.
V Encode(uint32_t nColorMode, V linear);
V Decode(uint32_t nColorMode, V signal);

/// A picture or a table.
struct Texels {
    int nWidth = 0, nHeight = 1, nDepth = 1;
    std::vector<float> floats{};

    V operator()(int x, int y = 0, int z = 0) const;
};

struct Case;

/** What a model knows of the pixel that it computes. */
struct At {
    const Case& row;
    const Texels &input, &original;
    const std::map<int, Texels>& tables;
    uint32_t nOptions, nKernelMode, nColorMode;
    int x, y;
    bool bUndecided = false;

    /// The edges are repeated.
    V Input(int dx = 0, int dy = 0) const;
    V Original(int dx = 0, int dy = 0) const;
    /// A variable of the case, which must have it.
    V operator[](const char* pcName) const;
    bool Option(int nByte) const { return nOptions >> nByte & 1; }
    V Table1D(int nUnit, double u) const { return Table3D(nUnit, {u, 0, 0}); }
    V Table2D(int nUnit, double u, double v) const;
    V Table3D(int nUnit, V uvw) const;
    /// A table of 1024 texels at a value from 0 to 1, and each channel through its own curve.
    V Curves(int nUnit, double fRow, double fValue) const { return Table2D(nUnit, (fValue * 4095 + 2) / 4096, fRow); }
    V OwnCurves(int nUnit, double fRow, V c) const;
    /// The product of the three curves of a key. For greys, the fourth stands in for that of the hue.
    double Key(V c);
    /// With the lines through the pixel that vary by less than `maxDiff`.x in black and .y in white.
    V MeanOfFlatLines(int nReach, V maxDiff, V zero = 0, V one = 1);
    V Encode(V linear) const { return kernel_cases::Encode(nColorMode, linear); }
    V Decode(V signal) const { return kernel_cases::Decode(nColorMode, signal); }

    /// a < b, for a decision across which the result jumps. Floats may decide otherwise when the two are close but not
    /// equal, so such a pixel is not compared.
    bool Below(double a, double b, double fMargin = 2e-4);
};

struct Table {
    int nUnit;
    uint32_t nTarget; ///< of `GxTextureTarget`
    int nRows = 1;    ///< of a 2D table
    /// The texel at coordinates from 0 to 1. Without it: smooth, and different in every component, row and unit.
    V (*pfnTexel)(V uvw) = nullptr;
};

/// Three smooth curves, and one share for all greys.
V KeyTexel(V uvw);

struct Case {
    const char* pcName = nullptr;
    std::function<V(At&)> model = {};
    std::map<std::string, V> variables = {};
    /// Runs in a colour-aware context, once in each colour mode.
    bool bAware = false;
    /// One run for each: bit i is option byte i.
    std::vector<uint32_t> options = {0};
    std::vector<uint32_t> kernelModes = {0};
    std::vector<Table> tables = {};
    /// The picture. Without it: noise from -0.3 to 1.4. `noise` is from 0 to 1, and new for each pixel and component.
    V (*pfnPicture)(int x, int y, V noise) = nullptr;
    /// The picture has one channel: the red of those.
    bool bOneChannel = false;
    /// A pass that runs first, so that `Input` and `Original` differ. It shares the variables.
    const char* pcBefore = nullptr;
    /// Relative above 1. Ten times as much in the PQ mode.
    double fTolerance = 1e-4;
};

/// Made up, for the colour-aware kernels that read the context's matrices: those of BT.2020.
inline constexpr float kYUVToRGB[3][3] = {{1, 0, 1.4746f}, {1, -0.164553f, -0.571353f}, {1, 1.8814f, 0}};
inline constexpr float kRGBToYUV[3][3] = {
    {0.2627f, 0.678f, 0.0593f}, {-0.13963f, -0.36037f, 0.5f}, {0.5f, -0.459786f, -0.040214f}};

/// Variables that many kernels share, each with values of its own.
using Variables = std::map<std::string, V>;
/// A model whose result keeps the alpha of the input.
std::function<V(At&)> KeepsAlpha(std::function<V(At&, V input)> color);
/// Every combination of that many option bytes.
std::vector<uint32_t> AllOptions(int nBytes);
/// Pictures: mostly inside the unit cube; and calm enough for some lines to count as flat.
V MostlyInside(int x, int y, V noise);
V Calm(int x, int y, V noise);

/// A static object of this type adds rows to the table.
struct Cases {
    Cases(std::initializer_list<Case> rows) : Cases(std::vector<Case>(rows)) {}
    Cases(const std::vector<Case>& rows);
    static const std::vector<Case>& All();
};

Texels MakePicture(const Case& row, int nWidth, int nHeight);
std::map<int, Texels> MakeTables(const Case& row);

} // namespace kernel_cases
