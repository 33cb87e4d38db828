#include "zelmediatypes/Time.h"

#include <gtest/gtest.h>

namespace TimeTest {
namespace {

using namespace zelmediatypes;

TEST(Time, FindsTheDisplayOfAFrameRate) {
    struct Case {
        double rate;
        bool dropFrame;
        int32_t code;
    };
    constexpr Case kCases[] = {
        {24, false, 100},
        {24000.0 / 1001, true, 110},
        {25, true, 101},
        {30000.0 / 1001, true, 102},
        {30000.0 / 1001, false, 103},
        {30, true, 104},
        {48, false, 113},
        {50, false, 105},
        {60000.0 / 1001, true, 106},
        {60000.0 / 1001, false, 107},
        {60, false, 108},
        {15, false, 102},
        {120, false, 102},
    };
    for (const Case& test : kCases) {
        const FrameRate rate{static_cast<int64_t>(254016000000.0 / test.rate)}; // cut, as the callers do
        EXPECT_EQ(GetTimeDisplayForFrameRate(rate, test.dropFrame, true, 102, false), test.code) << test.rate;
    }
}

TEST(Time, WritesTimecode) {
    // The first frame numbers of a minute are dropped, but not in every tenth one.
    const FrameRate rate{kTicksPerSecond * 1001 / 30000};
    EXPECT_EQ(TimeToTimecode(TickTime::FromFrame(1800, rate), 102), u"00:01:00;02");
    EXPECT_EQ(TimeToTimecode(TickTime::FromFrame(17982, rate), 102), u"00:10:00;00");
    EXPECT_EQ(TimeToTimecode(TickTime::FromFrame(1800, rate), 103), u"00:01:00:00");
    EXPECT_EQ(TimeToTimecode(RatioTimeToTime({3661, 1}), 101), u"01:01:01:00");
}

TEST(Time, KeepsFractionsOfLongTimesExact) {
    // 30 hours and a third of a second: numerator times ticks would not fit in 64 bits.
    const boost::rational<int64_t> seconds(30 * 3600 * int64_t(3000000) + 1000000, 3000000);
    EXPECT_EQ(RatioTimeToTime(seconds).ticks, 30 * 3600 * kTicksPerSecond + kTicksPerSecond / 3);
}

} // namespace
} // namespace TimeTest
