#pragma once

// The steps that several look-up functions take on a signal.

#include "shaders/GxGradingCurves.h"

#include <cmath>

/// 1 - (1 - x)^exponent, which below 0 goes on straight.
inline double fGxScreenPower(double x, double exponent) { return fGxSoftKneeGain(x, exponent, 0, true); }

/// x^exponent, which above 1 goes on straight.
inline double fGxGammaStep(double x, double exponent) { return 1 - fGxScreenPower(1 - x, exponent); }

/// With the slope `factor` at 0.5. In linear mode the upper half is straight, so it may pass 1.
inline double fGxContrastStep(double signal, double factor, bool linearMode) {
    return linearMode && signal >= 0.5 ? (signal - 0.5) * factor + 0.5 : fGxSoftKneeContrast(signal, factor, 0);
}

/// Light that may exceed 1.
inline double fGxUnclampedGamma24ToLinear(double signal) { return signal > 0 ? std::pow(signal, 2.4) : 0; }
