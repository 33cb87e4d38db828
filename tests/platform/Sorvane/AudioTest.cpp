/*
 * Checks two audio helpers: the A-law decoder against ffmpeg's, and the one that places a block of
 * channels into a wider interleaved stream. Both write into buffers that the caller has sized.
 */
#include "Sorvane/Sorvane.h"

#include <gtest/gtest.h>

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <numeric>
#include <vector>

namespace AudioTest {
namespace {

TEST(Audio, DecodesALawLikeFfmpeg) {
    std::vector<uint8_t> codes(256);
    // A-law has just 256 codes, so one packet that holds each of them covers the whole decoder.
    std::iota(codes.begin(), codes.end(), uint8_t(0));
    std::vector<int16_t> samples(256);
    SV_DecodeALawTo16Bit(codes.data(), codes.size(), samples.data());

    AVCodecContext* context = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_PCM_ALAW));
    context->ch_layout = AV_CHANNEL_LAYOUT_MONO;
    context->sample_rate = 8000;
    AVPacket* packet = av_packet_alloc();
    AVFrame* frame = av_frame_alloc();
    ASSERT_GE(avcodec_open2(context, nullptr, nullptr), 0);
    ASSERT_GE(av_new_packet(packet, 256), 0);
    std::copy(codes.begin(), codes.end(), packet->data);
    ASSERT_GE(avcodec_send_packet(context, packet), 0);
    ASSERT_GE(avcodec_receive_frame(context, frame), 0);
    const auto* expected = reinterpret_cast<const int16_t*>(frame->data[0]);
    EXPECT_EQ(samples, std::vector<int16_t>(expected, expected + 256));
    av_frame_free(&frame);
    av_packet_free(&packet);
    avcodec_free_context(&context);
}

TEST(Audio, PutsChannelsBesideOthers) {
    for (const size_t block : {1, 3, 5, 8}) {
        constexpr size_t kCount = 7, kStride = 11;
        // The target starts as zeros and the source counts from 1 to at most 56, so a 0 marks a
        // byte that must stay untouched.
        std::vector<uint8_t> source(block * kCount), target(kStride * kCount, 0);
        std::iota(source.begin(), source.end(), uint8_t(1));
        SV_InterleaveAudioData(source.data(), target.data() + 2, block, kStride, kCount);
        for (size_t i = 0; i < target.size(); ++i) {
            const size_t place = i % kStride - 2; // wraps for the two bytes before the block
            // With block 3, byte 14 lies in stride 1 at place 1, so it must hold 1 * 3 + 1 + 1 =
            // 5, the fifth source byte.
            EXPECT_EQ(target[i], place < block ? i / kStride * block + place + 1 : 0) << block << " " << i;
        }
    }
}

} // namespace
} // namespace AudioTest
