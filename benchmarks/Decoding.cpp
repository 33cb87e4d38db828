/*
 * Times the decoders on compressed pictures that are already in memory, beside libavcodec on the
 * same packets. Clips whose pictures stand alone go through RunIntra, which spreads single frames
 * over one decompressor per processor. Clips with groups of pictures go through RunLong, which
 * hands whole groups to DecodeGroup, two at a time. Share deals out the work in both cases, and
 * the packets are read before the clock starts.
 */
#include "Benchmark.h"
#include "Brastel/MainConceptDecoder.h"
#include "Brastel/SegmentedMemoryBuffer.h"
#include "FfmpegDecoder.h"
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

// A multiple of both group lengths below, so that whole groups cover all frames: 120 / 24 = 5 and
// 120 / 10 = 12.
constexpr int kFrames = 120;

/// Calls `work(i)` for i from 0 to `count` - 1, so many at once.
template <class Work>
void Share(int count, int threads, const Work& work) {
    // The threads take the next number from this counter, so a slow item holds up only its own
    // thread. It is declared before the threads because they are joined when `running` is
    // destroyed, and until then they use it.
    std::atomic<int> next = 0;
    std::vector<std::jthread> running;
    for (int thread = 0; thread < threads; ++thread) {
        // `thread` is captured by value, since the loop changes it while the threads run. No two
        // threads share a number, so `work` can use it to pick an object that is not locked.
        running.emplace_back([&, thread] {
            for (int i = next++; i < count; i = next++) work(i, thread);
        });
    }
}

struct IntraClip {
    const char* name;
    char codec[5], format[5];
};
constexpr IntraClip kIntraClips[] = {
    {"dnxhd.mxf", "dnhd", "uyv7"},   {"dnxhr-444.mxf", "dnhd", "Bgrx"}, {"prores.mxf", "apch", "v211"},
    {"avci100.mxf", "avci", "v211"}, {"imx50.mxf", "mp2i", "yuy2"},     {"jpeg2000.mxf", "kaka", "uyv7"},
};

void RunIntra(const IntraClip& clip) {
    const auto stream = test_support::ReadFfmpegStream(test_support::Clip(clip.name), kFrames);
    const auto format = QB::SDKToBEPixelFormat(MakePixelFormatName(clip.format));
    // One for each thread, opened before the clock starts, so that our runs time only the
    // decoding.
    std::vector<std::shared_ptr<Pakrill::DecompressorBase>> decompressors(zelcore::utility::CPUCount());
    for (auto& decompressor : decompressors) {
        Pakrill::CodecFactory::MakeDecompressor(Pakrill::MakeCodecType(clip.codec), decompressor, 5);
        decompressor->Open(stream.width, stream.height, format, Pakrill::MakeDNxHDCodecParams(format, 0, 4, 0), {});
    }
    const auto ours = [&] {
        Share(kFrames, static_cast<int>(decompressors.size()), [&](int frame, int thread) {
            // A clip with fewer packets than kFrames starts again from its first one.
            const auto& bytes = stream.packets[frame % stream.packets.size()];
            QPixHandle picture = nullptr;
            decompressors[thread]->Decode(bytes.data(), bytes.size(), stream.width, stream.height, format, &picture,
                                          nullptr);
            // Each call to Decode yields a picture that is given back at once, or memory would
            // grow with the number of frames.
            host::DisposeQPix(picture);
        });
    };
    benchmark::Compare(clip.name, ours, [&] { benchmark::FfmpegDecoder(stream).Decode(0, kFrames); });
}

struct LongClip {
    const char* name;
    char format[5];
    int group; // pictures
};
constexpr LongClip kLongClips[] = {{"h264-long.mxf", "nv12", 24}, {"mpeg2-closed.mxf", "yv17", 10}};

// Decodes one group from its own buffer, so that several groups can run at once with no state
// between them but the pool.
void DecodeGroup(const LongClip& clip, const test_support::FfmpegStream& stream, int group) {
    constexpr int kKey = 1;
    const auto format = QB::SDKToBEPixelFormat(MakePixelFormatName(clip.format));
    MainConceptDecoder::Parameters parameters;
    parameters.mFrameWidth = stream.width;
    parameters.mFrameHeight = stream.height;
    parameters.mRendererPixelFormat = SV_ZELPixelFormatToSVPixelFormat(format);

    SegmentedMemoryBuffer buffer(16 << 20);
    for (int unit = 0; unit < clip.group; ++unit) {
        // Group 2 of a clip with groups of 24 starts at packet 48, and its unit 5 is packet 53.
        // The remainder wraps this when the stream is shorter.
        const auto& bytes = stream.packets[(group * clip.group + unit) % stream.packets.size()];
        std::ranges::copy(bytes, buffer.Allocate(static_cast<int32_t>(bytes.size())));
    }
    // When the pool has none to lend, a decoder is created and added under the same key.
    auto shared = MainConceptDecoder::sDecoderPool.BorrowInstance(kKey);
    if (!shared) {
        shared = H264Decoder::CreateDecoder(parameters);
        MainConceptDecoder::sDecoderPool.AddInstance(shared, kKey);
    }
    std::unique_ptr<MainConceptDecoder> decoder;
    if (stream.codec == AV_CODEC_ID_H264) {
        decoder = std::make_unique<H264Decoder>(std::move(shared), parameters);
    } else {
        decoder = std::make_unique<MPEG2Decoder>(std::move(shared), parameters);
    }
    // The buffer is already full here. The sequence header has to be found and processed before
    // the first picture is asked for, and FlushCache comes first because a borrowed decoder may
    // have served another group.
    decoder->SetCompressedBuffer(&buffer);
    decoder->FlushCache();
    decoder->FindSequenceHeader();
    decoder->ProcessSequenceHeader();
    for (int unit = 0; unit < clip.group; ++unit) {
        // The picture lives for one round of the loop and the planes point into it, so the
        // destination is set anew before each GetNextPicture.
        const host::Picture picture = host::AllocatePicture(format, stream.width, stream.height);
        void* planes[3];
        int32_t strides[3];
        // The top byte of the format decides whether the pixels are split into two planes or into
        // separate ones for each component.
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
        [&] { benchmark::FfmpegDecoder(stream).Decode(0, kFrames); });
}

void Run() {
    for (const IntraClip& clip : kIntraClips) RunIntra(clip);
    for (const LongClip& clip : kLongClips) RunLong(clip);
}

const benchmark::Group kGroup("decoding", Run);

} // namespace
