/*
 * Turns a count of ticks into the nearest frame and splits that into the fields of a timecode. The
 * constructor does all the arithmetic, and `GetString` only formats what it left.
 */
#include "HSX/Timecode.h"

#include "zelcore/Strings.h"
#include "zelmediatypes/Time.h"

namespace HSX {

namespace {

/// The number that drop-frame timecode shows for a frame: it leaves out the first two numbers (at 60 frames the first
/// four) of every minute that is no multiple of ten.
int64_t SkipDroppedNumbers(int64_t frame, int64_t nominalRate) {
    // At 30 frames 2 numbers are dropped, so a minute has 1798 frames, and ten minutes have 17982
    // because their first minute is whole. Frame 1800 gives `minutes` = 1798 / 1798 = 1 and is
    // shown as 1802, which reads 00:01:00;02.
    const int64_t dropped = nominalRate / 15;
    const int64_t perMinute = 60 * nominalRate - dropped;
    const int64_t perTenMinutes = 10 * perMinute + dropped;
    const int64_t inTen = frame % perTenMinutes;
    const int64_t minutes = inTen < dropped ? 0 : (inTen - dropped) / perMinute;
    return frame + dropped * (9 * (frame / perTenMinutes) + minutes);
}

} // namespace

Timecode::Timecode(const zelmediatypes::TickTime& time, const zelmediatypes::TimeDisplay& display)
    : mDropFrame(display.IsDropFrame()), mCountsFrames(display.IsFrameNumber()) {
    const int64_t ticksPerFrame = display.GetTicksPerFrame();
    const int64_t rate = display.GetNominalFrameRate();
    // Takes the sign of the time because the division cuts toward zero; halves so round away from
    // zero.
    const int64_t half = time.ticks < 0 ? -ticksPerFrame / 2 : ticksPerFrame / 2;
    mFrameNumber = (time.ticks + half) / ticksPerFrame;

    const int64_t hour = 3600 * rate - (mDropFrame ? 54 * (rate / 15) : 0);
    const int64_t day = 24 * hour;
    // The second remainder brings negative times into the day: frame -1 becomes its last frame.
    // This wraps real frames, so it must come before the dropped numbers are added.
    int64_t shown = (mFrameNumber % day + day) % day;
    if (mDropFrame) shown = SkipDroppedNumbers(shown, rate);
    mFrames = static_cast<int32_t>(shown % rate);
    mSeconds = static_cast<int32_t>(shown / rate % 60);
    mMinutes = static_cast<int32_t>(shown / rate / 60 % 60);
    mHours = static_cast<int32_t>(shown / rate / 3600);
}

std::u16string Timecode::GetString() const {
    zelcore::UTF16StringStream text;
    if (mCountsFrames) {
        text << mFrameNumber;
        return text.str();
    }
    const auto twoDigits = [](int32_t number) { return zelcore::string::NumberToString(number, 2, 0); };
    text << twoDigits(mHours) << u':' << twoDigits(mMinutes) << u':' << twoDigits(mSeconds)
         << (mDropFrame ? u';' : u':') << twoDigits(mFrames);
    return text.str();
}

} // namespace HSX
