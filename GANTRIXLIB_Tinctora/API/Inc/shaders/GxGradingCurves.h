#pragma once

// The tone curves of which the look-up functions are made. Inputs run from 0 to 1. Any thread may call them.

/// 0 for not-a-number.
inline double fGxClampToUnit(double x) { return x > 0 ? (x < 1 ? x : 1) : 0; }

/// An S around 0.5 with the slope `contrast`: straight until it is `knee` of the way to black or white, which stay.
double fGxSoftKneeContrast(double x, double contrast, double knee);

/// x times `gain` up to the output `knee`, then a power curve to (1, 1). A gain up to 1 stays straight, unless
/// `bScaleKnee` lowers the knee with it.
double fGxSoftKneeGain(double x, double gain, double knee, bool bScaleKnee);

/// The same with a cubic above the knee, which reaches (1, 1) with `endSlope`. A gain up to 1 stays straight.
double fGxSoftKneeGainHermite(double x, double gain, double endSlope, double knee);

/// Both clamp their input.
double fGxGamma24ToLinear(double x);
double fGxLinearToGamma24(double x);
