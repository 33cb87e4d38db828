#include "Truvane/Curves.h"

#include <algorithm>
#include <cmath>

namespace TRV {
namespace {

// SMPTE ST 2084
constexpr double kPQPeak = 10000;
constexpr double kM1 = 2610.0 / 16384, kM2 = 2523.0 / 32;
constexpr double kC1 = 3424.0 / 4096, kC2 = 2413.0 / 128, kC3 = 2392.0 / 128;

double PQEncode(double luminance) {
    const double p = std::pow(luminance / kPQPeak, kM1);
    return std::pow((kC1 + kC2 * p) / (1 + kC3 * p), kM2);
}

/// 0 beyond the pole at 1.992.
double PQDecode(double signal) {
    const double p = std::pow(signal, 1 / kM2);
    return kPQPeak * std::pow(std::max((p - kC1) / (kC2 - kC3 * p), 0.0), 1 / kM1);
}

// The reference rendering of ITU-R BT.2100. Its two pieces change where they meet, so that it has an inverse.
constexpr double kSceneStretch = 59.520834, kToeSlope = 267.84, kToeEnd = 0.00033608;

double SceneToDisplay(double scene) {
    const double signal = scene < kToeEnd ? kToeSlope * scene : 1.099 * std::pow(kSceneStretch * scene, 0.45) - 0.099;
    return 100 * std::pow(signal, 2.4);
}

double DisplayToScene(double luminance) {
    const double signal = std::pow(luminance / 100, 1 / 2.4);
    if (signal < kToeSlope * kToeEnd) return signal / kToeSlope;
    return std::pow((signal + 0.099) / 1.099, 1 / 0.45) / kSceneStretch;
}

double ScenePQEncode(double scene) { return PQEncode(SceneToDisplay(scene)); }
double ScenePQDecode(double signal) { return DisplayToScene(PQDecode(signal)); }

// ITU-R BT.2100
constexpr double kHLGA = 0.17883277, kHLGB = 0.28466892, kHLGC = 0.55991073;

double HLGEncode(double scene) {
    return scene < 1.0 / 12 ? std::sqrt(3 * scene) : kHLGA * std::log(12 * scene - kHLGB) + kHLGC;
}

double HLGDecode(double signal) {
    return signal < 0.5 ? signal * signal / 3 : (std::exp((signal - kHLGC) / kHLGA) + kHLGB) / 12;
}

double HLGWhite(double luminance) {
    constexpr double kReferenceSignal = 0.75, kSystemGamma = 1.2;
    constexpr double kReferenceLuminance = zelmediatypes::color::ColorManagementSettings::kDefaultGraphicsWhite;
    return HLGDecode(kReferenceSignal) * std::pow(luminance / kReferenceLuminance, 1 / kSystemGamma);
}

// Academy S-2016-001
constexpr double kCctSlope = 10.5402377416545, kCctOffset = 0.0729055341958355, kCctToeEnd = 0.0078125;

double ACEScctEncode(double linear, double) {
    return linear <= kCctToeEnd ? kCctSlope * linear + kCctOffset : (std::log2(linear) + 9.72) / 17.52;
}

double ACEScctDecode(double signal, double) {
    if (signal <= kCctSlope * kCctToeEnd + kCctOffset) return (signal - kCctOffset) / kCctSlope;
    return std::exp2(signal * 17.52 - 9.72);
}

template <double (*ofMagnitude)(double)>
double Mirrored(double value, double) {
    return value < 0 ? -ofMagnitude(-value) : ofMagnitude(value);
}

double SignedPower(double value, double exponent) { return std::copysign(std::pow(std::abs(value), exponent), value); }
double SignedRoot(double value, double exponent) { return SignedPower(value, 1 / exponent); }
double Unchanged(double value, double) { return value; }
double One(double) { return 1; }

constexpr Curve kLinearCurve{Unchanged, Unchanged, One};
constexpr Curve kPowerCurve{SignedPower, SignedRoot, One};
constexpr Curve kDisplayPQCurve{Mirrored<PQDecode>, Mirrored<PQEncode>, [](double luminance) { return luminance; }};
constexpr Curve kScenePQCurve{Mirrored<ScenePQDecode>, Mirrored<ScenePQEncode>, DisplayToScene};
constexpr Curve kHLGCurve{Mirrored<HLGDecode>, Mirrored<HLGEncode>, HLGWhite};
constexpr Curve kACEScctCurve{ACEScctDecode, ACEScctEncode, One};

} // namespace

const Curve* FindCurve(QB::ColorTags::TransferCharacteristic characteristic,
                       QB::ColorTags::VideoColorimetry colorimetry) {
    using enum QB::ColorTags::TransferCharacteristic;
    const bool isScene = colorimetry == QB::ColorTags::VideoColorimetry::kSceneReferred;
    switch (characteristic) {
    case kLinear:
        return &kLinearCurve;
    case kBT709:
        return &kPowerCurve;
    case kPQ:
        return isScene ? &kScenePQCurve : &kDisplayPQCurve;
    case kHLG:
        return &kHLGCurve;
    case kACEScct:
        return &kACEScctCurve;
    }
    return nullptr;
}

} // namespace TRV
