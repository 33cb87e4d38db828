#pragma once

#include <cstdint>
#include <span>

namespace Zarquin {

/** How an ARRIRAW clip is developed. The host stores these 48 bytes with the clip, so their layout never changes. */
struct ArriRawSourceSettings {
    uint32_t mRecordVersion = 0; ///< 11; the host may still hold 8, 9 and 10
    uint32_t mColorSpace = 0;    ///< 0 Rec. 709, 2 and 8 camera log
    uint32_t mReserved = 0;
    int32_t mExposureIndex = 0;
    double mTint = 0;
    double mWhiteBalance = 0; ///< kelvin
    int32_t mExposureIndexMin = 0;
    int32_t mExposureIndexMax = 0;
    uint8_t mRec709Only = 0; ///< 1 when the clip offers no log picture
    uint8_t mTail[7] = {};
};
static_assert(sizeof(ArriRawSourceSettings) == 48);

constexpr uint32_t kArriRawSettingsVersion = 11;

/// Place of a colour-space code in the lists that offer log first and Rec. 709 second.
int ArriRawColorSpaceIndex(uint32_t colorSpace);

// Settings of older versions, brought up to date. `mRec709Only` is left 0: the old record has it elsewhere.

ArriRawSourceSettings UpgradeArriRawSourceSettingsV10(const ArriRawSourceSettings& old);
/// For versions 8 and 9, which know no range of exposure indexes; a limit of 0 stands for the usual one.
ArriRawSourceSettings UpgradeArriRawSourceSettingsV9(const ArriRawSourceSettings& old, uint32_t exposureIndexMin = 0,
                                                     uint32_t exposureIndexMax = 0);

/** Settings of any version as the host stores them, in today's version. Missing bytes count as 0. */
ArriRawSourceSettings ReadArriRawSourceSettings(std::span<const uint8_t> stored);

} // namespace Zarquin
