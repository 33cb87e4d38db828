#pragma once

// From an Alexa's linear sensor values to LogC. `SGxAlexaLogCParams` computes the parameters.

#include "cpu_kernels/formulas/Common.h"

enum {
    kLogCCutPoint,
    kLogCBlackSignal,
    kLogCBlackOffset,
    kLogCLinSlope,
    kLogCLinOffset,
    kLogCEncodingGain,
    kLogCEncodingOffset,
    kLogCGraySignalRcp,
    kLogCMaxValueM08,
    kLogCNegMaxValueM08,
    kLogCMaxValueM08Rcp,
    kLogCMaxValueGT1,
    kLogCDSqr,
    // Only of the form with a matrix.
    kLogCMatrixR0,
    kLogCMatrixR1,
    kLogCMatrixR2,
    kLogCInvPrescale
};

/// Where the largest code would pass 1, a cubic leads from 0.8 to 1 in its place.
GX_INLINE Pixel LogCRollOff(Site s, Pixel code) {
    const Pixel knee = Splat(0.8f), one = Splat(1.0f);
    const Pixel t = (code - knee) * Parameter(s, kLogCMaxValueM08Rcp), rest = one - t;
    const Pixel fromKnee = knee * (one + t + t) + Parameter(s, kLogCMaxValueM08) * t;
    const Pixel fromTop = Splat(3.0f) - t - t + Parameter(s, kLogCNegMaxValueM08) * Parameter(s, kLogCDSqr) * rest;
    const Pixel applies = Slt(knee, code) * Parameter(s, kLogCMaxValueGT1) - Splat(0.5f);
    return Cmp(applies, code, fromKnee * rest * rest + fromTop * t * t);
}

GX_INLINE Pixel LogCOfSignal(Site s, Pixel signal) {
    const float sensorBlack = 0.0039063096f;
    // The two blacks nearly cancel, so they meet first.
    const Pixel exposure = Mad(signal + (Splat(sensorBlack) - Parameter(s, kLogCBlackSignal)),
                               Parameter(s, kLogCGraySignalRcp), Parameter(s, kLogCBlackOffset));
    const Pixel logarithm = Cmp(Parameter(s, kLogCCutPoint) - exposure, Log10(exposure),
                                Mad(exposure, Parameter(s, kLogCLinSlope), Parameter(s, kLogCLinOffset)));
    const Pixel code = Mad(logarithm, Parameter(s, kLogCEncodingGain), Parameter(s, kLogCEncodingOffset));
    return LogCRollOff(s, Max(code, Splat(0.0f)));
}

GX_INLINE Pixel AlexaLogCRGBA(Site s) { return LogCOfSignal(s, Input(s, 0, 0)); }

GX_INLINE Pixel AlexaLogCRGB(Site s) {
    const Pixel c = Input(s, 0, 0);
    const Pixel wide =
        Transform(c, Parameter(s, kLogCMatrixR0), Parameter(s, kLogCMatrixR1), Parameter(s, kLogCMatrixR2));
    return WithAlpha(LogCOfSignal(s, wide * Parameter(s, kLogCInvPrescale)), c.w);
}
