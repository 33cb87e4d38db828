#pragma once

#include <cstdint>

/** What the kernels need to turn an Alexa's linear sensor values into LogC. The fields have the kernels' names. */
struct SGxAlexaLogCParams {
    /// From the sensor's colours to the wide gamut, row by row.
    double wgMatrix[3][3] = {};

    double cutPointParam = 0;
    double blackSignalParam = 0;
    double blackOffset = 0;
    double linSlope = 0;
    double linOffset = 0;
    double encodingGain = 0;
    double encodingOffset = 0;
    /// The code of the sensor's largest value. The five fields behind `graySignalRcp` roll off what lies above 0.8.
    double maxValue = 0;
    double graySignalRcp = 0;
    double maxValueM08 = 0;
    double negMaxValueM08 = 0;
    double maxValueM08Rcp = 0;
    double maxValueGT1 = 0;
    double dSqr = 0;

    /// Sets the curve's parameters to 0. The matrix stays.
    void Reset();
    /// Computes the curve's parameters; they are finite only for a positive index.
    void SetExposureIndex(double exposureIndex);
    /// Sets the matrix for a colour temperature.
    void GetCCTMatrix(uint32_t kelvin);
};

/// Which of the 17 bands of colour temperature, from 0 for the warmest light, holds this one.
uint32_t nGetCCTBand(uint32_t kelvin);
/// The gains of red and of blue that balance light of this colour temperature.
void GetCCTGains(uint32_t kelvin, double* first, double* second);
