#pragma once

#include <cstdint>
#include <string>

namespace zelmediatypes {
struct TickTime;
class TimeDisplay;
} // namespace zelmediatypes

namespace HSX {

/// A time as hours, minutes, seconds and frames of a time display; it wraps at 24 hours.
class Timecode {
public:
    Timecode(const zelmediatypes::TickTime& time, const zelmediatypes::TimeDisplay& display);

    /// "HH:MM:SS:FF", with ';' before the frames for drop frame; the frame number for a display that counts frames.
    std::u16string GetString() const;
    int32_t GetHours() const { return mHours; }
    int32_t GetMinutes() const { return mMinutes; }
    int32_t GetSeconds() const { return mSeconds; }
    int32_t GetFrames() const { return mFrames; }

private:
    int64_t mFrameNumber = 0;
    int32_t mHours = 0, mMinutes = 0, mSeconds = 0, mFrames = 0;
    bool mDropFrame = false, mCountsFrames = false;
};

} // namespace HSX
