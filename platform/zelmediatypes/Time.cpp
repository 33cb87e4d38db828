/*
 * Connects the host's display codes with frame durations in ticks, and converts times to text and
 * seconds to ticks. One table of displays serves both directions: a TimeDisplay is filled from its
 * code, and a frame rate is matched against the durations computed from the same entries.
 */
#include "zelmediatypes/Time.h"

#include "HSX/Timecode.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>

namespace zelmediatypes {
namespace {

struct Display {
    int32_t code;
    int32_t nominalFrameRate;
    bool slow; // by 1000/1001
    bool dropFrame;
    bool frameNumber;
};

constexpr Display kDisplays[] = {
    {100, 24, false, false, false},
    {110, 24, true, false, false},
    {101, 25, false, false, false},
    {102, 30, true, true, false},
    {103, 30, true, false, false},
    {104, 30, false, false, false},
    {113, 48, false, false, false},
    {105, 50, false, false, false},
    {106, 60, true, true, false},
    {107, 60, true, false, false},
    {108, 60, false, false, false},
    // Plain numbers serve rates above 60, of which 120 is the usual one.
    {200, 120, false, false, true},
};

// Multiplies by 1001 before dividing by 1000, so that slow rates stay exact: at 30 a second
// 8467200000 ticks become 8475667200.
constexpr int64_t GetTicks(const Display& display) {
    return kTicksPerSecond / display.nominalFrameRate * (display.slow ? 1001 : 1000) / 1000;
}

const Display& FindDisplay(int32_t code) {
    const auto found = std::find_if(std::begin(kDisplays), std::end(kDisplays),
                                    [&](const Display& display) { return display.code == code; });
    // Unknown codes get the first entry, so code 100 has to stay at the front of the table. The
    // TimeDisplay still reports the code it was given.
    return found == std::end(kDisplays) ? kDisplays[0] : *found;
}

} // namespace

TimeDisplay::TimeDisplay(int32_t code) : mCode(code) {
    const Display& display = FindDisplay(code);
    mTicksPerFrame = GetTicks(display);
    mNominalFrameRate = display.nominalFrameRate;
    mDropFrame = display.dropFrame;
    mFrameNumber = display.frameNumber;
}

int32_t GetTimeDisplayForFrameRate(FrameRate rate, bool dropFrame, bool, int32_t fallback, bool) {
    const Display* found = nullptr;
    for (const Display& display : kDisplays) {
        // Callers compute their ticks in floating point and cut them, which may lose one.
        if (display.frameNumber || std::abs(GetTicks(display) - rate.ticksPerFrame) > 1) continue;
        // The first match is kept unless a later one fits `dropFrame` better. At 29.97, 102 is
        // found first and 103 replaces it when drop frame is not wanted. At 25 the flag cannot be
        // met, and 101 is returned all the same.
        if (!found || display.dropFrame == dropFrame) found = &display;
    }
    return found ? found->code : fallback;
}

std::u16string TimeToTimecode(TickTime time, const TimeDisplay& display, uint32_t) {
    return HSX::Timecode(time, display).GetString();
}

// Whole seconds are converted in integers, and only the rest, less than one second, goes through
// floating point. For 3/2 that is 254016000000 plus 127008000000 ticks. A negative time has a
// negative rest, so the sum still holds.
TickTime RatioTimeToTime(const boost::rational<int64_t>& seconds) {
    const int64_t whole = seconds.numerator() / seconds.denominator();
    const int64_t rest = seconds.numerator() % seconds.denominator();
    const long double part = static_cast<long double>(rest) * kTicksPerSecond / seconds.denominator();
    return {whole * kTicksPerSecond + static_cast<int64_t>(std::llroundl(part))};
}

} // namespace zelmediatypes
