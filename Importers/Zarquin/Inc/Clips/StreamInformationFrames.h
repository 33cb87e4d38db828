#pragma once

#include "zelcore/Json.h"

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace Zarquin {

/// What the pseudo-frame "@MIX" tells of a clip.
struct StreamInfo {
    /** For each picture in the order of the clip: where it is stored, and how far from there decoding must start
     *  (0 or negative). Both count edit units of the clip. */
    using StorageFrame = std::pair<int64_t, int64_t>;

    uint32_t mPixelFormat = 0; ///< the pseudo-format in which the stream can be had as it is
    int32_t mBitrate = 0;      ///< bits a second
    bool mIFrameOnly = false;
    std::vector<StorageFrame> mStorageFrames;
    uint64_t mEstimatedStreamSize = 0; ///< bytes
    int32_t mOrigin = 0;               ///< edit units before the first picture that is shown
};

/// With an empty list of storage frames: as JSON values those of a long clip would take gigabytes.
zelcore::serialization::Variant StreamInfoToJSONObject(const StreamInfo& info);
std::u16string StreamInfoToJSONText(const StreamInfo& info);

} // namespace Zarquin
