// The weights that confine a correction to some tones or colours.

#include "shaders/GxGradingCurves.h"
#include "shaders/lookups/LookupFunctions.h"

#include <algorithm>
#include <cmath>

using Table = CGxShaderLookupTable;
using Tinctora::CGxMetaDataStorage;

// Shadows fall in a straight line from 1 at black to 0 at the low end, highlights rise from the
// high start to 1 at white, and the midtones get the remainder. With ends at 0.25 and 0.75, x =
// 0.1 gives 0.6, 0.4 and 0.
void Table::CLowMidHighFunction::Bake(float* pBuffer, const CGxMetaDataStorage&, const CGxString&, Hash* pHash) const {
    enum { kLowEnd, kHighStart, kNeeded };
    enum { kLowChannel, kMidChannel, kHighChannel };
    if (!bBeginBake(pHash, "CLowMidHighFunction", kNeeded)) return;

    constexpr double kSteepest = 10000;
    // Avoids a division by 0; 1 / 0.0001 is 10000 too, so the slope does not jump at the limit.
    const double lowSlope = fGet(kLowEnd) > 0.0001 ? 1 / fGet(kLowEnd) : kSteepest;
    const double highSlope = fGet(kHighStart) < 0.9999 ? 1 / (1 - fGet(kHighStart)) : kSteepest;
    for (uint32_t entry = 0; entry < kWidth; ++entry) {
        const double x = fGetInput(entry);
        const auto low = float(fGxClampToUnit(1 - x * lowSlope));
        const auto high = float(fGxClampToUnit(x - fGet(kHighStart)) * highSlope);
        Store(pBuffer, kLowChannel, entry, low);
        Store(pBuffer, kMidChannel, entry, 1.0f - low - high);
        Store(pBuffer, kHighChannel, entry, high);
    }
}

double Table::CHLSRangeFunction::fWeigh(int axis, double distance) const {
    const double softness = fGet(kSoftness, axis);
    // How far the distance lies inside the outer edge. With range 30 and softness 10, a distance
    // of 35 has depth 5 and weight 0.5. Without softness the edge is hard and nothing is divided.
    const double depth = softness + fGet(kRange, axis) - distance;
    if (depth <= kTolerance) return 0;
    return softness > kTolerance ? std::min(depth / softness, 1.0) : 1;
}

void Table::CHLSRangeFunction::BakeSpareChannel(float* pBuffer) const {
    if (nGetVariableCount() < kNeeded) return;
    // Of the circle. `ShareOfGreys` of the qualifiers has the same.
    const double softness = fGet(kSoftness), unselected = 1 - fWeigh(kHue, kCircle / 2);
    const double beyond = std::max(kCircle / 2 - softness - fGet(kRange), 0.0);
    // Each of the two soft flanks leaves out half its width, or less where the opposite hue cuts
    // it short, hence the square. Range 150 and softness 20 give (20 + 2 * 10) / 360 = 0.11, and
    // so an alpha of about 0.89.
    const double leftOut = (unselected * unselected * softness + 2 * beyond) / kCircle;
    FillAlphaBeside(pBuffer, kHue, bIsSelected(kHue) ? float(fGxClampToUnit(2 - 10 * leftOut)) : 1);
}

void Table::CHLSRangeFunction::Bake(float* pBuffer, const CGxMetaDataStorage&, const CGxString&, Hash* pHash) const {
    if (!bBeginBake(pHash, "CHLSRangeFunction", kNeeded)) return;

    const auto weigh = [&](int axis, double position) {
        double distance = std::abs(position * (axis == kHue ? kCircle : 1) - fGet(kCenter, axis));
        // Takes the shorter way round the circle: from centre 350 to hue 10 it is 20, not 340.
        if (axis == kHue && distance > kCircle / 2) distance = std::abs(distance - kCircle);
        return fWeigh(axis, distance);
    };

    for (int axis = 0; axis < kAxes; ++axis) FeedNumber(pHash, uint8_t{bIsSelected(axis)});
    for (uint32_t entry = 0; entry < kWidth; ++entry) {
        const double cellCenter = (entry + 0.5) / kWidth;
        for (int axis = 0; axis < kAxes; ++axis) {
            Store(pBuffer, axis, entry, bIsSelected(axis) ? weigh(axis, cellCenter) : 1);
            // The weights stand in for the luminance and saturation components, of which
            // bBeginBake feeds none.
            FeedNumber(pHash, fLoad(pBuffer, axis, entry));
        }
    }
}
