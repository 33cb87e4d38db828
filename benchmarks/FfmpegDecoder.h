#pragma once

#include "host/FfmpegObjects.h"
#include "support/FfmpegStream.h"

#include <cstddef>

namespace benchmark {

/// As ffmpeg plays a clip: one decoder with a thread for each processor, the pictures thrown away.
class FfmpegDecoder {
public:
    /// `stream` must outlive it.
    explicit FfmpegDecoder(const test_support::FfmpegStream& stream);
    /// The packets from one to before another, with nothing before them. Behind the last one the first follows again.
    void Decode(size_t first, size_t end);

private:
    const test_support::FfmpegStream& mStream;
    const ffmpeg::Owned<AVCodecContext> mContext;
};

} // namespace benchmark
