/*
 * Opens a file with ffmpeg, picks one stream and copies its parameters and the bytes of its first
 * packets, still compressed. A negative index stands for the stream that ffmpeg rates as the best
 * video. Packets of other streams are read and dropped on the way, and do not count towards the
 * maximum.
 */
#include "support/FfmpegStream.h"

#include <memory>
#include <stdexcept>

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/pixdesc.h>
}

namespace test_support {

FfmpegStream ReadFfmpegStream(const std::string& path, size_t maximumPackets, int index) {
    AVFormatContext* opened = nullptr;
    if (avformat_open_input(&opened, path.c_str(), nullptr, nullptr) < 0) throw std::runtime_error("no media: " + path);
    const std::unique_ptr<AVFormatContext, void (*)(AVFormatContext*)> file(
        opened, [](AVFormatContext* context) { avformat_close_input(&context); });
    // Some containers say little in their header; this reads ahead to fill in what is used below,
    // such as the frame rate.
    avformat_find_stream_info(file.get(), nullptr);
    if (index < 0) index = av_find_best_stream(file.get(), AVMEDIA_TYPE_VIDEO, -1, -1, nullptr, 0);
    if (index < 0) throw std::runtime_error("no picture: " + path);

    FfmpegStream stream;
    const AVStream& found = *file->streams[index];
    stream.codec = found.codecpar->codec_id;
    stream.width = found.codecpar->width;
    stream.height = found.codecpar->height;
    if (const auto* format = av_pix_fmt_desc_get(static_cast<AVPixelFormat>(found.codecpar->format)))
        stream.bitDepth = format->comp[0].depth;
    stream.isFullRange = found.codecpar->color_range == AVCOL_RANGE_JPEG;
    stream.rateNumerator = found.r_frame_rate.num;
    stream.rateDenominator = found.r_frame_rate.den;

    const std::unique_ptr<AVPacket, void (*)(AVPacket*)> packet(av_packet_alloc(),
                                                                [](AVPacket* unused) { av_packet_free(&unused); });
    while (stream.packets.size() < maximumPackets && av_read_frame(file.get(), packet.get()) >= 0) {
        if (packet->stream_index == index) {
            // Noted before the packet is appended, so the size is the place it is about to take: 0
            // for the first.
            if (packet->flags & AV_PKT_FLAG_KEY) stream.keyFrames.push_back(stream.packets.size());
            stream.packets.emplace_back(packet->data, packet->data + packet->size);
        }
        av_packet_unref(packet.get());
    }
    return stream;
}

} // namespace test_support
