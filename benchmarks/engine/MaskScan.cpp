/*
 * Times the scan of a round vignette mask, row by row, beside a formula that works from each
 * pixel's distance to the centre. Both fill the same 1080p buffer, with falloff exponents of 1 and
 * 0.7.
 */
#include "Benchmark.h"
#include "masks/GxMaskContour.h"

#include <algorithm>

namespace {

using Mask = Tinctora::CGxShadingMask;

constexpr int kWidth = 1920, kHeight = 1080;
// The band runs from 750 - 341.25 = 408.75 to 1091.25 pixels from the centre, and the corners lie
// just outside it at about 1101.
constexpr float kRadius = 750, kFeather = 0.455f * kRadius;

/// The same round vignette from each pixel's distance; outside the band it spares the powers.
void ByFormula(std::vector<float>& picture, float exponent) {
    const float power = 2 * exponent + 1;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const float dx = float(x - kWidth / 2), dy = float(y - kHeight / 2);
            float t = std::clamp((kRadius + kFeather - std::sqrt(dx * dx + dy * dy)) / (2 * kFeather), 0.0f, 1.0f);
            if (t > 0 && t < 1) {
                const float rising = std::pow(t, power);
                // An exponent of 1 makes the power 3 and the curve 3t² - 2t³, so t = 0.25 becomes
                // 0.15625.
                t = rising + t * (1 - rising - std::pow(1 - t, power));
            }
            picture[y * kWidth + x] = t;
        }
}

void Run() {
    Mask mask(Mask::kVignette);
    mask.GetVignette().fRoundness = 100;
    mask.SetFrameRect({0, 0, kWidth, kHeight}, false);
    std::vector<float> picture(kWidth * kHeight);
    const std::pair<const char*, float> rows[] = {{"scan of a round vignette, 1080p", 1},
                                                  {"the same with a falloff exponent of 0.7", 0.7f}};
    for (const auto& row : rows) {
        // The mask is shared by both rows, so its falloff is set anew before each is timed.
        mask.GetData().poActiveContour->AdjustFalloff(row.second, 0.5, false, true);
        const auto scan = [&] {
            for (int y = 0; y < kHeight; ++y) mask.BuildRasterEdges(y, 0, kWidth, kWidth, y, picture.data(), false);
        };
        benchmark::Compare(
            row.first, scan, [&] { ByFormula(picture, row.second); }, "its formula");
    }
}

const benchmark::Group kGroup("engine.masks", Run);

} // namespace
