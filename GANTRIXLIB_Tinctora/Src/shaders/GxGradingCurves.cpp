/*
 * Applies contrast or gain to a single value, bending the line above a knee so that it arrives at
 * 1 instead of running past it. Contrast treats the distance from 0.5 this way and mirrors the
 * result to both sides. The Hermite variant lets the caller choose the slope at the end.
 */
#include "shaders/GxGradingCurves.h"

#include <cmath>

namespace {

/// The line of that slope up to the output `knee`; from there a power curve that starts as steep and ends at (1, 1).
double fLineWithKnee(double x, double slope, double knee) {
    const double start = knee / slope;
    if (!(x > start)) return x * slope;
    // This exponent makes the slopes agree at the knee: slope 2 and knee 0.5 give a start of 0.25
    // and an exponent of 2 * 0.75 / 0.5 = 3.
    const double exponent = slope * (1 - start) / (1 - knee);
    return (1 - std::pow(1 - (x - start) / (1 - start), exponent)) * (1 - knee) + knee;
}

} // namespace

double fGxSoftKneeContrast(double x, double contrast, double knee) {
    // A contrast up to 1 scales the knee too, so the bend still starts at the input `knee`.
    const double distance = fLineWithKnee(2 * std::abs(x - 0.5), contrast, contrast > 1 ? knee : contrast * knee);
    return x >= 0.5 ? 0.5 + 0.5 * distance : 0.5 - 0.5 * distance;
}

double fGxSoftKneeGain(double x, double gain, double knee, bool bScaleKnee) {
    if (gain > 1) return fLineWithKnee(x, gain, knee);
    return bScaleKnee ? fLineWithKnee(x, gain, knee * gain) : x * gain;
}

double fGxSoftKneeGainHermite(double x, double gain, double endSlope, double knee) {
    const double start = knee / gain;
    if (!(gain > 1 && x > start)) return x * gain;

    const double u = (x - start) / (1 - start), u2 = u * u, u3 = u2 * u;
    const double stretch = (1 - start) / (1 - knee);
    const double rise = (u3 - 2 * u2 + u) * stretch * gain + (3 * u2 - 2 * u3) + (u3 - u2) * stretch * endSlope;
    return knee + (1 - knee) * rise;
}

double fGxGamma24ToLinear(double x) { return std::pow(fGxClampToUnit(x), 2.4); }
double fGxLinearToGamma24(double x) { return std::pow(fGxClampToUnit(x), 0.4166666666666667); }
