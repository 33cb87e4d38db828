/*
 * Times the conversion of one picture between pixel formats, beside libswscale on the nearest
 * format that it knows. For each pair, Run allocates and fills the pictures of both sides before
 * the clock starts, and then converts the same source into the same target again and again. Sizes
 * are equal on both sides, so nothing is scaled.
 */
#include "Benchmark.h"
#include "Quorbit/Quorbit.h"
#include "Sorvane/Sorvane.h"
#include "host/QPix.h"

extern "C" {
#include <libavutil/frame.h>
#include <libswscale/swscale.h>
}

#include <cstring>

namespace {

// One picture of high definition.
constexpr int kWidth = 1920, kHeight = 1080;

// The four-letter names are for our conversion and the AVPixelFormat values for ffmpeg. The arrays
// have room for four letters and the final zero.
struct Pair {
    const char* name;
    char source[5], target[5];
    AVPixelFormat ffmpegSource, ffmpegTarget;
};

// ffmpeg reads no v210 picture without decoding it first: it starts from the planes that come of that.
constexpr Pair kPairs[] = {
    {"uyvy to bgra", "uyvy", "bgra", AV_PIX_FMT_UYVY422, AV_PIX_FMT_BGRA},
    {"v210 to bgra", "v210", "bgra", AV_PIX_FMT_YUV422P10LE, AV_PIX_FMT_BGRA},
    {"y210 to bgra", "y210", "bgra", AV_PIX_FMT_Y210LE, AV_PIX_FMT_BGRA},
    {"nv12 to bgra", "nv12", "bgra", AV_PIX_FMT_NV12, AV_PIX_FMT_BGRA},
    {"p010 to bgra", "p010", "bgra", AV_PIX_FMT_P010LE, AV_PIX_FMT_BGRA},
    {"yv17 to bgra", "yv17", "bgra", AV_PIX_FMT_YUV420P, AV_PIX_FMT_BGRA},
    {"Yv17 to bgra", "Yv17", "bgra", AV_PIX_FMT_YUV420P16LE, AV_PIX_FMT_BGRA},
    {"vuya to bgra (ffmpeg: planes)", "vuya", "bgra", AV_PIX_FMT_YUV444P, AV_PIX_FMT_BGRA},
    {"Bgra to bgra", "Bgra", "bgra", AV_PIX_FMT_BGRA64LE, AV_PIX_FMT_BGRA},
    {"BGra to bgra (ffmpeg: planes)", "BGra", "bgra", AV_PIX_FMT_GBRPF32LE, AV_PIX_FMT_BGRA},
    {"bgra to uyvy", "bgra", "uyvy", AV_PIX_FMT_BGRA, AV_PIX_FMT_UYVY422},
    {"bgra to nv12", "bgra", "nv12", AV_PIX_FMT_BGRA, AV_PIX_FMT_NV12},
};

host::Picture Make(const char (&name)[5]) {
    host::Picture picture = host::AllocatePicture(QB::SDKToBEPixelFormat(MakePixelFormatName(name)), kWidth, kHeight);
    // Writing to all bytes makes the system supply the memory now and not during the first run. As
    // a 32-bit float, 0x3C3C3C3C is about 0.0115, so the float format also gets ordinary numbers.
    std::memset(picture.pixels.get(), 0x3C, picture.byteSize);
    return picture;
}

void Run() {
    for (const Pair& pair : kPairs) {
        const host::Picture source = Make(pair.source), target = Make(pair.target);
        const auto convert = [&] {
            SV_Convert(source.pixels.get(), source.rowBytes, SV_ZELPixelFormatToSVPixelFormat(source.pixelFormat),
                       target.pixels.get(), target.rowBytes, SV_ZELPixelFormatToSVPixelFormat(target.pixelFormat),
                       kWidth, kHeight, 4);
        };
        AVFrame* frames[2] = {av_frame_alloc(), av_frame_alloc()};
        for (AVFrame* frame : frames) {
            frame->width = kWidth;
            frame->height = kHeight;
            frame->format = frame == frames[0] ? pair.ffmpegSource : pair.ffmpegTarget;
            // Width, height and format must be set first, as the sizes of the planes follow from
            // them. Zero lets ffmpeg choose the alignment.
            av_frame_get_buffer(frame, 0);
            // Unused entries of `buf` are null, and a format may keep several planes in one
            // buffer, so this goes by buffers and not by planes.
            for (const AVBufferRef* buffer : frame->buf) {
                if (buffer) std::memset(buffer->data, 0x3C, buffer->size);
            }
        }
        // Made once for each pair, so its tables are not part of the time.
        SwsContext* context = sws_getContext(kWidth, kHeight, pair.ffmpegSource, kWidth, kHeight, pair.ffmpegTarget,
                                             SWS_BICUBIC, nullptr, nullptr, nullptr);
        benchmark::Compare(pair.name, convert, [&] {
            sws_scale(context, frames[0]->data, frames[0]->linesize, 0, kHeight, frames[1]->data, frames[1]->linesize);
        });
        sws_freeContext(context);
        // This clears only the loop's copy of the pointer. The array still holds the old addresses
        // and must not be used afterwards.
        for (AVFrame* frame : frames) av_frame_free(&frame);
    }
}

const benchmark::Group kGroup("conversion", Run);

} // namespace
