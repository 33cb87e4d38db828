#pragma once

// The curves between a signal and linear light, for values from 0 up: one text for the processor and for graphics
// devices. Who includes it, only sources, defines first
//
//   Real, Scalar  what is converted, and a plain number: both a double in C++; in OpenCL a float3, the colours of a
//                 pixel, and a float
//   CURVE_NUMBER  what stands before a constant of the file: constexpr, constant
//   CURVE         what stands before a function

CURVE_NUMBER Scalar kPQPeak = 10000; ///< cd/m²
CURVE_NUMBER Scalar kPQM1 = (Scalar)2610 / 16384, kPQM2 = (Scalar)2523 / 32;
CURVE_NUMBER Scalar kPQC1 = (Scalar)3424 / 4096, kPQC2 = (Scalar)2413 / 128, kPQC3 = (Scalar)2392 / 128;

/// SMPTE ST 2084, of cd/m².
CURVE Real PQEncode(Real luminance) {
    const Real p = pow(luminance / kPQPeak, (Real)kPQM1);
    return pow((kPQC1 + kPQC2 * p) / (1 + kPQC3 * p), (Real)kPQM2);
}
/// The curve has a pole at 1.992, which saturated colours can pass. From 1.9 on it stays all but flat.
CURVE Real PQDecode(Real signal) {
    // Both differences are small beside the root, which lies near 1: its distance from 1 keeps their digits.
    const Real below = expm1(log(signal) / kPQM2);
    const Real divisor = fmax((kPQC2 - kPQC3) - kPQC3 * below, (Scalar)0.0113);
    const Real share = fmax((below + (1 - kPQC1)) / divisor, (Real)0);
    return kPQPeak * pow(share, (Real)(1 / kPQM1));
}

CURVE_NUMBER Scalar kHLGA = (Scalar)0.17883277, kHLGB = (Scalar)0.28466892, kHLGC = (Scalar)0.55991073;

/// ITU-R BT.2100, of the scene's light from 0 to 1.
CURVE Real HLGEncode(Real scene) {
    return scene < (Scalar)1 / 12 ? sqrt(3 * scene) : kHLGA * log(12 * scene - kHLGB) + kHLGC;
}
CURVE Real HLGDecode(Real signal) {
    return signal < (Scalar)0.5 ? signal * signal / 3 : (exp((signal - kHLGC) / kHLGA) + kHLGB) / 12;
}

CURVE_NUMBER Scalar kCctSlope = (Scalar)10.5402377416545, kCctOffset = (Scalar)0.0729055341958355;
CURVE_NUMBER Scalar kCctToeEnd = (Scalar)0.0078125;

/// Academy S-2016-001, also below 0.
CURVE Real ACEScctEncode(Real linear) {
    return linear <= kCctToeEnd ? kCctSlope * linear + kCctOffset : (log2(linear) + (Scalar)9.72) / (Scalar)17.52;
}
CURVE Real ACEScctDecode(Real signal) {
    return signal <= kCctSlope * kCctToeEnd + kCctOffset ? (signal - kCctOffset) / kCctSlope
                                                         : exp2(signal * (Scalar)17.52 - (Scalar)9.72);
}
