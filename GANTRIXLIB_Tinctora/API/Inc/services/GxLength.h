#pragma once

#include <limits>

/// One term of a crop or a scale: pixels, a percentage of the frame, or not set.
struct SGxLength {
    static constexpr double kNotSet = std::numeric_limits<double>::max();
    static constexpr double kTolerance = 1e-9;

    double value = kNotSet;
    bool isPercent = false;

    bool bIsSet() const { return value != kNotSet; }
    /// As a size: whether it keeps all of the frame, being not set or 100 %.
    bool bIsWhole() const { return !bIsSet() || *this == SGxLength{100, true}; }

    bool operator==(const SGxLength& other) const {
        return isPercent == other.isPercent && value - other.value < kTolerance && other.value - value < kTolerance;
    }
};
