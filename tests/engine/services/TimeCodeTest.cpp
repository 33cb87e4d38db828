#include "services/GxTimeCode.h"

#include <gtest/gtest.h>

extern "C" {
#include <libavutil/timecode.h>
}

namespace TimeCodeTest {
namespace {

std::string Text(const CGxTimeCode& time, uint32_t mode = CGxTimeCode::kWithRate) {
    return time.sFormat(mode).pcGetText();
}
std::string Errors(const CGxTimeCode& time) { return time.sGetErrorText().pcGetText(); }

constexpr char kRateWarning[] = "Drop frame unspecified for FPS values other than 30\n";

struct Rate {
    int fps;
    bool dropFrame;
};

class TimeCodeDay : public testing::TestWithParam<Rate> {};

TEST_P(TimeCodeDay, EqualsLibavutil) {
    const auto [fps, dropFrame] = GetParam();
    AVTimecode reference;
    ASSERT_EQ(av_timecode_init(&reference, {fps, 1}, dropFrame ? AV_TIMECODE_FLAG_DROPFRAME : 0, 0, nullptr), 0);
    constexpr uint32_t kDigitBits = 0x3F7F7F3F; // theirs has flags in the others

    const int day = static_cast<int>(CGxTimeCode::nGetFramesPerDay(fps, dropFrame));
    EXPECT_EQ(day, dropFrame ? 2589408 : fps * 86400);
    for (int frame = 0; frame < day + 2000; ++frame) {
        const CGxTimeCode time = CGxTimeCode::FromFrames(frame, fps, dropFrame);
        const uint32_t expected = av_timecode_get_smpte_from_framenum(&reference, frame) & kDigitBits;
        if (time.nGetBCDReversed() != __builtin_bswap32(time.nGetBCD()) || time.nGetBCDReversed() != expected ||
            time.nGetFrames() != frame % day || time.bHasError())
            FAIL() << "frame " << frame << " is " << Text(time);
    }
}

INSTANTIATE_TEST_SUITE_P(Rates, TimeCodeDay, testing::Values(Rate{24, false}, Rate{25, false}, Rate{30, true}));

TEST(TimeCode, EveryFormGivesItsFields) {
    using T = CGxTimeCode;
    uint32_t userBits = 0;
    const struct {
        T time;
        const char* text;
    } kCases[] = {
        {T::FromFrames(-90, 30, false), "-00:00:03:00 (30 fps)"},
        {T::FromFrames(INT32_MIN, 25, false), "-04:55:45:23 (25 fps)"},
        {T::FromFrames(33554432 * int64_t{61} + 5, 33554432, false), "00:01:01:05 (33554432 fps)"},
        {T::FromPackedFrames(1 << 24 | 100), "00:00:04:04 (24 fps)"},
        {T::FromPackedFrames(1 << 28 | 2 << 24 | 1800), "00:01:00:02 (30 fps, DropFrame)"},
        {T::FromPackedFrames(3 << 24 | 119), "00:00:01:59 (60 fps)"},
        {T::FromPackedFrames(5 << 24 | 26), "00:00:01:01 (25 fps)"},
        {T::FromDecimal(-1234507, 25, false), "-01:23:45:07 (25 fps)"},
        {T::FromDecimalText("10000012", 12.75, false), "10:00:00:12 (12.75 fps)"},
        {T::FromDecimalText("ten", 25, false), "00:00:00:00 (25 fps)"},
        {T::FromBCD(0x23594899), "23:59:48:99"},
        {T::FromReversedBCD(0x24485923, 25, false), "23:59:48:24 (25 fps)"},
        {T::FromSmpteWord(0x8E73'6D59'4C38'2E14, 25, false, &userBits), "23:59:48:24 (25 fps)"},
        {T::FromDigitText("-102", 25, false), "-00:00:01:02 (25 fps)"},
        {T::FromDigitText("+01xx030499", 25, false), "01:00:03:04 (25 fps)"},
        {T::FromFormattedText(" -1:2:3:4 (30 fps, DropFrame)\r\n", 25, false), "-01:02:03:04 (30 fps, DropFrame)"},
        {T::FromFormattedText("1:2:3:4 30FPS dropframe", 25, false), "01:02:03:04 (30 fps, DropFrame)"},
        {T::FromFormattedText("1:2:3:4 (25 fps)", 30, true), "01:02:03:04 (25 fps)"},
        {T::FromFormattedText("1:2:3:4", 30, true), "01:02:03:04 (30 fps, DropFrame)"},
    };
    for (const auto& [time, text] : kCases) {
        EXPECT_EQ(Text(time), text);
        EXPECT_EQ(Errors(time), "") << text;
        EXPECT_EQ(T::FromFormattedText(text, 0, false), time) << text;
    }
    EXPECT_EQ(userBits, 0x87654321u);

    EXPECT_EQ(T::FromFrames(-1800, 30, true).nGetPackedFrames(), 1u << 28 | 2 << 24 | 1800);
    EXPECT_EQ(T::FromFrames(77, 48, false).nGetPackedFrames(), 77u);
    EXPECT_EQ(Text(T(0, 0, 3, 4, 25, false, true), T::kShort), "-03:04");
    EXPECT_EQ(Text(T(0, 2, 3, 4, 25), T::kShort), "02:03:04");
    EXPECT_EQ(Text(T(1, 0, 3, 4, 25), T::kShort), "01:00:03:04");
    EXPECT_EQ(Text(T(0, 0, 3, 4, 25), T::kPlain), "00:00:03:04");
}

TEST(TimeCode, FaultsAreNotedAndTheFieldsKept) {
    using T = CGxTimeCode;
    const auto read = [](const char* text) { return T::FromFormattedText(text, 25, false); };
    const auto withRate = [](double fps) {
        T time(1, 2, 3, 4, 25);
        time.SetFPS(fps, false);
        return time;
    };
    const struct {
        T time;
        const char* fields;
        std::string errors;
    } kCases[] = {
        {T(257, 60, 61, 30, 30), "01:60:61:30",
         "TimeCode's Hour value exceeds 23 (257)\nTimeCode's Minute value exceeds 59 (60)\n"
         "TimeCode's Second value exceeds 59 (61)\nTimeCode's Frame value outside range 0..29(30)"},
        {T(0, 0, 0, 99, -1), "00:00:00:99", "TimeCode's fps value is < 0 - invalid"},
        {T(0, 1, 0, 1, 30, true), "00:01:00:01",
         "TimeCode's Frame value outside range valid for drop frame TimeCode (1)"},
        {withRate(-1), "01:02:03:04", "TimeCode's FPS value is < 0 - invalid"},
        {withRate(257), "01:02:03:04", "FPS > 256 is not supported"},
        {T::FromFrames(-5, 0, true), "00:00:00:00", "Invalid frames per second value (must be greater than 0)"},
        {T::FromDigitText("-", 25, true), "00:00:00:00", "Empty timecode"},
        {read(" "), "00:00:00:00", "Invalid timecode format string: ' '"},
        {read("-01:02"), "-01:02:00:00", "Invalid timecode format string: '-01:02'"},
        {read("x:2:3:4"), "00:00:00:00", "Invalid timecode format string (hours): 'x:2:3:4'"},
        {read("1:x:3:4"), "01:00:00:00", "Invalid timecode format string (minutes): '1:x:3:4'"},
        {read("1:2:x:4"), "01:02:00:00", "Invalid timecode format string (seconds): '1:2:x:4'"},
        {read("1:2:3"), "01:02:03:00", "Invalid timecode format string (frames): '1:2:3'"},
        {read("1:2:3:4 (%s)"), "01:02:03:04", "Invalid fps specification in timecode format string: '1:2:3:4 (%s)'"},
        {read("1:2:3:4 (30 fps, DF)"), "01:02:03:04",
         "Invalid drop frame specification in timecode format string - expected DropFrame instead of 'DF'"},
    };
    for (const auto& [time, fields, errors] : kCases) {
        EXPECT_EQ(Errors(time), errors + "\n");
        EXPECT_EQ(Text(time, T::kPlain), fields) << errors;
        EXPECT_TRUE(time.bHasError()) << errors;
    }

    const T warned(0, 10, 0, 0, 25, true);
    EXPECT_EQ(Errors(warned), kRateWarning);
    EXPECT_FALSE(warned.bHasError());
}

TEST(TimeCode, ArithmeticWrapsAndBorrowsARate) {
    using T = CGxTimeCode;
    T time(0, 0, 1, 0, 0);
    EXPECT_EQ(time.nGetFrames(), 1);
    EXPECT_EQ(Text(time += 0), "00:00:00:01 (24 fps)");
    EXPECT_EQ(Text(time -= 26), "-00:00:01:01 (24 fps)");
    EXPECT_EQ(Text(time += static_cast<uint32_t>(-1)), "-00:00:01:02 (24 fps)");
    time.AddSeconds(86402);
    EXPECT_EQ(Text(time), "00:00:00:22 (24 fps)");

    const T noRate(0, 0, 1, 0, 0), dropping(0, 0, 59, 0, 30, true), plain(0, 0, 1, 0, 30);
    EXPECT_EQ(Text(noRate + dropping), "00:01:00:02 (30 fps, DropFrame)");
    EXPECT_EQ(Text(dropping - noRate), "00:00:58:00 (30 fps, DropFrame)");
    EXPECT_EQ(Text(dropping + plain), "00:01:00:00 (30 fps)");
    EXPECT_EQ(Text(plain - dropping), "-00:00:58:00 (30 fps)");

    EXPECT_EQ(T(0, 0, 0, 5, 0), T(0, 0, 0, 5, 24));
    EXPECT_NE(T(0, 0, 0, 5, 25), T(0, 0, 0, 5, 24));
    EXPECT_NE(T(0, 0, 0, 5, 30), T(0, 0, 0, 5, 30, true));
    EXPECT_LT(T(0, 0, 1, 59, 60), T(0, 0, 2, 0, 24));
    EXPECT_GT(T(0, 0, 0, 1, 25, false, true), T(1, 0, 0, 0, 25, false, true));
    EXPECT_TRUE(T(0, 0, 1, 0, 25) <= plain && T(0, 0, 1, 0, 25) >= plain);
}

} // namespace
} // namespace TimeCodeTest
