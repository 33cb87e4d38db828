/*
 * Reads stored ArriRaw settings and brings older records to the current layout. The reader copies
 * the bytes into a record, goes by its version number and sends versions 8, 9 and 10 through an
 * upgrade, while the flag mRec709Only is carried over by the reader itself.
 */
#include "CameraRaw/ArriRawSourceSettings.h"

#include <algorithm>

namespace Zarquin {

namespace {

constexpr int32_t kLowestExposureIndex = 160;
constexpr int32_t kHighestExposureIndex = 3200;
/// Where versions 8 and 9 have their last field, the flag `mRec709Only`.
constexpr size_t kOldFlagOffset = 32;

// There is no upper limit here: 100 becomes 160, while 800 and 6400 stay as they are.
int32_t AtLeastLowest(int32_t exposureIndex) { return std::max(exposureIndex, kLowestExposureIndex); }

ArriRawSourceSettings UpgradeCommonFields(const ArriRawSourceSettings& old) {
    ArriRawSourceSettings settings{};
    settings.mRecordVersion = kArriRawSettingsVersion;
    settings.mColorSpace = old.mColorSpace;
    settings.mReserved = old.mReserved;
    settings.mExposureIndex = AtLeastLowest(old.mExposureIndex);
    settings.mTint = old.mTint;
    settings.mWhiteBalance = old.mWhiteBalance;
    return settings;
}

} // namespace

int ArriRawColorSpaceIndex(uint32_t colorSpace) { return colorSpace == 0 ? 1 : 0; }

ArriRawSourceSettings UpgradeArriRawSourceSettingsV10(const ArriRawSourceSettings& old) {
    ArriRawSourceSettings settings = UpgradeCommonFields(old);
    settings.mExposureIndexMin = AtLeastLowest(old.mExposureIndexMin);
    settings.mExposureIndexMax = old.mExposureIndexMax;
    return settings;
}

// A limit of 0 counts as not given and becomes 160 or 3200. Other limits are taken unchanged,
// without the floor that version 10 gets for its minimum.
ArriRawSourceSettings UpgradeArriRawSourceSettingsV9(const ArriRawSourceSettings& old, uint32_t exposureIndexMin,
                                                     uint32_t exposureIndexMax) {
    ArriRawSourceSettings settings = UpgradeCommonFields(old);
    settings.mExposureIndexMin = exposureIndexMin ? static_cast<int32_t>(exposureIndexMin) : kLowestExposureIndex;
    settings.mExposureIndexMax = exposureIndexMax ? static_cast<int32_t>(exposureIndexMax) : kHighestExposureIndex;
    return settings;
}

ArriRawSourceSettings ReadArriRawSourceSettings(std::span<const uint8_t> stored) {
    ArriRawSourceSettings record{};
    // Short input leaves the remaining fields at their initial values, and longer input is cut at
    // the size of the record.
    std::copy_n(stored.data(), std::min(stored.size(), sizeof(record)), reinterpret_cast<uint8_t*>(&record));
    switch (record.mRecordVersion) {
    case 8:
    case 9: {
        ArriRawSourceSettings settings = UpgradeArriRawSourceSettingsV9(record);
        // Taken from the raw bytes because the old layout keeps the flag at offset 32. Input of 32
        // bytes or fewer has no flag and gives 0.
        settings.mRec709Only = stored.size() > kOldFlagOffset ? stored[kOldFlagOffset] : 0;
        return settings;
    }
    case 10: {
        ArriRawSourceSettings settings = UpgradeArriRawSourceSettingsV10(record);
        settings.mRec709Only = record.mRec709Only;
        return settings;
    }
    default:
        return record;
    }
}

} // namespace Zarquin
