/*
 * Builds ARRIRAW settings records of versions 8 to 11 byte by byte and checks that
 * ReadArriRawSourceSettings turns each into the current version. StoredRecord writes the 32 common
 * bytes and appends the words of the version; one table pairs each record with the values expected
 * after reading. Fields that a version lacks, or that are cut off, come back as defaults.
 */
#include "CameraRaw/ArriRawSourceSettings.h"

#include <gtest/gtest.h>

#include <cstring>

namespace ArriRawSourceSettingsTest {
using namespace Zarquin;

namespace {

/// A record as a host has stored it: the fields that all versions share, then what the version puts behind them.
std::vector<uint8_t> StoredRecord(uint32_t version, int32_t exposureIndex, std::vector<uint32_t> rest) {
    const uint32_t head[] = {version, 8, 77, static_cast<uint32_t>(exposureIndex)};
    const double whiteBalance[] = {0.5, 5600};
    std::vector<uint8_t> bytes(32 + 4 * rest.size());
    std::memcpy(bytes.data(), head, 16);
    std::memcpy(bytes.data() + 16, whiteBalance, 16);
    if (!rest.empty()) std::memcpy(bytes.data() + 32, rest.data(), 4 * rest.size());
    return bytes;
}

} // namespace

TEST(ArriRawSourceSettings, EveryStoredVersionIsRead) {
    struct Case {
        const char* name;
        std::vector<uint8_t> stored;
        int32_t exposureIndex, lowest, highest;
        int rec709Only;
    };
    // An index of 0 or -5 becomes 160 in versions 8 and 9. Version 10 stores a range from 100 to
    // 1600, whose lower end is raised to 160, while version 11 keeps its 100 and even an index of
    // 50 below that.
    const Case cases[] = {
        {"version 8, flag behind the common fields", StoredRecord(8, 0, {1}), 160, 160, 3200, 1},
        {"version 9", StoredRecord(9, 800, {0}), 800, 160, 3200, 0},
        {"version 9, cut short", StoredRecord(9, -5, {}), 160, 160, 3200, 0},
        {"version 10, flag at its end", StoredRecord(10, 800, {100, 1600, 1, 0}), 800, 160, 1600, 1},
        {"version 11 as it is", StoredRecord(11, 50, {100, 1600, 0, 0}), 50, 100, 1600, 0},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        const ArriRawSourceSettings settings = ReadArriRawSourceSettings(test.stored);
        // The unary plus hands EXPECT_EQ a copy, not a reference to the member.
        EXPECT_EQ(+settings.mRecordVersion, kArriRawSettingsVersion);
        EXPECT_EQ(+settings.mColorSpace, 8u);
        EXPECT_EQ(+settings.mReserved, 77u);
        EXPECT_EQ(+settings.mExposureIndex, test.exposureIndex);
        EXPECT_EQ(+settings.mTint, 0.5);
        EXPECT_EQ(+settings.mWhiteBalance, 5600);
        EXPECT_EQ(+settings.mExposureIndexMin, test.lowest);
        EXPECT_EQ(+settings.mExposureIndexMax, test.highest);
        EXPECT_EQ(settings.mRec709Only, test.rec709Only);
    }
}
} // namespace ArriRawSourceSettingsTest
