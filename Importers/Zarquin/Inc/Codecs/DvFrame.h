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

/// Answer of `ReadDvFrameDuration` when the frame does not tell.
constexpr int64_t kNoDvFrameDuration = std::numeric_limits<int64_t>::max();

/// How long a picture is shown, in the host's ticks, as the frame's auxiliary data says.
int64_t ReadDvFrameDuration(const CDVFrame& frame);

/** True when the frame belongs to 24 pictures a second spread over 30 frames. `isAlternate` tells the alternate
 *  spreading from the standard one. */
bool ReadDv24pPulldownFlag(const CDVFrame& frame, bool& isAlternate);

} // namespace Zarquin
