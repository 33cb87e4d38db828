/*
 * Compares timecode texts with those of FFmpeg at eleven combinations of frame rate and drop-frame
 * counting, and checks the display that just counts frames. Ticks are derived from frame numbers
 * through TimeDisplay, so both sides name the same frame.
 */
#include "HSX/Timecode.h"
#include "zelcore/Strings.h"
#include "zelmediatypes/Time.h"

#include <gtest/gtest.h>

extern "C" {
#include <libavutil/timecode.h>
}

namespace TimecodeTest {
using namespace zelmediatypes;

TEST(Timecode, EqualsThatOfFFmpegForADay) {
    struct Case {
        int display;
        AVRational rate;
        bool dropFrame;
    };
    constexpr Case kCases[] = {
        {110, {24000, 1001}, false}, {100, {24, 1}, false},       {101, {25, 1}, false}, {102, {30000, 1001}, true},
        {103, {30000, 1001}, false}, {104, {30, 1}, false},       {113, {48, 1}, false}, {105, {50, 1}, false},
        {106, {60000, 1001}, true},  {107, {60000, 1001}, false}, {108, {60, 1}, false},
    };
    for (const Case& c : kCases) {
        const TimeDisplay display(c.display);
        AVTimecode reference;
        // FFmpeg starts again at zero after 24 hours only with this flag.
        const int flags = AV_TIMECODE_FLAG_24HOURSMAX | (c.dropFrame ? AV_TIMECODE_FLAG_DROPFRAME : 0);
        ASSERT_EQ(av_timecode_init(&reference, c.rate, flags, 0, nullptr), 0);
        const auto check = [&](int frame) {
            char expected[AV_TIMECODE_STR_SIZE];
            av_timecode_make_string(&reference, expected, frame);
            // Frame 0 thus becomes tick -1, which must still read as zero. Cutting off instead of
            // rounding would show the frame before.
            const TickTime time{frame * display.GetTicksPerFrame() - 1}; // a tick early: rounded to the frame
            EXPECT_EQ(zelcore::string::UTF16ToUTF8String(HSX::Timecode(time, display).GetString()), expected)
                << c.display << " " << frame;
        };
        for (int frame = 0; frame < 20000; ++frame) check(frame);              // every change in more than ten minutes
        // A day at 60 frames a second has 5,184,000 frames, so even the fastest rate passes
        // midnight.
        for (int frame = 20000; frame < 5300000; frame += 17981) check(frame); // beyond midnight
    }
}

TEST(Timecode, CountsFramesInTheFrameDisplay) {
    const TimeDisplay display(200);
    EXPECT_EQ(HSX::Timecode({123456 * display.GetTicksPerFrame()}, display).GetString(), u"123456");
}
} // namespace TimecodeTest
