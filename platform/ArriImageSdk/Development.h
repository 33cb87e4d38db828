#pragma once

#include "ArriImageSdk/Colors.h"

namespace ArriImageSdk::Transform {

/// All that is to be done to the bytes of a sample. The decoder has checked it against them.
struct Development {
    Packing packing;
    uint32_t storedWidth;
    /// The part of the stored picture that is shown; at least 2 x 2.
    uint32_t left, top, width, height;

    bool hasFilterArray;
    uint32_t redColumn, redRow; ///< 0 or 1, in the stored picture
    WhiteBalance balance;
    double exposureScale;

    Gamut gamut;
    Curve curve;

    bool flips, flops;
    uint32_t targetWidth, targetHeight;

    /// The fastest that this processor can run, unless a test names others.
    const DevelopKernels* kernels;
};

} // namespace ArriImageSdk::Transform
