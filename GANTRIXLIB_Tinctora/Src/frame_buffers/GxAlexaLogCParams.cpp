#include "frame_buffers/GxAlexaLogCParams.h"

#include "ArriImageSdk/ColorTemperatures.h"

#include <cmath>
#include <cstring>
#include <numbers>

using ArriColorTemperatures::kBands;

namespace {

constexpr double kCut = 1.0 / 9;
/// What the sensor gives for black: 16 of 4095.
constexpr double kBlackSignal = 0.003907203907203907;
constexpr double kNominalExposureIndex = 400;
/// What the sensor gives for middle grey, above black, at the nominal index.
constexpr double kNominalGray = 0.01;
constexpr double kNominalGain = 0.2565982404692082;
constexpr double kGainLossPerStop = 0.03666666666666667;
/// The 10-bit codes 400 and 95, which middle grey and black get at every index.
constexpr double kGrayCode = 0.39100684261974583;
constexpr double kBlackCode = 0.09286412512218964;
constexpr double kShoulderStart = 0.8;
constexpr double kShoulderHeight = 0.2;

} // namespace

void SGxAlexaLogCParams::Reset() {
    SGxAlexaLogCParams blank;
    std::memcpy(blank.wgMatrix, wgMatrix, sizeof wgMatrix);
    *this = blank;
}

void SGxAlexaLogCParams::SetExposureIndex(double exposureIndex) {
    const double speed = exposureIndex / kNominalExposureIndex, gray = kNominalGray / speed;
    cutPointParam = kCut;
    blackSignalParam = kBlackSignal;
    linSlope = 1 / (std::numbers::ln10 * kCut);
    linOffset = std::log10(kCut) - linSlope * kCut;
    graySignalRcp = 1 / gray;
    encodingGain = (1 - std::log(speed) / std::numbers::ln2 * kGainLossPerStop) * kNominalGain;

    // The two offsets depend on each other; the camera's curves come from exactly three rounds.
    encodingOffset = kGrayCode;
    for (int round = 0; round < 3; ++round) {
        blackOffset = ((kBlackCode - encodingOffset) / encodingGain - linOffset) / linSlope;
        encodingOffset = kGrayCode - std::log10(blackOffset + 1) * encodingGain;
    }

    const double white = (1 - kBlackSignal) / gray + blackOffset;
    maxValue = (white > kCut ? std::log10(white) : white * linSlope + linOffset) * encodingGain + encodingOffset;
    maxValueM08 = maxValue - kShoulderStart;
    negMaxValueM08 = -maxValueM08;
    maxValueM08Rcp = 1 / maxValueM08;
    maxValueGT1 = maxValue > 1 ? 1.0 : 0.0;
    dSqr = std::pow(kShoulderHeight / maxValueM08, 2);
}

void SGxAlexaLogCParams::GetCCTMatrix(uint32_t kelvin) {
    std::memcpy(wgMatrix, kBands[nGetCCTBand(kelvin)].matrix, sizeof wgMatrix);
}

uint32_t nGetCCTBand(uint32_t kelvin) { return ArriColorTemperatures::FindBand(kelvin); }

void GetCCTGains(uint32_t kelvin, double* first, double* second) {
    *first = kBands[nGetCCTBand(kelvin)].redGain;
    *second = kBands[nGetCCTBand(kelvin)].blueGain;
}
