/*
 * Keeps the colour settings for developing Sony RAW codes: a curve table, a gamut matrix and the
 * scale that fits the levels to the table. The gamma mode chooses the table and, together with
 * gamut mode and white balance, the matrix. Setting a level only marks a change, so
 * UpdateLevelScale has to run before mLevelMin and mLevelMax are read.
 */
#include "CameraRaw/RDControlColor.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

// ---- The published curves. Light is 1 at the sensor's white, which is a reflectance of 90 %.

double EncodeRec709(double light) {
    // The clamp takes negative light to 0 and light above 1 to 1; the two S-Log curves below are
    // not clamped.
    return std::clamp(light < 0.018 ? 4.5 * light : 1.099 * std::pow(light, 0.45) - 0.099, 0.0, 1.0);
}

double EncodeSLog2(double light) {
    // Negative light takes a straight line, since the logarithm has no value once its argument
    // drops to zero or below.
    const double level = light >= 0 ? 0.432699 * std::log10(155 * light / 219 + 0.037584) + 0.616596 + 0.03
                                    : 3.53881278538813 * light + 0.030001222851889303;
    // Places the level in the 10-bit video range: 0 becomes 64/1024 and 1 becomes 940/1024.
    return (876 * level + 64) / 1024;
}

double EncodeSLog3(double light) {
    constexpr double kKnee = 0.01125;
    const double reflectance = 0.9 * light;
    // Both parts give about 171.2 at the knee, so the curve has no jump. A light of 0.2 is a
    // reflectance of 0.18 and gives 420/1023.
    return (reflectance >= kKnee ? 420 + 261.5 * std::log10((reflectance + 0.01) / 0.19)
                                 : reflectance * (171.2102946929 - 95) / kKnee + 95) /
           1023;
}

struct Table {
    explicit Table(double (*encode)(double)) {
        // Whatever levels a file has: pictures have always been developed with these.
        constexpr double kBlack = 512, kWhite = 5472;
        // Code 512 is light 0 and code 5472 is light 1. Codes below 512 give negative light, which
        // works because the subtraction is done in double.
        for (uint32_t code = 0; code <= RDControlColor::kLastCode; ++code)
            entries[code] = static_cast<float>(encode((code - kBlack) / (kWhite - kBlack)));
    }
    float entries[RDControlColor::kLastCode + 1];
};

template <double (*Encode)(double)>
const float* GetTable() {
    // Built at the first call for a curve and then shared. The pointer stays valid until the
    // program ends, so copies of the settings can keep it.
    static const Table table(Encode);
    return table.entries;
}

// The gamma mode is the index, so the order here must follow its numbering. The last two modes
// share a table.
constexpr const float* (*kTables[RDControlColor::kGammaModes])() = {GetTable<EncodeRec709>, GetTable<EncodeSLog2>,
                                                                    GetTable<EncodeSLog3>, GetTable<EncodeSLog3>};

// ---- From the camera's gamut

// clang-format off
constexpr RDControlColor::Matrix kToCineGamut = {
    1.1642236f,    -0.1768455f,   0.012622008f,
    0.026050951f,   0.9341657f,   0.039783347f,
    0.024699636f,   0.021559231f, 0.95374113f};
// The rows of this matrix and of the two below add up to 1, so equal channels stay equal and gray
// stays gray. In the first row, 1.8779 - 0.7942 - 0.0837 = 1.
constexpr RDControlColor::Matrix kToRec709ByPrimaries = {
    1.8779151f,    -0.7941688f,  -0.083746366f,
   -0.17680699f,    1.3509996f,  -0.17419264f,
   -0.026201127f,  -0.14842226f,  1.1746234f};
constexpr RDControlColor::Matrix kToRec709InDaylight = {
    2.0859458f,    -1.0157042f,  -0.07024176f,
   -0.10715935f,    1.3208394f,  -0.21368007f,
    0.02840002f,   -0.27186978f,  1.2434697f};
constexpr RDControlColor::Matrix kToRec709InTungsten = {
    2.39195f,      -1.3997527f,   0.00780301f,
   -0.10671444f,    1.3589851f,  -0.2522706f,
    0.02342318f,   -0.2508866f,   1.2274634f};
// clang-format on

constexpr uint32_t kGamutByPrimaries = 1;
constexpr uint32_t kWarmestDaylight = 5000;

} // namespace

RDControlColor::RDControlColor() { SetGammaAndGamut(mGammaMode, mGamutMode); }

// The exchange yields the old level, so setting the same value marks nothing, and an earlier mark
// is kept until the scale is updated.
void RDControlColor::SetBlackLevel(uint32_t level) { mBlackLevelChanged |= std::exchange(mBlackLevel, level) != level; }

void RDControlColor::SetWhiteLevel(uint32_t level) { mWhiteLevelChanged |= std::exchange(mWhiteLevel, level) != level; }

void RDControlColor::SetWhiteBalance(uint32_t colorTemperature, uint32_t tint) {
    mColorTemperature = colorTemperature;
    mTint = tint;
    SelectMatrix();
}

bool RDControlColor::SetGammaAndGamut(uint32_t gammaMode, uint32_t gamutMode) {
    mGammaMode = gammaMode;
    mGamutMode = gamutMode;
    // An unknown gamma mode is stored, but the table and matrix remain those of the mode before.
    if (gammaMode >= kGammaModes) return false;
    mLut = kTables[gammaMode]();
    SelectMatrix();
    return true;
}

RDControlColor& RDControlColor::UpdateLevelScale() {
    if (!mWhiteLevelChanged && !mBlackLevelChanged) return *this;
    mWhiteLevelChanged = mBlackLevelChanged = false;
    const auto black = static_cast<float>(mBlackLevel), range = static_cast<float>(mWhiteLevel - mBlackLevel);
    // White must lie above black, as the range is an unsigned difference and a divisor. These are
    // the places of code 0 and of kLastCode when black is 0 and white is 1: levels 512 and 5472
    // put code 0 at -512/4960, about -0.103.
    mLevelMin = -black / range;
    mLevelMax = (kLastCode - black) / range;
    return *this;
}

void RDControlColor::SelectMatrix() {
    // With tint 0 or 255, a temperature of 4999 is tungsten and 5000 is daylight. Other tints
    // count as daylight at every temperature.
    const bool isTungsten = (mTint == 0 || mTint == 255) && mColorTemperature < kWarmestDaylight;
    mMatrixEnabled = mGammaMode == kRec709 || mGammaMode == kSLog3Cine;
    if (mGammaMode == kSLog3Cine) {
        mMatrix = kToCineGamut;
    } else if (mGammaMode == kRec709 && mGamutMode == kGamutByPrimaries) {
        mMatrix = kToRec709ByPrimaries;
    } else if (mGammaMode == kRec709) {
        mMatrix = isTungsten ? kToRec709InTungsten : kToRec709InDaylight;
    }
}
