#pragma once

#include <cmath>
#include <numbers>

/** The numbers of the LogC3 curve at one exposure index.
 *
 *  With e = exposure / middle grey + blackOffset, the code is (log10(e) above kCut, else e * linSlope + linOffset) *
 *  encodingGain + encodingOffset. When maxValue is above 1, a shoulder bends the codes from kShoulderStart on. */
struct ArriLogC3 {
    static constexpr double kCut = 1.0 / 9;
    /// What the sensor gives for black: 16 of 4095.
    static constexpr double kBlackSignal = 0.003907203907203907;
    static constexpr double kNominalExposureIndex = 400;
    /// What the sensor gives for middle grey, above black, at the nominal index.
    static constexpr double kNominalGray = 0.01;
    static constexpr double kShoulderStart = 0.8;
    static constexpr double kShoulderHeight = 0.2;

    explicit ArriLogC3(double exposureIndex) {
        constexpr double kNominalGain = 0.2565982404692082, kGainLossPerStop = 0.03666666666666667;
        // The 10-bit codes 400 and 95, which middle grey and black get at every index.
        constexpr double kGrayCode = 0.39100684261974583, kBlackCode = 0.09286412512218964;

        const double speed = exposureIndex / kNominalExposureIndex;
        graySignal = kNominalGray / speed;
        encodingGain = (1 - std::log(speed) / std::numbers::ln2 * kGainLossPerStop) * kNominalGain;

        // The two offsets depend on each other; the camera's curves come from exactly three rounds.
        encodingOffset = kGrayCode;
        for (int round = 0; round < 3; ++round) {
            blackOffset = ((kBlackCode - encodingOffset) / encodingGain - linOffset) / linSlope;
            encodingOffset = kGrayCode - std::log10(blackOffset + 1) * encodingGain;
        }

        const double white = (1 - kBlackSignal) / graySignal + blackOffset;
        maxValue = (white > kCut ? std::log10(white) : white * linSlope + linOffset) * encodingGain + encodingOffset;
    }

    double linSlope = 1 / (std::numbers::ln10 * kCut);
    double linOffset = std::log10(kCut) - linSlope * kCut;
    double graySignal, encodingGain, encodingOffset, blackOffset;
    double maxValue; ///< of a full sensor, before the shoulder
};
