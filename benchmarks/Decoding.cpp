#include "Benchmark.h"
#include "Brastel/MainConceptDecoder.h"
#include "Brastel/SegmentedMemoryBuffer.h"
#include "Pakrill/CodecFactory.h"
#include "Quorbit/Quorbit.h"
#include "Sorvane/Sorvane.h"
#include "host/FfmpegObjects.h"
#include "support/FfmpegStream.h"
#include "support/TestClips.h"
#include "zelcore/Utility.h"

#include <algorithm>
#include <atomic>
#include <thread>

namespace {

using Packets = std::vector<std::vector<uint8_t>>;

constexpr int kFrames = 120;

/// As ffmpeg plays a clip: one decoder with a thread for each processor, the pictures thrown away.
void DecodeWithFfmpeg(const Packets& packets, AVCodecID codec) {
    const ffmpeg::Owned<AVCodecContext> decoder(avcodec_alloc_context3(avcodec_find_decoder(codec)));
    decoder->thread_count = 0;
    decoder->log_level_offset = 64;
    avcodec_open2(decoder.get(), nullptr, nullptr);
    const ffmpeg::Owned<AVPacket> packet(av_packet_alloc());
    const ffmpeg::Owned<AVFrame> frame(av_frame_alloc());
    for (int i = 0; i <= kFrames; ++i) {
        const auto& bytes = packets[i % packets.size()];
        packet->data = const_cast<uint8_t*>(bytes.data());
        packet->size = static_cast<int>(bytes.size());
        avcodec_send_packet(decoder.get(), i < kFrames ? packet.get() : nullptr);
        while (avcodec_receive_frame(decoder.get(), frame.get()) >= 0) {
        }
    }
}

/// Calls `work(i)` for i from 0 to `count` - 1, so many at once.
template <class Work>
void Share(int count, int threads, const Work& work) {
    std::atomic<int> next = 0;
    std::vector<std::jthread> running;
    for (int thread = 0; thread < threads; ++thread) {
        running.emplace_back([&, thread] {
            for (int i = next++; i < count; i = next++) work(i, thread);
        });
    }
}

struct IntraClip {
    const char* name;
    char codec[5], format[5];
    AVCodecID ffmpegCodec;
};
constexpr IntraClip kIntraClips[] = {
    {"dnxhd.mxf", "dnhd", "uyv7", AV_CODEC_ID_DNXHD},      {"dnxhr-444.mxf", "dnhd", "Bgrx", AV_CODEC_ID_DNXHD},
    {"prores.mxf", "apch", "v211", AV_CODEC_ID_PRORES},    {"avci100.mxf", "avci", "v211", AV_CODEC_ID_H264},
    {"imx50.mxf", "mp2i", "yuy2", AV_CODEC_ID_MPEG2VIDEO}, {"jpeg2000.mxf", "kaka", "uyv7", AV_CODEC_ID_JPEG2000},
};

void RunIntra(const IntraClip& clip) {
    const auto stream = test_support::ReadFfmpegStream(test_support::Clip(clip.name), kFrames);
    const auto format = QB::SDKToBEPixelFormat(MakePixelFormatName(clip.format));
    std::vector<std::shared_ptr<Pakrill::DecompressorBase>> decompressors(zelcore::utility::CPUCount());
    for (auto& decompressor : decompressors) {
        Pakrill::CodecFactory::MakeDecompressor(Pakrill::MakeCodecType(clip.codec), decompressor, 5);
        decompressor->Open(stream.width, stream.height, format, Pakrill::MakeDNxHDCodecParams(format, 0, 4, 0), {});
    }
    const auto ours = [&] {
        Share(kFrames, static_cast<int>(decompressors.size()), [&](int frame, int thread) {
            const auto& bytes = stream.packets[frame % stream.packets.size()];
            QPixHandle picture = nullptr;
            decompressors[thread]->Decode(bytes.data(), bytes.size(), stream.width, stream.height, format, &picture,
                                          nullptr);
            host::DisposeQPix(picture);
        });
    };
    benchmark::Compare(clip.name, ours, [&] { DecodeWithFfmpeg(stream.packets, clip.ffmpegCodec); });
}

struct LongClip {
    const char* name;
    char format[5];
    AVCodecID ffmpegCodec;
    int group; // pictures
};
constexpr LongClip kLongClips[] = {{"h264-long.mxf", "nv12", AV_CODEC_ID_H264, 24},
                                   {"mpeg2-closed.mxf", "yv17", AV_CODEC_ID_MPEG2VIDEO, 10}};

void DecodeGroup(const LongClip& clip, const test_support::FfmpegStream& stream, int group) {
    constexpr int kKey = 1;
    const auto format = QB::SDKToBEPixelFormat(MakePixelFormatName(clip.format));
    MainConceptDecoder::Parameters parameters;
    parameters.mFrameWidth = stream.width;
    parameters.mFrameHeight = stream.height;
    parameters.mRendererPixelFormat = SV_ZELPixelFormatToSVPixelFormat(format);

    SegmentedMemoryBuffer buffer(16 << 20);
    for (int unit = 0; unit < clip.group; ++unit) {
        const auto& bytes = stream.packets[(group * clip.group + unit) % stream.packets.size()];
        std::ranges::copy(bytes, buffer.Allocate(static_cast<int32_t>(bytes.size())));
    }
    auto shared = MainConceptDecoder::sDecoderPool.BorrowInstance(kKey);
    if (!shared) {
        shared = H264Decoder::CreateDecoder(parameters);
        MainConceptDecoder::sDecoderPool.AddInstance(shared, kKey);
    }
    std::unique_ptr<MainConceptDecoder> decoder;
    if (clip.ffmpegCodec == AV_CODEC_ID_H264) {
        decoder = std::make_unique<H264Decoder>(std::move(shared), parameters);
    } else {
        decoder = std::make_unique<MPEG2Decoder>(std::move(shared), parameters);
    }
    decoder->SetCompressedBuffer(&buffer);
    decoder->FlushCache();
    decoder->FindSequenceHeader();
    decoder->ProcessSequenceHeader();
    for (int unit = 0; unit < clip.group; ++unit) {
        const host::Picture picture = host::AllocatePicture(format, stream.width, stream.height);
        void* planes[3];
        int32_t strides[3];
        const bool hasTwo = parameters.mRendererPixelFormat >> 24 == 13;
        (hasTwo ? SV_GetBiPlanarBuffers : SV_GetPlanarBuffers)(picture.pixels.get(), parameters.mRendererPixelFormat,
                                                               stream.width, stream.height, planes, strides);
        decoder->SetDestinationBuffer(planes, strides);
        decoder->SetDestinationWidthHeight(stream.width, stream.height);
        int32_t temporalReference, flag;
        decoder->GetNextPicture(temporalReference, flag);
    }
}

void RunLong(const LongClip& clip) {
    constexpr int kGroupsAtOnce = 2; // as the importer decodes them
    const auto stream = test_support::ReadFfmpegStream(test_support::Clip(clip.name), kFrames);
    benchmark::Compare(
        clip.name,
        [&] { Share(kFrames / clip.group, kGroupsAtOnce, [&](int group, int) { DecodeGroup(clip, stream, group); }); },
        [&] { DecodeWithFfmpeg(stream.packets, clip.ffmpegCodec); });
}

void Run() {
    for (const IntraClip& clip : kIntraClips) RunIntra(clip);
    for (const LongClip& clip : kLongClips) RunLong(clip);
}

const benchmark::Group kGroup("decoding", Run);

} // namespace
