/*
 * Computes the numbers that the development of a frame needs for its colours: gains and a matrix
 * for the white balance, a scale for the exposure, a matrix into the output gamut and the
 * coefficients of the output curve. The functions share no state but constant tables. White
 * balance leads to AWG3, and leadToGamut goes on from there; the curves expect exposures in which
 * middle grey is 0.18, as exposureScale provides.
 */
#include "ArriImageSdk/Colors.h"

#include "ArriImageSdk/ColorTemperatures.h"
#include "ArriImageSdk/LogC3.h"

#include <algorithm>
#include <limits>

namespace ArriImageSdk::Transform {
namespace {

constexpr double kMiddleGray = 0.18;

/// Red, green and blue, in the order of Gamut.
constexpr TRV::Chromaticity kPrimaries[][3] = {{{0.6840, 0.3130}, {0.2210, 0.8480}, {0.0861, -0.1020}},
                                               {{0.7347, 0.2653}, {0.1424, 0.8576}, {0.0991, -0.0308}},
                                               {{0.640, 0.330}, {0.300, 0.600}, {0.150, 0.060}}};

/// What each band of the table was measured at.
constexpr double kBandKelvins[] = {2000, 2100, 2200, 2400, 2600, 2900, 3200, 3500, 3900,
                                   4300, 4700, 5100, 5600, 6500, 7500, 9000, 11000};
static_assert(std::size(kBandKelvins) == std::size(ArriColorTemperatures::kBands));

Matrix3 toXyz(Gamut gamut) { return TRV::GetMatrixToXYZ(kPrimaries[static_cast<int>(gamut)]); }

} // namespace

// Read from right to left: `colors` gives AWG3, then XYZ, then the wanted gamut. Swapping the
// factors would change the result.
Matrix3 leadToGamut(const Matrix3& colors, Gamut gamut) {
    using TRV::operator*;
    return TRV::Invert(toXyz(gamut)) * toXyz(Gamut::awg3) * colors;
}

// Our own choices, as nothing is published: even steps in 1/K, one table for all sensors, 16 units of tint to a stop.
WhiteBalance findWhiteBalance(uint32_t kelvin, double tint) {
    constexpr double kTintPerStop = 16;
    const double wanted = std::clamp<double>(kelvin, kBandKelvins[0], std::end(kBandKelvins)[-1]);
    // The search begins at the second entry, so `upper - 1` is valid even for 2000 K, where the
    // share is 0. The clamp keeps it from running past the last entry.
    const auto upper = std::lower_bound(kBandKelvins + 1, std::end(kBandKelvins), wanted) - kBandKelvins;
    // For 5000 K, between 4700 and 5100, the share is 0.765, where even steps in kelvins would
    // give 0.75.
    const double share =
        (1 / kBandKelvins[upper - 1] - 1 / wanted) / (1 / kBandKelvins[upper - 1] - 1 / kBandKelvins[upper]);
    const auto &from = ArriColorTemperatures::kBands[upper - 1], &to = ArriColorTemperatures::kBands[upper];

    WhiteBalance balance;
    balance.gains = {std::lerp(from.redGain, to.redGain, share), std::exp2(tint / kTintPerStop),
                     std::lerp(from.blueGain, to.blueGain, share)};
    for (int i = 0; i < 9; ++i)
        balance.toAwg3[i / 3][i % 3] = std::lerp(from.matrix[i / 3][i % 3], to.matrix[i / 3][i % 3], share);
    return balance;
}

double exposureScale(uint32_t exposureIndex) {
    // The first factor is a double, so no division here is one of integers. Twice the exposure
    // index gives twice the scale.
    return kMiddleGray / ArriLogC3::kNominalGray * exposureIndex / ArriLogC3::kNominalExposureIndex / UINT16_MAX;
}

Curve logC3Curve(uint32_t exposureIndex) {
    const ArriLogC3 log(exposureIndex);
    Curve curve{};
    curve.shape = log.maxValue > 1 ? Curve::kLogWithShoulder : Curve::kLog;
    // The published form works on t = x / 0.18 + blackOffset. Cut, slope and intercept are solved
    // for x here, so that the loops need not compute t below the cut. `lowest` stays 0 from the
    // initialisation.
    curve.cut = (ArriLogC3::kCut - log.blackOffset) * kMiddleGray;
    curve.scale = 1 / kMiddleGray;
    curve.offset = log.blackOffset;
    curve.logGain = log.encodingGain * std::log10(2.0);
    curve.logOffset = log.encodingOffset;
    curve.slope = log.linSlope * log.encodingGain / kMiddleGray;
    curve.intercept = (log.blackOffset * log.linSlope + log.linOffset) * log.encodingGain + log.encodingOffset;
    if (curve.shape == Curve::kLog) return curve;

    // The cubic that leaves the curve with its slope and brings a full sensor to 1.
    const double width = log.maxValue - ArriLogC3::kShoulderStart;
    // With a mean slope of 0.5 the shoulder begins with slope 1 and ends with 0.25. The terms
    // below are then -0.75 / width and 0.25 / width², and an excess of `width` becomes width * (1
    // - 0.75 + 0.25), half of it.
    const double meanSlope = ArriLogC3::kShoulderHeight / width, endSlope = meanSlope * meanSlope;
    curve.shoulderStart = ArriLogC3::kShoulderStart;
    curve.square = (3 * meanSlope - 2 - endSlope) / width;
    curve.cube = (1 + endSlope - 2 * meanSlope) / (width * width);
    return curve;
}

// An exposure of 469.8 gives a * x + 64 = 2^20, so the code is (20 - 6) / 14 * b + c = 1. At the
// cut both branches give about 0; what lies below is negative, which is why `lowest` must not stay
// 0.
Curve logC4Curve() {
    constexpr double a = ((1 << 18) - 16) / 117.45, b = 928.0 / 1023, c = 95.0 / 1023, kStops = 14;
    constexpr double kCut = -0.0180570, kStepBelowCut = 0.1135972;
    Curve curve{};
    curve.shape = Curve::kLog;
    curve.cut = kCut;
    curve.scale = a;
    curve.offset = 64;
    curve.logGain = b / kStops;
    curve.logOffset = c - 6 * b / kStops;
    curve.slope = 1 / kStepBelowCut;
    curve.intercept = -kCut / kStepBelowCut;
    curve.lowest = std::numeric_limits<float>::lowest();
    return curve;
}

// The maker's tone curve is not published: this is the plain one of BT.709, clipped.
Curve rec709Curve() {
    Curve curve{};
    curve.shape = Curve::kRec709;
    return curve;
}

} // namespace ArriImageSdk::Transform
