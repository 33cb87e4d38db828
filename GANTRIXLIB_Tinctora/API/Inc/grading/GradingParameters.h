#pragma once

#include <cstdint>

/// The colour panel's parameters. Hosts store their numbers. `zelgrade --parameters` lists names, kinds and limits.
namespace Tinctora::GxParameter {

enum EKind : uint32_t {
    kSwitch = 0,
    kNumber = 1,
    kWheel = 3,     ///< amounts of red, green and blue; 0 is neutral
    kTintGains = 4, ///< gains of red, green and blue; 1 is neutral
    kHLS = 5,       ///< hue, lightness and saturation, each from 0 to 1
    kToneCurve = 6,
    kHueSat = 7,
    kHueHue = 8,
    kHueLum = 9,
    kLumSat = 10,
    kSatSat = 11,
    kText = 12,
};

// clang-format off
enum : uint32_t {
    kBasicVisible = 0, kLUT, kTemp, kTint, kExposure, kDiffWhite, kContrast, kHighlights, kShadows, kWhites, kBlacks,
    kSpecular, kSaturation,

    kLookVisible = 13, kPreset, kIntensity, kFade, kVibrance, kLookSaturation, kHighlightTint, kShadowTint, kLoHiSplit,
    kSharpness,

    kCurvesVisible = 23, kToneCurvesVisible, kRange, kLumaCurve, kRedCurve, kGreenCurve, kBlueCurve,

    kHueSatEnabled = 30, kHueSatCurve, kHueHueEnabled, kHueHueCurve, kHueLumEnabled, kHueLumCurve, kLumSatEnabled,
    kLumSatCurve, kSatSatEnabled, kSatSatCurve,

    kWheelsVisible = 40, kWheelsDiffWhite, kWheelsShadows, kWheelsMidtones, kWheelsHighlights, kWheelsSpecular,

    kSecondaryVisible = 46, kKeyByHue, kKeyByLightness, kKeyBySaturation, kKeyInvert, kKeyMiddle, kKeyRange,
    kKeyTolerance, kKeyDenoise, kKeyBlur, kShowKey, kSecondaryDiffWhite, kSecondaryShadows, kSecondaryMidtones,
    kSecondaryHighlights, kSecondarySpecular, kSecondaryTemp, kSecondaryTint, kSecondaryContrast, kSecondarySharpness,
    kSecondarySaturation,

    kVignetteVisible = 67, kVignette, kMidpoint, kRoundness, kFeather,

    kDesaturation = 72, ///< stored, but nothing renders it
    kCustomOn,          ///< whether the layers behind the colour group are rendered
    kHasExtraLayers,    ///< whether there are any; it cannot be set
    kCount
};
// clang-format on

} // namespace Tinctora::GxParameter
