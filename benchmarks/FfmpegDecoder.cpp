/*
 * Feeds packets from memory to one libavcodec decoder and drops the pictures; each call to Decode
 * ends with the decoder empty and ready for another.
 */
#include "FfmpegDecoder.h"

#include "Pakrill/FrameDecoder.h"

namespace benchmark {

FfmpegDecoder::FfmpegDecoder(const test_support::FfmpegStream& stream)
    : mStream(stream), mContext(avcodec_alloc_context3(avcodec_find_decoder(static_cast<AVCodecID>(stream.codec)))) {
    // Zero lets libavcodec choose the number of threads, and must be set before the codec is
    // opened.
    mContext->thread_count = 0;
    mContext->log_level_offset = Pakrill::kSilent;
    avcodec_open2(mContext.get(), nullptr, nullptr);
}

void FfmpegDecoder::Decode(size_t first, size_t end) {
    const ffmpeg::Owned<AVPacket> packet(av_packet_alloc());
    const ffmpeg::Owned<AVFrame> frame(av_frame_alloc());
    // The extra round at `end` sends a null packet, which makes the decoder hand out the pictures
    // that it still holds back.
    for (size_t i = first; i <= end; ++i) {
        const auto& bytes = mStream.packets[i % mStream.packets.size()];
        packet->data = const_cast<uint8_t*>(bytes.data());
        packet->size = static_cast<int>(bytes.size());
        avcodec_send_packet(mContext.get(), i < end ? packet.get() : nullptr);
        while (avcodec_receive_frame(mContext.get(), frame.get()) >= 0) {
        }
    }
    // After that null packet the decoder takes no more input until it is flushed.
    avcodec_flush_buffers(mContext.get());
}

} // namespace benchmark
