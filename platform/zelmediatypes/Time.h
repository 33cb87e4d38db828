#pragma once

#include <boost/rational.hpp>

#include <cstdint>
#include <string>

namespace zelmediatypes {

/** The host's clock: every frame duration of film and video, also at 1000/1001 speed, is a whole number of ticks. */
constexpr int64_t kTicksPerSecond = 254016000000;

struct FrameRate {
    int64_t ticksPerFrame = 0;

    bool operator==(const FrameRate&) const = default;
};

/** A moment or a duration on the host's clock. */
struct TickTime {
    int64_t ticks = 0;

    static TickTime FromFrame(int64_t frame, FrameRate rate) { return {frame * rate.ticksPerFrame}; }

    auto operator<=>(const TickTime&) const = default;
};

/** How a time is written for people, named by the host's display codes:
 *  100 24, 110 23.976, 101 25, 102 29.97 drop frame, 103 29.97 non-drop, 104 30, 113 48, 105 50, 106 59.94 drop frame,
 *  107 59.94 non-drop, 108 60 frames a second; 200 the plain frame number. Any other code counts frames of 24 a second.
 */
class TimeDisplay {
public:
    TimeDisplay(int32_t code);

    int32_t GetCode() const { return mCode; }
    int64_t GetTicksPerFrame() const { return mTicksPerFrame; }
    /** Frame numbers in one second of timecode: 30 for 29.97. */
    int32_t GetNominalFrameRate() const { return mNominalFrameRate; }
    bool IsDropFrame() const { return mDropFrame; }
    /** The time is written as a frame number, without hours, minutes and seconds. */
    bool IsFrameNumber() const { return mFrameNumber; }

private:
    int32_t mCode;
    int64_t mTicksPerFrame;
    int32_t mNominalFrameRate;
    bool mDropFrame;
    bool mFrameNumber;
};

/** The display code whose frames last as long as those of `rate`, drop frame where `dropFrame` asks for it and there is
 *  such a display; `fallback` when no display has this rate. The two flags without a name change nothing. */
int32_t GetTimeDisplayForFrameRate(FrameRate rate, bool dropFrame, bool, int32_t fallback, bool);

/** `time` as HSX::Timecode writes it: "HH:MM:SS:FF", drop frame "HH:MM:SS;FF". `flags` changes nothing. */
std::u16string TimeToTimecode(TickTime time, const TimeDisplay& display, uint32_t flags = 0);

/** Seconds to ticks, rounded to the nearest tick. */
TickTime RatioTimeToTime(const boost::rational<int64_t>& seconds);

/** Width of one pixel to its height. */
struct PixelAspectRatio {
    uint32_t num = 1;
    uint32_t den = 1;

    uint32_t GetNumerator() const { return num; }
    uint32_t GetDenominator() const { return den; }
    double ToDouble() const { return static_cast<double>(num) / den; }

    bool operator==(const PixelAspectRatio&) const = default;
};

constexpr PixelAspectRatio kPixelAspectRatio_Square{1, 1};
constexpr PixelAspectRatio kPixelAspectRatio_DVNTSC{10, 11};
constexpr PixelAspectRatio kPixelAspectRatio_DVNTSCWide{40, 33};
constexpr PixelAspectRatio kPixelAspectRatio_DVPAL{12, 11};
constexpr PixelAspectRatio kPixelAspectRatio_DVPALWide{16, 11};
constexpr PixelAspectRatio kPixelAspectRatio_DVCProHD{3, 2};
constexpr PixelAspectRatio kPixelAspectRatio_HDAnamorphic1080{4, 3};

} // namespace zelmediatypes
