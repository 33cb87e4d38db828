#pragma once

#include "grading/GxShaderParamStorage.h"

#include <cmath>

// What the sources of layers, gradings and their animation agree on.

namespace Tinctora {

inline constexpr double kGxGradingTolerance = 1e-9;
inline bool bGxIsNear(double a, double b) { return std::abs(a - b) <= kGxGradingTolerance; }

/// The shader of a layer that applies a LUT, and its value that names the file.
inline constexpr char kGxLUT[] = "LUT";
inline constexpr char kGxGrayOut[] = "GrayOut";
inline constexpr char kGxColorSpaceShader[] = "GANTRIX.ColorSpace";
/// The value that makes a group the colour group.
inline constexpr char kGxColorGroupValue[] = "__VmColor";
/// Beside it: whether the layers behind the colour group are rendered.
inline constexpr char kGxCustomOn[] = "__CustomOn";

/// How a layer changes the depth of groups: 1 opens one, -1 closes one.
inline int nGxGroupStep(const CGxShaderParamStorage& layer) {
    return int(layer.bIsShader(kGxGroupBegin)) - int(layer.bIsShader(kGxGroupEnd));
}

/// Times, eases and opacities are stored with all their digits.
inline CGxString sGxDoubleElement(std::string_view name, uint32_t indent, double value) {
    constexpr unsigned kDecimals = 15;
    return CGxString::sXMLElementDouble(name, indent, value, kDecimals, /*bNoLeadingZero=*/false);
}

/// Reads to the end of the open element. Null for a mask that is empty or has a damaged point.
CGxRef<CGxShadingMask> poGxReadUsableMask(CGxXMLFile& reader);

} // namespace Tinctora
