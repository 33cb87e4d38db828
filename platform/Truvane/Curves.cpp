/*
 * Keeps one constant table per transfer curve, holding its two directions and the linear value of
 * graphics white. The shared formulas are compiled here with double for both number types, then
 * wrapped so that all fit one signature whose exponent only the power curve uses. FindCurve hands
 * out pointers to these constants, so callers never free them.
 */
#include "Truvane/Curves.h"

#include <algorithm>
#include <cmath>

namespace TRV {
namespace {

using Real = double;
using Scalar = double;
#define CURVE_NUMBER constexpr
#define CURVE inline
#include "Truvane/CurveFormulas.h"

// The reference rendering of ITU-R BT.2100. Its two pieces change where they meet, so that it has an inverse.
constexpr double kSceneStretch = 59.520834, kToeSlope = 267.84, kToeEnd = 0.00033608;

double SceneToDisplay(double scene) {
    // Scene 1 gives a signal near 6.813, whose power 2.4 is about 100, hence 10000 cd/m², the peak
    // of PQ.
    const double signal = scene < kToeEnd ? kToeSlope * scene : 1.099 * std::pow(kSceneStretch * scene, 0.45) - 0.099;
    return 100 * std::pow(signal, 2.4);
}

double DisplayToScene(double luminance) {
    const double signal = std::pow(luminance / 100, 1 / 2.4);
    // The product is the signal at the seam, about 0.09, so each value returns through the piece
    // that made it.
    if (signal < kToeSlope * kToeEnd) return signal / kToeSlope;
    return std::pow((signal + 0.099) / 1.099, 1 / 0.45) / kSceneStretch;
}

double ScenePQEncode(double scene) { return PQEncode(SceneToDisplay(scene)); }
double ScenePQDecode(double signal) { return DisplayToScene(PQDecode(signal)); }

double HLGWhite(double luminance) {
    constexpr double kReferenceSignal = 0.75, kSystemGamma = 1.2;
    constexpr double kReferenceLuminance = zelmediatypes::color::ColorManagementSettings::kDefaultGraphicsWhite;
    // Undoes the system gamma: twice the luminance needs only 2^(1/1.2), about 1.78 times, the
    // scene light.
    return HLGDecode(kReferenceSignal) * std::pow(luminance / kReferenceLuminance, 1 / kSystemGamma);
}

template <double (*ofNumber)(double)>
double Plain(double value, double) {
    return ofNumber(value);
}

template <double (*ofMagnitude)(double)>
double Mirrored(double value, double) {
    // The formulas take roots and logarithms, which give NaN below zero, so the sign is set aside
    // and put back.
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
// Not mirrored, because the straight toe already covers negative values.
constexpr Curve kACEScctCurve{Plain<ACEScctDecode>, Plain<ACEScctEncode>, One};

} // namespace

const Curve* FindCurve(QB::ColorTags::TransferCharacteristic characteristic,
                       QB::ColorTags::VideoColorimetry colorimetry) {
    using enum QB::ColorTags::TransferCharacteristic;
    // Only PQ has separate display and scene tables; the other curves ignore the colorimetry.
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
