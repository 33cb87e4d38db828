#pragma once

#include <cstdint>
#include <limits>

namespace Zarquin {

/// One DV frame in memory. The bytes belong to the caller.
class CDVFrame {
public:
    /// `size` 0: not known; the frame's own header then tells how long it is.
    CDVFrame(const uint8_t* data, int32_t size) : mData(data), mSize(size) {}
    virtual ~CDVFrame() = default;

    const uint8_t* mData;
    int32_t mSize;
};

/** The first pack of auxiliary video data that satisfies the test, or null. A pack is five bytes, of which the first
 *  tells what it holds. */
const uint8_t* FindDvPack(const CDVFrame& frame, bool (*matches)(const uint8_t* pack));
/// The kind of pack in which cameras note how they recorded.
constexpr uint8_t kDvRecordingPack = 0x64;

/// How long a picture is shown, in the host's ticks.
constexpr int64_t kDvDuration24000_1001 = 10594584000;
constexpr int64_t kDvDuration25 = 10160640000;
constexpr int64_t kDvDuration30000_1001 = 8475667200;
constexpr int64_t kNoDvFrameDuration = std::numeric_limits<int64_t>::max();
/// One of these four, as the frame's auxiliary data says.
int64_t ReadDvFrameDuration(const CDVFrame& frame);

/** The pack of a frame that belongs to 24 pictures a second spread over 30 frames; null for any other frame. Its fourth
 *  byte counts the frame within the pattern. */
const uint8_t* FindDv24pPack(const CDVFrame& frame);
/// Whether there is such a pack. `isAlternate` tells the alternate spreading from the standard one.
bool ReadDv24pPulldownFlag(const CDVFrame& frame, bool& isAlternate);

} // namespace Zarquin
