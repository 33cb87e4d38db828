/*
 * Derives the constants of an ARRI LogC3 curve from an exposure index, and looks up the colour
 * matrix and the red and blue gains in a table of colour temperature bands; curve and matrix are
 * set independently of each other.
 */
#include "frame_buffers/GxAlexaLogCParams.h"

#include "ArriImageSdk/ColorTemperatures.h"
#include "ArriImageSdk/LogC3.h"

#include <cmath>
#include <cstring>

using ArriColorTemperatures::kBands;

// Everything but `wgMatrix` returns to its default. The matrix travels through a fresh object, so
// a field that is added later is reset without a line here.
void SGxAlexaLogCParams::Reset() {
    SGxAlexaLogCParams blank;
    std::memcpy(blank.wgMatrix, wgMatrix, sizeof wgMatrix);
    *this = blank;
}

void SGxAlexaLogCParams::SetExposureIndex(double exposureIndex) {
    const ArriLogC3 curve(exposureIndex);
    cutPointParam = ArriLogC3::kCut;
    blackSignalParam = ArriLogC3::kBlackSignal;
    linSlope = curve.linSlope;
    linOffset = curve.linOffset;
    graySignalRcp = 1 / curve.graySignal;
    encodingGain = curve.encodingGain;
    encodingOffset = curve.encodingOffset;
    blackOffset = curve.blackOffset;
    maxValue = curve.maxValue;
    maxValueM08 = maxValue - ArriLogC3::kShoulderStart;
    negMaxValueM08 = -maxValueM08;
    maxValueM08Rcp = 1 / maxValueM08;
    maxValueGT1 = maxValue > 1 ? 1.0 : 0.0;
    dSqr = std::pow(ArriLogC3::kShoulderHeight / maxValueM08, 2);
}

void SGxAlexaLogCParams::GetCCTMatrix(uint32_t kelvin) {
    std::memcpy(wgMatrix, kBands[nGetCCTBand(kelvin)].matrix, sizeof wgMatrix);
}

uint32_t nGetCCTBand(uint32_t kelvin) { return ArriColorTemperatures::FindBand(kelvin); }

void GetCCTGains(uint32_t kelvin, double* first, double* second) {
    *first = kBands[nGetCCTBand(kelvin)].redGain;
    *second = kBands[nGetCCTBand(kelvin)].blueGain;
}
