#include "host/FfmpegSlices.h"

#include "zelcore/SharedWork.h"

#include <cstddef>

namespace ffmpeg {
namespace {

/// The decoder has state for each of its threads.
int DecodeByNumber(AVCodecContext* context, int (*decode)(AVCodecContext*, void*, int slice, int thread),
                   void* argument, int* results, int slices) {
    zelcore::threads::ShareWork(slices, context->thread_count, [&](int first, int end, int thread) {
        for (int slice = first; slice < end; ++slice) {
            const int result = decode(context, argument, slice, thread);
            if (results) results[slice] = result;
        }
    });
    return 0;
}

/// Each slice brings its own state.
int DecodeArray(AVCodecContext* context, int (*decode)(AVCodecContext*, void* slice), void* array, int* results,
                int slices, int size) {
    zelcore::threads::ShareWork(slices, slices, [&](int first, int end, int) {
        for (int slice = first; slice < end; ++slice) {
            const int result = decode(context, static_cast<char*>(array) + ptrdiff_t{slice} * size);
            if (results) results[slice] = result;
        }
    });
    return 0;
}

} // namespace

void ShareSlices(AVCodecContext& decoder) {
    // Threads for whole frames stay as they are, and the rows of an HEVC picture wait for each other.
    if (decoder.active_thread_type == FF_THREAD_FRAME || decoder.codec_id == AV_CODEC_ID_HEVC) return;
    decoder.execute = DecodeArray;
    decoder.execute2 = DecodeByNumber;
}

} // namespace ffmpeg
