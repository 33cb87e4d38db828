/*
 * Wraps an FFmpeg decoder so that a call takes one compressed frame and returns its picture or
 * null. Open builds the context from the settings and keeps it while they stay equal; Decode
 * copies the data into a padded packet, sends it, fetches the picture and rejects one with holes.
 * Packet and frame are reused from call to call. The free functions that take a picture change its
 * description, not its samples.
 */
#include "Pakrill/FrameDecoder.h"

#include "Pakrill/PictureHoles.h"
#include "host/FfmpegSlices.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <cstring>
#include <limits>

namespace Pakrill {
namespace {

bool SetParameterSets(AVCodecContext& context, const std::vector<uint8_t>& bytes) {
    if (bytes.empty()) return true;
    // The context frees its extradata with FFmpeg's own allocator, so the memory must come from
    // there. The zeroed padding is for readers that run past the end.
    context.extradata = static_cast<uint8_t*>(av_mallocz(bytes.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!context.extradata) return false;
    std::copy(bytes.begin(), bytes.end(), context.extradata);
    context.extradata_size = static_cast<int>(bytes.size());
    return true;
}

} // namespace

int64_t GetMostPixels(int64_t width, int64_t height) {
    constexpr int64_t kAlways = 4096 * 4096, kTimes = 4;
    // 1920 x 1080 gets the floor of 16777216 pixels, 8192 x 4320 gets 141557760.
    return std::max(kAlways, kTimes * width * height);
}

AVPixelFormat GetPlainFormat(int format) {
    switch (format) {
    case AV_PIX_FMT_YUVJ420P:
        return AV_PIX_FMT_YUV420P;
    case AV_PIX_FMT_YUVJ422P:
        return AV_PIX_FMT_YUV422P;
    case AV_PIX_FMT_YUVJ444P:
        return AV_PIX_FMT_YUV444P;
    default:
        return static_cast<AVPixelFormat>(format);
    }
}

void HideTopLines(AVFrame& picture, int height) {
    constexpr struct { int coded, shown; } kHeights[] = {{608, 576}, {512, 486}};
    const int chromaShift = av_pix_fmt_desc_get(static_cast<AVPixelFormat>(picture.format))->log2_chroma_h;
    for (const auto& [coded, shown] : kHeights) {
        if (picture.height != coded || height > shown) continue;
        // With 608 coded lines and a clip height of 576, luma skips 32 lines and 4:2:0 chroma 16.
        // Only the pointers move; the frame's buffers still own the memory.
        for (int plane = 0; plane < 3; ++plane)
            picture.data[plane] +=
                static_cast<ptrdiff_t>((coded - shown) >> (plane ? chromaShift : 0)) * picture.linesize[plane];
        picture.height = shown;
    }
}

void CutOffSurplusRows(AVFrame& picture, int height) {
    constexpr int kMacroblockRows = 16;
    // 1088 rows with a clip height of 1080 become 1080; a difference of 16 or more is no mere
    // filling of the last macroblock and stays.
    if (picture.height > height && picture.height - height < kMacroblockRows) picture.height = height;
}

bool FrameDecoder::Open(const Settings& settings) {
    if (mContext && settings == mSettings) return true;
    // From here on a failure leaves no decoder, and IsOpen says so.
    mContext.reset();
    const AVCodec* codec = avcodec_find_decoder(settings.mCodec);
    ffmpeg::Owned<AVCodecContext> context(avcodec_alloc_context3(codec));
    if (!codec || !context) return false;
    context->codec_tag = settings.mTag;
    // Frame threads would hold pictures back; slice threads keep to one in, one out.
    context->thread_type = FF_THREAD_SLICE;
    context->thread_count = settings.mThreads;
    context->log_level_offset = kSilent;
    context->max_pixels = settings.mMostPixels;
    // Frames of cameras needn't say that decoding may start with them; holes are looked for.
    context->flags |= AV_CODEC_FLAG_LOW_DELAY | AV_CODEC_FLAG_OUTPUT_CORRUPT;
    context->flags |= AV_CODEC_FLAG_UNALIGNED; // else pictures keep what their stream crops on the left
    if (settings.mIsYCbCr) context->pix_fmt = AV_PIX_FMT_YUV444P;
    WatchForHoles(*context);
    if (!SetParameterSets(*context, settings.mParameterSets)) return false;
    if (avcodec_open2(context.get(), codec, nullptr) < 0) return false;
    ffmpeg::ShareSlices(*context);
    mContext = std::move(context);
    mSettings = settings;
    return true;
}

AVFrame* FrameDecoder::Decode(const void* data, uint64_t size) {
    if (!mFrame) mFrame.reset(av_frame_alloc());
    if (data) size = CutAtLostBytes({static_cast<const uint8_t*>(data), size}, mSettings.mCodec).size();
    AVPacket* packet = MakePacket(data, size);
    if (!mContext || !mFrame || !packet) return nullptr;
    int result = avcodec_send_packet(mContext.get(), packet);
    if (result >= 0) result = avcodec_receive_frame(mContext.get(), mFrame.get());
    if (result == AVERROR(EAGAIN)) { // the decoder waits for a picture that could be shown before this one
        // The null packet starts draining, which brings out the picture held back. Without the
        // flush afterwards the decoder would refuse further data.
        avcodec_send_packet(mContext.get(), nullptr);
        result = avcodec_receive_frame(mContext.get(), mFrame.get());
        avcodec_flush_buffers(mContext.get());
    }
    if (result < 0 || HasHoles(*mFrame)) {
        if (mSettings.mCodec == AV_CODEC_ID_H264) { // the damage would show in the next picture, flushed or not
            // Without the reset Open would see equal settings and keep the damaged decoder.
            mContext.reset();
            Open(mSettings);
        }
        return nullptr;
    }
    mFrame->format = GetPlainFormat(mFrame->format);
    return mFrame.get();
}

/// Decoders read beyond the data, so they can't work on the caller's memory.
AVPacket* FrameDecoder::MakePacket(const void* data, uint64_t size) {
    constexpr uint64_t kPadding = AV_INPUT_BUFFER_PADDING_SIZE;
    if (!data || size == 0 || size > std::numeric_limits<int>::max() - kPadding) return nullptr;
    if (!mPacket) mPacket.reset(av_packet_alloc());
    if (!mPacket) return nullptr;
    AVBufferRef*& buffer = mPacket->buf;
    // The decoder may still hold a reference to the last buffer; writing into it would change data
    // in use, so a new one is taken.
    if (!buffer || !av_buffer_is_writable(buffer) || static_cast<uint64_t>(buffer->size) < size + kPadding) {
        av_buffer_unref(&buffer);
        buffer = av_buffer_alloc(static_cast<size_t>(size + kPadding));
        if (!buffer) return nullptr;
    }
    std::memcpy(buffer->data, data, size);
    // A reused buffer may hold bytes of an earlier, longer frame here.
    std::memset(buffer->data + size, 0, kPadding);
    mPacket->data = buffer->data;
    mPacket->size = static_cast<int>(size);
    return mPacket.get();
}

} // namespace Pakrill
