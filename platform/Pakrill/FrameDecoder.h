#pragma once

#include "host/FfmpegObjects.h"

#include <cstdint>
#include <vector>

namespace Pakrill {

/// Added to a decoder's log levels, silences it: damaged data are reported by the one who asked for the frame.
constexpr int kSilent = 64;

/** For a decoder's `max_pixels`. Streams tell their size themselves, and a damaged one any size, for which the decoder
 *  takes memory at once. They may differ from the clip's `width` and `height`, but not by much. */
int64_t GetMostPixels(int64_t width, int64_t height);

/** Decodes frames that stand alone: one in, its picture out at once. */
class FrameDecoder {
public:
    struct Settings {
        AVCodecID mCodec = AV_CODEC_ID_NONE;
        uint32_t mTag = 0;     ///< for codecs whose flavours share a decoder; the first character in the lowest byte
        int mThreads = 1;      ///< that work on one frame
        bool mIsYCbCr = false; ///< for codecs that don't say it themselves
        int64_t mMostPixels = GetMostPixels(0, 0);
        std::vector<uint8_t> mParameterSets;

        bool operator==(const Settings&) const = default;
    };

    /// Keeps the decoder that is there when the settings are the same.
    bool Open(const Settings& settings);
    bool IsOpen() const { return mContext != nullptr; }
    /// Of an open decoder: the matrix that the stream names, from the parameter sets on.
    AVColorSpace GetMatrix() const { return mContext->colorspace; }

    /** The picture, valid until the next call; the caller may change its description. Null when the data are damaged:
     *  a picture with holes is none. */
    AVFrame* Decode(const void* data, uint64_t size);

    /// Gives back all memory.
    void Close() { *this = {}; }

private:
    AVPacket* MakePacket(const void* data, uint64_t size);

    Settings mSettings;
    ffmpeg::Owned<AVCodecContext> mContext;
    ffmpeg::Owned<AVPacket> mPacket;
    ffmpeg::Owned<AVFrame> mFrame;
};

/// Formats that say "full range" by their name, without it: the frame's own range flag says the same.
AVPixelFormat GetPlainFormat(int format);

/// Pictures of MPEG-2 may carry lines of the vertical blanking at their top. They go unless the clip's `height` has
/// them.
void HideTopLines(AVFrame& picture, int height);

/// Coded pictures are whole macroblocks high; some streams name the rows below the clip's `height` as if they were
/// picture.
void CutOffSurplusRows(AVFrame& picture, int height);

} // namespace Pakrill
