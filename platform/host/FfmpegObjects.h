#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libswscale/swscale.h>
}

#include <memory>

/** ffmpeg's objects with one owner, which frees them. For sources only: users of our headers need no ffmpeg. */
namespace ffmpeg {

struct Free {
    void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
    void operator()(SwsContext* context) const { sws_freeContext(context); }
};

template <class T>
using Owned = std::unique_ptr<T, Free>;

// Until version 6 a picture had a member for this, from version 7 on it has a flag.
#ifdef AV_FRAME_FLAG_INTERLACED
inline bool IsInterlaced(const AVFrame& picture) { return (picture.flags & AV_FRAME_FLAG_INTERLACED) != 0; }
inline void MarkInterlaced(AVFrame& picture) { picture.flags |= AV_FRAME_FLAG_INTERLACED; }
#else
inline bool IsInterlaced(const AVFrame& picture) { return picture.interlaced_frame != 0; }
inline void MarkInterlaced(AVFrame& picture) { picture.interlaced_frame = 1; }
#endif

} // namespace ffmpeg
