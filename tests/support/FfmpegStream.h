#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace test_support {

/// One stream of a file, as ffmpeg's libraries see it. Sound has no size, depth, range and rate.
struct FfmpegStream {
    int codec = 0; ///< an AVCodecID
    int width = 0;
    int height = 0;
    int bitDepth = 0;
    bool isFullRange = false;
    int rateNumerator = 0;
    int rateDenominator = 0;
    std::vector<std::vector<uint8_t>> packets; ///< in stored order
    std::vector<size_t> keyFrames;             ///< packets at which decoding can start
};

/// Reads what the file says of the stream, by default its video, and at most so many of its packets.
FfmpegStream ReadFfmpegStream(const std::string& path, size_t maximumPackets, int index = -1);

} // namespace test_support
