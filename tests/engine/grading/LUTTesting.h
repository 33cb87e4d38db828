#pragma once

#include "grading/Gx3DLUT.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <functional>
#include <random>

/// Tables and files from formulas.
namespace lut_testing {

using Tinctora::CGx3DLUT;
using Color = std::array<double, 3>;
using Formula = std::function<Color(Color)>;

/// Linear along each axis, so that a cube holds it exactly; and no two axes alike.
inline Color Mixed(Color in) { return {0.7 * in[0] + 0.3 * in[1], 0.8 * in[1] + 0.2 * in[0] * in[2], 1 - in[2]}; }
inline Color Bent(Color in) { return Mixed({in[0] * in[0], std::sqrt(in[1]), in[2] * in[2] * in[2]}); }
/// These two suit a row.
inline Color Scaled(Color in) { return {0.5 * in[0], 0.25 + 0.75 * in[1], 1 - in[2]}; }
inline Color Curved(Color in) { return {in[0] * in[0], std::sqrt(in[1]), 1 - in[2]}; }

enum class Order { Row, RedFastest, BlueFastest };

inline std::vector<Color> Entries(const Formula& formula, int size, Order order) {
    std::vector<Color> entries;
    for (int i = 0; i < (order == Order::Row ? size : size * size * size); ++i) {
        const auto at = [&](int step) { return i / step % size / (size - 1.0); };
        entries.push_back(formula(order == Order::Row          ? Color{at(1), at(1), at(1)}
                                  : order == Order::RedFastest ? Color{at(1), at(size), at(size * size)}
                                                               : Color{at(size * size), at(size), at(1)}));
    }
    return entries;
}

/// As fractions, or as integers up to `white`.
inline std::string Lines(const Formula& formula, int size, Order order, int white = 0) {
    std::string text;
    for (const Color& entry : Entries(formula, size, order))
        for (int c = 0; c < 3; ++c)
            text += (white ? std::to_string(std::lround(entry[c] * white)) : std::to_string(entry[c])) + "  \n"[c];
    return text;
}

inline std::string CubeFile(const Formula& formula, int size) {
    return "LUT_3D_SIZE " + std::to_string(size) + "\n" + Lines(formula, size, Order::RedFastest);
}

inline bool Load(CGx3DLUT& lut, const std::string& bytes, bool upsample = false, int kind = CGx3DLUT::kAnyKind) {
    // Of exactly that size, so that the address sanitizer sees a read behind it.
    const std::vector<char> exact(bytes.begin(), bytes.end());
    return lut.bLoadFromMemory(exact.data(), exact.size(), upsample, kind);
}

/// Gives the engine's path.
inline CGxString Write(const std::string& path, const std::string& bytes) {
    std::ofstream(path, std::ios::binary) << bytes;
    return FromSystemPath(path);
}

/// Puts other bytes under the name of a file, and gives them its times; as a new file, or written over the old one.
inline void Replace(const std::string& path, const std::string& bytes, bool asNewFile = true) {
    const auto time = std::filesystem::last_write_time(path);
    Write(asNewFile ? path + ".new" : path, bytes);
    if (asNewFile) std::filesystem::rename(path + ".new", path);
    std::filesystem::last_write_time(path, time);
}

/// R, G, B, A; the eight corners come first.
inline std::vector<float> Colors(int count, float low = 0, float high = 1) {
    std::minstd_rand random;
    std::vector<float> floats;
    for (int i = 0; i < 4 * count; ++i)
        floats.push_back(low + (high - low) * (i < 32 ? float(i / 4 >> i % 4 & 1) : random() % 100001 / 1e5f));
    return floats;
}

inline Formula Through(const CGx3DLUT& lut) {
    return [&lut](Color in) {
        float point[4] = {float(in[0]), float(in[1]), float(in[2]), 0.25f};
        lut.Apply(point);
        EXPECT_EQ(point[3], 0.25f);
        return Color{point[0], point[1], point[2]};
    };
}

/// Not-a-number when one of them gives that.
inline double LargestError(const Formula& ours, const Formula& expected, float low = 0, float high = 1) {
    const std::vector<float> colors = Colors(300, low, high);
    double largest = 0;
    for (size_t i = 0; i < colors.size(); i += 4) {
        const Color in = {colors[i], colors[i + 1], colors[i + 2]}, a = ours(in), b = expected(in);
        for (int c = 0; c < 3; ++c)
            if (const double error = std::abs(a[c] - b[c]); std::isnan(error) || error > largest) largest = error;
    }
    return largest;
}

} // namespace lut_testing
